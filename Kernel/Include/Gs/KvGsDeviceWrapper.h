// Devices that need no graphics system: KvGsDeviceWrapper passes every call on to another device, and
// KvGsDeviceWrapperMinimalImpl stores its views, its size and its colours.
//
//   class MyWindow : public KvGsDeviceWrapperMinimalImpl<> {
//     void update(const KvGsDCRect*) override { ... }
//   };
//   const KvGsDevicePtr window = KvRxObjectImpl<MyWindow, KvGsDevice>::createObject();
#pragma once

#include "KvGsDevice.h"
#include "KvGsViewWrapper.h"
#include "KvRxDictionary.h"

// Forwards the device interface as small lambdas that the redirection base runs on the target:
// tell for calls without a result, ask for calls with one. Without a target the lambda is not run,
// and ask returns a value-initialised result such as null, false or 0. The second template
// overrides the calls for context, size, views, background and palette with its own members, so
// these no longer reach a target, while drawing, models, saved state and snapshots still do. Its
// views point back to the device, so they are detached before the device lets go of them.
template<class TInterface = KvGsDevice, class TBase = KvGsDefaultRedirectionBase<TInterface>>
class KvGsDeviceWrapper : public TBase {
  using Device = TInterface;

public:
  using TBase::getSize, TBase::onSize;
  using TBase::TBase;

  KvSmartPtr<KvRxDictionary> properties() override {
    return this->ask([](Device& device) { return device.properties(); });
  }
  KvGiContext* userGiContext() const override {
    return this->ask([](Device& device) { return device.userGiContext(); });
  }
  // Nothing is stored here, so a context that is set while there is no target is lost and is not
  // handed to a target set later.
  void setUserGiContext(KvGiContext* context) override {
    this->tell([&](Device& device) { device.setUserGiContext(context); });
  }

  // --- drawing
  void invalidate() override {
    this->tell([](Device& device) { device.invalidate(); });
  }
  void update(const KvGsDCRect* part = nullptr) override {
    this->tell([&](Device& device) { device.update(part); });
  }
  void onSize(const KvGsDCRectDouble& size) override {
    this->tell([&](Device& device) { device.onSize(size); });
  }
  // Without a target, `size` is not written and keeps what the caller had in it.
  void getSize(KvGsDCRectDouble& size) const override {
    this->tell([&](Device& device) { device.getSize(size); });
  }

  // --- views
  KvGsViewPtr createView(const KvGsClientViewInfo* info = nullptr, bool isDynamic = false) override {
    // The view is made by the target and belongs to it, not to this wrapper. Without a target the
    // result is null.
    return this->ask([&](Device& device) { return device.createView(info, isDynamic); });
  }
  void addView(KvGsView* view) override {
    this->tell([&](Device& device) { device.addView(view); });
  }
  void insertView(int index, KvGsView* view) override {
    this->tell([&](Device& device) { device.insertView(index, view); });
  }
  bool eraseView(int index) override {
    return this->ask([&](Device& device) { return device.eraseView(index); });
  }
  bool eraseView(KvGsView* view) override {
    return this->ask([&](Device& device) { return device.eraseView(view); });
  }
  void eraseAllViews() override {
    this->tell([](Device& device) { device.eraseAllViews(); });
  }
  int numViews() const override {
    return this->ask([](Device& device) { return device.numViews(); });
  }
  KvGsView* viewAt(int index) const override {
    return this->ask([&](Device& device) { return device.viewAt(index); });
  }

  // --- cached graphics
  KvSmartPtr<KvGsModel> createModel() override {
    return this->ask([](Device& device) { return device.createModel(); });
  }
  bool isModelCompatible(KvGsModel* model) const override {
    return this->ask([&](Device& device) { return device.isModelCompatible(model); });
  }
  bool saveDeviceState(KvGsFilerGSS* filer) const override {
    return this->ask([&](Device& device) { return device.saveDeviceState(filer); });
  }
  bool loadDeviceState(KvGsFilerGSS* filer) override {
    return this->ask([&](Device& device) { return device.loadDeviceState(filer); });
  }
  KvRxObject* gsFilerDeviceInterface() const override {
    return this->ask([](Device& device) { return device.gsFilerDeviceInterface(); });
  }
  KvRxObjectPtr getUpdateManager(bool createIfNone = true) override {
    return this->ask([&](Device& device) { return device.getUpdateManager(createIfNone); });
  }
  void setUpdateManager(KvRxObject* manager) override {
    this->tell([&](Device& device) { device.setUpdateManager(manager); });
  }

