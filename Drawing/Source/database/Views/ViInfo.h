// KvViInfo: what all that has a camera keeps alike: named views, tiles of model space, and viewports on sheets. Their
// records derive from it. It holds the camera, how the scene is shown and lit, and a coordinate system.
#pragma once

#include "CmColor.h"
#include "Gi/KvGiViewportTraits.h"
#include "UCSInfo.h"

class ObjectAudit;

struct KvViInfo : KvUCSInfo {
  static constexpr double kNormalLens = 50;

  KvGePoint2d m_centerPoint;                           // in the plane of the view
  KvGeVector3d m_viewDirection = KvGeVector3d::kZAxis; // from the target to the eye; of any length
  KvGePoint3d m_target;
  double m_viewHeight = 1, m_lensLength = kNormalLens, m_frontClip = 0, m_backClip = 0, m_viewTwist = 0;
  KvDb::RenderMode m_renderMode = KvDb::k2DOptimized; // a file may bring any, until the audit
  KvDbSoftPointerId m_backgroundId;
  KvDbHardPointerId m_visualStyleId;
  KvDbSoftPointerId m_shadePlotId; // of viewports on sheets only
  bool m_isDefaultLightingOn = true;
  KvGiViewportTraits::DefaultLightingType m_defaultLightingType = KvGiViewportTraits::kTwoDistantLights;
  double m_brightness = 0, m_contrast = 0;
  KvCmColor m_ambientColor;
  KvDbHardOwnershipId m_sunId;
  KvInt16 m_gridMajor = 5; // not of named views

  enum ViewMode : KvUInt8 { kPerspective = 1, kFrontClip = 2, kBackClip = 4, kUcsFollow = 8, kFrontClipAtEye = 16 };
  KvUInt8 m_viewMode = kFrontClipAtEye;
  bool hasMode(ViewMode bit) const { return (m_viewMode & bit) != 0; }
  void setMode(ViewMode bit, bool on) { m_viewMode = static_cast<KvUInt8>(on ? m_viewMode | bit : m_viewMode & ~bit); }
  KvInt16 dxfViewMode() const { return m_viewMode ^ kFrontClipAtEye; } // there the bit says "not at the eye"
  void setDxfViewMode(KvInt16 word) { m_viewMode = static_cast<KvUInt8>(word ^ kFrontClipAtEye); }

  void lookAtPlanOf(const KvUCSInfo& ucs);    // at the origin of the world, with the x axis of the system to the right
  void setRenderMode(KvDb::RenderMode value); // one that does not exist is asserted and becomes k2DOptimized

  // --- for the operations of the owner, which is in a drawing and open for write
  // The sun joins the drawing and the old one is erased; null: only that. eAlreadyInDb for a sun of a drawing, and the
  // code with which the old one refuses: nothing has changed then.
  KvDbObjectId replaceSun(KvDbObject* owner, KvDbObject* sun);
  void setDefaultVisualStyle(KvDbObject* owner);                                         // when it has none
  void composeForLoad(KvDbObject* owner, KvDb::SaveType type, KvDb::DwgVersion version); // gives it a visual style
  void audit(ObjectAudit& audit);
  void setViewportTraits(const KvDbObject* owner, KvGiDrawableTraits* traits) const; // nothing for other traits

  // --- filing. The DWG block of table records: without height, grid, shade plot and coordinate system.
  void dwgIn(KvDbDwgFiler* filer);
  void dwgOut(KvDbDwgFiler* filer) const;
  void dwgInLighting(KvDbDwgFiler* filer); // default lighting to ambient colour
  void dwgOutLighting(KvDbDwgFiler* filer) const;
  bool dxfInDisplay(KvDbDxfFiler* filer, int code);  // 281, 332, 348, 361; false: another group
  bool dxfInLighting(KvDbDxfFiler* filer, int code); // 292, 282, 141, 142, 63
  void dxfOutLighting(KvDbDxfFiler* filer) const;

  // --- round-trip groups of viewports. For files up to AC1018, "BACKGROUND" to "SUNID", each key behind the prefix:
  void roundTripOutDisplay(RoundTripWriter& out, const KvString& prefix, KvUInt16 gridFlags) const;
  void roundTripInDisplay(RoundTripReader& in, const KvString& prefix, KvUInt16& gridFlags, const KvDbObjectId& owner);
  // and up to AC1014, "UCS" with the viewport's two flags, and "VIEW". A group that is damaged is read up to there.
  void roundTripInUcs(RoundTripReader& in, bool& iconFlag, bool& isUcsPerViewport);
  void roundTripInRenderMode(RoundTripReader& in);
};

// The object has been changed by the host, and not by undo, loading or saving: others are to follow it.
bool kvdbIsOrdinaryChange(const KvDbObject* closing);
