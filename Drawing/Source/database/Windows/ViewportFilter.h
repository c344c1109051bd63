// KvViewportFilter: which viewports of a layout a window draws. See KvGsPaperLayoutHelper::setViewportFilter.
#pragma once

#include "GsLayoutHelper.h"
#include <vector>

struct KvGsLinkedView;

class KvViewportFilter {
  using Helper = KvGsPaperLayoutHelper;

public:
  void set(Helper::ViewportFilter filter, Helper::ViewportFilterBranch branch, Helper::ViewportFilterMode mode,
           KvUInt32 value);

  struct Candidate {
    KvGsLinkedView* linked;
    bool isOn;             // as the drawing has it
    bool isDrawn = false;  // the result
    bool isMarked = false; // by one of the filters, or off
  };
  // The candidates are in the order of the device. `maxActive` includes the paper.
  void choose(std::vector<Candidate>& candidates, const KvGsDevice* device, int maxActive, bool isPlot) const;

private:
  struct Settings {
    Helper::ViewportFilterMode offScreen, tooSmall, maxActive;
    KvUInt32 smallest = 10;
  };
  Settings m_display{Helper::kFilterModeHide, Helper::kFilterModeHide, Helper::kFilterModeHide};
  Settings m_plot{Helper::kFilterModeOff, Helper::kFilterModeHide, Helper::kFilterModeOff};
};
