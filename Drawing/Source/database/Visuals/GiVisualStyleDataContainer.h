// KvGiVisualStyleDataContainer: a visual style that consists of 58 variants and operations. It allocates no memory
// after its construction, as trait() returns the stored variant itself. Changing a trait through one of the three
// groups sets its operation to kSet.
#pragma once

#include "Gi/KvGiVisualStyle.h"
#include <array>

// All traits are in one array, and the three groups are thin views of it. A value set through a
// group is therefore found by trait(), and the reverse, without any copying between them.
class KvGiVisualStyleDataContainer : public KvGiVisualStyle {
public:
  KvGiVisualStyleDataContainer();

  Type type() const override { return m_type; }
  bool setType(Type type) override { return changeType(m_type, type); }

  using KvGiVisualStyle::displayStyle;
  using KvGiVisualStyle::edgeStyle;
  using KvGiVisualStyle::faceStyle;
  KvGiFaceStyle& faceStyle() override { return m_face; }
  KvGiEdgeStyle& edgeStyle() override { return m_edge; }
  KvGiDisplayStyle& displayStyle() override { return m_display; }

  KvSmartPtr<KvGiVariant> trait(Property property, Operation* operation = nullptr) const override;
  Operation operation(Property property) const override;
  using KvGiVisualStyle::setTrait;
  bool setTrait(Property property, const KvGiVariant* value, Operation operation = Operation::kSet) override;
  bool setTrait(Property property, Operation operation) override;

private:
  // Reads and changes the colour in a variant. The colour has no names.
  class KvCmColorBaseAdapt : public KvCmColorBase {
  public:
    // Only a reference is kept, so each getter reads the variant as it is now, and the variant
    // must live at least as long as the adapter.
    explicit KvCmColorBaseAdapt(KvGiVariant& variant) : m_variant(variant) {}

    KvCmEntityColor::ColorMethod colorMethod() const override { return get().colorMethod(); }
    bool isByColor() const override { return get().isByColor(); }
    bool isByLayer() const override { return get().isByLayer(); }
    bool isByBlock() const override { return get().isByBlock(); }
    bool isByACI() const override { return get().isByACI(); }
    bool isForeground() const override { return get().isForeground(); }
    bool isByDgnIndex() const override { return colorMethod() == 199; }
    KvUInt32 color() const override { return get().color(); }
    KvUInt8 red() const override { return get().red(); }
    KvUInt8 green() const override { return get().green(); }
    KvUInt8 blue() const override { return get().blue(); }
    KvUInt16 colorIndex() const override { return get().colorIndex(); }

    void setColorMethod(KvCmEntityColor::ColorMethod method) override;
    void setColor(KvUInt32 word) override;
    void setColorIndex(KvUInt16 index) override;
    // Replaces the whole colour, including its method. The three setters below pass the other two
    // parts on: setRed(10) on the colour 1, 2, 3 gives 10, 2, 3.
    void setRGB(KvUInt8 r, KvUInt8 g, KvUInt8 b) override { m_variant.set(KvCmEntityColor(r, g, b)); }
    void setRed(KvUInt8 r) override { setRGB(r, green(), blue()); }
    void setGreen(KvUInt8 g) override { setRGB(red(), g, blue()); }
    void setBlue(KvUInt8 b) override { setRGB(red(), green(), b); }

    bool setNames(const KvString&, const KvString&) override { return false; }
    KvString colorName() const override { return KvString(); }
    KvString bookName() const override { return KvString(); }
    KvString colorNameForDisplay() const override { return KvString(); }

  private:
    KvCmEntityColor get() const { return m_variant.asColor(); }
    KvGiVariant& m_variant;
  };

  // Connects a group to the container: it holds no values and sends the reads and writes of View
  // to the owner.
  template<class View> class ViewAdapt : public KvStaticRxObject<View> {
  public:
    explicit ViewAdapt(KvGiVisualStyleDataContainer* owner) : m_pOwner(owner) {}

  private:
    KvGiVariant::Value value(Property property) const override { return m_pOwner->valueOf(property); }
    void setValue(Property property, const KvGiVariant::Value& value) override {
      m_pOwner->setTraitValue(property, value);
    }
    // This is the adapter stored beside the variant, so the reference stays valid as long as the
    // container does.
    KvCmColorBase& color(Property property) override { return m_pOwner->m_traits[property].color; }
    void setColor(Property property, const KvCmColorBase& color) override { m_pOwner->setTrait(property, color); }
    void setFlag(Property property, KvUInt32 flag, bool on) override { m_pOwner->setTraitFlag(property, flag, on); }

    KvGiVisualStyleDataContainer* m_pOwner;
  };

  // The property must be valid, because the array is indexed before the type is tested.
  KvGiVariant::Value valueOf(Property property) const;

  // The adapter in a trait refers to the variant in the same trait, which is why value is declared
  // first. A memberwise copy would have an adapter that still changes the variant of the original.
  struct Trait {
    KvStaticRxObject<KvGiVariant> value;
    KvCmColorBaseAdapt color{value};
    // Only a first value: the constructor of the container replaces it with the default operation
    // of the property.
    Operation operation = Operation::kSet;
  };
  // The property itself is the index, so functions that take a property from outside test it with
  // isValid() or accepts() first.
  std::array<Trait, Property::kPropertyCount> m_traits;
  // The views store the address of the container, so they work only while it stays where it was
  // constructed.
  ViewAdapt<KvGiFaceStyle> m_face{this};
  ViewAdapt<KvGiEdgeStyle> m_edge{this};
  ViewAdapt<KvGiDisplayStyle> m_display{this};
  Type m_type = kCustom;
};
