// What all copy operations share: the notifications of the application, and the steps of wblock.
#pragma once

#include "Undo/AllOrNothing.h"

class KvDbIdMapping;
class KvRxEventImpl;

KvDbWork kvdbNotifyCloneEnded(KvDbIdMapping& idMap); // these two return the steps that notify the reactors
KvDbWork kvdbNotifyCloneAborted(KvDbIdMapping& idMap);
void kvdbAnnounceAndTranslate(KvDbIdMapping& idMap); // fires beginDeepCloneXlation, then calls kvdbTranslateClonedIds

// The steps that differ between the variants of wblock.
struct KvDbWblockSteps {
  std::function<void(KvRxEventImpl&)> notifyBegin;
  KvDbWork clone, afterTranslation;
  KvDbWork cloneLast = [] {}; // what depends on which other objects have been cloned
};
void kvdbRunWblock(KvDbAtomicChange& change, KvDbIdMapping& idMap, const KvDbWblockSteps& steps); // and ends the change
