/*
 * Turns curves, polylines, text, meshes and shells into plain lines and polygons and hands them to
 * polylineOut and polygonOut. The Proc methods build chords or rings, which pass through
 * addExtrudedLine or addArea where there is an extrusion, and end in addLine or addPolygon, where
 * the stack of clips cuts them. The draw context decides what is filled, and m_pDeviation how far
 * chords may lie from their curve. The reach limits unbounded lines and the extra chords of very
 * large curves.
 */
#include "Gi/KvGiGeometrySimplifier.h"

#include "Ge/KvGeEllipArc3d.h"
#include "Ge/KvGeLineSeg2d.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiPolyline.h"
#include "KvGiClipRegion.h"
#include "KvGiPolygon.h"
#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

using Line = std::vector<KvGePoint3d>;

void append(Line& line, const Line& more) { line.insert(line.end(), more.begin(), more.end()); }

// Needs at least one point, because front() of an empty vector is undefined.
void close(Line& ring) { ring.push_back(KvGePoint3d(ring.front())); }

// A polygon without area has no direction of its own and gets the z axis, so that the result is a
// unit vector in that case too.
KvGeVector3d normalOf(const Line& polygon) {
  const KvGeVector3d normal = kvgiAreaVector(polygon);
  return normal.isZeroLength(KvGeContext::gZeroTol) ? KvGeVector3d::kZAxis : normal.normal(KvGeContext::gZeroTol);
}

// Compares the size of the sweep, so arcs that run backwards count too, but two turns do not.
bool isFullTurn(const KvGeEllipArc3d& arc) {
  return std::abs(std::abs(arc.endAng() - arc.startAng()) - 2 * std::numbers::pi) <= 1e-10;
}

} // namespace

class KvGiGeometrySimplifier::Clip : public KvGiClipRegion {
  using KvGiClipRegion::KvGiClipRegion;
};

// Defined here, where Clip is complete, because destroying the pointers in m_clips needs the full
// type.
KvGiGeometrySimplifier::KvGiGeometrySimplifier() = default;
KvGiGeometrySimplifier::~KvGiGeometrySimplifier() = default;

// Center and distance limit what addUnbounded draws and where anglesOfChords refines. Both measure
// in the xy plane, except for lines along z.
void KvGiGeometrySimplifier::setReach(const KvGePoint3d& center, double distance) {
  m_reachCenter = center;
  m_reach = distance;
}

// --- clip boundaries

void KvGiGeometrySimplifier::pushClip(const KvGiClipBoundary& boundary, const KvGiAbstractClipBoundary* other,
                                      const KvGeMatrix3d& fromClipSpace) {
  // A singular matrix has no inverse. Its clip becomes a null entry, which cuts nothing but keeps
  // the stack in step, so that each popClip still removes the entry of its own pushClip.
  const bool isUsable = !fromClipSpace.isSingular(KvGeContext::gZeroTol);
  m_clips.push_back(isUsable ? std::make_unique<Clip>(boundary, other, fromClipSpace) : nullptr);
}

// Needs an earlier pushClip, as pop_back on an empty vector is undefined.
void KvGiGeometrySimplifier::popClip() { m_clips.pop_back(); }

// Each clip cuts the parts that the one before it left, so the result lies inside all of them. One
// part may become several or none, and once none are left the remaining clips have nothing to do.
// `cut` is the member of Clip that adds its results to `next`.
template<class Cut> std::vector<Line> KvGiGeometrySimplifier::partsOf(Points points, Cut cut) const {
  std::vector<Line> parts{Line(points.begin(), points.end())}, next;
  for (const auto& clip : m_clips) {
    if (!clip) continue;
    next.clear();
    for (const Line& part : parts) ((*clip).*cut)(part, next);
    parts.swap(next);
  }
  return parts;
}

void KvGiGeometrySimplifier::addLine(Points points) {
  // Without clips the points go out as they are, which saves copying them.
  if (m_clips.empty()) return polylineOut(static_cast<KvInt32>(points.size()), points.data());
  for (const Line& part : partsOf(points, &Clip::cutLine)) polylineOut(static_cast<KvInt32>(part.size()), part.data());
}

// The normal is taken from each part after the cutting, so it follows the order of the corners
// that are really put out.
void KvGiGeometrySimplifier::addPolygon(Points points) {
  for (const Line& part : partsOf(points, &Clip::cutPolygon))
    polygonOut(static_cast<KvInt32>(part.size()), part.data(), normalOf(part));
}

