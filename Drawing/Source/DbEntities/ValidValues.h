// Values on their way into an entity. What a host gives is answered as it is, or throws eInvalidInput. What a file held
// is repaired, and the host is told.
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

// A negative size loses its sign; 0 and what is no number become the substitute.
void repairSize(double& size, double substitute, KvMessage what, const KvDbFiler* filer, const KvDbObject* object);
