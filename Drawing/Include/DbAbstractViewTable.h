// Common base of named views (DbViewTable.h) and model-space viewports (DbViewportTable.h): a camera, the display and
// lighting of the scene, and a coordinate system (UCS). Setters do not check numbers unless stated. They throw
// KvError_WithId if an id refers to an object that is erased, in another drawing or of a wrong class.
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

  // --- visible area: a rectangle in the view plane. setHeight and setWidth throw eInvalidInput if the value is
  // negative or NaN.
  KvGePoint2d centerPoint() const;
  void setCenterPoint(const KvGePoint2d& center);
  double height() const;
  void setHeight(double height);
  double width() const;
  void setWidth(double width);

  // --- camera
  KvGePoint3d target() const;
  void setTarget(const KvGePoint3d& target);
  KvGeVector3d viewDirection() const; // from the target to the camera
  void setViewDirection(const KvGeVector3d& direction);
  double viewTwist() const;
  void setViewTwist(double angle);
  bool perspectiveEnabled() const;
  void setPerspectiveEnabled(bool on);
  double lensLength() const;
  void setLensLength(double length);

  // --- clipping planes
  bool frontClipEnabled() const;
  void setFrontClipEnabled(bool on);
  bool frontClipAtEye() const; // true: the front plane is at the camera, and frontClipDistance is ignored
  void setFrontClipAtEye(bool atEye);
  double frontClipDistance() const;
  void setFrontClipDistance(double distance);
  bool backClipEnabled() const;
  void setBackClipEnabled(bool on);
  double backClipDistance() const;
  void setBackClipDistance(double distance);

  // --- coordinate system. If a setter throws, the coordinate system is unchanged. `database` is used only if the
  // record itself is not in a database.
  // throws eNoUcs if a named view has none
  void getUcs(KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const;
  // Normalizes the axes. Throws eAxesNotPerpendicular.
  void setUcs(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis);
  // Sets an orthographic UCS relative to UCSBASE (PUCSBASE for a paper-space view). Throws eInvalidInput if `view` is
  // not one of the six orthographic views, and eNoDatabase if there is no database.
  void setUcs(KvDb::OrthographicView view, const KvDbDatabase* database = nullptr);
  // Takes the UCS from a record of the UCS table. Throws KvError_NotThatKindOfClass for any other object.
  void setUcs(const KvDbObjectId& ucsId);
  void setUcsToWorld();
  // Returns whether the UCS is orthographic relative to the current UCSBASE (or PUCSBASE). `view` receives the stored
  // value even if the result is false.
  bool isUcsOrthographic(KvDb::OrthographicView& view, const KvDbDatabase* database = nullptr) const;
  KvDbObjectId ucsName() const; // the UCS table record that was set, or null
  double elevation() const;
  void setElevation(double elevation);

  // --- display
  KvDbObjectId visualStyle() const;
  void setVisualStyle(const KvDbObjectId& style);
  KvDb::RenderMode renderMode() const;       // display mode for old file versions
  void setRenderMode(KvDb::RenderMode mode); // an invalid mode is replaced by k2DOptimized
  KvDbObjectId background() const;
  void setBackground(const KvDbObjectId& background);

  // --- lighting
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
  // Makes the record the owner of `sun`, erases its previous sun and returns the new id. Null only erases the previous
  // one. Throws eNoDatabase if the record is not in a database, and eAlreadyInDb if `sun` already is in one.
  KvDbObjectId setSun(KvDbSun* sun);
  void toneOperatorParameters(KvGiToneOperatorParameters& parameters) const; // defaults if none have been set
  // throws eNoDatabase if the record is not in a database
  void setToneOperatorParameters(const KvGiToneOperatorParameters& parameters);

  KvGiDrawable* drawable() { return this; }
  void copyFrom(const KvRxObject* source) override; // does not copy the sun
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;

protected:
  // sets visual style and lighting if these are viewport traits
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
};

using KvDbAbstractViewTablePtr = KvSmartPtr<KvDbAbstractViewTable>;
using KvDbAbstractViewTableRecordPtr = KvSmartPtr<KvDbAbstractViewTableRecord>;
