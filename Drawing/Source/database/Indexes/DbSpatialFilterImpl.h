// KvDbSpatialFilterImpl: the data of a clip. An inverted clip is always stored with its own outline; the ring that
// stands for it in files (DbSpatialFilter.h) is determined when it is needed, because it depends on what the block
// contains.
#pragma once

#include "DbBlockReference.h"
#include "DbFilterImpl.h"
#include "DbSpatialFilter.h"
#include "Gi/KvGiClipBoundary.h"
#include <optional>

class KvDbSpatialFilterImpl : public KvDbFilterImpl {
public:
  KvDbSpatialFilterImpl() { m_clip.frontDistance = m_clip.backDistance = KvDbSpatialFilter::kNoPlane; }

  static bool isUsable(const KvDbSpatialFilter::Outline& points); // not too long for files, and all points finite
  void setDistances(double front, double back);                   // kNoPlane and NaN remove the plane
  // For drawing, with the outline as it is defined. drawBoundary follows the system variable XCLIPFRAME.
  KvGiClipBoundary clipForDrawing(bool forPlot) const;
  // The outline of which the inside is shown.
  KvDbSpatialFilter::Outline shownOutline() const;
  KvDbBlockReferencePtr findReference() const; // the one that has the filter; null if there is none

  KvGeMatrix3d fromClipSpace() const; // the identity if there is no inverse
  KvGeMatrix3d inverseBlock() const;  // the same
  KvGeExtents2d outlineBox() const;   // throws eNotInitialized if the outline has fewer than two points

  void decomposeForSave(KvDbObject* filter, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* filter, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  KvGiClipBoundary m_clip; // drawBoundary is not used
  bool m_isEnabled = true;
  bool m_isInverted = false;
  std::optional<KvGePoint3d> m_camera;
};
