// The named user coordinate systems of a drawing. A view or viewport takes one over with setUcs(id); UCSBASE names the
// one from which the six orthographic systems are derived.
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

  // --- the system. Axes get length 1; that they are perpendicular is asked only when it is used.
  KvGePoint3d origin() const;
  void setOrigin(const KvGePoint3d& origin);
  KvGeVector3d xAxis() const;
  void setXAxis(const KvGeVector3d& axis);
  KvGeVector3d yAxis() const;
  void setYAxis(const KvGeVector3d& axis);

  // --- where its orthographic systems begin: at origin(), unless a point is set. The origin of the world takes that
  // point away again. eInvalidInput for a seventh.
  KvGePoint3d ucsBaseOrigin(KvDb::OrthographicView view) const;
  void setUcsBaseOrigin(const KvGePoint3d& origin, KvDb::OrthographicView view);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override; // a bag's faulty axes are repaired, and answered eInvalidInput
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;
};

using KvDbUCSTablePtr = KvSmartPtr<KvDbUCSTable>;
using KvDbUCSTableRecordPtr = KvSmartPtr<KvDbUCSTableRecord>;
