// The placement and transformation of block references.
#include "DbAttribute.h"
#include "DbBlockReferenceImpl.h"
#include "Ge/KvGePlane.h"
#include <cmath>
#include <numbers>

namespace {

constexpr double kFullTurn = 2 * std::numbers::pi;

bool isFinitePlace(const KvGePoint3d& p) { return std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z); }
// A block transform can only be split into scale factors, a rotation and a normal if its axes are
// perpendicular, so sheared and projective matrices are refused, as is a translation that is
// infinite or NaN. The axes may still differ in length.
bool canPlaceBlocks(const KvGeMatrix3d& matrix) {
  return matrix.isAffine() && isFinitePlace(matrix.getCsOrigin()) && matrix.isScaledOrtho();
}
// A null block gives false, so a reference whose block cannot be opened accepts unequal factors.
bool scalesUniformly(const KvDbBlockTableRecord* block) {
  return block && block->blockScaling() != KvDbBlockTableRecord::kAny;
}

// The result is at least 0 and less than 2 pi.
double rotationOf(const KvGeVector3d& xAxis, const KvGeVector3d& normal) {
  // In the coordinates of the plane, the angle is measured from the plane's own X axis, the
  // direction in which rotatedAxes starts for a rotation of 0.
  const KvGeVector3d inPlane = KvGeMatrix3d::worldToPlane(normal) * xAxis;
  const double angle = std::atan2(inPlane.y, inPlane.x);
  if (angle > 0) return angle;
  // An angle of -pi/2 becomes 3 pi/2. A tiny negative angle such as -1e-20 would round to exactly
  // 2 pi when the full turn is added, so it becomes 0, as does an angle of 0.
  return angle + kFullTurn < kFullTurn ? angle + kFullTurn : 0;
}

// Keeps a factor of 1 exact when a reference is rotated many times.
double scaledFactor(double factor, const KvGeVector3d& movedAxis) {
  // The sign comes from the factor alone: -2 along an axis of length 0.5 gives -1, and a size of
  // 1.000000001 is stored as 1.
  const double size = std::abs(factor) * movedAxis.length();
  return std::copysign(std::abs(size - 1) <= 1e-8 ? 1 : size, factor);
}

} // namespace

// Negative factors are valid, since they mirror the block. Zero is refused, and so is NaN, for
// which both comparisons are false.
bool isValidScale(const KvGeScale3d& scale) {
  const auto isValid = [](double factor) { return std::abs(factor) > 1e-15 && std::abs(factor) < 1e99; };
  return isValid(scale.sx) && isValid(scale.sy) && isValid(scale.sz);
}

// Brings the angle into the range from 0 to 2 pi, both included: 5 pi becomes pi, -pi/2 becomes 3
// pi/2, and exactly 2 pi or -2 pi gives 2 pi. Returns false, with the angle set to 0, if it is NaN
// or too large for its remainder to mean anything.
bool normalizeRotation(double& angle) {
  const bool hasMeaning = std::abs(angle) <= 1e15;
  if (!hasMeaning)
    angle = 0;
  else if (angle > kFullTurn)
    angle = std::fmod(angle, kFullTurn);
  else if (angle < 0)
    angle = std::fmod(angle, kFullTurn) + kFullTurn;
  return hasMeaning;
}

// --- single values

KvGePoint3d KvDbBlockReference::position() const { return reading<Impl>(this)->placement().position; }
void KvDbBlockReference::setPosition(const KvGePoint3d& position) {
  // The check comes before the call of writing, so a refused point leaves the reference as it was.
  if (!isFinitePlace(position)) throw KvError(eInvalidInput);
  Impl* impl = writing<Impl>(this);
  KvBlockPlacement placement = impl->placement();
  placement.position = position;
  impl->setPlacement(placement);
}

