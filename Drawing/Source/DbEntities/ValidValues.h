// Checking the values of entities. The first functions are for values from applications: they return the value, or
// throw eInvalidInput. Invalid values from files are repaired with a warning.
#pragma once

#include "Ge/KvGePoint3d.h"
#include "KvError.h"
#include "KvMessages.h"

class KvDbFiler;
class KvDbObject;

template<class T> T validIf(bool isValid, const T& value) {
  if (!isValid) throw KvError(eInvalidInput);
  return value;
}
inline double validNumber(double value) { return validIf(std::isfinite(value), value); }
inline double validSize(double value) { return validIf(value > 0, validNumber(value)); }
inline double validWidth(double value) { return validIf(value >= 0, validNumber(value)); }
inline KvGePoint2d validPoint(const KvGePoint2d& p) { return {validNumber(p.x), validNumber(p.y)}; }
inline KvGePoint3d validPoint(const KvGePoint3d& p) { return {validPoint(p.convert2d()), validNumber(p.z)}; }
inline KvGeVector3d validNormal(KvGeVector3d normal) {
  validSize(normal.normalizeGetLength());
  return validIf(normal.isUnitLength(), normal);
}

// Replaces a negative size by its absolute value, and 0, infinity and NaN by `substitute`.
void kvdbRepairSize(double& size, double substitute, KvMessage what, const KvDbFiler* filer, const KvDbObject* object);
