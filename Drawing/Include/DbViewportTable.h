// The model-space viewports, into which the window of model space is divided. All records of one viewport configuration
// have the same name. The configuration "*Active" is the one on the screen, and its first record is the active
// viewport. If its UCS or elevation is set, the drawing gets it (UCSORG, UCSXDIR, UCSYDIR, UCSNAME, UCSORTHOVIEW;
// ELEVATION) when the record is closed. If another record becomes the active viewport, the drawing gets both, but only
// if isUcsSavedWithViewport(). Neither happens while a layout is displayed (TILEMODE is 0).
//
//   KvDbViewportTableRecordPtr viewport = drawing->activeViewportId().safeOpenObject(KvDb::kForWrite);
//   viewport->setUcs(KvDb::kFrontView);
#pragma once

#include "DbAbstractViewTable.h"

class KvGsView;

class KvDbViewportTable : public KvDbAbstractViewTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbViewportTable, KvDbViewportTableImpl);

  // Unlike in other tables, several records may have the same name. Throws KvError_NotThatKindOfClass if `record` is
  // not a KvDbViewportTableRecord, and otherwise the errors of KvDbSymbolTable::add.
  KvDbObjectId add(KvDbSymbolTableRecord* record) override;
  KvDbObjectId getActiveViewportId() const; // null if no record is named "*Active"
  // Makes a record of the configuration "*Active" the active viewport, by exchanging it with the first record of the
  // table. Throws eKeyNotFound if the table does not have it.
  void SetActiveViewport(const KvDbObjectId& id);
  // Erases all records of that name. Throws eKeyNotFound if there are none, and KvError_WithId at the first record that
  // cannot be erased; the records before it are then erased.
  void DeleteConfiguration(const KvString& name);
};

class KvDbViewportTableRecord : public KvDbAbstractViewTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbViewportTableRecord, KvDbViewportTableRecordImpl);

  // --- position as fractions of the window. The setters throw eInvalidInput if a coordinate is not from 0 to 1.
  KvGePoint2d lowerLeftCorner() const;
  void setLowerLeftCorner(const KvGePoint2d& corner);
  KvGePoint2d upperRightCorner() const;
  void setUpperRightCorner(const KvGePoint2d& corner);

  void zoomExtents(); // shows all visible entities of model space, or the drawing limits if there are none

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
  KvInt16 snapPair() const; // the plane of the isometric snap
  void setSnapPair(KvInt16 plane);

  // --- grid
  bool gridEnabled() const;
  void setGridEnabled(bool on);
  KvGePoint2d gridIncrements() const;
  void setGridIncrements(const KvGePoint2d& spacing);
  KvInt16 gridMajor() const; // number of grid lines per major line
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
  bool ucsFollowMode() const; // if on, the viewport changes to the plan view of each UCS that becomes current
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
  KvGsView* gsView() const;       // the graphics view that draws the viewport; not owned and not saved in files
  void setGsView(KvGsView* view); // the record may be open for read

  // If the corners read from a file do not enclose a part of the window, the viewport gets the whole window.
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
