// KvDbSetPlotSettingsPE: stores values in a page setup as they are, for callers that hold a consistent set of them. No
// device is asked and nothing is derived. Every page setup and layout has it:
//
//   KvDbSetPlotSettingsPE::cast(setup)->setPlotPaperSize(setup, 500, 700);
//
// Each answers eNullPointer for no setup, and eInvalidInput for a number that is not finite.
#pragma once

#include "DbPlotSettings.h"

class KvDbSetPlotSettingsPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbSetPlotSettingsPE);

  virtual KvResult setPlotCfgName(KvDbPlotSettings* settings, const KvString& name);
  virtual KvResult setPlotLayoutFlags(KvDbPlotSettings* settings, KvInt16 flags); // all switches, as files have them
  virtual KvResult setMargins(KvDbPlotSettings* settings, double left, double bottom, double right, double top);
  virtual KvResult setPlotPaperSize(KvDbPlotSettings* settings, double width, double height);
  virtual KvResult setMediaName(KvDbPlotSettings* settings, const KvString& name);
  virtual KvResult setOrigin(KvDbPlotSettings* settings, const KvGePoint2d& origin);
  virtual KvResult setPlotPaperUnits(KvDbPlotSettings* settings, KvDbPlotSettings::PlotPaperUnits units);
  virtual KvResult setPlotRotation(KvDbPlotSettings* settings, KvDbPlotSettings::PlotRotation rotation);
  virtual KvResult setPlotType(KvDbPlotSettings* settings, KvDbPlotSettings::PlotType type);
  virtual KvResult setPlotWindowArea(KvDbPlotSettings* settings, double xMin, double yMin, double xMax, double yMax);
  virtual KvResult setPlotView(KvDbPlotSettings* settings, KvDbObjectId view);
  virtual KvResult setPrintScale(KvDbPlotSettings* settings, double numerator, double denominator);
  virtual KvResult setStyleSheet(KvDbPlotSettings* settings, const KvString& name);
  virtual KvResult setScaleType(KvDbPlotSettings* settings, KvDbPlotSettings::StdScaleType type);
  virtual KvResult setScaleFactor(KvDbPlotSettings* settings, double factor);
};
