// KvGsLayoutHelper: a window on one layout of a drawing. It is a graphics device that wraps the device of the
// application, shows the layout on it, and follows every change of the drawing, including undo. KvDbGsManager opens it:
//
//   const KvGsLayoutHelperPtr window = KvDbGsManager::setupActiveLayoutViews(device, &context);
//   window->onSize(KvGsDCRect(0, 600, 800, 0));
//   window->update();                             // again whenever the device has been invalidated
//
// After each change, the window calls invalidate() of the device, or notifies its graphics model if it has one. Views
// are added and removed at the next update(), or when the window is asked for its views. A view that the application
// removes does not come back. A window does not change the drawing after it has been opened, but for one case: a
// layout gets a new paper size if undo has taken it away, or if its page setup was reset.
//
// A window is not notified of what an application changes in the drawing of a loaded xref. After that, call
// invalidate(), or gsModel()->invalidate(2) if there is a model, and then update().
//
// The application may release a window at any time, also after its drawing. This removes the views of the window from
// the device, which can then show another window. When the drawing is destroyed, the window removes its views and lets
// go of the device. From then on it does nothing, and has no views.
#pragma once

#include "DbObjectId.h"
#include "Ge/KvGePoint2d.h"
#include "Gs/KvGsDevice.h"

class KvDbDatabase;
class KvDbViewport;
class KvStreamBuf;

class KvGsLayoutHelper : public KvGsDevice {
public:
  KV_DECLARE_MEMBERS(KvGsLayoutHelper);

  virtual KvDbObjectId layoutId() const = 0;
  virtual KvGsDevicePtr underlyingDevice() const = 0; // the device of the application
  virtual KvGsModel* gsModel() const = 0;             // null if the device caches no graphics

  // --- the active view, in which the user works. It changes with the active viewport of the layout.
  virtual KvGsViewPtr activeView() const = 0;
  virtual void makeViewActive(KvGsView* view) = 0; // throws eInvalidInput if the device does not have it
  virtual bool setActiveViewport(const KvDbObjectId& viewport) = 0; // false if no view shows it
  // Makes the topmost visible view at a point of the device active. On a layout with paper, this is the paper if no
  // viewport is there.
  virtual bool setActiveViewport(const KvGePoint2d& point) = 0;
  // Links each viewport with the view of this window, if several windows show it. See KvDbViewport::gsView.
  virtual void relinkViewsToDatabase() = 0;

  // --- saving the state of the device. Loading changes nothing if it returns false, except that the device may have
  // read a part of its own state. The options are not used.
  virtual bool isDeviceStateSavable() const = 0;
  virtual bool saveDeviceStateToStream(KvStreamBuf* stream, KvUInt32 options = 0) = 0;
  virtual bool loadDeviceStateFromStream(KvStreamBuf* stream, KvUInt32 options = 0) = 0;
  // Reads for which layout of `database` a state was saved. The position in the stream does not change.
  static bool extractLayoutIdForGsState(KvStreamBuf* stream, KvDbDatabase* database, KvDbObjectId& layout,
                                        KvUInt32 options = 0);
};
using KvGsLayoutHelperPtr = KvSmartPtr<KvGsLayoutHelper>;

// A window on model space, with a view for each model-space viewport that there was when it was opened.
class KvGsModelLayoutHelper : public KvGsLayoutHelper {
public:
  KV_DECLARE_MEMBERS(KvGsModelLayoutHelper);
};

// A window on a layout with its paper: a view of the whole paper, and one for each viewport.
class KvGsPaperLayoutHelper : public KvGsLayoutHelper {
public:
  KV_DECLARE_MEMBERS(KvGsPaperLayoutHelper);

  virtual KvGsViewPtr overallView() const = 0;
  virtual void setOverallView(KvGsView* view) = 0; // throws eInvalidInput if the device does not have it
  // Copies the camera and the frozen layers of the viewport. Throws eInvalidInput if the device does not have the view.
  virtual void syncViewportView(KvGsView* view, const KvDbViewport* viewport) = 0;
  // Adds a view of the viewport and makes it active. The window does this itself for the viewports of its layout.
  KvGsViewPtr addViewport(const KvDbViewport* viewport) { return insertViewport(-1, viewport); }
  KvGsViewPtr insertViewport(int index, const KvDbViewport* viewport); // -1: as the last view

  // --- which viewports are drawn. At first, a screen shows those that are inside the device and at least 10 units wide
  // and high, but no more than MAXACTVP, counting the paper; a plot shows all that are large enough. The viewports that
  // were added last come first.
  enum ViewportFilter { kFilterOffScreen = 1, kFilterTooSmall = 2, kFilterMaxActive = 4 };
  enum ViewportFilterBranch { kBranchDisplay = 1, kBranchPlot = 2 }; // can be combined
  enum ViewportFilterMode {
    kFilterModeOff = 0,
    kFilterModeMark = 1, // the viewports concerned are shown, but come last when they are counted for MAXACTVP
    kFilterModeHide = 3
  };
  // `value` is the smallest width and height for kFilterTooSmall, in device units, and otherwise not used.
  virtual void setViewportFilter(ViewportFilter filter, ViewportFilterBranch branch, ViewportFilterMode mode,
                                 KvUInt32 value = 0);
};
