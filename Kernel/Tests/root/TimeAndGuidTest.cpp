/*
 * Checks calendar, time-zone and GUID conversions against fixed expected values, and converts
 * results back so that an error in either direction shows. The time tests build their stamps with
 * one local helper, which takes a civil date and time. The zone test changes TZ for the whole
 * process and restores it at the end, so nothing that depends on local time may run beside it.
 */
#include "ErrorCode.h"
#include "KvGuid.h"
#include "KvRxSystemServices.h"
#include "KvTimeStamp.h"
#include <cmath>
#include <cstdlib>
#include <ctime>
#include <gtest/gtest.h>

namespace {

// Takes the year first, whereas setDate wants month, day, year. The time of day is added in
// milliseconds: 21:58:35 is 79115 seconds, hence 79115000.
KvTimeStamp at(short year, short month, short day, int hour, int minute, int second = 0) {
  KvTimeStamp stamp;
  stamp.setDate(month, day, year);
  return stamp.addMilliseconds((hour * 3600 + minute * 60 + second) * KvInt64{1000});
}

} // namespace

TEST(TimeStamp, countsDaysFromMidnight) {
  // Day numbers change at midnight here, not at noon as astronomers count: 2000-01-01 00:00 is
  // 2451545.0 instead of 2451544.5.
  const struct {
    short year, month, day;
    int hour, minute, second;
    double fraction;
  } cases[] = {
      {1999, 12, 31, 21, 58, 35, 2451544.91568}, {2000, 1, 1, 0, 0, 0, 2451545.0},   {2000, 2, 29, 12, 0, 0, 2451604.5},
      {1969, 12, 31, 18, 0, 0, 2440587.75},      {1858, 11, 17, 0, 0, 0, 2400001.0}, {2106, 2, 8, 6, 0, 0, 2490299.25},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.fraction);
    const KvTimeStamp stamp = at(c.year, c.month, c.day, c.hour, c.minute, c.second);
    // The table has five decimals, so half a unit of the last one, about 0.43 seconds, is allowed.
    EXPECT_NEAR(stamp.julianFraction(), c.fraction, 5e-6);
    KvTimeStamp back;
    // A double of this size resolves about 0.04 ms, so the exact comparison holds only if the time
    // is rounded to the nearest millisecond; cutting it off could lose one.
    back.setJulianFraction(stamp.julianFraction());
    EXPECT_EQ(back, stamp);
    short month, day, year;
    back.getDate(month, day, year);
    EXPECT_EQ(std::tuple(year, month, day, back.hour(), back.minute(), back.second(), back.millisecond()),
              std::tuple(c.year, c.month, c.day, c.hour, c.minute, c.second, 0));
  }
}

TEST(TimeStamp, followsTheClockChangesOfItsDate) {
  const char* const before = std::getenv("TZ");
  // Copied because setenv may invalidate the string that getenv returned. The pointer itself is
  // later used only to tell an unset TZ from an empty one.
  const std::string old = before ? before : "";
  // POSIX zone strings count westwards, so CET-1 is one hour ahead of universal time. Rows sit on
  // both sides of a change: 00:59:59 becomes 01:59:59, and a second later 01:00 becomes 03:00.
  // Local times that occur twice in autumn are left out, as they have no single way back.
  const struct {
    const char* zone;
    KvTimeStamp universal, local;
  } cases[] = {
      {"CET-1CEST,M3.5.0,M10.5.0/3", at(2021, 3, 28, 0, 59, 59), at(2021, 3, 28, 1, 59, 59)},
      {"CET-1CEST,M3.5.0,M10.5.0/3", at(2021, 3, 28, 1, 0), at(2021, 3, 28, 3, 0)},
      {"CET-1CEST,M3.5.0,M10.5.0/3", at(2021, 10, 30, 23, 30), at(2021, 10, 31, 1, 30)},
      {"CET-1CEST,M3.5.0,M10.5.0/3", at(2021, 10, 31, 2, 0), at(2021, 10, 31, 3, 0)},
      {"CET-1CEST,M3.5.0,M10.5.0/3", at(2050, 7, 1, 12, 0), at(2050, 7, 1, 14, 0)},
      {"EST5EDT,M3.2.0,M11.1.0", at(2021, 3, 14, 6, 59), at(2021, 3, 14, 1, 59)},
      {"EST5EDT,M3.2.0,M11.1.0", at(2021, 3, 14, 7, 0), at(2021, 3, 14, 3, 0)},
      {"EST5EDT,M3.2.0,M11.1.0", at(2021, 11, 7, 7, 0), at(2021, 11, 7, 2, 0)},
      {"EST5EDT,M3.2.0,M11.1.0", at(1960, 1, 1, 0, 0), at(1959, 12, 31, 19, 0)},
  };
  for (const auto& c : cases) {
    setenv("TZ", c.zone, 1);
    // Makes the C library take up the new TZ value.
    tzset();
    SCOPED_TRACE(c.universal.julianFraction());
    KvTimeStamp stamp = c.universal;
    stamp.universalToLocal();
    EXPECT_EQ(stamp, c.local);
    stamp.localToUniversal();
    EXPECT_EQ(stamp, c.universal);
  }
  before ? setenv("TZ", old.c_str(), 1) : unsetenv("TZ");
  tzset();
}

