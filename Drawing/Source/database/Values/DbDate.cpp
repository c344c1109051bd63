/*
 * Files a date as two 32-bit integers, the Julian day and then the milliseconds past midnight.
 */
#include "DbDate.h"

#include "DbDwgFiler.h"
#include <algorithm>

void KvDbDate::dwgIn(KvDbDwgFiler* filer) {
  constexpr KvUInt32 kLastOfDay = 86399999;
  const KvUInt32 day = static_cast<KvUInt32>(filer->rdInt32());
  // A time of 86400000 or more becomes the last millisecond of the day, and so does a negative
  // one, which is huge when taken as unsigned.
  setJulianDate(day, std::min(static_cast<KvUInt32>(filer->rdInt32()), kLastOfDay));
}

void KvDbDate::dwgOut(KvDbDwgFiler* filer) const {
  filer->wrInt32(static_cast<KvInt32>(julianDay()));
  filer->wrInt32(static_cast<KvInt32>(msecsPastMidnight()));
}
