/*
 * Gives the stored pattern length or, if that is practically zero, adds up the sizes of the dashes
 * and keeps the sum.
 */
#include "Gi/KvGiLinetype.h"

#include <cmath>

double KvGiLinetype::patternLength() const {
  double length = m_patternLength;
  if (!(std::abs(length) <= 1e-10)) return length;
  length = 0;
  for (KvUInt32 i = m_dashes.size(); i-- > 0;) length += std::abs(m_dashes[i].length);
  m_patternLength = length;
  return length;
}
