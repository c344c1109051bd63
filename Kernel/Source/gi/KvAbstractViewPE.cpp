/*
 * Provides the camera behaviour shared by views: eye coordinate systems, copying a camera or a
 * coordinate system from another view, and zooming. Values are read through the source's own
 * camera object and written through this one, so the two views may be of different kinds. Object
 * ids are carried over only where the databases allow it. KvEyeAxes supplies the axes for both
 * directions of the eye transform, so that they match.
 */
#include "Gi/KvAbstractViewPE.h"

#include "KvDbStub.h"
#include "KvError.h"
#include <algorithm>
#include <cmath>

KV_NO_CONS_DEFINE_MEMBERS(KvAbstractViewPE, KvRxObject);

// Throws on null before the caller has changed its view.
static KvAbstractViewPEPtr cameraOfSource(const KvRxObject* source) {
  if (!source) throw KvError(eNullPointer);
  return KvAbstractViewPEPtr(source);
}

// --- eye coordinates

KvEyeAxes::KvEyeAxes(const KvGeVector3d& direction, const KvGeVector3d& upVector) {
  const KvGeTol& exact = KvGeContext::gZeroTol;
  // Replaces a zero direction by Z, so that the axes exist for any finite camera data.
  z = direction.isZeroLength(exact) ? KvGeVector3d::kZAxis : direction.normal(exact);
  x = upVector.normal(exact).crossProduct(z);
  // An up vector that is zero or parallel to the direction gives no cross product; a perpendicular
  // of z then serves as x. With direction Z and up Y, x is X and y is Y.
  x = (x.isZeroLength() ? z.perpVector() : x).normal();
  y = z.crossProduct(x);
}

KvGeMatrix3d KvAbstractViewPE::eyeToWorld(const KvRxObject* vp) const {
  const KvEyeAxes axes(direction(vp), upVector(vp));
  // The origin is the target, not the eye, so eye coordinates with z = 0 lie in the plane through
  // the target.
  return KvGeMatrix3d().setCoordSystem(target(vp), axes.x, axes.y, axes.z);
}

// Not calculated with inverse(), which would throw for the camera of a damaged file.
KvGeMatrix3d KvEyeAxes::worldToEye(const KvGePoint3d& target) const {
  // The axes are perpendicular unit vectors, so the inverse is their transpose, with the target's
  // negated components along the axes as translation.
  const KvGeVector3d origin = target.asVector();
  return KvGeMatrix3d().setCoordSystem({-origin.dotProduct(x), -origin.dotProduct(y), -origin.dotProduct(z)},
                                       {x.x, y.x, z.x}, {x.y, y.y, z.y}, {x.z, y.z, z.z});
}

KvGeMatrix3d KvAbstractViewPE::worldToEye(const KvRxObject* vp) const {
  return KvEyeAxes(direction(vp), upVector(vp)).worldToEye(target(vp));
}

// --- from another view

KvDbStub* KvAbstractViewPE::compatibleCopyObject(const KvRxObject* vp, KvDbStub* id) const {
  const KvRxObject* database = databaseOf(vp);
  // An id means nothing in another database and becomes null there. Without a database on the
  // receiving side it is kept.
  return !database || baseDatabaseBy(id) == database ? id : nullptr;
}

void KvAbstractViewPE::setView(KvRxObject* vp, const KvRxObject* source) const {
  const KvAbstractViewPEPtr from = cameraOfSource(source);
  setView(vp, from->target(source), from->direction(source), from->upVector(source), from->fieldWidth(source),
          from->fieldHeight(source), from->isPerspective(source), from->viewOffset(source));
  if (hasViewport(vp) && from->hasViewport(source))
    setViewport(vp, from->lowerLeftCorner(source), from->upperRightCorner(source));
  setLensLength(vp, from->lensLength(source));
  setFrontClipOn(vp, from->isFrontClipOn(source));
  setFrontClipAtEyeOn(vp, from->isFrontClipAtEyeOn(source));
  setFrontClipDistance(vp, from->frontClipDistance(source));
  setBackClipOn(vp, from->isBackClipOn(source));
  setBackClipDistance(vp, from->backClipDistance(source));
  setRenderMode(vp, from->renderMode(source));
  setVisualStyle(vp, compatibleCopyObject(vp, from->visualStyle(source)));
  from->applyPlotSettings(vp, source);
  setBackground(vp, compatibleCopyObject(vp, from->background(source)));
  setDefaultLightingOn(vp, from->isDefaultLightingOn(source));
  setDefaultLightingType(vp, from->defaultLightingType(source));
  // Layer ids are not filtered one by one like the style and background, so the whole list is
  // skipped if the target view has a different database.
  if (databaseOf(vp) && databaseOf(vp) != from->databaseOf(source)) return;
  KvArray<KvDbStub*> layers;
  from->frozenLayers(source, layers);
  setFrozenLayers(vp, layers);
}

