/*
 * Keeps the model-space viewports, where the records that share a name form one configuration. The
 * active viewport is the first record in table order that has the active name, so activating one
 * means moving it to the front, after which its UCS is applied to the drawing if TILEMODE is on.
 * Records enter through add, which refuses empty names but allows duplicates. For files up to
 * vAC18, decomposeForSave stores display values with the table, and composeForLoad gives them back
 * by keys built from the corners and the table order.
 */
#include "DbViewportTable.h"

#include "Module/ClassTable.h"
#include "Database/DbDatabaseState.h"
#include "DbDatabase.h"
#include "DbSymUtl.h"
#include "DbViewportTableRecordImpl.h"
#include "Dictionaries/RoundTripRecord.h"
#include "KvNumText.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Undo/AllOrNothing.h"
#include <map>

using TileImpl = KvDbViewportTableRecordImpl;

class KvDbViewportTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"VPORT"; }
  bool needNameUnicity(const KvDbSymbolTableRecord*) const override { return false; }
  bool isValidRecordClass(const KvRxClass* cls) const override {
    return cls && cls->isDerivedFrom(KvDbViewportTableRecord::desc());
  }
  void decomposeForSave(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  std::vector<KvDbViewportTableRecordPtr> tiles() const { // not erased, open for read
    std::vector<KvDbViewportTableRecordPtr> tiles;
    for (const KvDbObjectId& id : items())
      if (KvDbViewportTableRecordPtr tile = KvDbViewportTableRecord::cast(id.openObject()); !tile.isNull())
        tiles.push_back(std::move(tile));
    return tiles;
  }
};
KV_DB_DEFINE_OBJECT(KvDbViewportTable, KvDbAbstractViewTable);

// --- configurations

KvDbObjectId KvDbViewportTable::add(KvDbSymbolTableRecord* record) {
  const KvDbViewportTableRecordPtr tile(record);
  Impl* impl = implOf<Impl>(this);
  impl->checkNew(tile);
  if (tile->getName().isEmpty()) throw KvError(eEmptyName);
  return impl->addUnchecked(this, tile);
}

void kvdbAddActiveViewport(KvDbDatabase* database, KvDb::MeasurementValue measurement) {
  const KvDbViewportTableRecordPtr tile = KvDbViewportTableRecord::createObject();
  // The name has to be set before add, which refuses an empty one.
  tile->setName(KvDbSymUtil::viewportActiveName());
  writing<TileImpl>(tile)->setDefaultVar(measurement);
  KvDbViewportTablePtr(database->getViewportTableId().safeOpenObject(KvDb::kForWrite))->add(tile);
}

bool kvdbEnsureActiveViewport(KvDbDatabase* database) {
  const KvDbViewportTablePtr table = database->getViewportTableId().safeOpenObject();
  // True means that an active viewport exists on return, either found or just added; false that
  // the state of the database forbids adding one.
  if (!table->getActiveViewportId().isNull()) return true;
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(database);
  if (database->isMultiThreadedMode() || state->isDatabaseLoading() || state->isDatabaseConverting() ||
      state->isRestoring() || state->isDatabaseDestroying())
    return false;
  const bool mayBeRestored =
      reading<KvDbViewportTableImpl>(table)->mayBeRestoredByUndo(KvDbSymUtil::viewportActiveName());
  const KvDbSupplyingWrite supplying(database, mayBeRestored);
  kvdbAddActiveViewport(database, database->getMEASUREMENT());
  return true;
}

KvDbObjectId KvDbViewportTable::getActiveViewportId() const {
  for (const KvDbObjectId& id : reading<Impl>(this)->items())
    if (!id.isErased() && KvDbSymUtil::isViewportActiveName(KvDbSymUtil::getSymbolName(id))) return id;
  return KvDbObjectId();
}

