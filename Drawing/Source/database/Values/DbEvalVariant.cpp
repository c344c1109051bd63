/*
 * Holds one typed value with the group code it is filed under, and moves it between result
 * buffers, drawing files and DXF. The base buffer keeps the code and the data, while m_type
 * records which kind of data that is; the getters, comparisons and writers go by m_type, so code
 * that stores a value has to keep both in step. Assignment also copies the chain of buffers behind
 * the source. Reading picks the value type from the group code and writing picks it from m_type,
 * so the two must agree for a value to survive a round trip.
 */
#include "DbEvalVariant.h"

#include "Module/ClassTable.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"

#include <charconv>
#include <cmath>

KV_DEFINE_CLASS(KvDbEvalVariant, KvResBuf, KvRxObjectImpl<KvDbEvalVariant>);

namespace {

// Written in place of a group code when there is no value, and accepted by readValue as a known
// code.
constexpr int kNoValue = -9999;
constexpr const KvChar* kNullText = L"AcDbEvalVariant NULL = -9999";

struct ReferenceKind {
  int code;
  DwgDataType type;
  void (KvDbDwgFiler::*write)(const KvDbObjectId&);
};
// Ties each reference code to its stored type and its write method. setValue searches it by code
// and dwgOutFields by type, so a new kind of reference needs a row here as well as a case in
// readId and readValue.
constexpr ReferenceKind kReferenceKinds[] = {
    {330, kDwgSoftPointerId, &KvDbDwgFiler::wrSoftPointerId},
    {340, kDwgHardPointerId, &KvDbDwgFiler::wrHardPointerId},
    {350, kDwgSoftOwnershipId, &KvDbDwgFiler::wrSoftOwnershipId},
    {360, kDwgHardOwnershipId, &KvDbDwgFiler::wrHardOwnershipId},
};

// Relies on the four id types being neighbours in the enumeration, with hard ownership lowest and
// soft pointer highest.
bool isId(DwgDataType type) { return type >= kDwgHardOwnershipId && type <= kDwgSoftPointerId; }

// Twelve significant digits hide rounding noise: 0.1 + 0.2 gives "0.3". Several values are joined
// by spaces, so 1.5 and 2 give "1.5 2". The longest result, with sign, point and exponent, fits
// well within the 32 characters.
KvString realText(std::initializer_list<double> values) { // like "%.12g", but independent of the locale
  KvString text;
  for (double value : values) {
    char digits[32];
    const char* end = std::to_chars(digits, digits + sizeof digits, value, std::chars_format::general, 12).ptr;
    if (!text.isEmpty()) text += L' ';
    text += KvString::fromUtf8({digits, static_cast<size_t>(end - digits)});
  }
  return text;
}

// The two kinds of filer return points and ids in different ways.
KvGePoint3d readPoint(KvDbDwgFiler* filer) { return filer->rdPoint3d(); }
KvGePoint3d readPoint(KvDbDxfFiler* filer) {
  KvGePoint3d point;
  filer->rdPoint3d(point);
  return point;
}
KvDbObjectId readId(KvDbDxfFiler* filer, KvDxfCode::Type) { return filer->rdObjectId(); }
// The default stands for hard ownership, since readValue calls this with the four reference kinds
// alone.
KvDbObjectId readId(KvDbDwgFiler* filer, KvDxfCode::Type kind) {
  switch (kind) {
  case KvDxfCode::SoftPointerId: return filer->rdSoftPointerId();
  case KvDxfCode::HardPointerId: return filer->rdHardPointerId();
  case KvDxfCode::SoftOwnershipId: return filer->rdSoftOwnershipId();
  default: return filer->rdHardOwnershipId();
  }
}

} // namespace

// --- value

#define KV_VARIANT_VALUE(Parameter, T, type, setter, getter)                                                           \
  KvResult KvDbEvalVariant::setValue(int code, Parameter value) {                                                      \
    setRestype(code);                                                                                                  \
    setter(value);                                                                                                     \
    m_type = type;                                                                                                     \
    return eOk;                                                                                                        \
  }                                                                                                                    \
  KvResult KvDbEvalVariant::getValue(T& value) const {                                                                 \
    if (m_type != type) return eWrongType;                                                                             \
    value = getter();                                                                                                  \
    return eOk;                                                                                                        \
  }
