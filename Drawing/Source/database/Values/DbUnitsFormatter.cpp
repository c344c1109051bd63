/*
 * Turns colours, lengths, angles, points and system variables into text and back, following the
 * unit settings of a drawing. Lengths and angles can be formatted without a database, using fixed
 * defaults, but conversions that depend on the user coordinate system or the angle base throw
 * eNoDatabase. KvAutoFormatVariable sits on top and picks a formatter from the type of the buffer.
 */
#include "DbDrawingUnits.h"

#include "Module/ClassTable.h"
#include "DbDatabase.h"
#include "Ge/KvGeMatrix3d.h"
#include "KvCaseMapping.h"
#include "KvNumText.h"
#include "ResBuf.h"
#include <cmath>
#include <iterator>
#include <numbers>

KV_DEFINE_ABSTRACT_CLASS(KvDbUnitsFormatter, KvDbBaseUnitsFormatter);
KV_DEFINE_CLASS(KvDbUnitsFormatterImpl, KvDbUnitsFormatter, KvRxObjectImpl<KvDbUnitsFormatterImpl>);

KvDbUnitsFormatter& KvDbDatabase::formatter() const { return KvDbDrawingUnits::of(this).formatter; }

namespace {

// Splits off the first field and leaves the rest in `text`: "1,2,3" returns "1" and leaves "2,3".
// Without a comma the whole text is returned and nothing is left.
KvString takeUpToComma(KvString& text) {
  const int comma = text.find(L',');
  const KvString field = comma < 0 ? text : text.left(comma);
  text = comma < 0 ? KvString() : text.mid(comma + 1);
  return field;
}

// Gives 2 for "10,20,30" and 0 for "7" or for a name. The terminating zero is neither a digit nor
// a comma, so the scan stops there.
int commasBehindNumbers(const KvChar* text) { // up to any other text
  for (int commas = 0;; ++commas) {
    if (*text == L'+' || *text == L'-') ++text;
    if (!kvIsDigit(*text)) return commas;
    while (kvIsDigit(*text)) ++text;
    if (*text++ != L',') return commas;
  }
}

KvCmColor colorOfValues(KvString text) {
  // Exactly three numbers are needed; "10,20" has one comma and is refused.
  if (commasBehindNumbers(text) != 2) throw KvError(eInvalidInput);
  KvUInt8 values[3];
  for (KvUInt8& value : values) value = static_cast<KvUInt8>(KvUnitsFormatterTool::toInt(takeUpToComma(text), 0, 255));
  KvCmColor color;
  color.setRGB(values[0], values[1], values[2]);
  return color;
}

int colorIndexOf(KvString text) {
  // The position gives the index, from 1 for RED to 7 for WHITE. The names match in any case
  // because unformatColor has already made the text upper case.
  constexpr const KvChar* kNames[] = {L"RED", L"YELLOW", L"GREEN", L"CYAN", L"BLUE", L"MAGENTA", L"WHITE"};
  for (int i = 0; i < std::ssize(kNames); ++i)
    if (text == kNames[i]) return i + 1;
  return KvUnitsFormatterTool::toInt(takeUpToComma(text), 0, 256);
}

// Tells "90" and "90 " from "90d": behind the number there may be nothing but white space.
bool isBareNumber(const KvString& text) {
  KvChar* end;
  kvStrToD(text, &end);
  return end != text.c_str() && KvString(end).trimLeft().isEmpty();
}

} // namespace

// --- colours

KvString KvDbUnitsFormatter::formatColor(const KvCmColor& color) {
  switch (color.colorMethod()) {
  case KvCmEntityColor::kByLayer: return L"BYLAYER";
  case KvCmEntityColor::kByBlock: return L"BYBLOCK";
  case KvCmEntityColor::kByColor: return KvString().format(L"RGB:%d,%d,%d", color.red(), color.green(), color.blue());
  case KvCmEntityColor::kByACI:
  case KvCmEntityColor::kForeground: return KvString().format(L"%d", color.colorIndex());
  case KvCmEntityColor::kNone: return L"NONE";
  default: return KvString();
  }
}

