/*
 * Keeps the views of a window in step with the viewports of its drawing. Notifications from the
 * reactor mark what has changed and try to copy the camera at once; what fails or is not allowed
 * then stays marked until follow() repeats it. m_views holds these marks together with the links,
 * which the viewports hold in the other direction. Everything ends in disconnect(), called either
 * by the destructor or when the drawing goes first.
 */
#include "GsLayoutHelperInt.h"

#include "DbAbstractViewportData.h"
#include "DbDatabase.h"
#include "DrawingWindows.h"
#include "Gs/KvGsClientViewInfo.h"
#include "KvFirstException.h"
#include "Styles/DbLinetypeTableRecordImpl.h"
#include <algorithm>

KvGsLayoutHelperInt::KvGsLayoutHelperInt(KvGsDevice* device, const KvDbObjectId& layout)
    : m_layoutId(layout), m_pDevice(device) {
  const KvGiContextForDbDatabasePtr used = context();
  if (!used->getDatabase()) throw KvError(eNoDatabase);
  KvDbDatabase* const drawing = used->getDatabase();
  if (used->useGsModel()) m_pModel = KvDbDrawingWindows::of(drawing).shareModel(device, used);
  // Set only after the calls above, which may throw. The destructor does not run for an object
  // whose constructor has thrown, so the window is registered with the drawing as late as
  // possible.
  m_pDrawing = drawing;
  KvDbDrawingWindows::of(drawing).add(this);
  drawing->addReactor(&m_reactor);
}

KvGiContextForDbDatabasePtr KvGsLayoutHelperInt::context() const {
  if (!m_pDevice->userGiContext()) throw KvError(eNoDatabase);
  return KvRxObjectPtr(m_pDevice->userGiContext());
}

// --- the end of the window or of its drawing

void KvGsLayoutHelperInt::disconnect() {
  // Clearing the member first makes a second call return at once, as when the destructor runs
  // after drawingGone().
  const KvDbDatabasePtr drawing(std::exchange(m_pDrawing, nullptr));
  if (drawing.isNull()) return;
  m_geoDisplay.clear();
  drawing->removeReactor(&m_reactor);
  KvFirstException ignored;
  for (size_t i = m_views.size(); i-- > 0;) // the last one first, which is fast in long lists
    if (m_views[i].isInDevice) ignored.attempt([&] { m_pDevice->eraseView(indexOf(m_views[i].view)); });
  const KvDbDrawingWindows::Lock lock(drawing);
  KvDbDrawingWindows& windows = KvDbDrawingWindows::of(drawing);
  // The window leaves the list before its views are unlinked, so that unlinkObject() looks for a
  // replacement in the other windows only.
  windows.remove(this);
  for (const KvGsLinkedView& linked : m_views) ignored.attempt([&] { unlinkObject(linked); });
  m_views.clear();
  if (!m_pModel.isNull()) ignored.attempt([&] { windows.releaseModel(m_pModel); });
  m_pModel.release();
}

// What refers to objects of the drawing is removed from the views, also from those that the application keeps.
void KvGsLayoutHelperInt::drawingGone() {
  KvFirstException ignored;
  // Has to come before disconnect(), which empties m_views.
  for (const KvGsLinkedView& linked : m_views)
    ignored.attempt([&] {
      linked.view->eraseAll();
      linked.view->setFrozenLayers({});
      linked.view->setVisualStyle(nullptr);
      linked.view->setBackground(nullptr);
    });
  // Still needs m_pDevice to erase the views, so the device is given up only afterwards.
  disconnect();
  m_layoutId.setNull();
  m_pActiveView.release();
  letGoOfDevice();
  // From here on device() returns null, and the last two calls work on the local reference.
  const KvGsDevicePtr device = std::move(m_pDevice);
  ignored.attempt([&] { device->eraseAllViews(); });
  ignored.attempt([&] { device->invalidate(); });
}

// --- changes of the drawing

void KvGsLayoutHelperInt::objectChanging(const KvDbObject* object) {
  if (object->database()->isDatabaseConverting()) return;
  const KvDbObjectId id = object->objectId();
  // Uses |= so that opening another object, or the same one again, does not clear a mark that
  // objectChanged() has yet to consume.
  for (KvGsLinkedView& linked : m_views) linked.isChanging |= linked.viewport == id;
}

