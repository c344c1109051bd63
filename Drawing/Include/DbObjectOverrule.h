// Overrules of the object base: take over opening, closing, erasing and copying of objects, or how their class shows
// itself. Each default passes on to the next applicable overrule, and last to the object's own operation.
#pragma once

#include "DbObject.h"
#include "KvRxOverrule.h"

class KvDbEntity;

class KvDbObjectOverrule : public KvRxOverrule {
public:
  KV_DECLARE_MEMBERS(KvDbObjectOverrule);
  virtual KvResult open(KvDbObject* object, KvDb::OpenMode mode);
  virtual KvResult close(KvDbObject* object);
  virtual KvResult erase(KvDbObject* object, bool erasing);
  virtual KvDbObjectPtr deepClone(const KvDbObject* object, KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary);
  virtual KvDbObjectPtr wblockClone(const KvDbObject* object, KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary);
};

class KvDbPropertiesOverrule : public KvRxOverrule {
public:
  KV_DECLARE_MEMBERS(KvDbPropertiesOverrule);
  virtual KvResult getClassID(const KvDbObject* object, void* classId);
  virtual void list(const KvDbEntity* entity);
};
