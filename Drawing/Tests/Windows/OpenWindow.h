// OpenWindow: a window or a plot of a layout on an SVG device, and what each of its views shows.
#pragma once

#include "DbDatabase.h"
#include "DbGsManager.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "Gs/KvGsClientViewInfo.h"
#include "SvgDevice.h"
#include <map>

// Has no base class, so a handler for std::exception does not catch it.
struct DeviceFailed {};

class FragileDevice : public SvgDevice {
public:
  using SvgDevice::SvgDevice;
  // With 3, two calls succeed and the third throws. The counter is then at 0, so later calls
  // succeed again.
  int failsIn = 0; // at which of the following calls; 0: never

  KvGsViewPtr createView(const KvGsClientViewInfo* info, bool isDynamic) override {
    mayFail();
    return SvgDevice::createView(info, isDynamic);
  }
  void insertView(int index, KvGsView* view) override {
    mayFail();
    SvgDevice::insertView(index, view);
  }
  using SvgDevice::eraseView;
  bool eraseView(int index) override {
    mayFail();
    return SvgDevice::eraseView(index);
  }
  // Fails only after the work is done, while the other calls fail before they change anything.
  void invalidate() override {
    SvgDevice::invalidate();
    mayFail();
  }
  void update(const KvGsDCRect* part) override {
    mayFail();
    SvgDevice::update(part);
  }

private:
  void mayFail() {
    if (failsIn > 0 && --failsIn == 0) throw DeviceFailed();
  }
};

class OpenWindow {
public:
  enum Kind { kScreen, kPlot };
  explicit OpenWindow(const KvDbObjectId& layout, Kind kind = kScreen)
      : device(KvRxObjectImpl<FragileDevice>::createObject(kind == kPlot ? KvGsDCRect(0, 0, 2970, 2100)
                                                                         : KvGsDCRect(0, 600, 840, 0))),
        context(KvGiContextForDbDatabase::createObject()), m_kind(kind) {
    // The context is completed before the palette and the views are set up with it.
    context->setDatabase(layout.database());
    context->setPlotGeneration(kind == kPlot);
    KvDbGsManager::setupPalette(device, context, layout);
    window = KvDbGsManager::setupLayoutViews(layout, device, context);
  }

  void update() {
    // A plot applies the page setup again before each update, so changes to the layout since the
    // last one count. Once the context has no database, only the window is updated.
    if (m_kind == kPlot && context->getDatabase()) {
      KvGsDCRect printable;
      const KvSmartPtr<KvDbBaseDatabasePE> access = KvDbBaseDatabasePE::cast(context->getDatabase());
      // 254 dots per inch are 10 per mm, so the 2970 x 2100 dots of the device are a sheet of 297
      // x 210 mm.
      access->applyLayoutSettings(printable, window, context->getDatabase(), 0, 254);
    }
    window->update();
  }

  // By the viewport and the flags of each visible view. What a view draws does not depend on its place in the device.
  std::map<std::pair<KvDbStub*, KvUInt32>, std::string> views() const {
    std::map<std::pair<KvDbStub*, KvUInt32>, std::string> views;
    for (int i = 0; i < device->numViews(); ++i) {
      const std::string name = "view" + std::to_string(i);
      // The closing quote keeps view1 from matching view10.
      const size_t start = device->picture().find("<clipPath id=\"" + name + "\"");
      if (start == std::string::npos) continue; // hidden
      std::string drawn = device->picture().substr(start, device->picture().find("</g>", start) - start);
      // The name holds the index of the view, so it is removed to make the text comparable between
      // devices with another order of views.
      for (size_t at; (at = drawn.find(name)) != std::string::npos;) drawn.erase(at, name.size());
      KvGsClientViewInfo info;
      device->viewAt(i)->clientViewInfo(info);
      views[{info.viewportObjectId, info.viewFlags}] = drawn;
    }
    return views;
  }

  const KvSmartPtr<FragileDevice> device;
  const KvGiContextForDbDatabasePtr context;
  // Declared after the device and the context, so it is destroyed before them. A test may also
  // release it earlier.
  KvGsLayoutHelperPtr window;

private:
  const Kind m_kind;
};
