/*
 * Replaces an inverted clip by a ring, an ordinary polygon that covers the area between a frame
 * and the outline, and finds the way back. calcExtentsForSpatialFilter determines a frame from
 * what an object draws. kvdbComputeInvertedClip joins frame and outline by a narrow slit, so that
 * one closed line runs round both: Bridge chooses the place, slitWidth the width, and findCut the
 * point where the second side of the slit ends. The round-trip record keeps outline and ring
 * together, and kvdbComposeInvertedClip returns one of them if the points at hand match the other.
 */
#include "InvertedClip.h"

#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "Dictionaries/RoundTripRecord.h"
#include "Gi/KvGiClipBoundary.h"
#include "Gi/KvGiFastExtCalc.h"
#include "GiContextForDbDatabase.h"
#include <algorithm>
#include <cmath>

using Outline = KvArray<KvGePoint2d>;

// --- the ring

namespace {

// A point of the outline and the side of the frame that is nearest to it. Nothing of the outline lies between them, so
// the slit can be cut there.
struct Bridge {
  // Compares the distances of all corners to the four sides. In a frame from (0, 0) to (10, 10)
  // the corner (3, 9) is 1 away from the upper side, which gives axis 1, side 10 and opposite 0.
  // The frame must contain the outline, otherwise the nearest side could cut through it.
  Bridge(const Outline& outline, const KvGeExtents2d& frame) {
    double nearest = INFINITY;
    for (KvUInt32 i = 0; i < outline.size(); ++i)
      for (const unsigned a : {0u, 1u})
        for (const bool low : {true, false}) {
          const double end = (low ? frame.minPoint() : frame.maxPoint())[a], distance = std::abs(outline[i][a] - end);
          // Of equal distances the first one found is kept.
          if (distance >= nearest) continue;
          nearest = distance;
          vertex = i;
          axis = a;
          side = end;
          opposite = (low ? frame.maxPoint() : frame.minPoint())[a];
        }
  }
  double along(const KvGePoint2d& point) const { return point[1 - axis]; } // the position along the side
  // Builds a point from its position across and along the side. With axis 1, at(10, 3) is the
  // point (3, 10).
  KvGePoint2d at(double across, double along) const {
    return axis == 0 ? KvGePoint2d(across, along) : KvGePoint2d(along, across);
  }

  // An index into the outline given to the constructor, so it holds only while the corners of that
  // outline stay the same.
  KvUInt32 vertex = 0;
  unsigned axis = 0; // perpendicular to the side
  double side = 0, opposite = 0;
};

// The slit is narrower if other corners lie closer to its end, so that it cuts off none of them.
double slitWidth(const Outline& outline, const Bridge& bridge) {
  // This is the greatest width. A corner that lies 2e-5 beside the end of the slit reduces it to
  // 1e-5. Corners at the same position along the side do not count, since they would make the
  // width 0.
  double width = 4e-5;
  for (const KvGePoint2d& point : outline)
    if (const double offset = std::abs(bridge.along(point) - bridge.along(outline[bridge.vertex])); offset > 0)
      width = std::min(width, offset / 2);
  return width;
}

// Where the second side of the slit meets the outline: on the edge to the next or the previous corner.
struct Cut {
  KvGePoint2d point;
  double direction = 0; // from the first side of the slit to the second: 1 or -1; 0 if there is no such edge
  bool isForward = true;
};

// Goes from the corner of the bridge along both of its edges until the position along the side has
// changed by the width. If both edges lead to the same side of the slit, the point nearer to the
// frame is the right one, because the slit would cross that edge on its way to the other.
Cut findCut(const Outline& outline, const Bridge& bridge, double width) {
  const KvUInt32 count = outline.size();
  const KvGePoint2d start = outline[bridge.vertex];
  Cut best;
  double nearest = INFINITY;
  for (const bool isForward : {true, false}) {
    const KvGePoint2d end = outline[(bridge.vertex + (isForward ? 1 : count - 1)) % count];
    const double length = bridge.along(end) - bridge.along(start);
    // This edge runs parallel to the slit and never reaches its second side.
    if (length == 0) continue;
    // The share is at most one half, because slitWidth allows no more than half the offset of any
    // corner. The point therefore lies on the edge.
    const double share = width / std::abs(length);
    const KvGePoint2d point = start + (end - start) * share;
    const double distance = std::abs(point[bridge.axis] - bridge.side);
    if (distance >= nearest) continue;
    nearest = distance;
    best = {point, length > 0 ? 1.0 : -1.0, isForward};
  }
  return best;
}

// Only exactly equal neighbours are merged, and the last point counts as a neighbour of the first.
// A, A, B, A becomes A, B.
Outline withoutRepeated(Outline points) {
  const auto isSame = [](const KvGePoint2d& a, const KvGePoint2d& b) { return a.x == b.x && a.y == b.y; };
  KvGePoint2d* const first = points.begin();
  auto count = static_cast<KvUInt32>(std::unique(first, points.end(), isSame) - first);
  while (count > 1 && isSame(first[0], first[count - 1])) --count;
  points.resize(count);
  return points;
}

} // namespace

