// KvDbScale: a scale of the drawing's scale list, that is, a named ratio of paper units to drawing units. Applications
// usually work with the object contexts that represent these objects; see DbAnnotationScale.h.
#pragma once

#include "DbObject.h"

class KvDbScale : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbScale, KvDbScaleImpl);

  KvString scaleName() const;
  void setScaleName(const KvString& name); // does not check whether the name is in use; see nameExists
  double paperUnits() const;
  void setPaperUnits(double units);
  double drawingUnits() const;
  void setDrawingUnits(double units);
  double scale() const; // paper units / drawing units; 0 if the drawing units are 0
  bool isTemporaryScale() const;
  void setIsTemporaryScale(bool on); // this property is not saved to files
  bool isUnitScale() const;
  void setIsUnitScale(bool on);

  // Returns true if the scale list contains a scale with this name (case-sensitive). If uniqueName is not null, it
  // receives an unused name: the name itself, or the first unused one of "1:50(1)", "1:50(2)"..., or of "1:50_1",
  // "1:50_2"... if parenthesisForm is false. Throws eNoDatabase if `database` is null.
  static bool nameExists(const KvString& name, bool parenthesisForm, KvString* uniqueName, KvDbDatabase* database);
  void getXRefMangledName(KvString /*name*/, KvString& /*mangledName*/, KvDbDatabase*) {} // scales are not renamed

  // Adds a clone to the scale list. If the list contains a scale of the same name and units, that one is used instead
  // of the clone. If only the name is the same, the clone is renamed.
  void appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap) override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;

protected:
  KvResult subErase(bool erasing) override;
};
using KvDbScalePtr = KvSmartPtr<KvDbScale>;

// Returns the unit scale, open for read, or null if there is none.
KvDbScalePtr kvdbFindUnitScale(KvDbDatabase* database);
// Returns the first scale with this name (case-sensitive), or null.
KvDbObjectId kvdbFindScale(KvDbDatabase* database, const KvString& scaleName);
// If the scale list is missing or empty, fills it with the 17 default scales for the drawing's MEASUREMENT and makes
// 1:1 the current scale.
void kvdbInitializeAnnotationScales(KvDbDatabase* database);
