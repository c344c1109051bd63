// KvDbDatabaseReactors: who listens to a drawing and to its transactions, and the notices that go to them.
#pragma once

#include "DbDatabaseState.h"
#include "DrawingPart.h"
#include "KvThreads.h"

// The lists belong to one drawing and are reached with of(database). The fire_ functions are
// static and take the database, so that senders need not fetch this part themselves. They end in
// notify, which does the locking and calls the reactors.
class KvDbDatabaseReactors : public KvDrawingPart<KvDbDatabaseReactors> {
public:
  static void fire_objectAppended(const KvDbDatabase* database, const KvDbObject* object);
  static void fire_objectUnAppended(const KvDbDatabase* database, const KvDbObject* object);
  static void fire_objectReAppended(const KvDbDatabase* database, const KvDbObject* object);
  static void fire_objectOpenedForModify(const KvDbDatabase* database, const KvDbObject* object);
  static void fire_objectModified(const KvDbDatabase* database, const KvDbObject* object);
  static void fire_objectErased(const KvDbDatabase* database, const KvDbObject* object, bool erased);
  // Counts database reactors only: transaction reactors and the suppression flag make no
  // difference to the answer.
  bool hasReactors() const {
    const auto lock = lockReactors();
    return !m_reactors.isEmpty();
  }
  static void fire_headerSysVarWillChange(const KvDbDatabase* database, const KvString& name);
  static void fire_headerSysVarChanged(const KvDbDatabase* database, const KvString& name);
// Declares a pair of notices for each header variable whose Mode is settable; KV_IF_SETTABLE drops
// the pair for the others.
#define KV_HDR(N, T, Mode, ...)                                                                                        \
  KV_IF_SETTABLE(Mode, static void fire_headerSysVar_##N##_WillChange(const KvDbDatabase* database);                   \
                 static void fire_headerSysVar_##N##_Changed(const KvDbDatabase* database);)
#include "Variables/HeaderVariables.def"
// Dimension variables get their pair without a test of the mode, under names with the prefix dim.
#define KV_DIM(N, ...)                                                                                                 \
  static void fire_headerSysVar_dim##N##_WillChange(const KvDbDatabase* database);                                     \
  static void fire_headerSysVar_dim##N##_Changed(const KvDbDatabase* database);
#include "Variables/DimensionVariables.def"
  static void fire_proxyResurrectionCompleted(const KvDbDatabase* database, const KvString& appName,
                                              KvDbObjectIdArray& ids);
  static void fire_undoStarted(const KvDbDatabase* database, bool redo);
  static void fire_undoEnded(const KvDbDatabase* database, bool redo);
  static void fire_undoAborted(const KvDbDatabase* database, bool redo);
  static void fire_goodbye(const KvDbDatabase* database);
  static void fire_transactionAboutToStart(KvDbDatabase* database);
  static void fire_transactionStarted(KvDbDatabase* database);
  static void fire_transactionAboutToEnd(KvDbDatabase* database);
  static void fire_transactionEnded(KvDbDatabase* database);
  static void fire_transactionAboutToAbort(KvDbDatabase* database);
  static void fire_transactionAborted(KvDbDatabase* database);
  static void fire_endCalledOnOutermostTransaction(KvDbDatabase* database);
  static void fire_objectIdSwapped(const KvDbObject* a, const KvDbObject* b, KvDbDatabase* database);

private:
  // Calls `callback` on each reactor of the list that is still registered when its turn comes.
  template<class Reactor, class Callback>
  void notify(KvArray<Reactor*, KvMemoryAllocator<Reactor*>>& live, Callback callback) {
    // Holds the lock only while look runs, so that no lock is held during a callback and a reactor
    // can add or remove reactors from it.
    const auto locked = [&](auto look) {
      const auto lock = lockReactors();
      return look();
    };
    // The copy keeps the loop valid when callbacks change the live list. A reactor added during a
    // notice is not in the copy and first hears the next notice.
    const auto snapshot = locked([&] { return live; });
    // The live list is asked again for each reactor, because an earlier callback may have removed
    // a later one, whose object may be gone by then. With A and B listed, if A removes B, B is not
    // called.
    for (Reactor* reactor : snapshot)
      if (locked([&] { return live.contains(reactor); }))
        KvDbDatabaseState::callHost(KvDbDatabaseState::getImpl(drawing()), [&] { callback(reactor); });
  }
  std::unique_lock<KvMutex> lockReactors() const { // the lists of reactors, in the modes of several threads
    // In kSTMode the result is a lock that owns no mutex, so single-threaded use costs no locking.
    return KvDbDatabaseState::getImpl(drawing())->multiThreadedMode() == KvDb::kSTMode
               ? std::unique_lock<KvMutex>()
               : std::unique_lock<KvMutex>(m_reactorLock);
  }

  // Takes a pointer to the reactor's method, as the notices of single variables differ only in the
  // method and carry nothing but the database.
  static void fireVariable(const KvDbDatabase* database, void (KvDbDatabaseReactor::*callback)(const KvDbDatabase*));

  KvArray<KvDbDatabaseReactor*, KvMemoryAllocator<KvDbDatabaseReactor*>> m_reactors;
  KvArray<KvDbTransactionReactor*, KvMemoryAllocator<KvDbTransactionReactor*>> m_transactionReactors;
  // Mutable because const functions such as hasReactors lock it too.
  mutable KvMutex m_reactorLock;
  bool m_isNotificationSuppressed = false;

  // The registration functions of the database and the suppression switch work on the private
  // members directly.
  friend class KvDbDatabase;
  friend bool kvdbSetDbNotificationSuppression(KvDbDatabase*, bool);
};