void KvGsLayoutHelperInt::objectChanged(const KvDbObject* object) {
  // Set for every object, not only for viewports, since followLayout() may depend on others.
  m_hasChanged = true;
  const KvDbObjectId id = object->objectId();
  for (KvGsLinkedView& linked : m_views) {
    if (linked.viewport != id) continue;
    const bool wasChanging = std::exchange(linked.isChanging, false);
    // A save converts the viewports and takes that back, which must not replace what the user sees. But for a viewport
    // that the application has open and has changed before, this is the only notification.
    if (object->database()->isDatabaseConverting()) {
      // If the application had opened the viewport before the save, wasChanging is true and the
      // camera is copied by the next follow(). If only the save touched it, wasChanging is false
      // and the view keeps its camera.
      linked.hasOldCamera |= wasChanging;
      continue;
    }
    // Set before the attempt and cleared only after copyCamera() has succeeded. If that throws, or
    // following is switched off, the mark remains for follow().
    linked.hasOldCamera = true;
    linked.isShown = linked.view->isVisible(); // whatever the application did, the next update decides anew
    if (object->isErased()) continue;
    KvFirstException repeatedLater;
    repeatedLater.attempt([&] {
      if (!isFollowing()) return;
      copyCamera(linked.view, object);
      linked.hasOldCamera = false;
    });
  }
  // With a model, the change reaches the device through the shared model, which is notified
  // separately. Without one, nothing else would tell the device to redraw.
  if (m_pModel.isNull()) invalidate();
}

void KvGsLayoutHelperInt::invalidate() const {
  KvFirstException ignored;
  ignored.attempt([&] { m_pDevice->invalidate(); });
}

void KvGsLayoutHelperInt::follow() {
  // While following is switched off, m_hasChanged stays set, so the changes are caught up with as
  // soon as it is on again.
  if (!m_pDrawing || !m_hasChanged || !isFollowing()) return;
  followLayout();
  for (KvGsLinkedView& linked : m_views) {
    if (!linked.hasOldCamera) continue;
    if (const KvDbObjectPtr viewport = linked.viewport.openObject(); !viewport.isNull()) {
      copyCamera(linked.view, viewport);
      linked.hasOldCamera = false;
    }
  }
  // Comes last: if followLayout() or copyCamera() throws, the next call starts over. Cameras
  // already copied have lost their mark and are not copied twice.
  m_hasChanged = false;
}

void KvGsLayoutHelperInt::followActiveViewport(const KvDbObjectId& viewport) {
  if (viewport == m_activeViewport) return; // the application may have made another view active
  // Suppose the layout has A active and the application activates the view of B. Further calls
  // with A return above and B stays; a call with C makes the view of C active. If C has no view
  // here, the active view stays, but C is remembered.
  if (KvGsView* view = viewOf(viewport)) m_pActiveView = view;
  m_activeViewport = viewport;
}

void KvGsLayoutHelperInt::prepareUpdate() {
  // Views linked from now on get wasAddedLater.
  m_wasUpdated = true;
  const KvGiContextForDbDatabasePtr used = context();
  if (used->isContextualColorsManagementEnabled())
    for (int i = 0; i < m_pDevice->numViews(); ++i) used->updateContextualColors(m_pDevice->viewAt(i));
  if (!m_pModel.isNull()) m_pModel->enableLightsInBlocks(m_pDrawing->getLIGHTSINBLOCKS() != 0);
  KvGsViewPtr active = m_pActiveView;
  // A null active view stands for the first one. If that shows the paper, it is released below,
  // and the geographic display gets no active view and thus no view for its marker.
  if (active.isNull() && m_pDevice->numViews() > 0) active = m_pDevice->viewAt(0);
  std::vector<KvGsViewPtr> views;
  for (int i = 0; i < m_pDevice->numViews(); ++i)
    if (showsModelSpace(m_pDevice->viewAt(i))) views.push_back(m_pDevice->viewAt(i));
  if (!active.isNull() && !showsModelSpace(active)) active.release();
  m_geoDisplay.update(*m_pDevice, *m_pDrawing, views, active, m_pModel, used->isPlotGeneration());
}

