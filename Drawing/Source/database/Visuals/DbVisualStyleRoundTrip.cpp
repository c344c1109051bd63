// The data of a visual style that the fields of older files do not include. They are stored in its round-trip record.
// Each value follows a key (102) with the number of its trait:
//
//   "RTVSPropertyOp7"        70   up to AC1021, the operations of all traits
//   "RTVSPost2010Prop37"          up to AC1024, the values of the later traits; a colour has two, whose keys end in
//                                 "ColorIndex" and "ColorRGB"
//   "RTVSPost2010PropOp37"   70   after each of these, its operation
#include "DbDxfFiler.h"
#include "Dictionaries/ObjectXrecords.h"
#include "DbUtils.h"
#include "DbVisualStyleImpl.h"
#include "Dictionaries/RoundTripRecord.h"
#include "VisualStyleUse.h"
#include "Objects/Conversion.h"
#include "XData/AcadGroups.h"
#include <algorithm>
#include <optional>
#include <string_view>

using namespace KvGiVisualStyleProperties;

namespace {

// kValueKey is also the beginning of kOperationKey. parseKey tells them apart by the digit that
// must follow the prefix.
constexpr KvChar kOldOperationKey[] = L"RTVSPropertyOp", kOperationKey[] = L"RTVSPost2010PropOp",
                 kValueKey[] = L"RTVSPost2010Prop", kColorIndex[] = L"ColorIndex", kColorRGB[] = L"ColorRGB";
// Red, green and blue occupy the low 24 bits, so a bit set in the highest byte can mark a colour
// without RGB.
constexpr KvUInt32 kNoRGB = 0xFF000000;

// --- writing

void wrKey(KvDbDxfFiler* filer, const KvChar* prefix, int index, const KvChar* suffix = L"") {
  filer->wrString(102, KvString().format(L"%ls%d%ls", prefix, index, suffix));
}

// A colour takes two keys with one value each, the index first. The reader applies them in this
// order, so an RGB value replaces the colour made from the index.
void wrValue(KvDbDxfFiler* filer, Property property, const KvStoredTrait& trait) {
  const KvGiVariant::VariantType type = KvGiVisualStyle::propertyType(property);
  wrKey(filer, kValueKey, property, type == KvGiVariant::kColor ? kColorIndex : L"");
  switch (type) {
  case KvGiVariant::kBoolean: return filer->wrInt8(280, trait.as<bool>());
  case KvGiVariant::kInt: return filer->wrInt32(90, trait.as<KvInt32>());
  case KvGiVariant::kDouble: return filer->wrDouble(140, trait.as<double>());
  case KvGiVariant::kString: return filer->wrString(1, trait.as<KvString>());
  default:
    const KvCmColor& color = trait.as<KvCmColor>();
    filer->wrInt32(90, color.indexToFile());
    wrKey(filer, kValueKey, property, kColorRGB);
    // The mask removes the highest byte: 0xC2102030 is written as 0x00102030.
    filer->wrUInt32(90, color.isByColor() ? color.color() & ~kNoRGB : kNoRGB);
  }
}

void writeTraits(KvDbDxfFiler* filer, const KvGiVisualStyleImpl& traits, KvDb::DwgVersion version) {
  const auto wrOperation = [&](const KvChar* prefix, int index) {
    wrKey(filer, prefix, index);
    filer->wrInt16(70, static_cast<KvInt16>(traits.operation(Property(index))));
  };
  // The fields of these versions contain no operations, so those of all 58 traits are saved. The
  // loop below then writes the operations of the later traits once more, under the other key.
  if (version <= KvDb::vAC21)
    for (int i = 0; i < kPropertyCount; ++i) wrOperation(kOldOperationKey, i);
  for (int i = KvDbVisualStyleImpl::kFirstLaterTrait; i < kPropertyCount; ++i) {
    wrValue(filer, Property(i), traits.stored(Property(i)));
    wrOperation(kOperationKey, i);
  }
}

// --- reading; functions return false to stop

struct Key {
  Property property; // kPropertyCount if the number is higher than that of the last trait
  std::wstring_view suffix;
};

// With kValueKey, "RTVSPost2010Prop37ColorRGB" gives the number 37 and the suffix "ColorRGB". The
// suffix points into the text, which must outlive the key.
std::optional<Key> parseKey(std::wstring_view text, std::wstring_view prefix) {
  if (!text.starts_with(prefix)) return std::nullopt;
  int number = 0;
  size_t end = prefix.size();
  // The number is limited after each digit, so a long row of digits cannot overflow: 9999 runs
  // through 9, 58, 58 and 58.
  for (; end < text.size() && text[end] >= L'0' && text[end] <= L'9'; ++end)
    number = std::min<int>(number * 10 + (text[end] - L'0'), kPropertyCount);
  // Rejects "RTVSPost2010PropOp37" as a value key, since an O follows the prefix instead of a
  // digit.
  if (end == prefix.size()) return std::nullopt;
  return Key{Property(number), text.substr(end)};
}

// Called once for each of the two keys of a colour. An RGB item with a bit of kNoRGB leaves the
// colour set from the index and lets reading go on, whereas an unknown suffix stops it.
bool rdColor(KvDbDxfFiler* filer, const Key& key, KvGiVisualStyleImpl& traits) {
  const KvUInt32 value = filer->rdUInt32();
  KvCmEntityColor color;
  if (key.suffix == kColorIndex)
    color.setColorIndex(static_cast<KvUInt16>(value));
  else if (key.suffix != kColorRGB)
    return false;
  else if (value & kNoRGB)
    return true;
  else
    color.setColor(color.color() | value);
  return traits.setTrait(key.property, color);
}

bool rdValue(KvDbDxfFiler* filer, const Key& key, KvGiVisualStyleImpl& traits) {
  const int group = filer->nextItem();
  // Group 90 contains integers as well as both parts of a colour, so the type of the trait has to
  // decide.
  if (group == 90 && KvGiVisualStyle::propertyType(key.property) == KvGiVariant::kColor)
    return rdColor(filer, key, traits);
  KvGiVariant::Value value;
  switch (group) {
  case 280: value = filer->rdInt8() != 0; break;
  case 90: value = filer->rdInt32(); break;
  case 140: value = filer->rdDouble(); break;
  case 1: value = filer->rdString(); break;
  default: return false;
  }
  const bool isValueOfTrait = traits.setTraitValue(key.property, value);
  KV_ASSERT(isValueOfTrait);
  return true;
}

// Reads one key with its value. The value key is tried first, then the two operation keys. An
// unknown key, an unexpected group or a value key with too high a number ends the reading.
bool rdItem(KvDbDxfFiler* filer, KvGiVisualStyleImpl& traits) {
  if (filer->nextItem() != 102) return false;
  const KvString text = filer->rdString();
  if (const std::optional<Key> key = parseKey(text.c_str(), kValueKey))
    return key->property != kPropertyCount && rdValue(filer, *key, traits);
  std::optional<Key> key = parseKey(text.c_str(), kOldOperationKey);
  if (key && key->property == kPropertyCount) { // written by a newer program
    // Skips the operation that belongs to the unknown trait, so that the next call starts at a key
    // again.
    filer->nextItem();
    return true;
  }
  if (!key) key = parseKey(text.c_str(), kOperationKey);
  return key && filer->nextIs(70) && traits.setTrait(key->property, KvGiVisualStyle::Operation(filer->rdInt16()));
}

// --- the extended data that mark styles in files up to AC1018

constexpr KvChar kMark[] = L"AcDbSavedByObjectVersion";

void removeMark(KvDbObject* style) {
  KvAcadGroups groups(style);
  groups.take(kMark, {1070});
  groups.store();
}

void setMark(KvDbObject* style) {
  // An earlier mark is taken away first, so saving repeatedly does not add up marks.
  removeMark(style);
  const KvResBufPtr mark = KvResBuf::newRb(1000, kMark);
  mark->setNext(KvResBuf::newRb(1070, KvInt16{0}));
  KvDbUtils::appendAcadXData(style, mark);
}

} // namespace

void KvDbVisualStyleImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  // An unused anonymous custom style is not worth converting. It is erased before the base class
  // and the round-trip record are dealt with, and nothing else is done for it.
  if (m_pTraits->type() == KvGiVisualStyle::kCustom && isAnonymousVisualStyle(static_cast<KvDbVisualStyle*>(object)) &&
      !isVisualStyleInUse(database(), objectId())) {
    (void)object->erase(); // an overrule may refuse this
    return;
  }
  KvDbObjectImpl::decomposeForSave(object, type, version);
  if (version <= KvDb::vAC18) setMark(object);
  const bool keeps = kvdbSavesRoundTrip(object);
  // For these versions the style is either erased or, if round-trip data are kept and the target
  // is not DWG, saved as a proxy. The record below is meant for the versions after AC14 up to
  // AC1024.
  if (version <= KvDb::vAC14) {
    if (!keeps)
      (void)object->erase(); // an overrule may refuse this
    else if (type != KvDb::kDwg)
      kvdbSaveAsProxy(object, type, version);
  } else if (version <= KvDb::vAC24 && keeps) {
    kvdbWriteRecord(object, kRoundTripRecordName,
                    [&](KvDbDxfFiler* filer) { writeTraits(filer, *m_pTraits, version); });
  }
}

void KvDbVisualStyleImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                         KvDbAuditInfo* auditInfo) {
  KvDbObjectImpl::composeForLoad(object, type, version, auditInfo);
  removeMark(object);
  // These defaults must be set before the record is read, so that values saved in it replace them.
  if (version <= KvDb::vAC24 && m_pTraits->type() == KvGiVisualStyle::k2dWireframe) { // later files contain these
    m_pTraits->store(kDrawAs2dWireframe, true);
    m_pTraits->store(kProperty30, false);
  }
  kvdbTakeRecord(object, kRoundTripRecordName, [this](KvDbDxfFiler* filer) {
    // Traits read before a failing item keep their new values; the rest of the record is not
    // applied.
    while (!filer->atEOF())
      if (!rdItem(filer, *m_pTraits)) return false;
    return true;
  });
}