KvGeScale3d KvDbBlockReference::scaleFactors() const { return reading<Impl>(this)->placement().scale; }
void KvDbBlockReference::setScaleFactors(const KvGeScale3d& scale) {
  assertWriteEnabled(false, false);
  if (!isValidScale(scale)) throw KvError(eInvalidInput);
  // Unequal factors are refused for a block that must scale uniformly. Both checks precede
  // writing, so an exception leaves the old factors in place.
  if (!scale.isProportional() && scalesUniformly(implOf<Impl>(this)->getBlock())) throw KvError(eNotUniform);
  writing<Impl>(this)->setPaperScale(scale);
}

double KvDbBlockReference::rotation() const { return reading<Impl>(this)->placement().rotation; }
void KvDbBlockReference::setRotation(double angle) {
  // The result is not used: a meaningless angle is stored as a rotation of 0 and does not raise an
  // error.
  normalizeRotation(angle);
  Impl* impl = writing<Impl>(this);
  KvBlockPlacement placement = impl->placement();
  placement.rotation = angle;
  impl->setPlacement(placement);
}

KvGeVector3d KvDbBlockReference::normal() const { return reading<Impl>(this)->m_normal; }
void KvDbBlockReference::setNormal(const KvGeVector3d& normal) {
  const KvGeVector3d unit = normal.normal();
  // A zero vector has no direction and cannot reach unit length, so it is refused here.
  if (!unit.isUnitLength()) throw KvError(eInvalidInput);
  writing<Impl>(this)->changeNormal(unit);
}

// Keeps the position's coordinates in the plane, not its place in the world. When the normal flips
// from (0,0,1) to (0,0,-1), a position at z = 3 moves to z = -3. The first step needs the old
// normal and the last one the new normal, so the order matters.
void KvDbBlockReferenceImpl::changeNormal(const KvGeVector3d& normal) {
  m_placement.position = ocsPosition();
  m_normal = normal;
  toWcsPosition();
}

KvGePoint3d KvDbBlockReferenceImpl::ocsPosition() const {
  return KvGeMatrix3d::worldToPlane(m_normal) * m_placement.position;
}
// Expects plane coordinates in m_placement and overwrites them with world coordinates, so it must
// run once for each call of ocsPosition whose result was stored there.
void KvDbBlockReferenceImpl::toWcsPosition() { m_placement.position.transformBy(KvGeMatrix3d::planeToWorld(m_normal)); }

KvResult KvDbBlockReference::getPlane(KvGePlane& plane, KvDb::Planarity& planarity) const {
  // Without a block, both output arguments keep their values.
  if (reading<Impl>(this)->getBlock().isNull()) return eNotImplemented;
  plane.set(position(), normal());
  planarity = KvDb::kPlanar;
  return eOk;
}

// --- the block transform

KvGeMatrix3d KvDbBlockReferenceImpl::rotatedAxes(double rotation) const {
  const double cosine = std::cos(rotation), sine = std::sin(rotation);
  const KvGeVector3d x = m_normal.perpVector(), y = m_normal.crossProduct(x);
  // The axes are of unit length and right-handed. At a rotation of pi/2, the first axis is y and
  // the second is -x.
  return KvGeMatrix3d().setCoordSystem(KvGePoint3d::kOrigin, x * cosine + y * sine, y * cosine - x * sine, m_normal);
}

KvGeMatrix3d KvDbBlockReferenceImpl::blockTransform(const KvBlockPlacement& placement,
                                                    const KvGePoint3d& basePoint) const {
  const KvGeScale3d& scale = placement.scale;
  KvGeMatrix3d matrix = rotatedAxes(placement.rotation);
  // Scaling the columns applies the factors along the block's own axes, before the rotation.
  for (unsigned row = 0; row < 3; ++row)
    matrix[row][0] *= scale.sx, matrix[row][1] *= scale.sy, matrix[row][2] *= scale.sz;
  // The translation makes the base point land on the position. With a factor of 2, no rotation, X
  // along world X, a base point at x = 1 and a position at x = 10, it is 10 - 2 = 8, and the base
  // point goes to 2 + 8 = 10.
  return matrix.setTranslation(placement.position.asVector() - matrix * basePoint.asVector());
}

