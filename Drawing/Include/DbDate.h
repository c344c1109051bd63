// KvDbDate: a date and time or a time span, as stored in the header of a drawing. DWG files contain the Julian day,
// followed by the milliseconds since midnight.
#pragma once

#include "KvTimeStamp.h"

class KvDbDwgFiler;

class KvDbDate : public KvTimeStamp {
public:
  using KvTimeStamp::KvTimeStamp;
  KvDbDate() = default;
  KvDbDate(const KvTimeStamp& time) : KvTimeStamp(time) {}
  void dwgIn(KvDbDwgFiler* filer); // an invalid time of day becomes 23:59:59.999
  void dwgOut(KvDbDwgFiler* filer) const;
};
