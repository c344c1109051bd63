/*
 * Draws a marker at the design point of the drawing's location, and hands the drawing of maps and
 * of their providers string to an extension object found through the class KvDbGeoData. The three
 * drawables work per viewport, in subViewportDraw, and draw nothing while the viewport is
 * measuring. The marker belongs to one view at a time, from setView until clearView or its
 * destructor. It looks up the location at each draw and keeps no copy of it.
 */
#include "DbGeoDataMarker.h"

#include "DbDatabase.h"
#include "DbGeoData.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiViewportDraw.h"
#include "Gs/KvGsView.h"
#include "Module/ClassTable.h"
#include <cmath>
#include <numbers>
#include <vector>

KV_DEFINE_CLASS(KvDbGeoDataMarker, KvGiDrawable, KvRxObjectImpl<KvDbGeoDataMarker>);
KV_DEFINE_CLASS(KvDbGeoDataChunks, KvGiDrawable, KvRxObjectImpl<KvDbGeoDataChunks>);
KV_DEFINE_CLASS(KvDbGeoDataProvidersString, KvGiDrawable, KvRxObjectImpl<KvDbGeoDataProvidersString>);
KV_DEFINE_ABSTRACT_CLASS(KvDbGeoDataChunksPE, KvRxObject);

namespace {

struct Ring {
  double radius, height;
};

// A body of revolution about the Z axis.
void drawBody(KvGiGeometry& geometry, std::initializer_list<Ring> profile, int sides) {
  // Each step around the axis gives one row with a point per ring. The last row repeats the first
  // to close the body, so 12 sides and 2 rings give 13 rows of 2 points. A ring of radius 0 is a
  // tip or the middle of a flat end.
  std::vector<KvGePoint3d> points;
  for (int i = 0; i <= sides; ++i) {
    const double angle = 2 * std::numbers::pi * i / sides;
    for (const Ring& ring : profile)
      points.emplace_back(ring.radius * std::cos(angle), ring.radius * std::sin(angle), ring.height);
  }
  geometry.mesh(sides + 1, static_cast<KvInt32>(profile.size()), points.data());
}

// Restores the flags at the end of the scope.
class OwnDrawFlags {
public:
  OwnDrawFlags(KvGiSubEntityTraits& traits, KvUInt32 added) : m_traits(traits), m_before(traits.drawFlags()) {
    if ((m_before | added) != m_before) traits.setDrawFlags(m_before | added);
  }
  ~OwnDrawFlags() {
    // Puts back the whole earlier value, so other flags that were set within the scope are lost
    // too.
    if (m_traits.drawFlags() != m_before) m_traits.setDrawFlags(m_before);
  }
  OwnDrawFlags(const OwnDrawFlags&) = delete;
  OwnDrawFlags& operator=(const OwnDrawFlags&) = delete;

private:
  KvGiSubEntityTraits& m_traits;
  const KvUInt32 m_before;
};

KvSmartPtr<KvDbGeoDataChunksPE> mapsFor(const KvGiViewportDraw* draw) { // null if they are not wanted
  const KvSmartPtr<KvDbGeoDataChunksPE> maps = KvDbGeoData::desc()->getX(KvDbGeoDataChunksPE::desc());
  return draw->isMeasuring() || maps.isNull() || !maps->isEnabled() ? nullptr : maps;
}

} // namespace

// --- the marker

KvDbGeoDataMarker::~KvDbGeoDataMarker() { clearView(); }

void KvDbGeoDataMarker::setView(KvGsView* view, KvGsModel* model) {
  if (view == m_pView) return;
  clearView();
  m_pView = view;
  if (view) view->add(this, model);
}

void KvDbGeoDataMarker::clearView() {
  // The member is emptied before the view is told, so a nested call finds nothing left to erase,
  // while the local pointer still holds the view.
  if (const KvSmartPtr<KvGsView> view = std::exchange(m_pView, nullptr); !view.isNull()) view->erase(this);
}

KvSmartPtr<KvGsView> KvDbGeoDataMarker::getView() const { return m_pView; }

void KvDbGeoDataMarker::subViewportDraw(KvGiViewportDraw* draw) const {
  if (draw->isMeasuring()) return; // its size depends on the view, which may be about to show the extents
  const KvDbDatabasePtr drawing(draw->context()->database());
  KvDbObjectId id;
  if (kvdbGetGeoDataObjId(drawing, id) != eOk) return;
  const KvDbGeoDataPtr location = KvDbGeoData::cast(id.openObject());
  if (location.isNull()) return;

  constexpr KvUInt32 kMarkerFlag = 0x200000;
  constexpr double kMarkersAcrossView = 31.5 * 25; // in units of the marker
  KvGiSubEntityTraits& traits = draw->subEntityTraits();
  const OwnDrawFlags flags(traits, kMarkerFlag);
  KvGePoint2d low, high;
  draw->viewport().corners(low, high);
  // The shorter side counts, so the marker keeps its share of a narrow view. If that side is 1575
  // long, the scale is 1575 / 787.5 = 2, and the pole of 94.5 becomes 189 long, 12% of the side.
  const double scale = std::min(high.x - low.x, high.y - low.y) / kMarkersAcrossView;
  KvGiGeometry& geometry = draw->geometry();
  // Scaling comes first and the move second. In the other order the design point itself would be
  // scaled, and the marker would stand elsewhere.
  const KvGiModelTransformGuard placed(geometry, KvGeMatrix3d::translation(location->designPoint().asVector()) *
                                                     KvGeMatrix3d::scaling(scale));

  const auto rgb = [](KvUInt8 red, KvUInt8 green, KvUInt8 blue) {
    KvCmEntityColor color;
    color.setRGB(red, green, blue);
    return color;
  };
  traits.setTrueColor(rgb(255, 0, 0));
  if (draw->regenType() == kRegenWireframe) {
    const KvGePoint3d pole[] = {{}, {0, 0, 94.5}};
    geometry.polyline(2, pole);
    drawBody(geometry, {{9.45, 18.9}, {0, 0}}, 12);
    return;
  }
  // A red disc on a grey neck and cone, whose tip at height 0 touches the design point.
  drawBody(geometry, {{0, 47}, {22, 47}, {22, 63}, {0, 63}}, 20);
  traits.setTrueColor(rgb(200, 200, 200));
  drawBody(geometry, {{5, 41}, {5, 47}}, 20);
  drawBody(geometry, {{0, 41}, {12.5, 41}, {0, 0}}, 20);
}

// --- maps

void KvDbGeoDataChunks::subViewportDraw(KvGiViewportDraw* draw) const {
  if (const KvSmartPtr<KvDbGeoDataChunksPE> maps = mapsFor(draw); !maps.isNull()) maps->drawChunks(draw);
}

void KvDbGeoDataProvidersString::subViewportDraw(KvGiViewportDraw* draw) const {
  if (const KvSmartPtr<KvDbGeoDataChunksPE> maps = mapsFor(draw); !maps.isNull()) maps->drawProvidersString(draw);
}
