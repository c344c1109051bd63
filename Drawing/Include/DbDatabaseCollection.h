// KvDbDatabaseCollection: the drawings that a host has created and that still live, for hosts that work with several at
// once. It owns none of them. A host that wants it makes one and publishes it under its class name:
//
//   KvDbDatabaseCollection::rxInit();
//   kvrxSysRegistry()->putAt(KvDbDatabaseCollection::desc()->name(), KvDbDatabaseCollection::createObject());
#pragma once

#include "KvRxIterator.h"

class KvDbDatabaseCollection : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDatabaseCollection);
  // In the order of their creation, since the collection was made. The iterator keeps those ahead of it alive;
  // its next() is true for every step, also the one past the last drawing.
  virtual KvSmartPtr<KvRxIterator> newIterator() = 0;
  virtual int count() = 0;
};

KvDbDatabaseCollection* kvdbDatabaseCollection(); // the published one, or null