KvCmColor KvDbUnitsFormatter::unformatColor(const KvString& typed) {
  const KvString text = KvString(typed).trimLeft(L'"').trimRight(L'"').makeUpper();
  if (text == L"." || text == L"NONE") return KvCmEntityColor::kNone;
  if (text == L"BYLAYER") return KvCmEntityColor::kByLayer;
  if (text == L"BYBLOCK") return KvCmEntityColor::kByBlock;
  if (text.left(4) == L"RGB:") return colorOfValues(text.mid(4));
  // Text without the prefix is taken as three values as soon as a comma follows a leading number.
  // A single number such as "7" has none and goes on to be read as an index.
  if (commasBehindNumbers(text) > 0) return colorOfValues(text);

  KvCmColor color;
  // A dollar sign separates the two parts of a colour book name: "A$B" is looked up as "A" and
  // "B".
  if (const int dollar = text.find(L'$'); dollar >= 0) {
    const KvResult found = KvCmColor::kvcmGetColorFromColorBookName(color, text.left(dollar), text.mid(dollar + 1));
    if (found != eOk) throw KvError(found);
    return color;
  }
  color.setColorMethod(KvCmEntityColor::kByACI);
  color.setColorIndex(static_cast<KvUInt16>(colorIndexOf(text)));
  return color;
}

KvString KvDbUnitsFormatterImpl::formatCmColor(const KvCmColorBase& value) const {
  KV_ASSERT_ONCE(dynamic_cast<const KvCmColor*>(&value));
  return formatColor(KvCmColor(value));
}

KvSharedPtr<KvCmColorBase> KvDbUnitsFormatterImpl::unformatCmColor(const KvString& text) const {
  return KvSharedPtr<KvCmColorBase>(new KvCmColor(unformatColor(text)));
}

// --- lengths and angles

KvDbDatabase& KvDbUnitsFormatterImpl::drawing() const {
  if (!m_pDatabase) throw KvError(eNoDatabase);
  return *m_pDatabase;
}

KvString KvDbUnitsFormatterImpl::formatLinear(double value) const {
  const KvDbDatabase* db = m_pDatabase;
  // Without a drawing, lengths are decimal with a precision of 4.
  if (!db) return formatL(value, kDecimal, 4, 0, 0);
  return formatL(value, static_cast<LUnits>(db->getLUNITS()), db->getLUPREC(), db->dimzin(), db->getUNITMODE());
}

double KvDbUnitsFormatterImpl::unformatLinear(const KvString& text) const { return unformatL(text); }

KvString KvDbUnitsFormatterImpl::formatAngle(double value) const {
  const KvDbDatabase* db = m_pDatabase;
  if (!db) return formatA(value, kDecimalDegrees, 0, 0, 0);
  return formatA(value, static_cast<AUnits>(db->getAUNITS()), db->getAUPREC(), db->dimazin(), db->getUNITMODE());
}

double KvDbUnitsFormatterImpl::unformatAngle(const KvString& text) const {
  constexpr double kTurn = 2 * std::numbers::pi;
  double angle = unformatA_unnorm(text);
  // A number without a unit means the drawing's own angle unit, which the parser does not know.
  if (m_pDatabase && isBareNumber(text)) { // such numbers were read as degrees
    // A full turn is 400 gradians or 360 degrees, so "100" was read as 100 degrees and becomes 90.
    if (m_pDatabase->getAUNITS() == kGradians) angle *= 0.9;
    // Reads the text again instead of converting back, which avoids rounding errors.
    if (m_pDatabase->getAUNITS() == kRadians) angle = kvStrToD(text);
  }
  // The remainder keeps the sign of the angle, so -90 degrees stays negative and needs a full turn
  // added to become 270.
  angle = std::fmod(angle, kTurn);
  if (angle < 0) angle += kTurn;
  // A tiny negative angle plus a full turn can round to exactly a full turn, which has to become 0
  // to stay within the range.
  return angle < kTurn ? angle : 0;
}

