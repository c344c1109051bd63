// KvDbViewportImpl: the data of a viewport in a paper-space layout, and its relation to the layout.
#pragma once

#include "DbViewport.h"
#include "Entities/DbEntityImpl.h"
#include "Gs/KvGsDCRect.h"
#include "Objects/IndexedIds.h"
#include "Views/StoredCamera.h"
#include "Views/ViInfo.h"
#include <vector>

class KvDbViewportImpl : public KvDbEntityImpl, public KvViInfo {
public:
  KvDbViewportImpl() { m_viewHeight = -1; }

  // --- status flags. They include the flags of the camera, so m_viewMode is not used.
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

  // --- position in the lists of its layout
  static KvDbObjectId getLayoutId(const KvDbViewport* viewport); // null if its block has no layout
  static bool isOverallVport(const KvDbViewport* viewport);
  // Starts at 1; erased viewports are not counted. Returns -1 if the layout does not list the viewport, and for
  // viewports that are off, except the first one.
  static KvInt16 viewportNumber(const KvDbViewport* viewport);
  // The rank by activity, starting at 1. Returns 0 if the viewport is off or not listed, and -1 if the rank exceeds
  // MAXACTVP.
  static KvInt16 statusField(const KvDbViewport* viewport);

  // --- place on the device, where the matrix places the paper
  static KvGsDCRectDouble placeOnDevice(const KvDbViewport* viewport, const KvGeMatrix3d& paperToDevice);
  // A copy has the clip entity of its original, unless that was copied too.
  static bool hasClipEntityOfAnother(const KvDbViewport* viewport);
  // Null if the viewport is a plain rectangle, also because the layer of its clip entity is frozen.
  static KvDbObjectId activeClipEntity(const KvDbViewport* viewport);

  // --- applying an active viewport to the drawing, which gets parts of its UCS. The viewport may be open for read.
  static void updatePaperSpaceFromViewport(KvDbViewport* overall, KvUcsParts parts);
  // Unless the whole layout is being activated, viewports with UCSFOLLOW change to the plan view of the UCS.
  static void updateModelSpaceFromViewport(KvDbViewport* floating, KvUcsParts parts, bool onLayoutActivation);
  static void updateFromViewport(KvDbViewport* active, KvUcsParts parts); // one of these two
  // For a viewport that becomes active. One without a UCS of its own leaves that of the drawing alone.
  static KvUcsParts ownUcsParts(const KvDbViewport* viewport);
  // The view of an overall viewport always shows the paper from above. No effect for other viewports.
  static void correctOverallGsView(KvGsView* view, const KvDbViewport* viewport);
  static void ensureSun(KvDbViewport* viewport); // no effect if the class of suns is not available

  static bool isValidSize(double size) { return size >= 1e-50 && std::isfinite(size); }
  void freezeLayers(const KvDbObjectIdArray& layers); // adds those that are not frozen yet
  KvStoredCamera camera() const;

  // --- the group "MVIEW" in the extended data. It is generated when it is read, and stored only in files up to AC1014.
  KvResBufPtr xData(const KvChar* appName, bool treatLayerNameAsHandle) const override;
  void setXData(const KvResBuf* chain, bool treatLayerNameAsHandle, KvUInt32 maxSize, bool appsAsIds,
                bool throwOnOverflow) override;
  bool refusesLargeXData() const override { return false; }
  using KvDbEntityImpl::hasXData;
  bool hasXData(KvDb::DwgVersion version, int filerType) const override;
  void dxfOutXData(KvDbDxfFiler* filer) const override;
  void dxfInXData(KvDbDxfFiler* filer, bool clearFirst) override;
  enum class MviewSource { kHost, kFile }; // for kFile, sizes are checked, and the layers are added to the frozen ones
  void storeMview();
  void takeStoredMview(MviewSource source);

  static constexpr int kLastVersionWithoutViewports = 13; // AC1006
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;
  void audit(KvObjectAudit& audit) override;
  bool subErasePermanently() override { return false; } // the layout lists it, and can restore an overall viewport
  void forgetIds() override { m_frozenLayers = {}; }

  KvDbHardPointerId m_vxRecordId;
  KvGePoint3d m_paperCenter; // m_centerPoint is the centre of the view
  double m_width = 0, m_height = 0;
  KvGePoint2d m_snapBasePoint;
  KvGeVector2d m_snapIncrement{0.5, 0.5}, m_gridIncrement;
  double m_snapAngle = 0;
  KvUInt16 m_circleSides = 100, m_snapIsoPair = 0;
  KvIndexedIds m_frozenLayers; // files may contain duplicates
  KvDbHardPointerId m_nonRectClipEntityId;
  KvUInt32 m_statusFlags = kIconVisible | kIconAtOrigin | kTransparent | kGridAdaptive;
  KvString m_plotStyleSheet;
  bool m_ucsPerViewport = true, m_ucsAtOrigin = false;
  KvDbViewport::ShadePlotType m_shadePlot = KvDbViewport::kAsDisplayed;
  KvInt16 m_dxfStatusField = -1, m_dxfViewportNumber = -1; // as read from DXF; the layout sorts its lists by them
  bool m_layoutAddPending = false;                         // switched on while the layout did not list it
  bool m_clipLinkPending = false; // the clip entity was set before the viewport was in a drawing
  KvGsView* m_gsView = nullptr;

private:
  KvResBufPtr m_viewBeforeList; // while a list of values is read
};
