// KvGiGeometrySimplifier: reduces all shapes to lines and filled polygons, which a derived class receives. Curves are
// replaced by chords, and everything is cut at the clip boundaries.
//
//   struct Printer : KvGiGeometrySimplifier {
//     void polylineOut(KvInt32 count, const KvGePoint3d* points) override { ... drawContext()->stroke().color ... }
//   };
//   Printer printer;
//   vectorizer.setDestGeometry(printer);
//   printer.setDrawContext(&vectorizer);
//   vectorizer.draw(entity);
//
// The segments of one shape arrive in drawing order. Where one line ends and the next one begins, both have exactly the
// same point; a closed line ends exactly at its first point.
#pragma once

#include "KvGiDeviation.h"
#include "KvGiGeometrySink.h"
#include <functional>
#include <memory>
#include <vector>

class KvGeCircArc3d;
class KvGiBaseVectorizer;

class KvGiGeometrySimplifier : public KvGiGeometrySink {
public:
  KvGiGeometrySimplifier();
  ~KvGiGeometrySimplifier() override;
  KvGiGeometrySimplifier(const KvGiGeometrySimplifier&) = delete;

  // --- output
  virtual void polylineOut(KvInt32 /*count*/, const KvGePoint3d* /*points*/) {} // one point: a dot
  // An area that is to be filled. The polygon need not be convex, and may touch itself where it has a hole.
  virtual void polygonOut(KvInt32 /*count*/, const KvGePoint3d* /*points*/, const KvGeVector3d& /*normal*/) {}

  // --- settings, not owned
  // The vectorizer that draws into this object. It provides the context, and decides with its stroke what is filled.
  // Without it, only wide polylines are filled.
  void setDrawContext(const KvGiBaseVectorizer* vectorizer) { m_pDrawContext = vectorizer; }
  const KvGiBaseVectorizer* drawContext() const { return m_pDrawContext; }
  // Null, or a deviation that is not positive, means a thousandth of the size of each curve.
  void setDeviation(const KvGiDeviation* deviation) { m_pDeviation = deviation; }
  const KvGiDeviation* deviation() const { return m_pDeviation; }
  // Unbounded lines, and very large curves exactly, are drawn as far as they are within this distance of a point, seen
  // along the Z axis.
  void setReach(const KvGePoint3d& center, double distance);

  // --- input
  void polylineProc(Points points, const KvGeVector3d& extrusion, KvInt32 marker) override;
  void polygonProc(Points points, const KvGeVector3d& extrusion) override;
  void ellipArcProc(const KvGeEllipArc3d& arc, KvGiArcType type, const KvGeVector3d& extrusion) override;
  void plineProc(const KvGiPolyline& polyline, const KvGeMatrix3d& transform, KvUInt32 first, KvUInt32 end,
                 const KvGeVector3d& extrusion) override;
  void textProc(const KvGeMatrix3d& transform, const KvGeVector3d& extrusion, const KvGiTextStyle& style,
                const KvChar* text, int length, KvUInt32 flags) override;
  void meshProc(Points vertices, KvInt32 columns) override;
  void shellProc(Points vertices, std::span<const KvInt32> faceList) override;
  void xlineProc(const KvGePoint3d& first, const KvGePoint3d& second) override;
  void rayProc(const KvGePoint3d& start, const KvGePoint3d& through) override;
  void pushClip(const KvGiClipBoundary& boundary, const KvGiAbstractClipBoundary* other,
                const KvGeMatrix3d& fromClipSpace) override;
  void popClip() override;

private:
  class Clip;
  using Line = std::vector<KvGePoint3d>;

  bool isFilling() const;
  template<class Cut> std::vector<Line> partsOf(Points points, Cut cut) const;
  void addLine(Points points);
  void addPolygon(Points points);
  void addExtrudedLine(Points points, const KvGeVector3d& extrusion, Points corners);
  void addArea(const Line& ring, const KvGeVector3d& extrusion, bool isFilled, Points corners);
  void addUnbounded(const KvGePoint3d& first, const KvGePoint3d& second, bool isRay);
  void addWideSegment(const KvGiPolyline& polyline, KvUInt32 segment, const KvGeMatrix3d& transform,
                      const KvGeVector3d& extrusion);
  Line outlineOfWideArc(const KvGiPolyline& polyline, KvUInt32 segment, const KvGeCircArc3d& arc,
                        const KvGeMatrix3d& transform) const;
  double heightOfChords(const KvGeEllipArc3d& arc) const;
  using Edge = std::function<KvGePoint3d(double angle)>;
  std::vector<double> anglesOfChords(const KvGeEllipArc3d& arc, const std::vector<Edge>& edges) const;
  Line chordsOf(const KvGeEllipArc3d& arc) const;

  const KvGiBaseVectorizer* m_pDrawContext = nullptr;
  const KvGiDeviation* m_pDeviation = nullptr;
  KvGePoint3d m_reachCenter;
  double m_reach = 1e6;
  std::vector<std::unique_ptr<Clip>> m_clips;
};
