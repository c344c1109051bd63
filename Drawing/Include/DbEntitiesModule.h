// KvDbEntitiesModule: what the database asks of the module "QX_DbEntities", which has lines, arcs, polylines and texts.
// The database loads it by name when it needs it; a drawing whose usingCoreOnly() is true does without.
#pragma once

#include "DbObjectId.h"
#include "KvArray.h"
#include "KvError.h"
#include "KvRxModule.h"

class KvDbBlockReference;
class KvDbAuditInfo;
class KvDbEntity;
class KvDbViewport;
class KvGeMatrix3d;

class KvDbEntitiesModule : public KvRxModule {
public:
  // The block of a built-in arrowhead (DbDimUtil.h), made unless the drawing has it: of size 1, pointing along X, its
  // tip at the origin. Null for any other name.
  virtual KvDbObjectId createArrowBlock(KvDbDatabase* database, const KvString& name) = 0;
  // What is missing of the dictionary and its style "Standard" is made, as a derived write. That style becomes the
  // current one when there is none.
  virtual void ensureDefaultTableStyle(KvDbDatabase* database) = 0;
  virtual void ensureDefaultMLeaderStyle(KvDbDatabase* database, int flags) = 0;
  // Appends moved copies of the entities of its block; eCannotExplode, and none, when one cannot be had.
  virtual KvResult explodeBlockReference(const KvDbBlockReference* reference, KvArray<KvRxObjectPtr>& pieces) = 0;
  // Never singular: the identity for a viewport without a scale.
  virtual KvGeMatrix3d modelToPaper(const KvDbViewport* viewport) = 0;
  // Appends simpler entities that look the same; eNotImplemented when there are none.
  virtual KvResult explodeGeometry(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) = 0;
  virtual KvResult evaluateFields(KvDbDatabase* database, int context) = 0; // all of them; the first failure
  virtual KvDbAuditInfo* createAuditInfo() = 0; // for a recovery whose caller has none; the caller deletes it
};

// Loads the module, which registers its classes. KvError_FileNotFound when it is missing.
KvDbEntitiesModule& kvdbEntitiesModule();
KvDbEntitiesModule* kvdbFindEntitiesModule(); // the same, but null then

// For the database itself, which has only the descriptors of the module's classes. Throws while it is not loaded.
#define KV_CREATE_OF_MODULE(X) KvSmartPtr<X>(X::desc() ? X::desc()->create() : throw KvError(L"" #X " is not loaded"))
