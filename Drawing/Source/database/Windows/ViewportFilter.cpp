/*
 * Decides which viewports of a layout are drawn, with separate settings for display and plot.
 * choose() first judges each candidate by its own place and size, then, if the limit is on, ranks
 * them all and clears isDrawn for those beyond it.
 */
#include "ViewportFilter.h"

#include "GsLayoutHelperInt.h"
#include <algorithm>
#include <tuple>

using Helper = KvGsPaperLayoutHelper;

void KvViewportFilter::set(Helper::ViewportFilter filter, Helper::ViewportFilterBranch branch,
                           Helper::ViewportFilterMode mode, KvUInt32 value) {
  for (const auto& [itsBranch, settings] :
       {std::pair(Helper::kBranchDisplay, &m_display), std::pair(Helper::kBranchPlot, &m_plot)}) {
    // The branch is a set of bits, so one call can change both.
    if (!(branch & itsBranch)) continue;
    if (filter == Helper::kFilterOffScreen) settings->offScreen = mode;
    if (filter == Helper::kFilterMaxActive) settings->maxActive = mode;
    if (filter != Helper::kFilterTooSmall) continue;
    settings->tooSmall = mode;
    settings->smallest = value;
  }
}

// Corners may come in either order: a rectangle from (0, 600) to (800, 0) becomes one from (0, 0)
// to (800, 600), as the comparisons in choose() need it.
static KvGsDCRectDouble ordered(const KvGsDCRectDouble& r) {
  return {std::min(r.min.x, r.max.x), std::min(r.min.y, r.max.y), std::max(r.min.x, r.max.x),
          std::max(r.min.y, r.max.y)};
}

void KvViewportFilter::choose(std::vector<Candidate>& candidates, const KvGsDevice* device, int maxActive,
                              bool isPlot) const {
  const Settings& settings = isPlot ? m_plot : m_display;
  KvGsDCRectDouble size, place;
  device->getSize(size);
  const KvGsDCRectDouble area = ordered(size);
  for (Candidate& it : candidates) {
    it.linked->view->getViewport(place);
    place = ordered(place);
    const bool isOff =
        place.max.x < area.min.x || place.min.x > area.max.x || place.max.y < area.min.y || place.min.y > area.max.y;
    const bool isSmall = std::min(place.max.x - place.min.x, place.max.y - place.min.y) < settings.smallest;
    // A filter that is on but not set to hide only marks the viewport, which lowers its rank below
    // but leaves it drawn.
    it.isDrawn = it.isOn && !(isOff && settings.offScreen == Helper::kFilterModeHide) &&
                 !(isSmall && settings.tooSmall == Helper::kFilterModeHide);
    it.isMarked = !it.isOn || (isOff && settings.offScreen) || (isSmall && settings.tooSmall);
  }
  if (settings.maxActive != Helper::kFilterModeHide || maxActive <= 0) return;

  // Those without a mark come first, and among them those that were added later, beginning with the last.
  std::vector<Candidate*> ranked;
  for (Candidate& it : candidates) ranked.push_back(&it);
  std::ranges::sort(ranked, {}, [&](const Candidate* it) {
    const std::ptrdiff_t place = it - candidates.data();
    return std::tuple(it->isMarked, !it->linked->wasAddedLater, it->linked->wasAddedLater ? -place : place);
  });
  // The paper takes one of the places: with maxActive 3, two viewports stay. For A and B, a marked
  // C and a later added D, the order is D, A, B, C, so B and C are cleared.
  for (size_t i = static_cast<size_t>(maxActive - 1); i < ranked.size(); ++i) ranked[i]->isDrawn = false;
}
