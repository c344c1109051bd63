// KvGiVisualStyle: how faces, edges and the display as a whole are drawn. It has 58 traits (VisualStyleTraits.def),
// each with a value of a fixed type and an operation; the three views call most of them by name.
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

  // --- what is fixed about a trait
  static bool isValid(Property property) { return property >= 0 && property < Property::kPropertyCount; }
  static KvGiVariant::VariantType propertyType(Property property); // kUndefined for a number that is no trait
  static KvGiVariant::Value defaultValue(Property property);       // likewise
  static Operation defaultOperation(Property property);

  // --- the type says which configuration was applied last, not whether traits changed since
  virtual Type type() const = 0;
  virtual bool setType(Type type) = 0; // configures for it; false and unchanged where that throws KvError
  // Gives the traits of the three views the values of the type. kCustom keeps them, and only ends being drawn as 2D
  // wireframe; 17 to 19 change nothing; eInvalidInput for other numbers without a name.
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

  // --- reading by number. For a number that is no trait: null or an empty variant, and the operation is not written.
  virtual KvSmartPtr<KvGiVariant> trait(Property property, Operation* operation = nullptr) const = 0;
  virtual Operation operation(Property property) const = 0; // or kInvalidOperation
  bool traitFlag(Property property, KvUInt32 flag) const;   // any of the bits

  // --- writing by number. False and unchanged for a number that is no trait, and for no value or one of another type.
  virtual bool setTrait(Property property, const KvGiVariant* value, Operation operation = Operation::kSet) = 0;
  virtual bool setTrait(Property property, Operation operation) = 0; // the value stays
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
  bool setTrait(Property, double, double, double, Operation = Operation::kSet) { return false; } // none has this type
  bool setTrait(Property, const void*, Operation = Operation::kSet) = delete; // a text literal would become a bool
  bool setTraitValue(Property property, const KvGiVariant::Value& value, Operation operation = Operation::kSet);
  bool setTraitFlag(Property property, KvUInt32 flag, bool on); // only the four sets of flags; the operation stays

protected:
  static bool accepts(Property property, const KvGiVariant* value); // is it a value for this trait?
  bool changeType(Type& stored, Type type);                         // setType for a style that keeps its own
};

// Takes the visual style that a drawable stands for.
class KvGiVisualStyleTraits : public KvGiDrawableTraits {
public:
  KV_DECLARE_MEMBERS(KvGiVisualStyleTraits);
  virtual void setVisualStyle(KvGiVisualStyle* style) = 0;
};
