/*
 * Turns what an entity draws into new points, lines, polylines, circles and arcs. An entity is
 * drawn through a temporary vectorizer into a sink, which either makes pieces or adds up the drawn
 * length and area. A piece takes its properties from the draw context at the moment its shape
 * arrives, so pieces can be made only while that vectorizer is set. Clipping measures the entity
 * with and without the clip first, and makes pieces only if some of it, but not all, is hidden.
 */
#include "DrawnPieces.h"

#include "Blocks/DbBlockReferenceImpl.h"
#include "DbArc.h"
#include "DbCircle.h"
#include "DbDatabase.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbLinetypeTableRecord.h"
#include "DbPoint.h"
#include "DbPolyline.h"
#include "Ge/KvGeEllipArc3d.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiPathNode.h"
#include "Gi/KvGiTextStyle.h"
#include "GiContextForDbDatabase.h"
#include "Objects/ReferenceCheck.h"
#include "ResBuf.h"
#include <optional>

namespace {

using Points = std::span<const KvGePoint3d>;

// The normal of the plane in which the points lie; empty if there is no such plane.
std::optional<KvGeVector3d> normalOf(Points points) {
  // There must be at least one point.
  const KvGePoint3d& start = points[0];
  if (std::ranges::all_of(points, [&](const KvGePoint3d& point) { return point.z == start.z; }))
    return KvGeVector3d::kZAxis;
  // From here on the points differ in z, so the longest distance from the start is not zero. The
  // largest cross product belongs to the point farthest from that line, which gives the most exact
  // normal.
  KvGeVector3d longest, normal;
  for (const KvGePoint3d& point : points)
    if ((point - start).lengthSqrd() > longest.lengthSqrd()) longest = point - start;
  for (const KvGePoint3d& point : points)
    if (const KvGeVector3d across = longest.crossProduct(point - start); across.lengthSqrd() > normal.lengthSqrd())
      normal = across;
  constexpr double kTolerance = 1e-10;
  // The cross product is as long as the longest distance times the distance from the line. With a
  // longest distance of 100, points within 1e-8 of the line count as lying on it, and any
  // perpendicular will do.
  if (normal.length() <= kTolerance * longest.lengthSqrd()) normal = longest.perpVector(); // they lie on a line
  normal /= normal.length();
  // The distance from the origin counts too, because large coordinates are rounded more coarsely:
  // a shape of size 100 that starts 1e6 away may deviate by about 1e-4.
  const double most = kTolerance * (longest.length() + start.asVector().length());
  const auto isNear = [&](const KvGePoint3d& point) { return std::abs((point - start).dotProduct(normal)) <= most; };
  return std::ranges::all_of(points, isNear) ? std::optional(normal) : std::nullopt;
}

} // namespace

KvCmColor kvdbColorOf(KvUInt32 rgb) {
  const auto part = [rgb](int shift) { return static_cast<KvUInt8>(rgb >> shift); };
  // The lookup may answer an index whose color is only similar, so the index is used only if it
  // leads back to exactly the same RGB value.
  const KvUInt8 index = KvCmEntityColor::lookUpACI(part(16), part(8), part(0));
  KvCmColor color;
  if (KvCmEntityColor::lookUpRGB(index) == rgb)
    color.setColorIndex(index);
  else
    color.setRGB(part(16), part(8), part(0));
  return color;
}

// --- shapes

template<class Entity> KvSmartPtr<Entity> KvDrawnPieces::add() {
  // The piece is in the list before it has any geometry; the caller completes it through the
  // returned pointer.
  const KvSmartPtr<Entity> entity = Entity::createObject();
  setProperties(entity);
  entity->setThickness(0); // the sides of extruded shapes are drawn, too
  m_pieces.append(entity);
  return entity;
}

void KvDrawnPieces::polylineOut(KvInt32 count, const KvGePoint3d* points) {
  if (count == 1) {
    add<KvDbPoint>()->setPosition(points[0]);
  } else if (count == 2) {
    addLine(points[0], points[1]);
  } else {
    // A triangle arrives as A, B, C, A and becomes three vertices and the closed flag. The three
    // points A, B, A stay an open line there and back.
    const bool isClosed = count > 3 && points[0] == points[count - 1];
    addPolyline({points, points + count - isClosed}, isClosed);
  }
}

