// KvDbSpatialFilter: the clip of a block reference. Only what lies inside an outline and between two planes is shown,
// or with setFilterInverted(true) only what lies outside the outline:
//
//   KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
//   clip->setDefinition({{0, 0}, {4, 3}}, KvGeVector3d::kZAxis); // a rectangle in the coordinates of the block
//   KvDbIndexFilterManager::addFilter(house, clip);
//
// The clip moves with its reference. To define an outline in the coordinates of the drawing, pass a KvGiClipBoundary
// whose inverseBlock is house->blockTransform().inverse().
//
// Files of other programs know only clips that show the inside. For them, an inverted clip is saved as an outline that
// runs around everything the reference shows and leaves out the hidden part.
#pragma once

#include "DbFilter.h"
#include "Ge/KvGeExtents2d.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"

struct KvGiClipBoundary;

class KvDbSpatialFilter : public KvDbFilter {
public:
  KV_DB_DECLARE_OBJECT(KvDbSpatialFilter, KvDbSpatialFilterImpl);
  using Outline = KvArray<KvGePoint2d>;
  static constexpr double kNoPlane = 1e300; // a distance for which there is no clip plane

  // --- the outline: two opposite corners of a rectangle, or the corners of a polygon. It is drawn on a plane with the
  // given normal and distance from the origin; the front plane lies above it and the back plane below, at the given
  // distances from it. An outline of fewer than two points clips nothing. Throws eInvalidInput, and changes nothing,
  // for more than 32000 points, coordinates that are not finite, and distances that are NaN.
  void setDefinition(const Outline& points, const KvGeVector3d& normal, double elevation = 0,
                     double frontDistance = kNoPlane, double backDistance = kNoPlane, bool isEnabled = true);
  // With the transformation to the coordinates of the outline, in which its plane is z = 0.
  void setDefinition(const Outline& points, const KvGeMatrix3d& toClipSpace, double frontDistance = kNoPlane,
                     double backDistance = kNoPlane, bool isEnabled = true);
  void setDefinition(const KvGiClipBoundary& boundary, bool isEnabled = true); // the filter is not inverted afterwards
  void getDefinition(Outline& points, KvGeVector3d& normal, double& elevation, double& frontDistance,
                     double& backDistance, bool& isEnabled) const;
  // The boundary for drawing, of which only the inside is shown, even if the filter is inverted. Its drawBoundary
  // follows the system variable XCLIPFRAME.
  void getDefinition(KvGiClipBoundary& boundary, bool& isEnabled, bool forPlot = false) const;
  // Replaces the outline by that of a polyline in the coordinates of the drawing. Arcs become chords. Returns
  // eWrongObjectType if it is no polyline, and eInvalidInput if its outline crosses itself or encloses no area.
  KvResult generateClipBoundaryFromPline(const KvDbObjectId& polyline);

  void boundary(Outline& points) const;
  KvGeVector3d normal() const;
  KvGePoint3d origin() const;
  bool frontClipEnabled() const;
  double frontClipDist() const;
  bool backClipDistEnabled() const;
  double backClipDist() const;
  bool isEnabled() const;
  bool isFilterInverted() const;
  void setFilterInverted(bool isInverted);

  // --- a camera at the given position in the block's coordinates, for the next two functions. It is neither stored nor
  // recorded for undo.
  void setPerspectiveCamera(const KvGePoint3d& position);
  bool hasPerspectiveCamera() const;

  // --- the volume that the outline and the planes enclose. These functions throw eNotInitialized if the outline has
  // fewer than two points.
  void queryBounds(KvGeExtents3d& bounds) const; // in the coordinates of the drawing
  // A view of the volume, in the block's coordinates.
  void getVolume(KvGePoint3d& from, KvGePoint3d& to, KvGeVector3d& up, KvGeVector2d& field) const;
  // Whether a box in the block's coordinates may touch the volume. The front and back planes are ignored.
  bool clipVolumeIntersectsExtents(const KvGeExtents3d& box) const;

  KvGeMatrix3d& getClipSpaceToWCSMatrix(KvGeMatrix3d& matrix) const; // the identity if there is no inverse
  // From the coordinates of the drawing to those of the block, at the time when the clip was defined.
  KvGeMatrix3d& getOriginalInverseBlockXform(KvGeMatrix3d& matrix) const;

  // Returns null if the object has no such filter.
  static KvSmartPtr<KvDbSpatialFilter> getFilter(const KvDbObject* reference, KvDb::OpenMode mode = KvDb::kForRead);

  KvRxClass* indexClass() const override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  void subClose() override;
};
using KvDbSpatialFilterPtr = KvSmartPtr<KvDbSpatialFilter>;

// --- inverted clips in files, whose format only knows clips that show the inside. An inverted clip is saved as a ring
// that encloses the part to be shown, and its own outline is stored in the round-trip record of the filter.

// Makes the ring: it runs along the frame and, through a slit of at most 4e-5, around the outline. If the outline
// reaches beyond the frame, the ring does too. Returns false if the outline encloses no area or has coordinates that
// are not finite.
bool kvdbComputeInvertedClip(const KvArray<KvGePoint2d>& outline, const KvGeExtents2d& frame,
                             KvArray<KvGePoint2d>& ring);
// Stores both. Returns false, and stores nothing, if the outline has fewer than two points or the ring fewer than
// three. The type and the version of the file make no difference.
bool kvdbDecomposeInvertedClip(KvDbObject* filter, KvDb::SaveType type, KvDb::DwgVersion version,
                               const KvArray<KvGePoint2d>& outline, const KvArray<KvGePoint2d>& ring);
// Removes what was stored. `result` receives the outline if `other` is the stored ring or, without `wantsOutline`, the
// ring if `other` is the stored outline. Otherwise another program has changed the clip, or nothing was stored: returns
// false and leaves `result` unchanged.
bool kvdbComposeInvertedClip(KvDbObject* filter, KvDb::SaveType type, KvDb::DwgVersion version,
                             const KvArray<KvGePoint2d>* other, bool wantsOutline, KvArray<KvGePoint2d>& result);

// Both transformations of the filter as they are stored; setting them changes nothing else.
void kvDbGetSpatialFilterMatrices(const KvDbSpatialFilter& filter, KvGeMatrix3d& inverseBlock,
                                  KvGeMatrix3d& toClipSpace);
void kvDbSetSpatialFilterMatrices(KvDbSpatialFilter& filter, const KvGeMatrix3d& inverseBlock,
                                  const KvGeMatrix3d& toClipSpace);
