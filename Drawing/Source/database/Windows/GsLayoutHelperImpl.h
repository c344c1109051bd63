// KvGsLayoutHelperImpl: what both kinds of windows have in common. As a device, a window passes on all calls that it
// does not handle itself.
#pragma once

#include "GsLayoutHelper.h"
#include "GsLayoutHelperInt.h"
#include "Gs/KvGsDeviceWrapper.h"
#include "LayoutHelperState.h"

// Joins the two halves of a window: Wrapper forwards to the device, and KvGsLayoutHelperInt keeps
// the links to the drawing. Public queries go through upToDate() first, so that callers see the
// views as the drawing now wants them. Code that is itself changing the views calls Wrapper::
// directly, which does not start following the drawing in the middle of the change.
template<class TBase>
class KvGsLayoutHelperImpl : public KvGsDeviceWrapper<KvGsDevice, KvGsDefaultRedirectionBase<KvGsDevice, TBase>>,
                             public KvGsLayoutHelperInt {
  using Wrapper = KvGsDeviceWrapper<KvGsDevice, KvGsDefaultRedirectionBase<KvGsDevice, TBase>>;

public:
  KvGsLayoutHelperImpl(KvGsDevice* device, const KvDbObjectId& layout)
      : Wrapper(device), KvGsLayoutHelperInt(device, layout) {}

  // Not part of the constructor, because both calls are virtual and would not reach the derived
  // class from there.
  void open() { // to be called once
    addViews();
    followLayout();
  }

  KvDbObjectId layoutId() const override { return m_layoutId; }
  KvGsDevicePtr underlyingDevice() const override { return device(); }
  KvGsModel* gsModel() const override { return m_pModel; }

  // --- views
  int numViews() const override { return upToDate().Wrapper::numViews(); }
  KvGsView* viewAt(int index) const override { return upToDate().Wrapper::viewAt(index); }
  void addView(KvGsView* view) override { insertView(Wrapper::numViews(), view); }
  void insertView(int index, KvGsView* view) override {
    if (!device()) return;
    Wrapper::insertView(index, view);
    // The new view now has this index, so the search starts after it. If the device held P, A, B
    // with only A and B linked, inserting N at 1 gives P, N, A, B. The search from 2 finds A, and
    // N is linked at place 0, before it.
    link(view, placeBefore(index + 1));
  }
  bool eraseView(int index) override { return device() && eraseView(Wrapper::viewAt(index)); }
  bool eraseView(KvGsView* view) override {
    // The device may have held the last other reference, and the view is still needed for the
    // comparison and for unlink().
    const KvGsViewPtr kept(view);
    if (!Wrapper::eraseView(view)) return false;
    if (m_pActiveView == kept) m_pActiveView.release();
    unlink(view);
    return true;
  }
  void eraseAllViews() override {
    Wrapper::eraseAllViews();
    m_pActiveView.release();
    unlinkAll();
  }

  // --- the active view
  KvGsViewPtr activeView() const override {
    const KvGsLayoutHelperImpl& self = upToDate();
    if (!m_pActiveView.isNull() || self.Wrapper::numViews() == 0) return m_pActiveView;
    return self.Wrapper::viewAt(0);
  }
  void makeViewActive(KvGsView* view) override {
    // Runs before the assignment, so a view of another device leaves the active view as it was.
    indexOf(view); // throws
    m_pActiveView = view;
  }
  bool setActiveViewport(const KvDbObjectId& viewport) override {
    KvGsView* const view = upToDate().viewOf(viewport);
    if (view) m_pActiveView = view;
    return view != nullptr;
  }
  bool setActiveViewport(const KvGePoint2d& point) override {
    // Goes from the last view to the first: where viewports overlap, the one later in the device
    // is chosen. numViews() brings the views up to date once, before the loop.
    for (int i = numViews(); i-- > 0;) {
      KvGsView* const view = Wrapper::viewAt(i);
      if (!showsModelSpace(view) || !view->isVisible() || !view->pointInView(point)) continue;
      m_pActiveView = view;
      return true;
    }
    return false;
  }
  void relinkViewsToDatabase() override { relink(); }

  // --- saved states
  bool isDeviceStateSavable() const override { return Wrapper::saveDeviceState(nullptr); }
  bool saveDeviceStateToStream(KvStreamBuf* stream, KvUInt32) override {
    const KvGsFilerGSSPtr filer = kvdbCreateStateFiler(stream, true, drawing());
    return !filer.isNull() && saveDeviceState(filer);
  }
  bool loadDeviceStateFromStream(KvStreamBuf* stream, KvUInt32) override {
    KvDbObjectId layout; // the window keeps its own
    const KvGsFilerGSSPtr filer = kvdbOpenState(stream, drawing(), layout);
    return !filer.isNull() && loadDeviceState(filer);
  }
  bool saveDeviceState(KvGsFilerGSS* filer) const override {
    if (filer && drawing() && filer->isSectionToWrite(KvLayoutHelperState::kSection)) state().write(*filer, drawing());
    return Wrapper::saveDeviceState(filer);
  }
  bool loadDeviceState(KvGsFilerGSS* filer) override {
    if (!filer || !drawing()) return false;
    // Reading goes into a copy. If the section or the device state cannot be read, the members of
    // the window keep their values.
    KvLayoutHelperState loaded = state();
    if (!loaded.read(*filer, drawing()) || !Wrapper::loadDeviceState(filer)) return false;
    unlinkAll(); // the device may have created its views anew
    for (int i = 0; i < Wrapper::numViews(); ++i) link(Wrapper::viewAt(i), m_views.size());
    m_layoutId = loaded.layout;
    // The saved index is valid only for the views that the device has now, hence after its state
    // is loaded. An index out of range gives null, which means the first view.
    m_pActiveView = viewAtOrNull(loaded.activeView);
    // Taken over together with the active view. As long as the layout still has this active
    // viewport, followActiveViewport() sees no change and leaves the restored view active.
    m_activeViewport = loaded.activeViewport;
    takeState(loaded);
    return true;
  }

protected:
  virtual KvLayoutHelperState state() const {
    KvLayoutHelperState state;
    state.layout = m_layoutId;
    state.activeView = m_pActiveView.isNull() ? 0 : indexOf(m_pActiveView);
    state.activeViewport = m_activeViewport;
    return state;
  }
  virtual void takeState(const KvLayoutHelperState& state) = 0;
  void letGoOfDevice() override { this->setRedirection(nullptr); }
  KvGsViewPtr viewAtOrNull(int index) const {
    return index >= 0 && index < Wrapper::numViews() ? KvGsViewPtr(Wrapper::viewAt(index)) : KvGsViewPtr();
  }

private:
  // Following is put off until somebody asks, so even const queries may have to change the views,
  // hence the cast.
  const KvGsLayoutHelperImpl& upToDate() const {
    const_cast<KvGsLayoutHelperImpl*>(this)->follow();
    return *this;
  }
  // The place in m_views of the first view that the device has at this index or later.
  size_t placeBefore(int index) const {
    // Views that are not linked, such as those that show no object, are skipped until a linked one
    // is found. If none follows, the place is the end of m_views.
    for (; index < Wrapper::numViews(); ++index)
      for (size_t i = 0; i < m_views.size(); ++i)
        if (m_views[i].view == KvGsViewPtr(Wrapper::viewAt(index))) return i;
    return m_views.size();
  }
};
