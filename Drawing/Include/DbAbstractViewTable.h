// What named views (DbViewTable.h) and the tiles of model space (DbViewportTable.h) have in common: a camera, the way
// in which the scene is shown and lit, and a coordinate system. Setters store what they get unless it says otherwise.
#pragma once

#include "CmColor.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"
#include "Ge/KvGePoint2d.h"
#include "Ge/KvGePoint3d.h"
#include "Gi/KvGiViewportTraits.h"

class KvDbSun;

class KvDbAbstractViewTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbAbstractViewTable, KvDbSymbolTableImpl);
};

class KvDbAbstractViewTableRecord : public KvDbSymbolTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbAbstractViewTableRecord, KvDbAbstractViewTableRecordImpl);

  // --- what is seen: a rectangle in the plane of the view. eInvalidInput for a size below zero or no number.
  KvGePoint2d centerPoint() const;
  void setCenterPoint(const KvGePoint2d& center);
  double height() const;
  void setHeight(double height);
  double width() const;
  void setWidth(double width);

  // --- from where
  KvGePoint3d target() const;
  void setTarget(const KvGePoint3d& target);
  KvGeVector3d viewDirection() const; // from the target to the eye
  void setViewDirection(const KvGeVector3d& direction);
  double viewTwist() const;
  void setViewTwist(double angle);
  bool perspectiveEnabled() const;
  void setPerspectiveEnabled(bool on);
  double lensLength() const;
  void setLensLength(double length);

  // --- how deep
  bool frontClipEnabled() const;
  void setFrontClipEnabled(bool on);
  bool frontClipAtEye() const; // and not at its distance
  void setFrontClipAtEye(bool atEye);
  double frontClipDistance() const;
  void setFrontClipDistance(double distance);
  bool backClipEnabled() const;
  void setBackClipEnabled(bool on);
  double backClipDistance() const;
  void setBackClipDistance(double distance);

  // --- the coordinate system. Nothing has changed when a setter throws. `database` counts for a record outside a
  // drawing.
  void getUcs(KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const; // eNoUcs for a view without one
  // the axes get length 1; eAxesNotPerpendicular
  void setUcs(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis);
  // one of the six of UCSBASE, or of PUCSBASE in paper space; else eInvalidInput. eNoDatabase.
  void setUcs(KvDb::OrthographicView view, const KvDbDatabase* database = nullptr);
  void setUcs(const KvDbObjectId& ucsId); // a record of the UCS table; else KvError_NotThatKindOfClass
  void setUcsToWorld();
  // It is one of the six of the base that the drawing has now. `view` gets what is stored in any case.
  bool isUcsOrthographic(KvDb::OrthographicView& view, const KvDbDatabase* database = nullptr) const;
  KvDbObjectId ucsName() const; // the record that it was taken from, or null
  double elevation() const;
  void setElevation(double elevation);

  // --- how it is shown
  KvDbObjectId visualStyle() const;
  void setVisualStyle(const KvDbObjectId& style);
  KvDb::RenderMode renderMode() const;       // what old files have for it
  void setRenderMode(KvDb::RenderMode mode); // one that does not exist becomes k2DOptimized
  KvDbObjectId background() const;
  void setBackground(const KvDbObjectId& background);

  // --- how it is lit
  bool isDefaultLightingOn() const;
  void setDefaultLightingOn(bool on);
  KvGiViewportTraits::DefaultLightingType defaultLightingType() const;
  void setDefaultLightingType(KvGiViewportTraits::DefaultLightingType type);
  double brightness() const;
  void setBrightness(double brightness);
  double contrast() const;
  void setContrast(double contrast);
  KvCmColor ambientLightColor() const;
  void setAmbientLightColor(const KvCmColor& color);
  KvDbObjectId sunId() const;
  // The record owns the new sun, and the old one is erased; null: only that. eNoDatabase outside a drawing,
  // eAlreadyInDb for a sun that is in one.
  KvDbObjectId setSun(KvDbSun* sun);
  void toneOperatorParameters(KvGiToneOperatorParameters& parameters) const;    // the defaults until some are set
  void setToneOperatorParameters(const KvGiToneOperatorParameters& parameters); // eNoDatabase outside a drawing

  KvGiDrawable* drawable() { return this; }
  void copyFrom(const KvRxObject* source) override; // each keeps its own sun
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override; // gives viewport traits style and lighting
};

using KvDbAbstractViewTablePtr = KvSmartPtr<KvDbAbstractViewTable>;
using KvDbAbstractViewTableRecordPtr = KvSmartPtr<KvDbAbstractViewTableRecord>;
