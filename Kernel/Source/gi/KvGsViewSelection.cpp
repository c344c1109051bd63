// How a view finds out what a user has picked: it draws everything, compares each line with the picked region, and then
// reports what was hit.
#include "Gi/KvGiGeometrySimplifier.h"
#include "Gi/KvGiPathNode.h"
#include "Gs/KvGsSelectionReactor.h"
#include "KvGiClipRegion.h"
#include "KvGiPolygon.h"
#include "KvGsPickRegion.h"
#include "KvGsViewParts.h"
#include <algorithm>
#include <deque>
#include <optional>

namespace {

// A drawable that is being drawn, or of which something was hit.
struct PickedNode final : KvGiPathNode {
  // The description is linked to that of the outer node, so the outer node has to stay at its
  // address as long as this one exists.
  PickedNode(PickedNode* outerNode, KvDbStub* id, KvInt32 marker, size_t hitsBefore)
      : outer(outerNode), description{outerNode ? &outerNode->description : nullptr, id}, markerInOuter(marker),
        firstHit(hitsBefore) {}
  const KvGiPathNode* parent() const override { return outer; }
  KvDbStub* persistentDrawableId() const override { return description.persistId; }
  const KvGiDrawable* transientDrawable() const override { return nullptr; } // may no longer exist
  KvInt32 selectionMarker() const override { return marker; }

  // The root has no outer node, so the walk stops one level below it. For the root itself, the
  // result is the root.
  const PickedNode& outermost() const { // below the root of the view
    const PickedNode* node = this;
    while (node->outer && node->outer->outer) node = node->outer;
    return *node;
  }
  bool has(KvGiDrawableDesc::Flags flag) const { // this one, or one that contains it
    return description.flags & flag || (outer && outer->has(flag));
  }

  PickedNode* const outer;
  const KvGiDrawableDesc description;
  const KvInt32 markerInOuter; // that of the outer drawable when it drew this one
  // The number of hits when drawing of this node began. Hits from this index on belong to the node
  // or to something in it, until it is finished.
  const size_t firstHit;
  KvInt32 marker = 0;
  bool liesInWindow = true; // with all drawables in it
};

struct Hit {
  PickedNode* node;
  KvInt32 marker;
  double nearness; // to the eye
};

// Returns the z of the picked geometry at the place. Inside an area it is solved from the plane:
// with a normal of (1, 0, 1) through (0, 0, 5), the place (2, 0) has the height 5 - 2 / 1 = 3.
// Otherwise, and for an area seen edge-on, where the division would fail, it is the z of the
// nearest point on the line.
double heightAt(const KvGePoint2d& place, KvGsPickRegion::Points points, bool isArea) {
  if (const KvGeVector3d normal = isArea ? kvgiAreaVector(points) : KvGeVector3d();
      std::abs(normal.z) > 1e-9 * normal.length() && kvgsIsInPolygon(place, points)) {
    const KvGeVector2d offset = place - points[0].convert2d();
    return points[0].z - (normal.x * offset.x + normal.y * offset.y) / normal.z;
  }
  double height = points[0].z, nearest = place.distanceTo(points[0].convert2d());
  for (size_t i = 0; i + 1 < points.size(); ++i) {
    const KvGeVector3d along = points[i + 1] - points[i];
    const double length = along.convert2d().lengthSqrd();
    // A segment that runs along the line of sight has length 0 in the plane. Dividing by 1 then
    // gives part 0, its starting point.
    const double part = (place - points[i].convert2d()).dotProduct(along.convert2d()) / (length > 0 ? length : 1);
    const KvGePoint3d closest = points[i] + along * std::clamp(part, 0.0, 1.0);
    if (const double distance = place.distanceTo(closest.convert2d()); distance < nearest) {
      nearest = distance;
      height = closest.z;
    }
  }
  return height;
}

} // namespace

class KvGsViewImpl::Picker : public KvGsViewImpl::Vectorizer {
public:
  Picker(const KvGsViewImpl& view, const KvGsPickRegion& region, SelectionMode mode)
      : Vectorizer(view), sink(*this), m_region(region), m_isWindow(mode == kWindow || mode == kWPoly),
        m_isPoint(mode == kPoint), m_isWireframe(view.mode() <= KvDb::kWireframe) {
    // Without loops m_visible stays empty, and clip() passes everything on uncut.
    if (view.m_loopSizes.isEmpty()) return;
    KvGiExtendedClipBoundary outline;
    outline.counts = view.m_loopSizes;
    outline.points = view.m_loopPoints;
    m_visible.emplace(KvGiClipBoundary(), &outline, KvGeMatrix3d());
  }

  bool isSelecting() const override { return true; }
  void draw(const KvGiDrawable* drawable) override {
    if (!drawable) return;
    KvDbStub* id = drawable->isPersistent() ? drawable->id() : nullptr;
    // The node is made before its contents are drawn, because compare() assigns hits to m_pNode.
    // At this moment selectionMarker() is still the one that the outer drawable has set.
    m_pNode = &m_nodes.emplace_back(m_pNode, id, selectionMarker(), m_hits.size());
    Vectorizer::draw(drawable);
    finishNode();
  }
  void reportTo(KvGsSelectionReactor& reactor, const KvGiViewport& viewport);

  struct Sink : KvGiGeometrySimplifier {
    explicit Sink(Picker& owner) : picker(owner) {}
    void polylineOut(KvInt32 count, const KvGePoint3d* points) override {
      picker.clip({points, static_cast<size_t>(count)}, false);
    }
    void polygonOut(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d&) override {
      picker.clip({points, static_cast<size_t>(count)}, true);
    }
    Picker& picker;
  } sink;

private:
  void clip(KvGsPickRegion::Points points, bool isArea) {
    if (!m_visible) return compare(points, isArea);
    const KvGiClipRegion::Points whole(points.begin(), points.end());
    std::vector<KvGiClipRegion::Points> parts;
    isArea ? m_visible->cutPolygon(whole, parts) : m_visible->cutLine(whole, parts);
    for (const KvGiClipRegion::Points& part : parts) compare(part, isArea);
  }

