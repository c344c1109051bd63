// Visual styles in DWG filers: the description and the type, then
//   up to AC1021  the first 28 traits without operations, with their own order and number sizes
//   AC1024        the version 2, the flag "internal", the first 28 traits by number, each with its operation
//   later         the same with all 58 traits
// Filers in memory also get edgeStyleApply, which only the first form contains, because undo would lose it otherwise.
#include "DbDwgFiler.h"
#include "DbVisualStyleImpl.h"
#include <algorithm>
#include <cmath>

using namespace KvGiVisualStyleProperties;

namespace {

// A width other than kFull overrides the size that follows from the type of the trait.
// kWholeNumber turns a double into a 32-bit integer, so its fraction is lost in the file.
enum Width { kFull, kInt16, kUInt8, kWholeNumber };
// The number lies one past the last trait, so it cannot collide with one. wrTrait and rdTrait must
// test for it before they look up a stored trait or its type.
constexpr Property kEdgeStyleApply = kPropertyCount; // not a trait, but written as one

// The order of the rows is the order in the file. Reader and writer both run through this table,
// so moving a row or changing a width makes existing files unreadable. It has 29 rows: the 28
// early traits and kEdgeStyleApply.
constexpr struct {
  Property property;
  Width width = kFull;
} kFixedLayout[] = {{kFaceLightingModel},
                    {kFaceLightingQuality},
                    {kFaceColorMode},
                    {kFaceOpacityLevel},
                    {kFaceSpecularAmount},
                    {kFaceMonoColor},
                    {kFaceModifiers},
                    {kEdgeModel},
                    {kEdgeStyles},
                    {kEdgeIntersectionColor},
                    {kEdgeObscuredColor},
                    {kEdgeObscuredLinetype},
                    {kEdgeCreaseAngle},
                    {kEdgeModifiers},
                    {kEdgeColor},
                    {kEdgeOpacityLevel},
                    {kEdgeWidth, kInt16},
                    {kEdgeOverhangAmount, kInt16},
                    {kEdgeJitterAmount},
                    {kEdgeSilhouetteColor},
                    {kEdgeSilhouetteWidth, kInt16},
                    {kEdgeHaloGap, kUInt8},
                    {kEdgeIsolines, kInt16},
                    {kEdgeHidePrecision},
                    {kEdgeStyleApply, kInt16},
                    {kEdgeIntersectionLinetype, kInt16},
                    {kDisplaySettings},
                    {kDisplayBrightness, kWholeNumber},
                    {kDisplayShadowType}};

// Converting a double outside the range of the integer is undefined, hence the clamp first. NaN
// would pass through the clamp and needs its own case. Examples: 2.9 gives 2, -2.9 gives -2 and
// 1e12 gives 2147483647.
KvInt32 truncated(double value) {
  return std::isnan(value) ? 0 : static_cast<KvInt32>(std::clamp<double>(value, INT32_MIN, INT32_MAX));
}

// The explicit widths are tested before the type. kInt16 and kUInt8 need a trait that holds an
// integer, kWholeNumber one that holds a double. The narrowing casts keep the low bits: 300
// written as kUInt8 becomes 44.
void wrTrait(KvDbDwgFiler* filer, const KvGiVisualStyleImpl& traits, Property property, Width width) {
  if (property == kEdgeStyleApply) return filer->wrInt16(static_cast<KvInt16>(traits.edgeStyle().edgeStyleApply()));
  const KvStoredTrait& trait = traits.stored(property);
  if (width == kInt16) return filer->wrInt16(static_cast<KvInt16>(trait.as<KvInt32>()));
  if (width == kUInt8) return filer->wrUInt8(static_cast<KvUInt8>(trait.as<KvInt32>()));
  if (width == kWholeNumber) return filer->wrInt32(truncated(trait.as<double>()));
  switch (KvGiVisualStyle::propertyType(property)) {
  case KvGiVariant::kBoolean: return filer->wrBool(trait.as<bool>());
  case KvGiVariant::kInt: return filer->wrInt32(trait.as<KvInt32>());
  case KvGiVariant::kDouble: return filer->wrDouble(trait.as<double>());
  case KvGiVariant::kColor: return trait.as<KvCmColor>().dwgOut(filer);
  default: return filer->wrString(trait.as<KvString>());
  }
}

// The counterpart of wrTrait, with the same cases in the same order. The fields carry no tags, so
// reading a value with another size than it was written with would shift everything after it.
void rdTrait(KvDbDwgFiler* filer, KvGiVisualStyleImpl& traits, Property property, Width width) {
  if (property == kEdgeStyleApply)
    return traits.edgeStyle().setEdgeStyleApply(KvGiEdgeStyle::EdgeStyleApply(filer->rdInt16()));
  // The short forms are widened to KvInt32 again, because that is the type in which wrTrait later
  // asks for the value.
  if (width == kInt16) return traits.store(property, KvInt32{filer->rdInt16()});
  if (width == kUInt8) return traits.store(property, KvInt32{filer->rdUInt8()});
  if (width == kWholeNumber) return traits.store(property, static_cast<double>(filer->rdInt32()));
  switch (KvGiVisualStyle::propertyType(property)) {
  case KvGiVariant::kBoolean: return traits.store(property, filer->rdBool());
  case KvGiVariant::kInt: return traits.store(property, filer->rdInt32());
  case KvGiVariant::kDouble: return traits.store(property, filer->rdDouble());
  // The colour reads itself into the stored trait, so no separate store follows.
  case KvGiVariant::kColor: return traits.stored(property).color().dwgIn(filer);
  default: return traits.store(property, filer->rdString());
  }
}

// The result is a count used as a loop bound. Traits are numbered from 0, so the number of the
// first later trait, 28, is also the count of those before it.
Property numTraits(KvDb::DwgVersion version) {
  return version > KvDb::vAC24 ? kPropertyCount : KvDbVisualStyleImpl::kFirstLaterTrait;
}

} // namespace

