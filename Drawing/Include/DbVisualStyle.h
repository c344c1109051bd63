// KvDbVisualStyle: a visual style determines how faces and edges are displayed in a viewport, in a named view or for a
// single entity. Visual styles are stored under their names in a dictionary of the drawing; a new drawing has 24 of
// them. The properties of a style are the traits of KvGiVisualStyle.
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

  // --- name, description and type
  // Throws eInvalidOwner if the style has no owner, and KvError_NotThatKindOfClass if the owner is not a dictionary.
  void name(KvString& name) const;
  KvString description() const;
  void setDescription(const KvString& description);
  bool isInternalUseOnly() const; // true: do not offer the style to users
  void setInternalUseOnly(bool internal);
  KvGiVisualStyle::Type type() const;
  void setType(KvGiVisualStyle::Type type); // also sets the traits of that type; does nothing for an undefined type

  // --- traits by name. To change single traits, copy the face, edge or display style, change the copy and set it:
  //   KvSmartPtr<KvGiFaceStyle> face = KvDbVisualStyle::createFaceStyle();
  //   face->set(style->faceStyle());
  //   face->setOpacityLevel(0.5, true);
  //   style->setFaceStyle(*face);
  const KvGiFaceStyle& faceStyle() const;
  void setFaceStyle(const KvGiFaceStyle& style);
  const KvGiEdgeStyle& edgeStyle() const;
  void setEdgeStyle(const KvGiEdgeStyle& style);
  const KvGiDisplayStyle& displayStyle() const;
  void setDisplayStyle(const KvGiDisplayStyle& style);
  // These return objects that do not belong to a drawing and have the traits of a new style.
  static KvSmartPtr<KvGiFaceStyle> createFaceStyle();
  static KvSmartPtr<KvGiEdgeStyle> createEdgeStyle();
  static KvSmartPtr<KvGiDisplayStyle> createDisplayStyle();
  static KvSmartPtr<KvGiVisualStyle> createVisualStyle();

  // --- traits by number
  // Returns a copy of the value. For an undefined trait, the variant is empty and `operation` is not changed.
  KvSmartPtr<KvGiVariant> trait(Property property, Operation* operation = nullptr) const;
  bool traitFlag(Property property, KvUInt32 flag) const;
  // All setters throw eInvalidInput if the trait is undefined, or if the value is null or not of the trait's type.
  void setTrait(Property property, const KvGiVariant* value, Operation operation = Operation::kSet);
  void setTrait(Property property, const KvCmColor* value, Operation operation = Operation::kSet);
  void setTrait(Property property, bool value, Operation operation = Operation::kSet);
  void setTrait(Property property, KvInt32 value, Operation operation = Operation::kSet);
  void setTrait(Property property, double value, Operation operation = Operation::kSet);
  void setTrait(Property property, double x, double y, double z, Operation operation = Operation::kSet);
  void setTrait(Property property, const KvString& value, Operation operation = Operation::kSet);
  // Deleted because a string literal would be converted to bool, and an operation to a number.
  void setTrait(Property, const void*, Operation = Operation::kSet) = delete;
  void setTrait(Property, Operation) = delete;
  void setTraitFlag(Property property, KvUInt32 flag, bool on); // throws eInvalidInput unless the trait has flags

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
};
using KvDbVisualStylePtr = KvSmartPtr<KvDbVisualStyle>;

// Adds the default styles that are missing in the drawing, and their dictionary if necessary. Existing styles are not
// changed.
void kvdbVerifyDefVisualStyles(KvDbDatabase* database);
