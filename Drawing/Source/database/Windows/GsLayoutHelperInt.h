// KvGsLayoutHelperInt: connects a window with its drawing. It knows what each view shows, copies changed cameras to the
// views, invalidates the device, and links the viewports with their views (see KvDbViewport::gsView).
//
// Nothing that the device throws during a notification prevents a change of the drawing. The next update repeats what
// has failed.
#pragma once

#include "DbDatabaseReactor.h"
#include "GeoDisplay.h"
#include "GiContextForDbDatabase.h"
#include "Gs/KvGsDevice.h"

struct KvGsLinkedView {
  KvGsViewPtr view;
  KvDbObjectId viewport;      // a model-space viewport, or a viewport of the layout
  bool isInDevice = true;     // false while the viewport is erased
  bool hasOldCamera = false;  // the camera could not be copied yet
  bool isChanging = false;    // the viewport is being changed, and objectChanged has not been called yet
  bool wasAddedLater = false; // after the first update; see ViewportFilter
  bool isShown = true;        // as the window last showed or hid it
  bool isClipped = false;     // by the window
  struct LinetypeScale {
    double own = 1; // as the application has set it
    double correction = 1, corrected = 1;
  } linetypeScale; // of a view of model space
};

class KvGsLayoutHelperInt {
public:
  KvGsLayoutHelperInt(const KvGsLayoutHelperInt&) = delete;
  KvGsLayoutHelperInt& operator=(const KvGsLayoutHelperInt&) = delete;
  KvGsView* viewOf(const KvDbObjectId& viewport) const;           // null if the device has none
  KvDbObjectId layoutShownWith(const KvGiContext* context) const; // null if the device uses another context

protected:
  // Throws eNoDatabase if the context of the device has no drawing, and KvError_NotThatKindOfClass if it is of another
  // class.
  KvGsLayoutHelperInt(KvGsDevice* device, const KvDbObjectId& layout);
  virtual ~KvGsLayoutHelperInt() { disconnect(); }

  // --- what the two kinds of windows do in their own way
  virtual void addViews() = 0; // when the window is opened, before the first followLayout()
  virtual void copyCamera(KvGsView* view, const KvDbObject* viewport) const = 0;
  virtual void followLayout() = 0;  // adapts the views and the active view to the layout
  virtual void letGoOfDevice() = 0; // the drawing is being destroyed
  virtual bool showsModelSpace(const KvGsView*) const { return true; } // false for the views of the paper

  // --- access. The device and the drawing are null when the drawing has been destroyed.
  KvGsDevice* device() const { return m_pDevice; }
  KvDbDatabase* drawing() const { return m_pDrawing; }
  KvGiContextForDbDatabasePtr context() const; // throws eNoDatabase if the device has no context
  bool isFollowing() const { return !context()->isLayoutHelperLinkReactorsDisabled(); }
  int indexOf(const KvGsView* view) const; // in the device; throws eInvalidInput if it does not have the view

  void followActiveViewport(const KvDbObjectId& viewport); // has an effect only if it has changed
  void follow();                                           // brings the views up to date if the drawing has changed
  void link(const KvGsViewPtr& view, size_t place);        // in m_views; no effect if the view shows no object
  void unlink(const KvGsView* view);
  void unlinkAll();
  void relink();
  void prepareUpdate(); // settings that apply to all views
  // Linetypes have the size for the current tab. Returns the factor that gives them their size in this window.
  double linetypeCorrection(bool isModel) const;

  KvDbObjectId m_layoutId;
  std::vector<KvGsLinkedView> m_views; // in the order of the device
  KvGsViewPtr m_pActiveView;           // null: the first one
  KvDbObjectId m_activeViewport;       // of the layout, as last seen
  KvSmartPtr<KvGsModel> m_pModel;      // null if the device caches nothing

private:
  class Reactor : public KvStaticRxObject<KvDbDatabaseReactor> {
  public:
    explicit Reactor(KvGsLayoutHelperInt& window) : m_window(window) {}
    void objectAppended(const KvDbDatabase*, const KvDbObject* object) override { m_window.objectChanged(object); }
    void objectOpenedForModify(const KvDbDatabase*, const KvDbObject* object) override {
      m_window.objectChanging(object);
    }
    void objectModified(const KvDbDatabase*, const KvDbObject* object) override { m_window.objectChanged(object); }
    void objectErased(const KvDbDatabase*, const KvDbObject* object, bool) override { m_window.objectChanged(object); }
    void headerSysVarChanged(const KvDbDatabase*, const KvString&) override { m_window.invalidate(); }
    void goodbye(const KvDbDatabase*) override { m_window.drawingGone(); }

  private:
    KvGsLayoutHelperInt& m_window;
  };
  void objectChanging(const KvDbObject* object);
  void objectChanged(const KvDbObject* object);
  void invalidate() const;
  void drawingGone();
  void disconnect();
  void linkObject(const KvGsLinkedView& linked) const;
  void unlinkObject(const KvGsLinkedView& linked) const;

  KvGsDevicePtr m_pDevice;
  KvGeoDisplay m_geoDisplay;
  KvDbDatabase* m_pDrawing = nullptr;
  Reactor m_reactor{*this};
  bool m_hasChanged = true, m_wasUpdated = false;
};
