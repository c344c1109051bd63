// KvGiFastExtCalc: calculates the exact extents of what drawables draw.
//
//   KvStaticRxObject<KvGiFastExtCalc> calculator;
//   calculator.setContext(&context);
//   calculator.draw(entity);
//   calculator.getExtents(box);
//
// Unbounded lines, lineweights, the outlines of clip boundaries and geometry for selection only are ignored. For the
// extents of a view, set the view, its regeneration type, and worldToEye() as the output transform.
#pragma once

#include "Ge/KvGeExtents3d.h"
#include "KvGiBaseVectorizer.h"

class KvGiFastExtCalc : public KvGiBaseVectorizer, private KvGiGeometrySink {
public:
  KvGiFastExtCalc();

  void resetExtents() { m_extents = {}; }
  void getExtents(KvGeExtents3d& extents) const { extents = m_extents; } // empty when nothing was drawn

  bool regenAbort() const override { return false; }
  bool isMeasuring() const override { return true; }
  KvUInt32 setupForEntity() override { return 0; }
  void setExtents(const KvGePoint3d corners[2]) override;

private:
  void drawClipOutline(const KvGiClipBoundary&, const KvGeMatrix3d&) override {}

  void add(KvGeExtents3d box, const KvGeVector3d& extrusion);
  void polylineProc(Points points, const KvGeVector3d& extrusion, KvInt32 marker) override;
  void polygonProc(Points points, const KvGeVector3d& extrusion) override;
  void ellipArcProc(const KvGeEllipArc3d& arc, KvGiArcType type, const KvGeVector3d& extrusion) override;
  void plineProc(const KvGiPolyline& polyline, const KvGeMatrix3d& transform, KvUInt32 first, KvUInt32 end,
                 const KvGeVector3d& extrusion) override;
  void textProc(const KvGeMatrix3d& transform, const KvGeVector3d& extrusion, const KvGiTextStyle& style,
                const KvChar* text, int length, KvUInt32 flags) override;
  void meshProc(Points vertices, KvInt32 columns) override;
  void shellProc(Points vertices, std::span<const KvInt32> faceList) override;
  void pushClip(const KvGiClipBoundary& boundary, const KvGiAbstractClipBoundary* other,
                const KvGeMatrix3d& fromClipSpace) override;
  void popClip() override;

  struct Clip {
    KvGeExtents3d before; // extents of what was drawn before pushClip
    KvGeExtents3d volume; // in the coordinates of the outline; empty if nothing is clipped
    KvGeMatrix3d fromClipSpace;
  };
  KvGeExtents3d m_extents;
  std::vector<Clip> m_clips;
};
