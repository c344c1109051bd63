#include "Gi/KvGiLinetype.h"

#include <atomic>
#include <cmath>

double KvGiLinetype::patternLength() const {
  const std::atomic_ref<double> stored(m_patternLength);
  double length = stored.load(std::memory_order_relaxed);
  if (!(std::abs(length) <= 1e-10)) return length;
  length = 0;
  for (KvUInt32 i = m_dashes.size(); i-- > 0;) length += std::abs(m_dashes[i].length);
  stored.store(length, std::memory_order_relaxed);
  return length;
}