void KvAbstractViewPE::getUcs(const KvRxObject*, KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const {
  origin = KvGePoint3d();
  xAxis = KvGeVector3d::kXAxis;
  yAxis = KvGeVector3d::kYAxis;
}

// Tries the most meaningful description first: an orthographic side, then a named system, and
// finally plain origin and axes. Each step runs only if the one before does not apply or fails.
void KvAbstractViewPE::setUcs(KvRxObject* vp, const KvRxObject* source) const {
  const KvAbstractViewPEPtr from = cameraOfSource(source);
  if (!from->hasUcs(source)) return;
  const KvRxObject* database = from->databaseOf(source) ? from->databaseOf(source) : databaseOf(vp);
  const bool hasSameBase = !databaseOf(vp) || databaseOf(vp) == database; // else "front" would be another direction
  const KvDb::OrthographicView side = hasSameBase ? from->orthoUcs(source, database) : KvDb::kNonOrthoView;
  // Read before the coordinate system changes and written back last, so that the calls between
  // cannot affect the value.
  const double height = from->elevation(source);
  if (!(side != KvDb::kNonOrthoView && setUcs(vp, side, database)) && !setUcs(vp, from->ucsName(source))) {
    KvGePoint3d origin;
    KvGeVector3d xAxis, yAxis;
    from->getUcs(source, origin, xAxis, yAxis);
    setUcs(vp, origin, xAxis, yAxis);
  }
  setElevation(vp, height);
}

// --- extents

bool KvAbstractViewPE::plotExtents(const KvRxObject* vp, KvGeBoundBlock3d& extents, bool, bool,
                                   const KvGeMatrix3d*) const {
  return viewExtents(vp, extents);
}

bool KvAbstractViewPE::zoomExtents(KvRxObject* vp, const KvGeBoundBlock3d* extents, double factor) const {
  KvGeBoundBlock3d shown;
  if (!extents && !viewExtents(vp, shown)) return false;
  const KvGeBoundBlock3d& block = extents ? *extents : shown;
  // Rejects a factor that is zero, negative or NaN.
  if (block.isEmpty() || !(factor > 0)) return false;
  const KvGeVector2d center(block.center().x, block.center().y);
  const KvGeVector3d size = (block.maxPoint() - block.minPoint()) * factor;
  const double ratio = proportions(vp);
  double width = size.x, height = size.y;
  // A block without noticeable size, such as a single point, cannot define a field; the view then
  // keeps its size and is just centred.
  if (width <= 1e-10 && height <= 1e-10) {
    width = fieldWidth(vp);
    height = fieldHeight(vp);
  } else if (ratio > 0 && std::isfinite(ratio)) {
    // Enlarges one side to fit the viewport's proportions, so that nothing is cut off. A block of
    // 4 by 3 with ratio 2 gives 6 by 3.
    width = std::max(size.x, size.y * ratio);
    height = std::max(size.y, size.x / ratio);
  }
  // The block is in eye coordinates. Its depth is left out, so the target moves only parallel to
  // the view plane.
  const KvGePoint3d middle = eyeToWorld(vp) * KvGePoint3d(center.x, center.y, 0);
  // One infinite or NaN term makes the whole sum non-finite. Tested before setView(), so that a
  // failed zoom leaves the view unchanged.
  if (!std::isfinite(middle.x + middle.y + middle.z + width + height)) return false;
  setView(vp, middle, direction(vp), upVector(vp), width, height, isPerspective(vp),
          hasViewOffset(vp) ? viewOffset(vp) + center : KvGeVector2d());
  return true;
}
