// The rules for names, their repair, and what older files store instead of names.
#include "DbSymUtl.h"
#include "DbUtils.h"
#include "ResBuf.h"
#include "Tables/NameIterator.h"
#include "TestTables.h"

using SymbolNames = TableTest;

// A bar is accepted only when allowed and with text on both sides. The older rules also refuse
// spaces and parentheses, while the extended ones refuse spaces only at the ends.
TEST_F(SymbolNames, areCheckedByTwoSetsOfRules) {
  const struct {
    const KvChar* name;
    const char* valid; // extended, extended with a bar, pre-extended, pre-extended with a bar
  } cases[] = {{L"", "----"},
               {L"a", "++++"},
               {L" ", "----"},
               {L"a b", "++--"},
               {L" a", "----"},
               {L"a ", "----"},
               {L"a|b", "-+-+"},
               {L"|a", "----"},
               {L"a|", "----"},
               {L"a*", "----"},
               {L"(1)", "++--"},
               {L"A-1_$", "++++"},
               {L"\u00C4\u4E00", "++++"},
               {L"\u02B9", "++--"},
               {L"\U0001F600", "----"},
               {L"a\x7F", "----"}};
  for (const auto& expected : cases) {
    std::string valid;
    // The loops must run in this order to match the columns of the table: "a b" gives ++ from the
    // extended rules and then -- from the older ones.
    for (const auto check : {KvDbSymUtil::validateSymbolName, KvDbSymUtil::validatePreExtendedSymbolName})
      for (const bool allowVerticalBar : {false, true})
        valid += check(expected.name, nullptr, allowVerticalBar) == eOk ? '+' : '-';
    EXPECT_EQ(valid, expected.valid) << KvString(expected.name).toUtf8();
  }
}

// Replacing by a space can leave less than expected, as spaces at the end are cut: "*" becomes
// empty, and "a|*" loses the bar too, because nothing follows it. A replacement that is itself
// forbidden is refused; the extended repair then leaves the name as it was, and the older one
// empties it.
TEST_F(SymbolNames, areRepaired) {
  const KvString longName(L'x', 40);
  const struct {
    KvString name;
    KvChar replacement;
    bool prefix;
    KvResult result;
    KvString repaired;
    KvResult shortResult;
    KvString shortName;
  } cases[] = {
      {L"", L'_', false, eInvalidInput, L"", eInvalidInput, L""},
      {longName, L'_', true, eOk, longName, eNameTooLong, longName.left(31)},
      {L" a*b/", L'_', false, eOk, L"_a_b_", eOk, L"_A_B_"},
      {L"*", L' ', false, eEmptyName, L"", eEmptyName, L""},
      {L"a*b", L'*', false, eInvalidInput, L"a*b", eInvalidInput, L""},
      {L"a|*", L' ', false, eOk, L"a", eOk, L"A"},
      {L"a*", L'_', true, eOk, L"$QX_SYMUTILREPAIR_GENERATED(1)_a_", eOk, L"$QX_SYMUTILREPAIR_GENERATED_2__"},
  };
  for (const auto& expected : cases) {
    KvString name = expected.name, shortName = expected.name;
    // The same string is input and output, so repairing in place is covered too.
    EXPECT_EQ(KvDbSymUtil::repairSymbolName(name, name, database, true, expected.replacement, expected.prefix),
              expected.result);
    EXPECT_EQ(name, expected.repaired);
    // The generated prefix counts on from the call before, hence 2 after 1. Its parentheses become
    // underscores, and the result is cut to 31 characters, which removes the letter A.
    EXPECT_EQ(KvDbSymUtil::repairPreExtendedSymbolName(shortName, shortName, database, true, expected.replacement,
                                                       expected.prefix),
              expected.shortResult);
    EXPECT_EQ(shortName, expected.shortName);
  }
}

TEST_F(SymbolNames, haveALimitInOldDrawings) {
  // Returns length, size and compatibility together, so that one comparison covers all three.
  const auto limits = [](bool compatibilityMode, bool extendedNames) {
    KvUInt32 length = 0, size = 0;
    const bool isCompatible = KvDbSymUtil::getMaxSymbolNameLength(length, size, compatibilityMode, extendedNames);
    return std::tuple(length, size, isCompatible);
  };
  // The size is eight times the length plus one: 255 * 8 + 1 = 2041, and 31 * 8 + 1 = 249.
  // Compatibility mode changes only the result, not the limits.
  EXPECT_EQ(limits(false, true), std::tuple(255u, 2041u, false));
  EXPECT_EQ(limits(true, true), std::tuple(255u, 2041u, true));
  EXPECT_EQ(limits(false, false), std::tuple(31u, 249u, true));
}