KvGeMatrix3d KvDbBlockReferenceImpl::blockTransform() const {
  const KvDbBlockTableRecordPtr block = getBlock();
  return blockTransform(displayedPlacement(block), block.isNull() ? KvGePoint3d::kOrigin : block->origin());
}

KvGeMatrix3d KvDbBlockReference::blockTransform() const { return reading<Impl>(this)->blockTransform(); }

KvResult KvDbBlockReference::subGetCompoundObjectTransform(KvGeMatrix3d& matrix) const {
  matrix = blockTransform();
  return eOk;
}

// The inverse of blockTransform: splits the matrix into position, factors, rotation and normal.
// Refusals are returned before anything is written.
KvResult KvDbBlockReference::setBlockTransform(const KvGeMatrix3d& matrix) {
  if (!canPlaceBlocks(matrix)) return eInvalidInput;
  assertWriteEnabled(false, false);
  const KvDbBlockTableRecordPtr block = implOf<Impl>(this)->getBlock();
  if (scalesUniformly(block) && !matrix.isUniScaledOrtho()) return eNotUniform;
  Impl* impl = writing<Impl>(this);
  KvGeMatrix3d axes = matrix;
  const KvGeScale3d scale = KvGeScale3d::removeScale(axes, true);
  // The normal must be set first, because the rotation below is measured in its plane. The
  // position that changeNormal computes is replaced by the image of the base point.
  impl->changeNormal(axes.getCsZAxis());
  impl->setPlacement({matrix * (block.isNull() ? KvGePoint3d::kOrigin : block->origin()), scale,
                      rotationOf(axes.getCsXAxis(), impl->m_normal)});
  return eOk;
}

// --- transformation

// The placement has been updated. The new axes are parallel to the moved ones, but may have the opposite direction.
void KvDbBlockReferenceImpl::moveGrid(const KvGeMatrix3d& movedAxes) {
  // These axes come from the new normal and rotation, so both must be stored before this call.
  const KvGeMatrix3d axes = rotatedAxes(m_placement.rotation);
  KvBlockGrid moved = grid();
  // The dot product is the length of the moved axis, negative if the new axis points the other
  // way. A spacing of 5 becomes 10 under a scaling by 2, and -5 under a mirroring that reverses X.
  moved.columnSpacing *= movedAxes.getCsXAxis().dotProduct(axes.getCsXAxis());
  moved.rowSpacing *= movedAxes.getCsYAxis().dotProduct(axes.getCsYAxis());
  setGrid(moved);
}

// A mirroring matrix changes only the sign of the X factor.
KvBlockPlacement KvDbBlockReferenceImpl::movedPlacement(const KvBlockPlacement& old, const KvGeMatrix3d& matrix) const {
  // The old axes have unit length, so the lengths of the moved ones are the scaling of the matrix
  // along them. This uses the current m_normal, which must still be the old one.
  const KvGeMatrix3d moved = matrix * rotatedAxes(old.rotation);
  const double side = matrix.det() < 0 ? -1 : 1;
  const KvGeScale3d scale(scaledFactor(side * old.scale.sx, moved.getCsXAxis()),
                          scaledFactor(old.scale.sy, moved.getCsYAxis()),
                          scaledFactor(old.scale.sz, moved.getCsZAxis()));
  // A mirroring leaves the moved axes left-handed. Reversing X makes them right-handed again, and
  // the negated X factor cancels that reversal. Mirroring x to -x at rotation 0 about world Z,
  // with X along world X, keeps the rotation at 0 and turns a factor of 3 into -3.
  return {matrix * old.position, scale, rotationOf(moved.getCsXAxis() * side, moved.getCsZAxis().normal())};
}

