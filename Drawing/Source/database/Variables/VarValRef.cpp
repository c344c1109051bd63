/*
 * Fills result buffers from typed values and reads them back. Each filler sets the buffer's code
 * and then its value. For reading, the conversion operator in the header first calls requireFinite
 * and then chooses int8, int16, transparency or scale by the target type. The integer readers
 * check the width before they narrow the number, because afterwards any number would fit.
 */
#include "VarValRef.h"

#include "DbAnnotationScale.h"
#include "DbErrorInvalidSysvar.h"
#include <cmath>

// `name` is separate from `Type`, so that double and angle become two functions for the same type
// with different codes. `store` is pasted as a call on the buffer and may use `value`.
#define KV_DEFINE_FILLER(name, Type, code, store)                                                                      \
  void name##_to_resbuf(Type value, KvResBuf* buffer) {                                                                \
    buffer->setRestype(code);                                                                                          \
    buffer->store;                                                                                                     \
  }
KV_DEFINE_FILLER(bool, bool, 290, setBool(value))
KV_DEFINE_FILLER(KvInt8, KvInt8, 280, setInt8(value))
KV_DEFINE_FILLER(KvInt16, KvInt16, KvResBuf::kRtInt16, setInt16(value))
KV_DEFINE_FILLER(KvInt32, KvInt32, KvResBuf::kRtInt32, setInt32(value))
KV_DEFINE_FILLER(KvInt64, KvInt64, 160, setInt64(value))
KV_DEFINE_FILLER(KvCodePageId, KvCodePageId, KvResBuf::kRtInt16, setInt16(static_cast<KvInt16>(value)))
KV_DEFINE_FILLER(double, double, KvResBuf::kRtDouble, setDouble(value))
KV_DEFINE_FILLER(angle, double, KvResBuf::kRtOrient, setDouble(value))
KV_DEFINE_FILLER(KvString, const KvString&, KvResBuf::kRtString, setString(value))
KV_DEFINE_FILLER(KvGePoint2d, const KvGePoint2d&, KvResBuf::kRtPoint2d, setPoint3d(KvGePoint3d(value.x, value.y, 0)))
KV_DEFINE_FILLER(KvDbObjectId, const KvDbObjectId&, 330, setHandle(value.getNonForwardedHandle()))
KV_DEFINE_FILLER(KvCmColor, const KvCmColor&, KvResBuf::kRtColor, setColor(value))
KV_DEFINE_FILLER(KvDbDate, const KvDbDate&, KvResBuf::kRtDouble, setDouble(value.julianFraction()))
#undef KV_DEFINE_FILLER

static KvString transparencyText(const KvCmTransparency& value) {
  // The text gives transparency but the alpha gives opacity: 0.6 becomes 100 - 60, so "40".
  // Rounding is needed because a product such as 0.29 * 100 lies just below 29 and a plain cast
  // would make it 28.
  switch (value.method()) {
  case KvCmTransparency::kByLayer: return byLayerNameStr;
  case KvCmTransparency::kByBlock: return byBlockNameStr;
  case KvCmTransparency::kErrorValue: return L".";
  case KvCmTransparency::kByAlpha:
    return KvString().format(L"%d", 100 - static_cast<int>(std::lround(value.alphaPercent() * 100)));
  }
  KV_FAIL_ONCE();
  return KvString();
}

void KvCmTransparency_to_resbuf(const KvCmTransparency& value, KvResBuf* buffer) {
  KvString_to_resbuf(transparencyText(value), buffer);
}

// Refers to the buffer and the name without copying them, so both must outlive this object.
KvVarValRef::KvVarValRef(const KvResBuf* value, KvDbDatabase* database, const KvChar* name)
    : m_value(value ? *value : throw KvError(eNullObject)), m_pDatabase(database), m_name(name) {}

// Accepts the signed and the unsigned range together: for 8 bits -128 to 255, for 16 bits -32768
// to 65535.
void KvVarValRef::requireWidth(int bits) const {
  const KvDxfCode::Type kind = KvDxfCode::_getType(m_value.restype());
  if (kind != KvDxfCode::Integer16 && kind != KvDxfCode::Integer32) return;
  const KvInt32 number = m_value.getInt32();
  if (number < -(1 << (bits - 1)) || number >= 1 << bits) throw KvError_InvalidSysvarValue(m_name);
}

void KvVarValRef::requireFinite() const {
  const KvDxfCode::Type kind = KvDxfCode::_getType(m_value.restype());
  // Coordinates that are not filled stay 0 and pass, so one test serves points, reals and the
  // remaining kinds.
  KvGePoint3d reals;
  if (kind == KvDxfCode::Point) reals = m_value.getPoint3d();
  if (kind == KvDxfCode::Double || kind == KvDxfCode::Angle) reals.x = m_value.getDouble();
  if (!std::isfinite(reals.x) || !std::isfinite(reals.y) || !std::isfinite(reals.z))
    throw KvError_InvalidSysvarValue(m_name);
}

KvInt8 KvVarValRef::int8() const {
  requireWidth(8);
  return m_value.getInt8();
}

KvInt16 KvVarValRef::int16() const {
  requireWidth(16);
  return m_value.getInt16();
}

KvCmTransparency KvVarValRef::transparency() const {
  constexpr int kMostPercent = 90;
  if (m_value.restype() != KvResBuf::kRtString) throw KvError_InvalidResBuf();
  const KvString text = m_value.getString().trimLeft().trimRight().makeUpper();
  if (text == L"BYLAYER") return KvCmTransparency(KvCmTransparency::kByLayer);
  if (text == L"BYBLOCK") return KvCmTransparency(KvCmTransparency::kByBlock);
  if (text == L".") return KvCmTransparency(KvCmTransparency::kErrorValue);
  if (text.isEmpty()) throw KvError(eInvalidInput);
  int percent = 0;
  for (int i = 0; i < text.getLength(); ++i) {
    const KvChar digit = text.c_str()[i];
    if (digit < L'0' || digit > L'9') throw KvError(eOutOfRange);
    percent = percent * 10 + (digit - L'0');
    // Tested after each digit, so a long text cannot overflow: `percent` is at most 90 before the
    // next digit and at most 909 after it. "100" is refused at its third digit.
    if (percent > kMostPercent) throw KvError(eOutOfRange);
  }
  KvCmTransparency value;
  value.setAlphaPercent((100 - percent) / 100.0);
  return value;
}

KvDbAnnotationScalePtr KvVarValRef::scale() const {
  const KvString name = m_value.getString();
  // The database is dereferenced here, so a scale can only be read if the constructor was given
  // one.
  kvdbInitializeRuntimeAnnotationCollection(m_pDatabase->getScaleListDictionaryId(true));
  const KvDbAnnotationScalePtr found =
      m_pDatabase->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->getContext(name);
  if (found.isNull()) throw KvError_InvalidSysvarValue(m_name);
  return found;
}