// --- straight lines and areas

static bool isClosed(std::span<const KvGePoint3d> points) {
  // Compares exactly, without a tolerance. A single point is not closed.
  return points.size() > 1 && points.front().distanceSqrdTo(points.back()) == 0;
}

// With an extrusion, the line gets edges at its corners, which are closed like the line if they are all its points.
void KvGiGeometrySimplifier::addExtrudedLine(Points points, const KvGeVector3d& extrusion, Points corners) {
  addLine(points);
  if (extrusion.lengthSqrd() == 0) return;
  Line top;
  for (const KvGePoint3d& point : points) top.push_back(point + extrusion);
  // The top of a single point would only be another point, which the edge from that corner reaches
  // anyway.
  if (points.size() > 1) addLine(top);
  // Starts at 1 for closed corners, since the first and last are the same and would give the same
  // edge twice. A closed square of 5 points gets 4 edges.
  for (size_t i = isClosed(corners); i < corners.size(); ++i) {
    const KvGePoint3d edge[] = {corners[i], corners[i] + extrusion};
    addLine(edge);
  }
}

// The ring ends at its first point.
void KvGiGeometrySimplifier::addArea(const Line& ring, const KvGeVector3d& extrusion, bool isFilled, Points corners) {
  // The repeated first point counts, so a triangle has 4 points. Anything smaller has no area and
  // is drawn as lines.
  if (!isFilled || ring.size() < 4) return addExtrudedLine(ring, extrusion, corners);
  // addPolygon takes corners without the repeated first one.
  const Points outline(ring.data(), ring.size() - 1);
  addPolygon(outline);
  if (extrusion.lengthSqrd() == 0) return;
  Line top;
  for (const KvGePoint3d& point : outline) top.push_back(point + extrusion);
  addPolygon(top);
  // One side for each pair of neighbours: a square ring of 5 points gives 4 sides, which with base
  // and top makes 6 polygons.
  for (size_t i = 0; i + 1 < ring.size(); ++i) {
    // Goes forward along the base and back along the top, so that the outline does not cross
    // itself.
    const KvGePoint3d side[] = {ring[i], ring[i + 1], ring[i + 1] + extrusion, ring[i] + extrusion};
    addPolygon(side);
  }
}

bool KvGiGeometrySimplifier::isFilling() const { return m_pDrawContext && m_pDrawContext->isFilling(); }

void KvGiGeometrySimplifier::polylineProc(Points points, const KvGeVector3d& extrusion, KvInt32) {
  addExtrudedLine(points, extrusion, points);
}

void KvGiGeometrySimplifier::polygonProc(Points points, const KvGeVector3d& extrusion) {
  Line ring(points.begin(), points.end());
  // A single point stays alone, and an empty ring has no first point to repeat.
  if (ring.size() > 1) close(ring);
  addArea(ring, extrusion, isFilling(), ring);
}

void KvGiGeometrySimplifier::xlineProc(const KvGePoint3d& first, const KvGePoint3d& second) {
  addUnbounded(first, second, false);
}

void KvGiGeometrySimplifier::rayProc(const KvGePoint3d& start, const KvGePoint3d& through) {
  addUnbounded(start, through, true);
}

// Draws the piece of the line that lies within m_reach of the point nearest to the center.
// Distances are measured as seen along z and divided by the seen length to scale the 3D direction.
// From (0,0,0) through (2,0,0) with the center at (10,0,0) and a reach of 5, `nearest` is 10 and
// the piece goes from x = 5 to x = 15.
void KvGiGeometrySimplifier::addUnbounded(const KvGePoint3d& first, const KvGePoint3d& second, bool isRay) {
  const KvGeVector3d direction = second - first;
  const KvGeVector2d seen = direction.convert2d();
  // A line along z shrinks to a point in the xy plane, so its length and position are measured in
  // space instead.
  const bool isSeenFromItsEnd = seen.length() <= 1e-12 * direction.length();
  const double length = isSeenFromItsEnd ? direction.length() : seen.length();
  // Equal points give no direction. The negated test also stops a length that is not a number.
  if (!(length > 0) || !std::isfinite(length)) return;
  const KvGeVector3d toCenter = m_reachCenter - first;
  const double nearest =
      isSeenFromItsEnd ? toCenter.dotProduct(direction) / length : toCenter.convert2d().dotProduct(seen) / length;
  // A ray must not begin before its start, so `from` is at least 0. If the reach lies wholly
  // behind the start, `to` is not above 0 and nothing is drawn.
  const double from = isRay ? std::max(nearest - m_reach, 0.0) : nearest - m_reach, to = nearest + m_reach;
  if (!(from < to)) return;
  const KvGePoint3d line[] = {first + direction * (from / length), first + direction * (to / length)};
  addLine(line);
}

