// KvGsViewValues<Base>: a graphics view that stores its camera, its settings and its clip region. KvGsViewImpl and
// KvGsViewWrapperMinimalImpl are derived from it.
#pragma once

#include "Gi/KvGiContext.h"
#include "KvGsClientViewInfo.h"
#include "KvGsView.h"

// Implements the plain getters and setters of the view class Base: a setter writes a protected
// field, and its getter reads it back. The setters pass nothing on to Base, so over
// KvGsViewWrapper the stored value takes the place of the call to the target. What is not
// overridden here, such as viewingMatrix(), stays as Base has it until a derived class implements
// it.
template<class Base> class KvGsViewValues : public Base {
public:
  using Base::Base;
  using Base::setViewportClipRegion, Base::viewportClipRegion;
  using typename Base::LightingType;
  using typename Base::Projection;

  KvGsDevice* device() const override { return m_pDevice; }
  void setDevice(KvGsDevice* device) override { m_pDevice = device; }
  KvGiContext* userGiContext() const override { return m_pContext; }
  void setUserGiContext(KvGiContext* context) override { m_pContext = context; }
  void clientViewInfo(KvGsClientViewInfo& info) const override { info = m_info; }
  void setClientViewInfo(const KvGsClientViewInfo& info) { m_info = info; }
  bool isVisible() const override { return m_isVisible; }
  void show() override { m_isVisible = true; }
  void hide() override { m_isVisible = false; }

  // --- camera
  void setView(const KvGePoint3d& position, const KvGePoint3d& target, const KvGeVector3d& upVector, double fieldWidth,
               double fieldHeight, Projection projection) override {
    m_position = position;
    m_target = target;
    m_upVector = upVector;
    m_fieldWidth = fieldWidth;
    m_fieldHeight = fieldHeight;
    m_isPerspective = projection == Base::kPerspective;
  }
  KvGePoint3d position() const override { return m_position; }
  KvGePoint3d target() const override { return m_target; }
  KvGeVector3d upVector() const override { return m_upVector; }
  double fieldWidth() const override { return m_fieldWidth; }
  double fieldHeight() const override { return m_fieldHeight; }
  bool isPerspective() const override { return m_isPerspective; }

  // --- clip region
  void setViewportClipRegion(int numLoops, const int* counts, const KvGePoint2d* points) override {
    // Comes before the first clear(): it throws for invalid counts, and the old region then stays
    // intact. The loops lie one after another, so counts {4, 3} give 7 points, 0 to 3 for the
    // first loop and 4 to 6 for the second.
    const KvInt32 count = Base::numPoints(numLoops, counts);
    m_loopSizes.clear();
    m_loopPoints.clear();
    for (int i = 0; i < numLoops; ++i) m_loopSizes.push_back(counts[i]);
    for (KvInt32 i = 0; i < count; ++i) m_loopPoints.push_back(points[i]);
  }
  void viewportClipRegion(KvArray<int>& counts, KvArray<KvGePoint2d>& points) const override {
    // Shares the elements. The caller's arrays still keep their values later, as clear() does not
    // touch a block that other arrays refer to.
    counts = m_loopSizes;
    points = m_loopPoints;
  }

  // --- settings
  void frozenLayers(KvArray<KvDbStub*>& layers) const override { layers = m_frozenLayers; }
  void setFrozenLayers(const KvArray<KvDbStub*>& layers) override { m_frozenLayers = layers; }

#define KV_GS_VIEW_VALUE(T, getter, setter, initial, ifNoTarget)                                                       \
  T getter() const override { return m_##getter; }                                                                     \
  void setter(T value) override { m_##getter = value; }
#include "KvGsViewValues.def"

protected:
  // Does not keep the device alive, unlike the counted reference to the context below.
  KvGsDevice* m_pDevice = nullptr;
  KvSmartPtr<KvGiContext> m_pContext;
  KvGsClientViewInfo m_info;
  bool m_isVisible = true;
  KvGePoint3d m_position{0, 0, 1}, m_target;
  KvGeVector3d m_upVector = KvGeVector3d::kYAxis;
  double m_fieldWidth = 1, m_fieldHeight = 1;
  bool m_isPerspective = false;
  KvArray<int> m_loopSizes;
  KvArray<KvGePoint2d> m_loopPoints;
  KvArray<KvDbStub*> m_frozenLayers;
// The list that made the accessors now makes their fields, each with its initial value. ifNoTarget
// is of use only to KvGsViewWrapper.
#define KV_GS_VIEW_VALUE(T, getter, setter, initial, ifNoTarget) T m_##getter = initial;
#include "KvGsViewValues.def"
};
