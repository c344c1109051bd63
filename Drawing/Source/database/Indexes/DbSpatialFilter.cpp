/*
 * Describes the region to which a block reference is clipped: an outline in clip space with
 * optional front and back planes, which may be inverted or seen from a camera. Outline, planes and
 * matrices are kept together in m_clip. Points go from clip space to the world through the inverse
 * of toClipSpace, then inverseBlock, then the present transformation of the reference, which is
 * found by climbing the owners. Setters check their input before they change anything, and closing
 * a modified filter has the reference drawn again.
 */
#include "DbSpatialFilter.h"

#include "Database/DbDatabaseState.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbEntitiesModule.h"
#include "DbSpatialFilterImpl.h"
#include "DbSpatialIndex.h"
#include "Ge/KvSiShape.h"
#include "InvertedClip.h"
#include "Objects/Conversion.h"
#include <cmath>

using Impl = KvDbSpatialFilterImpl;
using Outline = KvDbSpatialFilter::Outline;

KV_DB_DEFINE_OBJECT(KvDbSpatialFilter, KvDbFilter);

KvRxClass* KvDbSpatialFilter::indexClass() const { return KvDbSpatialIndex::desc(); }

// --- the implementation object

namespace {

KvGeMatrix3d orIdentity(const KvGeMatrix3d& matrix) {
  // A singular matrix cannot be inverted, so the identity takes its place in calculations. The
  // stored matrix stays as it is.
  return matrix.isSingular(KvGeContext::gZeroTol) ? KvGeMatrix3d::kIdentity : matrix;
}

} // namespace

bool Impl::isUsable(const Outline& points) {
  constexpr KvUInt32 kMostPoints = 32000; // files count them in 16 bits, and the ring of an inverted clip has more
  // There is no lower limit. An outline of no points or one point is accepted here, and outlineBox
  // throws when a box is needed.
  return points.size() <= kMostPoints && std::ranges::all_of(points, [](const KvGePoint2d& point) {
           return std::isfinite(point.x) && std::isfinite(point.y);
         });
}

void Impl::setDistances(double front, double back) {
  // NaN differs from every number, kNoPlane included, so it needs a test of its own.
  const auto isPlane = [](double distance) { return !std::isnan(distance) && distance != KvDbSpatialFilter::kNoPlane; };
  m_clip.frontClipping = isPlane(front);
  m_clip.backClipping = isPlane(back);
  // Flag and distance are set together, so a plane that is switched off always has the distance
  // kNoPlane.
  m_clip.frontDistance = m_clip.frontClipping ? front : KvDbSpatialFilter::kNoPlane;
  m_clip.backDistance = m_clip.backClipping ? back : KvDbSpatialFilter::kNoPlane;
}

KvGeMatrix3d Impl::fromClipSpace() const { return orIdentity(m_clip.toClipSpace).inverse(); }
KvGeMatrix3d Impl::inverseBlock() const { return orIdentity(m_clip.inverseBlock); }

KvGeExtents2d Impl::outlineBox() const {
  // Two points are enough, as opposite corners. With fewer, the exception also reaches the callers
  // of queryBounds, getVolume and clipVolumeIntersectsExtents.
  if (m_clip.points.size() < 2) throw KvError(eNotInitialized);
  KvGeExtents2d box;
  box.addPoints(m_clip.points);
  return box;
}

KvGiClipBoundary Impl::clipForDrawing(bool forPlot) const {
  KvGiClipBoundary clip = m_clip;
  clip.toClipSpace = orIdentity(clip.toClipSpace);
  clip.inverseBlock = inverseBlock();
  // An infinitely distant plane cuts nothing off, so it is switched off in this copy.
  clip.frontClipping = clip.frontClipping && std::isfinite(clip.frontDistance);
  clip.backClipping = clip.backClipping && std::isfinite(clip.backDistance);
  const KvInt16 frame = database() ? database()->getXCLIPFRAME() : KvInt16(0);
  // With XCLIPFRAME 0 the frame is never drawn, with 1 it is drawn and plotted, with 2 it is drawn
  // but not plotted. Without a database it counts as 0.
  clip.drawBoundary = forPlot ? frame == 1 : frame != 0;
  return clip;
}

// The filter belongs to the dictionary of filters, that to the extension dictionary, and that to the reference.
KvDbBlockReferencePtr Impl::findReference() const {
  KvDbStub* owner = objectId();
  // If the chain ends early or leads to another kind of object, the result is null. This is normal
  // for a filter that is not attached yet, so callers must test for it.
  for (int i = 0; i < 3 && owner; ++i) owner = owner->owner();
  return KvDbBlockReference::cast(KvDbObjectId(owner).openObject());
}

