// How the vectorizer converts the shapes of drawables to the few kinds that a sink receives.
#include "Ge/KvGeEllipArc3d.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiClipBoundary.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiPolyline.h"
#include "Gi/KvGiTextStyle.h"
#include "KvScopedValue.h"
#include <algorithm>
#include <numbers>

namespace {

constexpr double kFullTurn = 2 * std::numbers::pi;

// Returns the longest start of the list that consists of complete faces. Each face is a count,
// whose sign is ignored here, followed by that many vertex numbers. With 3 vertices, {3, 0, 1, 2,
// 4, 0, 1} gives the first four entries: the second face announces 4 numbers, but only 2 follow.
std::span<const KvInt32> wholeFaces(std::span<const KvInt32> list, KvInt32 numVertices) {
  const auto isVertex = [=](KvInt32 number) { return number >= 0 && number < numVertices; };
  size_t end = 0;
  while (end < list.size()) {
    // Widened first, because the absolute value of the lowest KvInt32 does not fit in a KvInt32.
    const size_t count = static_cast<size_t>(std::abs(KvInt64{list[end]}));
    // The size test has to come first, as it keeps subspan within the list. It uses >= because the
    // count itself takes one of the remaining entries.
    if (count >= list.size() - end || !std::ranges::all_of(list.subspan(end + 1, count), isVertex)) break;
    end += count + 1;
  }
  return list.first(end);
}

} // namespace

// --- transforms

void KvGiBaseVectorizer::setOutputTransform(const KvGeMatrix3d& fromWorld) {
  // Transforms that are already pushed keep the product they were stored with, so this affects
  // them only once they are popped and pushed again.
  m_pWorldToOutput = std::make_unique<KvGeMatrix3d>(fromWorld);
}

KvGeMatrix3d KvGiBaseVectorizer::getModelToWorldTransform() const {
  return m_transforms.empty() ? KvGeMatrix3d::kIdentity : m_transforms.back().toWorld;
}

const KvGeMatrix3d& KvGiBaseVectorizer::modelToOutput() const {
  if (!m_transforms.empty()) return m_transforms.back().toOutput;
  return m_pWorldToOutput ? *m_pWorldToOutput : KvGeMatrix3d::kIdentity;
}

// The new matrix is multiplied on the right, so it is applied to points before the outer ones.
// Both products are stored, which saves multiplying for every shape.
void KvGiBaseVectorizer::pushModelTransform(const KvGeMatrix3d& matrix) {
  const KvGeMatrix3d toWorld = m_transforms.empty() ? matrix : m_transforms.back().toWorld * matrix;
  m_transforms.push_back({toWorld, m_pWorldToOutput ? *m_pWorldToOutput * toWorld : toWorld});
}

void KvGiBaseVectorizer::popModelTransform() {
  if (!m_transforms.empty()) m_transforms.pop_back();
}

// Without any transform, the result is a view of the caller's own array and nothing is copied.
inline KvGiGeometrySink::Points KvGiBaseVectorizer::toOutput(size_t count, const KvGePoint3d* points) {
  return m_transforms.empty() && !m_pWorldToOutput ? KvGiGeometrySink::Points(points, count) : moved(count, points);
}

// The result points into m_transformedPoints, which the next call overwrites, so a sink has to
// copy what it wants to keep.
KvGiGeometrySink::Points KvGiBaseVectorizer::moved(size_t count, const KvGePoint3d* points) {
  const KvGeMatrix3d& matrix = modelToOutput();
  // The buffer grows but does not shrink, so it can be longer than count; the returned span
  // carries the real length.
  if (m_transformedPoints.size() < count) m_transformedPoints.resize(count);
  const KvGeVector3d move = matrix.translation();
  // A vector is multiplied without the translation, which is therefore added separately.
  for (size_t i = 0; i < count; ++i) m_transformedPoints[i] = (matrix * points[i].asVector() + move).asPoint();
  return {m_transformedPoints.data(), count};
}

// A zero vector means no extrusion. The normal is brought to unit length first, so (0, 0, 2) with
// thickness 3 gives (0, 0, 3) before the transform to output.
inline KvGeVector3d KvGiBaseVectorizer::extrusionAlong(const KvGeVector3d* normal) const {
  if (!normal || thickness() == 0) return {};
  return modelToOutput() * (normal->normal(KvGeContext::gZeroTol) * thickness());
}

// --- clip boundaries

