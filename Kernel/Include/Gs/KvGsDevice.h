// KvGsDevice: a surface on which views are drawn: a window, a printer or a picture. The application implements it, most
// simply by deriving from KvGsDeviceWrapperMinimalImpl (see Drawing/Examples/SvgDevice.h).
//
//   device->setUserGiContext(&context);
//   device->onSize(KvGsDCRect(0, 600, 800, 0));   // y points down in a window
//   const KvGsViewPtr view = device->createView();
//   device->addView(view);
//   view->add(modelSpace, nullptr);
//   device->update();
#pragma once

#include "Gi/KvGiRasterImage.h"
#include "KvGsCache.h"
#include "KvGsView.h"

class KvGsFilerGSS;
class KvRxDictionary;

class KvGsDevice : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGsDevice);

  virtual KvSmartPtr<KvRxDictionary> properties() = 0; // null if the device has none
  virtual KvGiContext* userGiContext() const = 0;
  virtual void setUserGiContext(KvGiContext* context) = 0; // also of all its views; the device keeps a reference

  // --- drawing
  virtual void invalidate() = 0;                             // everything must be drawn again
  virtual void update(const KvGsDCRect* part = nullptr) = 0; // null: everything
  virtual void onSize(const KvGsDCRectDouble& size) = 0;     // the application calls it when the size has changed
  virtual void getSize(KvGsDCRectDouble& size) const = 0;
  void onSize(const KvGsDCRect& size) { onSize(kvgsExact(size)); }
  void getSize(KvGsDCRect& size) const; // rounded

  // --- views. Later ones are drawn over earlier ones. An index that does not exist throws eInvalidIndex.
  // The new view belongs to the device, but is shown only after addView or insertView. Until then, it must not exist
  // longer than the device.
  virtual KvGsViewPtr createView(const KvGsClientViewInfo* info = nullptr, bool isDynamic = false) = 0;
  virtual void addView(KvGsView* view) = 0;
  virtual void insertView(int index, KvGsView* view) = 0;
  virtual bool eraseView(int index) = 0;
  virtual bool eraseView(KvGsView* view) = 0;
  virtual void eraseAllViews() = 0;
  virtual int numViews() const = 0;
  virtual KvGsView* viewAt(int index) const = 0;

  // --- cached graphics. Without a model, the application calls invalidate() after every change.
  virtual KvSmartPtr<KvGsModel> createModel() = 0; // null if the device caches nothing
  virtual bool isModelCompatible(KvGsModel* model) const = 0;
  // Both return false if the device cannot save its state. A null filer only asks whether it can.
  virtual bool saveDeviceState(KvGsFilerGSS* filer) const = 0;
  virtual bool loadDeviceState(KvGsFilerGSS* filer) = 0;
  // What the device offers to a KvGsFilerGSS that knows it; null if nothing.
  virtual KvRxObject* gsFilerDeviceInterface() const { return nullptr; }

  // An object by which an application and its device decide when views are drawn. The library does not use it.
  virtual KvRxObjectPtr getUpdateManager(bool /*createIfNone*/ = true) { return nullptr; }
  virtual void setUpdateManager(KvRxObject* /*manager*/) {}

  // --- colours, with red in the lowest byte
  virtual bool setBackgroundColor(KvUInt32 color) = 0; // false if the device has no background
  virtual KvUInt32 getBackgroundColor() const = 0;
  virtual void setLogicalPalette(const KvUInt32* colors, int count) = 0; // the colours of the colour indexes
  virtual const KvUInt32* logicalPalette(int& count) const = 0;

  virtual void getSnapShot(KvGiRasterImagePtr& image, const KvGsDCRect& part) = 0; // null if the device has no pixels
};

using KvGsDevicePtr = KvSmartPtr<KvGsDevice>;
