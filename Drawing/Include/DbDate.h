// KvDbDate: a moment or a span of time in a drawing, as its header keeps them. In DWG files: the day, then the
// milliseconds since midnight.
#pragma once

#include "KvTimeStamp.h"

class KvDbDwgFiler;

class KvDbDate : public KvTimeStamp {
public:
  using KvTimeStamp::KvTimeStamp;
  KvDbDate() = default;
  KvDbDate(const KvTimeStamp& time) : KvTimeStamp(time) {}
  void dwgIn(KvDbDwgFiler* filer); // milliseconds that no day has become the last one of the day
  void dwgOut(KvDbDwgFiler* filer) const;
};
