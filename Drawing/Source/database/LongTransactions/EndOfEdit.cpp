// Removing what an edit in place has left in the destination drawing.
#include "Cloning/CloneSteps.h"
#include "Cloning/DbIdMappingImpl.h"
#include "DbDatabase.h"
#include "LongTransactionSteps.h"
#include <algorithm>
#include <vector>

namespace {

using Impl = KvDbLongTransactionImpl;

bool isToBeErased(const KvWorkSet::Member& member, bool isGivenUp) {
  if (member.id.isErased() || member.has(KvWorkSet::kInOrigin)) return false;
  if (!isGivenUp) return !member.has(KvWorkSet::kRemoved);
  return !member.has(KvWorkSet::kAdded) || (member.has(KvWorkSet::kNew) && !member.has(KvWorkSet::kRemoved));
}

// Erasing a layer can leave its linetype without users, so this looks again until nothing more is unused. Counts the
// references, since `purge` would keep the records that the copies have brought for an xref of the drawing.
void eraseUnused(KvDbDatabase* drawing, KvDbObjectIdArray candidates) {
  for (KvDbObjectIdArray unused; !candidates.isEmpty();) {
    std::vector<KvUInt32> counts(candidates.size());
    drawing->countHardReferences(candidates, counts.data());
    unused.clear();
    for (KvUInt32 i = 0; i < candidates.size(); ++i)
      if (counts[i] == 0) unused.append(candidates[i]);
    if (unused.isEmpty()) return;
    kvdbEraseReplaced(unused);
    const auto end =
        std::remove_if(candidates.begin(), candidates.end(), [](const KvDbObjectId& id) { return id.isErased(); });
    candidates.resize(static_cast<KvUInt32>(end - candidates.begin()));
  }
}

} // namespace

void kvdbRestoreCurrentLayer(KvDbLongTransaction* transaction) {
  const Impl* impl = implOf<Impl>(transaction);
  KvDbDatabase* drawing = transaction->database();
  const KvDbObjectId current = drawing->getCLAYER();
  const bool cameWithCopies = impl->workSet().contains(current),
             wentBack = !impl->m_pCheckInMap.isNull() && kvdbPairOf(*impl->m_pCheckInMap, current).isCloned();
  if ((cameWithCopies || wentBack) && !impl->m_currentLayer.isErased()) drawing->setCLAYER(impl->m_currentLayer);
}

void kvdbEraseCopies(KvDbLongTransaction* transaction, bool isGivenUp) {
  const Impl* impl = implOf<Impl>(transaction);
  KvDbObjectIdArray entities, records;
  for (const KvWorkSet::Member& member : impl->workSet().members()) {
    if (!isToBeErased(member, isGivenUp)) continue;
    const KvDbObjectId owner = member.id->ownerId();
    if (owner == impl->m_destinationBlock)
      entities.append(member.id);
    else if (!impl->workSet().contains(owner)) // otherwise it is erased with its owner
      records.append(member.id);
  }
  kvdbEraseReplaced(entities);
  eraseUnused(transaction->database(), records);
}
