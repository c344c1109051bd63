// Copying entities to the block in which they will be edited.
#include "Cloning/CloneSteps.h"
#include "Cloning/DbIdMappingImpl.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbEntity.h"
#include "LongTransactionSteps.h"
#include "Variables/DbDrawingSettings.h"

namespace {

// Fills the destination block with copies of the chosen entities and records the outcome in the
// work set. The originals are put in draw order first, then cloned through the check-out map: by
// deep clone within one drawing, by wblock clone otherwise. Afterwards the map is read back to
// tell the primary copies from the objects that merely came along.
void copy(const KvDbLongTransactionImpl* impl, const KvDbObjectIdArray& entities) {
  KvDbDatabase *origin = impl->originDrawing(), *destination = impl->m_destinationBlock.database();
  if (impl->m_type == KvDbLongTransaction::kWithinDrawing)
    return origin->deepCloneObjects(entities, impl->m_destinationBlock, *impl->m_pCheckOutMap);
  const bool usesNamesakes = KvDbDrawingSettings::of(destination).bindType() != 0;
  origin->wblockCloneObjects(entities, impl->m_destinationBlock, *impl->m_pCheckOutMap,
                             usesNamesakes ? KvDb::kDrcIgnore : KvDb::kDrcMangleName);
}

} // namespace

void kvdbCopyToDestination(KvDbLongTransaction* transaction, const KvCheckOutLists& lists) {
  KvDbLongTransactionImpl* impl = implOf<KvDbLongTransactionImpl>(transaction);
  const KvDbObjectIdArray originals =
      kvdbInDrawOrder(KvDbBlockTableRecordPtr(impl->m_originBlock.safeOpenObject()), lists.toCopy);
  if (!originals.isEmpty()) copy(impl, originals);
  KvWorkSet& members = impl->newWorkSet();
  for (const KvDbObjectId& id : lists.toStay) members.set(id, KvWorkSet::kPrimary | KvWorkSet::kInOrigin);
  for (const KvDbObjectId& id : originals) {
    const KvDbIdPair pair = kvdbPairOf(*impl->m_pCheckOutMap, id);
    const bool isInvisible = KvDbEntityPtr(id.safeOpenObject())->visibility() == KvDb::kInvisible;
    // An original that the map does not show as cloned gets no member. kWasInvisible lets later
    // steps leave its original hidden.
    if (pair.isCloned()) members.set(pair.value(), KvWorkSet::kPrimary | (isInvisible ? KvWorkSet::kWasInvisible : 0));
  }
  // Must follow the loop above: whatever is not yet a member came along and gets 0, without
  // kPrimary.
  kvdbForEachPair(*impl->m_pCheckOutMap, [&](const KvDbIdPair& pair) {
    if (pair.isCloned() && !members.contains(pair.value())) members.set(pair.value(), 0);
  });
}