void KvDrawnPieces::polygonOut(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d&) {
  // An area is closed whether or not its first point is repeated at the end. The normal that was
  // passed is ignored, since addPolyline finds its own from the points.
  addPolyline({points, points + count - (count > 3 && points[0] == points[count - 1])}, true);
}

void KvDrawnPieces::addLine(const KvGePoint3d& start, const KvGePoint3d& end) {
  const KvDbLinePtr line = add<KvDbLine>();
  line->setStartPoint(start);
  line->setEndPoint(end);
}

void KvDrawnPieces::addPolyline(Points points, bool isClosed) {
  const std::optional<KvGeVector3d> normal = normalOf(points);
  if (!normal) {
    for (size_t i = 0; i + 1 < points.size(); ++i) addLine(points[i], points[i + 1]);
    // The loop has joined only neighbors, so a closed shape needs one more line: four points give
    // three lines if open and four if closed.
    return isClosed ? addLine(points.back(), points.front()) : void();
  }
  const KvDbPolylinePtr polyline = add<KvDbPolyline>();
  const KvGeMatrix3d toPlane = KvGeMatrix3d::worldToPlane(*normal);
  polyline->setNormal(*normal);
  // Vertices are stored in 2D in the plane's own coordinates. Their common z there is the
  // elevation, so the first point can supply it for all of them.
  polyline->setElevation((toPlane * points[0]).z);
  for (const KvGePoint3d& point : points) polyline->addVertex((toPlane * point).convert2d());
  polyline->setClosed(isClosed);
  // The linetype runs on across the vertices. Otherwise a curve drawn as many short segments would
  // start its dashes anew in each one.
  polyline->setLinetypeGenerated(true);
}

// --- taking apart what an entity draws

namespace {

class PiecesOfEntity : public KvDrawnPieces {
public:
  PiecesOfEntity(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) : KvDrawnPieces(pieces), m_entity(entity) {}

