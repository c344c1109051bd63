// Views that need no graphics system: KvGsViewWrapper passes every call on to another view, and
// KvGsViewWrapperMinimalImpl stores the values that it is given.
//
//   using MinimalView = KvGsViewWrapperMinimalImpl<>;
//   const KvGsViewPtr view = KvRxObjectImpl<MinimalView, KvGsView>::createObject();
//   view->setView(...);
#pragma once

#include "KvGsRedirection.h"
#include "KvGsViewValues.h"
#include "KvRxIterator.h"

// Forwards the calls of a view to a target that TBase supplies, and keeps no state of its own. An
// override hands a lambda to ask() if it returns a value, or to tell() if it returns nothing or
// fills in arguments; the second argument of ask() is the answer when there is no target.
// KvGsViewWrapperMinimalImpl puts KvGsViewValues on top, so the camera, the clip region and the
// values of the .def list end in fields there, while drawables, matrices and picking still go to
// the target.
template<class TInterface = KvGsView, class TBase = KvGsDefaultRedirectionBase<TInterface>>
class KvGsViewWrapper : public TBase {
  using View = TInterface;

public:
  using TBase::getViewport, TBase::setViewport, TBase::setViewportClipRegion, TBase::viewportClipRegion;
  using TBase::TBase;
  using typename TBase::LightingType;
  using typename TBase::Projection;

  KvGsDevice* device() const override {
    return this->ask([](View& view) { return view.device(); });
  }
  void setDevice(KvGsDevice* device) override {
    this->tell([&](View& view) { view.setDevice(device); });
  }
  KvGiContext* userGiContext() const override {
    return this->ask([](View& view) { return view.userGiContext(); });
  }
  void setUserGiContext(KvGiContext* context) override {
    this->tell([&](View& view) { view.setUserGiContext(context); });
  }
  void clientViewInfo(KvGsClientViewInfo& info) const override {
    this->tell([&](View& view) { view.clientViewInfo(info); });
  }

  // --- what it shows
  void add(const KvGiDrawable* drawable, KvGsModel* model) override {
    // The wrapper keeps no list of drawables. The rule that a drawable is added only once is
    // therefore up to the target, and erase() finds only what the target was given.
    this->tell([&](View& view) { view.add(drawable, model); });
  }
  void erase(const KvGiDrawable* drawable) override {
    this->tell([&](View& view) { view.erase(drawable); });
  }
  void eraseAll() override {
    this->tell([](View& view) { view.eraseAll(); });
  }
  void setExtraObjects(KvRxIterator* objects) override {
    this->tell([&](View& view) { view.setExtraObjects(objects); });
  }
  void invalidate() override {
    this->tell([](View& view) { view.invalidate(); });
  }
  void update() override {
    this->tell([](View& view) { view.update(); });
  }
  bool isVisible() const override {
    return this->ask([](View& view) { return view.isVisible(); });
  }
  void show() override {
    this->tell([](View& view) { view.show(); });
  }
  void hide() override {
    this->tell([](View& view) { view.hide(); });
  }

  // --- camera
  void setView(const KvGePoint3d& position, const KvGePoint3d& target, const KvGeVector3d& upVector, double fieldWidth,
               double fieldHeight, Projection projection) override {
    this->tell([&](View& view) { view.setView(position, target, upVector, fieldWidth, fieldHeight, projection); });
  }
  KvGePoint3d position() const override {
    // The same start values as in KvGsViewValues: the eye at z = 1, y up, and a field of 1 by 1.
    // Without a target, a caller thus still gets a field size that it can divide by.
    return this->ask([](View& view) { return view.position(); }, {0, 0, 1});
  }
  KvGePoint3d target() const override {
    return this->ask([](View& view) { return view.target(); });
  }
  KvGeVector3d upVector() const override {
    return this->ask([](View& view) { return view.upVector(); }, KvGeVector3d::kYAxis);
  }
  double fieldWidth() const override {
    return this->ask([](View& view) { return view.fieldWidth(); }, 1);
  }
  double fieldHeight() const override {
    return this->ask([](View& view) { return view.fieldHeight(); }, 1);
  }
  bool isPerspective() const override {
    return this->ask([](View& view) { return view.isPerspective(); });
  }
  // KvGsViewValues overrides neither the two matrices nor viewParameters(). In a
  // KvGsViewWrapperMinimalImpl they therefore come from the camera of the target, not from what
  // setView() stored.
  KvGeMatrix3d viewingMatrix() const override {
    return this->ask([](View& view) { return view.viewingMatrix(); });
  }
  KvGeMatrix3d worldToDeviceMatrix() const override {
    return this->ask([](View& view) { return view.worldToDeviceMatrix(); });
  }
  void viewParameters(KvGsView* copyTo) const override {
    this->tell([&](View& view) { view.viewParameters(copyTo); });
  }