TEST(TimeStamp, refusesWhatIsNoTime) {
  // The stamp named passed gets a time but no date, which localToUniversal must refuse.
  KvTimeStamp passed, zero(KvTimeStamp::kInitZero), day = at(2000, 1, 1, 0, 0);
  passed.addMilliseconds(5);
  EXPECT_EQ(errorCodeOf([&] { zero.universalToLocal(); }), eOutOfRange);
  EXPECT_EQ(errorCodeOf([&] { passed.localToUniversal(); }), eOutOfRange);
  // Going back 2451545 days would land exactly on day 0; the extra millisecond crosses below it.
  EXPECT_EQ(errorCodeOf([&] { day.addMilliseconds(-2451545 * KvInt64{86400000} - 1); }), eOutOfRange);
  EXPECT_EQ(errorCodeOf([&] { day.addMilliseconds(INT64_MAX); }), eOutOfRange);
  EXPECT_EQ(errorCodeOf([&] { day.setJulianFraction(NAN); }), eOutOfRange);
  // The last millisecond of a day is 86399999.
  EXPECT_EQ(errorCodeOf([&] { day.setJulianDate(1, 86400000); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { day.setDate(2, 29, 2001); }), eInvalidInput);
  // Refused calls must leave their stamp as it was.
  EXPECT_EQ(day, at(2000, 1, 1, 0, 0));
  EXPECT_EQ(passed.msecsPastMidnight(), 5u);
  EXPECT_GT(KvTimeStamp(KvTimeStamp::kInitUniversalTime), at(2020, 1, 1, 0, 0));
}

TEST(Guid, isReadAndWrittenInTheStoredLayout) {
  // The first three fields are stored with their low byte first, so 33 22 11 00 reads 00112233;
  // the last eight bytes stay in written order.
  const KvUInt8 bytes[16] = {0x33, 0x22, 0x11, 0x00, 0x55, 0x44, 0x77, 0x66,
                             0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
  const KvGUID guid(bytes);
  EXPECT_EQ(guid.toString(), L"{00112233-4455-6677-8899-AABBCCDDEEFF}");
  EXPECT_EQ(KvGUID(KvString(L"00112233-4455-6677-8899-aabbccddeeff")), guid);
  EXPECT_EQ(KvGUID(guid.toString()), guid);
  EXPECT_LT(KvGUID(), guid);
  for (const KvChar* bad : {L"", L"{00112233-4455-6677-8899-AABBCCDDEEFF", L"00112233-4455-6677-8899-AABBCCDDEEF",
                            L"00112233-4455-6677-8899-AABBCCDDEEFG", L"00112233+4455-6677-8899-AABBCCDDEEFF",
                            L"(00112233-4455-6677-8899-AABBCCDDEEFF)"})
    EXPECT_EQ(errorCodeOf([&] { KvGUID{KvString(bad)}; }), eInvalidInput) << KvString(bad).toUtf8();
}

TEST(Guid, isGeneratedAtRandom) {
  const KvString one = KvRxStdServices().generateGuid(), other = KvRxStdServices().generateGuid();
  EXPECT_NE(one, other);
  // Counting the opening brace as index 0, index 15 holds the version digit, 4 for random GUIDs,
  // and index 20 the variant, whose top bits 10 allow only 8, 9, A or B.
  EXPECT_EQ(one[15], L'4');
  EXPECT_GE(KvString(L"89AB").find(one[20]), 0);
}