// --- curves

double KvGiGeometrySimplifier::heightOfChords(const KvGeEllipArc3d& arc) const { // the largest one allowed
  // Without a positive deviation the height depends on the larger radius and the sweep, which
  // counts up to 2 radians. A full circle of radius 10 gets 10 * 2 / 1000 = 0.02, an arc of 0.5
  // radians gets 0.005.
  const double height = m_pDeviation ? m_pDeviation->deviation(kDeviationOfArcs, arc.center()) : 0;
  if (height > 0) return height;
  return std::max(arc.a().length(), arc.b().length()) * std::min(std::abs(arc.endAng() - arc.startAng()), 2.0) / 1000;
}

// The angles at which the chords of the edges begin and end. `arc` bends at least as much as each edge. Very large
// curves would need too many chords. They are only drawn exactly as far as unbounded lines are drawn.
std::vector<double> KvGiGeometrySimplifier::anglesOfChords(const KvGeEllipArc3d& arc,
                                                           const std::vector<Edge>& edges) const {
  const double height = heightOfChords(arc);
  KvArray<KvGePoint3d> points;
  arc.getSamplePoints(height, points);
  // Only the number of samples matters here. The angles are spread evenly over the sweep, so at
  // least two samples are needed.
  const KvUInt32 count = points.size() - 1;
  const double step = (arc.endAng() - arc.startAng()) / count;
  // Measures the bow between chord and edge at the middle angle, in the xy plane. The bow is added
  // to the reach because the curve may come that much closer to the center than its chord.
  const auto isSeenAndTooHigh = [&](const Edge& edge, double start) {
    const KvGeLineSeg2d chord(edge(start).convert2d(), edge(start + step).convert2d());
    const double bow = chord.distanceTo(edge(start + step / 2).convert2d());
    return bow > height && chord.distanceTo(m_reachCenter.convert2d()) <= m_reach + bow;
  };
  std::vector<double> angles;
  for (KvUInt32 i = 0; i < count; ++i) {
    const double start = arc.startAng() + step * i;
    angles.push_back(start);
    // Fewer samples than the maximum mean that the limit did not coarsen the chords, so no step
    // needs splitting.
    if (points.size() < KvGeEllipArc3d::kMostSamplePoints ||
        std::ranges::none_of(edges, [&](const Edge& edge) { return isSeenAndTooHigh(edge, start); }))
      continue;
    KvArray<KvGePoint3d> finer;
    KvGeEllipArc3d(arc.center(), arc.a(), arc.b(), start, start + step).getSamplePoints(height, finer);
    // Leaves out both ends of the finer samples: `start` is already stored and the next step adds
    // the other. With 5 finer samples, the angles at 1/4, 2/4 and 3/4 of the step are added.
    for (KvUInt32 k = 1; k + 1 < finer.size(); ++k) angles.push_back(start + step * k / (finer.size() - 1));
  }
  // Taken from the arc itself, so that rounding in the steps cannot move the end.
  angles.push_back(arc.endAng());
  return angles;
}

KvGiGeometrySimplifier::Line KvGiGeometrySimplifier::chordsOf(const KvGeEllipArc3d& arc) const {
  KvArray<KvGePoint3d> points;
  arc.getSamplePoints(heightOfChords(arc), points);
  if (points.size() < KvGeEllipArc3d::kMostSamplePoints) return {points.begin(), points.end()};
  Line line;
  for (const double angle : anglesOfChords(arc, {[&](double at) { return arc.evalPoint(at); }}))
    line.push_back(arc.evalPoint(angle));
  // The end stays exactly the sampled one, whichever way the chords were found.
  line.back() = points.last();
  return line;
}

