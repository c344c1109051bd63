#include "ViewportPieces.h"

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbPoint.h"
#include "DbPolyline.h"
#include "Gi/KvAbstractViewPE.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiClipBoundary.h"
#include "Gi/KvGiGeometrySimplifier.h"
#include "GiContextForDbDatabase.h"
#include "Gs/KvGsClientViewInfo.h"
#include "Gs/KvGsViewImpl.h"
#include "Viewports/DbViewportImpl.h"
#include <cmath>

namespace {

KvCmColor colorOf(KvUInt32 rgb) { // by its index if it has one
  const auto part = [rgb](int shift) { return static_cast<KvUInt8>(rgb >> shift); };
  const KvUInt8 index = KvCmEntityColor::lookUpACI(part(16), part(8), part(0));
  KvCmColor color;
  if (KvCmEntityColor::lookUpRGB(index) == rgb)
    color.setColorIndex(index);
  else
    color.setRGB(part(16), part(8), part(0));
  return color;
}

// Creates an entity for each line that is drawn.
class PieceMaker : public KvGiGeometrySimplifier {
public:
  PieceMaker(KvDbDatabase* drawing, KvArray<KvRxObjectPtr>& pieces) : m_pDrawing(drawing), m_pieces(pieces) {}
  double unit = 1;          // of the points that it receives, on the paper
  double linetypeScale = 1; // from the drawn space to the paper

  void polylineOut(KvInt32 count, const KvGePoint3d* points) override {
    if (count == 1) {
      const KvDbPointPtr point = add<KvDbPoint>();
      point->setPosition(onPaper(points[0]));
    } else if (count == 2) {
      const KvDbLinePtr line = add<KvDbLine>();
      line->setStartPoint(onPaper(points[0]));
      line->setEndPoint(onPaper(points[1]));
    } else {
      addPolyline(count, points, false);
    }
  }
  void polygonOut(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d&) override {
    addPolyline(count, points, true);
  }

private:
  KvGePoint3d onPaper(const KvGePoint3d& point) const { return {point.x * unit, point.y * unit, 0}; }
  void addPolyline(KvInt32 count, const KvGePoint3d* points, bool isClosed) {
    const KvDbPolylinePtr polyline = add<KvDbPolyline>();
    const bool repeatsFirst = count > 3 && points[0] == points[count - 1];
    for (KvInt32 i = 0; i < count - repeatsFirst; ++i) polyline->addVertex(onPaper(points[i]).convert2d());
    polyline->setClosed(isClosed || repeatsFirst);
    polyline->setLinetypeGenerated(true);
  }
  template<class Entity> KvSmartPtr<Entity> add() {
    const KvSmartPtr<Entity> entity = Entity::createObject();
    entity->setDatabaseDefaults(m_pDrawing);
    const KvGiStroke& stroke = drawContext()->stroke();
    const auto ofDrawing = [this](const KvDbObjectId& id, const KvDbObjectId& other) {
      return id.isNull() || id.database() != m_pDrawing ? other : id;
    };
    kvThrowIfFailed(entity->setLayer(ofDrawing(stroke.layer, m_pDrawing->getLayerZeroId())));
    kvThrowIfFailed(entity->setColor(colorOf(stroke.color)));
    KvCmTransparency transparency;
    transparency.setAlpha(stroke.alpha);
    kvThrowIfFailed(entity->setTransparency(transparency));
    kvThrowIfFailed(entity->setLineWeight(KvDb::LineWeight(stroke.lineWeight)));
    kvThrowIfFailed(entity->setLinetype(stroke.dashes.empty()
                                            ? m_pDrawing->getLinetypeContinuousId()
                                            : ofDrawing(stroke.linetype, m_pDrawing->getLinetypeContinuousId())));
    kvThrowIfFailed(entity->setLinetypeScale(stroke.linetypeScale * linetypeScale));
    m_pieces.append(entity);
    return entity;
  }

  KvDbDatabase* m_pDrawing;
  KvArray<KvRxObjectPtr>& m_pieces;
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

void drawBorder(const KvDbViewport* viewport, KvGiContext& context, PieceMaker& maker) {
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
void drawModel(const KvDbViewport* viewport, KvGiContext& context, PieceMaker& maker) {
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

void appendPiecesOf(const KvDbViewport* viewport, KvArray<KvRxObjectPtr>& pieces) {
  KvDbDatabase* drawing = viewport->database();
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  KvArray<KvRxObjectPtr> own;
  PieceMaker maker(drawing, own);
  drawBorder(viewport, context, maker);
  const bool hasSize = std::isnormal(viewport->width() * viewport->height() * viewport->viewHeight());
  if (viewport->isOn() && hasSize) drawModel(viewport, context, maker);
  pieces.append(own);
}
