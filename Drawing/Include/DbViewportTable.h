// The tiles into which the window of model space is split. The records of one configuration share their name. Those
// named "*Active" are on the screen, and the first of them is the active viewport: when it or the table is closed after
// a change, the drawing's coordinate system (UCSORG, UCSXDIR, UCSYDIR, UCSNAME, UCSORTHOVIEW, ELEVATION) follows it.
//
//   KvDbViewportTableRecordPtr tile = drawing->activeViewportId().safeOpenObject(KvDb::kForWrite);
//   tile->setUcs(KvDb::kFrontView);
#pragma once

#include "DbAbstractViewTable.h"

class KvGsView;

class KvDbViewportTable : public KvDbAbstractViewTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbViewportTable, KvDbViewportTableImpl);

  // Names may repeat. KvError_NotThatKindOfClass for a record of another table; otherwise as in every table.
  KvDbObjectId add(KvDbSymbolTableRecord* record) override;
  KvDbObjectId getActiveViewportId() const;       // null when no record is named "*Active"
  void SetActiveViewport(const KvDbObjectId& id); // it changes places with the first record; eKeyNotFound
  // Erases the records of that name. eKeyNotFound when there is none; the code of the first that refuses.
  void DeleteConfiguration(const KvString& name);

protected:
  void subClose() override;
};

class KvDbViewportTableRecord : public KvDbAbstractViewTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbViewportTableRecord, KvDbViewportTableRecordImpl);

  // --- its place, in fractions of the window; eInvalidInput outside 0 to 1
  KvGePoint2d lowerLeftCorner() const;
  void setLowerLeftCorner(const KvGePoint2d& corner);
  KvGePoint2d upperRightCorner() const;
  void setUpperRightCorner(const KvGePoint2d& corner);

  void zoomExtents(); // to all that it can see of model space; where that is nothing, to the limits

  // --- snap
  bool snapEnabled() const;
  void setSnapEnabled(bool on);
  KvGePoint2d snapBase() const;
  void setSnapBase(const KvGePoint2d& base);
  KvGePoint2d snapIncrements() const;
  void setSnapIncrements(const KvGePoint2d& spacing);
  double snapAngle() const;
  void setSnapAngle(double angle);
  bool isometricSnapEnabled() const;
  void setIsometricSnapEnabled(bool on);
  KvInt16 snapPair() const; // the isometric plane
  void setSnapPair(KvInt16 plane);

  // --- grid
  bool gridEnabled() const;
  void setGridEnabled(bool on);
  KvGePoint2d gridIncrements() const;
  void setGridIncrements(const KvGePoint2d& spacing);
  KvInt16 gridMajor() const; // every so many lines are a major one
  void setGridMajor(KvInt16 lines);
  bool isGridBoundToLimits() const;
  void setGridBoundToLimits(bool on);
  bool isGridAdaptive() const;
  void setGridAdaptive(bool on);
  bool isGridSubdivisionRestricted() const;
  void setGridSubdivisionRestricted(bool on);
  bool isGridFollow() const;
  void setGridFollow(bool on);

  // --- the coordinate system and its icon
  bool isUcsSavedWithViewport() const;
  void setUcsPerViewport(bool on);
  bool ucsFollowMode() const; // it turns to the plan of the drawing's system whenever that changes
  void setUcsFollowMode(bool on);
  bool iconEnabled() const;
  void setIconEnabled(bool on);
  bool iconAtOrigin() const;
  void setIconAtOrigin(bool on);

  // --- display
  KvUInt16 circleSides() const;
  void setCircleSides(KvUInt16 sides);
  bool fastZoomsEnabled() const;
  void setFastZoomsEnabled(bool on);
  KvGsView* gsView() const;       // that draws it; not owned, and in no file
  void setGsView(KvGsView* view); // no change of the record: open for read will do

  // Corners from a file that enclose nothing of the window become the whole of it.
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

protected:
  void subClose() override;
};

using KvDbViewportTablePtr = KvSmartPtr<KvDbViewportTable>;
using KvDbViewportTableRecordPtr = KvSmartPtr<KvDbViewportTableRecord>;
