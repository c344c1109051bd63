// Default implementations of entity operations. Some of them call protocol extensions.
#include "Module/ClassTable.h"
#include "DbEntitiesModule.h"
#include "DbEntityExtensions.h"
#include "Ge/KvGeMatrix3d.h"

// Supplies what an entity does when its class has no implementation of its own for transforming,
// exploding, intersecting, snapping or editing by grips. Intersections, snap points and grips are
// first offered to a protocol extension found for the entity, whose result is returned unchanged.
// Without an extension the function goes on to its fallback, mostly eNotApplicable, so a caller
// can tell an unsupported operation from one that failed. Two fallbacks do real work through the
// public transformBy(), which also asks the transform overrules: copying with a transformation,
// and moving grips given by index.
KV_DEFINE_ABSTRACT_CLASS(KvDbGripPointsPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbMultiModesGripPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvPdfKeyPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbEntityIntersectionPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbEntityWithGrDataPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbDgnLSModifiersPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbAnnotativeObjectPE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbPaperOrientationPE, KvRxObject);

void KvDbEntityWithGrDataPE::addX_to(KvRxClass* entityClass) {
  // The extension is an instance of this class, made through its own descriptor. If there is no
  // descriptor, or the created object is not of this type, nothing is registered.
  if (!desc()) return;
  if (const auto extension = cast(desc()->create()); !extension.isNull()) entityClass->addX(desc(), extension);
}

void KvDbEntityWithGrDataPE::delX_from(KvRxClass* entityClass) {
  // The descriptor is the key under which addX_to() registered the extension, so both functions
  // must use the same one.
  if (desc()) entityClass->delX(desc());
}

// --- transforming and exploding

KvGeMatrix3d KvDbEntity::getEcs() const { return KvGeMatrix3d(); }

KvResult KvDbEntity::subGetCompoundObjectTransform(KvGeMatrix3d& matrix) const {
  assertReadEnabled();
  // The matrix is set although the result is an error, so a caller that ignores the result works
  // with the identity and not with old contents.
  matrix.setToIdentity();
  return eNotImplemented;
}

KvResult KvDbEntity::subTransformBy(const KvGeMatrix3d& matrix) {
  KvTrace(L"%ls::transformBy() is not implemented\n", isA()->name().c_str());
  KV_FAIL_ONCE();
  // The error tells the caller whether the matrix itself was a problem. Scaling by 2 along all
  // axes gives eNotImplemented, while scaling by 2 along x alone gives eNotUniform.
  return matrix.isUniScaledOrtho() ? eNotImplemented : eNotUniform;
}

KvResult KvDbEntity::subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const {
  // The clone is transformed, so this entity stays as it is. A class that implements
  // subTransformBy() gets this operation without further code.
  const KvDbEntityPtr moved = clone();
  const KvResult result = moved->transformBy(matrix);
  // A clone whose transformation failed is dropped, and the caller's pointer becomes null.
  copy = result == eOk ? moved : KvDbEntityPtr();
  return result;
}

KvResult KvDbEntity::explodeGeometry(KvArray<KvRxObjectPtr>& pieces) const {
  KvDbEntitiesModule* const entities = kvdbFindEntitiesModule();
  // The work is done by a separate module. If that is not found, pieces is left untouched.
  return entities ? entities->explodeGeometry(this, pieces) : eNotApplicable;
}

// --- operations of protocol extensions

// If the entity has this extension, returns the result of its operation.
#define KV_RETURN_FROM_EXTENSION(Extension, operation, ...)                                                            \
  if (const KvSmartPtr<Extension> extension = Extension::cast(this); !extension.isNull())                              \
  return extension->operation(this, __VA_ARGS__)

using Points = KvArray<KvGePoint3d>;

KvResult KvDbEntity::subIntersectWith(const KvDbEntity* other, KvDb::Intersect type, Points& points, int marker,
                                      int otherMarker) const {
  // The extension is looked up for this entity, not for the other one, so the result can depend on
  // which of the two is asked.
  KV_RETURN_FROM_EXTENSION(KvDbEntityIntersectionPE, intersectWith, other, type, points, marker, otherMarker);
  return eNotApplicable;
}

KvResult KvDbEntity::subIntersectWith(const KvDbEntity* other, KvDb::Intersect type, const KvGePlane& projection,
                                      Points& points, int marker, int otherMarker) const {
  // The plane selects another overload of the same extension class, which therefore has to handle
  // both forms.
  KV_RETURN_FROM_EXTENSION(KvDbEntityIntersectionPE, intersectWith, other, type, projection, points, marker,
                           otherMarker);
  return eNotApplicable;
}

KvResult KvDbEntity::boundingBoxIntersectWith(const KvDbEntity* other, KvDb::Intersect type, Points& points, int marker,
                                              int otherMarker) const {
  // This function itself asks no overrule and checks both entities before looking for an
  // extension. The other entity is dereferenced here, so it must not be null.
  assertReadEnabled();
  other->assertReadEnabled();
  KV_RETURN_FROM_EXTENSION(KvDbEntityIntersectionPE, boundingBoxIntersectWith, other, type, points, marker,
                           otherMarker);
  return eNotApplicable;
}

