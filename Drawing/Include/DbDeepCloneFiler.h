// The filers that are used to clone an object. While the original writes its fields, the filer queues the objects that
// have to be cloned with it: when cloning within a drawing, all objects that it owns; when cloning into another
// drawing, its hard-owned objects and the targets of its hard pointers. A class with its own clone function overrides
// KvDbObject::subDeepClone, and proceeds like this:
//
//   const auto copy = MyObject::createObject();
//   idMap.destDb()->addKvDbObject(copy);
//   copy->setKvDbObjectIdsInFlux(); // at the end, it is added to its owner, and its ids are translated
//   KvDbDeepCloneFilerPtr filer = KvDbDeepCloneFiler::createObject(&idMap);
//   dwgOut(filer);
//   filer->seek(0, KvDb::kSeekFromStart);
//   kvThrowIfFailed(copy->dwgIn(filer));
//   if (isPrimary) copy->setOwnerId(owner->objectId());
//   idMap.assign({objectId(), copy->objectId(), true, false, isPrimary});
//   filer->cloneQueuedObjects();
//   return copy;
#pragma once

#include "DbDwgFiler.h"
#include "DbIdMapping.h"

class KvGeMatrix3d;

class KvDbDeepCloneFiler : public KvDbDwgFiler {
public:
  KV_DECLARE_MEMBERS(KvDbDeepCloneFiler);
  static KvSmartPtr<KvDbDeepCloneFiler> createObject(KvDbIdMapping* idMap); // throws eNullPointer if `idMap` is null

  virtual void resetQueue() = 0;                   // nextQueuedId starts again with the first object
  virtual bool nextQueuedId(KvDbObjectId& id) = 0; // false at the end of the queue
  virtual KvDbIdMapping& idMapping() const = 0;
  // Clones the queued objects; each clone is owned by the clone of its original's owner. Deeply nested objects, and
  // entities that are referenced but not owned, are cloned last, before the outermost call returns.
  virtual void cloneQueuedObjects() = 0;
};
using KvDbDeepCloneFilerPtr = KvSmartPtr<KvDbDeepCloneFiler>;

class KvDbWblockCloneFiler : public KvDbDeepCloneFiler {
public:
  KV_DECLARE_MEMBERS(KvDbWblockCloneFiler);
  static KvSmartPtr<KvDbWblockCloneFiler> createObject(KvDbIdMapping* idMap);
};
using KvDbWblockCloneFilerPtr = KvSmartPtr<KvDbWblockCloneFiler>;

// Returns whether `filer` is a KvDbWblockCloneFiler that is used for this type of cloning.
bool kvdbIsWblockFilerFor(const KvDbFiler* filer, KvDb::DeepCloneType context);

// When objects have been cloned into a drawing, a module that manages associations between objects attaches a reactor
// of its class "KvDbAssocNetCloneCtx" to that drawing. If this reactor also derives from KvDbCloneTransformListener, it
// is notified of the transform that was applied to the clones.
class KvDbCloneTransformListener {
public:
  virtual ~KvDbCloneTransformListener() = default;
  virtual void clonesTransformed(const KvGeMatrix3d& transform) = 0;
};
