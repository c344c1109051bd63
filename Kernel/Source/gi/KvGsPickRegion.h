// KvGsPickRegion: where a user picks in a view: an area with straight edges, or a fence, which is an open line. All
// coordinates are device coordinates, and z is ignored.
#pragma once

#include "Ge/KvGePoint2d.h"
#include "Gs/KvGsView.h"
#include <span>
#include <vector>

class KvGsPickRegion {
public:
  // Two points are the corners of a rectangle, except for a fence.
  KvGsPickRegion(const KvGePoint2d* points, int numPoints, KvGsView::SelectionMode mode);
  bool isEmpty() const { return m_points.empty(); }
  KvGePoint2d center() const { return m_min + (m_max - m_min) / 2; }

  using Points = std::span<const KvGePoint3d>;
  bool touches(Points line) const;       // a part of the line lies in the area, or crosses the fence
  bool contains(Points line) const;      // the whole line lies in the area
  bool liesWithin(Points polygon) const; // for an area that does not touch the edges of the polygon

private:
  template<class Visit> bool anyEdge(Visit visit) const;
  bool isNear(const KvGePoint2d& a, const KvGePoint2d& b) const;
  bool isInside(const KvGePoint2d& point) const;
  bool containsSegment(const KvGePoint2d& a, const KvGePoint2d& b) const;

  std::vector<KvGePoint2d> m_points;
  bool m_isFence, m_isConvex = false;
  KvGePoint2d m_min, m_max;
};

// Returns whether the point lies in a closed polygon, whose sides may cross.
bool kvgsIsInPolygon(const KvGePoint2d& point, KvGsPickRegion::Points polygon);
