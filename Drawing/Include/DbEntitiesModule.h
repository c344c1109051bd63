// KvDbEntitiesModule: interface through which the database calls the module "QX_DbEntities", which implements lines,
// arcs, polylines, texts and so on. The module is loaded by name when it is needed; a database whose
// usingCoreOnly() is true works without it.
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
class KvGePoint2d;

class KvDbEntitiesModule : public KvRxModule {
public:
  // Returns the block of a built-in arrowhead (DbDimUtil.h) and creates it if the drawing lacks it: size 1, pointing
  // along X, with the tip at the origin. Returns null if `name` is not a built-in arrowhead.
  virtual KvDbObjectId createArrowBlock(KvDbDatabase* database, const KvString& name) = 0;
  // Create the style dictionary and its style "Standard" if they are missing, without undo recording. "Standard"
  // becomes the current style if there is none.
  virtual void ensureDefaultTableStyle(KvDbDatabase* database) = 0;
  virtual void ensureDefaultMLeaderStyle(KvDbDatabase* database, int flags) = 0;
  // Appends transformed copies of the entities in the block. Returns eCannotExplode and appends nothing if one of them
  // cannot be copied.
  virtual KvResult explodeBlockReference(const KvDbBlockReference* reference, KvArray<KvRxObjectPtr>& pieces) = 0;
  // Makes a reference annotative again that an older program has split into one for each annotation scale.
  virtual void composeAnnotativeObject(KvDbBlockReference* reference) = 0;
  // Appends what the viewport shows, as points, lines and polylines on the paper.
  virtual KvResult explodeViewport(const KvDbViewport* viewport, KvArray<KvRxObjectPtr>& pieces) = 0;
  // The transformation from model space to the layout. Returns the identity if the viewport has no valid scale.
  virtual KvGeMatrix3d modelToPaper(const KvDbViewport* viewport) = 0;
  // Appends simpler entities that look the same. Returns eNotImplemented if there are none.
  virtual KvResult explodeGeometry(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) = 0;
  // The same for files of AC1009, which have few kinds of entities: repeats it for the pieces until only these are
  // left.
  virtual KvResult explodeForR12(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) = 0;
  // The outline of a polyline in the XY plane of the coordinates that `fromWorld` transforms to. Returns
  // eWrongObjectType for other objects, and eInvalidInput if the outline crosses itself or encloses no area.
  virtual KvResult polylineOutline(const KvDbObjectId& polyline, KvArray<KvGePoint2d>& outline,
                                   const KvGeMatrix3d& fromWorld) = 0;
  // Evaluates all fields of the drawing. Returns the first error.
  virtual KvResult evaluateFields(KvDbDatabase* database, int context) = 0;
  // Audits the whole drawing, inside the transaction of KvDbDatabase::auditDatabase.
  virtual void auditDatabase(KvDbDatabase* database, KvDbAuditInfo* auditInfo) = 0;
  virtual KvDbAuditInfo* createAuditInfo() = 0; // for a recovery without one; the caller deletes it
};

// Loads the module, which registers its classes. Throws KvError_FileNotFound if it is missing.
KvDbEntitiesModule& kvdbEntitiesModule();
KvDbEntitiesModule* kvdbFindEntitiesModule(); // the same, but returns null if it is missing

// Creates an object of a class that the module implements. Throws if the module is not loaded.
#define KV_CREATE_OF_MODULE(X) KvSmartPtr<X>(X::desc() ? X::desc()->create() : throw KvError(L"" #X " is not loaded"))