Outline Impl::shownOutline() const {
  if (!m_isInverted || m_clip.points.size() < 2) return m_clip.points;
  // An inverted clip hides what is inside the outline, so the area shown is a ring between the
  // outline and a frame around it. The frame starts as the box of the outline and, if the
  // reference is found, is computed from its extents, brought into clip space.
  KvGeExtents2d frame = outlineBox();
  if (const KvDbBlockReferencePtr reference = findReference(); !reference.isNull()) {
    const KvGeMatrix3d toWorld = reference->blockTransform() * inverseBlock() * fromClipSpace();
    if (!toWorld.isSingular(KvGeContext::gZeroTol))
      frame = calcExtentsForSpatialFilter(reference, toWorld.inverse(), frame);
  }
  Outline ring;
  // If no ring can be made, the plain outline is returned.
  return kvdbComputeInvertedClip(m_clip.points, frame, ring) ? ring : m_clip.points;
}

// --- definition

void KvDbSpatialFilter::setDefinition(const Outline& points, const KvGeVector3d& normal, double elevation,
                                      double frontDistance, double backDistance, bool isEnabled) {
  if (!std::isfinite(elevation)) throw KvError(eInvalidInput);
  // Turns the normal into the z axis and then moves the plane to z = 0. With elevation 5, a point
  // at height 5 along the normal gets z = 0, and getDefinition finds the 5 again as the negated z
  // of the matrix origin.
  setDefinition(points, KvGeMatrix3d::translation({0, 0, -elevation}) * KvGeMatrix3d::worldToPlane(normal),
                frontDistance, backDistance, isEnabled);
}

void KvDbSpatialFilter::setDefinition(const Outline& points, const KvGeMatrix3d& toClipSpace, double frontDistance,
                                      double backDistance, bool isEnabled) {
  if (!Impl::isUsable(points) || std::isnan(frontDistance) || std::isnan(backDistance)) throw KvError(eInvalidInput);
  // Comes before the first write, so a matrix without an inverse leaves the filter unchanged, just
  // as rejected points do.
  const KvGeMatrix3d plane = toClipSpace.inverse(); // throws if there is none
  Impl* impl = writing<Impl>(this);
  impl->m_clip.points = points;
  impl->m_clip.toClipSpace = toClipSpace;
  // Origin and normal follow from the matrix, so they are stored along with it. The inverted flag
  // and inverseBlock keep their values here.
  impl->m_clip.origin = plane.getCsOrigin();
  impl->m_clip.normal = plane.getCsZAxis();
  impl->setDistances(frontDistance, backDistance);
  impl->m_isEnabled = isEnabled;
}

void KvDbSpatialFilter::setDefinition(const KvGiClipBoundary& boundary, bool isEnabled) {
  if (!Impl::isUsable(boundary.points) || std::isnan(boundary.frontDistance) || std::isnan(boundary.backDistance))
    throw KvError(eInvalidInput);
  Impl* impl = writing<Impl>(this);
  // Takes over everything in the boundary, its matrices and plane flags included. The inverted
  // flag is not part of it and is reset.
  impl->m_clip = boundary;
  impl->m_isEnabled = isEnabled;
  impl->m_isInverted = false;
}

void KvDbSpatialFilter::getDefinition(Outline& points, KvGeVector3d& normal, double& elevation, double& frontDistance,
                                      double& backDistance, bool& isEnabled) const {
  const KvGiClipBoundary& clip = reading<Impl>(this)->m_clip;
  points = clip.points;
  normal = clip.normal;
  elevation = -clip.toClipSpace.getCsOrigin().z;
  frontDistance = clip.frontDistance;
  backDistance = clip.backDistance;
  isEnabled = implOf<Impl>(this)->m_isEnabled;
}

void KvDbSpatialFilter::getDefinition(KvGiClipBoundary& boundary, bool& isEnabled, bool forPlot) const {
  const Impl* impl = reading<Impl>(this);
  // Returns what is to be drawn, unlike the overload above, which returns the stored values:
  // usable matrices, the frame setting and, for an inverted clip, the ring instead of the outline.
  boundary = impl->clipForDrawing(forPlot);
  boundary.points = impl->shownOutline();
  isEnabled = impl->m_isEnabled;
}

