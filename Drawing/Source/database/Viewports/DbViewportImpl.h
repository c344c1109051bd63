// KvDbViewportImpl: the data of a viewport on a sheet, and what it has to do with its layout.
#pragma once

#include "DbViewport.h"
#include "Entities/DbEntityImpl.h"
#include "Views/StoredCamera.h"
#include "Views/ViInfo.h"
#include <cmath>
#include <vector>

class KvDbViewportImpl : public KvDbEntityImpl, public KvViInfo {
public:
  KvDbViewportImpl() { m_viewHeight = -1; }

  // --- the status word. It has the switches of the camera too: m_viewMode is not used.
  enum Status : KvUInt32 {
    kPerspectiveOn = 0x1,
    kFrontClipOn = 0x2,
    kBackClipOn = 0x4,
    kUcsFollowOn = 0x8,
    kFrontClipNotAtEye = 0x10,
    kIconVisible = 0x20,
    kIconAtOrigin = 0x40,
    kFastZoom = 0x80,
    kSnapOn = 0x100,
    kGridOn = 0x200,
    kSnapIsometric = 0x400,
    kHidesLines = 0x800,
    kLocked = 0x4000,
    kTransparent = 0x8000,
    kNonRectClip = 0x10000,
    kOff = 0x20000,
    kGridBeyondLimits = 0x40000,
    kGridAdaptive = 0x80000,
    kGridSubdivides = 0x100000,
    kGridFollows = 0x200000
  };
  bool has(Status bit) const { return (m_statusFlags & bit) != 0; }
  void set(Status bit, bool on) { m_statusFlags = on ? m_statusFlags | bit : m_statusFlags & ~KvUInt32(bit); }

  // --- its place in its layout
  static KvDbObjectId getLayoutId(const KvDbViewport* viewport); // null where its block has none
  static bool isOverallVport(const KvDbViewport* viewport);
  // From 1; -1 when it is not listed. Where erased ones count, also -1 for any but the first that is off.
  static KvInt16 viewportNumber(const KvDbViewport* viewport, bool skipErased);
  // From 1, in the order of activity; 0 when it is off or not listed, -1 beyond MAXACTVP.
  static KvInt16 statusField(const KvDbViewport* viewport);

  // --- the drawing follows a viewport that becomes active; that may be open for read
  static void updatePaperSpaceFromViewport(KvDbViewport* overall); // nothing for null
  // Viewports that follow the coordinate system turn to it, unless it is the whole layout that becomes current.
  static void updateModelSpaceFromViewport(KvDbViewport* floating, bool onLayoutActivation);
  static void ensureSun(KvDbViewport* viewport); // where there is a class for suns

  void freezeLayers(const KvDbObjectIdArray& layers); // those that are not frozen yet
  KvStoredCamera camera() const;
  static bool canSnap(double spacing) { return spacing >= 1e-13 && std::isfinite(spacing); }

  // --- the group "MVIEW" of its extended data: made when somebody asks, and stored only for files up to AC1014
  KvResBufPtr xData(const KvChar* appName, bool treatLayerNameAsHandle) const override;
  void setXData(const KvResBuf* chain, bool treatLayerNameAsHandle, KvUInt32 maxSize, bool appsAsIds,
                bool throwOnOverflow) override;
  using KvDbEntityImpl::hasXData;
  bool hasXData(KvDb::DwgVersion version, int filerType) const override;
  void dxfOutXData(KvDbDxfFiler* filer) const override;
  enum class MviewSource { kHost, kFile }; // a file's sizes are checked, and its layers join those that are frozen
  void storeMview();
  void takeStoredMview(MviewSource source);

  static constexpr int kLastVersionWithoutViewports = 13; // AC1006
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;
  void audit(ObjectAudit& audit) override;
  bool subErasePermanently() override { return false; } // its layout lists it, and brings an overall one back
  void forgetIds() override { m_frozenLayers.clear(); }

  KvDbHardPointerId m_vxRecordId;
  KvGePoint3d m_paperCenter; // m_centerPoint is that of the view
  double m_width = 0, m_height = 0;
  KvGePoint2d m_snapBasePoint;
  KvGeVector2d m_snapIncrement{0.5, 0.5}, m_gridIncrement;
  double m_snapAngle = 0;
  KvUInt16 m_circleSides = 100, m_snapIsoPair = 0;
  std::vector<KvDbObjectId> m_frozenLayers; // a file may list one twice
  KvDbHardPointerId m_nonRectClipEntityId;
  KvUInt32 m_statusFlags = kIconVisible | kIconAtOrigin | kTransparent | kGridAdaptive;
  KvString m_plotStyleSheet;
  bool m_ucsPerViewport = true, m_ucsAtOrigin = false;
  KvDbViewport::ShadePlotType m_shadePlot = KvDbViewport::kAsDisplayed;
  KvInt16 m_dxfStatusField = -1, m_dxfViewportNumber = -1; // as read; the layout sorts its lists by them
  bool m_layoutAddPending = false;                         // switched on while its layout did not list it
  bool m_clipLinkPending = false;                          // it got its clip entity before it was in a drawing
  KvGsView* m_gsView = nullptr;
};