KvResult KvDbEntity::boundingBoxIntersectWith(const KvDbEntity* other, KvDb::Intersect type,
                                              const KvGePlane& projection, Points& points, int marker,
                                              int otherMarker) const {
  assertReadEnabled();
  other->assertReadEnabled();
  KV_RETURN_FROM_EXTENSION(KvDbEntityIntersectionPE, boundingBoxIntersectWith, other, type, projection, points, marker,
                           otherMarker);
  return eNotApplicable;
}

KvResult KvDbEntity::subGetOsnapPoints(KvDb::OsnapMode mode, int marker, const KvGePoint3d& pick,
                                       const KvGePoint3d& last, const KvGeMatrix3d& worldToEye, Points& points) const {
  KV_RETURN_FROM_EXTENSION(KvDbGripPointsPE, getOsnapPoints, mode, marker, pick, last, worldToEye, points);
  return eNotApplicable;
}

KvResult KvDbEntity::subGetOsnapPoints(KvDb::OsnapMode mode, int marker, const KvGePoint3d& pick,
                                       const KvGePoint3d& last, const KvGeMatrix3d& worldToEye, Points& points,
                                       const KvGeMatrix3d& insertion) const {
  // The extra matrix selects a separate overload in the extension. There is no fallback to the
  // form without it, which would ignore the insertion.
  KV_RETURN_FROM_EXTENSION(KvDbGripPointsPE, getOsnapPoints, mode, marker, pick, last, worldToEye, points, insertion);
  return eNotApplicable;
}

KvResult KvDbEntity::subGetGripPoints(Points& points) const {
  KV_RETURN_FROM_EXTENSION(KvDbGripPointsPE, getGripPoints, points);
  return eNotApplicable;
}

KvResult KvDbEntity::subGetGripPoints(KvDbGripDataPtrArray& grips, double unitSize, int gripSize,
                                      const KvGeVector3d& viewDirection, int options) const {
  KV_RETURN_FROM_EXTENSION(KvDbGripPointsPE, getGripPoints, grips, unitSize, gripSize, viewDirection, options);
  return eNotApplicable;
}

KvResult KvDbEntity::subMoveGripPointsAt(const KvArray<int>& indexes, const KvGeVector3d& offset) {
  KV_RETURN_FROM_EXTENSION(KvDbGripPointsPE, moveGripPointsAt, indexes, offset);
  // Without an extension the whole entity moves, whichever grips were given: index 2 with the
  // offset (5, 0, 0) shifts everything by 5 along x. An empty list is refused, as no grip was
  // chosen.
  return indexes.isEmpty() ? eInvalidInput : transformBy(KvGeMatrix3d::translation(offset));
}

KvResult KvDbEntity::subMoveGripPointsAt(const KvArray<void*>& gripData, const KvGeVector3d& offset, int options) {
  KV_RETURN_FROM_EXTENSION(KvDbGripPointsPE, moveGripPointsAt, gripData, offset, options);
  // Grips given by their data have no such fallback: the entity does not move.
  return eNotApplicable;
}

KvResult KvDbEntity::subGetStretchPoints(Points& points) const {
  KV_RETURN_FROM_EXTENSION(KvDbGripPointsPE, getStretchPoints, points);
  return eNotApplicable;
}

KvResult KvDbEntity::subMoveStretchPointsAt(const KvArray<int>& indexes, const KvGeVector3d& offset) {
  KV_RETURN_FROM_EXTENSION(KvDbGripPointsPE, moveStretchPointsAt, indexes, offset);
  // Unlike moving grips by index, stretching never falls back to moving the whole entity. An empty
  // list still gets an error of its own.
  KV_ASSERT_TEXT_ONCE(false, "!grips.isNull()");
  return indexes.isEmpty() ? eInvalidInput : eNotApplicable;
}

KvResult KvDbEntity::subGetGripPointsAtSubentPath(const KvDbFullSubentPath& path, KvDbGripDataPtrArray& grips,
                                                  double unitSize, int gripSize, const KvGeVector3d& viewDirection,
                                                  KvUInt32 options) const {
  KV_RETURN_FROM_EXTENSION(KvDbGripPointsPE, getGripPointsAtSubentPath, path, grips, unitSize, gripSize, viewDirection,
                           options);
  return eNotApplicable;
}

KvResult KvDbEntity::subMoveGripPointsAtSubentPaths(const KvDbFullSubentPathArray& paths,
                                                    const KvArray<void*>& gripData, const KvGeVector3d& offset,
                                                    KvUInt32 options) {
  // The paths and the grip data go to the extension as two separate arrays; nothing here checks
  // that their lengths agree.
  KV_RETURN_FROM_EXTENSION(KvDbGripPointsPE, moveGripPointsAtSubentPaths, paths, gripData, offset, options);
  return eNotApplicable;
}
