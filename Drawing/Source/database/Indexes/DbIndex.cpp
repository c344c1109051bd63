/*
 * Holds what all indexes share: the date of the last update and the number of the last change they
 * took in. The date is filed and tells whether the index matches the drawing; the number lets
 * KvDbBlockChanges decide between a step-by-step update and a full rebuild.
 */
#include "DbIndex.h"

#include "DbBlockIterator.h"
#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbIndexImpl.h"

KV_DB_DEFINE_OBJECT(KvDbIndex, KvDbObject);

KvDbDate KvDbIndex::lastUpdatedAt() const { return reading<Impl>(this)->m_lastUpdate; }
void KvDbIndex::setLastUpdatedAt(const KvDbDate& date) { writing<Impl>(this)->m_lastUpdate = date; }

// The date is stored in local time; the functions ending in U convert a copy.
KvDbDate KvDbIndex::lastUpdatedAtU() const {
  KvDbDate date = lastUpdatedAt();
  date.localToUniversal();
  return date;
}
void KvDbIndex::setLastUpdatedAtU(const KvDbDate& date) {
  KvDbDate local = date;
  local.universalToLocal();
  setLastUpdatedAt(local);
}

// Equal dates count as up to date, because an update gives the index the date of the drawing
// itself. An index outside a drawing is never up to date.
bool KvDbIndex::isUptoDate() const { return database() && lastUpdatedAt() >= database()->getTDUPDATE(); }

// Derived indexes that can be iterated must override this.
KvSmartPtr<KvDbFilteredBlockIterator> KvDbIndex::newIterator(const KvDbFilter*) const {
  throw KvError(eNotImplemented);
}

// --- filing

void KvDbIndex::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  impl->m_lastUpdate.dwgOut(filer);
  // The number refers to the running count of the open drawing, so it makes sense only when this
  // object is restored. The condition must match the one in dwgInFields.
  if (filer->restoresObject()) filer->wrInt64(impl->m_lastChange);
}

KvResult KvDbIndex::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  impl->m_lastUpdate.dwgIn(filer);
  // Zero is below the start of any list of changes, which is at least 2, so the next update
  // rebuilds the index fully unless beginList sets a newer number.
  impl->m_lastChange = filer->restoresObject() ? filer->rdInt64() : 0;
  return eOk;
}

void KvDbIndex::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  filer->wrDouble(40, implOf<Impl>(this)->m_lastUpdate.julianFraction(), filer->kAllDigits);
}

static void readDate(double days, KvDbDate& date) {
  try {
    date.setJulianFraction(days);
  } catch (const KvError&) { // a damaged date only means that the index is out of date
    date = {};
  }
}

KvResult KvDbIndex::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  while (!filer->atEOF())
    if (filer->nextItem() == 40)
      readDate(filer->rdDouble(), implOf<Impl>(this)->m_lastUpdate);
    else
      filer->reportUnknownGroup();
  return eOk;
}
