/*
 * Describes the properties of visual styles and sets them by style type. The types and default
 * values come from VisualStyleTraits.def, so that both stay in step. configureForType first
 * restores the defaults and then applies the rows of kDifferences for the type. The setters end in
 * setTrait with a variant, and accepts() tells whether a variant has the type of its property.
 */
#include "Gi/KvGiVisualStyle.h"

#include "KvError.h"
#include <type_traits>

using namespace KvGiVisualStyleProperties;

KV_NO_CONS_DEFINE_MEMBERS(KvGiVisualStyle, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiVisualStyleTraits, KvGiDrawableTraits);

namespace {
using Style = KvGiVisualStyle;
using Face = KvGiFaceStyle;
using Edge = KvGiEdgeStyle;
using Display = KvGiDisplayStyle;

// Steps through the alternatives of Value until it meets T and uses the index as the enumerator,
// so VariantType must list the types in the same order as Value. A T that is not among them does
// not compile.
template<class T, size_t index = 0> constexpr KvGiVariant::VariantType variantTypeOf() {
  if constexpr (std::is_same_v<T, std::variant_alternative_t<index, KvGiVariant::Value>>)
    return static_cast<KvGiVariant::VariantType>(index);
  else
    return variantTypeOf<T, index + 1>();
}

// The values of a type that differ from those of a new style. Every new drawing stores them.
struct Difference {
  Style::Type type;
  Property property;
  // Also carries whole numbers and flags, which configureForType converts back according to the
  // type of the property.
  double value;
};
// A type without rows here has just the default values.
constexpr Difference kDifferences[] = {
    {Style::kFlat, kFaceLightingQuality, Face::kPerFaceLighting},
    {Style::kFlat, kFaceColorMode, Face::kObjectColor},
    {Style::kFlat, kEdgeModel, Edge::kNoEdges},
    {Style::kFlatWithEdges, kFaceLightingQuality, Face::kPerFaceLighting},
    {Style::kFlatWithEdges, kFaceColorMode, Face::kObjectColor},
    {Style::kGouraud, kFaceColorMode, Face::kObjectColor},
    {Style::kGouraud, kEdgeModel, Edge::kNoEdges},
    {Style::kGouraudWithEdges, kFaceColorMode, Face::kObjectColor},
    {Style::k2dWireframe, kFaceLightingModel, Face::kInvisible},
    {Style::kWireframe, kFaceLightingModel, Face::kInvisible},
    {Style::kHidden, kFaceLightingModel, Face::kConstant},
    {Style::kHidden, kFaceColorMode, Face::kBackgroundColor},
    {Style::kHidden, kEdgeModel, Edge::kFacetEdges},
    {Style::kHidden, kEdgeObscuredLinetype, Edge::kDashed},
    {Style::kBasic, kFaceLightingModel, Face::kConstant},
    {Style::kBasic, kFaceColorMode, Face::kObjectColor},
    {Style::kBasic, kEdgeModel, Edge::kNoEdges},
    {Style::kRealistic, kEdgeModel, Edge::kNoEdges},
    {Style::kRealistic, kDisplaySettings, Display::kBackgrounds | Display::kMaterials | Display::kTextures},
    {Style::kConceptual, kFaceLightingModel, Face::kWarmCool},
    {Style::kConceptual, kEdgeModel, Edge::kFacetEdges},
    {Style::kConceptual, kEdgeStyles, Edge::kSilhouette},
    {Style::kConceptual, kEdgeSilhouetteWidth, 3},
    {Style::kDim, kDisplayBrightness, -50},
    {Style::kBrighten, kDisplayBrightness, 50},
    {Style::kThicken, kEdgeWidth, 6},
    {Style::kThicken, kEdgeModifiers, Edge::kColor | Edge::kWidth},
    {Style::kLinepattern, kEdgeObscuredLinetype, Edge::kDashed},
    {Style::kColorChange, kFaceColorMode, Face::kMonoColor},
    {Style::kEdgeColorOff, kEdgeModifiers, 0},
    {Style::kShadesOfGray, kFaceColorMode, Face::kGray},
    {Style::kSketchy, kEdgeModifiers, Edge::kColor | Edge::kOverhang | Edge::kJitter},
    {Style::kXRay, kFaceOpacityLevel, 0.5},
    {Style::kXRay, kFaceModifiers, Face::kOpacity},
    {Style::kShadedWithEdges, kDisplaySettings, Display::kBackgrounds | Display::kMaterials},
    {Style::kShaded, kEdgeModel, Edge::kNoEdges},
    {Style::kShaded, kDisplaySettings, Display::kBackgrounds | Display::kMaterials},
};

} // namespace

