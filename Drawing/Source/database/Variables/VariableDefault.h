// The default value in a row of the variables' tables: one value, or one for imperial and one for metric drawings.
#pragma once

#include "DbTypes.h"

template<class T, class Value> T variableDefault(KvDb::MeasurementValue, const Value& value) { return T(value); }

template<class T, class Imperial, class Metric>
T variableDefault(KvDb::MeasurementValue measurement, const Imperial& imperial, const Metric& metric) {
  return measurement == KvDb::kEnglish ? T(imperial) : T(metric);
}