  void compare(KvGsPickRegion::Points line, bool isArea) {
    // The last edge of an area is implied, but the region tests lines, so the first point is
    // repeated at the end.
    if (isArea) {
      m_outline.assign(line.begin(), line.end());
      m_outline.push_back(line[0]);
      line = m_outline;
    }
    // One line outside is enough to rule out the node for good, and the remaining lines are then
    // no longer tested.
    if (m_isWindow) m_pNode->liesInWindow = m_pNode->liesInWindow && m_region.contains(line);
    // A small region in the middle of an area touches none of its edges, so areas need the second
    // test.
    const bool isHit =
        m_isWindow ? m_pNode->liesInWindow : m_region.touches(line) || (isArea && m_region.liesWithin(line));
    if (!isHit) return;
    const bool needsHeight = m_isPoint && !m_isWireframe;
    // Consecutive lines with the same node and marker make one hit. Where height counts, each line
    // is kept, since a later one may be nearer to the eye.
    const bool isKnown = !m_hits.empty() && m_hits.back().node == m_pNode && m_hits.back().marker == selectionMarker();
    if (needsHeight || !isKnown)
      m_hits.push_back({m_pNode, selectionMarker(), needsHeight ? heightAt(m_region.center(), line, isArea) : 0});
  }

  // Goes back to the outer node and settles whether this one counts. A node that reaches out of
  // the window loses the hits it collected before that became known, and so does the drawable
  // around it in its turn. Hits of nodes inside it stay, since those may lie in the window by
  // themselves.
  void finishNode() {
    PickedNode* const node = m_pNode;
    m_pNode = node->outer;
    if (!node->liesInWindow) {
      if (node->outer) node->outer->liesInWindow = false;
      const auto first = m_hits.begin() + static_cast<std::ptrdiff_t>(node->firstHit);
      m_hits.erase(std::remove_if(first, m_hits.end(), [&](const Hit& hit) { return hit.node == node; }), m_hits.end());
    }
    // Nodes inside this one without hits have been removed already, so this one is the last in the
    // deque. Removing at the end leaves the other nodes at their addresses, on which `outer` and
    // the hits rely.
    if (m_hits.size() == node->firstHit) m_nodes.pop_back(); // nothing in it was hit either
  }

  const KvGsPickRegion& m_region;
  const bool m_isWindow, m_isPoint, m_isWireframe;
  std::optional<KvGiClipRegion> m_visible; // empty: everything
  // A deque, because nodes are pointed to and must not move when others are added.
  std::deque<PickedNode> m_nodes;
  PickedNode* m_pNode = nullptr;
  std::vector<Hit> m_hits; // in drawing order
  std::vector<KvGePoint3d> m_outline;
};

void KvGsViewImpl::Picker::reportTo(KvGsSelectionReactor& reactor, const KvGiViewport& viewport) {
  if (m_isPoint) { // the topmost first
    // Reversing first makes the stable sort put what was drawn later in front where heights are
    // equal. Hits A, B, C with heights 2, 5, 5 are reported as C, B, A. In wireframe all heights
    // are 0, which leaves the reversed drawing order.
    std::ranges::reverse(m_hits);
    std::ranges::stable_sort(m_hits, std::greater(), &Hit::nearness);
  }
  for (const Hit& hit : m_hits) {
    if (hit.node->has(KvGiDrawableDesc::kSkip)) continue;
    hit.node->marker = hit.marker;
    // Hits share their outer nodes, so the markers along the path are set anew for each hit before
    // the reactor sees it.
    for (PickedNode* node = hit.node; node->outer; node = node->outer) node->outer->marker = node->markerInOuter;
    const KvUInt32 answer = reactor.selected(*hit.node, viewport);
    if (answer == KvGsSelectionReactor::kStopSelection) return;
    // The flag also silences later hits in drawables inside this one, because has() looks at the
    // outer nodes too.
    if (answer == KvGsSelectionReactor::kSkipDrawable) hit.node->description.flags |= KvGiDrawableDesc::kSkip;
    // The drawable as a whole is offered only if its outermost container lies in the window
    // completely. In modes without a window that is the case from the start.
    if (answer != KvGsSelectionReactor::kUseDrawable || !hit.node->outermost().liesInWindow) continue;
    (void)reactor.selected(hit.node->description);
    if (hit.node->has(KvGiDrawableDesc::kStop)) return;
  }
}

void KvGsViewImpl::select(const KvGePoint2d* points, int numPoints, KvGsSelectionReactor* reactor, SelectionMode mode) {
  const KvGsPickRegion region(points, numPoints, mode);
  if (region.isEmpty() || !reactor) return;
  const Port port(*this);
  Picker picker(*this, region, mode);
  // Drawing only collects hits. They are reported afterwards, when it is known which drawables lie
  // in the window completely and which hit is nearest.
  drawInto(picker.sink, picker, port);
  picker.reportTo(*reactor, port);
}

void KvGsViewImpl::select(const KvGsDCPoint* points, int numPoints, KvGsSelectionReactor* reactor, SelectionMode mode) {
  std::vector<KvGePoint2d> exact;
  for (int i = 0; i < numPoints; ++i) exact.emplace_back(points[i].x, points[i].y);
  select(exact.data(), numPoints, reactor, mode);
}
