// The traits of a visual style by number, and three views that access them by name: faces, edges and the display as a
// whole. The enumerations can have values that are not named here, since files may contain them.
//
// A setter with the argument `enable` can also switch on the modifier without which its value has no effect; it never
// switches one off. A test for several flags returns true if any of them is set.
#pragma once

#include "KvGiVariant.h"
#include "KvCmColorBase.h"

namespace KvGiVisualStyleProperties {
// Only the names are taken from the list, so the numbers follow from the order of its entries,
// starting at 0, and the second macro argument is dropped. A new entry in the middle shifts the
// number of each later trait and kPropertyCount.
enum Property : KvInt32 {
#define KV_TRAIT(name, value) name,
#include "VisualStyleTraits.def"
#undef KV_TRAIT
  kPropertyCount
};
} // namespace KvGiVisualStyleProperties

namespace KvGiVisualStyleOperations {
// How a trait is combined when one style is applied over another. Unknown values are kept.
enum Operation : KvInt32 { kInvalidOperation = -1, kInherit = 0, kSet = 1 };
} // namespace KvGiVisualStyleOperations

// The base of the three views. The object that stores the values implements the virtual functions. They are called only
// for the traits of the view, with values of the right type.
class KvGiStyleView : public KvRxObject {
protected:
  using Property = KvGiVisualStyleProperties::Property;

  // The variant must hold exactly the type that the accessor asks for: double for real(), KvInt32
  // for whole(), bool for a switch. With any other type, std::get throws instead of converting.
  virtual KvGiVariant::Value value(Property property) const = 0;
  virtual void setValue(Property property, const KvGiVariant::Value& value) = 0;
  // The reference gives direct access to the stored colour, so it must not refer to a temporary. A
  // caller can change the colour through it without a call of setColor, which matters to an
  // implementation that reacts to changes.
  virtual KvCmColorBase& color(Property property) = 0;
  virtual void setColor(Property property, const KvCmColorBase& color) = 0;
  // Unlike the functions above, this one has a default implementation, which the flag setters of
  // all three views share.
  virtual void setFlag(Property property, KvUInt32 flag, bool on);

  // Saves implementers a second, const version of color(). The cast is only valid as long as their
  // color() does not modify the object, because it also runs for const views.
  const KvCmColorBase& color(Property property) const { return const_cast<KvGiStyleView*>(this)->color(property); }
  double real(Property property) const { return std::get<double>(value(property)); }
  // Enumerations, flags and small integers are all stored as KvInt32 and cast back here without a
  // range check. Flags keep their bits: 0xFFFFFFFF is stored as -1 and read as 0xFFFFFFFF again.
  template<class T> T whole(Property property) const { return static_cast<T>(std::get<KvInt32>(value(property))); }
  // The cast selects the KvInt32 alternative of the variant, which whole() relies on. Passing an
  // enumeration or unsigned number to setValue directly would bypass that.
  template<class T> void setWhole(Property property, T number) { setValue(property, static_cast<KvInt32>(number)); }
  // The range is given in numbers of Property, so it suits traits that stand next to each other in
  // VisualStyleTraits.def.
  void copyTraits(const KvGiStyleView& source, Property first, Property last);
};

// Has no data members: each accessor turns a name into a trait number and a type, and goes through
// the virtual functions of the base. A flag such as kOpacity belongs to this class only;
// KvGiEdgeStyle has one of the same name with another value.
class KvGiFaceStyle : public KvGiStyleView {
public:
  KV_DECLARE_MEMBERS(KvGiFaceStyle);

  enum LightingModel : KvInt32 { kInvisible, kConstant, kSmooth, kWarmCool };
  enum LightingQuality : KvInt32 { kNoLighting, kPerFaceLighting, kPerVertexLighting };
  enum FaceColorMode : KvInt32 { kOwnColor, kObjectColor, kBackgroundColor, kMonoColor, kTinted, kGray };
  enum FaceModifier : KvUInt32 { kOpacity = 1, kSpecular = 2 };

  void set(const KvGiFaceStyle& source); // copies all values

