// KvTimeStamp: a moment, or a time that has passed, as a day number and the milliseconds of the day. Days are Julian
// days that change at midnight: 1 January 2000 is day 2451545. Passed times count days from 0. Results outside the
// range of the type throw eOutOfRange and change nothing.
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
  void setJulianDate(KvUInt32 day, KvUInt32 msecs); // eInvalidInput when msecs are a day or more
  double julianFraction() const;                    // the day and its passed part: 2451544.91568
  void setJulianFraction(double days);

  void getDate(short& month, short& day, short& year) const;
  void setDate(short month, short day,
               short year); // the time of day stays; eInvalidInput for a date that does not exist
  short hour() const { return static_cast<short>(m_msecs / 3600000); }
  short minute() const { return static_cast<short>(m_msecs / 60000 % 60); }
  short second() const { return static_cast<short>(m_msecs / 1000 % 60); }
  short millisecond() const { return static_cast<short>(m_msecs % 1000); }

  // By the rules of the place at that date, daylight saving included. A stamp without a date throws eOutOfRange.
  void universalToLocal();
  void localToUniversal();

  KvTimeStamp& addMilliseconds(KvInt64 msecs);

private:
  KvInt64 secondsSince1970() const;

  KvUInt32 m_julianDay = 0;
  KvUInt32 m_msecs = 0;
};