KvResult KvDbSpatialFilter::generateClipBoundaryFromPline(const KvDbObjectId& polyline) {
  // Asks for write access before any work is done. The change itself follows only when the outline
  // is known to be good, so a failure leaves the old one in place.
  assertWriteEnabled(false, false);
  const Impl* impl = implOf<Impl>(this);
  const KvDbBlockReferencePtr reference = impl->findReference();
  const KvGeMatrix3d moved = reference.isNull() ? KvGeMatrix3d() : reference->blockTransform();
  // Leads from clip space to the world as the reference stands now. Its inverse brings the
  // polyline into clip space. Without a reference, the identity stands for its transformation.
  const KvGeMatrix3d toWorld = moved * impl->inverseBlock() * impl->fromClipSpace();
  Outline outline;
  const KvResult result = kvdbEntitiesModule().polylineOutline(polyline, outline, toWorld.inverse());
  if (result != eOk) return result;
  if (!Impl::isUsable(outline)) return eInvalidInput;
  writing<Impl>(this)->m_clip.points = outline;
  return eOk;
}

void KvDbSpatialFilter::boundary(Outline& points) const { points = reading<Impl>(this)->m_clip.points; }
KvGeVector3d KvDbSpatialFilter::normal() const { return reading<Impl>(this)->m_clip.normal; }
KvGePoint3d KvDbSpatialFilter::origin() const { return reading<Impl>(this)->m_clip.origin; }
bool KvDbSpatialFilter::frontClipEnabled() const { return reading<Impl>(this)->m_clip.frontClipping; }
double KvDbSpatialFilter::frontClipDist() const { return reading<Impl>(this)->m_clip.frontDistance; }
bool KvDbSpatialFilter::backClipDistEnabled() const { return reading<Impl>(this)->m_clip.backClipping; }
double KvDbSpatialFilter::backClipDist() const { return reading<Impl>(this)->m_clip.backDistance; }
bool KvDbSpatialFilter::isEnabled() const { return reading<Impl>(this)->m_isEnabled; }
bool KvDbSpatialFilter::isFilterInverted() const { return reading<Impl>(this)->m_isInverted; }
void KvDbSpatialFilter::setFilterInverted(bool isInverted) { writing<Impl>(this)->m_isInverted = isInverted; }

void KvDbSpatialFilter::setPerspectiveCamera(const KvGePoint3d& position) {
  // Read access is enough, and the position does not pass through writing() as the other settings
  // do. It is in the coordinates of the block, like the points from getVolume.
  assertReadEnabled();
  implOf<Impl>(this)->m_camera = position;
}
bool KvDbSpatialFilter::hasPerspectiveCamera() const { return reading<Impl>(this)->m_camera.has_value(); }

KvGeMatrix3d& KvDbSpatialFilter::getClipSpaceToWCSMatrix(KvGeMatrix3d& matrix) const {
  return matrix = reading<Impl>(this)->fromClipSpace();
}
KvGeMatrix3d& KvDbSpatialFilter::getOriginalInverseBlockXform(KvGeMatrix3d& matrix) const {
  // The matrix as it was stored, even if it is singular, whereas getClipSpaceToWCSMatrix falls
  // back to the identity.
  return matrix = reading<Impl>(this)->m_clip.inverseBlock;
}

void kvDbGetSpatialFilterMatrices(const KvDbSpatialFilter& filter, KvGeMatrix3d& inverseBlock,
                                  KvGeMatrix3d& toClipSpace) {
  inverseBlock = reading<Impl>(&filter)->m_clip.inverseBlock;
  toClipSpace = implOf<Impl>(&filter)->m_clip.toClipSpace;
}

void kvDbSetSpatialFilterMatrices(KvDbSpatialFilter& filter, const KvGeMatrix3d& inverseBlock,
                                  const KvGeMatrix3d& toClipSpace) {
  KvGiClipBoundary& clip = writing<Impl>(&filter)->m_clip;
  clip.inverseBlock = inverseBlock;
  clip.toClipSpace = toClipSpace;
}

// --- the volume

static KvGeExtents3d boxOf(const Impl* impl, double endless) {
  const KvGeExtents2d box = impl->outlineBox();
  const KvGiClipBoundary& clip = impl->m_clip;
  // Depth runs from the back plane up to the front plane, and `endless` stands in for a missing
  // one. With a back plane at -2, no front plane and 1e10, z goes from -2 to 1e10.
  return {KvGePoint3d(box.minPoint(), clip.backClipping ? clip.backDistance : -endless),
          KvGePoint3d(box.maxPoint(), clip.frontClipping ? clip.frontDistance : endless)};
}

void KvDbSpatialFilter::queryBounds(KvGeExtents3d& bounds) const {
  const Impl* impl = reading<Impl>(this);
  // Large but finite, because infinity times a zero in a matrix would give NaN.
  constexpr double kEndless = 1e10;
  bounds = boxOf(impl, kEndless);
  bounds.transformBy(impl->fromClipSpace());
  const KvDbBlockReferencePtr reference = impl->findReference();
  // Each transformation puts a new upright box around the turned one, so the result encloses the
  // volume but may be larger.
  bounds.transformBy((reference.isNull() ? KvGeMatrix3d() : reference->blockTransform()) * impl->inverseBlock());
}

