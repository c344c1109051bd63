// KvGiGeometry: the shapes that a drawable can draw. Coordinates are relative to the last model transform that was
// pushed. Pointers are only used during the call, and nothing is drawn if a count is not positive.
#pragma once

#include "Ge/KvGeMatrix3d.h"
#include "KvRxDefs.h"

class KvGeEllipArc3d;
class KvGiAbstractClipBoundary;
class KvGiDrawable;
class KvGiTextStyle;
class KvString;
struct KvGiClipBoundary;
struct KvGiPolyline;

enum KvGiArcType : int { kArcOpen = 0, kArcSector = 1, kArcChord = 2 };

class KvGiGeometry : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiGeometry);

  // --- transforms and clip boundaries: two independent stacks
  virtual KvGeMatrix3d getModelToWorldTransform() const = 0;
  KvGeMatrix3d getWorldToModelTransform() const { return getModelToWorldTransform().inverse(); }
  virtual void pushModelTransform(const KvGeMatrix3d& matrix) = 0;
  void pushModelTransform(const KvGeVector3d& normal) { pushModelTransform(KvGeMatrix3d::planeToWorld(normal)); }
  virtual void popModelTransform() = 0;
  // The outline of `other` replaces that of `boundary`, whose clip planes are still used.
  virtual void pushClipBoundary(const KvGiClipBoundary* boundary, const KvGiAbstractClipBoundary* other = nullptr) = 0;
  virtual void popClipBoundary() = 0;

  virtual void draw(const KvGiDrawable* drawable) = 0; // does not change the traits; null draws nothing

  // --- straight shapes. All shapes with a normal are extruded along it by the thickness of the traits.
  // A single point is drawn as a dot. `marker` is the selection marker of the first segment, and increases by 1 for
  // each further segment; -1 means none.
  virtual void polyline(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d* normal = nullptr,
                        KvInt32 marker = -1) = 0;
  virtual void polygon(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d* normal = nullptr) = 0;
  virtual void worldLine(const KvGePoint3d ends[2]) = 0; // in world coordinates
  virtual void xline(const KvGePoint3d& first, const KvGePoint3d& second) = 0;
  virtual void ray(const KvGePoint3d& start, const KvGePoint3d& through) = 0;

  // --- circles and arcs. Three points on one line are joined by straight lines.
  virtual void ellipArc(const KvGeEllipArc3d& arc, KvGiArcType type = kArcOpen) = 0;
  virtual void circle(const KvGePoint3d& center, double radius, const KvGeVector3d& normal) = 0;
  virtual void circle(const KvGePoint3d& first, const KvGePoint3d& second, const KvGePoint3d& third) = 0;
  virtual void circularArc(const KvGePoint3d& center, double radius, const KvGeVector3d& normal,
                           const KvGeVector3d& startVector, double sweep, KvGiArcType type = kArcOpen) = 0;
  virtual void circularArc(const KvGePoint3d& start, const KvGePoint3d& middle, const KvGePoint3d& end,
                           KvGiArcType type = kArcOpen) = 0;
  // Draws the segments [first, end); `end` = 0 means up to the last one.
  virtual void pline(const KvGiPolyline& polyline, KvUInt32 first = 0, KvUInt32 end = 0) = 0;

  // --- a line of text (see KvGiContext.h). If there is no style, the default style of the context is used.
  virtual void text(const KvGePoint3d& position, const KvGeVector3d& normal, const KvGeVector3d& direction,
                    const KvChar* text, int length, bool raw, const KvGiTextStyle* style) = 0;
  virtual void text(const KvGePoint3d& position, const KvGeVector3d& normal, const KvGeVector3d& direction,
                    double height, double widthFactor, double oblique, const KvString& text) = 0;

  // --- surfaces
  virtual void mesh(KvInt32 rows, KvInt32 columns, const KvGePoint3d* vertices) = 0;
  // For each face, the list has a count followed by as many vertex indexes. A negative count starts a hole in the
  // previous face. The list is cut off before the first face with an invalid count or index.
  virtual void shell(KvInt32 count, const KvGePoint3d* vertices, KvInt32 listSize, const KvInt32* faceList) = 0;
};

// Applies a model transform until the end of the scope.
class KvGiModelTransformGuard {
public:
  KvGiModelTransformGuard(KvGiGeometry& geometry, const KvGeMatrix3d& matrix) : m_geometry(geometry) {
    geometry.pushModelTransform(matrix);
  }
  KvGiModelTransformGuard(const KvGiModelTransformGuard&) = delete;
  ~KvGiModelTransformGuard() { m_geometry.popModelTransform(); }

private:
  KvGiGeometry& m_geometry;
};
