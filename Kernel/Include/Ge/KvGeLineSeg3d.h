// KvGeLineSeg3d: a line segment in space.
#pragma once

#include "KvGeMatrix3d.h"

class KvGeLineSeg3d {
public:
  KvGeLineSeg3d() = default;
  KvGeLineSeg3d(const KvGePoint3d& start, const KvGePoint3d& end) : m_start(start), m_end(end) {}
  void set(const KvGePoint3d& start, const KvGePoint3d& end) { *this = KvGeLineSeg3d(start, end); }

  KvGePoint3d startPoint() const { return m_start; }
  KvGePoint3d endPoint() const { return m_end; }
  KvGeLineSeg3d& transformBy(const KvGeMatrix3d& matrix) {
    m_start.transformBy(matrix);
    m_end.transformBy(matrix);
    return *this;
  }

private:
  KvGePoint3d m_start, m_end;
};
