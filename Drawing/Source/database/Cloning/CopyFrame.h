// What stands around every copy: its transaction, and the events by which the application hears of it.
#pragma once

#include "DbDatabase.h"
#include "Host/RxEventImpl.h"
#include "Undo/DbTransactImpl.h"
#include <functional>
#include <memory>

// The transaction of one copy in the drawing that gets it. It is ended or aborted once, and no other in its place.
class KvDbCopyTransaction {
public:
  using Step = std::function<void()>;
  explicit KvDbCopyTransaction(KvDbDatabase* destination); // starts it
  bool isOpen() const { return m_isOpen && *m_pFate != KvDbTransactImpl::kGoneWithDrawing; }
  bool hasInnerOnes() const { return isOurs() && m_pDatabase->numActiveTransactions() > m_level; }

  // When `work` throws, `tellAbort` runs, all is taken back, and the caller gets what `work` threw. So it is,
  // with eNotApplicable, when somebody else has closed the transaction.
  void attempt(const Step& work, const Step& tellAbort);
  // Then `tellEnd` runs, also when a reactor throws once it is too late to go back. When a reactor aborts
  // the transaction at the last moment, `tellAbort` runs, and the caller gets eNotApplicable.
  void end(const Step& tellEnd, const Step& tellAbort);
  void abort(const Step& tellAbort); // throws nothing

private:
  bool isOurs() const { return *m_pFate == KvDbTransactImpl::kStillOpen; } // the level, which others may close

  KvDbDatabase* m_pDatabase;
  KvDbHandle m_firstHandle; // of what is made in it
  int m_level;
  std::shared_ptr<const KvDbTransactImpl::Fate> m_pFate;
  bool m_isOpen = true;
};

// kvdbTell([&](KvRxEventImpl& events) { events.fire_endDeepClone(idMap); });
template<class Fire> void kvdbTell(Fire fire) {
  if (const KvSmartPtr<KvRxEventImpl> events = kvrxEvent()) fire(*events);
}

// For notices of a failure: what a reactor throws then must not hide the reason.
template<class Fire> void kvdbTellQuietly(Fire fire) {
  try {
    kvdbTell(fire);
  } catch (...) {
  }
}

KvDbCopyTransaction::Step kvdbEndOfClone(KvDbIdMapping& idMap); // the step that tells it; as the next
KvDbCopyTransaction::Step kvdbAbortOfClone(KvDbIdMapping& idMap);
void kvdbAnnounceAndTranslate(KvDbIdMapping& idMap); // beginDeepCloneXlation, then kvdbTranslateClonedIds

// What the forms of wblock do differently.
struct KvDbWblockSteps {
  std::function<void(KvRxEventImpl&)> tellBegin;
  KvDbCopyTransaction::Step clone, afterTranslation;
};
void kvdbRunWblock(KvDbCopyTransaction& transaction, KvDbIdMapping& idMap, const KvDbWblockSteps& steps); // and ends it
