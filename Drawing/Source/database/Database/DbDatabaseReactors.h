// KvDbDatabaseReactors: the reactors of a database and of its transactions, and the functions that notify them.
#pragma once

#include "DbDatabase.h"
#include "DrawingPart.h"
#include "KvThreads.h"

class KvDbDatabaseReactors : public KvDrawingPart<KvDbDatabaseReactors> {
public:
#define KV_DATABASE_EVENT(name, parameters, arguments) static void fire_##name parameters;
#define KV_TRANSACTION_EVENT KV_DATABASE_EVENT
#include "DbDatabaseEvents.def"
  using VariableCallback = void (KvDbDatabaseReactor::*)(const KvDbDatabase*);
  // The callback of one variable. Layouts follow the variable at once, also while reactors are not notified.
  static void fireVariable(const KvDbDatabase* database, VariableCallback callback); // without the layout updater
  static void updateLayouts(const KvDbDatabase* database, VariableCallback callback);
  bool hasReactors() const;

private:
  template<class List, class Callback> void notify(List& live, Callback callback);
  template<class Callback> static void notifyReactors(const KvDbDatabase* database, Callback callback);
  std::unique_lock<KvMutex> lockReactors() const; // locks only if several threads use the database

  KvArray<KvDbDatabaseReactor*, KvMemoryAllocator<KvDbDatabaseReactor*>> m_reactors;
  KvArray<KvDbTransactionReactor*, KvMemoryAllocator<KvDbTransactionReactor*>> m_transactionReactors;
  mutable KvMutex m_reactorLock;
  bool m_isNotificationSuppressed = false;

  friend class KvDbDatabase;
  friend bool kvdbSetDbNotificationSuppression(KvDbDatabase*, bool);
};
