// The functions of graphics views and devices that only convert numbers.
#include "Gs/KvGsView.h"

#include "Gs/KvGsDevice.h"
#include "KvError.h"
#include <algorithm>
#include <cmath>
#include <limits>

KV_NO_CONS_DEFINE_MEMBERS(KvGsView, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGsDevice, KvRxObject);

namespace {

KvInt32 saturated(double whole) {
  using Limits = std::numeric_limits<KvInt32>;
  // The limits come before the cast, because casting a double that does not fit is undefined: 3e9
  // becomes 2147483647.
  return std::isnan(whole) ? 0 : static_cast<KvInt32>(std::clamp<double>(whole, Limits::min(), Limits::max()));
}
// Halves go away from zero: 2.5 becomes 3 and -2.5 becomes -3.
KvInt32 rounded(double number) { return saturated(std::round(number)); }

} // namespace

// --- whole device coordinates

KvGsDCRect kvgsRounded(const KvGsDCRectDouble& r) {
  return {rounded(r.min.x), rounded(r.min.y), rounded(r.max.x), rounded(r.max.y)};
}

void KvGsView::setViewport(const KvGsDCRect& rectangle) { setViewport(kvgsExact(rectangle)); }

void KvGsView::getViewport(KvGsDCRect& rectangle) const {
  KvGsDCRectDouble exact = kvgsExact(rectangle); // a wrapper without a target leaves it unchanged
  getViewport(exact);
  rectangle = kvgsRounded(exact);
}

void KvGsDevice::getSize(KvGsDCRect& size) const {
  // Starts from the caller's values, so that they survive, within rounding, if the exact overload
  // writes nothing.
  KvGsDCRectDouble exact = kvgsExact(size);
  getSize(exact);
  size = kvgsRounded(exact);
}

void KvGsView::setViewportClipRegion(int numLoops, const int* counts, const KvGsDCPoint* points) {
  KvArray<KvGePoint2d> exact;
  // Checks the counts before any point is read; if it throws, the clip region has not been
  // touched.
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
  // The sum has 64 bits and is checked after each addition, so counts of 2147483647 and 1 are
  // refused instead of wrapping around. A negative count is refused even if later ones would make
  // up for it. Without loops the result is 0 and `counts` is not read.
  KvInt64 sum = 0;
  for (int i = 0; i < numLoops; ++i) {
    sum += counts[i];
    if (counts[i] < 0 || sum > std::numeric_limits<KvInt32>::max()) throw KvError(eInvalidInput);
  }
  return static_cast<KvInt32>(sum);
}