// --- fixed properties of a trait

bool KvGiVisualStyle::holdsFlags(Property property) {
  return property == kFaceModifiers || property == kEdgeStyles || property == kEdgeModifiers ||
         property == kDisplaySettings;
}

KvGiVariant::VariantType KvGiVisualStyle::propertyType(Property property) {
  // Indexed by the property number, so the entries of the .def file must be in the order of the
  // enumeration.
  static constexpr KvGiVariant::VariantType types[] = {
#define KV_TRAIT(name, value) variantTypeOf<decltype(value)>(),
#include "Gi/VisualStyleTraits.def"
#undef KV_TRAIT
  };
  return isValid(property) ? types[property] : KvGiVariant::kUndefined;
}

KvGiVariant::Value KvGiVisualStyle::defaultValue(Property property) {
  switch (property) {
#define KV_TRAIT(name, value)                                                                                          \
  case name:                                                                                                           \
    return value;
#include "Gi/VisualStyleTraits.def"
#undef KV_TRAIT
  // A number that is no property gives an empty Value instead of an error.
  default: return {};
  }
}

KvGiVisualStyle::Operation KvGiVisualStyle::defaultOperation(Property property) {
  if (!isValid(property)) return Operation::kInvalidOperation;
  return property == kProperty51 || property == kProperty52 ? Operation::kInherit : Operation::kSet;
}

bool KvGiVisualStyle::accepts(Property property, const KvGiVariant* value) {
  // The types must match exactly: an int is not accepted for a double property.
  return isValid(property) && value && value->type() == propertyType(property);
}

// --- types

void KvGiVisualStyle::configureForType(Type type) {
  if (!isValid(type)) throw KvError(eInvalidInput);
  // Types strictly between these two leave the style untouched, without an error.
  if (type > kColorChange && type < kJitterOff) return;
  // These two are set for custom styles as well, which keep everything else as it is.
  setTrait(kDrawAs2dWireframe, type == k2dWireframe);
  setTrait(kProperty30, type != k2dWireframe);
  if (type == kCustom) return;

  // Resets the whole range first, so that nothing of an earlier type remains where the new one has
  // no row.
  for (Property property = kFaceLightingModel; property <= kDisplayShadowType; property = Property(property + 1))
    setTraitValue(property, defaultValue(property));
  setTraitValue(kEdgeWiggleAmount, defaultValue(kEdgeWiggleAmount));
  for (const Difference& row : kDifferences) {
    if (row.type != type) continue;
    // The table stores doubles, but an int property needs an int variant. Flags such as those of
    // kEdgeModifiers therefore go through the cast.
    if (propertyType(row.property) == KvGiVariant::kInt)
      setTrait(row.property, static_cast<KvInt32>(row.value));
    else
      setTrait(row.property, row.value);
  }
}

bool KvGiVisualStyle::changeType(Type& stored, Type type) {
  try {
    // Throws before it changes anything if the type is not valid, so after a failure both the
    // traits and `stored` are as before.
    configureForType(type);
  } catch (const KvError&) {
    return false;
  }
  stored = type;
  return true;
}

// --- traits by number

bool KvGiVisualStyle::setTraitValue(Property property, const KvGiVariant::Value& value, Operation operation) {
  // The variant ends with this call, so its address must not be kept.
  KvStaticRxObject<KvGiVariant> variant;
  variant.setValue(value);
  return setTrait(property, &variant, operation);
}

bool KvGiVisualStyle::setTrait(Property property, const KvCmColorBase& value, Operation operation) {
  KvCmEntityColor color;
  // Only the color value is carried over; whatever else a KvCmColorBase holds is dropped.
  color.setColor(value.color());
  return setTrait(property, color, operation);
}

bool KvGiVisualStyle::traitFlag(Property property, KvUInt32 flag) const {
  // The range is checked first because trait() is dereferenced. With several bits in `flag`, one
  // that is set is enough.
  return isValid(property) && (static_cast<KvUInt32>(trait(property)->asInt()) & flag) != 0;
}

bool KvGiVisualStyle::setTraitFlag(Property property, KvUInt32 flag, bool on) {
  if (!holdsFlags(property)) return false;
  const auto flags = static_cast<KvUInt32>(trait(property)->asInt());
  // Passes on the present operation, so that switching a flag does not change how the property is
  // applied. Flags 5 without flag 4 become 1.
  return setTrait(property, static_cast<KvInt32>(on ? flags | flag : flags & ~flag), operation(property));
}
