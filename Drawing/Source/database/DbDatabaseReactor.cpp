// Notices of a database to its reactors and to the reactors of its transactions.
#include "DbDatabaseReactor.h"

#include "ClassTable.h"
#include "DbDatabaseReactors.h"
#include "DbTransactionReactor.h"

// The fire_ functions below are static members of KvDbDatabaseReactors, while this class is the
// interface that they call.
KV_DEFINE_ABSTRACT_CLASS(KvDbDatabaseReactor, KvRxObject);

// Defines one static fire_ function: the line for goodbye becomes
// KvDbDatabaseReactors::fire_goodbye, which calls goodbye on the registered reactors through
// notify. Both params and args bring their own parentheses, and params must name the drawing
// database, because the body uses that name. With a null database or suppressed notifications the
// call does nothing.
#define KV_DATABASE_NOTICE(name, params, args)                                                                         \
  void KvDbDatabaseReactors::fire_##name params {                                                                      \
    KvDbDatabaseReactors* impl = database ? &of(database) : nullptr;                                                   \
    if (!impl || impl->m_isNotificationSuppressed) return;                                                             \
    impl->notify(impl->m_reactors, [&](KvDbDatabaseReactor* reactor) { reactor->name args; });                         \
  }
// A new notice needs three things that agree: a line here, a declaration in KvDbDatabaseReactors,
// and a method of KvDbDatabaseReactor that has the same name and accepts these arguments. The ids
// of proxyResurrectionCompleted are the caller's own array, not a copy for each reactor.
KV_DATABASE_NOTICE(objectAppended, (const KvDbDatabase* database, const KvDbObject* object), (database, object))
KV_DATABASE_NOTICE(objectUnAppended, (const KvDbDatabase* database, const KvDbObject* object), (database, object))
KV_DATABASE_NOTICE(objectReAppended, (const KvDbDatabase* database, const KvDbObject* object), (database, object))
KV_DATABASE_NOTICE(objectOpenedForModify, (const KvDbDatabase* database, const KvDbObject* object), (database, object))
KV_DATABASE_NOTICE(objectModified, (const KvDbDatabase* database, const KvDbObject* object), (database, object))
KV_DATABASE_NOTICE(objectErased, (const KvDbDatabase* database, const KvDbObject* object, bool erased),
                   (database, object, erased))
KV_DATABASE_NOTICE(headerSysVarWillChange, (const KvDbDatabase* database, const KvString& name), (database, name))
KV_DATABASE_NOTICE(headerSysVarChanged, (const KvDbDatabase* database, const KvString& name), (database, name))
KV_DATABASE_NOTICE(proxyResurrectionCompleted,
                   (const KvDbDatabase* database, const KvString& appName, KvDbObjectIdArray& ids),
                   (database, appName, ids))
KV_DATABASE_NOTICE(undoStarted, (const KvDbDatabase* database, bool redo), (database, redo))
KV_DATABASE_NOTICE(undoEnded, (const KvDbDatabase* database, bool redo), (database, redo))
KV_DATABASE_NOTICE(undoAborted, (const KvDbDatabase* database, bool redo), (database, redo))
KV_DATABASE_NOTICE(goodbye, (const KvDbDatabase* database), (database))
#undef KV_DATABASE_NOTICE

#define KV_TRANSACTION_NOTICE(name, params, args)                                                                      \
  void KvDbDatabaseReactors::fire_##name params {                                                                      \
    KvDbDatabaseReactors* impl = database ? &of(database) : nullptr;                                                   \
    impl->notify(impl->m_transactionReactors, [&](KvDbTransactionReactor* reactor) { reactor->name args; });           \
  }
KV_TRANSACTION_NOTICE(transactionAboutToStart, (KvDbDatabase * database), (database))
KV_TRANSACTION_NOTICE(transactionStarted, (KvDbDatabase * database), (database))
KV_TRANSACTION_NOTICE(transactionAboutToEnd, (KvDbDatabase * database), (database))
KV_TRANSACTION_NOTICE(transactionEnded, (KvDbDatabase * database), (database))
KV_TRANSACTION_NOTICE(transactionAboutToAbort, (KvDbDatabase * database), (database))
KV_TRANSACTION_NOTICE(transactionAborted, (KvDbDatabase * database), (database))
KV_TRANSACTION_NOTICE(endCalledOnOutermostTransaction, (KvDbDatabase * database), (database))
KV_TRANSACTION_NOTICE(objectIdSwapped, (const KvDbObject* a, const KvDbObject* b, KvDbDatabase* database),
                      (a, b, database))
#undef KV_TRANSACTION_NOTICE

// --- registration

void KvDbDatabase::addReactor(KvDbDatabaseReactor* reactor) const {
  // Null is ignored here, because notify calls a method on whatever the list holds.
  if (!reactor) return;
  // The lock covers both the test and the append. Otherwise two threads that add the same reactor
  // could both find it missing and list it twice.
  const auto lock = KvDbDatabaseReactors::of(this).lockReactors();
  if (!KvDbDatabaseReactors::of(this).m_reactors.contains(reactor))
    KvDbDatabaseReactors::of(this).m_reactors.append(reactor);
}

// A reactor may be removed from within a notice: notify works on a copy of the list and looks in
// the live list before each call, so a reactor removed by an earlier callback is skipped. Removal
// does not wait for a callback that is already running, since notify holds no lock while it calls.
void KvDbDatabase::removeReactor(KvDbDatabaseReactor* reactor) const {
  const auto lock = KvDbDatabaseReactors::of(this).lockReactors();
  KvDbDatabaseReactors::of(this).m_reactors.remove(reactor);
}

void KvDbDatabase::addTransactionReactor(KvDbTransactionReactor* reactor) {
  // The same mutex guards both lists of reactors.
  const auto lock = KvDbDatabaseReactors::of(this).lockReactors();
  if (reactor) KvDbDatabaseReactors::of(this).m_transactionReactors.append(reactor);
}

void KvDbDatabase::removeTransactionReactor(KvDbTransactionReactor* reactor) {
  const auto lock = KvDbDatabaseReactors::of(this).lockReactors();
  KvDbDatabaseReactors::of(this).m_transactionReactors.remove(reactor);
}

// Returns the former setting, so that nested callers can put it back. If an outer call gets false
// and an inner one gets true, the inner caller restores true and notices stay off until the outer
// caller restores false.
bool kvdbSetDbNotificationSuppression(KvDbDatabase* database, bool suppress) {
  return std::exchange(KvDbDatabaseReactors::of(database).m_isNotificationSuppressed, suppress);
}
