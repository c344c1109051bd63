// KvGiGeometrySink: receives the output of a vectorizer: a few kinds of shapes, checked and in one coordinate system.
// This base class ignores everything.
#pragma once

#include "KvGiGeometry.h"
#include <span>

class KvGiGeometrySink {
public:
  using Points = std::span<const KvGePoint3d>; // never empty
  virtual ~KvGiGeometrySink() = default;

  // `extrusion` is the thickness as a vector, most often zero.
  virtual void polylineProc(Points, const KvGeVector3d& /*extrusion*/, KvInt32 /*marker*/) {}
  virtual void polygonProc(Points, const KvGeVector3d& /*extrusion*/) {}
  virtual void ellipArcProc(const KvGeEllipArc3d&, KvGiArcType, const KvGeVector3d& /*extrusion*/) {}
  // There is at least one segment. `transform` transforms the object coordinates of the polyline to output coordinates.
  virtual void plineProc(const KvGiPolyline&, const KvGeMatrix3d& /*transform*/, KvUInt32 /*first*/, KvUInt32 /*end*/,
                         const KvGeVector3d& /*extrusion*/) {}
  // The arguments of KvGiContext::drawText.
  virtual void textProc(const KvGeMatrix3d& /*transform*/, const KvGeVector3d& /*extrusion*/, const KvGiTextStyle&,
                        const KvChar*, int /*length*/, KvUInt32 /*flags*/) {}
  virtual void meshProc(Points, KvInt32 /*columns*/) {}
  virtual void shellProc(Points, std::span<const KvInt32> /*faceList*/) {}
  virtual void xlineProc(const KvGePoint3d& /*first*/, const KvGePoint3d& /*second*/) {}
  virtual void rayProc(const KvGePoint3d& /*start*/, const KvGePoint3d& /*through*/) {}

  // Always called in pairs. `fromClipSpace` transforms the coordinates of the outline to output coordinates; it may be
  // singular.
  virtual void pushClip(const KvGiClipBoundary&, const KvGiAbstractClipBoundary* /*other*/,
                        const KvGeMatrix3d& /*fromClipSpace*/) {}
  virtual void popClip() {}
};
