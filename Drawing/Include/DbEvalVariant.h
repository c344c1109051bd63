// KvDbEvalVariant: a value whose type is known only at run time: a number, a text, a point or an object id. Evaluation
// and parameters use such values. It can be copied and assigned like a plain value; init() creates one on the heap.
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

enum DwgDataType : int { // the values are stored in files and define the order of variants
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
  static constexpr const KvChar* valueTypeName() { return L"KvDbEvalVariant"; } // name of the type in KvRxValue

  KvDbEvalVariant() = default;
  KvDbEvalVariant(const KvDbEvalVariant& other) { *this = other; }
  KvDbEvalVariant(KvDbEvalVariant&& other) noexcept { swap(other); }
  explicit KvDbEvalVariant(const KvDbEvalVariant* other) { // null gives an empty variant
    if (other) *this = *other;
  }

  // --- construction and assignment from a value. The numbers are the group codes that the value gets.
#define KV_VARIANT_FROM(T, code, assignedCode)                                                                         \
  KvDbEvalVariant(T value) { (void)setValue(code, value); }                                                            \
  KvDbEvalVariant& operator=(T value) {                                                                                \
    (void)setValue(assignedCode, value);                                                                               \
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
  static KvDbEvalVariantPtr init(const T& value) { // from any of these types, a result buffer or a variant
    KvDbEvalVariantPtr variant = createObject();
    *variant = value;
    return variant;
  }
  static KvDbEvalVariantPtr init(const KvDbEvalVariant* other) { return init(KvDbEvalVariant(other)); }

  // --- construction and assignment from a result buffer or another variant, including all items linked after it. The
  // value is kept if a plain result buffer holds a bool, binary data, an id or a 64-bit integer, which cannot be
  // converted. The linked items are kept if the source has none.
  KvDbEvalVariant(const KvResBuf& buffer) { *this = buffer; }
  KvDbEvalVariant& operator=(const KvResBuf& buffer);
  KvDbEvalVariant& operator=(const KvDbEvalVariant& other);
  KvDbEvalVariant& operator=(KvDbEvalVariant&& other) noexcept;
  void copyFrom(const KvRxObject* source) override; // no effect if `source` is not a variant

  // --- value. setValue accepts any group code for the type of the value and throws KvError_InvalidResBuf for others.
  // With an id, the code specifies the kind of reference and must be 330, 340, 350 or 360; otherwise setValue returns
  // eNotImplemented. getValue returns eWrongType and leaves `value` unchanged if the variant has another type.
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
  // Throws eNoDatabase if `database` is null.
  KvResult getValue(KvDbObjectId& value, const KvDbDatabase* database) const;
  KvResult getValue(KvGePoint2d& value) const;
  KvResult getValue(KvGePoint3d& value) const;
  DwgDataType getType() const { return m_type; }
  bool isEmpty() const { return m_type == kDwgEmpty; }
  void clear(); // does not remove the linked items

  // --- conversion. The numeric functions throw KvError_InvalidResBuf if the value is not a number. getAsInt rounds to
  // the nearest integer, halves up, and also throws if that exceeds 32 bits.
  int getAsInt() const;
  double getAsDouble() const;
  KvString toString() const;

  // --- comparison. Variants of different types are never equal and are ordered by type. Reals are equal if they differ
  // by less than 1e-10.
  bool operator==(const KvDbEvalVariant& other) const;
  bool operator!=(const KvDbEvalVariant& other) const { return !(*this == other); }
  bool operator>(const KvDbEvalVariant& other) const;
  bool operator<(const KvDbEvalVariant& other) const { return !(*this > other) && !(*this == other); }
  bool operator<=(const KvDbEvalVariant& other) const { return !(*this > other) || *this == other; }
  bool operator>=(const KvDbEvalVariant& other) const { return *this > other || *this == other; }

  // --- reading and writing among the fields of the owner. An unknown group code is read as an empty variant.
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
