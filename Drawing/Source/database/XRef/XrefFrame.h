// What stands around every operation on an external reference: its preconditions, its transaction and its events.
#pragma once

#include "Cloning/CopyFrame.h"
#include "DbBlockTableRecord.h"
#include <exception>
#include <functional>

enum KvXrefDemands : int {
  kNeedsXref = 1,
  kNeedsDatabase = 2,
  kNeedsNoTrace = 4,
  kNeedsNoLongTransaction = 8,
  kNeedsAll = 15
};
// The first of these that is not met: eNotXref, eNoDatabase, eTraceMode, eLongTransactionActive. `block` may be null
// unless it is asked about.
KvResult kvdbCheckXrefPreconditions(const KvDbDatabase* host, const KvDbBlockTableRecord* block, int demands);
void kvdbDemandForXref(const KvDbDatabase* host, const KvDbBlockTableRecord* block, int demands); // throws it

// Notices that can stop nothing any more: all are sent, and the first thing that a reactor throws waits for the end.
class KvLateNotices {
public:
  template<class Fire> void tell(Fire fire) {
    try {
      kvdbTell(fire);
    } catch (...) {
      keepThrown();
    }
  }
  void keepThrown() { // in a handler
    if (!m_thrown) m_thrown = std::current_exception();
  }
  void rethrow() const {
    if (m_thrown) std::rethrow_exception(m_thrown);
  }

private:
  std::exception_ptr m_thrown;
};

// Between the start of the sub-command and its end, or its abort unless `work` answers eOk. eVetoed is thrown.
KvResult kvdbRunXrefSubCommand(const KvDbBlockTableRecord* block, KvXrefSubCommand command,
                               const std::function<KvResult(KvLateNotices&)>& work);

// All of `work`, or nothing of it when this throws; also in a host that records no undo. One without a history has none
// afterwards, and has let go of the drawings that are no longer loaded.
void kvdbXrefTransaction(KvDbDatabase* host, KvLateNotices& late, const std::function<void()>& work);
void kvdbXrefTransaction(KvDbDatabase* host, const std::function<void()>& work); // where no notices follow
