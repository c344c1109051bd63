// KvDbObjectContextInterface: a protocol extension that queries and changes the contexts of an object, such as the
// annotation scales at which it is displayed. KvDbObjectContextInterface::cast(object) returns the extension of the
// object's class.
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

// The extension of all classes that do not register their own. Their objects have no contexts; adding or removing one
// returns eNotImplemented.
class KvDbObjectContextDefaultPE : public KvDbObjectContextInterface {
public:
  KV_DECLARE_MEMBERS(KvDbObjectContextDefaultPE);
  bool supportsCollection(const KvDbObject*, const KvString&) const override { return false; }
  bool hasContext(const KvDbObject*, const KvDbObjectContext*) const override { return false; }
  KvResult addContext(KvDbObject*, const KvDbObjectContext*) const override { return eNotImplemented; }
  KvResult removeContext(KvDbObject*, const KvDbObjectContext*) const override { return eNotImplemented; }
};
