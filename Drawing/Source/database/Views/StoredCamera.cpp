/*
 * Converts a camera given by its middle, direction, up vector and offset to the stored form with
 * target, center and twist, and back. The functions that return world values rebuild the eye axes
 * from the direction and the twist.
 */
#include "StoredCamera.h"

#include "Gi/KvAbstractViewPE.h"
#include <cmath>
#include <numbers>

static bool isOffCenter(const KvGeVector2d& offset) { return std::abs(offset.x) > 1e-10 || std::abs(offset.y) > 1e-10; }

KvStoredCamera KvStoredCamera::of(const KvGePoint3d& middle, const KvGeVector3d& direction,
                                  const KvGeVector3d& upVector, const KvGeVector2d& offset) {
  const auto [x, y, z] = KvEyeAxes(direction, upVector);
  KvStoredCamera camera{middle, KvGePoint2d(), direction, x.angleTo(z.perpVector(), z)};
  // An angle just below a full turn means no twist; upVector tests for exactly 0.
  if (camera.twist >= 2 * std::numbers::pi - 1e-10) camera.twist = 0;
  if (!isOffCenter(offset)) return camera;
  // The target moves against the offset, and center records it: offset (3, 0) puts the target 3
  // back along x, and middle() adds the 3 again.
  camera.target = middle - x * offset.x - y * offset.y;
  camera.center.set(offset.x, offset.y);
  return camera;
}

KvGeVector3d KvStoredCamera::upVector() const {
  const KvGeVector3d z = direction.normal(KvGeContext::gZeroTol);
  KvGeVector3d up = KvGeMatrix3d::planeToWorld(z).getCsYAxis();
  return twist == 0 ? up : up.rotateBy(-twist, z);
}

KvGePoint3d KvStoredCamera::middle() const {
  if (!isOffCenter(center.asVector())) return target;
  const KvEyeAxes axes(direction, upVector());
  return target + axes.x * center.x + axes.y * center.y;
}

KvGeMatrix3d KvStoredCamera::eyeToWorld() const {
  const KvEyeAxes axes(direction, upVector());
  return KvGeMatrix3d().setCoordSystem(middle(), axes.x, axes.y, axes.z);
}