// The getters convert nothing: a value stored as KvInt16 gives eWrongType when it is asked for as
// KvInt32, and the caller's variable stays untouched.
KV_VARIANT_VALUE(double, double, kDwgReal, setDouble, getDouble)
KV_VARIANT_VALUE(KvInt16, KvInt16, kDwgInt16, setInt16, getInt16)
KV_VARIANT_VALUE(KvInt32, KvInt32, kDwgInt32, setInt32, getInt32)
KV_VARIANT_VALUE(KvInt64, KvInt64, kDwgInt64, setInt64, getInt64)
KV_VARIANT_VALUE(const KvString&, KvString, kDwgText, setString, getString)
KV_VARIANT_VALUE(const KvGePoint2d&, KvGePoint2d, kDwgPoint2d, setPoint2d, getPoint2d)
KV_VARIANT_VALUE(const KvGePoint3d&, KvGePoint3d, kDwgPoint3d, setPoint3d, getPoint3d)
#undef KV_VARIANT_VALUE

KvResult KvDbEvalVariant::setValue(int code, const KvDbObjectId& value) {
  setRestype(code);
  setObjectId(value);
  for (const ReferenceKind& kind : kReferenceKinds)
    if (kind.code == code) {
      m_type = kind.type;
      return eOk;
    }
  KV_ASSERT_TEXT_ONCE(false, "Unknown code");
  return eNotImplemented;
}

// Accepts all four kinds of reference. The id is looked up in the database that the caller passes.
KvResult KvDbEvalVariant::getValue(KvDbObjectId& value, const KvDbDatabase* database) const {
  if (!isId(m_type)) return eWrongType;
  value = getObjectId(database);
  return eOk;
}

void KvDbEvalVariant::clear() {
  setRestype(kNoValue);
  m_type = kDwgEmpty;
}

// --- copying

void KvDbEvalVariant::takeValue(const KvResBuf& buffer) {
  // Another variant knows its exact type through m_type, so it takes the other overload. A plain
  // buffer has just its group code to go by.
  if (const auto* other = dynamic_cast<const KvDbEvalVariant*>(&buffer)) return takeValue(*other);
  // The source's own code is not kept. Each kind gets one standard code, so a layer name and a
  // handle both end up as text under code 1, and an angle becomes a real under code 40.
  switch (KvDxfCode::_getType(buffer.restype())) {
  case KvDxfCode::Name:
  case KvDxfCode::String:
  case KvDxfCode::LayerName:
  case KvDxfCode::Handle: (void)setValue(1, buffer.getString()); break;
  case KvDxfCode::Integer8:
  case KvDxfCode::Integer16: (void)setValue(70, buffer.getInt16()); break;
  case KvDxfCode::Integer32: (void)setValue(90, buffer.getInt32()); break;
  case KvDxfCode::Double:
  case KvDxfCode::Angle: (void)setValue(40, buffer.getDouble()); break;
  case KvDxfCode::Point: (void)setValue(kRtPoint3d, KvGePoint3d(buffer.getPoint3d())); break;
  default: break;
  }
}

void KvDbEvalVariant::takeValue(const KvDbEvalVariant& other) {
  switch (other.m_type) {
  case kDwgEmpty:
    // An empty variant keeps the code it has.
    if (!isEmpty()) clear();
    break;
  case kDwgReal: (void)setValue(40, other.getDouble()); break;
  case kDwgInt32: (void)setValue(90, other.getInt32()); break;
  case kDwgInt16: (void)setValue(70, other.getInt16()); break;
  case kDwgInt64: (void)setValue(160, other.getInt64()); break;
  case kDwgText: (void)setValue(1, other.getString()); break;
  case kDwgPoint2d: (void)setValue(kRtPoint2d, other.getPoint2d()); break;
  case kDwgPoint3d: (void)setValue(kRtPoint3d, KvGePoint3d(other.getPoint3d())); break;
  default: // ids are stored as handles
    // The base class copies the stored handle and the code, so no database is needed to resolve
    // the reference. It knows nothing of m_type, which therefore has to follow separately.
    KvResBuf::copyFrom(&other);
    m_type = other.m_type;
  }
}

void KvDbEvalVariant::takeList(const KvResBuf* rest) {
  // A source without followers leaves the current list of this variant in place.
  if (!rest) return;
  // Owns the new chain until it is attached; `last` is a plain pointer to its tail. For a source
  // A, B, C, the variant itself takes A, and this chain holds fresh variants for B and C.
  KvResBufPtr first;
  for (KvResBuf* last = nullptr; rest; rest = rest->next()) {
    KvDbEvalVariantPtr copy = createObject();
    copy->takeValue(*rest);
    if (last)
      last->setNext(copy);
    else
      first = copy.get();
    last = copy;
  }
  setNext(first); // done last, because the source may be in the current list of this variant
}

