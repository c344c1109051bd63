#pragma once

#include "DbAbstractViewTableRecordImpl.h"
#include "DbViewportTable.h"

class KvDbViewportTableRecordImpl : public KvDbAbstractViewTableRecordImpl {
public:
  KvDbViewportTableRecordImpl();
  void setDefaultVar(KvDb::MeasurementValue measurement); // makes a new record the tile of a new drawing

  // Gives the drawing the tile's coordinate system and elevation, and the tile a sun if there is a class for it. When
  // the system is another than before, tiles that follow it are turned, unless keepOtherViews.
  static void syncDatabaseUcs(KvDbViewportTableRecord* tile, bool keepOtherViews);

  int verifyName(const KvString& name, bool allowLeadingAsterisk) const override;
  void setName(const KvString& name) override;
  void audit(ObjectAudit& audit) override;
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  static bool isInWindow(const KvGePoint2d& corner);
  void checkTileModeCorners(const KvDbObject* tile, const KvDbFiler* filer);
  void dxfOutOldGroups(KvDbDxfFiler* filer) const;   // those that AC1009 has too
  bool dxfInOldGroup(KvDbDxfFiler* filer, int code); // false: another group

  enum GridFlag : KvUInt16 { kBeyondLimits = 1, kAdaptive = 2, kSubdivides = 4, kFollows = 8 };
  bool hasGridFlag(GridFlag bit) const { return (m_gridFlags & bit) != 0; }
  void setGridFlag(GridFlag bit, bool on) {
    m_gridFlags = static_cast<KvUInt16>(on ? m_gridFlags | bit : m_gridFlags & ~bit);
  }

  KvGePoint2d m_lowerLeft{0, 0}, m_upperRight{1, 1};
  KvGePoint2d m_snapBase, m_snapIncrements, m_gridIncrements;
  double m_snapAngle = 0;
  KvUInt16 m_circleSides = 100;
  KvInt16 m_snapPair = 0;
  KvGsView* m_pGsView = nullptr;
  bool m_hasFastZooms = true, m_isIconOn = true, m_isIconAtOrigin = true;
  bool m_isGridOn = false, m_isSnapOn = false, m_isSnapIsometric = false;
  bool m_iconFlag4 = false; // filed, of unknown meaning
  KvUInt16 m_gridFlags = kBeyondLimits | kAdaptive;
  bool m_hasLostActiveName = false; // since it was opened

private:
  static constexpr KvUInt16 kDefaultAmbientColor = 250;
  static double spacingOf(KvDb::MeasurementValue measurement) { return measurement == KvDb::kMetric ? 10 : 0.5; }
  void setExtentOf(KvDb::MeasurementValue measurement);
  void auditSpacing(ObjectAudit& audit);
  void auditAxes(ObjectAudit& audit);
  void auditSun(ObjectAudit& audit);
};

void kvdbAddActiveViewport(KvDbDatabase* database, KvDb::MeasurementValue measurement); // that of a new drawing
void kvdbFollowActiveTile(const KvDbViewportTable* table); // syncDatabaseUcs, if there is one
// How the tile's groups begin in the table's round-trip record: "VTR_0.000_0.000_1.000_1.000_", by its corners.
KvString kvdbVportTableRecordKey(const KvDbViewportTableRecord* tile);
