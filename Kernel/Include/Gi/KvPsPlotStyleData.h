// KvPsPlotStyleData: what a plot style changes in the plotted lines.
#pragma once

#include "KvCmEntityColor.h"
#include <optional>
#include <vector>

struct KvPsPlotStyleData {
  std::optional<KvCmEntityColor> color;      // none: the colour of the object
  std::optional<std::vector<double>> dashes; // in mm on paper, as in KvGiStroke; none: the linetype of the object
  double lineWeight = -1;                    // mm; below 0: the lineweight of the object

  static const KvPsPlotStyleData kDefault; // changes nothing
};

inline const KvPsPlotStyleData KvPsPlotStyleData::kDefault;
