// Viewports as entities: their rectangle, and the entity that may replace it as the boundary.
#include "Blocks/NestedBlocks.h"
#include "DbDatabase.h"
#include "Database/DbDatabaseState.h"
#include "DbEntitiesModule.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbViewportImpl.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiGeometry.h"
#include "Gi/KvGiSubEntityTraits.h"
#include "Gi/KvGiWorldDraw.h"
#include "Objects/ReferenceCheck.h"

// True for lengths that count as zero, of either sign. NaN and infinity are neither zero here nor
// a side for isSide, so callers that need a usable length must ask isSide.
static bool isNoSide(double length) { return std::fabs(length) <= 1e-10; }
static bool isSide(double length) { return !isNoSide(length) && std::isfinite(length); }

// --- graphics

KvUInt32 KvDbViewport::subSetAttributes(KvGiDrawableTraits* traits) const {
  const KvUInt32 flags = KvDbEntity::subSetAttributes(traits);
  reading<Impl>(this)->setViewportTraits(this, traits);
  return flags;
}

bool KvDbViewport::subWorldDraw(KvGiWorldDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  // An existing clip entity stands for the border, so the rectangle is drawn only without one or
  // after its erasure. The overall viewport has no border.
  if ((isNonRectClipOn() && !impl->m_nonRectClipEntityId.isErased()) || Impl::isOverallVport(this)) return true;
  const KvDbDatabasePtr shown = KvDbDatabase::cast(draw->context() ? draw->context()->database() : nullptr);
  // Prefers the drawing that the context shows, and falls back to the viewport's own. The id of
  // the linetype has to come from one of them.
  const KvDbDatabase* drawing = shown.isNull() ? database() : shown.get();
  KvGiSubEntityTraits& traits = draw->subEntityTraits();
  traits.setLineType(drawing ? drawing->getLinetypeContinuousId() : KvDbObjectId());
  traits.setLineWeight(KvDb::LineWeight(0));
  traits.setFillType(kFillNever);
  const double x = impl->m_paperCenter.x, y = impl->m_paperCenter.y, dx = impl->m_width / 2, dy = impl->m_height / 2;
  const KvGePoint3d corners[] = {{x - dx, y - dy, 0}, {x - dx, y + dy, 0}, {x + dx, y + dy, 0}, {x + dx, y - dy, 0}};
  draw->geometry().polygon(4, corners);
  return true;
}

// --- extents and transformations

KvResult KvDbViewport::subGetGeomExtents(KvGeExtents3d& extents) const {
  const Impl* impl = reading<Impl>(this);
  // the overall viewport is not part of the extents of the block
  if (KvBlockMeasuring::isAmong(ownerId()) && Impl::isOverallVport(this)) return eNoExtents;
  const KvGeVector3d half(impl->m_width / 2, impl->m_height / 2, 0);
  extents = KvGeExtents3d();
  extents.addPoint(impl->m_paperCenter - half);
  extents.addPoint(impl->m_paperCenter + half);
  return extents.isValidExtents() ? eOk : eNoExtents;
}

// The viewport keeps its sides parallel to the axes and takes over only lengths. A rotation by 90
// degrees turns the width vector (4, 0, 0) into (0, 4, 0), so the width stays 4. Both lengths are
// computed and tested before the first setter runs, so a refused matrix changes nothing.
KvResult KvDbViewport::subTransformBy(const KvGeMatrix3d& matrix) {
  const double newWidth = (matrix * KvGeVector3d(width(), 0, 0)).length();
  const double newHeight = (matrix * KvGeVector3d(0, height(), 0)).length();
  if (!isSide(newWidth) || !isSide(newHeight)) return eInvalidInput;
  setCenterPoint(matrix * centerPoint());
  setHeight(newHeight);
  setWidth(newWidth);
  xDataTransformBy(matrix);
  return eOk;
}

KvResult KvDbViewport::subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const {
  // Stricter than subTransformBy, which accepts different factors for width and height.
  return matrix.isUniScaledOrtho() ? KvDbEntity::subGetTransformedCopy(matrix, copy) : eNotUniform;
}

// A direction of zero length cannot define a view, so the Z axis takes its place. The member
// itself is not changed.
KvStoredCamera KvDbViewportImpl::camera() const {
  return {m_target, m_centerPoint, m_viewDirection.isZeroLength() ? KvGeVector3d::kZAxis : m_viewDirection,
          m_viewTwist};
}

KvGeMatrix3d KvDbViewport::msWcsToPsWcs() const { return kvdbEntitiesModule().modelToPaper(this); }

// --- clip entity

