/*
 * Converts lineweights to device pixels, either by a fixed table or in proportion to the scale of
 * a view.
 */
#include "WindowLineweights.h"

#include "DbDatabase.h"
#include "Gs/KvGsView.h"
#include "Plot/DbPlotSettingsImpl.h"

std::array<KvUInt8, 24> kvdbLineweightPixels(double scale) {
  std::array<KvUInt8, 24> pixels{2, 2, 2, 2, 2, 2, 2, 2, 6, 6, 8, 10, 10, 12, 14, 16, 18, 20, 20, 24, 26, 28, 30, 30};
  // Adding 0.5 rounds to the nearest pixel: at a scale of 0.55, 24 gives 13.7 and so 13, and 2
  // gives 1.6 and so 1.
  for (KvUInt8& width : pixels) width = static_cast<KvUInt8>(width * scale + 0.5);
  return pixels;
}

static double pixelsPerUnit(const KvGsView* view) {
  // The length also holds for a twisted view, whose up vector is not vertical on the device.
  const KvGeVector3d up = view->worldToDeviceMatrix() * view->upVector().normal();
  return KvGeVector2d(up.x, up.y).length();
}

double kvdbLineweightScale(const KvGsView* view, const KvDbDatabase* drawing, const KvDbPlotSettings* setup,
                           bool isPlot, double plotScale) {
  const double perUnit = 0.01 * pixelsPerUnit(view);
  if (!setup) return drawing->getMEASUREMENT() == KvDb::kEnglish ? perUnit / kMillimetersPerInch : perUnit;
  if (isPlot && !setup->printLineweights()) return 0;
  const KvPlotValues& values = *reading<KvDbPlotSettingsImpl>(setup);
  const double scale = std::abs(plotScale != 0 ? plotScale : values.plotScale());
  const bool isScaled = (isPlot && setup->scaleLineweights()) || scale <= 1e-10; // files may contain a scale of 0
  // With 200 pixels per unit, perUnit is 2; at a scale of 0.5 and 25.4 mm per paper unit the
  // result is 2 / 0.5 / 25.4, about 0.157.
  return perUnit / (isScaled ? 1 : scale) / values.millimetersPerPaperUnit();
}
