/*
 * Holds the names of the layers that a filtered iteration of a block shall return, and files them
 * in DWG and DXF. The names are plain text, so whether such layers exist is only found out by
 * isValid, which the layer index asks before it looks up the names in their order here.
 */
#include "DbLayerFilter.h"

#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbFilterImpl.h"
#include "DbLayerIndex.h"
#include "DbLayerTable.h"

class KvDbLayerFilterImpl : public KvDbFilterImpl {
public:
  KvArray<KvString> m_names;
};

KV_DB_DEFINE_OBJECT(KvDbLayerFilter, KvDbFilter);

KvRxClass* KvDbLayerFilter::indexClass() const { return KvDbLayerIndex::desc(); }

void KvDbLayerFilter::add(const KvString& name) { writing<Impl>(this)->m_names.append(name); }
void KvDbLayerFilter::remove(const KvString& name) { writing<Impl>(this)->m_names.remove(name); }
KvString KvDbLayerFilter::getAt(int index) const {
  return reading<Impl>(this)->m_names.getAt(static_cast<KvUInt32>(index));
}
int KvDbLayerFilter::layerCount() const { return static_cast<int>(reading<Impl>(this)->m_names.size()); }

bool KvDbLayerFilter::isValid(KvDbDatabase* database) const {
  const Impl* impl = reading<Impl>(this);
  // Without an argument the filter's own database counts, and without either the filter is
  // invalid. A single unknown name makes it invalid, while an empty list is valid.
  if (!database) database = impl->database();
  if (!database) return false;
  const KvDbLayerTablePtr layers = database->getLayerTableId().safeOpenObject();
  return std::ranges::all_of(impl->m_names, [&](const KvString& name) { return layers->has(name); });
}

// --- filing

void KvDbLayerFilter::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbFilter::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrInt32(static_cast<KvInt32>(impl->m_names.size()));
  for (const KvString& name : std::as_const(impl->m_names)) filer->wrString(name);
}

KvResult KvDbLayerFilter::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbFilter::dwgInFields(filer); failed != eOk) return failed;
  // The names read replace the old ones. The count is taken as unsigned, so -1 becomes 4294967295
  // and reading runs into the end of the data instead of skipping the loop.
  KvArray<KvString>& names = implOf<Impl>(this)->m_names;
  names.clear();
  // reading throws at the end of the data, so a damaged count needs no check
  for (auto count = static_cast<KvUInt32>(filer->rdInt32()); count > 0; --count) names.append(filer->rdString());
  return eOk;
}

void KvDbLayerFilter::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbFilter::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  // There is no count here, unlike in DWG: each name is a group 8 of its own, and the reader
  // collects them until the data ends.
  for (const KvString& name : std::as_const(implOf<Impl>(this)->m_names)) filer->wrString(8, name);
}

// In files, appends to the names that are in the filter.
KvResult KvDbLayerFilter::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbFilter::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  // Comes after the check for the subclass, so data without this section leaves the names
  // untouched.
  if (!filer->isFile()) implOf<Impl>(this)->m_names.clear();
  while (!filer->atEOF())
    if (filer->nextItem() == 8)
      implOf<Impl>(this)->m_names.append(filer->rdName());
    else
      filer->reportUnknownGroup();
  return eOk;
}
