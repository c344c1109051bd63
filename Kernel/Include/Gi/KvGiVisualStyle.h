// KvGiVisualStyle: how faces, edges and the display as a whole are drawn. It has 58 traits (VisualStyleTraits.def),
// each with a value of a fixed type and an operation. Most of them can also be accessed by name, through three views.
//
//   style.setType(KvGiVisualStyle::kShaded);
//   style.setTrait(KvGiVisualStyleProperties::kEdgeWidth, 3);
//   style.faceStyle().setOpacityLevel(0.5, true);
#pragma once

#include "KvGiDrawableTraits.h"
#include "KvGiStyleViews.h"

class KvGiVisualStyle : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiVisualStyle);

  using Property = KvGiVisualStyleProperties::Property;
  using Operation = KvGiVisualStyleOperations::Operation;
  enum Type : KvInt32 {
    kFlat,
    kFlatWithEdges,
    kGouraud,
    kGouraudWithEdges,
    k2dWireframe,
    kWireframe,
    kHidden,
    kBasic,
    kRealistic,
    kConceptual,
    kCustom, // a new style
    kDim,
    kBrighten,
    kThicken,
    kLinepattern,
    kFacepattern,
    kColorChange,
    kJitterOff = 20,
    kOverhangOff,
    kEdgeColorOff,
    kShadesOfGray,
    kSketchy,
    kXRay,
    kShadedWithEdges,
    kShaded
  };

  // --- fixed properties of a trait
  static bool isValid(Property property) { return property >= 0 && property < Property::kPropertyCount; }
  static bool holdsFlags(Property property);                       // true for four traits
  static KvGiVariant::VariantType propertyType(Property property); // kUndefined if there is no such trait
  static KvGiVariant::Value defaultValue(Property property);       // empty if there is no such trait
  static Operation defaultOperation(Property property);

  // --- type: the configuration that was applied last, even if traits have changed since
  static bool isValid(Type type) { return type >= kFlat && type <= kShaded; }
  virtual Type type() const = 0;
  virtual bool setType(Type type) = 0; // calls configureForType; false and no change if that throws
  // Sets the traits of the three views to the values of the type. kCustom keeps them, and only switches drawing as 2D
  // wireframe off. The types 17 to 19 change nothing. Throws eInvalidInput for all other values without a name.
  void configureForType(Type type);

  // --- the views
  virtual KvGiFaceStyle& faceStyle() = 0;
  virtual KvGiEdgeStyle& edgeStyle() = 0;
  virtual KvGiDisplayStyle& displayStyle() = 0;
  const KvGiFaceStyle& faceStyle() const { return const_cast<KvGiVisualStyle*>(this)->faceStyle(); }
  const KvGiEdgeStyle& edgeStyle() const { return const_cast<KvGiVisualStyle*>(this)->edgeStyle(); }
  const KvGiDisplayStyle& displayStyle() const { return const_cast<KvGiVisualStyle*>(this)->displayStyle(); }
  void setFaceStyle(const KvGiFaceStyle& style) { faceStyle().set(style); }
  void setEdgeStyle(const KvGiEdgeStyle& style) { edgeStyle().set(style); }
  void setDisplayStyle(const KvGiDisplayStyle& style) { displayStyle().set(style); }

  // --- reading by number. If there is no such trait, trait() returns null or an empty variant and does not set
  // `operation`.
  virtual KvSmartPtr<KvGiVariant> trait(Property property, Operation* operation = nullptr) const = 0;
  virtual Operation operation(Property property) const = 0; // kInvalidOperation if there is no such trait
  bool traitFlag(Property property, KvUInt32 flag) const;   // true if any of the bits is set

  // --- writing by number. Returns false and changes nothing if there is no such trait, or if the value is null or of
  // another type.
  virtual bool setTrait(Property property, const KvGiVariant* value, Operation operation = Operation::kSet) = 0;
  virtual bool setTrait(Property property, Operation operation) = 0; // does not change the value
  virtual bool setTrait(Property property, const KvCmColorBase& value, Operation operation = Operation::kSet);
  bool setTrait(Property property, const KvCmEntityColor& value, Operation operation = Operation::kSet) {
    return setTraitValue(property, value, operation);
  }
  bool setTrait(Property property, bool value, Operation operation = Operation::kSet) {
    return setTraitValue(property, value, operation);
  }
  bool setTrait(Property property, KvInt32 value, Operation operation = Operation::kSet) {
    return setTraitValue(property, value, operation);
  }
  bool setTrait(Property property, double value, Operation operation = Operation::kSet) {
    return setTraitValue(property, value, operation);
  }
  bool setTrait(Property property, const KvString& value, Operation operation = Operation::kSet) {
    return setTraitValue(property, value, operation);
  }
  // No trait has this type.
  bool setTrait(Property, double, double, double, Operation = Operation::kSet) { return false; }
  // A string literal would be converted to bool.
  bool setTrait(Property, const void*, Operation = Operation::kSet) = delete;
  bool setTraitValue(Property property, const KvGiVariant::Value& value, Operation operation = Operation::kSet);
  // Only for the four traits that consist of flags; returns false for all others. Keeps the operation.
  bool setTraitFlag(Property property, KvUInt32 flag, bool on);

protected:
  static bool accepts(Property property, const KvGiVariant* value); // whether the trait can have this value
  bool changeType(Type& stored, Type type); // implements setType for a style that stores its type
};

// Receives the visual style of a drawable.
class KvGiVisualStyleTraits : public KvGiDrawableTraits {
public:
  KV_DECLARE_MEMBERS(KvGiVisualStyleTraits);
  virtual void setVisualStyle(KvGiVisualStyle* style) = 0;
};
