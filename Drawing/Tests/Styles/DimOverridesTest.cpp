/*
 * Sets, reads, copies, undoes and repairs overrides of dimension variables on single objects. They
 * lie in the ACAD xdata of the object as DSTYLE { code value ... }, where the code names the
 * variable. Apart from the copying test, which uses a line, the tests work on one placeholder
 * object: setItems writes its data from a string of words, and items turns the result back into
 * words to compare. Data beside the DSTYLE group has to stay as it is.
 */
#include "DimVarDefs.h"

#include "Audits.h"
#include "DbBlockTableRecord.h"
#include "DbDimStyleTable.h"
#include "DbDimUtil.h"
#include "DbErrorInvalidSysvar.h"
#include "DbLine.h"
#include "DbPlaceHolder.h"
#include "DimensionInfo.h"
#include "DbSymUtl.h"
#include "DbTextStyleTableRecord.h"
#include "TestDrawing.h"
#include <random>
#include <sstream>

namespace {

class DimOverrides : public TestDrawing {
protected:
  DimOverrides() : TestDrawing(KvDb::kMetric) {}
  ~DimOverrides() override { asserted("Invalid Execution."); } // for invalid values, and values of another type
  // The items are integers, reals, braces and texts, separated by spaces.
  void setItems(const std::string& words) {
    const KvResBufPtr list = KvResBuf::newRb(1001, L"ACAD");
    std::istringstream in(words);
    // A digit in front makes a number, real if it has a point, and { or } a brace; other words are
    // text. So DSTYLE { 147 0.5 } gives the types 1000, 1002, 1070, 1040, 1002. A negative number
    // would become text.
    for (std::string word; in >> word;)
      if (!std::isdigit(word[0]))
        list->last()->setNext(KvResBuf::newRb(word[0] >= '{' ? 1002 : 1000, KvString::fromUtf8(word)));
      else if (word.find('.') == word.npos)
        list->last()->setNext(KvResBuf::newRb(1070, static_cast<KvInt16>(std::stoi(word))));
      else
        list->last()->setNext(KvResBuf::newRb(1040, std::stod(word)));
    object()->setXData(list);
  }
  // The application name is left out, so the words can be compared with those given to setItems.
  // An object without data gives an empty text.
  std::string items() const {
    std::ostringstream out;
    for (KvResBufPtr item = openAs(id, KvDb::kForRead)->xData(L"ACAD"); !item.isNull(); item = item->next())
      if (item->restype() == 1070)
        out << ' ' << item->getInt16();
      else if (item->restype() == 1040)
        out << ' ' << item->getDouble();
      else if (item->restype() != 1001)
        out << ' ' << item->getString().toUtf8();
    return out.str().erase(0, 1);
  }
  KvDbObjectPtr object() const { return openAs(id); }
  const KvDbObjectId id = database->addKvDbObject(KvDbPlaceHolder::createObject());
};

TEST_F(DimOverrides, holdOverTheStyleWhichHoldsOverTheStandardOne) {
  const KvDbObjectId style = addRecord<KvDbDimStyleTableRecord>(database->getDimStyleTableId(), L"Large");
  openAs<KvDbDimStyleTableRecord>(style)->setDimasz(7);
  EXPECT_EQ(kvdbGetDimasz(style, object()), 7);
  // The id is not that of a dimension style, so the 2.5 of the metric drawing counts. With neither
  // drawing nor style it is 0.18.
  EXPECT_EQ(kvdbGetDimasz(id, object()), 2.5);
  EXPECT_EQ(kvdbGetDimasz({}, KvDbPlaceHolder::createObject()), 0.18);
  kvdbSetDimasz(object(), 9);
  EXPECT_EQ(kvdbGetDimasz(style, object()), 9);
  EXPECT_TRUE(kvdbOverrideFlag_Dimasz(object()));
  EXPECT_FALSE(kvdbOverrideFlag_Dimtad(object()));
  EXPECT_TRUE(services.warnings.empty());

  setItems("DSTYLE { 41 Text }");
  // A value of the wrong type gives 2.5 and one warning; the 7 of the style does not step in.
  EXPECT_EQ(kvdbGetDimasz(style, object()), 2.5);
  EXPECT_EQ(services.warnings.size(), 1u);
}

TEST_F(DimOverrides, takeTheirObjectsAlongIntoAnotherDrawing) {
  KvDbLinePtr line = KvDbLine::createObject();
  const KvDbObjectId lineId = openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
  kvdbSetDimtxsty(line, addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"Notes"));
  kvdbSetDimldrblk(line, addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Arrow"));
  const KvDbDatabasePtr part = database->wblock({lineId}, {});
  const KvDbObjectPtr copy = openAs<KvDbBlockTableRecord>(part->getModelSpaceId())->newIterator()->entity();
  // The names are looked up from the copy, so its overrides must point to a style and a block that
  // came along into the new drawing.
  EXPECT_EQ(KvDbSymUtil::getSymbolName(kvdbGetDimtxsty({}, copy)), L"Notes");
  EXPECT_EQ(KvDbSymUtil::getSymbolName(kvdbGetDimldrblk({}, copy)), L"Arrow");

  KvDbObjectIdArray unused{addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Named")};
  // This override names its block by text instead of an id, and still counts as a use: purge takes
  // used ids out of the array, so it ends up empty.
  setDimVar(line, 5, KvResBuf::newRb(1000, KvString(L"Named")));
  line.release();
  database->purge(unused);
  EXPECT_TRUE(unused.isEmpty());
}

TEST_F(DimOverrides, ofEveryKindAreCheckedAndComeBack) {
  EXPECT_THROW(kvdbSetDimadec(object(), 9), KvError_InvalidSysvarValue);
  EXPECT_THROW(kvdbSetDimtxsty(object(), database->getLayerZeroId()), KvError_InvalidSysvarValue);
  // A refused value leaves no trace, not even an empty group.
  EXPECT_FALSE(object()->hasXData());
  KvCmColor red;
  red.setColorIndex(1);
  // The last argument turns off the check that refused 9 above, so even 42 is stored.
  kvdbSetDimadec(object(), 42, false);
  kvdbSetDimzin(object(), 12);
  kvdbSetDimalt(object(), true);
  kvdbSetDimpost(object(), L"<> mm");
  kvdbSetDimclrd(object(), red);
  kvdbSetDimlwd(object(), KvDb::LineWeight(-3));
  kvdbSetDimltype(object(), database->getLinetypeContinuousId());
  EXPECT_EQ(kvdbGetDimadec({}, object()), 42);
  EXPECT_EQ(kvdbGetDimzin({}, object()), 12);
  EXPECT_TRUE(kvdbGetDimalt({}, object()));
  EXPECT_EQ(kvdbGetDimpost({}, object()), L"<> mm");
  EXPECT_EQ(kvdbGetDimclrd({}, object()), red);
  EXPECT_EQ(kvdbGetDimlwd({}, object()), -3);
  EXPECT_EQ(kvdbGetDimltype({}, object()), database->getLinetypeContinuousId());

  setItems("DSTYLE { 6 _Dot }");
  EXPECT_EQ(KvDmUtil::arrowName(kvdbGetDimblk1({}, object())), L"Dot");
  kvdbSetDimblk1(object(), nullptr);
  EXPECT_TRUE(kvdbGetDimblk1({}, object()).isNull());
  EXPECT_TRUE(getDimVar(object(), 6).isNull());
}

TEST_F(DimOverrides, leaveOtherDataAloneAndAreUndone) {
  setItems("Other { 77 3 }");
  std::vector<std::string> states = {items()};
  const auto step = [&](auto change, const char* expected) {
    database->startUndoRecord();
    change();
    EXPECT_EQ(states.emplace_back(items()), expected);
  };
  step([&] { kvdbSetDimgap(object(), 0.09); }, "DSTYLE { 147 0.09 } Other { 77 3 }");
  // The new pair goes before 147. The 77 of the other group is no override and keeps its 3.
  step([&] { kvdbSetDimtad(object(), 1); }, "DSTYLE { 77 1 147 0.09 } Other { 77 3 }");
  step([&] { kvdbSetDimgap(object(), 0.5); }, "DSTYLE { 77 1 147 0.5 } Other { 77 3 }");
  step([&] { removeDimVar(object(), 77); }, "DSTYLE { 147 0.5 } Other { 77 3 }");
  expectUndoneAndRedone(states, [&] { return items(); });

  // Stray shifts the pairs, so 147 stands where a value belongs. Reading finds nothing, and
  // removing throws rather than cut into such a list.
  setItems("DSTYLE { 77 1 Stray 147 0.5 }");
  EXPECT_TRUE(getDimVar(object(), 147).isNull());
  EXPECT_EQ(errorCodeOf([&] { removeDimVar(object(), 147); }), eBadDxfSequence);
}

TEST_F(DimOverrides, areRepairedByTheAudit) {
  // Damaged words, number of errors, repaired words. A bad value is replaced if the pairs are
  // sound: 9 becomes 1 and 0.0 becomes 2.5. A value of the wrong type, a code without a value or a
  // missing brace costs the whole group, but not what lies around it.
  const std::tuple<const char*, int, const char*> cases[] = {
      {"Other { 77 9 } DSTYLE { 999 Any 5 _Dot 371 211 }", 0, "Other { 77 9 } DSTYLE { 999 Any 5 _Dot 371 211 }"},
      {"DSTYLE { 77 9 140 0.0 147 0.5 }", 2, "DSTYLE { 77 1 140 2.5 147 0.5 }"},
      {"A { 1 } DSTYLE { 77 9 41 3 147 0.5 } B", 2, "A { 1 } B"},
      {"DSTYLE { 77 } B", 1, "B"},
      {"A DSTYLE { 77", 1, "A"}};
  for (const auto& [damaged, errors, repaired] : cases) {
    setItems(damaged);
    expectOnlyFixed(errors,
                    [&](KvDbAuditInfo* info) { KvDimensionInfo::auditDimOverrides(info, object()->objectId()); });
    EXPECT_EQ(items(), repaired);
  }
}

TEST_F(DimOverrides, canBeSetWhateverStandsThere) {
  std::mt19937 random(1);
  for (int i = 0; i < 500; ++i) {
    std::string words = i % 2 ? "DSTYLE { " : "";
    for (int n = i % 9; n; --n) words += std::array{"DSTYLE ", "{ ", "} ", "41 ", "77 ", "0.5 ", "Text "}[random() % 7];
    setItems(words);
    KvDbAuditInfo info;
    // Repair is on with 0, 3 or 6 random words; in the other rounds the damage stays for the
    // setter to deal with.
    info.setFixErrors(i % 3 == 0);
    const KvDbObjectPtr open = object();
    KvDimensionInfo::auditDimOverrides(&info, id);
    kvdbGetDimtad({}, open);
    kvdbSetDimasz(open, 4);
    ASSERT_EQ(kvdbGetDimasz({}, open), 4) << words;
  }
}

} // namespace
