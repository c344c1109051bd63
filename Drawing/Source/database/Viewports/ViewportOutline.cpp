// What a viewport is clipped by, and what it shows as separate entities.
#include "DbBlockTableRecord.h"
#include "DbEntitiesModule.h"
#include "DbLayout.h"
#include "DbViewportImpl.h"
#include "GiContextForDbDatabase.h"
#include "Graphics/ClippingBoundaryBuilder.h"

static const KvGsView* viewOfPaper(const KvDbViewport* viewport) { // null if the application does not display it
  const KvDbLayoutPtr layout = KvDbLayout::cast(KvDbViewportImpl::getLayoutId(viewport).openObject());
  const KvDbObjectId overall = layout.isNull() ? KvDbObjectId() : layout->overallVportId();
  const KvDbViewportPtr paper = KvDbViewport::cast(overall.openObject());
  return paper.isNull() ? nullptr : paper->gsView();
}

void kvdbGetViewportClipBoundary(const KvDbViewport* viewport, KvArray<KvInt32>& counts, KvArray<KvGePoint3d>& points,
                                 const KvGiDeviation* deviation) {
  if (viewport->isNonRectClipOn() && !viewport->nonRectClipEntityId().isErased()) {
    KvStaticRxObject<KvGiContextForDbDatabase> context;
    context.setDatabase(viewport->database(), false);
    ClippingBoundaryBuilder builder;
    builder.setContext(&context);
    deviation ? builder.setDeviation(deviation) : builder.setView(viewOfPaper(viewport));
    if (builder.build(viewport->nonRectClipEntityId())) {
      counts = builder.counts();
      points = builder.points();
      return;
    }
  }
  const KvGePoint3d center = viewport->centerPoint();
  const double left = center.x - viewport->width() / 2, right = center.x + viewport->width() / 2;
  const double bottom = center.y - viewport->height() / 2, top = center.y + viewport->height() / 2;
  counts = {4};
  points = {{left, bottom, 0}, {left, top, 0}, {right, top, 0}, {right, bottom, 0}};
}

KvResult KvDbViewport::explodeGeometry(KvArray<KvRxObjectPtr>& pieces) const {
  assertReadEnabled();
  if (!isDBRO() || Impl::isOverallVport(this)) return eCannotExplode;
  return kvdbEntitiesModule().explodeViewport(this, pieces);
}
