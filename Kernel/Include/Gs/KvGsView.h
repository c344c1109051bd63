// KvGsView: a view that the graphics system displays: what it shows, its camera, and its place on the device.
// KvGsViewImpl is the view of this library.
//
// Eye coordinates have their origin in target(); x points to the right, y up, and z to the viewer.
#pragma once

#include "Ge/KvGeMatrix3d.h"
#include "Ge/KvGePoint2d.h"
#include "Gi/KvGiViewportTraits.h"
#include "KvArray.h"
#include "KvGsDCRect.h"
#include "KvViewModes.h"

class KvGiContext;
class KvGiDrawable;
class KvGsDevice;
class KvGsModel;
class KvGsSelectionReactor;
class KvRxIterator;
struct KvGiClipBoundary;
struct KvGsClientViewInfo;

class KvGsView : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGsView);

  // --- what belongs to the view
  virtual KvGsDevice* device() const = 0;         // null for a view without a device
  virtual void setDevice(KvGsDevice* device) = 0; // called by a device that adds or erases the view; null for none
  virtual KvGiContext* userGiContext() const = 0;
  virtual void setUserGiContext(KvGiContext* context) = 0; // the view keeps a reference
  virtual void clientViewInfo(KvGsClientViewInfo& info) const = 0;

  // --- what it shows. The view does not keep database objects open. A drawable can be added only once.
  virtual void add(const KvGiDrawable* drawable, KvGsModel* model) = 0;
  virtual void erase(const KvGiDrawable* drawable) = 0; // does nothing if the view does not show it
  virtual void eraseAll() = 0;
  virtual void setExtraObjects(KvRxIterator* objects) = 0; // objects of an optional module
  virtual void invalidate() = 0;                           // everything must be drawn again
  virtual void update() = 0;
  virtual bool isVisible() const = 0;
  virtual void show() = 0;
  virtual void hide() = 0;

  // --- camera
  enum Projection : int { kParallel = 0, kPerspective = 1 };
  virtual void setView(const KvGePoint3d& position, const KvGePoint3d& target, const KvGeVector3d& upVector,
                       double fieldWidth, double fieldHeight, Projection projection) = 0;
  virtual KvGePoint3d position() const = 0;
  virtual KvGePoint3d target() const = 0;
  virtual KvGeVector3d upVector() const = 0;
  virtual double fieldWidth() const = 0; // at the target, in drawing units
  virtual double fieldHeight() const = 0;
  virtual bool isPerspective() const = 0;
  virtual double lensLength() const = 0; // mm
  virtual void setLensLength(double length) = 0;
  virtual KvGeMatrix3d viewingMatrix() const = 0;          // from world to eye coordinates
  virtual KvGeMatrix3d worldToDeviceMatrix() const = 0;    // projective if the view is
  virtual void viewParameters(KvGsView* copyTo) const = 0; // copies the camera with its clip planes

  // --- clip planes, as distances from the target towards the viewer
  virtual bool isFrontClipOn() const = 0;
  virtual void setFrontClipOn(bool on) = 0;
  virtual double frontClipDistance() const = 0;
  virtual void setFrontClipDistance(double distance) = 0;
  virtual bool isFrontClipAtEyeOn() const = 0; // the front plane is at position(), whatever its distance
  virtual void setFrontClipAtEyeOn(bool on) = 0;
  virtual bool isBackClipOn() const = 0;
  virtual void setBackClipOn(bool on) = 0;
  virtual double backClipDistance() const = 0;
  virtual void setBackClipDistance(double distance) = 0;

  // --- place on the device, either in fractions of its size or in device coordinates
  virtual void setViewport(const KvGePoint2d& lowerLeft, const KvGePoint2d& upperRight) = 0;
  virtual void getViewport(KvGePoint2d& lowerLeft, KvGePoint2d& upperRight) const = 0;
  virtual void setViewport(const KvGsDCRectDouble& rectangle) = 0;
  virtual void getViewport(KvGsDCRectDouble& rectangle) const = 0;
  void setViewport(const KvGsDCRect& rectangle);
  void getViewport(KvGsDCRect& rectangle) const; // rounded
  // Closed loops that replace the rectangle. A point is inside if it is inside an odd number of them. No loops restore
  // the rectangle. Throws eInvalidInput if a count is negative or their sum is too large.
  virtual void setViewportClipRegion(int numLoops, const int* counts, const KvGePoint2d* points) = 0;
  virtual void viewportClipRegion(KvArray<int>& counts, KvArray<KvGePoint2d>& points) const = 0;
  void setViewportClipRegion(int numLoops, const int* counts, const KvGsDCPoint* points);
  void viewportClipRegion(KvArray<int>& counts, KvArray<KvGsDCPoint>& points) const; // without fractions
  void removeViewportClipRegion() { setViewportClipRegion(0, nullptr, static_cast<const KvGePoint2d*>(nullptr)); }
  virtual bool pointInView(const KvGePoint2d& point) const = 0; // in the clip region, or in the rectangle
  // Only the part of the model within the boundary is shown. The view copies it; null shows everything again.
  virtual void setViewport3dClipping(const KvGiClipBoundary* boundary) = 0;
  virtual const KvGiClipBoundary* viewport3dClipping() const = 0; // null if there is none

  // --- picking. Reports to the reactor what the view shows at the points, which are in device coordinates.
  enum SelectionMode : int {
    kWindow = 0, // drawables that lie completely in a rectangle (two opposite corners) or in a polygon
    kCrossing,   // drawables of which a part lies in a rectangle or in a polygon
    kFence,      // drawables that cross an open line
    kWPoly,      // like kWindow
    kCPoly,      // like kCrossing
    kPoint = 16  // like kCrossing, but the topmost drawable comes first
  };
  virtual void select(const KvGsDCPoint* points, int numPoints, KvGsSelectionReactor* reactor, SelectionMode mode) = 0;

  // --- appearance
  using LightingType = KvGiViewportTraits::DefaultLightingType;
  virtual KvDb::RenderMode mode() const = 0;
  virtual void setMode(KvDb::RenderMode mode) = 0;
  virtual KvDbStub* visualStyle() const = 0;
  virtual void setVisualStyle(KvDbStub* style) = 0;
  virtual KvDbStub* background() const = 0;
  virtual void setBackground(KvDbStub* background) = 0;
  virtual bool isDefaultLightingOn() const = 0;
  virtual void setDefaultLightingOn(bool on) = 0;
  virtual LightingType defaultLightingType() const = 0;
  virtual void setDefaultLightingType(LightingType type) = 0;
  virtual void frozenLayers(KvArray<KvDbStub*>& layers) const = 0; // those frozen only in this view
  virtual void setFrozenLayers(const KvArray<KvDbStub*>& layers) = 0;
  virtual void setSheetView(bool on) = 0; // the view shows the whole paper of a layout; a renderer may ignore it

  // --- lines. The last of the two lineweight setters applies.
  // A line is this number of device units wide for each 1/100 mm of its lineweight. 0: all lines are as thin as
  // possible.
  virtual double lineweightToDcScale() const = 0;
  virtual void setLineweightToDcScale(double scale) = 0;
  // The widths in pixels of the standard lineweights, in ascending order. The last argument is not used.
  virtual void setLineweightEnum(KvInt32 count, const KvUInt8* pixels, KvInt32 = 0) = 0;
  virtual double linetypeScaleMultiplier() const = 0;
  virtual void setLinetypeScaleMultiplier(double factor) = 0;

protected:
  static KvInt32 numPoints(int numLoops, const int* counts); // throws eInvalidInput
};

using KvGsViewPtr = KvSmartPtr<KvGsView>;
