// What users and applications see: messages by number, and errors caught in different ways.
#include "KvAssert.h"
#include "KvError.h"
#include "KvErrorContext.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include <gtest/gtest.h>

namespace {
// A global, so that the assertion handler in okIsNoError can count without capturing anything.
int g_assertions = 0;

// gtest builds a new fixture for each test, so each one starts and stops the library itself. The
// check is an EXPECT because the ASSERT macros return from the function, which a constructor does
// not allow.
class Errors : public testing::Test {
protected:
  Errors() { EXPECT_EQ(kvrxInitialize(nullptr), eOk); }
  ~Errors() override { kvrxUninitialize(); }
};
} // namespace

// No fixture: the library is not started here, so a services object alone must be able to give the
// texts.
TEST(Messages, argumentsAreTakenAsTheyCome) {
  const struct {
    KvUInt32 number;
    KvMsgArgs args;
    const KvChar* text;
  } cases[] = {
      {5, {}, L"Invalid argument"},
      {57, KvMsgArgs::of(L"a%d.dwg"), L"File not found: a%d.dwg"},
      {514, KvMsgArgs::of(3), L"Layout3"},
      {550, {}, L"$REPAIRED"},
      {541, KvMsgArgs::of(L"A", KvString(L"B")), L"Layout A and block B are not linked"},
      {559, KvMsgArgs::of(0.5, 1e10), L"Must be 0.5 to 1e+10"},
      {610, KvMsgArgs::of(10, 1.0, -2.25, 0.1), L"Point of group 10: 1,-2.25,0.1"},
      {905, KvMsgArgs::of(1, 2), L"Model flag of the layout"}, // too many arguments
      {558, KvMsgArgs::of(7), L"Must be 7 to "},               // too few arguments
      {595, KvMsgArgs::of(12, L"text"), L"12 = text"},         // arguments of other types
      {687, KvMsgArgs::of(L"x"), L"Message <687>"},            // unknown message
      {4000000000u, {}, L"Message <4000000000>"},
  };
  KvRxStdServices services;
  for (const auto& c : cases)
    EXPECT_EQ(services.formatMessageArgs(c.number, c.args).toUtf8(), KvString(c.text).toUtf8());
}

TEST_F(Errors, tellCodeAndTextToEveryKindOfHandler) {
  const struct {
    KvError error;
    int code;
    const char* text;
  } cases[] = {
      {KvError(eDuplicateKey), 27, "Already exists"},
      {KvError(L"Straße gesperrt"), 499, "Straße gesperrt"},
      {KvError_InvalidIndex(), 28, "Index out of range"},
      {KvError_InvalidKey(), 26, "Not found"},
      {KvError(eInvalidName, L"x*y"), 37, "Invalid or missing name: x*y"},
      {KvError(eFileNotFound), 57, "File not found"},
      {KvError_FileNotFound(L"a.dwg"), 57, "File not found: a.dwg"},
      {KvError_NotThatKindOfClass(KvErrorContext::desc(), nullptr), 303,
       "Object of another class: KvErrorContext -> ?"},
  };
  for (const auto& c : cases) {
    try {
      // Whatever class a case is made from, the table holds a KvError. Code and text must survive
      // that conversion and the copy that throw makes.
      throw c.error;
    } catch (const std::exception& error) {
      EXPECT_STREQ(error.what(), c.text);
    }
    EXPECT_EQ(c.error.code(), c.code);
  }
}

TEST_F(Errors, copiesOutliveTheFirstAndKeepItsHistory) {
  KvError kept(eInvalidInput);
  {
    KvError_FileNotFound error(L"a.dwg");
    EXPECT_STREQ(error.what(), "File not found: a.dwg");
    // The text names the newest error first and the oldest last, joined by " - ".
    error.attachPreviousError(KvError(eWriteFailed)).attachPreviousError(KvError(L"disk full"));
    error.attachPreviousError(error); // must not create a cycle
    // The assignment has to take the history along, since the original is destroyed at the next
    // brace.
    kept = error;
  }
  // Assigning an error to itself must leave its code and history intact.
  kept = *&kept;
  EXPECT_EQ(kept.code(), eFileNotFound);
  EXPECT_STREQ(kept.what(), "File not found: a.dwg - Writing failed - disk full");
}

TEST_F(Errors, okIsNoError) {
  g_assertions = 0;
  const KvAssertFunc old = kvSetAssertFunc([](const char*, const char*, int, const char*) { ++g_assertions; });
  const KvError error(eOk);
  // The former handler is put back before the checks, so later assertions are not counted here.
  kvSetAssertFunc(old);
  EXPECT_EQ(g_assertions, 1);
  // An error cannot carry eOk: besides the one assertion, the code becomes eTextError, so a
  // handler never takes it for success.
  EXPECT_EQ(error.code(), eTextError);
}

// Runs without kvrxInitialize, because this error is needed just when the library is not running.
TEST(ErrorsOfAStoppedLibrary, stillHaveAText) { EXPECT_STREQ(KvError(eNotInitialized).what(), "Not initialised"); }
