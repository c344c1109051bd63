/*
 * Shows the geographic location of a drawing in its views: a marker in the active view and maps in
 * the views whose viewport asks for them. Each update compares the wanted maps with those recorded
 * by the previous one, then removes, adds or refreshes only what differs. The drawables and their
 * models are created when the first view is to show maps, and are shared by the views.
 */
#include "GeoDisplay.h"

#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDictionaryVar.h"
#include "DbGeoData.h"
#include "Gs/KvGsClientViewInfo.h"
#include "Gs/KvGsView.h"
#include "KvFirstException.h"
#include <algorithm>
#include <cwchar>

namespace {

// The variable GEOMAPMODE of the viewport.
bool wantsMap(const KvGsView& view) {
  // The path leads from the viewport through its extension dictionary and the dictionary of
  // variables to the value. If a step is missing, there is no map. The same holds for "0" and for
  // text that is not a number.
  KvGsClientViewInfo info;
  view.clientViewInfo(info);
  const KvDbObjectPtr viewport = KvDbObjectId(info.viewportObjectId).openObject();
  const KvDbDictionaryPtr entries =
      viewport.isNull() ? KvDbDictionaryPtr() : KvDbDictionary::cast(viewport->extensionDictionary().openObject());
  const KvDbDictionaryPtr variables =
      entries.isNull() ? KvDbDictionaryPtr()
                       : KvDbDictionary::cast(entries->getAt(L"AcDbVariableDictionary", KvDb::kForRead));
  const KvDbDictionaryVarPtr mode = variables.isNull()
                                        ? KvDbDictionaryVarPtr()
                                        : KvDbDictionaryVar::cast(variables->getAt(L"GEOMAPMODE", KvDb::kForRead));
  return !mode.isNull() && std::wcstol(mode->value().c_str(), nullptr, 10) != 0;
}

bool isWireframe(const KvGsView& view) { return view.mode() == KvDb::k2DOptimized; }

void notifyChanged(const KvGiDrawable* drawable) {
  // Without a node or a model, no cached graphics have to be renewed. The cast selects the
  // overload for a drawable as the parent.
  if (KvGsCache* const node = drawable->gsNode())
    if (KvGsModel* const model = node->model()) model->onModified(drawable, static_cast<const KvGiDrawable*>(nullptr));
}

} // namespace

KvGeoDisplay::Camera KvGeoDisplay::cameraOf(const KvGsView& view) {
  return {view.position(), view.target(), view.upVector(), view.fieldWidth(), view.fieldHeight(), view.isPerspective()};
}

void KvGeoDisplay::update(KvGsDevice& device, const KvDbDatabase& drawing, const std::vector<KvGsViewPtr>& views,
                          KvGsView* activeView, KvGsModel* model, bool isPlot) {
  KvDbObjectId id;
  const bool isLocated = kvdbGetGeoDataObjId(&drawing, id) == eOk && !id.isErased();
  showMarker(drawing, isLocated, activeView, model);
  const KvRxObjectPtr maps = KvDbGeoData::desc()->getX(KvDbGeoDataChunksPE::desc());
  // An empty list makes showMaps remove the maps that are still shown, for instance when a plot
  // begins.
  showMaps(device, isLocated && !isPlot && !maps.isNull() ? views : std::vector<KvGsViewPtr>());
}

void KvGeoDisplay::clear() {
  // Each step is attempted separately, so that an error in one view does not keep the maps in the
  // others. Errors are not passed on.
  KvFirstException ignored;
  if (!m_pMarker.isNull()) ignored.attempt([this] { m_pMarker->clearView(); });
  for (const Map& map : std::exchange(m_maps, {})) ignored.attempt([&] { remove(map); });
}

void KvGeoDisplay::showMarker(const KvDbDatabase& drawing, bool isLocated, KvGsView* view, KvGsModel* model) {
  if (!isLocated || !view || drawing.getGEOMARKERVISIBILITY() == 0) {
    // The marker leaves the view, but the object is kept for the next time.
    if (!m_pMarker.isNull()) m_pMarker->clearView();
    return;
  }
  if (m_pMarker.isNull()) m_pMarker = KvDbGeoDataMarker::createObject();
  m_pMarker->setView(view, model);
  notifyChanged(m_pMarker); // its size follows the view, and its place the location
}

// --- maps

void KvGeoDisplay::add(const Map& map) const {
  // Wireframe views and the others use separate drawables with separate models, so either kind can
  // be refreshed alone.
  map.isWireframe ? map.view->add(m_pBackground, m_models[kBackgroundModel])
                  : map.view->add(m_pMap, m_models[kMapModel]);
  map.view->add(m_pProviders, m_models[kTextModel]);
}

void KvGeoDisplay::remove(const Map& map) const {
  // Needs the mode with which the map was added, not the present mode of the view: it decides
  // which drawable is there.
  map.view->erase(map.isWireframe ? m_pBackground : m_pMap);
  map.view->erase(m_pProviders);
}

void KvGeoDisplay::showMaps(KvGsDevice& device, const std::vector<KvGsViewPtr>& views) {
  if (!views.empty() && m_pMap.isNull()) {
    constexpr KvInt32 kRenderTypes[kNumModels] = {0, 2, -3};
    for (int i = 0; i < kNumModels; ++i) {
      m_models[i] = device.createModel();
      if (!m_models[i].isNull()) m_models[i]->setRenderType(kRenderTypes[i]);
    }
    m_pBackground = KvDbGeoDataChunks::createObject();
    m_pProviders = KvDbGeoDataProvidersString::createObject();
    // Created last, because m_pMap tells whether all of this exists. After an exception further
    // up, the next call starts again.
    m_pMap = KvDbGeoDataChunks::createObject();
  }
  std::vector<Map> wanted;
  for (const KvGsViewPtr& view : views)
    if (wantsMap(*view)) wanted.push_back({view, cameraOf(*view), isWireframe(*view)});
  const auto findIn = [](const std::vector<Map>& maps, const Map& map) {
    // The camera is left out of the comparison: if it alone differs, the map stays in the view and
    // is refreshed. A changed mode counts as another map.
    return std::ranges::find_if(
        maps, [&](const Map& each) { return each.view == map.view && each.isWireframe == map.isWireframe; });
  };
  const std::vector<Map> before = std::exchange(m_maps, wanted);
  // Removal comes before adding. If a view changes its mode, its old and its new map share
  // m_pProviders, and erasing it afterwards would take away the text just added.
  for (const Map& map : before)
    if (findIn(wanted, map) == wanted.end()) remove(map);
  for (const Map& map : wanted) {
    const auto old = findIn(before, map);
    if (old == before.end()) {
      add(map);
    } else if (!(old->camera == map.camera)) {
      // The view still has its drawables, but their content depends on the camera.
      notifyChanged(map.isWireframe ? m_pBackground : m_pMap);
      notifyChanged(m_pProviders);
    }
  }
}
