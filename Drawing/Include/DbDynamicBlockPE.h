// What the module of dynamic blocks tells the database. It derives from these classes and attaches its objects to the
// classes of block records and block references.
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
  // The entities of the block that this reference shows. A code other than eOk: all of them.
  virtual KvResult getVisibleEntities(const KvDbBlockReference* reference, KvDbObjectIdArray& ids) const = 0;
};

// Its class "AcDbDynamicBlockPurgePreventer" derives from this one too. An insert gives each dynamic block such an
// object.
class KvDbPurgePreventer {
public:
  virtual ~KvDbPurgePreventer() = default;
  virtual void setBlockId(const KvDbObjectId& block) = 0;
};