KvDbEvalVariant& KvDbEvalVariant::operator=(const KvResBuf& buffer) {
  takeValue(buffer);
  takeList(buffer.next());
  return *this;
}

KvDbEvalVariant& KvDbEvalVariant::operator=(const KvDbEvalVariant& other) {
  // The cast selects the overload for KvResBuf. Without it this operator would call itself without
  // end.
  return this == &other ? *this : *this = static_cast<const KvResBuf&>(other);
}

KvDbEvalVariant& KvDbEvalVariant::operator=(KvDbEvalVariant&& other) noexcept {
  if (this != &other) {
    // The old contents of this variant end up in `taken` and are released at the end of the block.
    KvDbEvalVariant taken(std::move(other));
    swap(taken);
  }
  return *this;
}

void KvDbEvalVariant::swap(KvDbEvalVariant& other) noexcept {
  swapWith(other);
  // Must go along with the base data, or each variant would describe its value with the type of
  // the other.
  std::swap(m_type, other.m_type);
}

void KvDbEvalVariant::copyFrom(const KvRxObject* source) {
  const KvDbEvalVariantPtr other = cast(source);
  // A source that cannot be cast to this class leaves the variant as it was.
  if (!other.isNull()) *this = *other;
}

// --- numbers and text

int KvDbEvalVariant::getAsInt() const {
  if (m_type == kDwgInt16 || m_type == kDwgInt32) return getInt32();
  // Rounds halves upwards: 2.5 becomes 3 and -2.5 becomes -2.
  const double rounded = std::floor(getDouble() + 0.5);
  // The comparison is negated so that it also catches NaN, for which `<=` is false. Converting
  // such a value, or one beyond the range of int, would be undefined behaviour.
  if (!(std::fabs(rounded) <= 2147483647.0)) throw KvError_InvalidResBuf();
  return static_cast<int>(rounded);
}

double KvDbEvalVariant::getAsDouble() const { return m_type == kDwgReal ? getDouble() : getInt32(); }

KvString KvDbEvalVariant::toString() const {
  switch (m_type) {
  case kDwgEmpty: return KvString();
  case kDwgReal: return realText({getDouble()});
  case kDwgInt16:
  case kDwgInt32:
  case kDwgInt64: return KvString(std::to_wstring(getInt64()).c_str());
  case kDwgText: return getString();
  case kDwgPoint2d: return realText({getPoint2d().x, getPoint2d().y});
  case kDwgPoint3d: return realText({getPoint3d().x, getPoint3d().y, getPoint3d().z});
  // The remaining types are references, which appear as the text of their handle.
  default: return getHandle().ascii();
  }
}

// --- comparing

bool KvDbEvalVariant::operator==(const KvDbEvalVariant& other) const {
  // Types are not reconciled: 5 as KvInt16 differs from 5 as KvInt32.
  if (m_type != other.m_type) return false;
  switch (m_type) {
  case kDwgEmpty: return true;
  // The tolerance is absolute, whatever the size of the numbers: 1 and 1.00000000001 count as
  // equal.
  case kDwgReal: return std::fabs(getDouble() - other.getDouble()) < 1e-10;
  case kDwgInt16:
  case kDwgInt32:
  case kDwgInt64: return getInt64() == other.getInt64();
  case kDwgText: return getString() == other.getString();
  case kDwgPoint2d: return getPoint2d() == other.getPoint2d();
  case kDwgPoint3d: return getPoint3d() == other.getPoint3d();
  default: return getHandle() == other.getHandle();
  }
}

bool KvDbEvalVariant::operator>(const KvDbEvalVariant& other) const {
  // Values of different types are ordered by the enumerators of their types, whatever they
  // contain.
  if (m_type != other.m_type) return m_type > other.m_type;
  switch (m_type) {
  case kDwgReal: return getDouble() > other.getDouble();
  case kDwgInt16:
  case kDwgInt32:
  case kDwgInt64: return getInt64() > other.getInt64();
  case kDwgText: return getString() > other.getString();
  // Points, references and empty values have no order among their own type, so neither of two is
  // greater.
  default: return false;
  }
}

// --- writing and reading

