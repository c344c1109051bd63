// What a viewport is clipped by, and what it shows as separate entities.
#include "DbBlockTableRecord.h"
#include "DbEntitiesModule.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbViewportImpl.h"
#include "GiContextForDbDatabase.h"
#include "Graphics/ClippingBoundaryBuilder.h"
#include "Windows/DrawingWindows.h"
#include <algorithm>

static KvDbViewportPtr openOverallViewport(const KvDbViewport* viewport) { // null if its layout has none
  const KvDbLayoutPtr layout = KvDbLayout::cast(KvDbViewportImpl::getLayoutId(viewport).openObject());
  const KvDbObjectId overall = layout.isNull() ? KvDbObjectId() : layout->overallVportId();
  return KvDbViewport::cast(overall.openObject());
}

// Maps two opposite corners and does not sort them afterwards. If the device counts y downwards,
// with y mapped to 100 - y, a viewport from 0 to 5 gives 100 as the first y and 95 as the second.
KvGsDCRectDouble KvDbViewportImpl::placeOnDevice(const KvDbViewport* viewport, const KvGeMatrix3d& paperToDevice) {
  const KvGePoint3d center = viewport->centerPoint();
  const KvGeVector3d half(viewport->width() / 2, viewport->height() / 2, 0);
  const KvGePoint3d min = paperToDevice * (center - half), max = paperToDevice * (center + half);
  return {min.x, min.y, max.x, max.y};
}

KvDbObjectId KvDbViewportImpl::activeClipEntity(const KvDbViewport* viewport) {
  const KvDbEntityPtr entity = KvDbEntity::cast(viewport->nonRectClipEntityId().openObject());
  // A null result means that the plain rectangle applies. That is so if clipping is switched off
  // or the entity cannot be opened, even though the viewport may still store its id.
  if (!viewport->isNonRectClipOn() || entity.isNull()) return {};
  const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(entity->layerId().openObject());
  const KvDbViewportPtr paper = openOverallViewport(viewport);
  const bool isFrozen = (!layer.isNull() && layer->isFrozen()) ||
                        (!paper.isNull() && paper->isLayerFrozenInViewport(viewport->layerId()));
  return isFrozen ? KvDbObjectId() : entity->objectId();
}

void kvdbGetViewportClipBoundary(const KvDbViewport* viewport, KvArray<KvInt32>& counts, KvArray<KvGePoint3d>& points,
                                 const KvGiDeviation* deviation) {
  if (const KvDbObjectId clipEntity = KvDbViewportImpl::activeClipEntity(viewport); !clipEntity.isNull()) {
    KvStaticRxObject<KvGiContextForDbDatabase> context;
    context.setDatabase(viewport->database(), false);
    KvClippingBoundaryBuilder builder;
    builder.setContext(&context);
    const KvDbViewportPtr paper = openOverallViewport(viewport);
    // A given deviation sets the precision for curves. Without one, the builder gets the view
    // linked to the overall viewport, or null if the layout has no such viewport.
    deviation ? builder.setDeviation(deviation)
              : builder.setView(paper.isNull() ? nullptr : KvDbDrawingWindows::linkedViewOf(paper));
    // If no boundary can be built, control falls through to the rectangle, so both arrays are
    // filled on every path.
    if (builder.build(clipEntity)) {
      counts = builder.counts();
      points = builder.points();
      return;
    }
  }
  const KvGePoint3d center = viewport->centerPoint();
  const double left = center.x - viewport->width() / 2, right = center.x + viewport->width() / 2;
  const double bottom = center.y - viewport->height() / 2, top = center.y + viewport->height() / 2;
  // One polygon of four points, clockwise from the lower left. A center of (5, 5) with width 4 and
  // height 2 gives (3, 4), (3, 6), (7, 6) and (7, 4), with z always 0.
  counts = {4};
  points = {{left, bottom, 0}, {left, top, 0}, {right, top, 0}, {right, bottom, 0}};
}

// An empty list of classes means no filter.
KvResult KvDbViewport::explodeGeometry(KvArray<KvRxObjectPtr>& pieces) const { return explodeGeometry(pieces, {}); }

KvResult KvDbViewport::explodeGeometry(KvArray<KvRxObjectPtr>& pieces, const KvArray<KvRxClass*>& classes) const {
  assertReadEnabled();
  // Only a viewport in a database can be exploded, and never the overall one of its layout.
  if (!isDBRO() || Impl::isOverallVport(this)) return eCannotExplode;
  // Collects into a separate array, so a failure leaves the caller's pieces unchanged. On success
  // the pieces are appended to what the caller already has, each once, even if it matches several
  // classes.
  KvArray<KvRxObjectPtr> all;
  if (const KvResult failed = kvdbEntitiesModule().explodeViewport(this, all); failed != eOk) return failed;
  for (const KvRxObjectPtr& piece : std::as_const(all))
    if (classes.isEmpty() || std::ranges::any_of(classes, [&](KvRxClass* it) { return piece->isKindOf(it); }))
      pieces.append(piece);
  return eOk;
}
