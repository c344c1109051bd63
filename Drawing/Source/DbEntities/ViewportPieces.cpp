#include "ViewportPieces.h"

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbLine.h"
#include "DbPoint.h"
#include "DbPolyline.h"
#include "DbViewport.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiClipBoundary.h"
#include "Gi/KvGiGeometrySimplifier.h"
#include "GiContextForDbDatabase.h"
#include "Views/ViewportData.h"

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
  static KvGePoint3d onPaper(const KvGePoint3d& point) { return {point.x, point.y, 0}; }
  void addPolyline(KvInt32 count, const KvGePoint3d* points, bool isClosed) {
    const KvDbPolylinePtr polyline = add<KvDbPolyline>();
    const bool repeatsFirst = count > 3 && points[0] == points[count - 1];
    for (KvInt32 i = 0; i < count - repeatsFirst; ++i) polyline->addVertex({points[i].x, points[i].y});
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

KvGiExtendedClipBoundary outlineOf(const KvDbViewport* viewport) {
  KvGiExtendedClipBoundary outline;
  KvArray<KvGePoint3d> points;
  kvdbGetViewportClipBoundary(viewport, outline.counts, points);
  for (const KvGePoint3d& point : std::as_const(points)) outline.points.push_back({point.x, point.y});
  return outline;
}

} // namespace

void appendPiecesOf(const KvDbViewport* viewport, KvArray<KvRxObjectPtr>& pieces) {
  KvDbDatabase* drawing = viewport->database();
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  KvArray<KvRxObjectPtr> own;
  PieceMaker maker(drawing, own);
  const auto draw = [&](const KvGiDrawable* drawable, const KvGeMatrix3d& toPaper, const KvGiViewport& view,
                        KvDbStub* viewId, const KvArray<KvDbStub*>& frozen) {
    KvStaticRxObject<KvGiBaseVectorizer> vectorizer;
    vectorizer.setContext(&context);
    vectorizer.setDestGeometry(maker);
    vectorizer.setOutputTransform(toPaper);
    vectorizer.setView(view, viewId, {frozen.getPtr(), frozen.size()});
    maker.setDrawContext(&vectorizer);
    maker.linetypeScale = toPaper.scale();
    vectorizer.draw(drawable);
    maker.setDrawContext(nullptr);
  };
  draw(viewport, {}, KvGiViewport(), nullptr, {}); // the border
  if (viewport->isOn()) {
    const KvAbstractViewPEPtr camera(viewport);
    KvArray<KvDbStub*> frozen;
    camera->frozenLayers(viewport, frozen);
    const KvGiExtendedClipBoundary outline = outlineOf(viewport);
    maker.pushClip({}, &outline, {});
    maker.setReach(viewport->centerPoint(), viewport->width() + viewport->height());
    draw(KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject()), viewport->msWcsToPsWcs(),
         KvDbGiView(*camera, viewport), viewport->objectId(), frozen);
    maker.popClip();
  }
  pieces.append(own);
}
