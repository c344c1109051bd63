#include "DbPlaceHolder.h"

#include "DbDwgClassMap.h"
#include "DbDxfFiler.h"

KvRxObjectPtr KvDbPlaceHolder::pseudoConstructor() { return KvDbNewObject<KvDbPlaceHolder>::createObject(); }
KV_DWG_DEFINE_MEMBERS(KvDbPlaceHolder, KvDbObject, 80, 22, 42, 0, L"AcDbPlaceHolder", L"ACDBPLACEHOLDER", 0x183);

void KvDbPlaceHolder::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  // there it is an object of an unknown class
  if (filer->dwgVersion() <= KvDb::vAC14) filer->wrSubclassMarker(desc()->name());
}

KvResult KvDbPlaceHolder::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  if (filer->atSubclassData(desc()->name()))
    while (!filer->atEOF()) filer->nextItem();
  return eOk;
}
