#include "Gi/KvGiPolyline.h"

std::optional<KvGeCircArc3d> KvGiPolyline::arcOf(KvUInt32 segment) const {
  // The centre of a flatter arc is so far away that rounding errors would be larger than the height of the arc.
  constexpr double kFlattest = 1e-8;
  const double bulge = vertices[segment].bulge;
  if (!(std::abs(bulge) > kFlattest) || !std::isfinite(bulge)) return {};
  const KvGePoint3d start = startOf(segment);
  const KvGeVector3d chord = endOf(segment) - start, left(-chord.y, chord.x, 0);
  if (chord.isZeroLength(KvGeContext::gZeroTol)) return {};
  const KvGeVector3d toCenter = chord / 2 + left * ((1 / bulge - bulge) / 4);
  return KvGeCircArc3d(start + toCenter, {0, 0, bulge > 0 ? 1.0 : -1.0}, -toCenter, toCenter.length(), 0,
                       4 * std::atan(std::abs(bulge)));
}
