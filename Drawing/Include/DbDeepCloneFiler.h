// The filers through which one object is copied. While the original writes its fields they note who has to come along:
// within a drawing all that it owns, into another one what it owns hard and what it points to hard. A class that makes
// its copy itself does as KvDbObject::subDeepClone does:
//
//   KvDbDeepCloneFilerPtr filer = KvDbDeepCloneFiler::createObject(&idMap);
//   dwgOut(filer);
//   filer->seek(0, KvDb::kSeekFromStart);
//   copy->dwgIn(filer);
//   idMap.assign({objectId(), copy->objectId(), true, false, isPrimary});
//   filer->cloneQueuedObjects();
#pragma once

#include "DbDwgFiler.h"
#include "DbIdMapping.h"

class KvGeMatrix3d;

class KvDbDeepCloneFiler : public KvDbDwgFiler {
public:
  KV_DECLARE_MEMBERS(KvDbDeepCloneFiler);
  static KvSmartPtr<KvDbDeepCloneFiler> createObject(KvDbIdMapping* idMap); // eNullPointer

  virtual void resetQueue() = 0;
  virtual bool nextQueuedId(KvDbObjectId& id) = 0; // false at the end
  virtual KvDbIdMapping& idMapping() const = 0;
  // Copies them under the copies of their owners. The far end of a long chain, and entities that are only pointed to,
  // wait until the outermost copy has done the rest.
  virtual void cloneQueuedObjects() = 0;
};
using KvDbDeepCloneFilerPtr = KvSmartPtr<KvDbDeepCloneFiler>;

class KvDbWblockCloneFiler : public KvDbDeepCloneFiler {
public:
  KV_DECLARE_MEMBERS(KvDbWblockCloneFiler);
  static KvSmartPtr<KvDbWblockCloneFiler> createObject(KvDbIdMapping* idMap);
};
using KvDbWblockCloneFilerPtr = KvSmartPtr<KvDbWblockCloneFiler>;

bool kvdbIsWblockFilerFor(const KvDbFiler* filer, KvDb::DeepCloneType context);

// A module that keeps associations between objects attaches a reactor of its class "KvDbAssocNetCloneCtx" to a drawing
// that gets copies. When that derives from this class too, it hears how they have been moved.
class KvDbCloneTransformListener {
public:
  virtual ~KvDbCloneTransformListener() = default;
  virtual void clonesTransformed(const KvGeMatrix3d& transform) = 0;
};
