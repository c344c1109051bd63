// KvGiGeometry: the shapes in which a drawable describes itself. Coordinates are those of the model transform that was
// pushed last. Pointers are used during the call only, and a count that is not positive draws nothing.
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

  // --- transforms and clips: two stacks that do not depend on each other
  virtual KvGeMatrix3d getModelToWorldTransform() const = 0;
  KvGeMatrix3d getWorldToModelTransform() const { return getModelToWorldTransform().inverse(); }
  virtual void pushModelTransform(const KvGeMatrix3d& matrix) = 0;
  void pushModelTransform(const KvGeVector3d& normal) { pushModelTransform(KvGeMatrix3d::planeToWorld(normal)); }
  virtual void popModelTransform() = 0;
  // The outline of a second boundary replaces that of the first, whose depth still counts.
  virtual void pushClipBoundary(const KvGiClipBoundary* boundary, const KvGiAbstractClipBoundary* other = nullptr) = 0;
  virtual void popClipBoundary() = 0;

  virtual void draw(const KvGiDrawable* drawable) = 0; // with traits of its own; null draws nothing

  // --- straight; what has a normal has the thickness of the traits, here and below
  // One point alone is a dot. A marker other than -1 is that of the first segment, and the others count on.
  virtual void polyline(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d* normal = nullptr,
                        KvInt32 marker = -1) = 0;
  virtual void polygon(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d* normal = nullptr) = 0;
  virtual void worldLine(const KvGePoint3d ends[2]) = 0; // whatever the model transform is
  virtual void xline(const KvGePoint3d& first, const KvGePoint3d& second) = 0;
  virtual void ray(const KvGePoint3d& start, const KvGePoint3d& through) = 0;

  // --- round; three points on one line are joined by straight lines
  virtual void ellipArc(const KvGeEllipArc3d& arc, KvGiArcType type = kArcOpen) = 0;
  virtual void circle(const KvGePoint3d& center, double radius, const KvGeVector3d& normal) = 0;
  virtual void circle(const KvGePoint3d& first, const KvGePoint3d& second, const KvGePoint3d& third) = 0;
  virtual void circularArc(const KvGePoint3d& center, double radius, const KvGeVector3d& normal,
                           const KvGeVector3d& startVector, double sweep, KvGiArcType type = kArcOpen) = 0;
  virtual void circularArc(const KvGePoint3d& start, const KvGePoint3d& middle, const KvGePoint3d& end,
                           KvGiArcType type = kArcOpen) = 0;
  // The segments from `first` to before `end`; an end of 0: to the last one.
  virtual void pline(const KvGiPolyline& polyline, KvUInt32 first = 0, KvUInt32 end = 0) = 0;

  // --- a line of text (KvGiContext.h); without a style in the context's default one
  virtual void text(const KvGePoint3d& position, const KvGeVector3d& normal, const KvGeVector3d& direction,
                    const KvChar* text, int length, bool raw, const KvGiTextStyle* style) = 0;
  virtual void text(const KvGePoint3d& position, const KvGeVector3d& normal, const KvGeVector3d& direction,
                    double height, double widthFactor, double oblique, const KvString& text) = 0;

  // --- surfaces
  virtual void mesh(KvInt32 rows, KvInt32 columns, const KvGePoint3d* vertices) = 0;
  // The list has for each face a count and as many numbers of vertices; a negative count is that of a hole in the face
  // before. It ends at the first face that leaves the list or the vertices.
  virtual void shell(KvInt32 count, const KvGePoint3d* vertices, KvInt32 listSize, const KvInt32* faceList) = 0;
};

// A model transform for the length of a scope.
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