void KvGiBaseVectorizer::pushClipBoundary(const KvGiClipBoundary* boundary, const KvGiAbstractClipBoundary* other) {
  // A singular matrix has no inverse, so such a boundary is treated like a missing one and gets an
  // empty clip.
  const bool isUsable = boundary && !boundary->toClipSpace.isSingular(KvGeContext::gZeroTol);
  if (isUsable) {
    const KvGeMatrix3d clipToModel = boundary->inverseBlock * boundary->toClipSpace.inverse();
    // The outline goes to the sink before the clip is pushed, so the boundary does not clip its
    // own outline.
    if (boundary->drawBoundary) drawClipOutline(*boundary, clipToModel);
    m_pSink->pushClip(*boundary, other, modelToOutput() * clipToModel);
  } else { // popClipBoundary will still be called
    m_pSink->pushClip({}, nullptr, {});
  }
  // Counted for the unusable boundary too, so that each pop matches one push. The destructor of
  // Node pops whatever a drawable has left behind.
  ++m_numClips;
}

void KvGiBaseVectorizer::popClipBoundary() {
  if (m_numClips == 0) return;
  --m_numClips;
  m_pSink->popClip();
}

void KvGiBaseVectorizer::drawClipOutline(const KvGiClipBoundary& boundary, const KvGeMatrix3d& clipToModel) {
  std::vector<KvGePoint3d> outline;
  for (const KvGePoint2d& point : boundary.points) outline.emplace_back(point, 0);
  // Two points are opposite corners of a rectangle: (0, 0) and (4, 3) become (0, 0), (0, 3), (4,
  // 3), (4, 0).
  if (outline.size() == 2) {
    const KvGePoint3d a = outline[0], b = outline[1];
    outline = {a, {a.x, b.y, 0}, b, {b.x, a.y, 0}};
  }
  for (KvGePoint3d& point : outline) point.transformBy(clipToModel);
  polygon(static_cast<KvInt32>(outline.size()), outline.data());
}

// --- straight shapes

void KvGiBaseVectorizer::polyline(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d* normal,
                                  KvInt32 marker) {
  if (count > 0 && isGeometryWanted()) m_pSink->polylineProc(toOutput(count, points), extrusionAlong(normal), marker);
}

void KvGiBaseVectorizer::polygon(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d* normal) {
  if (count > 0 && isGeometryWanted()) m_pSink->polygonProc(toOutput(count, points), extrusionAlong(normal));
}

void KvGiBaseVectorizer::worldLine(const KvGePoint3d ends[2]) {
  // The ends are already in world coordinates, so the pushed model transforms are bypassed and
  // only the output transform applies.
  const KvGeMatrix3d& matrix = m_pWorldToOutput ? *m_pWorldToOutput : KvGeMatrix3d::kIdentity;
  const KvGePoint3d line[] = {matrix * ends[0], matrix * ends[1]};
  if (isGeometryWanted()) m_pSink->polylineProc(line, {}, -1);
}

void KvGiBaseVectorizer::xline(const KvGePoint3d& first, const KvGePoint3d& second) {
  if (isGeometryWanted()) m_pSink->xlineProc(modelToOutput() * first, modelToOutput() * second);
}

void KvGiBaseVectorizer::ray(const KvGePoint3d& start, const KvGePoint3d& through) {
  if (isGeometryWanted()) m_pSink->rayProc(modelToOutput() * start, modelToOutput() * through);
}

// --- circles and arcs

void KvGiBaseVectorizer::ellipArc(const KvGeEllipArc3d& arc, KvGiArcType type) {
  // Taken from the arc before it is transformed, because extrusionAlong applies the transform
  // itself.
  const KvGeVector3d normal = arc.a().crossProduct(arc.b());
  if (isGeometryWanted())
    m_pSink->ellipArcProc(KvGeEllipArc3d(arc).transformBy(modelToOutput()), type, extrusionAlong(&normal));
}

void KvGiBaseVectorizer::circle(const KvGePoint3d& center, double radius, const KvGeVector3d& normal) {
  // On a full circle the start point is arbitrary, so any vector perpendicular to the normal will
  // do.
  circularArc(center, radius, normal, normal.perpVector(), kFullTurn);
}

void KvGiBaseVectorizer::circle(const KvGePoint3d& first, const KvGePoint3d& second, const KvGePoint3d& third) {
  // Fails when no circle passes through the points, for example when they lie on one line. The
  // call below then fails in the same way and draws a polyline through them.
  if (KvGeCircArc3d arc; arc.set(first, second, third)) return circle(arc.center(), arc.radius(), arc.normal());
  circularArc(first, second, third);
}

void KvGiBaseVectorizer::circularArc(const KvGePoint3d& center, double radius, const KvGeVector3d& normal,
                                     const KvGeVector3d& startVector, double sweep, KvGiArcType type) {
  ellipArc(KvGeEllipArc3d(KvGeCircArc3d(center, normal, startVector, radius, 0, sweep)), type);
}

