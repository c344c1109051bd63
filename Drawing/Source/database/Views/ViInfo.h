// KvViInfo: the data that named views, model-space viewports and viewports in layouts have in common: the camera, the
// display and lighting of the scene, and a UCS. Their implementation objects derive from it.
#pragma once

#include "CmColor.h"
#include "Gi/KvGiViewportTraits.h"
#include "UCSInfo.h"
#include <cmath>

class KvObjectAudit;

struct KvViInfo : KvUCSInfo {
  static constexpr double kNormalLens = 50;
  static bool canSnap(double spacing) { return spacing >= 1e-13 && std::isfinite(spacing); }

  KvGePoint2d m_centerPoint;                           // in the plane of the view
  KvGeVector3d m_viewDirection = KvGeVector3d::kZAxis; // from the target to the eye; any length
  KvGePoint3d m_target;
  double m_viewHeight = 1, m_lensLength = kNormalLens, m_frontClip = 0, m_backClip = 0, m_viewTwist = 0;
  KvDb::RenderMode m_renderMode = KvDb::k2DOptimized; // files may contain any value until the audit
  KvDbSoftPointerId m_backgroundId;
  KvDbHardPointerId m_visualStyleId;
  KvDbSoftPointerId m_shadePlotId; // only for viewports in layouts
  bool m_isDefaultLightingOn = true;
  KvGiViewportTraits::DefaultLightingType m_defaultLightingType = KvGiViewportTraits::kTwoDistantLights;
  double m_brightness = 0, m_contrast = 0;
  KvCmColor m_ambientColor;
  KvDbHardOwnershipId m_sunId;
  bool m_isGettingSun = false; // it is open for write only for this: its UCS and so on have not changed
  KvInt16 m_gridMajor = 5;     // not for named views
  // What has been set since it was opened for write. When the active viewport closes, the drawing gets only this: it
  // can have another UCS by now. Nothing remains to be done if the drawing gets it earlier.
  KvUcsParts m_newParts;
  void setUcs(const KvUCSInfo& other) {
    ucs() = other;
    m_newParts.hasUcs = true;
  }
  void setElevation(double elevation) {
    m_elevation = elevation;
    m_newParts.hasElevation = true;
  }

  enum ViewMode : KvUInt8 { kPerspective = 1, kFrontClip = 2, kBackClip = 4, kUcsFollow = 8, kFrontClipAtEye = 16 };
  KvUInt8 m_viewMode = kFrontClipAtEye;
  bool hasMode(ViewMode bit) const { return (m_viewMode & bit) != 0; }
  void setMode(ViewMode bit, bool on) { m_viewMode = static_cast<KvUInt8>(on ? m_viewMode | bit : m_viewMode & ~bit); }
  KvInt16 dxfViewMode() const { return m_viewMode ^ kFrontClipAtEye; } // in DXF, the flag means "not at the eye"
  void setDxfViewMode(KvInt16 word) { m_viewMode = static_cast<KvUInt8>(word ^ kFrontClipAtEye); }

  void moveCamera(const KvGeMatrix3d& move);  // without scaling; shows the moved model as before
  void lookAtPlanOf(const KvUCSInfo& ucs);    // looks at the world origin, with the x axis of the UCS to the right
  void setRenderMode(KvDb::RenderMode value); // asserts for an invalid value, and uses k2DOptimized instead

  // --- functions for the owner, which must be in a drawing and open for write
  // Adds the sun to the drawing and erases the old one. If `sun` is null, only erases the old one. Throws eAlreadyInDb
  // if `sun` is in a drawing already, eDifferentDatabase if it belongs to another drawing, and KvError_WithId if the
  // old sun cannot be erased. Nothing has changed then.
  KvDbObjectId replaceSun(KvDbObject* owner, KvDbObject* sun);
  KvDbObjectId setSun(KvDbObject* owner, KvDbObject* sun); // the same for applications; changes nothing if it throws
  void setDefaultVisualStyle(KvDbObject* owner);           // if it has none
  // Both set a visual style if there is none.
  void decomposeForSave(KvDbObject* owner, KvDb::DwgVersion version);
  void composeForLoad(KvDbObject* owner, KvDb::SaveType type, KvDb::DwgVersion version);
  void audit(KvObjectAudit& audit);
  void auditNumbers(KvObjectAudit& audit); // the part of it that also applies to viewports in layouts
  void setViewportTraits(const KvDbObject* owner, KvGiDrawableTraits* traits) const; // ignores traits of other classes

  // --- writing and reading. The first is the common part of table records in DWG files. It does not contain the
  // height, the grid, the shade plot and the UCS.
  void fileFields(KvDwgFields file);
  void fileNewParts(KvDwgFields file); // only for undo
  void fileLighting(KvDwgFields file); // from default lighting to the ambient colour
  // 281, 332, 348, 361; returns false for others. A list of values cannot give the owner the sun of another object.
  bool dxfInDisplay(KvDbDxfFiler* filer, int code, const KvDbObjectId& owner);
  bool dxfInLighting(KvDbDxfFiler* filer, int code); // 292, 282, 141, 142, 63
  void dxfOutLighting(KvDbDxfFiler* filer) const;

  // --- round-trip groups of viewports. For files up to AC1018: "BACKGROUND" to "SUNID", each with the prefix before
  // its key.
  void roundTripOutDisplay(KvRoundTripWriter& out, const KvString& prefix, KvUInt16 gridFlags) const;
  void roundTripInDisplay(KvRoundTripReader& in, const KvString& prefix, KvUInt16& gridFlags,
                          const KvDbObjectId& owner);
  // For files up to AC1014: "UCS", with the two flags of the viewport, and "VIEW". A damaged group is read up to the
  // error.
  void roundTripInUcs(KvRoundTripReader& in, bool& iconFlag, bool& isUcsPerViewport);
  void roundTripInRenderMode(KvRoundTripReader& in);
};
