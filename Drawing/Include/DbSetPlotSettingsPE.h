// KvDbSetPlotSettingsPE: sets the values of a page setup directly, for callers that have a consistent set of values.
// The values are not checked against the plot device, and no other values are recalculated. It is a protocol extension
// of all page setups and layouts:
//
//   KvDbSetPlotSettingsPE::cast(setup)->setPlotPaperSize(setup, 500, 700);
//
// The functions return eNullPointer if the page setup is null, and eInvalidInput if a number is not finite. They throw
// eNotOpenForWrite if the page setup is not open for write.
#pragma once

#include "DbPlotSettings.h"

class KvDbSetPlotSettingsPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbSetPlotSettingsPE);

  virtual KvResult setPlotCfgName(KvDbPlotSettings* settings, const KvString& name);
  virtual KvResult setPlotLayoutFlags(KvDbPlotSettings* settings, KvInt16 flags); // all on/off settings, as in files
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
