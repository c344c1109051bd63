#pragma once

#include "DbAbstractViewTableRecordImpl.h"
#include "DbViewportTable.h"

class KvDbViewportTableRecordImpl : public KvDbAbstractViewTableRecordImpl {
public:
  KvDbViewportTableRecordImpl();
  void setDefaultVar(KvDb::MeasurementValue measurement); // sets the values of the viewport in a new drawing

  // Gives the drawing parts of the viewport's UCS. Adds a sun to the viewport if it has none and the class is
  // available. If the UCS of the drawing changes, viewports with UCSFOLLOW show its plan view, unless `keepOtherViews`
  // is true.
  static void applyUcs(KvDbViewportTableRecord* tile, KvUcsParts parts, bool keepOtherViews);
  // The same for a viewport that becomes active. One without a UCS of its own leaves that of the drawing alone.
  static void activated(KvDbViewportTableRecord* tile, bool keepOtherViews);

  int verifyName(const KvString& name, bool allowLeadingAsterisk) const override;
  void checkNewName(const KvString& name) const override;
  void storeName(const KvString& name) override;
  void audit(KvObjectAudit& audit) override;
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  static bool isInWindow(const KvGePoint2d& corner);
  void checkTileModeCorners(const KvDbObject* tile, const KvDbFiler* filer);
  void dxfOutOldGroups(KvDbDxfFiler* filer) const;   // those that AC1009 also has
  bool dxfInOldGroup(KvDbDxfFiler* filer, int code); // returns false for other groups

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
  bool m_iconFlag4 = false; // stored in files; its meaning is unknown
  KvUInt16 m_gridFlags = kBeyondLimits | kAdaptive;
  bool m_hasLostActiveName = false, m_hasGotActiveName = false; // since it was opened for write

private:
  static constexpr KvUInt16 kDefaultAmbientColor = 250;
  static double spacingOf(KvDb::MeasurementValue measurement) { return measurement == KvDb::kMetric ? 10 : 0.5; }
  void setExtentOf(KvDb::MeasurementValue measurement);
  void auditSpacing(KvObjectAudit& audit);
  void auditAxes(KvObjectAudit& audit);
  void auditSun(KvObjectAudit& audit);
};

// the active viewport of a new drawing
void kvdbAddActiveViewport(KvDbDatabase* database, KvDb::MeasurementValue measurement);
// Applications can erase the active viewport of model space. Adds one if there is none. Returns false if the drawing
// must not change now, for example because several threads read it.
bool kvdbEnsureActiveViewport(KvDbDatabase* database);
// calls activated() for the active viewport, if there is one
void kvdbApplyUcsOfActiveViewport(const KvDbViewportTable* table);
// Returns the prefix for the groups of the viewport in the round-trip record of the table. It consists of the corners:
// "VTR_0.000_0.000_1.000_1.000_".
KvString kvdbVportTableRecordKey(const KvDbViewportTableRecord* tile);