  LightingModel lightingModel() const { return whole<LightingModel>(Property::kFaceLightingModel); }
  void setLightingModel(LightingModel value) { setWhole(Property::kFaceLightingModel, value); }
  LightingQuality lightingQuality() const { return whole<LightingQuality>(Property::kFaceLightingQuality); }
  void setLightingQuality(LightingQuality value) { setWhole(Property::kFaceLightingQuality, value); }
  FaceColorMode faceColorMode() const { return whole<FaceColorMode>(Property::kFaceColorMode); }
  void setFaceColorMode(FaceColorMode value) { setWhole(Property::kFaceColorMode, value); }

  KvUInt32 faceModifiers() const { return whole<KvUInt32>(Property::kFaceModifiers); }
  void setFaceModifiers(KvUInt32 flags) { setWhole(Property::kFaceModifiers, flags); }
  // With several flags, one match is enough: for the modifiers 2, the argument 3 gives true. The
  // argument 0 always gives false.
  bool isFaceModifierFlagSet(KvUInt32 flag) const { return (faceModifiers() & flag) != 0; }
  void setFaceModifierFlag(KvUInt32 flag, bool on) { setFlag(Property::kFaceModifiers, flag, on); }
  double opacityLevel() const { return real(Property::kFaceOpacityLevel); }
  // The level is stored in either case. Without `enable`, the modifier stays as it was, so a level
  // can be prepared while opacity is off.
  void setOpacityLevel(double value, bool enable) {
    setValue(Property::kFaceOpacityLevel, value);
    if (enable) setFaceModifierFlag(kOpacity, true);
  }
  double specularAmount() const { return real(Property::kFaceSpecularAmount); }
  void setSpecularAmount(double value, bool enable) {
    setValue(Property::kFaceSpecularAmount, value);
    if (enable) setFaceModifierFlag(kSpecular, true);
  }
  const KvCmColorBase& monoColor() const { return color(Property::kFaceMonoColor); }
  // On a view that is not const, this overload is chosen even for reading. Writing through it
  // leaves the face colour mode alone, unlike setMonoColor with `enable`.
  KvCmColorBase& monoColor() { return color(Property::kFaceMonoColor); }
  // Here `enable` does not add a flag but replaces the face colour mode, so the previous mode, for
  // example kTinted, is lost and must be saved by a caller who wants it back.
  void setMonoColor(const KvCmColorBase& color, bool enable) {
    setColor(Property::kFaceMonoColor, color);
    if (enable) setFaceColorMode(kMonoColor);
  }
};

// Works like the view of the faces, except that it also has one value of its own,
// m_edgeStyleApply, which is outside the numbered traits.
class KvGiEdgeStyle : public KvGiStyleView {
public:
  KV_DECLARE_MEMBERS(KvGiEdgeStyle);

  enum EdgeModel : KvInt32 { kNoEdges, kIsolines, kFacetEdges };
  enum EdgeStyle : KvUInt32 { kSilhouette = 2, kObscured = 4, kIntersection = 8 };
  // Bits to be combined: 0xC means that both the width and the colour apply. The bit 0x20 has no
  // name here.
  enum EdgeModifier : KvUInt32 {
    kOverhang = 1,
    kJitter = 2,
    kWidth = 4,
    kColor = 8,
    kHaloGap = 0x10,
    kAlwaysOnTop = 0x40,
    kOpacity = 0x80,
    kWiggle = 0x100
  };
  // Counting starts at 1, as for the two amounts below, so a stored 0 matches none of the names.
  enum LineType : KvInt32 { kSolid = 1, kDashed };
  enum JitterAmount : KvInt32 { kJitterLow = 1, kJitterMedium, kJitterHigh };
  enum WiggleAmount : KvInt32 { kWiggleLow = 1, kWiggleMedium, kWiggleHigh };
  enum EdgeStyleApply : KvInt32 { kDefault };

  void set(const KvGiEdgeStyle& source); // copies all values

