// KvDbObjectContextInterface: asks an object for its contexts, such as the annotation scales it is drawn for, and
// changes them. Reached through the object's class: KvDbObjectContextInterface::cast(object).
#pragma once

#include "DbObject.h"

class KvDbObjectContext;

class KvDbObjectContextInterface : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbObjectContextInterface);
  virtual bool supportsCollection(const KvDbObject* object, const KvString& collectionName) const = 0;
  virtual bool hasContext(const KvDbObject* object, const KvDbObjectContext* context) const = 0;
  virtual KvResult addContext(KvDbObject* object, const KvDbObjectContext* context) const = 0;
  virtual KvResult removeContext(KvDbObject* object, const KvDbObjectContext* context) const = 0;
};

// Answers for every class that has no extension of its own: no contexts, and every change is refused with
// eNotImplemented.
class KvDbObjectContextDefaultPE : public KvDbObjectContextInterface {
public:
  KV_DECLARE_MEMBERS(KvDbObjectContextDefaultPE);
  bool supportsCollection(const KvDbObject*, const KvString&) const override { return false; }
  bool hasContext(const KvDbObject*, const KvDbObjectContext*) const override { return false; }
  KvResult addContext(KvDbObject*, const KvDbObjectContext*) const override { return eNotImplemented; }
  KvResult removeContext(KvDbObject*, const KvDbObjectContext*) const override { return eNotImplemented; }
};
