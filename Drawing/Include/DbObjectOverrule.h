// Overrules for all objects. KvDbObjectOverrule replaces how objects are opened, closed, erased and cloned,
// KvDbPropertiesOverrule their class id and their listing. The default implementations call the next applicable
// overrule or, after the last one, the object's own function.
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
