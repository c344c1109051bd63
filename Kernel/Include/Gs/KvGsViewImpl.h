// KvGsViewImpl: the graphics view of this library. It calculates everything without a device:
//
//   const KvSmartPtr<KvGsViewImpl> view = KvGsViewImpl::createObject();
//   view->setUserGiContext(&context);
//   view->init(nullptr, nullptr, false);
//   view->add(modelSpace, nullptr);
//   view->setViewport(KvGsDCRect(0, 0, 800, 600));
//   KvAbstractViewPEPtr(view)->zoomExtents(view);
//   view->drawTo(printer);   // a KvGiGeometrySimplifier
#pragma once

#include "Ge/KvGeBoundBlock3d.h"
#include "Gi/KvGiCommonDraw.h"
#include "KvGsViewValues.h"
#include <list>
#include <memory>
#include <unordered_map>
#include <vector>

class KvGiBaseVectorizer;
class KvGiGeometrySimplifier;

class KvGsViewImpl : public KvGsViewValues<KvGsView> {
public:
  KV_DECLARE_MEMBERS(KvGsViewImpl);
  KvGsViewImpl();
  ~KvGsViewImpl() override;

  // Every database calls this before it is destroyed. No view then shows its objects any more.
  static void forgetDrawing(const KvRxObject* database);

  // To be called before anything else is done with the view. Both pointers may be null. The device must exist as long
  // as the view belongs to it.
  virtual void init(KvGsDevice* device, const KvGsClientViewInfo* info, bool isDynamic);

  // --- the graphics of what the view shows
  // Draws it in device coordinates, and curves exactly to half a pixel. Only the clip boundaries of the drawables and
  // the clip planes of the view cut it, not the edge of the view. Meanwhile, the simplifier has the draw context and
  // the deviation of this view; its reach remains set.
  virtual void drawTo(KvGiGeometrySimplifier& out) const;
  // Returns the extents of all that can be visible in the view, wherever its camera is placed, in eye coordinates.
  // Returns false and changes nothing if there is nothing.
  virtual bool viewExtents(KvGeBoundBlock3d& extents) const;
  // Returns the length of half a pixel at a point, both in world coordinates.
  virtual double deviation(KvGiDeviationType type, const KvGePoint3d& at, bool = false) const;
  double lineWidth(int lineWeight) const; // in device units, for a lineweight in 1/100 mm; 0: as thin as possible

  // --- picking. More precise than KvGsView::select. Half a pixel counts for curves; gaps of linetypes count as lines,
  // and texts as their boxes. What lies outside the clip region of the view is not picked. Throws what the reactor
  // throws.
  virtual void select(const KvGePoint2d* points, int numPoints, KvGsSelectionReactor* reactor, SelectionMode mode);
  void select(const KvGsDCPoint* points, int numPoints, KvGsSelectionReactor* reactor, SelectionMode mode) override;

  // --- plots. This view only stores these settings, and has no plot modes of its own.
  enum PlotMode : int { kPlotWireframe, kPlotHidden };
  virtual void setPlotTransparency(bool on) { m_isPlotTransparent = on; }
  bool plotTransparency() const { return m_isPlotTransparent; }
  virtual bool hasNativePlotMode(PlotMode) const { return false; }
  virtual void setNativePlotMode(PlotMode) {}

  // --- KvGsView
  void add(const KvGiDrawable* drawable, KvGsModel* model) override;
  void erase(const KvGiDrawable* drawable) override;
  void eraseAll() override;
  void setExtraObjects(KvRxIterator*) override {}
  void invalidate() override;
  void update() override {}
  KvGeMatrix3d viewingMatrix() const override;
  KvGeMatrix3d worldToDeviceMatrix() const override;
  void viewParameters(KvGsView* copyTo) const override;
  using KvGsView::getViewport, KvGsView::setViewport;
  void setViewport(const KvGePoint2d& lowerLeft, const KvGePoint2d& upperRight) override;
  void getViewport(KvGePoint2d& lowerLeft, KvGePoint2d& upperRight) const override;
  void setViewport(const KvGsDCRectDouble& rectangle) override;
  void getViewport(KvGsDCRectDouble& rectangle) const override;
  bool pointInView(const KvGePoint2d& point) const override;
  void setViewport3dClipping(const KvGiClipBoundary* boundary) override;
  const KvGiClipBoundary* viewport3dClipping() const override { return m_pClipping.get(); }
  void setLineweightToDcScale(double scale) override;
  void setLineweightEnum(KvInt32 count, const KvUInt8* pixels, KvInt32 = 0) override;
  void setSheetView(bool) override {}
  void setVisualStyle(KvDbStub* style) override;
  void setBackground(KvDbStub* background) override;
  void setFrozenLayers(const KvArray<KvDbStub*>& layers) override;

private:
  class EyeDeviation;
  class Picker;
  class Port;
  class Vectorizer;
  struct Root { // a persistent drawable is kept by its id, and opened when it is needed
    KvDbStub* id;
    KvSmartPtr<KvGiDrawable> transient;
  };

  void followDrawingOf(const KvDbStub* id); // so that forgetDrawing reaches this view
  void forgetObjectsOf(const KvRxObject* database);
  KvGiContext& context() const;
  void drawInto(KvGiGeometrySimplifier& out, Vectorizer& vectorizer, const Port& port) const;
  void drawRoots(KvGiBaseVectorizer& vectorizer, const Port& port) const;
  void drawBetweenPlanes(KvGiBaseVectorizer& vectorizer, KvGiGeometrySimplifier& sink, const Port& port,
                         const KvGeMatrix3d& eyeToSink) const;
  KvGsDCRectDouble deviceArea() const; // of the whole device
  KvGsDCRectDouble rectangle() const;  // of this view
  double pixelsPerUnit() const;        // at the target
  double eyeDistance() const;
  bool isProjective() const;
  KvGeMatrix3d eyeToDevice() const;
  double deviationInEyeCoordinates(const KvGePoint3d& at) const;

  std::list<Root> m_roots; // in the order in which they are drawn
  // by the id of a persistent drawable, or by the address of a transient one
  std::unordered_map<const void*, std::list<Root>::iterator> m_places;
  bool m_isInFractions = true;
  KvGePoint2d m_lowerLeft{0, 0}, m_upperRight{1, 1}; // in fractions of deviceArea()
  KvGsDCRectDouble m_rectangle;                      // the last one that was set
  std::vector<KvUInt8> m_lineWidths;             // of the standard lineweights; empty: lineweightToDcScale() applies
  std::unique_ptr<KvGiClipBoundary> m_pClipping; // null: everything is shown
  bool m_isPlotTransparent = true;
};

using KvGsViewImplPtr = KvSmartPtr<KvGsViewImpl>;
