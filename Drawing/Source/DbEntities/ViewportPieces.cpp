#include "ViewportPieces.h"

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbLayout.h"
#include "DrawnPieces.h"
#include "Gi/KvAbstractViewPE.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiClipBoundary.h"
#include "GiContextForDbDatabase.h"
#include "Gs/KvGsClientViewInfo.h"
#include "Gs/KvGsViewImpl.h"
#include "Objects/ReferenceCheck.h"
#include "Viewports/DbViewportImpl.h"
#include <cmath>

namespace {

class PiecesOnPaper : public KvDrawnPieces {
public:
  PiecesOnPaper(KvDbDatabase* drawing, KvArray<KvRxObjectPtr>& pieces) : KvDrawnPieces(pieces), m_pDrawing(drawing) {}
  double unit = 1;          // of the points that it receives, on the paper
  double linetypeScale = 1; // from the drawn space to the paper

  void polylineOut(KvInt32 count, const KvGePoint3d* points) override {
    KvDrawnPieces::polylineOut(count, onPaper(count, points).data());
  }
  void polygonOut(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d& normal) override {
    KvDrawnPieces::polygonOut(count, onPaper(count, points).data(), normal);
  }

private:
  std::vector<KvGePoint3d> onPaper(KvInt32 count, const KvGePoint3d* points) const {
    std::vector<KvGePoint3d> moved;
    for (KvInt32 i = 0; i < count; ++i) moved.emplace_back(points[i].x * unit, points[i].y * unit, 0);
    return moved;
  }
  void setProperties(KvDbEntity* piece) const override {
    piece->setDatabaseDefaults(m_pDrawing);
    const KvGiStroke& stroke = drawContext()->stroke();
    const auto ofDrawing = [piece](KvDbObjectId id, const KvDbObjectId& other) {
      return id.isNull() || kvdbCheckReference(piece, id, other.objectClass()) != eOk ? other : id;
    };
    kvThrowIfFailed(piece->setLayer(ofDrawing(stroke.layer, m_pDrawing->getLayerZeroId())));
    kvThrowIfFailed(piece->setColor(kvdbColorOf(stroke.color)));
    KvCmTransparency transparency;
    transparency.setAlpha(stroke.alpha);
    kvThrowIfFailed(piece->setTransparency(transparency));
    kvThrowIfFailed(piece->setLineWeight(KvDb::LineWeight(stroke.lineWeight)));
    kvThrowIfFailed(piece->setLinetype(stroke.dashes.empty()
                                           ? m_pDrawing->getLinetypeContinuousId()
                                           : ofDrawing(stroke.linetype, m_pDrawing->getLinetypeContinuousId())));
    kvThrowIfFailed(piece->setLinetypeScale(stroke.linetypeScale * linetypeScale));
  }

  KvDbDatabase* m_pDrawing;
};

struct SameEverywhere : KvGiDeviation {
  explicit SameEverywhere(double distance) : m_distance(distance) {}
  double deviation(KvGiDeviationType, const KvGePoint3d&) const override { return m_distance; }
  const double m_distance;
};

KvGiExtendedClipBoundary outlineOf(const KvDbViewport* viewport, const KvGiDeviation& deviation) {
  KvGiExtendedClipBoundary outline;
  KvArray<KvGePoint3d> points;
  kvdbGetViewportClipBoundary(viewport, outline.counts, points, &deviation);
  for (const KvGePoint3d& point : std::as_const(points)) outline.points.push_back({point.x, point.y});
  return outline;
}

void drawBorder(const KvDbViewport* viewport, KvGiContext& context, PiecesOnPaper& maker) {
  const KvGiViewport paper;
  KvStaticRxObject<KvGiBaseVectorizer> vectorizer;
  vectorizer.setContext(&context);
  vectorizer.setDestGeometry(maker);
  vectorizer.setView(paper, nullptr);
  maker.setDrawContext(&vectorizer);
  vectorizer.draw(viewport);
  maker.setDrawContext(nullptr);
}

// Draws model space as a window would. The view is so large that half a pixel, to which it draws curves exactly, cannot
// be seen on the paper.
void drawModel(const KvDbViewport* viewport, KvGiContext& context, PiecesOnPaper& maker) {
  constexpr double kPixels = 50000;
  const KvDbDatabase* drawing = viewport->database();
  const KvGePoint3d center = viewport->centerPoint();
  const KvGeVector3d half(viewport->width() / 2, viewport->height() / 2, 0);
  maker.unit = (viewport->width() + viewport->height()) / kPixels;
  const KvGeMatrix3d toPixels = KvGeMatrix3d::scaling(1 / maker.unit);
  const KvGePoint3d min = toPixels * (center - half), max = toPixels * (center + half);

  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  KvGsClientViewInfo info;
  info.viewportObjectId = viewport->objectId();
  view->init(nullptr, &info, false);
  view->setUserGiContext(&context);
  KvAbstractViewPEPtr(view)->setView(view, viewport);
  view->setViewport(KvGsDCRectDouble(min.x, min.y, max.x, max.y));
  view->add(KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject()), nullptr);

  const double modelToPaper = viewport->msWcsToPsWcs().scale();
  const KvDbLayoutPtr layout = KvDbLayout::cast(KvDbViewportImpl::getLayoutId(viewport).openObject());
  maker.linetypeScale = !layout.isNull() && layout->getPSLTSCALE() ? 1 : modelToPaper; // null in other blocks

  const KvGiExtendedClipBoundary outline = outlineOf(viewport, SameEverywhere(maker.unit / 2));
  maker.pushClip({}, &outline, toPixels);
  view->drawTo(maker);
  maker.popClip();
}

} // namespace

void kvdbAppendPiecesOf(const KvDbViewport* viewport, KvArray<KvRxObjectPtr>& pieces) {
  KvDbDatabase* drawing = viewport->database();
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  KvArray<KvRxObjectPtr> own;
  PiecesOnPaper maker(drawing, own);
  drawBorder(viewport, context, maker);
  const bool hasSize = std::isnormal(viewport->width() * viewport->height() * viewport->viewHeight());
  if (viewport->isOn() && hasSize) drawModel(viewport, context, maker);
  pieces.append(own);
}
