// Visual styles in DXF filers: the description and the type, then
//   up to AC1021  the first 28 traits, each with its own group code
//   AC1024        the version 2 and the same groups, each followed by its operation
//   later         the version 3 and a list of all 58 traits, with group codes by type, each followed by its operation
#include "DbDxfFiler.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbVisualStyleImpl.h"
#include "Filers/FileChecks.h"
#include <algorithm>

using namespace KvGiVisualStyleProperties;

namespace {

// The position is the trait number: group 175 stands at index 12 and belongs to trait 12.
// rdOwnGroup searches the table backwards, so each code may occur once and must differ from the
// codes that dxfInFields handles itself.
constexpr int kOwnGroups[KvDbVisualStyleImpl::kFirstLaterTrait] = { // by trait number
    71, 72, 73, 90, 40, 41, 63, 74, 91,  64,  65,  75, 175, 42,
    92, 66, 43, 76, 77, 78, 67, 79, 170, 171, 290, 93, 44,  173};
// The index is the number of the KvGiVariant type, so the order depends on that enumeration: after
// the 0 come boolean, integer, double, colour and string.
constexpr int kListGroups[] = {0, 290, 90, 40, 62, 1}; // by trait type
// Colours pass their distance from kColorGroup to dxfOut and dxfIn. A colour in group 63 has the
// distance 1, one in group 67 the distance 5.
constexpr int kColorGroup = 62, kTrueColorGroup = 420, kOperationGroup = 176;
constexpr KvUInt16 kIdleColorIndex = 5; // precedes the mono colour, without a meaning

// The group code alone decides in DXF whether an integer has 16 or 32 bits, so wrValue must ask
// before it chooses the call.
bool isWide(int group) { return KvDxfCode::_getType(group) == KvDxfCode::Integer32; }

// --- one value

void wrValue(KvDbDxfFiler* filer, int group, Property property, const KvStoredTrait& trait) {
  // The type of the trait selects the call, while the group comes from the caller. This way the
  // same function serves both the own groups and the list.
  switch (KvGiVisualStyle::propertyType(property)) {
  case KvGiVariant::kBoolean: return filer->wrBool(group, trait.as<bool>());
  case KvGiVariant::kDouble: return filer->wrDouble(group, trait.as<double>(), filer->kAllDigits);
  case KvGiVariant::kColor: return trait.as<KvCmColor>().dxfOut(filer, group - kColorGroup);
  case KvGiVariant::kString: return filer->wrString(group, trait.as<KvString>());
  default:
    // A 16-bit group receives only the low half of the value. In the group of kEdgeStyles the
    // value is cut in the same way although the group has 32 bits: 0x18000 is written as -32768.
    const auto narrow = static_cast<KvInt16>(trait.as<KvInt32>());
    if (!isWide(group)) return filer->wrInt16(group, narrow);
    return filer->wrInt32(group, group == kOwnGroups[kEdgeStyles] ? narrow : trait.as<KvInt32>());
  }
}

// The type of the result follows from the group just read, not from the trait. Integers of 16 bits
// are widened, so integer traits get a KvInt32 from either size.
KvGiVariant::Value rdValue(KvDbDxfFiler* filer, int group) { // all types except colours
  switch (KvDxfCode::_getType(group)) {
  case KvDxfCode::Bool: return filer->rdBool();
  case KvDxfCode::Integer16: return KvInt32{filer->rdInt16()};
  case KvDxfCode::Integer32: return filer->rdInt32();
  case KvDxfCode::Double: return filer->rdDouble();
  default: return filer->rdString();
  }
}

// The caller has already taken the group code, but dxfIn reads its items itself, as a colour can
// consist of several groups. Therefore the item is pushed back first.
KvCmColor rdColor(KvDbDxfFiler* filer, int group) {
  filer->pushBackItem();
  KvCmColor color;
  color.dxfIn(filer, group - kColorGroup);
  return color;
}

void wrOperation(KvDbDxfFiler* filer, const KvGiVisualStyleImpl& traits, Property property) {
  if (filer->dwgVersion() > KvDb::vAC21)
    filer->wrInt16(kOperationGroup, static_cast<KvInt16>(traits.operation(property)));
}

// Must be called directly after the value of the trait has been read, since the operation carries
// no trait number. If another group follows instead, this is reported and the operation of the
// trait stays as it was.
void dxfInOperation(KvDbDxfFiler* filer, KvGiVisualStyleImpl& traits, int index) {
  if (filer->dwgVersion() <= KvDb::vAC21) return;
  KV_CHECK_FILE_TEXT_ONCE(index < kPropertyCount && !filer->atEOF(),
                          "index >= 0 && index < KvGiVisualStyleProperties::kPropertyCount && !pFiler->atEOF()");
  if (filer->nextIs(kOperationGroup))
    traits.setTrait(Property(index), KvGiVisualStyle::Operation(filer->rdInt16()));
  else
    KV_REPORT_FILE_ONCE();
}

// --- traits with their own group codes

void wrOwnGroups(KvDbDxfFiler* filer, const KvGiVisualStyleImpl& traits) {
  for (int i = 0; i < KvDbVisualStyleImpl::kFirstLaterTrait; ++i) {
    const auto property = Property(i);
    // dxfInFields reads this extra colour in its case for kColorGroup and discards it.
    if (property == kFaceMonoColor) filer->wrInt16(kColorGroup, kIdleColorIndex);
    // The value goes directly before the display settings and only into versions without
    // operations. dxfInFields accepts group 174 wherever it occurs.
    if (property == kDisplaySettings && filer->dwgVersion() <= KvDb::vAC21)
      filer->wrInt16(174, static_cast<KvInt16>(traits.edgeStyle().edgeStyleApply()));
    wrValue(filer, kOwnGroups[i], property, traits.stored(property));
    wrOperation(filer, traits, property);
  }
}

void rdOwnGroup(KvDbDxfFiler* filer, int group, KvGiVisualStyleImpl& traits) {
  // A code that is not found gives the end of the table, so the difference is 28, which equals
  // kFirstLaterTrait. Group 175 gives 12.
  const auto property = Property(std::ranges::find(kOwnGroups, group) - kOwnGroups);
  if (property == KvDbVisualStyleImpl::kFirstLaterTrait) {
    KV_REPORT_FILE_ONCE();
    return;
  }
  // Colours need their own reader because rdValue takes a single item.
  if (KvGiVisualStyle::propertyType(property) == KvGiVariant::kColor)
    traits.stored(property).color() = rdColor(filer, group);
  else
    traits.store(property, rdValue(filer, group));
  dxfInOperation(filer, traits, property);
}

// --- list of traits

void dxfOutTraits(KvDbDxfFiler* filer, const KvGiVisualStyleImpl& traits) {
  // The reader needs the count before the first value, as it stops after that many values.
  filer->wrInt16(70, kPropertyCount);
  for (int i = 0; i < kPropertyCount; ++i) {
    const auto property = Property(i);
    // Only the value of the stored trait is passed on, through a temporary trait. The style itself
    // stays unchanged.
    KvStoredTrait nameless;
    nameless.set(property, traits.stored(property).value());
    wrValue(filer, kListGroups[KvGiVisualStyle::propertyType(property)], property, nameless);
    wrOperation(filer, traits, property);
  }
}

void rdListValue(KvDbDxfFiler* filer, int group, KvGiVisualStyleImpl& traits, Property property) {
  // The list contains no trait numbers, so the position decides which trait is meant and the group
  // only tells the type. A colour may start with either of its two groups, and both are read with
  // kColorGroup as the base.
  const bool isValueOfTrait = group == kColorGroup || group == kTrueColorGroup
                                  ? traits.setTrait(property, rdColor(filer, kColorGroup))
                                  : traits.setTraitValue(property, rdValue(filer, group));
  KV_CHECK_FILE(isValueOfTrait);
  dxfInOperation(filer, traits, property);
}

void dxfInTraits(KvDbDxfFiler* filer, KvDbVisualStyleImpl* impl) {
  // -1 means that the count has not been read yet. Until then the loop continues regardless of the
  // index.
  int numProps = -1, nIndex = 0;
  while (!filer->atEOF() && (numProps < 0 || nIndex < numProps)) {
    switch (const int group = filer->nextItem()) {
    // dxfOutFields writes the flag after the version and before the list. By then dxfInFields has
    // handed over to this function, so the flag has to be read here.
    case 291: impl->m_isInternalUseOnly = filer->rdBool(); break;
    case 70:
      numProps = filer->rdInt16();
      // The limit keeps nIndex within the trait numbers: 58 is accepted, while 0, a negative count
      // and 59 end in the exception.
      if (numProps > 0 && numProps <= kPropertyCount) break;
      KV_REPORT_FILE_ONCE();
      throw KvError_WithId(eDwgObjectImproperlyRead, impl->objectId(), L"KvDbVisualStyle");
    case 1:
    case 40:
    case 90:
    case 290:
    case kColorGroup:
    case kTrueColorGroup:
      KV_CHECK_FILE(nIndex < numProps);
      rdListValue(filer, group, *impl->m_pTraits, Property(nIndex++));
      break;
    default: KV_REPORT_FILE_ONCE();
    }
  }
  // The two differ if the data end early, for example after 40 of 58 values.
  KV_CHECK_FILE(nIndex == numProps);
}

} // namespace