  // --- which edges are drawn
  EdgeModel edgeModel() const { return whole<EdgeModel>(Property::kEdgeModel); }
  void setEdgeModel(EdgeModel value) { setWhole(Property::kEdgeModel, value); }
  KvUInt32 edgeStyles() const { return whole<KvUInt32>(Property::kEdgeStyles); }
  void setEdgeStyles(KvUInt32 flags) { setWhole(Property::kEdgeStyles, flags); }
  bool isEdgeStyleFlagSet(KvUInt32 flag) const { return (edgeStyles() & flag) != 0; }
  void setEdgeStyleFlag(KvUInt32 flag, bool on) { setFlag(Property::kEdgeStyles, flag, on); }
  double creaseAngle() const { return real(Property::kEdgeCreaseAngle); }
  void setCreaseAngle(double value) { setValue(Property::kEdgeCreaseAngle, value); }
  // Only the low 16 bits of the stored number are returned: 65537 would be read as 1. The setter
  // cannot store more than 65535.
  KvUInt16 isolines() const { return whole<KvUInt16>(Property::kEdgeIsolines); }
  void setIsolines(KvUInt16 value) { setWhole(Property::kEdgeIsolines, value); }
  bool hidePrecision() const { return std::get<bool>(value(Property::kEdgeHidePrecision)); }
  // Stored as a bool, not through setWhole, since the getter asks the variant for a bool.
  void setHidePrecision(bool on) { setValue(Property::kEdgeHidePrecision, on); }
  EdgeStyleApply edgeStyleApply() const { return m_edgeStyleApply; } // not a trait; only files up to AC1021 store it
  void setEdgeStyleApply(EdgeStyleApply value) { m_edgeStyleApply = value; }

  // --- intersections, obscured edges and silhouettes
  const KvCmColorBase& intersectionColor() const { return color(Property::kEdgeIntersectionColor); }
  KvCmColorBase& intersectionColor() { return color(Property::kEdgeIntersectionColor); }
  // There is no `enable` here: the colour is stored, but the flag kIntersection in the edge styles
  // is left to setEdgeStyleFlag. The same goes for the obscured and silhouette setters below with
  // their flags.
  void setIntersectionColor(const KvCmColorBase& color) { setColor(Property::kEdgeIntersectionColor, color); }
  LineType intersectionLinetype() const { return whole<LineType>(Property::kEdgeIntersectionLinetype); }
  void setIntersectionLinetype(LineType value) { setWhole(Property::kEdgeIntersectionLinetype, value); }
  const KvCmColorBase& obscuredColor() const { return color(Property::kEdgeObscuredColor); }
  KvCmColorBase& obscuredColor() { return color(Property::kEdgeObscuredColor); }
  void setObscuredColor(const KvCmColorBase& color) { setColor(Property::kEdgeObscuredColor, color); }
  LineType obscuredLinetype() const { return whole<LineType>(Property::kEdgeObscuredLinetype); }
  void setObscuredLinetype(LineType value) { setWhole(Property::kEdgeObscuredLinetype, value); }
  const KvCmColorBase& silhouetteColor() const { return color(Property::kEdgeSilhouetteColor); }
  KvCmColorBase& silhouetteColor() { return color(Property::kEdgeSilhouetteColor); }
  void setSilhouetteColor(const KvCmColorBase& color) { setColor(Property::kEdgeSilhouetteColor, color); }
  KvInt16 silhouetteWidth() const { return whole<KvInt16>(Property::kEdgeSilhouetteWidth); }
  void setSilhouetteWidth(KvInt16 value) { setWhole(Property::kEdgeSilhouetteWidth, value); }