KvDbObjectId KvDbViewport::nonRectClipEntityId() const { return reading<Impl>(this)->m_nonRectClipEntityId; }

// Whatever can refuse the entity comes first: the reference check, opening it for writing and
// fitting the rectangle. Only then are the link and the reactors changed, so a refusal leaves the
// old link intact. For a viewport outside a database the id is only stored and marked as pending,
// without reactor or fitting.
void KvDbViewport::setNonRectClipEntityId(const KvDbObjectId& id) {
  if (id == nonRectClipEntityId()) return;
  const KvDbEntityPtr entity = id.openObject(KvDb::kForRead, true);
  const bool joins = !entity.isNull() && isDBRO();
  if (entity == this) throw KvError(eInvalidInput);
  const KvDbObjectId own = joins ? kvdbCheckedReference(this, id, KvDbEntity::desc()) : id;
  // Adding a reactor needs write access to the entity. If the viewport is already among its
  // reactors, read access will do.
  if (joins && !entity->hasPersistentReactor(objectId()))
    if (const KvResult refused = entity->upgradeOpen(); refused != eOk) throw KvError_WithId(refused, own);
  assertWriteEnabled(false, false);
  if (joins) applyClipBoundary(entity); // may refuse the entity
  Impl* impl = writing<Impl>(this);
  if (joins) entity->addPersistentReactor(objectId());
  const KvDbObjectId oldId = std::exchange(impl->m_nonRectClipEntityId, own);
  impl->set(Impl::kNonRectClip, !id.isNull());
  impl->m_clipLinkPending = !isDBRO();
  // Opened even if erased, so that the former entity does not keep a reactor to this viewport.
  if (const KvDbObjectPtr old = oldId.openObject(KvDb::kForWrite, true); !old.isNull())
    old->removePersistentReactor(objectId());
}

// If the size changes, more or less of model space is visible, with the same scale and at the same place on the paper.
// If only the position changes, the view moves with the viewport.
void KvDbViewport::applyClipBoundary(const KvDbObject* clipEntity) {
  // While a drawing is being loaded or converted, the stored size and view are kept as they are.
  const KvDbDatabaseState* state = isDBRO() ? KvDbDatabaseState::getImpl(database()) : nullptr;
  if (!state || state->isDatabaseLoading() || state->isDatabaseConverting()) return;
  KvGeExtents3d box;
  if (clipEntity->getGeomExtents(box) != eOk) return;
  const KvGeVector3d size = box.maxPoint() - box.minPoint();
  if (!isSide(size.x) || !isSide(size.y)) return;
  const KvGePoint3d center = box.minPoint() + size / 2;
  if (center == centerPoint() && size.x == width() && size.y == height()) return;

  // Differences up to 1e-6 count as a mere move, which leaves the view alone and only updates the
  // rectangle.
  const bool isResized = std::fabs(size.x - width()) > 1e-6 || std::fabs(size.y - height()) > 1e-6;
  if (isResized && !isPerspectiveOn() && viewHeight() > 0) {
    // Two zero sides mean a viewport without a size yet, which takes that of the entity. With just
    // one zero side there is no usable former rectangle.
    if (isNoSide(width()) != isNoSide(height())) throw KvError(eInvalidInput);
    // With a height of 5 and a view height of 50, one paper unit shows 10 model units. A boundary
    // 8 high then gets a view height of 80, and a center moved by (2, 1) shifts the view by (20,
    // 10). Without a former height the new one is used, so the view height stays.
    const double modelByPaper = viewHeight() / (isNoSide(height()) ? size.y : height());
    const KvGeVector3d shift = (center - centerPoint()) * modelByPaper;
    setViewHeight(size.y * modelByPaper);
    // The camera contains the view center, so the target must be computed before the next line
    // resets the center. The rectangle follows last because shift and ratio come from its old
    // values.
    setViewTarget(reading<Impl>(this)->camera().eyeToWorld() * KvGePoint3d(shift.x, shift.y, 0));
    setViewCenter(KvGePoint2d());
  }
  setCenterPoint(center);
  setHeight(size.y);
  setWidth(size.x);
}

// During undo, the viewport and the clip entity are restored separately.
void KvDbViewport::modified(const KvDbObject* object) {
  if (object->objectId() == nonRectClipEntityId() && !object->isErased() && kvdbIsOrdinaryChange(object))
    applyClipBoundary(object);
}

void KvDbViewport::erased(const KvDbObject* object, bool erasing) {
  // Passes the direction on, so restoring the clip entity restores the viewport as well.
  if (object->objectId() == nonRectClipEntityId() && kvdbIsOrdinaryChange(object))
    (void)erase(erasing); // an overrule may refuse this
}