double KvGsLayoutHelperInt::linetypeCorrection(bool isModel) const {
  using Linetype = KvDbLinetypeTableRecordImpl;
  // With a model factor of 2 and a current factor of 4, a view of model space gets 2 / 4 = 0.5 and
  // any other 1 / 4 = 0.25. If both factors are equal, model space needs no correction and gets 1.
  return (isModel ? Linetype::modelFactor(m_pDrawing) : 1) / Linetype::currentFactor(m_pDrawing);
}

// --- views and their viewports

int KvGsLayoutHelperInt::indexOf(const KvGsView* view) const {
  // Without a device the count is 0, so every view is then rejected with eInvalidInput.
  for (int i = m_pDevice ? m_pDevice->numViews() : 0; i-- > 0;) // new views are mostly the last ones
    if (m_pDevice->viewAt(i) == view) return i;
  throw KvError(eInvalidInput);
}

KvGsView* KvGsLayoutHelperInt::viewOf(const KvDbObjectId& viewport) const {
  for (const KvGsLinkedView& linked : m_views)
    if (linked.viewport == viewport && linked.isInDevice) return linked.view;
  return nullptr;
}

KvDbObjectId KvGsLayoutHelperInt::layoutShownWith(const KvGiContext* context) const {
  return m_pDevice->userGiContext() == context ? m_layoutId : KvDbObjectId();
}

void KvGsLayoutHelperInt::link(const KvGsViewPtr& view, size_t place) {
  KvGsClientViewInfo info;
  view->clientViewInfo(info);
  // Views without a viewport object are not tracked at all. They stay in the device, but indexes
  // in m_views and in the device may therefore differ.
  if (!info.viewportObjectId || !m_pDrawing) return;
  KvGsLinkedView linked;
  linked.view = view;
  linked.viewport = info.viewportObjectId;
  linked.wasAddedLater = m_wasUpdated;
  linked.isShown = view->isVisible();
  const KvDbDrawingWindows::Lock lock(m_pDrawing);
  linkObject(linked);
  // The place is limited to the size of the list: place 5 in a list of 3 appends.
  m_views.insert(m_views.begin() + static_cast<std::ptrdiff_t>(std::min(place, m_views.size())), linked);
}

void KvGsLayoutHelperInt::unlink(const KvGsView* view) {
  if (!m_pDrawing) return;
  const KvDbDrawingWindows::Lock lock(m_pDrawing);
  const auto found = std::ranges::find(m_views, view, [](const KvGsLinkedView& it) { return it.view.get(); });
  if (found == m_views.end()) return;
  // A copy, because erase() invalidates the iterator. The entry goes first, so that the search for
  // another view of the viewport in unlinkObject() cannot come back to this one.
  const KvGsLinkedView linked = *found;
  m_views.erase(found);
  unlinkObject(linked);
}

void KvGsLayoutHelperInt::unlinkAll() {
  if (!m_pDrawing) return;
  const KvDbDrawingWindows::Lock lock(m_pDrawing);
  // m_views is emptied before the first unlinkObject(), for the same reason as in unlink().
  for (const KvGsLinkedView& linked : std::exchange(m_views, {})) unlinkObject(linked);
}

void KvGsLayoutHelperInt::relink() {
  if (!m_pDrawing) return;
  const KvDbDrawingWindows::Lock lock(m_pDrawing);
  for (const KvGsLinkedView& linked : m_views) linkObject(linked);
}

void KvGsLayoutHelperInt::linkObject(const KvGsLinkedView& linked) const {
  if (!isFollowing()) return;
  if (const KvDbObjectPtr viewport = linked.viewport.openObject(); !viewport.isNull())
    KvDbAbstractViewportDataPtr(viewport)->setGsView(viewport, linked.view);
}

// If another window shows the viewport, it is linked with the view of that window.
void KvGsLayoutHelperInt::unlinkObject(const KvGsLinkedView& linked) const {
  const KvDbObjectPtr viewport = linked.viewport.openObject(KvDb::kForRead, true);
  const KvDbAbstractViewportDataPtr data = KvDbAbstractViewportData::cast(viewport);
  // The viewport may meanwhile be linked with the view of another window, and that link must stay.
  // Only a link to this view is replaced, with null if no window has a view of the viewport.
  if (!data.isNull() && data->gsView(viewport) == linked.view)
    data->setGsView(viewport, KvDbDrawingWindows::of(linked.viewport.database()).viewOf(linked.viewport));
}