void KvDbSpatialFilter::getVolume(KvGePoint3d& from, KvGePoint3d& to, KvGeVector3d& up, KvGeVector2d& field) const {
  const Impl* impl = reading<Impl>(this);
  // Missing planes count as z = 0 here, so they do not blow up the size of the box.
  KvGeExtents3d box = boxOf(impl, 0);
  box.transformBy(impl->fromClipSpace());
  KvGePoint3d origin;
  KvGeVector3d x, y, z;
  impl->m_clip.inverseBlock.getCoordSystem(origin, x, y, z);
  const KvGeVector3d size = box.maxPoint() - box.minPoint();
  to = impl->m_clip.inverseBlock * KvGePoint3d(box.center().convert2d(), 0);
  // Without a camera the eye is one z axis of inverseBlock away from the target, which gives the
  // direction of view but no real distance.
  from = impl->m_camera.value_or(to + z);
  up = y;
  // The size is scaled by the lengths of the axes: a box 4 wide with an x axis of length 0.5 gives
  // a field 2 wide.
  field.set(size.x * x.length(), size.y * y.length());
}

bool KvDbSpatialFilter::clipVolumeIntersectsExtents(const KvGeExtents3d& box) const {
  const Impl* impl = reading<Impl>(this);
  const KvGeExtents2d outline = impl->outlineBox();
  // The given box is in block coordinates. This undoes inverseBlock and then goes on to clip
  // space, where the outline is.
  const KvGeMatrix3d fromBlock = impl->m_clip.toClipSpace * impl->inverseBlock().inverse();
  KvGeExtents3d inClipSpace = box;
  inClipSpace.transformBy(fromBlock);
  // Without a camera, only the rectangles in the plane are compared. Depth does not count, and a
  // box that touches the rectangle but misses the outline itself is still reported.
  if (!impl->m_camera)
    return !outline.isDisjoint({inClipSpace.minPoint().convert2d(), inClipSpace.maxPoint().convert2d()});

  KvGePoint3d eye, target;
  KvGeVector3d up;
  KvGeVector2d field;
  getVolume(eye, target, up, field);
  // Points from the target to the eye. Its length is the distance at which the field has its full
  // size.
  const KvGeVector3d back = fromBlock * eye - fromBlock * target;
  up.transformBy(fromBlock);
  const double width = field.x * fromBlock.getCsXAxis().length(), height = field.y * fromBlock.getCsYAxis().length();
  // Half the size over the distance is the tangent of half the angle: a field of 2 at distance 1
  // gives twice 45 degrees, so 90.
  const auto angleOf = [distance = back.length()](double size) { return 2 * std::atan(size / distance / 2); };
  return KvSi::Volume(fromBlock * eye, back, up, up.crossProduct(back), angleOf(width), angleOf(height), false, false,
                      false, 0, false, 0)
      .intersects(inClipSpace, false, KvGeContext::gTol);
}

// --- the block reference

KvDbSpatialFilterPtr KvDbSpatialFilter::getFilter(const KvDbObject* reference, KvDb::OpenMode mode) {
  if (!reference) return nullptr;
  const KvDbDictionaryPtr extension = KvDbDictionary::cast(reference->extensionDictionary().openObject());
  if (extension.isNull()) return nullptr;
  const KvDbDictionaryPtr filters = KvDbDictionary::cast(extension->getAt(L"ACAD_FILTER", KvDb::kForRead));
  if (filters.isNull()) return nullptr;
  // Goes by class and not by entry name, and a derived class counts too. Entries are read first,
  // and only the filter found is opened in the requested mode.
  for (KvDbDictionaryIterator& entry : *filters)
    if (!KvDbSpatialFilter::cast(entry.getObject()).isNull()) return KvDbSpatialFilter::cast(entry.getObject(mode));
  return nullptr;
}

// The reference must be drawn again after undo, too. So this is more than an ordinary change.
void KvDbSpatialFilter::subClose() {
  KvDbFilter::subClose();
  const Impl* impl = implOf<Impl>(this);
  // The owners must be reachable to find the reference, so nothing is done without a database or
  // while ids are still being translated.
  if (!impl->isModified() || !impl->database() || impl->isKvDbObjectIdsInFlux()) return;
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(impl->database());
  // Objects are also closed while a drawing is loaded or converted, which must not mark their
  // references as changed.
  if (state->isDatabaseLoading() || state->isDatabaseConverting()) return;
  if (const KvDbBlockReferencePtr reference = impl->findReference(); !reference.isNull())
    reference->recordGraphicsModified(true);
}
