// Object contexts. An object can store a separate set of data for each context, for example for each annotation scale
// at which it is displayed. Contexts of one kind form a collection, and a drawing stores its collections by name:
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
  virtual std::intptr_t uniqueIdentifier() const = 0; // equal for contexts that represent the same object
  virtual KvString collectionName() const = 0;
};
using KvDbObjectContextPtr = KvSmartPtr<KvDbObjectContext>;

class KvDbObjectContextCollectionIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbObjectContextCollectionIterator);
  virtual KvResult start() = 0;
  virtual bool next() = 0; // returns false if the iterator was already done
  virtual bool done() const = 0;
  virtual KvDbObjectContextPtr getContext() const = 0; // null if the iterator is done
};
using KvDbObjectContextCollectionIteratorPtr = KvSmartPtr<KvDbObjectContextCollectionIterator>;

// What the functions return depends on the kind of collection; see DbAnnotationScale.h for the annotation scales.
class KvDbObjectContextCollection : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbObjectContextCollection);
  virtual KvString name() const = 0;
  virtual KvDbObjectContextPtr currentContext(const KvDbObject* object) const = 0; // `object` may be null
  virtual KvResult setCurrentContext(const KvDbObjectContext* context) = 0;
  virtual KvResult addContext(const KvDbObjectContext* context) = 0;
  virtual KvResult removeContext(const KvString& name) = 0;
  virtual KvResult lockContext(const KvDbObjectContext* context) = 0;
  virtual KvResult unlockContext() = 0;
  virtual bool locked() const = 0;
  virtual KvDbObjectContextPtr getContext(const KvString& name) const = 0; // null if there is none
  virtual bool hasContext(const KvString& name) const = 0;
  virtual KvDbObjectContextCollectionIteratorPtr newIterator() const = 0;
};
using KvDbObjectContextCollectionPtr = KvSmartPtr<KvDbObjectContextCollection>;

class KvDbObjectContextManager : public KvRxObject { // the names of the collections are case-sensitive
public:
  KV_DECLARE_MEMBERS(KvDbObjectContextManager);
  // Returns eInvalidInput if the name is empty or `collection` is null. If a collection of this name is already
  // registered, keeps that one and returns eOk.
  KvResult registerContextCollection(const KvString& name, KvDbObjectContextCollection* collection);
  KvResult unregisterContextCollection(const KvString& name); // returns eKeyNotFound if there is no such collection
  KvDbObjectContextCollection* contextCollection(const KvString& name) const; // null if there is none

private:
  std::map<KvString, KvDbObjectContextCollectionPtr> m_collections;
};
using KvDbObjectContextManagerPtr = KvSmartPtr<KvDbObjectContextManager>;