  // --- place on the device
  void setViewport(const KvGePoint2d& lowerLeft, const KvGePoint2d& upperRight) override {
    this->tell([&](View& view) { view.setViewport(lowerLeft, upperRight); });
  }
  void getViewport(KvGePoint2d& lowerLeft, KvGePoint2d& upperRight) const override {
    // If no view is reached, the corners keep what the caller put into them.
    this->tell([&](View& view) { view.getViewport(lowerLeft, upperRight); });
  }
  void setViewport(const KvGsDCRectDouble& rectangle) override {
    this->tell([&](View& view) { view.setViewport(rectangle); });
  }
  void getViewport(KvGsDCRectDouble& rectangle) const override {
    this->tell([&](View& view) { view.getViewport(rectangle); });
  }
  void setViewportClipRegion(int numLoops, const int* counts, const KvGePoint2d* points) override {
    // Checking the counts is left to the target. removeViewportClipRegion() arrives here too, as 0
    // loops with null pointers.
    this->tell([&](View& view) { view.setViewportClipRegion(numLoops, counts, points); });
  }
  void viewportClipRegion(KvArray<int>& counts, KvArray<KvGePoint2d>& points) const override {
    this->tell([&](View& view) { view.viewportClipRegion(counts, points); });
  }
  bool pointInView(const KvGePoint2d& point) const override {
    return this->ask([&](View& view) { return view.pointInView(point); });
  }
  void setViewport3dClipping(const KvGiClipBoundary* boundary) override {
    this->tell([&](View& view) { view.setViewport3dClipping(boundary); });
  }
  // The boundary belongs to the target. A KvGsViewImpl holds it in a unique_ptr, so the pointer
  // must not be used after that view is destroyed or gets another boundary.
  const KvGiClipBoundary* viewport3dClipping() const override {
    return this->ask([](View& view) { return view.viewport3dClipping(); });
  }

  void select(const KvGsDCPoint* points, int numPoints, KvGsSelectionReactor* reactor,
              KvGsView::SelectionMode mode) override {
    // The points are passed on as they are, in device coordinates of the target. The target calls
    // the reactor itself, so answers such as kStopSelection do not pass through the wrapper.
    this->tell([&](View& view) { view.select(points, numPoints, reactor, mode); });
  }

  // --- settings
  void frozenLayers(KvArray<KvDbStub*>& layers) const override {
    // Without a target the lambda does not run, and the caller would keep the layers of an earlier
    // call. Cleared first, the array then says that none is frozen.
    layers.clear();
    this->tell([&](View& view) { view.frozenLayers(layers); });
  }
  void setFrozenLayers(const KvArray<KvDbStub*>& layers) override {
    this->tell([&](View& view) { view.setFrozenLayers(layers); });
  }
  void setSheetView(bool on) override {
    this->tell([&](View& view) { view.setSheetView(on); });
  }
  void setLineweightEnum(KvInt32 count, const KvUInt8* pixels, KvInt32 last = 0) override {
    this->tell([&](View& view) { view.setLineweightEnum(count, pixels, last); });
  }

// Makes a forwarding getter and setter for each entry of the list from which KvGsViewValues makes
// its stored ones. `initial` is not used, as there is no field here to initialise.
#define KV_GS_VIEW_VALUE(T, getter, setter, initial, ifNoTarget)                                                       \
  T getter() const override {                                                                                          \
    return this->ask([](View& view) { return view.getter(); }, ifNoTarget);                                            \
  }                                                                                                                    \
  void setter(T value) override {                                                                                      \
    this->tell([&](View& view) { view.setter(value); });                                                               \
  }
#include "KvGsViewValues.def"
};

// Stores also its place, as the last rectangle and the last corners that were set. Everything else is passed on to the
// target.
template<class TInterface = KvGsView, class TBase = KvGsDefaultRedirectionBase<TInterface>>
class KvGsViewWrapperMinimalImpl : public KvGsViewValues<KvGsViewWrapper<TInterface, TBase>> {
  using Base = KvGsViewValues<KvGsViewWrapper<TInterface, TBase>>;

public:
  using Base::Base;
  using Base::getViewport, Base::setViewport;
  // Corners and rectangle are stored apart, as converting one to the other would need the size of
  // a device. After corners (0, 0) and (0.5, 1) are set, the getter for the rectangle still
  // returns the previous rectangle.
  void setViewport(const KvGePoint2d& lowerLeft, const KvGePoint2d& upperRight) override {
    m_lowerLeft = lowerLeft;
    m_upperRight = upperRight;
  }
  void getViewport(KvGePoint2d& lowerLeft, KvGePoint2d& upperRight) const override {
    lowerLeft = m_lowerLeft;
    upperRight = m_upperRight;
  }
  void setViewport(const KvGsDCRectDouble& rectangle) override { m_rectangle = rectangle; }
  void getViewport(KvGsDCRectDouble& rectangle) const override { rectangle = m_rectangle; }

private:
  KvGePoint2d m_lowerLeft, m_upperRight;
  KvGsDCRectDouble m_rectangle;
};
