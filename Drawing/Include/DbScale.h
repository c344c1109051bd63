// KvDbScale: one scale of the drawing's scale list, a named ratio of paper units to drawing units. Hosts mostly work
// with the contexts that stand for these objects; see DbAnnotationScale.h.
#pragma once

#include "DbObject.h"

class KvDbScale : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbScale, KvDbScaleImpl);

  KvString scaleName() const;
  void setScaleName(const KvString& name); // also one that is taken: ask nameExists. The collections follow.
  double paperUnits() const;
  void setPaperUnits(double units);
  double drawingUnits() const;
  void setDrawingUnits(double units);
  double scale() const; // paper by drawing units; 0 without drawing units
  bool isTemporaryScale() const;
  void setIsTemporaryScale(bool on); // no file keeps it
  bool isUnitScale() const;
  void setIsUnitScale(bool on);

  // Whether the drawing's list has a scale of exactly this name. uniqueName, when given, gets a name that is free: the
  // name itself, or the first of "1:50(1)", "1:50(2)"... or, without parentheses, of "1:50_1", "1:50_2"...
  static bool nameExists(const KvString& name, bool parenthesisForm, KvString* uniqueName, KvDbDatabase* database);
  void getXRefMangledName(KvString /*name*/, KvString& /*mangledName*/, KvDbDatabase*) {} // scales keep their names

  // A copy gives way to a scale of its name and units; beside one of other units it gets a number.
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

KvDbScalePtr kvdbFindUnitScale(KvDbDatabase* database);                        // open for read; null without one
KvDbObjectId kvdbFindScale(KvDbDatabase* database, const KvString& scaleName); // the first in the list, or null
// Gives a drawing whose list is missing or empty the 17 usual scales of its MEASUREMENT, and makes 1:1 current.
void kvdbInitializeAnnotationScales(KvDbDatabase* database);