void KvGiGeometrySimplifier::ellipArcProc(const KvGeEllipArc3d& arc, KvGiArcType type, const KvGeVector3d& extrusion) {
  Line line = chordsOf(arc);
  // A full turn has no corners, so its extrusion gets no edges, and the type of the arc makes no
  // difference.
  if (isFullTurn(arc)) return addArea(line, extrusion, isFilling(), {});
  Line corners = {line.front(), line.back()};
  if (type == kArcOpen) return addExtrudedLine(line, extrusion, corners);
  if (type == kArcSector) {
    line.push_back(arc.center());
    corners.push_back(arc.center());
  }
  // `corners` stays open on purpose: each entry is a different point and gets its own edge.
  close(line);
  addArea(line, extrusion, isFilling(), corners);
}

void KvGiGeometrySimplifier::plineProc(const KvGiPolyline& polyline, const KvGeMatrix3d& transform, KvUInt32 first,
                                       KvUInt32 end, const KvGeVector3d& extrusion) {
  Line line, corners; // the chords of arcs meet without an edge
  // Puts out the thin line collected so far. It has to run before each wide segment, to keep the
  // order of drawing, and once after the last segment.
  const auto finishLine = [&] {
    if (!line.empty()) addExtrudedLine(line, extrusion, corners);
    line.clear();
    corners.clear();
  };
  for (KvUInt32 i = first; i < end; ++i) {
    const KvGiPolyline::Vertex& vertex = polyline.vertices[i];
    if (vertex.startWidth != 0 || vertex.endWidth != 0) {
      finishLine();
      addWideSegment(polyline, i, transform, extrusion);
      continue;
    }
    if (line.empty()) corners = line = {transform * polyline.startOf(i)};
    if (const auto arc = polyline.arcOf(i)) {
      const Line chords = chordsOf(KvGeEllipArc3d(*arc).transformBy(transform));
      // The first and last chord points are dropped in favour of the transformed vertices, so that
      // neighbouring segments meet in exactly the same point.
      line.insert(line.end(), chords.begin() + 1, chords.end() - 1);
    }
    line.push_back(transform * polyline.endOf(i));
    corners.push_back(line.back());
  }
  finishLine();
}

void KvGiGeometrySimplifier::addWideSegment(const KvGiPolyline& polyline, KvUInt32 segment,
                                            const KvGeMatrix3d& transform, const KvGeVector3d& extrusion) {
  const auto arc = polyline.arcOf(segment);
  Line outline = arc ? outlineOfWideArc(polyline, segment, *arc, transform) : Line();
  if (!arc)
    for (const KvGePoint3d& corner : polyline.cornersOf(segment)) outline.push_back(transform * corner);
  // The outline runs along one side and back along the other, both with equally many points. The
  // real corners are therefore the first and last point of each half; for a straight segment these
  // are all 4 points.
  const size_t half = outline.size() / 2;
  const Line corners = {outline.front(), outline[half - 1], outline[half], outline.back()};
  close(outline);
  // Without a draw context wide segments are filled, although isFilling() would say no.
  addArea(outline, extrusion, !m_pDrawContext || m_pDrawContext->context()->fillMode(), corners);
}

// The edge bends most where it is farthest from the center, and more if the width changes.
KvGiGeometrySimplifier::Line KvGiGeometrySimplifier::outlineOfWideArc(const KvGiPolyline& polyline, KvUInt32 segment,
                                                                      const KvGeCircArc3d& arc,
                                                                      const KvGeMatrix3d& transform) const {
  const KvGiPolyline::Vertex& vertex = polyline.vertices[segment];
  const KvGeEllipArc3d middle(arc);
  const double change = vertex.endWidth - vertex.startWidth;
  const double outside = std::max(vertex.startWidth, vertex.endWidth) / 2 + std::abs(change) / arc.endAng();
  // Scales the middle arc up to a curve that bends at least as much as the edges. With radius 10
  // and a constant width of 2, `outside` is 1 and the scale 1.1.
  const double size = 1 + outside / arc.radius();
  const KvGeEllipArc3d outermost(arc.center(), middle.a() * size, middle.b() * size, middle.startAng(),
                                 middle.endAng());
  // Makes the function for one edge, 1 for outer and -1 for inner. The width changes evenly with
  // the angle: from 2 to 4 it is 3 halfway, so the edge lies 1.5 from the middle. `side` is copied
  // because it ends when this call returns, while the function lives on.
  const auto edge = [&](double side) {
    return [&, side](double angle) {
      const KvGePoint3d point = middle.evalPoint(angle);
      const KvGeVector3d outwards = (point - arc.center()).normal(KvGeContext::gZeroTol);
      return transform * (point + outwards * (side * (vertex.startWidth + change * angle / arc.endAng()) / 2));
    };
  };
  const auto outer = edge(1), inner = edge(-1);
  Line left, right;
  // Both edges use the same angles, so their points face each other and the two halves of the
  // outline are equally long.
  for (const double angle : anglesOfChords(KvGeEllipArc3d(outermost).transformBy(transform), {outer, inner})) {
    left.push_back(outer(angle));
    right.push_back(inner(angle));
  }
  left.insert(left.end(), right.rbegin(), right.rend());
  return left;
}

