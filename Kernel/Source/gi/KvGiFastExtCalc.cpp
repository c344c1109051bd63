/*
 * Measures geometry instead of drawing it. The object makes itself the destination of its own
 * output, so each primitive arrives in one of the Proc methods, is reduced to a box and is united
 * with m_extents. Clip boundaries nest as a stack: pushClip sets the extents so far aside and
 * starts afresh, and popClip cuts what was collected since and unites the two. Every pushClip
 * therefore needs its popClip before the result is complete.
 */
#include "Gi/KvGiFastExtCalc.h"

#include "Ge/KvGeEllipArc3d.h"
#include "Gi/KvGiClipBoundary.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiPolyline.h"
#include <algorithm>
#include <limits>

namespace {

constexpr double kEndless = std::numeric_limits<double>::infinity();

// Collects points without checking each time whether it is the first. Coordinates that are NaN are ignored.
struct Box {
  // The old limit must be the first argument: std::min and std::max return it when a comparison
  // with NaN is false. With the arguments exchanged, a NaN would replace the limit.
  void add(const KvGePoint3d& p) {
    low.set(std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z));
    high.set(std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z));
  }
  void add(const KvGeExtents3d& box) {
    if (box.isValidExtents()) add(box.minPoint()), add(box.maxPoint());
  }
  operator KvGeExtents3d() const { return {low, high}; }

  // Reversed infinities, so the first point replaces both limits. A box without points stays
  // invalid, which popClip takes to mean that nothing is cut.
  KvGePoint3d low{kEndless, kEndless, kEndless}, high{-kEndless, -kEndless, -kEndless};
};

KvGeExtents3d boxOf(KvGiGeometrySink::Points points) {
  Box box;
  for (const KvGePoint3d& point : points) box.add(point);
  return box;
}

KvGeExtents3d transformed(KvGeExtents3d box, const KvGeMatrix3d& matrix) {
  box.transformBy(matrix);
  return box;
}

KvGeExtents3d intersection(const KvGeExtents3d& a, const KvGeExtents3d& b) {
  if (!a.isValidExtents() || !b.isValidExtents() || a.isDisjoint(b)) return {};
  KvGePoint3d low, high;
  for (unsigned i = 0; i < 3; ++i) {
    low[i] = std::max(a.minPoint()[i], b.minPoint()[i]);
    // The boxes may be slightly apart, within the tolerance.
    high[i] = std::max(low[i], std::min(a.maxPoint()[i], b.maxPoint()[i]));
  }
  return {low, high};
}

// If the width of an arc changes, its greatest width is used.
void addArc(Box& box, const KvGeCircArc3d& arc, double width, const KvGeMatrix3d& transform) {
  // An arc of radius 10 and width 4 is bounded by arcs of radius 12 and 8. The inner one counts
  // too, since its ends may reach beyond the box of the outer one.
  for (const double offset : {width / 2, -width / 2}) {
    const KvGeCircArc3d edge(arc.center(), arc.normal(), arc.refVec(), arc.radius() + offset, 0, arc.endAng());
    box.add(KvGeEllipArc3d(edge).transformBy(transform).extents());
    if (width == 0) return;
  }
}

} // namespace

KvGiFastExtCalc::KvGiFastExtCalc() {
  setRegenType(kRegenForExtents);
  setDestGeometry(*this);
}

void KvGiFastExtCalc::add(KvGeExtents3d box, const KvGeVector3d& extrusion) {
  if (extrusion.lengthSqrd() > 0) box.expandBy(extrusion);
  m_extents.addExt(box);
}

void KvGiFastExtCalc::setExtents(const KvGePoint3d corners[2]) {
  if (isGeometryWanted()) add(transformed(boxOf({corners, 2}), modelToOutput()), {});
}

