// What follows from the area that a page setup plots. Areas are not measured yet: the stored values stand.
#include "DbPlotSettingsValidatorImpl.h"

KvResult KvDbPlotSettingsValidatorImpl::recomputePlotData(KvDbPlotSettings* settings) {
  return settings->database() ? eOk : eNoDatabase;
}
