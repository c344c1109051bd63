/*
 * Fires the reactor events of a copy operation and runs a wblock as one change. kvdbRunWblock puts
 * the steps of each variant between fixed events: cloning first, then the translation of ids, then
 * draw order. All steps share the id map, which also supplies the destination drawing.
 */
#include "CloneEvents.h"

#include "CloneSteps.h"
#include "Host/ApplicationEvents.h"

// The returned step holds only a reference to the id map, so the map must outlive it.
KvDbWork kvdbNotifyCloneEnded(KvDbIdMapping& idMap) {
  return [&idMap] { kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_endDeepClone(idMap); }); };
}

KvDbWork kvdbNotifyCloneAborted(KvDbIdMapping& idMap) {
  return [&idMap] { kvdbNotifyReactorsNoThrow([&](KvRxEventImpl& events) { events.fire_abortDeepClone(idMap); }); };
}

void kvdbAnnounceAndTranslate(KvDbIdMapping& idMap) {
  kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_beginDeepCloneXlation(idMap); });
  kvdbTranslateClonedIds(idMap);
}

void kvdbRunWblock(KvDbAtomicChange& change, KvDbIdMapping& idMap, const KvDbWblockSteps& steps) {
  KvDbDatabase* const destination = idMap.destDb();
  const auto tellAbort = [&] {
    kvdbNotifyCloneAborted(idMap)();
    kvdbNotifyReactorsNoThrow([&](KvRxEventImpl& events) { events.fire_abortWblock(destination); });
  };
  change.attempt(
      [&] {
        kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_beginDeepClone(destination, idMap); });
        kvdbNotifyReactors(steps.notifyBegin);
        kvdbCloneInOrder(idMap, steps.clone);
        steps.cloneLast();
        kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_otherWblock(destination, idMap, idMap.origDb()); });
        kvdbAnnounceAndTranslate(idMap);
        // Both draw order steps compare the owners of copies with blocks of the destination, so
        // they have to follow the translation.
        kvdbUpdateClonedBlocksDrawOrder(idMap);
        kvdbOrderCopiedEntities(idMap);
        steps.afterTranslation();
      },
      tellAbort);
  change.end(
      [&] {
        kvdbNotifyCloneEnded(idMap)();
        kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_endWblock(destination); });
      },
      tellAbort);
}