// Returns false and leaves the ring as it is if a coordinate is not finite, if too few corners
// remain, or if both edges at the bridge run parallel to the slit.
bool kvdbComputeInvertedClip(const Outline& points, const KvGeExtents2d& frame, Outline& ring) {
  if (!std::ranges::all_of(points, [](const KvGePoint2d& p) { return std::isfinite(p.x) && std::isfinite(p.y); }))
    return false;
  Outline outline = withoutRepeated(points);
  // Two points are opposite corners of a rectangle. (0, 0) and (4, 2) become (0, 2), (4, 2), (4,
  // 0), (0, 0).
  if (outline.size() == 2) {
    const KvGePoint2d a = outline[0], b = outline[1];
    outline = {{a.x, b.y}, b, {b.x, a.y}, a};
  }
  if (outline.size() < 3) return false;

  // The frame is enlarged if the outline extends beyond it, as Bridge requires.
  KvGeExtents2d all = frame;
  all.addPoints(outline);
  const Bridge bridge(outline, all);
  const double width = slitWidth(outline, bridge);
  const Cut cut = findCut(outline, bridge, width);
  if (cut.direction == 0) return false;

  // The ring starts at the cut and goes round the outline away from the bridge, so that it ends at
  // the corner of the bridge. With four corners and the bridge at 2 the order is 3, 0, 1, 2
  // forward and 1, 0, 3, 2 backward.
  ring = {cut.point};
  const KvUInt32 count = outline.size();
  for (KvUInt32 i = 1; i <= count; ++i) ring.append(outline[(bridge.vertex + (cut.isForward ? i : count - i)) % count]);
  const double start = bridge.along(outline[bridge.vertex]);
  const double low = all.minPoint()[1 - bridge.axis], high = all.maxPoint()[1 - bridge.axis];
  // The frame is followed away from the second side of the slit, so that this side is reached
  // last. For the corner (3, 9) in a frame from 0 to 10 with direction 1 the points are (3, 10),
  // (0, 10), (0, 0), (10, 0), (10, 10) and then (3 + width, 10).
  const double first = cut.direction > 0 ? low : high, last = cut.direction > 0 ? high : low;
  ring.append(bridge.at(bridge.side, start));
  ring.append(bridge.at(bridge.side, first));
  ring.append(bridge.at(bridge.opposite, first));
  ring.append(bridge.at(bridge.opposite, last));
  ring.append(bridge.at(bridge.side, last));
  ring.append(bridge.at(bridge.side, start + cut.direction * width));
  // If the corner of the bridge lies on the frame, the slit has no length there and the points at
  // its end are repeated.
  ring = withoutRepeated(ring);
  return true;
}

// --- the round-trip record

