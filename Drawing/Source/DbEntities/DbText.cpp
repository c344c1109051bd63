/*
 * Implements the properties, justification, drawing and transformation of single-line texts.
 * Position and alignment point are 2D points in the plane of the text and share one elevation. For
 * a left-justified text on the baseline, the stored position counts; otherwise placementOf()
 * derives the placement from the alignment point and the extents of the characters. Setters
 * therefore store a value and then call justify(), while draw() derives the placement afresh
 * without storing it. Transformations change the stored values directly and do not justify again.
 */
#include "DbTextImpl.h"

#include "DbDatabase.h"
#include "DbSymUtl.h"
#include "DbTextStyleTableRecord.h"
#include "Gi/KvGiTextStyle.h"
#include "Gi/KvGiViewportDraw.h"
#include "Gi/KvGiWorldDraw.h"
#include "GiContextForDbDatabase.h"
#include "Objects/ReferenceCheck.h"

KV_DB_DEFINE_OBJECT_KNOWN_TO_CORE(KvDbText, KvDbPlanarEntity);

// --- properties

namespace {

// Setters check their value in the argument list, so the check comes before the text is opened for
// writing. The justification follows each change, because nearly all these values affect the
// extents or the anchor.
template<class T> void change(KvDbText* text, T KvTextValues::*member, const T& value) {
  KvDbTextImpl* impl = writing<KvDbTextImpl>(text);
  impl->*member = value;
  impl->justify();
}

void change(KvDbText* text, double KvTextValues::Placement::*member, double value) {
  KvDbTextImpl* impl = writing<KvDbTextImpl>(text);
  impl->m_place.*member = value;
  impl->justify();
}

void setGeneration(KvDbText* text, KvTextValues::Generation flag, bool on) {
  const KvInt16 old = reading<KvDbTextImpl>(text)->m_generation;
  // Example: 2 with kUpsideDown switched on gives 6, and switching kBackwards off then leaves 4.
  // The cast is required, since the operators yield int and T must be deduced as KvInt16 from both
  // arguments.
  change(text, &KvTextValues::m_generation, static_cast<KvInt16>(on ? old | flag : old & ~flag));
}

} // namespace

KvString KvDbText::textString() const { return reading<Impl>(this)->m_text; }
KvDbObjectId KvDbText::textStyle() const { return reading<Impl>(this)->styleId(); }
double KvDbText::height() const { return reading<Impl>(this)->m_place.height; }
double KvDbText::widthFactor() const { return reading<Impl>(this)->m_place.widthFactor; }
double KvDbText::oblique() const { return reading<Impl>(this)->m_oblique; }
bool KvDbText::isMirroredInX() const { return reading<Impl>(this)->m_generation & Impl::kBackwards; }
bool KvDbText::isMirroredInY() const { return reading<Impl>(this)->m_generation & Impl::kUpsideDown; }
KvGePoint3d KvDbText::position() const { return reading<Impl>(this)->pointOnPlane(); }
double KvDbText::rotation() const { return reading<Impl>(this)->m_place.rotation; }
KvDb::TextHorzMode KvDbText::horizontalMode() const {
  return KvDb::TextHorzMode(reading<Impl>(this)->m_horizontalMode);
}
KvDb::TextVertMode KvDbText::verticalMode() const { return KvDb::TextVertMode(reading<Impl>(this)->m_verticalMode); }

KvGePoint3d KvDbText::alignmentPoint() const {
  const Impl* impl = reading<Impl>(this);
  return impl->toWorld({impl->m_alignmentPoint, impl->m_elevation});
}

void KvDbText::setTextString(const KvString& text) { change(this, &Impl::m_text, text); }
void KvDbText::setWidthFactor(double factor) { change(this, &Impl::Placement::widthFactor, validSize(factor)); }
void KvDbText::setOblique(double angle) {
  // The justification uses the tangent of this angle, which grows without bound towards 90
  // degrees.
  change(this, &Impl::m_oblique, validIf(std::abs(std::cos(angle)) > 1e-6, angle));
}
void KvDbText::setMirroredInX(bool isMirrored) { setGeneration(this, Impl::kBackwards, isMirrored); }
void KvDbText::setMirroredInY(bool isMirrored) { setGeneration(this, Impl::kUpsideDown, isMirrored); }
void KvDbText::setRotation(double angle) { change(this, &Impl::Placement::rotation, validNumber(angle)); }

void KvDbText::setHeight(double height) {
  change(this, &Impl::Placement::height, validSize(height));
  // Prevents subSetDatabaseDefaults() from replacing the height by that of the style.
  implOf<Impl>(this)->m_isHeightGiven = true;
}

void KvDbText::setHorizontalMode(KvDb::TextHorzMode mode) {
  change(this, &Impl::m_horizontalMode, KvInt16(validIf(mode >= KvDb::kTextLeft && mode <= KvDb::kTextFit, mode)));
}

void KvDbText::setVerticalMode(KvDb::TextVertMode mode) {
  change(this, &Impl::m_verticalMode, KvInt16(validIf(mode >= KvDb::kTextBase && mode <= KvDb::kTextTop, mode)));
}