// --- text

void KvGiGeometrySimplifier::textProc(const KvGeMatrix3d& transform, const KvGeVector3d& extrusion,
                                      const KvGiTextStyle& style, const KvChar* text, int length, KvUInt32 flags) {
  const KvStaticRxObject<KvGiContext> plain;
  const KvGiContext* context = m_pDrawContext ? m_pDrawContext->context() : &plain;
  // While selecting, the box around the text stands for it and counts as filled whatever
  // isFilling() says. Text without extent adds nothing.
  if (m_pDrawContext && m_pDrawContext->isSelecting()) {
    KvGePoint3d min, max;
    context->textExtentsBox(style, text, length, flags, min, max);
    const KvGePoint3d corners[] = {min, {max.x, min.y, 0}, max, {min.x, max.y, 0}, min};
    Line box;
    for (const KvGePoint3d& corner : corners) box.push_back(transform * corner);
    if (min != max) addArea(box, extrusion, true, box);
    return;
  }
  context->drawText(*this, transform, extrusion, style, text, length, flags);
}

// --- surfaces

void KvGiGeometrySimplifier::meshProc(Points vertices, KvInt32 columns) {
  // The vertices lie row by row, `columns` in each, so `columns` must not be 0.
  const size_t width = static_cast<size_t>(columns), height = vertices.size() / width;
  if (isFilling() && width > 1 && height > 1) {
    for (size_t i = 0; i + width < vertices.size(); ++i) {
      const KvGePoint3d face[] = {vertices[i], vertices[i + 1], vertices[i + width + 1], vertices[i + width]};
      if ((i + 1) % width != 0) addPolygon(face);
    }
    return;
  }
  for (size_t row = 0; row < height; ++row) addLine(vertices.subspan(row * width, width));
  // With a single row, the lines along the columns would be mere points.
  for (size_t column = 0; column < width && height > 1; ++column) {
    Line line;
    for (size_t row = 0; row < height; ++row) line.push_back(vertices[row * width + column]);
    addLine(line);
  }
}

// A filled face and its holes become one polygon, which goes from its first corner to each hole and back.
void KvGiGeometrySimplifier::shellProc(Points vertices, std::span<const KvInt32> faceList) {
  const bool isFilled = isFilling();
  // Collects the current face with its holes until the next face begins or the list ends.
  Line face;
  const auto finishFace = [&] {
    if (face.size() > 3) addPolygon({face.data(), face.size() - 1}); // the last point is the first one again
    face.clear();
  };
  for (size_t i = 0; i < faceList.size();) {
    // Each ring is a count followed by that many indices, and a negative count marks a hole in the
    // face before it. In {4, 0, 1, 2, 3, -3, 4, 5, 6} a square is followed by a triangular hole.
    const bool isHole = faceList[i] < 0;
    const size_t count = static_cast<size_t>(std::abs(faceList[i]));
    Line ring;
    for (const KvInt32 index : faceList.subspan(i + 1, count)) ring.push_back(vertices[index]);
    i += count + 1;
    if (ring.empty()) continue;
    close(ring);
    if (!isFilled) {
      addLine(ring);
    } else if (isHole && !face.empty()) {
      // The closed hole is followed by the first corner of the face, which leads back along the
      // same way. A square with a triangular hole has 5 + 4 + 1 = 10 points, of which finishFace
      // passes on 9.
      append(face, ring);
      face.push_back(KvGePoint3d(face.front()));
    } else {
      // A new face puts out the previous one. A hole without a face before it is treated as a
      // face.
      finishFace();
      face = std::move(ring);
    }
  }
  finishFace();
}