  // --- colours
  bool setBackgroundColor(KvUInt32 color) override {
    return this->ask([&](Device& device) { return device.setBackgroundColor(color); });
  }
  KvUInt32 getBackgroundColor() const override {
    return this->ask([](Device& device) { return device.getBackgroundColor(); });
  }
  void setLogicalPalette(const KvUInt32* colors, int count) override {
    this->tell([&](Device& device) { device.setLogicalPalette(colors, count); });
  }
  const KvUInt32* logicalPalette(int& count) const override {
    // Without a target the lambda does not run, so `count` is cleared first to match the null
    // pointer that is then returned.
    count = 0;
    return this->ask([&](Device& device) { return device.logicalPalette(count); });
  }

  void getSnapShot(KvGiRasterImagePtr& image, const KvGsDCRect& part) override {
    this->tell([&](Device& device) { device.getSnapShot(image, part); });
  }
};

// Everything that it does not store is passed on to the target. Its views are minimal ones.
template<class TInterface = KvGsDevice, class TBase = KvGsDefaultRedirectionBase<TInterface>>
class KvGsDeviceWrapperMinimalImpl : public KvGsDeviceWrapper<TInterface, TBase> {
  using Base = KvGsDeviceWrapper<TInterface, TBase>;

public:
  using Base::Base;
  using Base::getSize, Base::onSize;
  // Others may still hold references to the views, which would otherwise keep a pointer to a
  // destroyed device. A view that was created but not added is not in the list and is not reached
  // here.
  ~KvGsDeviceWrapperMinimalImpl() override { releaseViews(); }

  KvGiContext* userGiContext() const override { return m_pContext; }
  void setUserGiContext(KvGiContext* context) override {
    m_pContext = context;
    for (const KvGsViewPtr& view : std::as_const(m_views)) view->setUserGiContext(context);
  }
  // Stored as given, without ordering the corners: (0, 600, 800, 0) keeps 600 as min.y and 0 as
  // max.y.
  void onSize(const KvGsDCRectDouble& size) override { m_size = size; }
  void getSize(KvGsDCRectDouble& size) const override { size = m_size; }

  // --- views
  KvGsViewPtr createView(const KvGsClientViewInfo* info = nullptr, bool = false) override {
    const auto view = KvRxObjectImpl<KvGsViewWrapperMinimalImpl<>>::createObject();
    if (info) view->setClientViewInfo(*info);
    view->setUserGiContext(m_pContext);
    // The view knows its device from here on, but it enters m_views only through addView or
    // insertView.
    view->setDevice(this);
    return view;
  }
  // Inserting at the current count appends: with two views the index is 2, and the new view is
  // drawn over both.
  void addView(KvGsView* view) override { insertView(numViews(), view); }
  void insertView(int index, KvGsView* view) override {
    // A negative index needs no test of its own, as -1 becomes 4294967295, far beyond the end of
    // the list.
    m_views.insertAt(static_cast<KvUInt32>(index), view);
    view->setDevice(this);
  }
  bool eraseView(int index) override {
    // This reference keeps the view alive after removeAt has dropped the one in the list, so that
    // it can still be detached.
    const KvGsViewPtr view = m_views.getAt(static_cast<KvUInt32>(index));
    m_views.removeAt(static_cast<KvUInt32>(index));
    view->setDevice(nullptr);
    return true;
  }
  bool eraseView(KvGsView* view) override { // true even if the device does not have the view
    KvUInt32 index = 0;
    // If the view is not found, the result is true without using `index`. Otherwise the cast to
    // int selects the overload that takes a position.
    return !m_views.find(view, index) || eraseView(static_cast<int>(index));
  }
  void eraseAllViews() override {
    // Must come before clear(), after which the views can no longer be reached through the list.
    releaseViews();
    m_views.clear();
  }
  int numViews() const override { return static_cast<int>(m_views.size()); }
  KvGsView* viewAt(int index) const override { return m_views.getAt(static_cast<KvUInt32>(index)); }

  // --- colours
  bool setBackgroundColor(KvUInt32 color) override {
    m_background = color;
    return true;
  }
  KvUInt32 getBackgroundColor() const override { return m_background; }
  // Copies the colours, so the caller's array may go away afterwards. `count` must not be
  // negative.
  void setLogicalPalette(const KvUInt32* colors, int count) override { m_palette.assign(colors, colors + count); }
  const KvUInt32* logicalPalette(int& count) const override {
    count = static_cast<int>(m_palette.size());
    // Points into m_palette, so the next setLogicalPalette can make it invalid.
    return m_palette.data();
  }

private:
  // Leaves the list itself unchanged; the destructor and eraseAllViews then drop the references.
  void releaseViews() {
    for (const KvGsViewPtr& view : std::as_const(m_views)) view->setDevice(nullptr);
  }

  KvSmartPtr<KvGiContext> m_pContext;
  KvUInt32 m_background = 0;
  // In drawing order: the first view lies at the bottom.
  KvArray<KvGsViewPtr> m_views;
  KvGsDCRectDouble m_size;
  std::vector<KvUInt32> m_palette;
};