void KvDbText::setPosition(const KvGePoint3d& position) {
  validPoint(position);
  Impl* impl = writing<Impl>(this);
  // If the text is justified other than between two points, justify() replaces this position by
  // one derived from the alignment point, and only the new elevation remains.
  impl->m_place.position = impl->takePoint(position);
  impl->justify();
}

void KvDbText::setAlignmentPoint(const KvGePoint3d& point) {
  validPoint(point);
  // takePoint() also changes the elevation, which the position shares.
  change(this, &Impl::m_alignmentPoint, writing<Impl>(this)->takePoint(point));
}

KvGePoint2d KvDbTextImpl::takePoint(const KvGePoint3d& world) {
  const KvGePoint3d point = toPlane(world);
  m_elevation = point.z;
  return point.convert2d();
}

// --- style

KvDbObjectId KvDbTextImpl::styleId() const {
  // The fallback is only returned, not stored, so m_styleId stays null. Without a database the
  // result can be null too.
  if (!m_styleId.isNull() || !database()) return m_styleId;
  const KvDbObjectId standard = KvDbSymUtil::textStyleStandardId(database()); // not always the first style
  return standard.isNull() ? database()->getTextStyleStandardId() : standard;
}

void KvDbText::setTextStyle(KvDbObjectId style) {
  assertWriteEnabled(false, false);
  const KvDbObjectId own = kvdbCheckedReference(this, style, KvDbTextStyleTableRecord::desc());
  change(this, &Impl::m_styleId, own);
}

void KvDbText::subSetDatabaseDefaults(KvDbDatabase* database, bool) {
  Impl* impl = writing<Impl>(this);
  // The style must be settled before the height, which is taken from it. A style whose text size
  // is 0 prescribes none, and TEXTSIZE applies instead.
  if (impl->m_styleId.isNull()) impl->m_styleId = database->getTEXTSTYLE();
  if (!impl->m_isHeightGiven) {
    const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::cast(impl->styleId().openObject());
    impl->m_place.height = !style.isNull() && style->textSize() > 0 ? style->textSize() : database->getTEXTSIZE();
  }
  impl->justify();
}

// --- justification and graphics

KvDbTextImpl::Placement KvDbTextImpl::placementOf(KvString text, KvGiTextStyle style, const KvGiContext& context,
                                                  double size) const {
  // Measures the text upright and unmirrored; slant and mirroring enter later through the tangent
  // and the signs `right` and `up`.
  Placement place = m_place;
  place.height *= size;
  style.setTextSize(place.height);
  style.setXScale(place.widthFactor);
  style.setObliquingAngle(0);
  style.setBackwards(false);
  style.setUpsideDown(false);
  KvGePoint3d min, max;
  context.textExtentsBox(style, text.c_str(), text.getLength(), 0, min, max);
  const double right = m_generation & kBackwards ? -1 : 1, up = m_generation & kUpsideDown ? -1 : 1;

  if (isBetweenPoints()) {
    const KvGeVector2d baseline = m_alignmentPoint - place.position;
    // Without a distance or a width there is no ratio to calculate, so the stored rotation and
    // proportions remain.
    if (baseline.isZeroLength() || !(max.x > 0)) return place;
    // A backwards text runs against its rotation, so its baseline is reversed to make it still run
    // from the position to the alignment point. With 12 between the points and a measured width of
    // 10, kTextFit multiplies the width factor by 1.2, and kTextAligned the height. Measuring the
    // result again gives 12 and thus a factor of 1, so repeated justification is stable.
    place.rotation = (baseline * right).angle();
    (m_horizontalMode == KvDb::kTextFit ? place.widthFactor : place.height) *= baseline.length() / max.x;
    return place;
  }
  KvGeVector2d anchor(m_horizontalMode == KvDb::kTextRight  ? max.x
                      : m_horizontalMode == KvDb::kTextLeft ? 0
                                                            : max.x / 2,
                      0);
  // This mode centers the text on its own extents in both directions and ignores the vertical
  // mode.
  if (m_horizontalMode == KvDb::kTextMiddle) {
    anchor.y = (min.y + max.y) / 2;
  } else if (m_verticalMode == KvDb::kTextBottom) { // the descent of the font, even if this text does not reach it
    // Overwrites min and max, so the horizontal anchor must already have been taken from them.
    context.textExtentsBox(style, L"p", 1, 0, min, max);
    anchor.y = min.y;
  } else if (m_verticalMode != KvDb::kTextBase) {
    anchor.y = m_verticalMode == KvDb::kTextTop ? place.height : place.height / 2;
  }
  // The anchor is the vector from the position to the alignment point, before rotation. For a top
  // right text with width 10, height 2 and no slant it is (10, 2), so an alignment point of (100,
  // 50) puts the position at (90, 48). If the text is backwards, the anchor is (-10, 2) and the
  // position (110, 48).
  anchor.set(right * (anchor.x + anchor.y * std::tan(m_oblique)), up * anchor.y);
  place.position = m_alignmentPoint - anchor.rotateBy(place.rotation);
  return place;
}

