// Notifications of a database's reactors and of its transaction reactors.
#include "DbDatabaseReactor.h"

#include "Module/ClassTable.h"
#include "DbDatabaseReactors.h"
#include "DbLayout.h"
#include "DbTransactionReactor.h"
#include "Undo/DbTransactImpl.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbDatabaseReactor, KvRxObject);

// Inline, because each change of a variable calls it twice.
[[gnu::always_inline]] inline std::unique_lock<KvMutex> KvDbDatabaseReactors::lockReactors() const {
  if (KvDbDatabaseState::getImpl(drawing())->multiThreadedMode() == KvDb::kSTMode) return {};
  return std::unique_lock(m_reactorLock);
}

bool KvDbDatabaseReactors::hasReactors() const {
  const auto lock = lockReactors();
  return !m_reactors.isEmpty();
}

// --- notifications

// Calls each reactor of the list that is still registered when its turn comes.
template<class List, class Callback> void KvDbDatabaseReactors::notify(List& live, Callback callback) {
  const auto locked = [&](auto look) {
    const auto lock = lockReactors();
    return look();
  };
  const List snapshot = locked([&] { return live; }); // shares its elements with the list until that changes
  if (snapshot.isEmpty()) return;
  const KvDbDatabasePtr kept(drawing());
  for (auto* reactor : snapshot)
    if (locked([&] { return std::as_const(live).getPtr() == snapshot.getPtr() || live.contains(reactor); }))
      KvDbTransactImpl::callApplication(KvDbTransactImpl::getImpl(drawing()), [&] { callback(reactor); });
}

template<class Callback> void KvDbDatabaseReactors::notifyReactors(const KvDbDatabase* database, Callback callback) {
  if (!database) return;
  KvDbDatabaseReactors& part = of(database);
  if (!part.m_isNotificationSuppressed) part.notify(part.m_reactors, callback);
}

#pragma GCC diagnostic ignored "-Wunused-parameter" // callbacks that do nothing
#define KV_DATABASE_EVENT(Name, parameters, arguments)                                                                 \
  void KvDbDatabaseReactor::Name parameters {}                                                                         \
  void KvDbDatabaseReactors::fire_##Name parameters {                                                                  \
    notifyReactors(db, [&](KvDbDatabaseReactor* reactor) { reactor->Name arguments; });                                \
  }
#define KV_TRANSACTION_EVENT(Name, parameters, arguments)                                                              \
  void KvDbTransactionReactor::Name parameters {}                                                                      \
  void KvDbDatabaseReactors::fire_##Name parameters {                                                                  \
    of(db).notify(of(db).m_transactionReactors, [&](KvDbTransactionReactor* reactor) { reactor->Name arguments; });    \
  }
#include "DbDatabaseEvents.def"

void KvDbDatabaseReactors::fireVariable(const KvDbDatabase* database, VariableCallback callback) {
  notifyReactors(database, [&](KvDbDatabaseReactor* reactor) {
    if (reactor != dbLayoutUpdater()) (reactor->*callback)(database);
  });
}

void KvDbDatabaseReactors::updateLayouts(const KvDbDatabase* database, VariableCallback callback) {
  if (!database) return;
  const KvDbDatabaseReactors& part = of(database);
  const bool hasUpdater = [&part] {
    const auto lock = part.lockReactors();
    return part.m_reactors.contains(dbLayoutUpdater());
  }();
  if (hasUpdater) (dbLayoutUpdater()->*callback)(database);
}

// --- registration

void KvDbDatabase::addReactor(KvDbDatabaseReactor* reactor) const {
  if (!reactor) return;
  const auto lock = KvDbDatabaseReactors::of(this).lockReactors();
  if (!KvDbDatabaseReactors::of(this).m_reactors.contains(reactor))
    KvDbDatabaseReactors::of(this).m_reactors.append(reactor);
}

void KvDbDatabase::removeReactor(KvDbDatabaseReactor* reactor) const {
  const auto lock = KvDbDatabaseReactors::of(this).lockReactors();
  KvDbDatabaseReactors::of(this).m_reactors.remove(reactor);
}

void KvDbDatabase::addTransactionReactor(KvDbTransactionReactor* reactor) {
  const auto lock = KvDbDatabaseReactors::of(this).lockReactors();
  if (reactor) KvDbDatabaseReactors::of(this).m_transactionReactors.append(reactor);
}

void KvDbDatabase::removeTransactionReactor(KvDbTransactionReactor* reactor) {
  const auto lock = KvDbDatabaseReactors::of(this).lockReactors();
  KvDbDatabaseReactors::of(this).m_transactionReactors.remove(reactor);
}

bool kvdbSetDbNotificationSuppression(KvDbDatabase* database, bool suppress) {
  return std::exchange(KvDbDatabaseReactors::of(database).m_isNotificationSuppressed, suppress);
}
