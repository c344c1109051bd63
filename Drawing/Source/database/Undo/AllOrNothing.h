// All or nothing: the frame around an operation that makes several changes, any of which may fail.
//
//   kvdbAllOrNothing(database, [&] {
//     ... // throw to take back everything that was changed here
//   });
#pragma once

#include "DbTransactImpl.h"
#include "KvFirstException.h"
#include <functional>
#include <initializer_list>

using KvDbWork = std::function<void()>;

// Runs `work` in a transaction. If it throws, every change is taken back, also while undo recording is off, and the
// exception is passed on. If a reactor aborts the transaction, `work` runs to its end; then everything is taken back,
// and eNotApplicable is thrown.
//
// While the transaction ends, reactors are notified of the changes, which are final by then. What they throw is kept in
// `late`, for callers that have more notifications to send; without `late` it is thrown at the end.
//
// The changes become part of the undo history if there is one. A database without a history has none afterwards.
void kvdbAllOrNothing(KvDbDatabase* database, const KvDbWork& work, KvFirstException* late = nullptr);

// The same for a function of an object, which a reactor can only refuse: what it throws when the changes are final is
// ignored, as when an object closes. Without a database, and while that is loaded or undone, `work` just runs.
void kvdbUnlessRefused(KvDbDatabase* database, const KvDbWork& work);

// The same for an object that reads a list of values. For undo and for reactors of transactions, this is a change like
// any other. `read` just runs if the object is in no drawing, and while the application has disabled undo recording:
// then a refused list leaves its changes.
void kvdbUnlessListRefused(const KvDbObject* object, const KvDbWork& read);

// Like the first function, but for changes in several databases, such as a drawing and its xref: all of them change, or
// none. If one of them has an undo history, all have one afterwards, so that the changes can be undone together.
//
//   kvdbAllOrNothing({host, reference}, [&] {
//     ...
//   });
void kvdbAllOrNothing(std::initializer_list<KvDbDatabase*> databases, const KvDbWork& work,
                      KvFirstException* late = nullptr,
                      KvDbTransactImpl::LevelOwner owner = KvDbTransactImpl::kOperation);

// Runs `work` and always takes its changes back, for example those that prepare objects for an older file version. Redo
// remains possible. Passes on what `work` throws, and throws if something could not be restored.
void kvdbWithoutTrace(KvDbDatabase* database, const KvDbWork& work);

// The frame in its single steps: for work that is done in several calls, or that notifies of its end or its failure.
// It records only what the application has asked for: while undo recording is off, a failure removes unfinished copies,
// but no other changes.
class KvDbAtomicChange {
public:
  explicit KvDbAtomicChange(KvDbDatabase* database, // starts the transaction
                            KvDbTransactImpl::LevelOwner owner = KvDbTransactImpl::kOperation);
  ~KvDbAtomicChange(); // aborts it if it has neither ended nor been aborted
  KvDbAtomicChange(const KvDbAtomicChange&) = delete;
  KvDbAtomicChange& operator=(const KvDbAtomicChange&) = delete;
  bool isOpen() const { return m_isOpen && *m_pOutcome != KvDbTransactImpl::kGoneWithDatabase; }
  bool hasInnerTransactions() const { return isOurs() && m_pDatabase->numActiveTransactions() > m_level; }

  // If `work` throws, or if a reactor has aborted the transaction (eNotApplicable): calls `notifyAborted`, takes all
  // changes back and throws. May be called several times. In between, the transaction can be aborted at once.
  void attempt(const KvDbWork& work, const KvDbWork& notifyAborted = {});
  // Ends the transaction, then calls `notifyEnded`. A reactor may still refuse: then it fails as attempt() does.
  // An exception that reactors throw when the changes are final is passed on after `notifyEnded`.
  void end(const KvDbWork& notifyEnded = {}, const KvDbWork& notifyAborted = {});
  void abort(const KvDbWork& notifyAborted = {}); // throws nothing; does nothing after the end

private:
  friend void kvdbAllOrNothing(std::initializer_list<KvDbDatabase*>, const KvDbWork&, KvFirstException*,
                               KvDbTransactImpl::LevelOwner);
  bool isOurs() const { return *m_pOutcome == KvDbTransactImpl::kStillOpen; }
  void checkOpen() const; // throws eNotApplicable
  void announceEnd();     // reactors may refuse
  void makeEndFinal() { KvDbTransactImpl::getImpl(m_pDatabase)->makeEndFinal(m_level); }
  void close();

  KvDbDatabase* m_pDatabase;
  KvDbHandle m_firstHandle; // of the objects that are created meanwhile
  int m_level;
  std::shared_ptr<const KvDbTransactImpl::Outcome> m_pOutcome;
  bool m_isOpen = true;
};