void KvDbViewportTable::SetActiveViewport(const KvDbObjectId& id) {
  if (id == getActiveViewportId()) return;
  if (!has(id)) throw KvError(eKeyNotFound);
  kvdbUnlessRefused(database(), [&] {
    const KvDbObjectPtr tile = id.safeOpenObject(KvDb::kForWrite);
    // With A and B both under the active name, activating B turns the order A, B into B, A, and
    // getActiveViewportId then finds B.
    Impl::moveToFront(this, id);
    // A record of another configuration also moves to the front but does not become active,
    // because its name differs; the UCS is then left alone.
    if (getActiveViewportId() == id && database()->getTILEMODE() && kvdbIsOrdinaryChange(this))
      kvdbApplyUcsOfActiveViewport(this);
  });
}

void KvDbViewportTable::DeleteConfiguration(const KvString& name) {
  if (!has(name)) throw KvError(eKeyNotFound, name);
  for (const KvDbViewportTableRecordPtr& tile : reading<Impl>(this)->tiles()) {
    if (tile->getName().iCompare(name) != 0) continue;
    // The records come open for read, so each has to be upgraded before it can be erased. The
    // first refusal ends the loop with an exception that carries the id.
    KvResult refused = tile->upgradeOpen();
    if (refused == eOk) refused = tile->erase();
    if (refused != eOk) throw KvError_WithId(refused, tile->objectId());
  }
}

// --- files up to AC1018 store the style, grid and lighting of all model-space viewports with the table

KvString kvdbVportTableRecordKey(const KvDbViewportTableRecord* tile) {
  const KvGePoint2d from = tile->lowerLeftCorner(), to = tile->upperRightCorner();
  KvString key = L"VTR_";
  // Corners (0, 0) and (0.5, 1) give VTR_0.000_0.000_0.500_1.000_. Corners that differ only beyond
  // the third decimal can share a key.
  for (const double value : {from.x, from.y, to.x, to.y}) key += kvDToStr(value, 'f', 3) + L"_";
  return key;
}

// Viewports in different configurations often have the same corners. The first one gets the key that other programs
// expect. The others are numbered in the order of the table.
static KvString nextTileKey(std::map<KvString, int>& seen, const KvDbViewportTableRecord* tile) {
  const KvString key = kvdbVportTableRecordKey(tile);
  // A new key starts at 0, so the first viewport gets number 1 and the plain key, the second the
  // same key with 2_ appended.
  const int number = ++seen[key];
  return number == 1 ? key : key + KvString().format(L"%d_", number);
}

void KvDbViewportTableImpl::decomposeForSave(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbSymbolTableImpl::decomposeForSave(table, type, version);
  if (version < KvDb::vAC14 || version > KvDb::vAC18 || !kvdbSavesRoundTrip(table)) return;
  KvRoundTripWriter out(table);
  std::map<KvString, int> seen;
  for (const KvDbViewportTableRecordPtr& tile : tiles()) {
    const TileImpl* impl = reading<TileImpl>(tile);
    impl->roundTripOutDisplay(out, nextTileKey(seen, tile), impl->m_gridFlags);
  }
  out.append();
}

void KvDbViewportTableImpl::composeForLoad(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version,
                                           KvDbAuditInfo* auditInfo) {
  KvDbSymbolTableImpl::composeForLoad(table, type, version, auditInfo);
  KvRoundTripReader in(table);
  if (!in.hasRecord()) return;
  std::map<KvString, int> seen;
  // The viewports must come in the same order as on saving, because nextTileKey counts again from
  // the start: the second one with equal corners has to ask for number 2.
  for (const KvDbViewportTableRecordPtr& tile : tiles()) {
    TileImpl* impl = implOf<TileImpl>(tile);
    impl->roundTripInDisplay(in, nextTileKey(seen, tile), impl->m_gridFlags, tile->objectId());
    // The values read here come from the table's record, not from the viewport's own data, so the
    // mark that it equals its form on disk is cleared.
    tile->objectId()->setFlags(0, kObjectSameOnDisk);
  }
  in.finish();
}
