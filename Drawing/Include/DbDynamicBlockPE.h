// Protocol extensions by which the module for dynamic blocks supplies information to the database. The module derives
// from these classes and attaches its objects to the classes of block table records and block references.
#pragma once

#include "DbObject.h"

class KvDbBlockReference;

class KvDbDynamicBlockPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDynamicBlockPE);
  virtual bool isDynamicBlock(const KvDbObject* block) const = 0;
};

class KvDbDynamicBlockReferencePE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDynamicBlockReferencePE);
  // Returns the entities of the block that are visible in this block reference. All of them are taken as visible if the
  // result is not eOk.
  virtual KvResult getVisibleEntities(const KvDbBlockReference* reference, KvDbObjectIdArray& ids) const = 0;
};

// Second base of the module's class "AcDbDynamicBlockPurgePreventer". When a drawing is inserted as a block, each
// dynamic block gets such an object in its extension dictionary.
class KvDbPurgePreventer {
public:
  virtual ~KvDbPurgePreventer() = default;
  virtual void setBlockId(const KvDbObjectId& block) = 0;
};