TEST_F(SymbolNames, ofStandardRecordsDependOnTheDrawing) {
  using namespace KvDbSymUtil;
  EXPECT_EQ(dimStyleStandardName(KvDb::kEnglish), L"Standard");
  EXPECT_EQ(dimStyleStandardName(KvDb::kMetric), L"ISO-25");
  for (const KvDb::MeasurementValue measurement : {KvDb::kEnglish, KvDb::kMetric}) {
    database->setMEASUREMENT(measurement);
    const KvChar* name = measurement == KvDb::kMetric ? L"Metric50" : L"Imperial24";
    EXPECT_TRUE(detailViewStyleStandardName(database) == name && sectionViewStyleStandardName(database) == name);
  }
  EXPECT_TRUE(blockModelSpaceName(KvDb::vAC12) == L"$MODEL_SPACE" && blockModelSpaceName() == L"*Model_Space");
  EXPECT_TRUE(blockPaperSpaceName(KvDb::vAC12) == L"$PAPER_SPACE" && blockPaperSpaceName() == L"*Paper_Space");
  // Case does not matter, but the star does.
  EXPECT_TRUE(isViewportActiveName(L"*ACTIVE") && !isViewportActiveName(L"Active"));
}

// A star survives only at the start; elsewhere it becomes an underscore, like a space. The Greek
// letter is missing from the code page and is replaced, while the umlaut is there and becomes
// upper case.
TEST_F(SymbolNames, areSeenInACodePage) {
  const struct {
    const KvChar *name, *r14;
  } cases[] = {{L"*Model_Space", L"*MODEL_SPACE"},
               {L"A*B", L"A_B"},
               {L"Floor plan", L"FLOOR_PLAN"},
               {L"X-1$|Y", L"X-1$|Y"},
               {L"\u00E4\u03B1", L"\u00C4_"}};
  for (const auto& expected : cases) {
    const KvString name = expected.name;
    EXPECT_EQ(KvNameIterator(name, kCpAnsi1252).convertToR14Name(), expected.r14);
  }
  const KvString name = L"a\u03B1";
  KvNameIterator it(name, kCpAnsi1252);
  bool inCodePage = false;
  EXPECT_EQ(*it, L'a');
  EXPECT_EQ(it.nextCPChar(inCodePage), L'\u03B1');
  EXPECT_FALSE(inCodePage);
  // Zero marks the end of the name.
  EXPECT_EQ(it.nextChar(), 0);
  // As many characters are replaced as are given, counted from the end. The name itself stays
  // unchanged, so the second call starts from the original again.
  EXPECT_EQ(it.replaceLastChars(L"12"), L"12");
  EXPECT_EQ(it.replaceLastChars(L"1"), L"a1");
}

// Places count from 0, and names are found regardless of case. The id of the table is no record in
// it, so looking it up throws.
TEST_F(SymbolNames, areStoredAsPlacesInOldFiles) {
  const KvDbObjectId a = add(L"A"), b = add(L"B");
  EXPECT_EQ(KvDbUtils::symbolTableRecordIndex(table, b), 1);
  EXPECT_EQ(KvDbUtils::symbolTableRecordIndex(table, L"b"), 1);
  EXPECT_EQ(errorCodeOf([&] { KvDbUtils::symbolTableRecordIndex(table, table->objectId()); }), eKeyNotFound);
  // Just past the end and before the start: both return the fallback given as the last argument.
  for (const long outside : {2L, -1L}) EXPECT_EQ(KvDbUtils::symbolTableRecordIdByIndex(table, outside, a), a);
  KvArray<KvDbStub*> stubs;
  KvDbObjectIdArray ids;
  // The null id keeps its place, as positions carry the meaning.
  KvDbUtils::objectIdsArrayToStubPtrArray({a, KvDbObjectId(), b}, stubs);
  KvDbUtils::stubPtrArrayToObjectIdsArray(stubs, ids);
  EXPECT_EQ(ids, (KvDbObjectIdArray{a, KvDbObjectId(), b}));
  for (const int weight : {0, 5, 25, 53, 211, -1, -2, -3})
    EXPECT_EQ(KvDbUtils::lineWeightByIndex(KvDbUtils::lineWeightIndex(KvDb::LineWeight(weight))), weight);
  EXPECT_EQ(KvDbUtils::lineWeightIndex(KvDb::kLineWeightByLayer), 29);
  // 12 is not one of the standard weights. In the other direction, an index without a weight gives
  // the weight of the layer.
  EXPECT_EQ(KvDbUtils::lineWeightIndex(KvDb::LineWeight(12)), -1);
  for (const KvInt8 index : {28, 32, -1}) EXPECT_EQ(KvDbUtils::lineWeightByIndex(index), KvDb::kLineWeightByLayer);
}

TEST_F(TableTest, addsToTheDataOfTheMainApplication) {
  // Extended data needs a registered application name.
  database->newRegApp(L"ACAD");
  const KvDbObjectPtr object = open(add(L"A"));
  for (const KvInt16 value : {1, 2}) KvDbUtils::appendAcadXData(object, KvResBuf::newRb(1070, value));
  // too large: the existing data stays
  KvDbUtils::appendAcadXData(object, KvResBuf::newRb(1000, KvString(L'x', 20000)));
  const KvResBufPtr data = object->xData(L"ACAD");
  // The first item is the name of the application, so the values start at the second.
  EXPECT_EQ(data->next()->getInt16(), 1);
  EXPECT_EQ(data->last()->getInt16(), 2);
}
