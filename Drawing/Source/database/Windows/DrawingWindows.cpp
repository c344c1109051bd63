/*
 * Keeps a list of the open windows of a drawing and answers which view or layout they show. It
 * also owns the cache of shared graphics models, which exists only while it holds a model. The
 * methods that touch this state take the Lock first; linkedViewOf uses none of it and gives up in
 * multi-threaded mode instead.
 */
#include "DrawingWindows.h"

#include "DbAbstractViewportData.h"
#include "DbDatabase.h"
#include "GsLayoutHelperInt.h"
#include "GsLayoutHelperIntCache.h"
#include "KvFirstException.h"
#include <algorithm>

// Defined here, where KvGsLayoutHelperIntCache is a complete type, as the unique_ptr needs it for
// deletion.
KvDbDrawingWindows::KvDbDrawingWindows() = default;
KvDbDrawingWindows::~KvDbDrawingWindows() = default;

void KvDbDrawingWindows::add(KvGsLayoutHelperInt* window) {
  const Lock lock(drawing());
  m_windows.push_back(window);
}

void KvDbDrawingWindows::remove(KvGsLayoutHelperInt* window) {
  const Lock lock(drawing());
  // Has no effect if the window is not in the list.
  std::erase(m_windows, window);
}

KvGsView* KvDbDrawingWindows::viewOf(const KvDbObjectId& viewport) const {
  const Lock lock(drawing());
  for (const KvGsLayoutHelperInt* window : m_windows)
    if (KvGsView* view = window->viewOf(viewport)) return view;
  return nullptr;
}

KvDbObjectId KvDbDrawingWindows::layoutShownWith(const KvGiContext* context) const {
  const Lock lock(drawing());
  // Backwards, since add appends: the window opened last answers first.
  for (size_t i = m_windows.size(); i-- > 0;)
    if (const KvDbObjectId layout = m_windows[i]->layoutShownWith(context); !layout.isNull()) return layout;
  return KvDbObjectId();
}

KvGsView* KvDbDrawingWindows::linkedViewOf(const KvDbObject* viewport) {
  const KvDbDatabase* drawing = viewport->database();
  if (drawing && drawing->isMultiThreadedMode()) return nullptr;
  const KvDbAbstractViewportDataPtr access = KvDbAbstractViewportData::cast(viewport);
  return access.isNull() ? nullptr : access->gsView(viewport);
}

KvSmartPtr<KvGsModel> KvDbDrawingWindows::shareModel(KvGsDevice* device, KvGiContextForDbDatabase* context) {
  const Lock lock(drawing());
  if (!m_pModels) {
    if (drawing()->gsNode()) return nullptr;
    m_pModels = std::make_unique<KvGsLayoutHelperIntCache>(drawing());
  }
  KvSmartPtr<KvGsModel> model;
  KvFirstException thrown;
  // An error must not leave an empty cache behind, so it is held back until the cache has been
  // checked.
  thrown.attempt([&] { model = m_pModels->shareModel(device, context); });
  if (m_pModels->isEmpty()) m_pModels.reset();
  thrown.rethrow();
  return model;
}

void KvDbDrawingWindows::releaseModel(const KvGsModel* model) {
  const Lock lock(drawing());
  // Without a cache there is nothing to release, as after shareModel returned null.
  if (!m_pModels) return;
  m_pModels->releaseModel(model);
  if (m_pModels->isEmpty()) m_pModels.reset();
}
