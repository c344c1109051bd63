/*
 * Holds a moment as a Julian day number and the milliseconds since that day began, and converts it
 * to and from calendar dates, fractional days, and local or universal time. Shifts in time go
 * through addMilliseconds, which carries into the day and keeps m_msecs below one day. The zone
 * conversions take their offset from localtime_r and need a day other than 0.
 */
#include "KvTimeStamp.h"

#include "KvError.h"
#include <chrono>
#include <cmath>
#include <ctime>
#include <limits>

namespace {

constexpr KvInt64 kMsecsOfDay = 86400000;
constexpr KvInt64 kDay1970 = 2440588;
constexpr KvUInt32 kLastDay = std::numeric_limits<KvUInt32>::max();

// Returns how many seconds local time is ahead of universal time at the given universal time.
KvInt64 localOffset(KvInt64 secondsSince1970) {
  const time_t moment = secondsSince1970;
  tm local;
  if (!localtime_r(&moment, &local)) throw KvError(eOutOfRange);
  return local.tm_gmtoff;
}

} // namespace

KvTimeStamp::KvTimeStamp(InitialValue value) {
  if (value == kInitZero) return;
  using namespace std::chrono;
  const auto sinceEpoch = duration_cast<milliseconds>(system_clock::now().time_since_epoch());
  m_julianDay = kDay1970;
  addMilliseconds(sinceEpoch.count());
  if (value == kInitLocalTime) universalToLocal();
}

void KvTimeStamp::setJulianDate(KvUInt32 day, KvUInt32 msecs) {
  if (msecs >= kMsecsOfDay) throw KvError(eInvalidInput);
  m_julianDay = day;
  m_msecs = msecs;
}

double KvTimeStamp::julianFraction() const { return m_julianDay + m_msecs / static_cast<double>(kMsecsOfDay); }

void KvTimeStamp::setJulianFraction(double days) {
  // Written as a negation so that NaN, which fails both comparisons, is rejected too.
  if (!(days >= 0 && days <= kLastDay)) throw KvError(eOutOfRange);
  const double whole = std::floor(days);
  KvTimeStamp result;
  result.m_julianDay = static_cast<KvUInt32>(whole);
  *this = result.addMilliseconds(std::llround((days - whole) * kMsecsOfDay)); // may be rounded up to the next midnight
}

void KvTimeStamp::getDate(short& month, short& day, short& year) const {
  using namespace std::chrono;
  constexpr sys_days last = std::chrono::year::max() / December / 31;
  // Day 2440588 becomes 0, which is 1970-01-01. The 64-bit kDay1970 makes earlier days negative
  // instead of letting them wrap around.
  const sys_days date{days{m_julianDay - kDay1970}};
  // Checked before the conversion, because std::chrono::year ends at 32767.
  if (date > last) throw KvError(eOutOfRange);
  const year_month_day parts{date};
  month = static_cast<short>(static_cast<unsigned>(parts.month()));
  day = static_cast<short>(static_cast<unsigned>(parts.day()));
  year = static_cast<short>(static_cast<int>(parts.year()));
}

void KvTimeStamp::setDate(short month, short day, short year) {
  if (month < 1 || day < 1) throw KvError(eInvalidInput);
  const std::chrono::year_month_day parts{std::chrono::year{year}, std::chrono::month{static_cast<unsigned>(month)},
                                          std::chrono::day{static_cast<unsigned>(day)}};
  // Turns down days that the month does not have, such as 30 February. The time of day is left as
  // it is.
  if (!parts.ok()) throw KvError(eInvalidInput);
  const KvInt64 julianDay = std::chrono::sys_days{parts}.time_since_epoch().count() + kDay1970;
  if (julianDay < 0) throw KvError(eOutOfRange);
  m_julianDay = static_cast<KvUInt32>(julianDay);
}

KvInt64 KvTimeStamp::secondsSince1970() const {
  if (m_julianDay == 0) throw KvError(eOutOfRange); // there is no date
  return (m_julianDay - kDay1970) * 86400 + m_msecs / 1000;
}

void KvTimeStamp::universalToLocal() { addMilliseconds(localOffset(secondsSince1970()) * 1000); }

void KvTimeStamp::localToUniversal() {
  const KvInt64 local = secondsSince1970();
  // localOffset expects universal time, so the offset is looked up again at the estimate. With a
  // zone 3600 seconds ahead, local 7200 gives nearby 3600.
  const KvInt64 nearby = local - localOffset(local); // exact, except close to a change to or from daylight-saving time
  addMilliseconds(localOffset(nearby) * -1000);
}

KvTimeStamp& KvTimeStamp::addMilliseconds(KvInt64 msecs) {
  KvInt64 sum;
  // Nothing is stored until these checks pass, so a throw leaves the time unchanged. Day 10 at
  // 1000 ms plus -2000 ms gives day 9 at 86399000 ms.
  if (__builtin_add_overflow(m_julianDay * kMsecsOfDay + m_msecs, msecs, &sum) || sum < 0 ||
      sum / kMsecsOfDay > kLastDay)
    throw KvError(eOutOfRange);
  m_julianDay = static_cast<KvUInt32>(sum / kMsecsOfDay);
  m_msecs = static_cast<KvUInt32>(sum % kMsecsOfDay);
  return *this;
}
