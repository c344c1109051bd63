// KvGiVisualStyleImpl: contains the traits of visual styles in drawings. Its three groups of traits can also be used
// separately. Colours keep their names. Changing a trait through a group does not change its operation.
#pragma once

#include "CmColor.h"
#include "Gi/KvGiVisualStyle.h"
#include <array>

// The value of one trait: like KvGiVariant::Value, but a colour keeps its names.
class KvStoredTrait {
public:
  KvGiVariant::Value value() const;
  void set(KvGiVisualStyle::Property property, const KvGiVariant::Value& value); // two traits are stored with 16 bits
  // T must be exactly the type held now, otherwise std::get throws: an integer cannot be read as a
  // double.
  template<class T> const T& as() const { return std::get<T>(m_value); }
  // Do not keep the reference: a later set() destroys this colour, even if the new value is a
  // colour too.
  KvCmColor& color() { return std::get<KvCmColor>(m_value); }

private:
  std::variant<std::monostate, bool, KvInt32, double, KvCmColor, KvString> m_value;
};

// An array for the properties from first to last, both included. With the bounds 10 and 12 it has
// three elements, and property 11 is at index 1.
template<KvGiVisualStyle::Property first, KvGiVisualStyle::Property last> class KvStoredTraits {
public:
  using Property = KvGiVisualStyle::Property;
  // The defaults go through set() like other values, so they get the same conversion of colours
  // and the same limit to 16 bits.
  KvStoredTraits() {
    for (Property property = first; property <= last; property = Property(property + 1))
      (*this)[property].set(property, KvGiVisualStyle::defaultValue(property));
  }
  // There is no range check. A property below first would become a huge index, so the caller must
  // choose the right array.
  KvStoredTrait& operator[](Property property) { return m_traits[static_cast<size_t>(property - first)]; }

private:
  std::array<KvStoredTrait, last - first + 1> m_traits;
};

// Implements the access functions of View on an array of its own, which lets a group work with or
// without a style around it. They all go through the virtual stored(), so a derived class can keep
// a trait elsewhere by overriding that one function.
template<class View, KvGiVisualStyle::Property first, KvGiVisualStyle::Property last>
class KvGiStyleViewImpl : public View {
public:
  using Property = KvGiVisualStyle::Property;
  KvGiStyleViewImpl& operator=(const KvGiStyleViewImpl& other) {
    // The this-> is needed because View is a template parameter, and the compiler does not search
    // such a base class for a plain name.
    this->set(other);
    return *this;
  }
  virtual KvStoredTrait& stored(Property property) { return m_traits[property]; }

protected:
  KvGiVariant::Value value(Property property) const override {
    // stored() exists only for changeable objects, so that derived classes override one function
    // and not two. Nothing is changed through it here.
    return const_cast<KvGiStyleViewImpl*>(this)->stored(property).value();
  }
  void setValue(Property property, const KvGiVariant::Value& value) override { stored(property).set(property, value); }
  KvCmColorBase& color(Property property) override { return stored(property).color(); }
  // The whole colour is assigned, with its names, whereas setValue() receives a colour without
  // any.
  void setColor(Property property, const KvCmColorBase& color) override { stored(property).color() = color; }

private:
  KvStoredTraits<first, last> m_traits;
};

class KvGiFaceStyleImpl : public KvGiStyleViewImpl<KvGiFaceStyle, KvGiVisualStyleProperties::kFaceLightingModel,
                                                   KvGiVisualStyleProperties::kFaceMonoColor> {
public:
  KV_DECLARE_MEMBERS(KvGiFaceStyleImpl);
};

class KvGiEdgeStyleImpl : public KvGiStyleViewImpl<KvGiEdgeStyle, KvGiVisualStyleProperties::kEdgeModel,
                                                   KvGiVisualStyleProperties::kEdgeHidePrecision> {
public:
  KV_DECLARE_MEMBERS(KvGiEdgeStyleImpl);
  // The wiggle amount does not lie between the two bounds given to the base class, so looking it
  // up there would go beyond the array. It has an array with one element instead.
  KvStoredTrait& stored(Property property) override {
    return property == Property::kEdgeWiggleAmount ? m_wiggle[property] : KvGiStyleViewImpl::stored(property);
  }

private:
  KvStoredTraits<Property::kEdgeWiggleAmount, Property::kEdgeWiggleAmount> m_wiggle;
};

class KvGiDisplayStyleImpl : public KvGiStyleViewImpl<KvGiDisplayStyle, KvGiVisualStyleProperties::kDisplaySettings,
                                                      KvGiVisualStyleProperties::kDisplayShadowType> {
public:
  KV_DECLARE_MEMBERS(KvGiDisplayStyleImpl);
};

// The traits of the groups are stored in the group objects themselves, so a value set through
// faceStyle() is what trait() returns afterwards. The operations are kept only here, out of reach
// of the groups.
class KvGiVisualStyleImpl : public KvGiVisualStyle {
public:
  KV_DECLARE_MEMBERS(KvGiVisualStyleImpl);
  KvGiVisualStyleImpl();
  KvGiVisualStyleImpl& operator=(const KvGiVisualStyleImpl& other);

  Type type() const override { return m_type; }
  bool setType(Type type) override { return changeType(m_type, type); }

  using KvGiVisualStyle::displayStyle;
  using KvGiVisualStyle::edgeStyle;
  using KvGiVisualStyle::faceStyle;
  KvGiFaceStyle& faceStyle() override { return m_face; }
  KvGiEdgeStyle& edgeStyle() override { return m_edge; }
  KvGiDisplayStyle& displayStyle() override { return m_display; }

  KvSmartPtr<KvGiVariant> trait(Property property, Operation* operation = nullptr) const override; // returns a copy
  // Fills a variant of the caller, which saves creating one for each trait. It returns false for
  // an invalid property and then leaves both arguments alone.
  bool trait(Property property, KvGiVariant& value, Operation* operation = nullptr) const;
  Operation operation(Property property) const override;
  using KvGiVisualStyle::setTrait;
  bool setTrait(Property property, const KvGiVariant* value, Operation operation = Operation::kSet) override;
  bool setTrait(Property property, const KvCmColorBase& value, Operation operation = Operation::kSet) override;
  bool setTrait(Property property, Operation operation) override;

  // --- for reading files: the values are not checked, and no other trait changes
  void storeType(Type type) { m_type = type; }
  // Gives the place of a trait in whichever object holds it. The property must be valid.
  KvStoredTrait& stored(Property property);
  const KvStoredTrait& stored(Property property) const {
    return const_cast<KvGiVisualStyleImpl*>(this)->stored(property);
  }
  void store(Property property, const KvGiVariant::Value& value) { stored(property).set(property, value); }

private:
  KvStaticRxObject<KvGiFaceStyleImpl> m_face;
  KvStaticRxObject<KvGiEdgeStyleImpl> m_edge;
  KvStaticRxObject<KvGiDisplayStyleImpl> m_display;
  KvStoredTraits<Property::kDrawAs2dWireframe, Property::kProperty57> m_others; // the wiggle amount is in m_edge
  // Has no values until the constructor fills it with the default operations.
  std::array<Operation, Property::kPropertyCount> m_operations;
  Type m_type = kCustom;
};
