// The common parts of all operations on xrefs: preconditions, transaction and notifications.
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
// Returns the error for the first demand that is not met: eNotXref, eNoDatabase, eTraceMode or eLongTransactionActive.
// `block` may be null unless kNeedsXref is set.
KvResult kvdbCheckXrefPreconditions(const KvDbDatabase* host, const KvDbBlockTableRecord* block, int demands);
void kvdbDemandForXref(const KvDbDatabase* host, const KvDbBlockTableRecord* block, int demands); // throws the error

// Sends notifications after a change that is already complete. All of them are sent, even if reactors throw. The first
// exception is stored and rethrown at the end.
class KvLateNotices {
public:
  template<class Fire> void tell(Fire fire) {
    try {
      kvdbTell(fire);
    } catch (...) {
      keepThrown();
    }
  }
  void keepThrown() { // call this in a catch block
    if (!m_thrown) m_thrown = std::current_exception();
  }
  void rethrow() const {
    if (m_thrown) std::rethrow_exception(m_thrown);
  }

private:
  std::exception_ptr m_thrown;
};

// Runs `work` between the notifications about the start and the end of the sub-command. If `work` throws or does not
// return eOk, reactors are notified about the abort instead. Throws eVetoed if a reactor vetoes the sub-command.
KvResult kvdbRunXrefSubCommand(const KvDbBlockTableRecord* block, KvXrefSubCommand command,
                               const std::function<KvResult(KvLateNotices&)>& work);

// If `work` throws, all its changes are reverted, even if the host drawing does not record undo. If the host drawing
// had no undo history before, it has none afterwards either, and releases drawings that are no longer loaded.
void kvdbXrefTransaction(KvDbDatabase* host, KvLateNotices& late, const std::function<void()>& work);
// For operations without further notifications.
void kvdbXrefTransaction(KvDbDatabase* host, const std::function<void()>& work);
