/*
 * Compares the messages, codes and stored limits of errors about system variables with fixed
 * expectations, then checks which assertions reach stderr.
 */
#include "DbErrorInvalidSysvar.h"
#include "KvTestHost.h"

using SysvarErrors = KvTestHost;

TEST_F(SysvarErrors, sayWhatWouldHaveBeenAccepted) {
  const KvString name = L"LUNITS";
  // The wording follows the type and range of the limits: the integers 0 and 1 give "0 or 1", the
  // integers 1 and 5 a range, and doubles "a number", with 1.0 shown as 1.
  const std::pair<KvError, const KvChar*> cases[] = {
      {KvError_InvalidSysvarValue(name), L"Invalid value for LUNITS"},
      {KvError_InvalidSysvarValue(name, 1, 5), L"Must be an integer from 1 to 5"},
      {KvError_InvalidSysvarValue(name, 0, 1), L"Must be 0 or 1"},
      {KvError_InvalidSysvarValue(name, 0.5, 1.0), L"Must be a number from 0.5 to 1"},
      {KvError_UnknownSysvar(name), L"Unknown system variable LUNITS"},
      {KvError_ModelSpaceSysvar(name), L"LUNITS is not available in model space"},
  };
  for (const auto& [error, text] : cases) {
    EXPECT_EQ(error.code(), eInvalidInput);
    EXPECT_EQ(error.description(), text);
  }
  try {
    throw KvError_InvalidSysvarValue(name, 1, 5);
  } catch (const KvError_InvalidSysvarValue& error) {
    EXPECT_EQ(error.name(), name);
    EXPECT_TRUE(*error.limmin() == *KvResBuf::newRb(5010, 1) && *error.limmax() == *KvResBuf::newRb(5010, 5));
  }
  EXPECT_TRUE(KvError_InvalidSysvarValue(name).limmin().isNull());
  EXPECT_EQ(KvError_UnknownSysvar(name).name(), name);
  asserted("Invalid Execution.");
}

TEST(SysvarErrorReports, areNotPrinted) {
  // With no handler set, a plain assertion is written to stderr, while one of kind KVERR must
  // leave no text. The former handler has to be put back, since the setting outlives this test.
  const KvAssertFunc before = kvSetAssertFunc(nullptr);
  testing::internal::CaptureStderr();
  KvAssert("refused", "here", 1, "KVERR");
  KvAssert("broken", "here", 2);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "here:2: assertion failed: broken\n");
  kvSetAssertFunc(before);
}
