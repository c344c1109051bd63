// What windows show of the geographic location of a drawing: a red pin on its design point, and maps, if a module that
// has them attaches a KvDbGeoDataChunksPE to the class KvDbGeoData.
#pragma once

#include "Gi/KvGiDrawableImpl.h"
#include "KvSmartPtr.h"

class KvGsModel;
class KvGsView;

class KvDbGeoDataMarker : public KvGiDrawableImpl<> {
public:
  KV_DECLARE_MEMBERS(KvDbGeoDataMarker);
  ~KvDbGeoDataMarker() override;

  void setView(KvGsView* view, KvGsModel* model); // removes the marker from its former view
  void clearView();
  KvSmartPtr<KvGsView> getView() const;

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits*) const override { return 0; }
  bool subWorldDraw(KvGiWorldDraw*) const override { return false; } // the size depends on the view
  void subViewportDraw(KvGiViewportDraw* draw) const override;

private:
  KvSmartPtr<KvGsView> m_pView;
};

// Implemented by the module with maps.
class KvDbGeoDataChunksPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGeoDataChunksPE);
  virtual void drawChunks(KvGiViewportDraw* draw) = 0;
  virtual void drawProvidersString(KvGiViewportDraw* draw) = 0;
  virtual bool isEnabled() = 0; // whether there is anything to draw
};

class KvDbGeoDataChunks : public KvGiDrawableImpl<> { // the images of a map
public:
  KV_DECLARE_MEMBERS(KvDbGeoDataChunks);

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits*) const override { return 0; }
  bool subWorldDraw(KvGiWorldDraw*) const override { return false; }
  void subViewportDraw(KvGiViewportDraw* draw) const override;
};

class KvDbGeoDataProvidersString : public KvGiDrawableImpl<> { // the names of those who provide the map
public:
  KV_DECLARE_MEMBERS(KvDbGeoDataProvidersString);

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits*) const override { return 0; }
  bool subWorldDraw(KvGiWorldDraw*) const override { return false; }
  void subViewportDraw(KvGiViewportDraw* draw) const override;
};
