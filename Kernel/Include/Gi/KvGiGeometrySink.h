// KvGiGeometrySink: takes what a vectorizer makes of the drawables: a few kinds of shape, checked and in one system of
// coordinates. This one drops everything.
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
  // At least one segment; `transform` leads from the object coordinates of the polyline.
  virtual void plineProc(const KvGiPolyline&, const KvGeMatrix3d& /*transform*/, KvUInt32 /*first*/, KvUInt32 /*end*/,
                         const KvGeVector3d& /*extrusion*/) {}
  // What KvGiContext::drawText takes.
  virtual void textProc(const KvGeMatrix3d& /*transform*/, const KvGeVector3d& /*extrusion*/, const KvGiTextStyle&,
                        const KvChar*, int /*length*/, KvUInt32 /*flags*/) {}
  virtual void meshProc(Points, KvInt32 /*columns*/) {}
  virtual void shellProc(Points, std::span<const KvInt32> /*faceList*/) {}
  virtual void xlineProc(const KvGePoint3d& /*first*/, const KvGePoint3d& /*second*/) {}
  virtual void rayProc(const KvGePoint3d& /*start*/, const KvGePoint3d& /*through*/) {}

  // Always in pairs. `fromClipSpace` leads from the space of the outline; it may be singular.
  virtual void pushClip(const KvGiClipBoundary&, const KvGiAbstractClipBoundary* /*other*/,
                        const KvGeMatrix3d& /*fromClipSpace*/) {}
  virtual void popClip() {}
};
