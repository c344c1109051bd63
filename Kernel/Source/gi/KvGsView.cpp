// The functions of graphics views that only convert numbers.
#include "Gs/KvGsView.h"

#include "KvError.h"
#include <algorithm>
#include <cmath>
#include <limits>

KV_NO_CONS_DEFINE_MEMBERS(KvGsView, KvRxObject);

namespace {

KvInt32 saturated(double whole) {
  using Limits = std::numeric_limits<KvInt32>;
  return std::isnan(whole) ? 0 : static_cast<KvInt32>(std::clamp<double>(whole, Limits::min(), Limits::max()));
}
KvInt32 rounded(double number) { return saturated(std::round(number)); }

} // namespace

// --- whole device coordinates

void KvGsView::setViewport(const KvGsDCRect& r) { setViewport(KvGsDCRectDouble(r.min.x, r.min.y, r.max.x, r.max.y)); }

void KvGsView::getViewport(KvGsDCRect& rectangle) const {
  KvGsDCRectDouble exact;
  getViewport(exact);
  rectangle = {rounded(exact.min.x), rounded(exact.min.y), rounded(exact.max.x), rounded(exact.max.y)};
}

void KvGsView::setViewportClipRegion(int numLoops, const int* counts, const KvGsDCPoint* points) {
  KvArray<KvGePoint2d> exact;
  const KvInt64 count = numPoints(numLoops, counts);
  for (KvInt64 i = 0; i < count; ++i) exact.push_back({double(points[i].x), double(points[i].y)});
  setViewportClipRegion(numLoops, counts, exact.getPtr());
}

void KvGsView::viewportClipRegion(KvArray<int>& counts, KvArray<KvGsDCPoint>& points) const {
  KvArray<KvGePoint2d> exact;
  viewportClipRegion(counts, exact);
  points.clear();
  for (const KvGePoint2d& point : exact) points.push_back({saturated(point.x), saturated(point.y)});
}

KvInt32 KvGsView::numPoints(int numLoops, const int* counts) {
  KvInt64 sum = 0;
  for (int i = 0; i < numLoops; ++i) {
    sum += counts[i];
    if (counts[i] < 0 || sum > std::numeric_limits<KvInt32>::max()) throw KvError(eInvalidInput);
  }
  return static_cast<KvInt32>(sum);
}
