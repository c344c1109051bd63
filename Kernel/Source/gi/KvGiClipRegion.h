// KvGiClipRegion: the part of space that a clip boundary leaves visible. It is stored as a set of convex cells, which
// cover it without overlapping, so lines and polygons are cut in the same way for all kinds of boundaries.
#pragma once

#include "Gi/KvGiClipBoundary.h"
#include <span>
#include <vector>

class KvGiClipRegion {
public:
  // `fromClipSpace` must have an inverse. All other functions use the coordinates that it transforms to.
  KvGiClipRegion(const KvGiClipBoundary& boundary, const KvGiAbstractClipBoundary* other,
                 const KvGeMatrix3d& fromClipSpace);

  using Points = std::vector<KvGePoint3d>;
  // Append the parts of a line or of an area that lie in the region. Consecutive segments of a line stay connected, and
  // points that are not cut are copied exactly.
  void cutLine(const Points& line, std::vector<Points>& parts) const;
  void cutPolygon(const Points& polygon, std::vector<Points>& parts) const;
  bool isInside(const KvGePoint3d& point) const;

private:
  struct Side { // the half-space where at() is not negative
    double at(const KvGePoint3d& p) const { return normal.dotProduct(p.asVector()) + offset; }
    KvGeVector3d normal;
    double offset;
  };
  using Cell = std::vector<Side>;
  struct Span { // of a segment, from 0 at its start to 1 at its end
    double from, to;
  };

  void addSide(Cell& cell, const KvGeVector3d& normal, double offset) const;
  void addEdge(Cell& cell, const KvGePoint2d& start, const KvGePoint2d& end) const;
  void addConvexCell(const std::vector<KvGePoint2d>& outline);
  void addCells(const std::vector<std::vector<KvGePoint2d>>& loops, bool isInverted);
  void setBox(const std::vector<std::vector<KvGePoint2d>>& loops);
  const std::vector<Cell>& cellsFor(std::span<const KvGePoint3d> points) const; // for a line or an area
  void cutAt(const Side& side, Points& polygon) const;
  bool spanIn(const Cell& cell, const KvGePoint3d& start, const KvGePoint3d& end, Span& span) const;
  void findSpans(const KvGePoint3d& start, const KvGePoint3d& end, std::vector<Span>& spans) const; // in order

  KvGeMatrix3d m_toClipSpace;
  // Points that are this far outside are kept, so that rounding does not remove lines on an edge.
  double m_tolerance = 0;
  std::vector<Cell> m_cells;
  // If the outline is not convex or the region is inverted: the box around the outline, and the cells outside it.
  Cell m_box;
  std::vector<Cell> m_outerCells;
};