  void pushClip(const KvGiClipBoundary& boundary, const KvGiAbstractClipBoundary* other,
                const KvGeMatrix3d& fromClipSpace) override {
    // Under a clip an arc may be shown only in part, so ellipArcProc makes whole circles and arcs
    // only while this count is 0.
    ++m_numClips;
    KvDrawnPieces::pushClip(boundary, other, fromClipSpace);
  }
  void popClip() override {
    --m_numClips;
    KvDrawnPieces::popClip();
  }
  void ellipArcProc(const KvGeEllipArc3d& arc, KvGiArcType type, const KvGeVector3d& extrusion) override {
    const double sweep = arc.endAng() - arc.startAng();
    const bool isWhole = std::abs(std::abs(sweep) - 2 * std::numbers::pi) <= 1e-10;
    const bool isPlain = m_numClips == 0 && extrusion.lengthSqrd() == 0 && !drawContext()->isFilling();
    // The base class breaks up everything else into lines and areas. An arc closed by a chord or
    // by radii is among it, unless it is a full circle, because an arc entity would lose the
    // closing lines.
    if (!isPlain || !isCircular(arc) || (type != kArcOpen && !isWhole))
      return KvDrawnPieces::ellipArcProc(arc, type, extrusion);
    // An arc entity runs counterclockwise about its normal, so the normal is turned over for a
    // negative sweep, such as from 90 to 0 degrees.
    const KvGeVector3d normal = arc.a().crossProduct(arc.b()) * (sweep < 0 ? -1 : 1);
    isWhole ? placeAs(*add<KvDbCircle>(), arc, normal) : addArc(arc, normal);
  }
  // Unlike the text, its letters would follow the linetype and the lineweight of the layer.
  void textProc(const KvGeMatrix3d& transform, const KvGeVector3d& extrusion, const KvGiTextStyle& style,
                const KvChar* text, int length, KvUInt32 flags) override {
    // The base class sends the letters back through the other callbacks, which append to the same
    // list. So the pieces from this index on are those of this text.
    const KvUInt32 first = m_pieces.size();
    KvDrawnPieces::textProc(transform, extrusion, style, text, length, flags);
    for (KvUInt32 i = first; i < m_pieces.size(); ++i) {
      const KvDbEntityPtr piece = m_pieces[i];
      if (piece->database()) kvThrowIfFailed(piece->setLinetype(piece->database()->getLinetypeContinuousId()));
      if (style.isTrueType()) kvThrowIfFailed(piece->setLineWeight(KvDb::LineWeight(0)));
    }
  }

private:
  static bool isCircular(const KvGeEllipArc3d& arc) {
    // Both tests are relative to the size: at radius 100 the axes may differ in length by 1e-7,
    // and their dot product may reach 1e-5.
    const double radius = arc.a().length(), tolerance = 1e-9 * radius;
    return radius > 0 && std::abs(arc.b().length() - radius) <= tolerance &&
           std::abs(arc.a().dotProduct(arc.b())) <= tolerance * radius;
  }
  template<class Entity> static void placeAs(Entity& entity, const KvGeEllipArc3d& arc, const KvGeVector3d& normal) {
    entity.setNormal(normal);
    entity.setCenter(arc.center());
    entity.setRadius(arc.a().length());
  }
  void addArc(const KvGeEllipArc3d& arc, const KvGeVector3d& normal) {
    const KvDbArcPtr piece = add<KvDbArc>();
    placeAs(*piece, arc, normal);
    // The angles of the geometry count from its own first axis, those of the entity from the x
    // axis of its plane. So the end points are converted instead of the numbers: if the first axis
    // points along y and the normal along z, 0 becomes 90 degrees. The normal must have been set
    // before.
    const KvGeMatrix3d toPlane = KvGeMatrix3d::worldToPlane(piece->normal());
    const auto angleAt = [&](double angle) {
      return (toPlane * (arc.evalPoint(angle) - arc.center())).convert2d().angle();
    };
    piece->setStartAngle(angleAt(arc.startAng()));
    piece->setEndAngle(angleAt(arc.endAng()));
  }

  // "By block" refers to the entity only inside a drawable that it contains.
  void setProperties(KvDbEntity* piece) const override {
    // This comes first, as a basis: a layer or linetype that does not fit below leaves the
    // entity's own in place.
    piece->setPropertiesFrom(m_entity);
    const KvGiSubEntityTraits::Values& traits = drawContext()->values();
    const KvGiStroke& stroke = drawContext()->stroke();
    const bool isNested = drawContext()->currentGiPath()->parent() != nullptr;
    const auto fits = [piece](KvDbObjectId id, const KvRxClass* cls) { // not from an xref
      return !id.isNull() && kvdbCheckReference(piece, id, cls) == eOk;
    };
    KvCmColor color;
    color.setColor(traits.trueColor.color());
    // The traits keep settings such as "by layer", while the stroke holds the resolved values. The
    // latter replace only "by block", which would lose its meaning outside the containing
    // drawable.
    kvThrowIfFailed(piece->setColor(isNested && color.isByBlock() ? kvdbColorOf(stroke.color) : color));
    const bool isWeightOfOwner = isNested && traits.lineWeight == KvDb::kLineWeightByBlock;
    kvThrowIfFailed(piece->setLineWeight(isWeightOfOwner ? KvDb::LineWeight(stroke.lineWeight) : traits.lineWeight));
    KvCmTransparency resolved;
    resolved.setAlpha(stroke.alpha);
    kvThrowIfFailed(
        piece->setTransparency(isNested && traits.transparency.isByBlock() ? resolved : traits.transparency));
    kvThrowIfFailed(piece->setLinetypeScale(traits.lineTypeScale));
    if (fits(stroke.layer, KvDbLayerTableRecord::desc())) kvThrowIfFailed(piece->setLayer(stroke.layer, true, true));
    if (const KvDbObjectId linetype = traits.lineType; fits(linetype, KvDbLinetypeTableRecord::desc())) {
      const bool isOfOwner = isNested && linetype == linetype.database()->getLinetypeByBlockId();
      kvThrowIfFailed(piece->setLinetype(
          isOfOwner && fits(stroke.linetype, KvDbLinetypeTableRecord::desc()) ? stroke.linetype : traits.lineType));
    }
  }

