/*
 * Translates between objects or lineweights and their positions in a list, and between two kinds
 * of id arrays. The lookups by table pass through the implementation of the symbol table, which
 * must be open for reading; those by database open the layer or linetype table first. A position
 * that does not exist gives the caller's default id, while a missing record gives either an
 * exception or a negative number, depending on the function. Lineweights use one constant list in
 * both directions, so its order must not change.
 */
#include "DbUtils.h"

#include "DbNames.h"
#include "DbDatabase.h"
#include "DbDictionaryWithDefault.h"
#include "DbSymbolTableImpl.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "ResBuf.h"
#include <algorithm>
#include <iterator>

// --- records by position

namespace {
// Turns the negative index of a record that was not found into an exception.
long checked(long index) {
  if (index < 0) throw KvError_InvalidKey();
  return index;
}
} // namespace

long KvDbUtils::symbolTableRecordIndex(const KvDbSymbolTable* table, const KvDbObjectId& id) {
  table->assertReadEnabled();
  return checked(implOf<KvDbSymbolTableImpl>(table)->getIndexById(id));
}

long KvDbUtils::symbolTableRecordIndex(const KvDbSymbolTable* table, const KvString& name) {
  table->assertReadEnabled();
  return checked(implOf<KvDbSymbolTableImpl>(table)->getIndexByName(name));
}

KvDbObjectId KvDbUtils::symbolTableRecordIdByIndex(const KvDbSymbolTable* table, long index,
                                                   const KvDbObjectId& defaultId) {
  table->assertReadEnabled();
  // Only an index out of range leads to the default id; other errors reach the caller.
  try {
    return implOf<KvDbSymbolTableImpl>(table)->getByIndex(index);
  } catch (const KvError_InvalidIndex&) {
    return defaultId;
  }
}

namespace {
// Does not use checked(), so the layer and linetype functions pass a negative index on instead of
// throwing.
long indexIn(const KvDbObjectId& tableId, const KvDbObjectId& id) {
  return implOf<KvDbSymbolTableImpl>(KvDbSymbolTablePtr(tableId.safeOpenObject()))->getIndexById(id);
}
KvDbObjectId idIn(const KvDbObjectId& tableId, long index, const KvDbObjectId& defaultId) {
  return KvDbUtils::symbolTableRecordIdByIndex(KvDbSymbolTablePtr(tableId.safeOpenObject()), index, defaultId);
}
} // namespace

long KvDbUtils::layerIndexById(const KvDbObjectId& id, const KvDbDatabase* database) {
  return indexIn(database->getLayerTableId(), id);
}
long KvDbUtils::linetypeIndexById(const KvDbObjectId& id, const KvDbDatabase* database) {
  return indexIn(database->getLinetypeTableId(), id);
}
KvDbObjectId KvDbUtils::layerIdByIndex(long index, const KvDbDatabase* database, const KvDbObjectId& defaultId) {
  return idIn(database->getLayerTableId(), index, defaultId);
}
KvDbObjectId KvDbUtils::linetypeIdByIndex(long index, const KvDbDatabase* database, const KvDbObjectId& defaultId) {
  return idIn(database->getLinetypeTableId(), index, defaultId);
}

KvDbObjectId KvDbUtils::plotstyleIdByIndex(KvUInt32 index, const KvDbDatabase* database) {
  // Without a dictionary of plot style names, the result is a null id. With one, an index that it
  // lacks gives its default entry.
  const KvDbObjectId namesId = database->getPlotStyleNameDictionaryId(false);
  if (namesId.isNull()) return namesId;
  const KvDbDictionaryWithDefaultPtr names = namesId.safeOpenObject();
  KvDbObjectId id;
  return KvDbDictionaryImpl::getByIndex(names, index, id) ? id : names->defaultId();
}

// --- lineweights

namespace {
// The position is the index. Places 0 to 23 hold the real weights in ascending order, as the
// binary search below needs. Places 24 to 27 repeat 0, which is written as index 0 because the
// search finds the first match.
constexpr KvInt16 kLineWeights[] = {0,  5,   9,   13,  15,  18,  20,  25,  30, 35, 40, 50, 53, 60, 70, 80,
                                    90, 100, 106, 120, 140, 158, 200, 211, 0,  0,  0,  0,  -1, -1, -2, -3};
constexpr int kFirstByLayer = 28, kByLayer = 29; // both are read, but only the second one is written
constexpr int kNumRealWeights = 24;
} // namespace

KvDb::LineWeight KvDbDatabase::getNearestLineWeight(KvInt32 weight) {
  // The search leaves out the first and the last real weight, so both neighbours exist for any
  // input. For 16 they are 15 and 18, with the limit at (15 + 18 + 1) / 2 = 17: 16 becomes 15, and
  // 17 becomes 18. Negative weights become 0, and 300 becomes 211.
  const KvInt16* above = std::lower_bound(kLineWeights + 1, kLineWeights + kNumRealWeights - 1, weight);
  return static_cast<KvDb::LineWeight>(weight < (above[-1] + above[0] + 1) / 2 ? above[-1] : above[0]);
}

// Also accepts the negative special values at the end of the list.
bool KvDbDatabase::isValidLineWeight(KvInt32 weight) { return std::ranges::count(kLineWeights, weight) != 0; }

KvInt8 KvDbUtils::lineWeightIndex(KvDb::LineWeight weight) {
  const KvInt16 value = static_cast<KvInt16>(weight);
  const auto place = std::find(std::begin(kLineWeights), std::end(kLineWeights), value);
  const auto index = place - std::begin(kLineWeights);
  // A weight that is not in the list gives -1, which lineWeightByIndex turns into "by layer".
  return place == std::end(kLineWeights) ? -1 : static_cast<KvInt8>(index == kFirstByLayer ? kByLayer : index);
}

KvDb::LineWeight KvDbUtils::lineWeightByIndex(KvInt8 index) {
  const bool isInList = index >= 0 && index < static_cast<int>(std::size(kLineWeights));
  return isInList ? static_cast<KvDb::LineWeight>(kLineWeights[index]) : KvDb::kLineWeightByLayer;
}

// --- objects and ids

void KvDbUtils::appendAcadXData(KvDbObject* object, const KvResBufPtr& items) {
  constexpr KvUInt32 kMaxSize = 0x8000;
  object->assertWriteEnabled();
  KvResBufPtr list = object->xData(regAppAcadName);
  // Group 1001 names the application and must come first. Existing data stays, and the new items
  // follow it.
  if (list.isNull()) list = KvResBuf::newRb(1001, KvString(regAppAcadName));
  list->last()->setNext(items);
  KvDbSystemInternals::getImpl(object)->setXData(list, false, kMaxSize, false, false);
}

void KvDbUtils::stubPtrArrayToObjectIdsArray(const KvArray<KvDbStub*>& stubs, KvDbObjectIdArray& ids) {
  ids.clear();
  for (KvDbStub* stub : stubs) ids.append(stub);
}

void KvDbUtils::objectIdsArrayToStubPtrArray(const KvDbObjectIdArray& ids, KvArray<KvDbStub*>& stubs) {
  stubs.clear();
  for (const KvDbObjectId& id : ids) stubs.append(id);
}