void KvDbVisualStyle::dwgOutFields(KvDbDwgFiler* filer) const {
  const Impl* pImpl = reading<Impl>(this);
  const KvGiVisualStyleImpl& traits = *pImpl->m_pTraits;
  const KvDb::DwgVersion version = filer->dwgVersion();
  KvDbObject::dwgOutFields(filer);
  filer->wrString(pImpl->m_description);
  filer->wrInt32(traits.type());
  if (version <= KvDb::vAC21) {
    for (const auto& [property, width] : kFixedLayout) wrTrait(filer, traits, property, width);
    // This number exists in AC1021 alone, between the traits and the flag. dwgInFields expects it
    // at the same place.
    if (version == KvDb::vAC21) filer->wrDouble(pImpl->m_dUnknown);
    filer->wrBool(pImpl->m_isInternalUseOnly);
    return;
  }
  KV_ASSERT(pImpl->m_version == 2 || pImpl->m_version == 3);
  // The number written is 2 even if m_version is 3. Whether the later traits follow is decided by
  // the version of the filer.
  filer->wrInt16(2);
  filer->wrBool(pImpl->m_isInternalUseOnly);
  for (int i = 0; i < numTraits(version); ++i) {
    wrTrait(filer, traits, Property(i), kFull);
    filer->wrInt16(static_cast<KvInt16>(traits.operation(Property(i))));
  }
  if (!filer->isFile()) wrTrait(filer, traits, kEdgeStyleApply, kInt16);
}

KvResult KvDbVisualStyle::dwgInFields(KvDbDwgFiler* filer) {
  Impl* pImpl = writing<Impl>(this);
  KvGiVisualStyleImpl& traits = *pImpl->m_pTraits;
  const KvDb::DwgVersion version = filer->dwgVersion();
  // The data of the base class come first in the stream. If they cannot be read, the fields below
  // keep their values.
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  pImpl->m_description = filer->rdString();
  traits.storeType(KvGiVisualStyle::Type(filer->rdInt32()));
  if (version <= KvDb::vAC21) {
    for (const auto& [property, width] : kFixedLayout) rdTrait(filer, traits, property, width);
    // Versions before AC1021 do not contain the number, so it is reset instead of keeping what the
    // object held before.
    pImpl->m_dUnknown = version == KvDb::vAC21 ? filer->rdDouble() : 0;
    KV_ASSERT(pImpl->m_dUnknown == 0.);
    pImpl->m_isInternalUseOnly = filer->rdBool();
    return eOk;
  }
  // The stream contains 2 in both newer forms. For versions after AC1024 the number is raised to 3
  // below, which marks a style read with all its traits.
  pImpl->m_version = static_cast<KvUInt16>(filer->rdInt16());
  if (pImpl->m_version != 2) KvAssert("pImpl->m_version==2", __FILE__, __LINE__);
  // the expression in the assertion is evaluated in every build
  if (version > KvDb::vAC24) KV_ASSERT(++pImpl->m_version == 3);
  pImpl->m_isInternalUseOnly = filer->rdBool();
  // Each value is followed by its operation, as dwgOutFields writes them, so the two reads must
  // stay in this order.
  for (int i = 0; i < numTraits(version); ++i) {
    rdTrait(filer, traits, Property(i), kFull);
    traits.setTrait(Property(i), Operation(filer->rdInt16()));
  }
  // The condition must match the one at the end of dwgOutFields, or the reader would expect a
  // number that was not written.
  if (!filer->isFile()) rdTrait(filer, traits, kEdgeStyleApply, kInt16);
  return eOk;
}
