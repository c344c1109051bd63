// KvDbVisualStyle: how solids look in a viewport, a view or on an entity. A style is an entry of the drawing's
// dictionary of visual styles, whose key is its name; every drawing has 24 from the start. Its traits are those of
// KvGiVisualStyle.
//
//   KvDbDictionaryPtr styles = drawing->getVisualStyleDictionaryId(true).safeOpenObject(KvDb::kForWrite);
//   KvDbVisualStylePtr mine = styles->getAt(L"Shaded", KvDb::kForRead)->clone();
//   mine->setTrait(KvGiVisualStyleProperties::kEdgeWidth, 3);
//   drawing->setDRAGVS(styles->setAt(L"Bold", mine));
#pragma once

#include "DbObject.h"
#include "Gi/KvGiVisualStyle.h"

class KvCmColor;

class KvDbVisualStyle : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbVisualStyle, KvDbVisualStyleImpl);
  using Property = KvGiVisualStyle::Property;
  using Operation = KvGiVisualStyle::Operation;

  // --- what it is
  void name(KvString& name) const; // eInvalidOwner without an owner, KvError_NotThatKindOfClass unless a dictionary
  KvString description() const;
  void setDescription(const KvString& description);
  bool isInternalUseOnly() const; // not one for users to choose from
  void setInternalUseOnly(bool internal);
  KvGiVisualStyle::Type type() const;
  void setType(KvGiVisualStyle::Type type); // configures the traits for it; a number that is no type changes nothing

  // --- traits by name. To change some, set a free view to the style's, change that, and give it back.
  const KvGiFaceStyle& faceStyle() const;
  void setFaceStyle(const KvGiFaceStyle& style);
  const KvGiEdgeStyle& edgeStyle() const;
  void setEdgeStyle(const KvGiEdgeStyle& style);
  const KvGiDisplayStyle& displayStyle() const;
  void setDisplayStyle(const KvGiDisplayStyle& style);
  // These belong to no drawing, and have the values of a new style.
  static KvSmartPtr<KvGiFaceStyle> createFaceStyle();
  static KvSmartPtr<KvGiEdgeStyle> createEdgeStyle();
  static KvSmartPtr<KvGiDisplayStyle> createDisplayStyle();
  static KvSmartPtr<KvGiVisualStyle> createVisualStyle();

  // --- traits by number
  // A copy of the value. For a number that is no trait it is empty, and the operation is not written.
  KvSmartPtr<KvGiVariant> trait(Property property, Operation* operation = nullptr) const;
  bool traitFlag(Property property, KvUInt32 flag) const;
  // eInvalidInput for a number that is no trait, and for no value or one of another type than the trait's.
  void setTrait(Property property, const KvGiVariant* value, Operation operation = Operation::kSet);
  void setTrait(Property property, const KvCmColor* value, Operation operation = Operation::kSet);
  void setTrait(Property property, bool value, Operation operation = Operation::kSet);
  void setTrait(Property property, KvInt32 value, Operation operation = Operation::kSet);
  void setTrait(Property property, double value, Operation operation = Operation::kSet);
  void setTrait(Property property, double x, double y, double z, Operation operation = Operation::kSet);
  void setTrait(Property property, const KvString& value, Operation operation = Operation::kSet);
  void setTrait(Property, const void*, Operation = Operation::kSet) = delete; // a text literal would become a bool
  void setTrait(Property, Operation) = delete;                                // and an operation a number
  void setTraitFlag(Property property, KvUInt32 flag, bool on); // eInvalidInput unless the trait is a set of flags

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
};
using KvDbVisualStylePtr = KvSmartPtr<KvDbVisualStyle>;

// Adds the default styles that the drawing lacks, and their dictionary if need be. Those that it has stay as they are.
void kvdbVerifyDefVisualStyles(KvDbDatabase* database);