  const KvDbEntity* const m_entity;
  int m_numClips = 0;
};

// How much is drawn: the length of all lines and the area of all polygons.
struct Amount : KvGiGeometrySimplifier {
  void polylineOut(KvInt32 count, const KvGePoint3d* points) override {
    // A point has no length, but must count as something, or an entity made of points would seem
    // to draw nothing.
    if (count == 1) ++sum;
    for (KvInt32 i = 1; i < count; ++i) sum += points[i - 1].distanceTo(points[i]);
  }
  void polygonOut(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d&) override {
    KvGeVector3d twice;
    // Triangles that fan out from the first point are added as vectors, so those outside a concave
    // outline cancel out. A unit square gives 1 + 1, halved to 1.
    for (KvInt32 i = 2; i < count; ++i) twice += (points[i - 1] - points[0]).crossProduct(points[i] - points[0]);
    sum += twice.length() / 2;
  }
  double sum = 0;
};

struct Clip {
  const KvDbBlockReference* reference;
  const KvGeMatrix3d& placed;
};

void drawInto(KvGiGeometrySimplifier& sink, const KvDbEntity* entity, KvDbDatabase* drawing, KvGiRegenType type,
              const Clip* clip = nullptr) {
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  KvStaticRxObject<KvGiBaseVectorizer> vectorizer;
  vectorizer.setContext(&context);
  vectorizer.setDestGeometry(sink);
  vectorizer.setRegenType(type);
  sink.setDrawContext(&vectorizer);
  bool isClipped = false;
  if (clip) {
    // The boundary is given in the space of the block, so the transform applies only while it is
    // pushed. The entity itself is drawn without it and must already be where the reference
    // displays it.
    const KvGiModelTransformGuard inBlock(vectorizer.rawGeometry(), clip->placed);
    isClipped = implOf<KvDbBlockReferenceImpl>(clip->reference)
                    ->applyClipBoundary(static_cast<KvGiWorldDraw*>(&vectorizer), false);
  }
  vectorizer.draw(entity);
  if (isClipped) vectorizer.popClipBoundary();
  // The vectorizer ends with this function, but the sink lives on.
  sink.setDrawContext(nullptr);
}

} // namespace

bool kvdbAppendDrawnPiecesOf(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) {
  // A separate list shows whether this entity drew anything, even if the caller's list already has
  // contents.
  KvArray<KvRxObjectPtr> own;
  PiecesOfEntity maker(entity, own);
  drawInto(maker, entity, entity->database(), kRegenForExplode);
  pieces.append(own);
  return !own.isEmpty();
}

void kvdbAppendClipped(const KvDbEntityPtr& entity, const KvDbBlockReference* reference, const KvGeMatrix3d& placed,
                       KvArray<KvRxObjectPtr>& pieces) {
  KvDbDatabase* const drawing = reference->database();
  const Clip clip{reference, placed};
  Amount whole, shown;
  drawInto(whole, entity, drawing, kRegenWireframe);
  drawInto(shown, entity, drawing, kRegenWireframe, &clip);
  // The margin absorbs rounding. An entity that draws nothing at all has 0 for both sums, counts
  // as whole and is kept.
  const bool isWhole = shown.sum >= whole.sum * (1 - 1e-9);
  if (isWhole) pieces.append(entity);
  if (isWhole || shown.sum == 0) return;
  KvArray<KvRxObjectPtr> parts;
  PiecesOfEntity maker(entity, parts);
  drawInto(maker, entity, drawing, kRegenWireframe, &clip);
  // The parts replace the entity, so each of them gets its extended data.
  const KvResBufPtr data = entity->xData();
  for (const KvDbEntityPtr part : std::as_const(parts))
    if (!data.isNull()) part->setXData(data);
  pieces.append(parts);
}