void KvDbTextImpl::justify() {
  if (!isJustified()) return;
  KvStaticRxObject<KvGiContextForDbDatabase> context; // finds the same fonts as a picture of the drawing
  context.setDatabase(database(), false);
  m_place = placementOf(shownText(), giTextStyleFromDb(styleId()), context);
}

// Calculates the justification again, because the stored placement may be for a font that is missing here, or that the
// style had before.
void KvDbTextImpl::draw(KvGiCommonDraw* draw, KvString text, double size) const {
  KvGiTextStyle style = giTextStyleFromDb(styleId());
  Placement place = m_place;
  place.height *= size;
  // placementOf() applies `size` itself, starting from m_place, so the height scaled above is not
  // scaled twice.
  if (isJustified()) place = placementOf(text, style, *draw->context(), size);
  style.setTextSize(place.height);
  style.setXScale(place.widthFactor);
  style.setObliquingAngle(m_oblique);
  style.setBackwards(m_generation & kBackwards);
  style.setUpsideDown(m_generation & kUpsideDown);
  draw->rawGeometry().text(toWorld({place.position, m_elevation}), m_normal, direction(place.rotation), text.c_str(),
                           text.getLength(), false, &style);
}

bool KvDbText::subWorldDraw(KvGiWorldDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  return impl->drawInWorld(draw, impl->m_text);
}

void KvDbText::subViewportDraw(KvGiViewportDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  impl->drawInView(this, draw, impl->m_text);
}

// --- transformations

void KvDbTextImpl::setNormal(const KvGeVector3d& normal) {
  // Both points must be converted to world coordinates before m_normal changes, because the
  // conversion depends on it.
  const KvGePoint3d position = pointOnPlane(), alignment = toWorld({m_alignmentPoint, m_elevation});
  m_normal = normal;
  m_place.position = takePoint(position);
  // The point that governs the placement also determines the elevation: here the alignment point,
  // overriding the elevation just taken from the position. In the other cases the position's
  // elevation stays.
  if (isJustified() && !isBetweenPoints())
    m_alignmentPoint = takePoint(alignment);
  else if (hasAlignmentPoint())
    m_alignmentPoint = toPlane(alignment).convert2d();
  justify();
}

// The characters are defined by two vectors: along the baseline, and along their slanted stems.
void KvDbTextImpl::transformBy(const KvGeMatrix3d& matrix) {
  const KvPlaneMove move(m_normal, matrix);
  const KvGeVector2d oldX = KvGeVector2d(1, 0).rotateBy(m_place.rotation);
  const double turn = move.isMirroring() ? -1 : 1;
  // A mirroring reverses the baseline and toggles kBackwards below. Together these show the
  // mirrored characters, and `turn` keeps the angle from x to y counterclockwise.
  const KvGeVector2d x = move.vector(oldX) * turn, y = move.vector(oldX.perpVector());
  if (move.keepsShapes()) {
    m_place.height *= x.length();
  } else {
    // Splits the transformed vertical into its parts across and along the new baseline. Doubling
    // only the x direction of an unrotated text gives x.length() 2, rise 1 and lean 0: the height
    // stays, the width factor doubles, and a slant of 45 degrees becomes atan(2), about 63.4
    // degrees. `flips` needs the generation flags from before the toggle.
    const double rise = y.dotProduct(x.normal(KvGeContext::gZeroTol).perpVector());
    const double lean = y.dotProduct(x.normal(KvGeContext::gZeroTol));
    const double flips = (m_generation & kBackwards ? -turn : turn) * (m_generation & kUpsideDown ? -1 : 1);
    m_oblique = std::atan((std::tan(m_oblique) * x.length() + flips * lean) / rise);
    m_place.height *= rise;
    m_place.widthFactor *= x.length() / rise;
  }
  m_place.rotation = x.angle();
  if (move.isMirroring()) m_generation ^= kBackwards;
  // Both points are moved with the old elevation, so m_elevation may be replaced only after the
  // two calls.
  if (hasAlignmentPoint()) m_alignmentPoint = move.point({m_alignmentPoint, m_elevation}).convert2d();
  const KvGePoint3d position = move.point({m_place.position, m_elevation});
  m_place.position = position.convert2d();
  m_elevation = position.z;
  m_isHeightGiven = true;
  takePlane(move);
}

KvResult KvDbText::distortBy(const KvGeMatrix3d& matrix) {
  // Refuses before anything is opened for writing, so a failure leaves the text unchanged.
  if (!KvPlaneMove(normal(), matrix).keepsAPlane()) return eNotUniform;
  writing<Impl>(this)->transformBy(matrix);
  xDataTransformBy(matrix);
  return eOk;
}

KvResult KvDbText::subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const {
  if (matrix.isUniScaledOrtho()) return KvDbEntity::subGetTransformedCopy(matrix, copy);
  // The base class handles uniformly scaled movements. For others a clone is distorted, and if
  // that fails, the caller gets a null copy along with the error.
  const KvDbTextPtr moved = clone();
  const KvResult result = moved->distortBy(matrix);
  copy = result == eOk ? KvDbEntityPtr(moved) : KvDbEntityPtr();
  return result;
}