namespace {

constexpr KvChar kOutline[] = L"ACAD_INVERTEDCLIP_ROUNDTRIP", kRing[] = L"ACAD_INVERTEDCLIP_ROUNDTRIP_COMPARE";
constexpr int kPointCode = 10;

void writePoints(KvRoundTripWriter& out, const KvChar* key, const Outline& points) {
  out.key(key);
  for (const KvGePoint2d& point : points) out.value(kPointCode, KvGePoint3d(point, 0));
}

// Returns no points if the key is missing, which makes kvdbComposeInvertedClip fail.
Outline readPoints(KvRoundTripReader& in, const KvChar* key) {
  Outline points;
  if (!in.key(key)) return points;
  for (KvGePoint3d point; in.value(kPointCode, point);) points.append(point.convert2d());
  in.skipGroup();
  return points;
}

} // namespace

bool kvdbDecomposeInvertedClip(KvDbObject* filter, KvDb::SaveType, KvDb::DwgVersion, const Outline& outline,
                               const Outline& ring) {
  if (outline.size() < 2 || ring.size() < 3) return false;
  KvRoundTripWriter out(filter);
  writePoints(out, kOutline, outline);
  writePoints(out, kRing, ring);
  out.append();
  return true;
}

// The result is changed only on success.
bool kvdbComposeInvertedClip(KvDbObject* filter, KvDb::SaveType, KvDb::DwgVersion, const Outline* other,
                             bool wantsOutline, Outline& result) {
  KvRoundTripReader in(filter);
  Outline wanted = readPoints(in, kOutline), compared = readPoints(in, kRing);
  in.finish();
  // Without wantsOutline the roles are exchanged: the points are compared with the stored outline,
  // and the ring is the result.
  if (!wantsOutline) wanted.swap(compared);
  const auto areEqual = [](const KvGePoint2d& a, const KvGePoint2d& b) { return a.isEqualTo(b); };
  if (!other || wanted.isEmpty() || !std::ranges::equal(*other, compared, areEqual)) return false;
  result = wanted;
  return true;
}

// --- the frame

namespace {

// Notes during drawing whether something has no extents that could be relied on. The flag is never
// reset, so one such object is enough.
class KvGiFastExtCalcForSpatialFilter : public KvGiFastExtCalc {
public:
  void draw(const KvGiDrawable* drawable) override {
    // The reference is still drawn by the base class afterwards, so that whatever it does show
    // counts as well.
    if (const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(drawable); !reference.isNull())
      isUnbounded |= isUnknown(KvDbBlockTableRecord::cast(reference->blockTableRecord().openObject()));
    KvGiFastExtCalc::draw(drawable);
  }
  void xline(const KvGePoint3d&, const KvGePoint3d&) override { isUnbounded = true; }
  void ray(const KvGePoint3d&, const KvGePoint3d&) override { isUnbounded = true; }
  bool isUnbounded = false;

private:
  static bool isUnknown(const KvDbBlockTableRecordPtr& block) { // the xref may be loaded in another program
    return !block.isNull() && block->isFromExternalReference() && !block->xrefDatabase();
  }
};

} // namespace

KvGeExtents2d calcExtentsForSpatialFilter(const KvDbObject* object, const KvGeMatrix3d& fromWorld,
                                          const KvGeExtents2d& outline) {
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(object->database(), false);
  KvStaticRxObject<KvGiFastExtCalcForSpatialFilter> calculator;
  calculator.setContext(&context);
  calculator.setOutputTransform(fromWorld);
  calculator.setAlwaysVisible(true); // another program may show what is hidden now
  calculator.draw(object);
  KvGeExtents3d drawn;
  calculator.getExtents(drawn);
  constexpr double kMargin = 0.05, kFar = 1e10;
  const auto limited = [&](const KvGePoint3d& point) {
    return KvGePoint2d(std::clamp(point.x, -kFar, kFar), std::clamp(point.y, -kFar, kFar));
  };
  KvGeExtents2d all = outline;
  // An object that draws nothing leaves the outline alone as the basis of the frame.
  if (drawn.isValidExtents()) all.addExt({limited(drawn.minPoint()), limited(drawn.maxPoint())});
  // An area of 100 by 40 gets 5 more on the left and right and 2 more above and below.
  const KvGeVector2d margin =
      calculator.isUnbounded ? KvGeVector2d(kFar, kFar) : (all.maxPoint() - all.minPoint()) * kMargin;
  return {all.minPoint() - margin, all.maxPoint() + margin};
}
