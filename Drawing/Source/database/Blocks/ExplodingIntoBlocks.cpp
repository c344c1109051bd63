// Exploding an entity into a block. Either all pieces are added or none.
#include "DbBlockTableRecordImpl.h"
#include "ResBuf.h"
#include "Undo/AllOrNothing.h"

namespace {

// A piece has no annotation scales of its own, so it is marked as not annotative.
void copyXDataDuringExplode(KvDbEntity* piece, const KvResBuf* xData) {
  constexpr int kInteger = 1070;
  piece->setXData(xData);
  const KvResBufPtr mark = piece->xData(L"AcadAnnotative");
  // The loop takes three steps from the head, so `version` is the fourth item and the flag the
  // fifth. If the list is shorter, or either item is no integer, the piece keeps the data as
  // copied.
  KvResBufPtr version = mark;
  for (int i = 0; i < 3 && !version.isNull(); ++i) version = version->next();
  const KvResBufPtr flag = version.isNull() ? nullptr : version->next();
  if (flag.isNull() || version->restype() != kInteger || flag->restype() != kInteger) return;
  // The flag is a node of the list that starts at `mark`, so setting `mark` again stores the
  // change.
  flag->setInt16(0);
  piece->setXData(mark);
}

// Each piece is checked and given its extended data before the first is appended, so an exception
// from these steps leaves the block without any piece.
void appendPieces(KvDbBlockTableRecord* block, const KvArray<KvRxObjectPtr>& pieces, const KvResBuf* xData,
                  KvDbObjectIdArray* ids) {
  if (!block) throw KvError(eNullObject);
  block->assertWriteEnabled(false, false);
  std::vector<KvDbEntityPtr> entities(pieces.begin(), pieces.end());
  for (const KvDbEntityPtr& entity : entities) {
    implOf<KvDbBlockTableRecordImpl>(block)->checkEntity(entity);
    if (xData) copyXDataDuringExplode(entity, xData);
  }
  KvDbObjectIdArray appended;
  kvdbUnlessRefused(block->isDBRO() ? block->database() : nullptr, [&] {
    for (const KvDbEntityPtr& entity : entities) appended.append(block->appendKvDbEntity(entity));
  });
  // The caller's array is extended only after all pieces are in, so it gains no ids from an
  // attempt that throws.
  if (ids) ids->append(appended);
}

} // namespace

KvResult KvDbEntity::explodeToBlock(KvDbBlockTableRecord* block, KvDbObjectIdArray* ids) {
  KvArray<KvRxObjectPtr> pieces;
  const KvResult result = explode(pieces);
  if (result == eOk) appendPieces(block, pieces, xData(), ids);
  return result;
}

// Unlike explodeToBlock, this passes no extended data, so the pieces keep what explodeGeometry
// gave them.
KvResult KvDbEntity::explodeGeometryToBlock(KvDbBlockTableRecord* block, KvDbObjectIdArray* ids) {
  KvArray<KvRxObjectPtr> pieces;
  const KvResult result = explodeGeometry(pieces);
  if (result == eOk) appendPieces(block, pieces, nullptr, ids);
  return result;
}
