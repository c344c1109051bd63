#include "DbColor.h"

#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "Objects/DbObjectImpl.h"

class KvDbColorImpl : public KvDbObjectImpl {
public:
  KvCmColor m_color;
};

KV_DB_DEFINE_OBJECT(KvDbColor, KvDbObject);

const KvCmColor& KvDbColor::cmColor() const { return reading<Impl>(this)->m_color; }
void KvDbColor::setColor(const KvCmColor& color) { writing<Impl>(this)->m_color = color; }

KvResult KvDbColor::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  implOf<Impl>(this)->m_color.dwgIn(filer);
  return eOk;
}

void KvDbColor::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  cmColor().dwgOut(filer);
}

KvResult KvDbColor::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  KvCmColor& color = implOf<Impl>(this)->m_color;
  color = KvCmColor();
  color.dxfIn(filer);
  return eOk;
}

void KvDbColor::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  if (filer->dwgVersion() > KvDb::vAC15) cmColor().dxfOut(filer);
}
