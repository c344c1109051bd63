// KvGsPaperLayoutHelperImpl: a window on a layout with its paper.
#pragma once

#include "GsLayoutHelperImpl.h"
#include "ViewportFilter.h"
#include <set>

class KvDbLayout;

class KvGsPaperLayoutHelperImpl : public KvGsLayoutHelperImpl<KvGsPaperLayoutHelper> {
  using Base = KvGsLayoutHelperImpl<KvGsPaperLayoutHelper>;

public:
  using Base::Base;
  ~KvGsPaperLayoutHelperImpl() override;
  void update(const KvGsDCRect* part) override;
  using Base::onSize;
  void onSize(const KvGsDCRectDouble& size) override;
  using Base::eraseView;
  bool eraseView(KvGsView* view) override;
  void eraseAllViews() override;
  using Base::setActiveViewport;
  bool setActiveViewport(const KvGePoint2d& point) override;

  KvGsViewPtr overallView() const override { return m_pPaper; }
  void setOverallView(KvGsView* view) override;
  void syncViewportView(KvGsView* view, const KvDbViewport* viewport) override;
  void setViewportFilter(ViewportFilter filter, ViewportFilterBranch branch, ViewportFilterMode mode,
                         KvUInt32 value) override {
    m_filter.set(filter, branch, mode, value);
  }
  void setPlotScale(double scale) { m_plotScale = scale; }

private:
  // --- following the drawing
  void addViews() override;
  void addPaper(const KvDbLayout* layout);
  void followLayout() override;
  KvDbObjectIdArray viewportsToShow(const KvDbLayout* layout) const;
  void takeOutOrBringBack(const std::set<KvDbObjectId>& viewports);
  void addMissingViews(const KvDbObjectIdArray& viewports);
  int deviceIndexFor(size_t place) const;
  void copyCamera(KvGsView* view, const KvDbObject* viewport) const override;
  void letGoOfDevice() override;

  // --- drawing
  KvSmartPtr<KvDbLayout> openLayout() const; // null if there is nothing to draw
  void placeViews(const KvDbLayout* layout);
  void placeViewport(KvGsLinkedView& linked, const KvDbViewport* viewport, bool scalesLinetypes);
  void clip(KvGsLinkedView& linked, const KvDbViewport* viewport);
  void prepareOverlay(const KvDbLayout* layout);
  void removeOverlay();
  void draw(const KvDbLayout* layout, const KvGsDCRect* part);
  bool showsModelSpace(const KvGsView* view) const override {
    return view != m_pPaper.get() && view != m_pOverlay.get();
  }

  KvLayoutHelperState state() const override;
  void takeState(const KvLayoutHelperState& state) override;

  KvGsViewPtr m_pPaper;           // the overall view
  KvDbObjectId m_paperViewport;   // the overall viewport, which it shows
  KvGsViewPtr m_pOverlay;         // draws the entities of the paper over the viewports; null if it is not needed
  std::set<KvDbObjectId> m_known; // viewports that have had a view. The application may have removed it.
  KvViewportFilter m_filter;
  double m_plotScale = 0; // paper units per drawing unit; 0: as in the page setup
};