  // --- modifiers
  KvUInt32 edgeModifiers() const { return whole<KvUInt32>(Property::kEdgeModifiers); }
  void setEdgeModifiers(KvUInt32 flags) { setWhole(Property::kEdgeModifiers, flags); }
  bool isEdgeModifierFlagSet(KvUInt32 flag) const { return (edgeModifiers() & flag) != 0; }
  void setEdgeModifierFlag(KvUInt32 flag, bool on) { setFlag(Property::kEdgeModifiers, flag, on); }
  const KvCmColorBase& edgeColor() const { return color(Property::kEdgeColor); }
  KvCmColorBase& edgeColor() { return color(Property::kEdgeColor); }
  // For example, if only kWidth (4) is set, a call with `enable` leads to the modifiers 0xC, and
  // one without it leaves them at 4.
  void setEdgeColor(const KvCmColorBase& color, bool enable) {
    setColor(Property::kEdgeColor, color);
    if (enable) setEdgeModifierFlag(kColor, true);
  }
  double opacityLevel() const { return real(Property::kEdgeOpacityLevel); }
  // Inside this class, kOpacity is the edge modifier 0x80, not the face modifier 1.
  void setOpacityLevel(double value, bool enable) {
    setValue(Property::kEdgeOpacityLevel, value);
    if (enable) setEdgeModifierFlag(kOpacity, true);
  }
  KvInt32 edgeWidth() const { return whole<KvInt32>(Property::kEdgeWidth); }
  void setEdgeWidth(KvInt32 value, bool enable) {
    setWhole(Property::kEdgeWidth, value);
    if (enable) setEdgeModifierFlag(kWidth, true);
  }
  KvInt32 overhangAmount() const { return whole<KvInt32>(Property::kEdgeOverhangAmount); }
  void setOverhangAmount(KvInt32 value, bool enable) {
    setWhole(Property::kEdgeOverhangAmount, value);
    if (enable) setEdgeModifierFlag(kOverhang, true);
  }
  JitterAmount jitterAmount() const { return whole<JitterAmount>(Property::kEdgeJitterAmount); }
  void setJitterAmount(JitterAmount value, bool enable) {
    setWhole(Property::kEdgeJitterAmount, value);
    if (enable) setEdgeModifierFlag(kJitter, true);
  }
  WiggleAmount wiggleAmount() const { return whole<WiggleAmount>(Property::kEdgeWiggleAmount); }
  void setWiggleAmount(WiggleAmount value, bool enable) {
    setWhole(Property::kEdgeWiggleAmount, value);
    if (enable) setEdgeModifierFlag(kWiggle, true);
  }
  KvInt32 haloGap() const { return whole<KvInt32>(Property::kEdgeHaloGap); }
  void setHaloGap(KvInt32 value, bool enable) {
    setWhole(Property::kEdgeHaloGap, value);
    if (enable) setEdgeModifierFlag(kHaloGap, true);
  }

private:
  // Has no number in Property, so copying traits by number does not reach it; a full copy has to
  // assign it separately.
  EdgeStyleApply m_edgeStyleApply = kDefault;
};

// Its setters have no `enable`: each one changes a single trait, and the settings are switched
// separately by their flags.
class KvGiDisplayStyle : public KvGiStyleView {
public:
  KV_DECLARE_MEMBERS(KvGiDisplayStyle);

  // Independent bits: 5 stands for backgrounds and materials, without lights and textures.
  enum DisplaySettings : KvUInt32 { kBackgrounds = 1, kLights = 2, kMaterials = 4, kTextures = 8 };
  enum ShadowType : KvInt32 { kNoShadows };

  void set(const KvGiDisplayStyle& source); // copies all values

  KvUInt32 displaySettings() const { return whole<KvUInt32>(Property::kDisplaySettings); }
  void setDisplaySettings(KvUInt32 flags) { setWhole(Property::kDisplaySettings, flags); }
  bool isDisplaySettingsFlagSet(KvUInt32 flag) const { return (displaySettings() & flag) != 0; }
  void setDisplaySettingsFlag(KvUInt32 flag, bool on) { setFlag(Property::kDisplaySettings, flag, on); }
  double brightness() const { return real(Property::kDisplayBrightness); }
  void setBrightness(double value) { setValue(Property::kDisplayBrightness, value); }
  ShadowType shadowType() const { return whole<ShadowType>(Property::kDisplayShadowType); }
  void setShadowType(ShadowType value) { setWhole(Property::kDisplayShadowType, value); }
};