// Must run before m_normal changes, because movedPlacement starts from the old axes; the new
// normal is therefore passed separately.
void KvDbBlockReferenceImpl::moveScales(const KvGeMatrix3d& matrix, const KvGeVector3d& newNormal) {
  forEachScale([&](KvDbBlkRefObjectContextData& data) {
    storePlacement(movedPlacement(placementOf(data), matrix), newNormal, data);
  });
}

KvResult KvDbBlockReference::subTransformBy(const KvGeMatrix3d& matrix) {
  if (!canPlaceBlocks(matrix) || !matrix.isUniScaledOrtho()) return eNotUniform;
  assertWriteEnabled(false, false);
  // The product is checked before any change is announced, so factors that would become too small
  // or too large leave the reference and its attributes alone.
  if (!isValidScale(implOf<Impl>(this)->m_placement.scale * matrix.scale())) return eInvalidInput;
  KvDbObjectImpl::announceChange(this);
  KvDbAnnouncedParts attributes;
  implOf<Impl>(this)->forEachAttribute([&](KvDbAttribute* attribute) { attributes.add(attribute); });
  Impl* impl = writing<Impl>(this);
  // The new placement, the moved axes and the placements of the scales are all derived from the
  // old normal, so they are computed before it is replaced. moveGrid needs the new values and
  // follows the assignments.
  const KvBlockPlacement old = impl->m_placement, placement = impl->movedPlacement(old, matrix);
  const KvGeMatrix3d moved = matrix * impl->rotatedAxes(old.rotation);
  const KvGeVector3d normal = moved.getCsZAxis() / moved.getCsZAxis().length();
  impl->moveScales(matrix, normal);
  impl->m_normal = normal;
  impl->m_placement = placement;
  impl->moveGrid(moved);
  impl->forEachAttribute([&](KvDbAttribute* attribute) { kvThrowIfFailed(attribute->transformBy(matrix)); });
  xDataTransformBy(matrix);
  return eOk;
}

KvResult KvDbBlockReference::subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const {
  if (!matrix.isScaledOrtho()) return eInvalidInput;
  if (!matrix.isUniScaledOrtho()) return eNotUniform;
  return reading<Impl>(this)->getTransformedCopy(this, matrix, copy);
}

KvResult KvDbBlockReferenceImpl::getTransformedCopy(const KvDbBlockReference* source, const KvGeMatrix3d& matrix,
                                                    KvDbEntityPtr& copy) const {
  // The clone receives the changes, while the calls without impl or moved read from the source,
  // whose normal and placement stay as they were.
  const KvDbBlockReferencePtr moved = source->clone();
  KvDbBlockReferenceImpl* impl = implOf<KvDbBlockReferenceImpl>(moved);
  const KvDbBlockTableRecordPtr block = getBlock();
  const KvGePoint3d basePoint = block.isNull() ? KvGePoint3d::kOrigin : block->origin();
  std::vector<KvBlockPlacement> atScales;
  forEachScale(
      [&](const KvDbBlkRefObjectContextData& data) { atScales.push_back(movedPlacement(placementOf(data), matrix)); });
  // The copy is not in a database, so this sets the placement of the default scale.
  if (const KvResult refused = moved->setBlockTransform(matrix * blockTransform(m_placement, basePoint));
      refused != eOk)
    return refused;
  // The placements are handed out in the order in which they were collected, so forEachScale must
  // visit the clone's data in the same order and number as the source's.
  auto next = atScales.begin();
  impl->forEachScale([&](KvDbBlkRefObjectContextData& data) { storePlacement(*next++, impl->m_normal, data); });
  // The clone already has its new normal and rotation from setBlockTransform, which moveGrid
  // compares with the moved axes of the source.
  impl->moveGrid(matrix * rotatedAxes(m_placement.rotation));
  impl->forEachAttribute([&](KvDbAttribute* attribute) { kvThrowIfFailed(attribute->distortBy(matrix)); });
  moved->xDataTransformBy(matrix);
  impl->putClipOf(source);
  copy = moved;
  return eOk;
}
