// KvDbDatabaseCollection: all databases that exist in the application, for applications that work with several at once.
// The collection does not own them. An application that needs it creates one and registers it under its class name:
//
//   KvDbDatabaseCollection::rxInit();
//   kvrxSysRegistry()->putAt(KvDbDatabaseCollection::desc()->name(), KvDbDatabaseCollection::createObject());
#pragma once

#include "KvRxIterator.h"

class KvDbDatabaseCollection : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDatabaseCollection);
  // Iterates over the databases created since the collection was, in the order of their creation. The iterator keeps
  // the remaining ones alive. next() returns true for every step, including the one past the last database.
  virtual KvSmartPtr<KvRxIterator> newIterator() = 0;
  virtual int count() = 0;
};

KvDbDatabaseCollection* kvdbDatabaseCollection(); // the registered collection, or null
