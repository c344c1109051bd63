/*
 * Files the filter base class in DXF, where it has only its subclass marker; any groups after the
 * marker are skipped when reading.
 */
#include "DbFilter.h"

#include "DbDxfFiler.h"
#include "DbFilterImpl.h"

KV_DB_DEFINE_ABSTRACT_OBJECT(KvDbFilter, KvDbObject);

void KvDbFilter::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
}

KvResult KvDbFilter::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // A missing marker is not an error.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  while (!filer->atEOF()) filer->nextItem();
  return eOk;
}