// Measures from ANGBASE, and backwards if ANGDIR is set. With a base of 90 degrees and ANGDIR set,
// 60 degrees becomes 30.
double KvDbUnitsFormatterImpl::toUserAngle(double value) const {
  const double fromBase = value - drawing().getANGBASE();
  return drawing().getANGDIR() ? -fromBase : fromBase;
}

// Undoes toUserAngle, so the sign has to change before the base is added: 30 becomes -30, then 60.
double KvDbUnitsFormatterImpl::fromUserAngle(double value) const {
  return (drawing().getANGDIR() ? -value : value) + drawing().getANGBASE();
}

// --- points

KvString KvDbUnitsFormatterImpl::formatPoint(const KvGePoint3d& value) const {
  const KvString z = formatLinear(value.z), y = formatLinear(value.y), x = formatLinear(value.x);
  return x + L"," + y + L"," + z;
}

KvGePoint3d KvDbUnitsFormatterImpl::unformatPoint(const KvString& text) const {
  KvGePoint3d point;
  KvString rest = text;
  // Coordinates missing at the end are not assigned: "1,2" sets x and y alone.
  for (double* coordinate : {&point.x, &point.y, &point.z})
    if (!rest.isEmpty()) *coordinate = unformatLinear(takeUpToComma(rest));
  return point;
}

void KvDbUnitsFormatterImpl::UCS2WCS(KvGeMatrix3d& matrix) const {
  const KvDbDatabase& db = drawing();
  // Model space and paper space have separate user coordinate systems; the current space decides
  // which one applies.
  const bool isModel = db.currentSpaceId() == db.getModelSpaceId();
  const KvGeVector3d x = isModel ? db.getUCSXDIR() : db.getPUCSXDIR(), y = isModel ? db.getUCSYDIR() : db.getPUCSYDIR();
  matrix.setCoordSystem(isModel ? db.getUCSORG() : db.getPUCSORG(), x, y, x.crossProduct(y));
}

KvGePoint3d KvDbUnitsFormatterImpl::fromUCS(const KvGePoint3d& userPoint) const {
  KvGeMatrix3d toWorld;
  UCS2WCS(toWorld);
  return toWorld * userPoint;
}

KvGePoint3d KvDbUnitsFormatterImpl::toUCS(const KvGePoint3d& worldPoint) const {
  KvGeMatrix3d toWorld;
  UCS2WCS(toWorld);
  return toWorld.invert() * worldPoint;
}

// --- variables

KvString KvAutoFormatVariable(KvDbDatabase* database, const KvResBuf* value) {
  if (!value) throw KvError(eNullPointer);
  // The database is checked when a formatter is first needed, so strings, colours, switches and
  // integers can be formatted without one.
  const auto units = [=]() -> const KvDbUnitsFormatter& {
    if (!database) throw KvError(eNoDatabase);
    return database->formatter();
  };
  switch (value->restype()) {
  case KvResBuf::kRtDouble: return units().formatLinear(value->getDouble());
  case KvResBuf::kRtPoint2d:
    return units().formatLinear(value->getPoint2d().x) + L"," + units().formatLinear(value->getPoint2d().y);
  case KvResBuf::kRtPoint3d: return units().formatPoint(value->getPoint3d());
  // A kRtAngle value depends on the base and direction of the drawing, while a kRtOrient value is
  // shown as it is.
  case KvResBuf::kRtAngle: return units().formatAngle(units().toUserAngle(value->getDouble()));
  case KvResBuf::kRtOrient: return units().formatAngle(value->getDouble());
  case KvResBuf::kRtString: return value->getString();
  case KvResBuf::kRtColor: return KvDbUnitsFormatter::formatColor(value->getColor());
  case 290: return value->getBool() ? L"ON" : L"OFF";
  case 280: return KvString().format(L"%d", value->getInt8());
  case KvResBuf::kRtInt16: return KvString().format(L"%d", value->getInt16());
  case KvResBuf::kRtInt32: return KvString().format(L"%d", value->getInt32());
  case 160: return KvString().format(L"%lld", static_cast<long long>(value->getInt64()));
  default: KV_FAIL(); return KvString();
  }
}
