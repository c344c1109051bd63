// The named user coordinate systems (UCS) of a drawing. Views and viewports adopt one with setUcs(id). UCSBASE refers
// to the one from which the six orthographic systems are derived.
#pragma once

#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"
#include "Ge/KvGePoint3d.h"

class KvDbUCSTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbUCSTable, KvDbUCSTableImpl);
};

class KvDbUCSTableRecord : public KvDbSymbolTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbUCSTableRecord, KvDbUCSTableRecordImpl);

  // --- origin and axes. The setters normalize the axes, but do not check that they are perpendicular; this is checked
  // when the UCS is used. Numbers that are not finite are not refused either, and are read back from files as 0.
  KvGePoint3d origin() const;
  void setOrigin(const KvGePoint3d& origin);
  KvGeVector3d xAxis() const;
  void setXAxis(const KvGeVector3d& axis);
  KvGeVector3d yAxis() const;
  void setYAxis(const KvGeVector3d& axis);

  // --- origins of the orthographic systems that are derived from this UCS. They are equal to origin() unless set.
  // Setting the point (0, 0, 0) removes the value again. Throws eInvalidInput if six other views already have a value.
  KvGePoint3d ucsBaseOrigin(KvDb::OrthographicView view) const;
  void setUcsBaseOrigin(const KvGePoint3d& origin, KvDb::OrthographicView view);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  // If the filer is a list of values (kBagFiler) with invalid axes, repairs them and returns eInvalidInput.
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;
};

using KvDbUCSTablePtr = KvSmartPtr<KvDbUCSTable>;
using KvDbUCSTableRecordPtr = KvSmartPtr<KvDbUCSTableRecord>;
