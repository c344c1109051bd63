#include "DbDatabaseReactor.h"
#include "VariableChange.h"

void KvDbDatabaseReactors::fireVariable(const KvDbDatabase* database,
                                        void (KvDbDatabaseReactor::*callback)(const KvDbDatabase*)) {
  KvDbDatabaseReactors* impl = &of(database);
  if (impl->m_isNotificationSuppressed) return;
  impl->notify(impl->m_reactors, [&](KvDbDatabaseReactor* reactor) { (reactor->*callback)(database); });
}

#define KV_NOTICE(name)                                                                                                \
  void KvDbDatabaseReactors::fire_##name(const KvDbDatabase* database) {                                               \
    fireVariable(database, &KvDbDatabaseReactor::name);                                                                \
  }
#define KV_HDR(N, T, Mode, ...)                                                                                        \
  KV_IF_SETTABLE(Mode, KV_NOTICE(headerSysVar_##N##_WillChange) KV_NOTICE(headerSysVar_##N##_Changed))
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, ...) KV_NOTICE(headerSysVar_dim##N##_WillChange) KV_NOTICE(headerSysVar_dim##N##_Changed)
#include "Variables/DimensionVariables.def"

void tellApplication(KvDbDatabase* database, const KvString& name, ApplicationNotice notice) {
  if (const KvSmartPtr<KvRxEventImpl> events = kvrxEvent())
    KvDbDatabaseState::callHost(KvDbDatabaseState::getImpl(database), [&] { (events->*notice)(database, name); });
}

namespace {

// The database's reactors hear it first, then the application's.
void announce(const KvDbDatabase* database, const KvVariable& variable,
              void (*fireNamed)(const KvDbDatabase*, const KvString&), void (*fireOwn)(const KvDbDatabase*),
              ApplicationNotice fireToApplication) {
  if (!KvRxEventImpl::isAnybodyListening() && !KvDbDatabaseReactors::of(database).hasReactors()) return;
  const KvString name = KvString(variable.name).makeUpper();
  fireNamed(database, name);
  fireOwn(database);
  tellApplication(const_cast<KvDbDatabase*>(database), name, fireToApplication);
}

} // namespace

void announceWillChange(const KvDbDatabase* database, const KvVariable& variable) {
  announce(database, variable, KvDbDatabaseReactors::fire_headerSysVarWillChange, variable.fireWillChange,
           &KvRxEventImpl::fire_sysVarWillChange);
}

void announceChanged(const KvDbDatabase* database, const KvVariable& variable) {
  announce(database, variable, KvDbDatabaseReactors::fire_headerSysVarChanged, variable.fireChanged,
           &KvRxEventImpl::fire_sysVarChanged);
}