void KvGiBaseVectorizer::circularArc(const KvGePoint3d& start, const KvGePoint3d& middle, const KvGePoint3d& end,
                                     KvGiArcType type) {
  if (KvGeCircArc3d arc; arc.set(start, middle, end)) return ellipArc(KvGeEllipArc3d(arc), type);
  const KvGePoint3d points[] = {start, middle, end};
  polyline(3, points);
}

void KvGiBaseVectorizer::pline(const KvGiPolyline& polyline, KvUInt32 first, KvUInt32 end) {
  // A single vertex is drawn as a polyline of one point, moved from the plane of the polyline to
  // model coordinates.
  if (polyline.vertices.size() == 1 && first == 0) {
    const KvGePoint3d dot = KvGeMatrix3d::planeToWorld(polyline.normal) * polyline.startOf(0);
    return this->polyline(1, &dot, &polyline.normal);
  }
  // An end of 0 stands for the last segment, and end itself is excluded: with 5 segments, first =
  // 2 and end = 0 draw segments 2, 3 and 4.
  end = end == 0 ? polyline.numSegments() : std::min(end, polyline.numSegments());
  if (first >= end || !isGeometryWanted()) return;
  const KvGeMatrix3d transform = modelToOutput() * KvGeMatrix3d::planeToWorld(polyline.normal);
  m_pSink->plineProc(polyline, transform, first, end, extrusionAlong(&polyline.normal));
}

// --- text

void KvGiBaseVectorizer::text(const KvGePoint3d& position, const KvGeVector3d& normal, const KvGeVector3d& direction,
                              const KvChar* text, int length, bool raw, const KvGiTextStyle* style) {
  if (!isGeometryWanted()) return;
  // The method calls itself once with the default style of the context, which lives in this block
  // until that call is done. A size of 0 would make the text vanish, so it becomes 1.
  if (!style) {
    KvGiTextStyle standard;
    m_pContext->getDefaultTextStyle(standard);
    if (standard.textSize() == 0) standard.setTextSize(1);
    return this->text(position, normal, direction, text, length, raw, &standard);
  }
  // Both vectors get unit length, so they give the text its orientation and leave its size to the
  // style.
  const KvGeVector3d z = normal.normal(KvGeContext::gZeroTol), x = direction.normal(KvGeContext::gZeroTol);
  const KvGeMatrix3d place = KvGeMatrix3d().setCoordSystem(position, x, z.crossProduct(x), z);
  const struct AtEnd { // after m_pTextStyle is restored
    ~AtEnd() { vectorizer.onTraitsModified(); }
    KvGiBaseVectorizer& vectorizer;
  } atEnd{*this};
  // Declared after atEnd and so destroyed before it, which gives the order that atEnd needs.
  const KvScopedValue<const KvGiTextStyle*> drawn(m_pTextStyle, style);
  // The stroke depends on m_pTextStyle, so a stroke resolved for other geometry must not be used
  // for the text, nor the other way round.
  onTraitsModified();
  m_pSink->textProc(modelToOutput() * place, extrusionAlong(&normal), *style, text, length,
                    raw ? KvUInt32{KvGiContext::kRawText} : 0);
}

void KvGiBaseVectorizer::text(const KvGePoint3d& position, const KvGeVector3d& normal, const KvGeVector3d& direction,
                              double height, double widthFactor, double oblique, const KvString& text) {
  // The font and all else that is not set here come from the default style.
  KvGiTextStyle style;
  m_pContext->getDefaultTextStyle(style);
  style.setTextSize(height);
  style.setXScale(widthFactor);
  style.setObliquingAngle(oblique);
  this->text(position, normal, direction, text.c_str(), text.getLength(), false, &style);
}

// --- surfaces

void KvGiBaseVectorizer::mesh(KvInt32 rows, KvInt32 columns, const KvGePoint3d* vertices) {
  // The factors are widened before they are multiplied: 50000 by 50000 vertices would overflow a
  // KvInt32.
  if (rows > 0 && columns > 0 && isGeometryWanted())
    m_pSink->meshProc(toOutput(size_t(rows) * size_t(columns), vertices), columns);
}

void KvGiBaseVectorizer::shell(KvInt32 count, const KvGePoint3d* vertices, KvInt32 listSize, const KvInt32* faceList) {
  if (count > 0 && listSize > 0 && isGeometryWanted())
    m_pSink->shellProc(toOutput(count, vertices), wholeFaces({faceList, size_t(listSize)}, count));
}
