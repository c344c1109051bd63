// KvGeoDisplay: what a window shows of the geographic location of its drawing. Among the views of model space, the
// active one has a marker, and all whose viewport wants it have a map, if a module provides one.
#pragma once

#include "DbGeoDataMarker.h"
#include "Ge/KvGePoint3d.h"
#include "Gs/KvGsDevice.h"
#include <vector>

class KvDbDatabase;

class KvGeoDisplay {
public:
  KvGeoDisplay() = default;
  ~KvGeoDisplay() { clear(); }
  KvGeoDisplay(const KvGeoDisplay&) = delete;
  KvGeoDisplay& operator=(const KvGeoDisplay&) = delete;

  // Before each update of the window. `views` are those that show model space. The active view is null if it is none of
  // them. The model may be null.
  void update(KvGsDevice& device, const KvDbDatabase& drawing, const std::vector<KvGsViewPtr>& views,
              KvGsView* activeView, KvGsModel* model, bool isPlot);
  void clear(); // removes everything from the views; throws nothing

private:
  struct Camera {
    KvGePoint3d position, target;
    KvGeVector3d up;
    double width = 0, height = 0;
    bool isPerspective = false;
    bool operator==(const Camera&) const = default;
  };
  struct Map {
    KvGsViewPtr view;
    Camera camera;
    bool isWireframe; // the view then shows the map behind everything else
  };
  static Camera cameraOf(const KvGsView& view);
  void showMarker(const KvDbDatabase& drawing, bool isLocated, KvGsView* view, KvGsModel* model);
  void showMaps(KvGsDevice& device, const std::vector<KvGsViewPtr>& views);
  void add(const Map& map) const;
  void remove(const Map& map) const;

  enum Model { kMapModel, kTextModel, kBackgroundModel, kNumModels };
  KvSmartPtr<KvGsModel> m_models[kNumModels]; // null if the device caches nothing
  KvSmartPtr<KvDbGeoDataMarker> m_pMarker;
  KvSmartPtr<KvGiDrawable> m_pBackground, m_pMap, m_pProviders;
  std::vector<Map> m_maps;
};
