// SvgDevice: a graphics device that writes SVG pictures, which every web browser displays. A device for a window or a
// printer is written in the same way.
//
//   const auto device = SvgDevice::createObject(KvGsDCRect(0, 600, 800, 0));
//   device->setUserGiContext(&context);
//   const KvGsViewPtr view = device->createView();
//   device->addView(view);
//   view->add(modelSpace, nullptr);
//   KvAbstractViewPEPtr(view)->zoomExtents(view);
//   device->update();
//   std::ofstream("plan.svg") << device->picture();
#pragma once

#include "Gs/KvGsDeviceWrapper.h"
#include <string>

class SvgDevice : public KvGsDeviceWrapperMinimalImpl<> {
public:
  // The paper in pixels. It is also the size of the device until onSize() is called. In a window, y points down, and
  // the paper extends from (0, height) to (width, 0); on a plotter, it extends from (0, 0) to (width, height).
  explicit SvgDevice(const KvGsDCRect& paper) : m_paper(paper) { onSize(paper); }
  static KvSmartPtr<SvgDevice> createObject(const KvGsDCRect& paper) {
    return KvSmartPtr<SvgDevice>(KvRxObjectImpl<SvgDevice>::createObject(paper));
  }
  const std::string& picture() const { return m_picture; } // as of the last update()
  bool needsUpdate() const { return m_needsUpdate; }

  KvGsViewPtr createView(const KvGsClientViewInfo* info = nullptr, bool isDynamic = false) override;
  void invalidate() override { m_needsUpdate = true; }
  void update(const KvGsDCRect* = nullptr) override; // always draws the whole picture

private:
  const KvGsDCRect m_paper;
  std::string m_picture;
  bool m_needsUpdate = true;
};
