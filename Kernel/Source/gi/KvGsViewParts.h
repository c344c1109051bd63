// What a graphics view draws with.
#pragma once

#include "Gi/KvAbstractViewPE.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiDrawable.h"
#include "Gs/KvGsViewImpl.h"

// What drawables can ask about the view.
class KvGsViewImpl::Port : public KvGiViewport {
public:
  explicit Port(const KvGsViewImpl& view) : m_view(view), m_worldToEye(view.viewingMatrix()) {}
  KvGeMatrix3d worldToEye() const override { return m_worldToEye; }
  // The field is centred on the eye axis, so the corners mirror each other: a field 20 wide and 10
  // high gives (-10, -5) and (10, 5).
  void corners(KvGePoint2d& lowerLeft, KvGePoint2d& upperRight) const override {
    upperRight.set(m_view.fieldWidth() / 2, m_view.fieldHeight() / 2);
    lowerLeft.set(-upperRight.x, -upperRight.y);
  }
  // The scale belongs to the viewport object in the drawing, not to the view. The result is null
  // if the view has no such object or if the object has no KvAbstractViewPE extension.
  KvDbStub* annotationScaleId() const override {
    KvDbStub* id = m_view.m_info.viewportObjectId;
    const KvSmartPtr<KvGiDrawable> viewport = id ? m_view.context().openDrawable(id) : KvSmartPtr<KvGiDrawable>();
    const KvAbstractViewPEPtr camera = KvAbstractViewPE::cast(viewport);
    return camera.isNull() ? nullptr : camera->annotationScale(viewport);
  }
  double linetypeScaleMultiplier() const override { return m_view.linetypeScaleMultiplier(); }
  double millimeter() const override {
    const double pixels = 100 * m_view.lineweightToDcScale();
    return pixels > 0 ? pixels / m_view.pixelsPerUnit() : 1;
  }

private:
  const KvGsViewImpl& m_view;
  const KvGeMatrix3d m_worldToEye;
};

class KvGsViewImpl::Vectorizer : public KvStaticRxObject<KvGiBaseVectorizer> {
public:
  explicit Vectorizer(const KvGsViewImpl& view) : m_view(view) {}
  // The view measures in world coordinates, so the point goes there first and the answer comes
  // back divided by the scale. With a scale of 4, a deviation of 0.2 in the world is 0.05 in the
  // model. A scale of 0 gives 0.
  double deviation(KvGiDeviationType type, const KvGePoint3d& at) const override { // in model coordinates
    const KvGeMatrix3d toWorld = getModelToWorldTransform();
    const double scale = toWorld.scale();
    return scale > 0 ? m_view.deviation(type, toWorld * at) / scale : 0;
  }

private:
  const KvGsViewImpl& m_view;
};
