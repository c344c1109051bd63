/*
 * Files an object that has no data of its own beyond those of the base class.
 */
#include "DbPlaceHolder.h"

#include "Objects/DbObjectImpl.h"
#include "DbDxfFiler.h"

KV_DB_DEFINE_OBJECT(KvDbPlaceHolder, KvDbObject);

void KvDbPlaceHolder::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  // these versions do not know the class
  if (filer->dwgVersion() <= KvDb::vAC14) filer->wrSubclassMarker(desc()->name());
}

KvResult KvDbPlaceHolder::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // Skips whatever follows the marker, so that the filer ends up behind the data of this object.
  if (filer->atSubclassData(desc()->name()))
    while (!filer->atEOF()) filer->nextItem();
  return eOk;
}