void KvGiFastExtCalc::polylineProc(Points points, const KvGeVector3d& extrusion, KvInt32) {
  add(boxOf(points), extrusion);
}
void KvGiFastExtCalc::polygonProc(Points points, const KvGeVector3d& extrusion) { add(boxOf(points), extrusion); }
void KvGiFastExtCalc::meshProc(Points vertices, KvInt32) { add(boxOf(vertices), {}); }
void KvGiFastExtCalc::shellProc(Points vertices, std::span<const KvInt32>) { add(boxOf(vertices), {}); }

void KvGiFastExtCalc::ellipArcProc(const KvGeEllipArc3d& arc, KvGiArcType type, const KvGeVector3d& extrusion) {
  KvGeExtents3d box = arc.extents();
  // The straight sides of a sector meet at the centre, which may lie outside the box of the curve.
  if (type == kArcSector) box.addPoint(arc.center());
  add(box, extrusion);
}

void KvGiFastExtCalc::plineProc(const KvGiPolyline& polyline, const KvGeMatrix3d& transform, KvUInt32 first,
                                KvUInt32 end, const KvGeVector3d& extrusion) {
  Box box;
  // `end` is one past the last segment: for 2 and 5, the starts of 2, 3 and 4 are added below and
  // the end of 4 here. The range must not be empty.
  box.add(transform * polyline.endOf(end - 1));
  for (KvUInt32 i = first; i < end; ++i) {
    box.add(transform * polyline.startOf(i));
    const KvGiPolyline::Vertex& vertex = polyline.vertices[i];
    const double width = std::max(vertex.startWidth, vertex.endWidth);
    if (vertex.bulge == 0 && width == 0) continue;
    if (const auto arc = polyline.arcOf(i))
      addArc(box, *arc, width, transform);
    else
      for (const KvGePoint3d& corner : polyline.cornersOf(i)) box.add(transform * corner);
  }
  add(box, extrusion);
}

void KvGiFastExtCalc::textProc(const KvGeMatrix3d& transform, const KvGeVector3d& extrusion, const KvGiTextStyle& style,
                               const KvChar* text, int length, KvUInt32 flags) {
  KvGePoint3d min, max;
  context()->textExtentsBox(style, text, length, flags, min, max);
  if (min == max) return; // nothing is drawn of an empty text
  add(transformed({min, max}, transform), extrusion);
}

// --- clip boundaries

void KvGiFastExtCalc::pushClip(const KvGiClipBoundary& boundary, const KvGiAbstractClipBoundary* other,
                               const KvGeMatrix3d& fromClipSpace) {
  Box volume;
  const auto* loops = dynamic_cast<const KvGiExtendedClipBoundary*>(other);
  const KvArray<KvGePoint2d>& outline = loops ? loops->points : boundary.points;
  const bool isInverted = other && other->type() == KvGiAbstractClipBoundary::kInverted;
  // For an inverted boundary or a singular matrix the volume stays empty. The extents are then not
  // cut and may be larger than what is visible.
  if (!isInverted && outline.size() >= 2 && !fromClipSpace.isSingular(KvGeContext::gZeroTol)) {
    for (const KvGePoint2d& point : outline) volume.add({point, 0});
    volume.low.z = boundary.backClipping ? boundary.backDistance : -kEndless;
    volume.high.z = boundary.frontClipping ? boundary.frontDistance : kEndless;
  }
  m_clips.push_back({m_extents, volume, fromClipSpace});
  resetExtents();
}

// The volume may have infinite depth, so it is limited to the depth of the geometry before it is transformed.
void KvGiFastExtCalc::popClip() {
  const Clip& clip = m_clips.back();
  if (clip.volume.isValidExtents()) {
    const KvGeExtents3d kept = intersection(clip.volume, transformed(m_extents, clip.fromClipSpace.inverse()));
    // Turning a box and turning it back enlarges it: at 45 degrees, a square of width 1 grows to
    // 1.41 and then to 2. Intersecting with the extents again removes that excess.
    m_extents = intersection(m_extents, transformed(kept, clip.fromClipSpace));
  }
  // The earlier extents return without being cut by this boundary. `clip` refers into m_clips, so
  // its entry is removed last.
  m_extents.addExt(clip.before);
  m_clips.pop_back();
}
