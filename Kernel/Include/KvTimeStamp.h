// KvTimeStamp: a date and time, or a duration, as a day number and the milliseconds of the day. Dates are Julian days
// that change at midnight: 1 January 2000 is day 2451545. Durations count days from 0. An operation whose result is out
// of range throws eOutOfRange and changes nothing.
#pragma once

#include "KvTypes.h"
#include <compare>

class KvTimeStamp {
public:
  enum InitialValue { kInitZero = 1, kInitLocalTime = 2, kInitUniversalTime = 3 };

  KvTimeStamp() = default; // zero
  KvTimeStamp(InitialValue value);
  auto operator<=>(const KvTimeStamp&) const = default;

  KvUInt32 julianDay() const { return m_julianDay; }
  KvUInt32 msecsPastMidnight() const { return m_msecs; }
  void setJulianDate(KvUInt32 day, KvUInt32 msecs); // throws eInvalidInput if msecs is a day or more
  double julianFraction() const;                    // the day and the fraction of it: 2451544.91568
  void setJulianFraction(double days);

  void getDate(short& month, short& day, short& year) const;
  // Keeps the time of day. Throws eInvalidInput for a date that does not exist.
  void setDate(short month, short day, short year);
  short hour() const { return static_cast<short>(m_msecs / 3600000); }
  short minute() const { return static_cast<short>(m_msecs / 60000 % 60); }
  short second() const { return static_cast<short>(m_msecs / 1000 % 60); }
  short millisecond() const { return static_cast<short>(m_msecs % 1000); }

  // Use the system's time zone with the daylight-saving rules of that date. Throw eOutOfRange if the day number is 0.
  void universalToLocal();
  void localToUniversal();

  KvTimeStamp& addMilliseconds(KvInt64 msecs);

private:
  KvInt64 secondsSince1970() const;

  KvUInt32 m_julianDay = 0;
  KvUInt32 m_msecs = 0;
};
