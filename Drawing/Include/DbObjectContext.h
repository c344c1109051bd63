// Contexts: what an object can keep a separate set of data for, such as the scales it is drawn at. Contexts of one kind
// form a collection, and a drawing holds its collections by name:
//
//   KvDbObjectContextCollection* scales =
//       drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION);
//   for (auto it = scales->newIterator(); !it->done(); it->next()) use(it->getContext()->getName());
#pragma once

#include "KvRxDefs.h"
#include <cstdint>
#include <map>

class KvDbObject;

class KvDbObjectContext : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbObjectContext);
  virtual KvString getName() const = 0;
  virtual KvResult setName(const KvString& name) = 0;
  virtual std::intptr_t uniqueIdentifier() const = 0; // the same for all that stand for one thing
  virtual KvString collectionName() const = 0;
};
using KvDbObjectContextPtr = KvSmartPtr<KvDbObjectContext>;

class KvDbObjectContextCollectionIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbObjectContextCollectionIterator);
  virtual KvResult start() = 0;
  virtual bool next() = 0; // false when it was done already
  virtual bool done() const = 0;
  virtual KvDbObjectContextPtr getContext() const = 0; // null when it is done
};
using KvDbObjectContextCollectionIteratorPtr = KvSmartPtr<KvDbObjectContextCollectionIterator>;

class KvDbObjectContextCollection : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbObjectContextCollection);
  virtual KvString name() const = 0;
  virtual KvDbObjectContextPtr currentContext(const KvDbObject* object) const = 0; // the object may be null
  virtual KvResult setCurrentContext(const KvDbObjectContext* context) = 0;
  virtual KvResult addContext(const KvDbObjectContext* context) = 0;
  virtual KvResult removeContext(const KvString& name) = 0;
  virtual KvResult lockContext(const KvDbObjectContext* context) = 0;
  virtual KvResult unlockContext() = 0;
  virtual bool locked() const = 0;
  virtual KvDbObjectContextPtr getContext(const KvString& name) const = 0; // null when there is none
  virtual bool hasContext(const KvString& name) const = 0;
  virtual KvDbObjectContextCollectionIteratorPtr newIterator() const = 0;
};
using KvDbObjectContextCollectionPtr = KvSmartPtr<KvDbObjectContextCollection>;

class KvDbObjectContextManager : public KvRxObject { // names that differ in case are different names
public:
  KV_DECLARE_MEMBERS(KvDbObjectContextManager);
  // eInvalidInput without a name or a collection. A name that is taken keeps the collection it has, with eOk.
  KvResult registerContextCollection(const KvString& name, KvDbObjectContextCollection* collection);
  KvResult unregisterContextCollection(const KvString& name);                 // eKeyNotFound
  KvDbObjectContextCollection* contextCollection(const KvString& name) const; // null when there is none

private:
  std::map<KvString, KvDbObjectContextCollectionPtr> m_collections;
};
using KvDbObjectContextManagerPtr = KvSmartPtr<KvDbObjectContextManager>;
