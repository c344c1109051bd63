// KvDbEvalVariant: one value whose type is known at run time: a number, a text, a point or an object id. Evaluation and
// parameters exchange such values. Use it as an ordinary value; init() makes one on the heap.
//
//   KvDbEvalVariant width = 2.5;
//   double value;
//   if (width.getValue(value) == eOk) ...
#pragma once

#include "ResBuf.h"

class KvDbDwgFiler;
class KvDbDxfFiler;
class KvDbEvalVariant;

using KvDbEvalVariantPtr = KvSmartPtr<KvDbEvalVariant>;

enum DwgDataType : int { // as stored and compared; the numbers left out are never used here
  kDwgEmpty = 0,
  kDwgReal = 1,
  kDwgInt32 = 2,
  kDwgInt16 = 3,
  kDwgText = 5,
  kDwgHardOwnershipId = 8,
  kDwgSoftOwnershipId = 9,
  kDwgHardPointerId = 10,
  kDwgSoftPointerId = 11,
  kDwgPoint3d = 12,
  kDwgInt64 = 13,
  kDwgPoint2d = 14
};

class KvDbEvalVariant : public KvStaticRxObject<KvResBuf> {
public:
  KV_DECLARE_MEMBERS(KvDbEvalVariant);
  static constexpr const KvChar* valueTypeName() { return L"KvDbEvalVariant"; } // as a type of KvRxValue

  KvDbEvalVariant() = default;
  KvDbEvalVariant(const KvDbEvalVariant& other) { *this = other; }
  KvDbEvalVariant(KvDbEvalVariant&& other) noexcept { swap(other); }
  explicit KvDbEvalVariant(const KvDbEvalVariant* other) { // null: empty
    if (other) *this = *other;
  }

  // --- from a value: constructor and assignment, with the group code that the value gets
#define KV_VARIANT_FROM(T, code, assignedCode)                                                                         \
  KvDbEvalVariant(T value) { setValue(code, value); }                                                                  \
  KvDbEvalVariant& operator=(T value) {                                                                                \
    setValue(assignedCode, value);                                                                                     \
    return *this;                                                                                                      \
  }
  KV_VARIANT_FROM(double, 40, 40)
  KV_VARIANT_FROM(KvInt16, 70, 70)
  KV_VARIANT_FROM(KvInt32, 90, 90)
  KV_VARIANT_FROM(KvInt64, 160, 160)
  KV_VARIANT_FROM(const KvString&, 1, kRtString)
  KV_VARIANT_FROM(const KvDbObjectId&, 330, 330)
  KV_VARIANT_FROM(const KvGePoint2d&, kRtPoint2d, kRtPoint2d)
  KV_VARIANT_FROM(const KvGePoint3d&, kRtPoint3d, kRtPoint3d)
#undef KV_VARIANT_FROM
  template<class T>
  static KvDbEvalVariantPtr init(const T& value) { // any of these values, a result buffer or a variant
    KvDbEvalVariantPtr variant = createObject();
    *variant = value;
    return variant;
  }
  static KvDbEvalVariantPtr init(const KvDbEvalVariant* other) { return init(KvDbEvalVariant(other)); }

  // --- from a result buffer or another variant, with all that follow it. Buffers with a bool, bytes, an id or a 64-bit
  // integer have no counterpart: the variant keeps its value. Nothing following leaves the own list in place.
  KvDbEvalVariant(const KvResBuf& buffer) { *this = buffer; }
  KvDbEvalVariant& operator=(const KvResBuf& buffer);
  KvDbEvalVariant& operator=(const KvDbEvalVariant& other);
  KvDbEvalVariant& operator=(KvDbEvalVariant&& other) noexcept;
  void copyFrom(const KvRxObject* source) override; // nothing when the source is no variant

  // --- the value. Setting takes any group code of the value's type (else KvError_InvalidResBuf); for ids 330, 340, 350
  // and 360, which say the kind of reference (else eNotImplemented). Getting another type is eWrongType and leaves the
  // argument alone.
  KvResult setValue(int code, double value);
  KvResult setValue(int code, KvInt16 value);
  KvResult setValue(int code, KvInt32 value);
  KvResult setValue(int code, KvInt64 value);
  KvResult setValue(int code, const KvString& value);
  KvResult setValue(int code, const KvDbObjectId& value);
  KvResult setValue(int code, const KvGePoint2d& value);
  KvResult setValue(int code, const KvGePoint3d& value);
  KvResult getValue(double& value) const;
  KvResult getValue(KvInt16& value) const;
  KvResult getValue(KvInt32& value) const;
  KvResult getValue(KvInt64& value) const;
  KvResult getValue(KvString& value) const;
  KvResult getValue(KvDbObjectId& value, const KvDbDatabase* database) const; // throws eNoDatabase without one
  KvResult getValue(KvGePoint2d& value) const;
  KvResult getValue(KvGePoint3d& value) const;
  DwgDataType getType() const { return m_type; }
  bool isEmpty() const { return m_type == kDwgEmpty; }
  void clear(); // what follows stays

  // --- numbers and text. Numbers: KvError_InvalidResBuf for other types and for a real outside 32 bits; halves round
  // up.
  int getAsInt() const;
  double getAsDouble() const;
  KvString toString() const;

  // --- comparing. Different types are never equal; they are ordered by type. Reals less than 1e-10 apart are equal.
  bool operator==(const KvDbEvalVariant& other) const;
  bool operator!=(const KvDbEvalVariant& other) const { return !(*this == other); }
  bool operator>(const KvDbEvalVariant& other) const;
  bool operator<(const KvDbEvalVariant& other) const { return !(*this > other) && !(*this == other); }
  bool operator<=(const KvDbEvalVariant& other) const { return !(*this > other) || *this == other; }
  bool operator>=(const KvDbEvalVariant& other) const { return *this > other || *this == other; }

  // --- filing, called by the owner among its fields. A code that carries no known value reads as empty.
  KvResult dwgInFields(KvDbDwgFiler* filer);
  void dwgOutFields(KvDbDwgFiler* filer) const;
  KvResult dxfInFields(KvDbDxfFiler* filer);
  void dxfOutFields(KvDbDxfFiler* filer) const;

private:
  void takeValue(const KvResBuf& buffer);
  void takeValue(const KvDbEvalVariant& other);
  void takeList(const KvResBuf* rest);
  void swap(KvDbEvalVariant& other) noexcept;
  template<class Filer> bool readValue(int code, Filer* filer);

  DwgDataType m_type = kDwgEmpty;
};
