// Views and devices without a graphics system, which store what they are given or pass it on.
#include "ErrorCode.h"
#include "Gs/KvGsDeviceWrapper.h"
#include "Gs/KvGsViewImpl.h"
#include "Sketch.h"

namespace {

using Device = Graphics;
using MinimalDevice = KvGsDeviceWrapperMinimalImpl<>;

KvSmartPtr<MinimalDevice> newDevice() { return KvRxObjectImpl<MinimalDevice>::createObject(); }

} // namespace

TEST_F(Device, aWrapperWithoutATargetReturnsFixedValues) {
  KvStaticRxObject<KvGsViewWrapper<>> view;
  // There is no target to take these values, so the getters below answer with constants.
  view.setView({5, 5, 5}, {1, 1, 1}, {1, 0, 0}, 9, 9, KvGsView::kPerspective);
  EXPECT_TRUE(view.position() == KvGePoint3d(0, 0, 1) && view.upVector() == KvGeVector3d::kYAxis);
  EXPECT_EQ(view.lensLength(), 50);
  EXPECT_EQ(view.fieldWidth(), 1);
  EXPECT_EQ(view.mode(), 7);
  EXPECT_FALSE(view.isVisible() || view.isDefaultLightingOn() || view.viewport3dClipping());
  KvGsDCRect rectangle(1, 2, 3, 4);
  view.getViewport(rectangle);
  // The caller's rectangle is left untouched, unlike the count of the palette below, which is set
  // to 0.
  EXPECT_EQ(rectangle, KvGsDCRect(1, 2, 3, 4));

  KvStaticRxObject<KvGsDeviceWrapper<>> device;
  EXPECT_TRUE(device.createView().isNull());
  int count = 9;
  EXPECT_EQ(device.logicalPalette(count), nullptr);
  EXPECT_EQ(count, 0);
  struct Managed : MinimalDevice {
    KvRxObject* gsFilerDeviceInterface() const override { return manager; }
    KvRxObjectPtr getUpdateManager(bool) override { return manager; }
    void setUpdateManager(KvRxObject* given) override { manager = given; }
    KvRxObject* manager = nullptr;
  };
  // A manager given before there is a target is not kept for later: after the redirection the
  // target still has none.
  device.setUpdateManager(&view);
  const KvSmartPtr<Managed> target = KvRxObjectImpl<Managed>::createObject();
  device.setRedirection(target);
  EXPECT_TRUE(device.getUpdateManager().isNull());
  device.setUpdateManager(&view);
  EXPECT_TRUE(device.getUpdateManager().get() == &view && device.gsFilerDeviceInterface() == &view);
  device.onSize(KvGsDCRect(0, 600, 800, 0));
  KvGsDCRect size;
  // The size is read from the target itself, which shows that the wrapper has passed it on.
  target->getSize(size);
  EXPECT_EQ(size, KvGsDCRect(0, 600, 800, 0));
}

TEST_F(Device, aMinimalViewStoresWhatItIsGiven) {
  KvStaticRxObject<KvGsViewWrapperMinimalImpl<>> view;
  EXPECT_TRUE(view.isVisible());
  EXPECT_EQ(view.mode(), KvDb::k2DOptimized);
  const KvSmartPtr<KvGsViewImpl> source = KvGsViewImpl::createObject();
  source->setView({1, 2, 30}, {1, 2, 3}, {1, 1, 0}, 5, 6, KvGsView::kPerspective);
  source->setBackClipDistance(-7);
  // Copies the parameters of the source into the view, including the perspective and the clip
  // distance.
  source->viewParameters(&view);
  EXPECT_TRUE(view.position() == source->position() && view.isPerspective());
  EXPECT_EQ(view.backClipDistance(), -7);
  const int counts[] = {3, 4};
  // The two loops of 3 and 4 points need seven entries; those after the first are default points.
  const KvGePoint2d points[7] = {{2.7, -2.7}};
  view.setViewportClipRegion(2, counts, points);
  KvArray<int> sizes;
  KvArray<KvGsDCPoint> whole;
  view.viewportClipRegion(sizes, whole);
  EXPECT_EQ(sizes.size(), 2u);
  ASSERT_EQ(whole.size(), 7u);
  // The fractions are dropped towards zero. Rounding, up or down, would give 3 or -3 for one of
  // the coordinates.
  EXPECT_EQ(whole[0], (KvGsDCPoint{2, -2}));
}

TEST_F(Device, keepsItsViewsInOrder) {
  KvSmartPtr<MinimalDevice> device = newDevice();
  KvGsClientViewInfo info;
  info.viewportNumber = 5;
  const KvGsViewPtr first = device->createView(&info), second = device->createView();
  // Creating a view does not add it to the device; that takes addView or insertView.
  EXPECT_EQ(device->numViews(), 0);
  device->addView(second);
  device->insertView(0, first);
  EXPECT_EQ(device->viewAt(0), first.get());
  EXPECT_EQ(first->device(), device.get());
  KvGsClientViewInfo copy;
  first->clientViewInfo(copy);
  EXPECT_EQ(copy.viewportNumber, 5);
  KvStaticRxObject<KvGiContext> context;
  // The context reaches the view that is already in the device, and also the one created
  // afterwards.
  device->setUserGiContext(&context);
  EXPECT_EQ(second->userGiContext(), &context);
  EXPECT_EQ(device->createView()->userGiContext(), &context);

  EXPECT_TRUE(device->eraseView(first));
  EXPECT_TRUE(device->eraseView(first)) << "it is not there any more";
  EXPECT_EQ(first->device(), nullptr);
  EXPECT_EQ(device->numViews(), 1);
  // One view is left, so 0 is the last valid index.
  EXPECT_EQ(errorCodeOf([&] { device->eraseView(1); }), eInvalidIndex);
  // The test still holds the second view, which outlives its device here and must no longer point
  // to it.
  device = nullptr;
  EXPECT_EQ(second->device(), nullptr);
  // The context was declared after the views and is destroyed before them, so they have to let go
  // of it first.
  second->setUserGiContext(nullptr);
  first->setUserGiContext(nullptr);
}

TEST_F(Device, itsViewsFollowItsSize) {
  const KvSmartPtr<MinimalDevice> device = newDevice();
  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  view->init(device, nullptr, false);
  device->addView(view);
  // The viewport is given as fractions of the device, here its right half. With a width of 800 it
  // starts at 400, and its height has to follow each new size.
  view->setViewport({0.5, 0}, {1, 1});
  for (const int height : {600, 300}) {
    device->onSize(KvGsDCRect(0, height, 800, 0));
    KvGsDCRect place;
    view->getViewport(place);
    EXPECT_EQ(place, KvGsDCRect(400, height, 800, 0));
  }
}
