#pragma once

#include "Tables/DbSymbolTableRecordImpl.h"
#include "DbTextStyleTableRecord.h"
#include "Gi/KvGiTextStyle.h"

class KvDbTextStyleTableRecordImpl : public KvDbSymbolTableRecordImpl, public KvGiTextStyle {
public:
  // Sets the values of a standard style.
  static void setDefaultVar(KvDbTextStyleTableRecord* record, KvDb::MeasurementValue measurement);

  // --- shapes of a shape file; 0 or empty if there is none
  static KvUInt16 shapeIndexByName(const KvDbObjectId& style, const KvString& name);
  static KvString shapeNameByIndex(const KvDbObjectId& style, KvUInt16 number);

  // The drawing for which the application finds the fonts, and whose code page applies: while an xref is loaded, that
  // is also for its styles in the host drawing the drawing of the xref.
  KvDbDatabase* fontDrawing() const;

  // --- the typeface, which files store in the extended data of "ACAD"
  static void fontToXData(KvDbTextStyleTableRecord* record);
  void fontFromXData(const KvResBuf* list);
  void xDataReadFromDwg() override;

  KvUInt8 generationFlags() const; // as stored in files
  void setGenerationFlags(KvUInt8 flags);

  KvUInt16 flags() const override;
  void setFlags(KvUInt16 flags) override;
  KvString getDxfName() const override { return isShapeFile() ? KvString() : getName(); }
  bool needsName() const override { return !isShapeFile(); }
  // The name of a shape file must only differ from those of text styles.
  void checkNewName(const KvString& name) const override;
  void storeName(const KvString& name) override;
  // For a list of values that may also have changed whether this is a shape file. Throws eInvalidInput if a text style
  // would lose its name by that, or is the standard or current one.
  void takeListedKindAndName(const KvString& name, bool wasShapeFile);
  // Returns the record in the table that prevents this record from having the name, as a shape file or as a text style;
  // null if there is none.
  KvDbObjectId findNameConflict(const KvString& name, bool asShapeFile, const KvDbObjectId& table) const;
  int verifyName(const KvString& name, bool allowLeadingAsterisk) const override;
  bool mangleName(KvDb::DeepCloneType context, KvDb::DuplicateRecordCloning rule, const KvString& name, unsigned index,
                  const KvString& prefix) override;
  void adjustXrefDependenceFromDXF(const KvDbSymbolTable* blockTable) override;
  bool isAnnotative() const override { return isAnnotativeByXdata(); }

  void audit(KvObjectAudit& audit) override;
  void verifyXrefDependence(KvObjectAudit& audit) override;

  double m_priorSize = 0.2;
};
