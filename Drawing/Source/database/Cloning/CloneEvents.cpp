#include "CloneEvents.h"

#include "CloneSteps.h"
#include "Host/ApplicationEvents.h"

KvDbWork kvdbEndOfClone(KvDbIdMapping& idMap) {
  return [&idMap] { kvdbTell([&](KvRxEventImpl& events) { events.fire_endDeepClone(idMap); }); };
}

KvDbWork kvdbAbortOfClone(KvDbIdMapping& idMap) {
  return [&idMap] { kvdbTellQuietly([&](KvRxEventImpl& events) { events.fire_abortDeepClone(idMap); }); };
}

void kvdbAnnounceAndTranslate(KvDbIdMapping& idMap) {
  kvdbTell([&](KvRxEventImpl& events) { events.fire_beginDeepCloneXlation(idMap); });
  kvdbTranslateClonedIds(idMap);
}

void kvdbRunWblock(KvDbAtomicChange& change, KvDbIdMapping& idMap, const KvDbWblockSteps& steps) {
  KvDbDatabase* const destination = idMap.destDb();
  const auto tellAbort = [&] {
    kvdbAbortOfClone(idMap)();
    kvdbTellQuietly([&](KvRxEventImpl& events) { events.fire_abortWblock(destination); });
  };
  change.attempt(
      [&] {
        kvdbTell([&](KvRxEventImpl& events) { events.fire_beginDeepClone(destination, idMap); });
        kvdbTell(steps.tellBegin);
        kvdbCloneInOrder(idMap, steps.clone);
        kvdbTell([&](KvRxEventImpl& events) { events.fire_otherWblock(destination, idMap, idMap.origDb()); });
        kvdbAnnounceAndTranslate(idMap);
        kvdbUpdateClonedBlocksDrawOrder(idMap);
        steps.afterTranslation();
      },
      tellAbort);
  change.end(
      [&] {
        kvdbEndOfClone(idMap)();
        kvdbTell([&](KvRxEventImpl& events) { events.fire_endWblock(destination); });
      },
      tellAbort);
}