template<class Filer>
bool KvDbEvalVariant::readValue(int code, Filer* filer) { // returns false if no value type belongs to the code
  // Comes first so that a code without a value type leaves an empty variant, not the previous
  // value under a wrong type.
  clear();
  const KvDxfCode::Type kind = KvDxfCode::_getType(code);
  switch (kind) {
  case KvDxfCode::Name:
  case KvDxfCode::String:
  case KvDxfCode::LayerName:
  case KvDxfCode::Handle: (void)setValue(code, filer->rdString()); break;
  case KvDxfCode::Integer8:
  case KvDxfCode::Integer16: (void)setValue(code, filer->rdInt16()); break;
  case KvDxfCode::Integer32: (void)setValue(code, filer->rdInt32()); break;
  case KvDxfCode::Integer64: (void)setValue(code, filer->rdInt64()); break;
  case KvDxfCode::Double:
  case KvDxfCode::Angle: (void)setValue(code, filer->rdDouble()); break;
  case KvDxfCode::Point:
    // Points are stored with three coordinates even for a 2D value, as both writers do, so three
    // are read here and z is dropped. Reading just two would leave the filer in the middle of the
    // point.
    if (code == kRtPoint2d)
      (void)setValue(code, readPoint(filer).convert2d());
    else
      (void)setValue(code, readPoint(filer));
    break;
  case KvDxfCode::SoftPointerId:
  case KvDxfCode::HardPointerId:
  case KvDxfCode::SoftOwnershipId:
  case KvDxfCode::HardOwnershipId:
    (void)setValue(code, KvDbObjectId());
    // The call before this one sets the code and m_type with a null id. This one then puts in the
    // reference that was read.
    kvdbSetExistingReference(this, readId(filer, kind), filer->database());
    break;
  default: return code == kNoValue;
  }
  return true;
}

KvResult KvDbEvalVariant::dwgInFields(KvDbDwgFiler* filer) {
  // The code comes before the value, as dwgOutFields writes them. An unknown code is reported by
  // the assertion, while the result stays eOk.
  const bool isKnown = readValue(filer->rdInt16(), filer);
  KV_ASSERT_TEXT_ONCE(isKnown, "KvDbEvalVariant::dwgInFields unhandled type");
  return eOk;
}

KvResult KvDbEvalVariant::dxfInFields(KvDbDxfFiler* filer) {
  const bool isKnown = readValue(filer->nextItem(), filer);
  KV_ASSERT_TEXT_ONCE(isKnown, "KvDbEvalVariant::dxfInFields unhandled type");
  // Recognises the text that dxfOutFields writes for an empty variant, since DXF has no item here
  // for "no value".
  if (restype() == 309 && getString() == kNullText) clear();
  return eOk;
}

void KvDbEvalVariant::dwgOutFields(KvDbDwgFiler* filer) const {
  // An empty variant must not write a code that announces a value. It has such a code after setting an invalid id.
  const bool announcesNothing = isEmpty() && KvDxfCode::_getType(restype()) != KvDxfCode::Unknown;
  // For example, an empty variant that still has code 70 writes -9999. If it wrote 70, the reader
  // would go on to fetch a 16-bit integer that was never written.
  filer->wrInt16(static_cast<KvInt16>(announcesNothing ? kNoValue : restype()));
  switch (m_type) {
  case kDwgEmpty: return;
  case kDwgReal: return filer->wrDouble(getDouble());
  case kDwgInt16: return filer->wrInt16(getInt16());
  case kDwgInt32: return filer->wrInt32(getInt32());
  case kDwgInt64: return filer->wrInt64(getInt64());
  case kDwgText: return filer->wrString(getString());
  case kDwgPoint2d:
  case kDwgPoint3d: return filer->wrPoint3d(getPoint3d());
  // References: the row with the matching type supplies the write method, and the handle is
  // resolved in the database of the filer.
  default:
    for (const ReferenceKind& kind : kReferenceKinds)
      if (kind.type == m_type) (filer->*kind.write)(getObjectId(filer->database()));
  }
}

void KvDbEvalVariant::dxfOutFields(KvDbDxfFiler* filer) const {
  switch (m_type) {
  case kDwgEmpty: return filer->wrString(309, kNullText);
  // Writes all digits, unlike toString, which stops at twelve.
  case kDwgReal: return filer->wrDouble(restype(), getDouble(), filer->kAllDigits);
  case kDwgInt16: return filer->wrInt16(restype(), getInt16());
  case kDwgInt32: return filer->wrInt32(restype(), getInt32());
  case kDwgInt64: return filer->wrInt64(restype(), getInt64());
  case kDwgText: return filer->wrString(restype(), getString());
  case kDwgPoint2d:
  case kDwgPoint3d: return filer->wrPoint3d(restype(), getPoint3d());
  default: return filer->wrObjectId(restype(), getObjectId(filer->database()));
  }
}
