/*
 * Builds a view volume from up to six planes and tests boxes against it. Four side planes pass
 * through the eye and the edges of a rectangle in front of it, and near and far planes are
 * optional. Normals point into the volume, so a signed distance of at least 0 is inside. Both box
 * tests share isInside() and differ in whether the nearest or the farthest corner has to pass.
 */
#include "Ge/KvSiShape.h"

#include "KvAssert.h"
#include <algorithm>
#include <cmath>

KvSi::Volume::Volume(const KvGePoint3d& eye, const KvGeVector3d& direction, const KvGeVector3d& yAxis,
                     const KvGeVector3d& xAxis, double xFov, double yFov, bool xFovAsAspect, bool yFovAsAspect,
                     bool hasNearPlane, double nearDistance, bool hasFarPlane, double farDistance) {
  KV_ASSERT(!(xFovAsAspect && yFovAsAspect));
  // At least 1, so that the rectangle keeps its distance from the eye even if the near distance is
  // 0; the side planes do not depend on it.
  const double distance = std::max(nearDistance, 1.0);
  double width = xFovAsAspect ? 1 : 2 * distance * std::tan(xFov / 2);
  double height = yFovAsAspect ? 1 : 2 * distance * std::tan(yFov / 2);
  // An aspect is width divided by height, so the other size must be known first: an aspect of 1.5
  // and height 2 give width 3.
  if (xFovAsAspect) width = xFov * height;
  if (yFovAsAspect) height = width / yFov;

  const KvGeVector3d forward = direction.normal();
  const KvGeVector3d x = xAxis.normal() * (width / 2), y = yAxis.normal() * (height / 2);
  const KvGePoint3d center = eye + forward * distance;
  // The corners run around the rectangle. With the x axis, y axis and reversed direction
  // right-handed, the cross products below point inwards.
  const KvGePoint3d corners[] = {center - x - y, center + x - y, center + x + y, center - x + y};
  constexpr KvGeTol kTiny(1e-100);
  for (unsigned i = 0; i < 4; ++i) {
    const KvGePoint3d& corner = corners[i];
    const KvGeVector3d toEye = eye - corner, side = corners[(i + 1) % 4] - corner;
    if (toEye.isZeroLength(kTiny) || side.isZeroLength(kTiny)) continue; // no plane: the volume is unbounded there
    m_planes[i] = {corner, toEye.normal(kTiny).crossProduct(side.normal(kTiny)).normal(), true};
  }
  if (hasNearPlane) m_planes[4] = {eye + forward * nearDistance, forward, true};
  if (hasFarPlane) m_planes[5] = {eye + forward * farDistance, -forward, true};
}

KvSi::Volume::Distances KvSi::Volume::Plane::distancesOf(const KvGeExtents3d& box) const {
  Distances all;
  for (unsigned i = 0; i < 3; ++i) {
    // The sign of the normal selects the extreme corner on each axis, which saves testing all
    // eight. For normal (0,0,-1) at z = 10 and a box from z = 4 to 12, least is -2 and greatest is
    // 6: the box intersects but is not contained.
    const double low = normal[i] * (box.minPoint()[i] - point[i]), high = normal[i] * (box.maxPoint()[i] - point[i]);
    all.least += normal[i] > 0 ? low : high;
    all.greatest += normal[i] > 0 ? high : low;
  }
  return all;
}

bool KvSi::Volume::isInside(const KvGeExtents3d& box, double Distances::*distance, const KvGeTol& tol) const {
  return std::ranges::all_of(m_planes, [&](const Plane& plane) {
    return !plane.isEnabled || plane.distancesOf(box).*distance >= -tol.equalPoint();
  });
}

bool KvSi::Volume::intersects(const KvGeExtents3d& box, bool planar, const KvGeTol& tol) const {
  KV_ASSERT(planar == false);
  // A box is rejected only if it lies wholly outside one plane. Beyond an edge of the volume, a
  // box that no single plane rejects still counts as intersecting.
  return isInside(box, &Distances::greatest, tol);
}

bool KvSi::Volume::contains(const KvGeExtents3d& box, bool planar, const KvGeTol& tol) const {
  KV_ASSERT(planar == false);
  return isInside(box, &Distances::least, tol);
}

void KvSi::Volume::transformBy(const KvGeMatrix3d& matrix) {
  for (Plane& plane : m_planes) {
    if (!plane.isEnabled) continue;
    plane.point.transformBy(matrix);
    plane.normal = (matrix * plane.normal).normal();
  }
}
