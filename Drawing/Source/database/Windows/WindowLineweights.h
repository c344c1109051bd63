// How wide lines are in a window.
#pragma once

#include "DbPlotSettings.h"
#include <array>

class KvGsView;

// The widths in pixels of the 24 standard lineweights, for a display scale as in LWDISPSCALE.
std::array<KvUInt8, 24> kvdbLineweightPixels(double scale);

// Returns the width of a lineweight of 1/100 mm in device units, if lines in the view are as wide as on paper. In a
// plot, the page setup decides whether lineweights are plotted and scaled. It may be null. A plot that is scaled to fit
// has another scale than the page setup; pass it as `plotScale`, in paper units per drawing unit.
double kvdbLineweightScale(const KvGsView* view, const KvDbDatabase* drawing, const KvDbPlotSettings* setup,
                           bool isPlot, double plotScale = 0);