void KvDbVisualStyle::dxfOutFields(KvDbDxfFiler* filer) const {
  const Impl* pImpl = reading<Impl>(this);
  const KvGiVisualStyleImpl& traits = *pImpl->m_pTraits;
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  filer->wrString(2, pImpl->m_description);
  filer->wrInt16(70, static_cast<KvInt16>(traits.type()));
  if (filer->dwgVersion() <= KvDb::vAC21) {
    wrOwnGroups(filer, traits);
    filer->wrBool(291, pImpl->m_isInternalUseOnly);
    filer->wrDouble(45, pImpl->m_dUnknown, filer->kAllDigits);
    return;
  }
  KV_ASSERT_ONCE(pImpl->m_version == 2 || pImpl->m_version == 3);
  const bool asList = filer->dwgVersion() > KvDb::vAC24;
  // The version must precede the list. Before it, group 70 is the type of the style; after a 3,
  // the reader is in dxfInTraits, where group 70 is the count.
  filer->wrInt16(177, asList ? 3 : 2);
  filer->wrBool(291, pImpl->m_isInternalUseOnly);
  if (asList)
    dxfOutTraits(filer, traits);
  else
    wrOwnGroups(filer, traits);
}

KvResult KvDbVisualStyle::dxfInFields(KvDbDxfFiler* filer) {
  Impl* pImpl = writing<Impl>(this);
  KvGiVisualStyleImpl& traits = *pImpl->m_pTraits;
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // Without the subclass marker there is nothing to read, and the style keeps its values.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  while (!filer->atEOF()) {
    switch (const int group = filer->nextItem()) {
    case 2: pImpl->m_description = filer->rdString(); break;
    case 70: traits.storeType(KvGiVisualStyle::Type(filer->rdInt16())); break;
    case 174: traits.edgeStyle().setEdgeStyleApply(KvGiEdgeStyle::EdgeStyleApply(filer->rdInt16())); break;
    case 291: pImpl->m_isInternalUseOnly = filer->rdBool(); break;
    case kColorGroup: {
      const KvCmColor unkColor = rdColor(filer, group);
      KV_CHECK_FILE_TEXT_ONCE(unkColor.isByACI() && unkColor.colorIndex() == kIdleColorIndex,
                              "unkColor.colorIndex() == 5");
      break;
    }
    case 45:
      pImpl->m_dUnknown = filer->rdDouble();
      KV_CHECK_FILE(pImpl->m_dUnknown == 0.);
      break;
    case 177:
      pImpl->m_version = static_cast<KvUInt16>(filer->rdInt16());
      KV_CHECK_FILE_ONCE(pImpl->m_version == 2 || pImpl->m_version == 3);
      if (pImpl->m_version == 3)
        dxfInTraits(filer, pImpl);
      else
        ++pImpl->m_version;
      break;
    // The remaining codes are looked up among the own groups, and unknown ones are reported there.
    default: rdOwnGroup(filer, group, traits);
    }
  }
  return eOk;
}
