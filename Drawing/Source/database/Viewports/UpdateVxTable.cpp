// Updating the VX table from the viewports of paper space.
#include "DbDatabase.h"
#include "Layouts/DbLayoutImpl.h"
#include "DbVXTable.h"
#include "DbViewportImpl.h"
#include "Tables/DbDrawingTables.h"
#include "Undo/AllOrNothing.h"
#include <deque>
#include <map>

namespace {

// Returns first the existing records of the table, including erased ones, and then new ones.
class VxRecords {
public:
  // Erased records are collected too, since next can revive them instead of adding more to the
  // table.
  explicit VxRecords(const KvDbObjectId& table) : m_pTable(table.safeOpenObject(KvDb::kForWrite)) {
    for (const KvDbSymbolTableIteratorPtr it = m_pTable->newIterator(true, false); !it->done(); it->step(true, false))
      if (const KvDbObjectId id = it->getRecordId();
          !KvDbVXTableRecord::cast(id.openObject(KvDb::kForRead, true)).isNull())
        m_unused.push_back(id);
  }

  // A reused record still holds the values of its former use, so each field is set again, even to
  // null or off. The link to the previous record is cleared here and filled in by fillVxTable once
  // all records exist.
  KvDbVXTableRecordPtr next(const KvString& name, const KvDbViewport* viewport) {
    if (m_unused.empty()) m_unused.push_back(m_pTable->add(KvDbVXTableRecord::createObject()));
    const KvDbVXTableRecordPtr record = m_unused.front().safeOpenObject(KvDb::kForWrite, true);
    m_unused.pop_front();
    kvThrowIfFailed(record->erase(false));
    record->setName(name);
    record->setViewportEntityId(viewport ? viewport->objectId() : KvDbObjectId());
    record->setViewportOn(viewport && viewport->isOn());
    record->setPrevActiveRecordId(KvDbObjectId());
    return record;
  }

  // Call this after the last next: what is still in the queue then belongs to no viewport.
  void eraseUnused() {
    for (const KvDbObjectId& id : m_unused)
      if (!id.isErased()) kvThrowIfFailed(id.safeOpenObject(KvDb::kForWrite)->erase());
  }

private:
  KvDbVXTablePtr m_pTable;
  std::deque<KvDbObjectId> m_unused;
};

// Returns the record of the active viewport.
KvDbObjectId fillVxTable(const KvDbObjectId& table, const KvDbLayout* layout) {
  const KvDbObjectIdArray viewports = layout->getViewportArray();
  // Leaves the table untouched, with its old records, and reports no active one.
  if (viewports.isEmpty()) return KvDbObjectId();
  VxRecords records(table);
  // The first record belongs to no viewport and has an empty name; those of the viewports follow
  // in the order of the layout.
  records.next(KvString(), nullptr);
  std::map<KvDbStub*, KvDbVXTableRecordPtr> recordOf;
  for (const KvDbObjectId& id : viewports) {
    const KvDbViewportPtr viewport = id.safeOpenObject();
    const KvDbVXTableRecordPtr record = recordOf[id] = records.next(id == viewports[0] ? L"1" : L"", viewport);
    // The viewport is opened for writing only if its record has changed, so an update without
    // changes leaves the viewports alone.
    if (record->objectId() != KvDbObjectId(reading<KvDbViewportImpl>(viewport)->m_vxRecordId))
      writing<KvDbViewportImpl>(KvDbViewportPtr(KvDbEntityImpl::openDespiteLock(id)))->m_vxRecordId =
          record->objectId();
  }
  records.eraseUnused();

  KvDbObjectId active;
  KvDbVXTableRecordPtr later;
  // Links the records in the order of the iterator. For B, A, C the result is the record of B,
  // which points to A, and A to C; C keeps the null link set by next.
  for (const KvDbObjectIteratorPtr it = kvdbNewViewportsActivityIterator(layout); !it->done(); it->step()) {
    const auto found = recordOf.extract(it->objectId()); // damaged files may list other viewports or duplicates
    if (found.empty()) continue;
    if (later.isNull())
      active = found.mapped()->objectId();
    else
      later->setPrevActiveRecordId(found.mapped()->objectId());
    later = found.mapped();
  }
  return active;
}

} // namespace

void KvDbVXTable::updateVxTable(KvDbDatabase* database) {
  const KvDbLayoutPtr layout = kvdbGetBlockLayoutId(database->getPaperSpaceId()).openObject();
  if (layout.isNull()) return; // the application has erased it
  KvDbDrawingTables& tables = KvDbDrawingTables::of(database);
  kvdbAllOrNothing(database, [&] {
    const KvDbObjectId table =
        tables.vxTableId().isErased() ? database->addKvDbObject(createObject()) : tables.vxTableId();
    // Both ids are assigned only after the table has been filled, so an exception in between
    // leaves them at their old values.
    tables.currentVxRecordId = fillVxTable(table, layout);
    tables.vxTableId() = table;
  });
}
