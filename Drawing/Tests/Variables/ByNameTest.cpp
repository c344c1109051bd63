// The dictionary of names, the forms of values, and hooks.
#include "DbLayerTableRecord.h"
#include "Files.h"
#include "TestNames.h"
#include <cmath>
#include <map>
#include <set>

namespace {

struct Case {
  const KvChar* name;
  KvResBufPtr value;
};

} // namespace

TEST_F(ByName, aSettingsWindowListsAllAndSetsEachBack) {
  // These run on by themselves, so they may differ between the two readings.
  const std::set<KvString> clocks{L"DATE", L"CDATE"};
  std::map<KvString, KvResBufPtr> before;
  std::set<KvString> refused;
  int settable = 0;
  // Reads everything before anything is set. The comparison at the end thus also shows a variable
  // that changed as a side effect of setting another.
  for (const auto& [name, entry] : allVariables()) before[name] = get(name);
  for (const auto& [name, entry] : allVariables()) {
    EXPECT_EQ(name, KvString(name).makeUpper());
    const KvResBufPtr value = get(name);
    if (entry->hook) {
      // The hook rewrites the value in place: outward into the form a user sees, inward back into
      // the stored one. Every hooked value must be a 16-bit integer or a string while outside.
      entry->hook(database, value, KvSysVarInfo::kOutward);
      EXPECT_TRUE(value->restype() == KvResBuf::kRtInt16 || value->restype() == KvResBuf::kRtString) << name.toUtf8();
    }
    if (!entry->setter) continue;
    ++settable;
    if (entry->hook) entry->hook(database, value, KvSysVarInfo::kInward);
    if (trySet(name, value) != eOk) refused.insert(name);
  }
  for (const auto& [name, value] : before) EXPECT_TRUE(clocks.contains(name) || *get(name) == *value) << name.toUtf8();
  EXPECT_EQ(before.size(), 496u);
  // 457 variables have a setter; the other 39 were skipped above.
  EXPECT_EQ(settable, 496 - 13 - 26);
  // These two refuse even the value they were just read with.
  EXPECT_EQ(refused, (std::set<KvString>{L"CVIEWDETAILSTYLE", L"CVIEWSECTIONSTYLE"}));
}

TEST_F(ByName, theStyleStandardOfALoadedDrawingCanBeSet) {
  // The helpers work on the member database, so the loaded copy takes its place during the test.
  // The variable made holds the original until it is put back at the end.
  const KvDbDatabasePtr made = std::exchange(database, throughFile(database, {}));
  for (const KvChar* name : {L"CTABLESTYLE", L"CMLEADERSTYLE"}) {
    EXPECT_EQ(shown(name), L"Standard");
    type(name, L"Standard");
    EXPECT_FALSE(get(name)->getObjectId(database).isErased());
  }
  database = made;
}

TEST_F(ByName, eachKindHasItsCode) {
  const std::pair<const KvChar*, int> codes[] = {
      {L"ltscale", 5001},    {L"DimJogAng", 5008}, {L"ANGDIR", 5003},  {L"LWDISPLAY", 290},
      {L"DIMZIN", 280},      {L"DIMBLK", 330},     {L"CECOLOR", 5011}, {L"CETRANSPARENCY", 5005},
      {L"HPORIGIN", 5002},   {L"TDUCREATE", 5001}, {L"MtMode", 5003},  {L"REQUIREDVERSIONS", 160},
      {L"CANNOSCALE", 5005}, {L"UNDOMARKS", 5010}, {L"SNAPANG", 5004}, {L"VIEWTWIST", 5008},
      {L"VIEWDIR", 5009},    {L"GRIDUNIT", 5002},  {L"DWFFRAME", 280}, {L"CTAB", 330}};
  for (const auto& [name, code] : codes) EXPECT_EQ(get(name)->restype(), code) << KvString(name).toUtf8();
  EXPECT_EQ(get(L"VerticalApplicationsMode")->getInt32(), -5);
}

TEST_F(ByName, valuesArriveInOtherFormsToo) {
  // The first value is given, the second read back. 65535 becomes -1, the same 16 bits read as
  // signed. For LIMCHECK 256 counts as true, although its low byte is 0. A 3D point loses its z,
  // and the spaces and case of a keyword are tidied.
  const std::pair<Case, KvResBufPtr> cases[] = {
      {{L"LUNITS", wide(4)}, whole(4)},
      {{L"ANGDIR", whole(2)}, whole(1)},
      {{L"USERI1", wide(65535)}, whole(-1)},
      {{L"TIMEZONE", whole(-5000)}, whole(-5000)},
      {{L"DIMADEC", whole(-1)}, whole(4)},
      {{L"DIMZIN", whole(8)}, KvResBuf::newRb(280, KvInt8(8))},
      {{L"ANGBASE", real(0.5)}, KvResBuf::newRb(5008, 0.5)},
      {{L"HPORIGIN", point(1, 2, 3)}, KvResBuf::newRb(5002, KvGePoint2d(1, 2))},
      {{L"CETRANSPARENCY", text(L" byblock ")}, text(L"ByBlock")},
      {{L"CETRANSPARENCY", text(L"90")}, text(L"90")},
      {{L"HPTRANSPARENCY", text(L".")}, text(L".")},
      {{L"CANNOSCALE", text(L"6\" = 1'-0\"")}, text(L"6\" = 1'-0\"")},
      {{L"LIMCHECK", whole(256)}, whole(1)}};
  for (const auto& [given, read] : cases) {
    set(given.name, given.value);
    EXPECT_TRUE(*get(given.name) == *read) << KvString(given.name).toUtf8();
  }
  // Follows from the scale set in the table: 6 inches to 1 foot is 6 / 12 = 0.5.
  EXPECT_EQ(get(L"CANNOSCALEVALUE")->getDouble(), 0.5);
  set(L"CECOLOR", 3);
  EXPECT_EQ(shown(L"CECOLOR"), L"3");
}

TEST_F(ByName, whatIsRefusedIsNeitherAnnouncedNorRecorded) {
  // Several rows lie just past an accepted value: 91 where CETRANSPARENCY takes 90, 51 where
  // PICKBOX takes 50, -2 where DIMADEC takes -1. The codes keep causes apart: for LTSCALE a whole
  // number is the wrong type and gives eInvalidResBuf, while an infinite real gives eInvalidInput.
  const std::pair<Case, KvResult> cases[] = {{{L"LTSCALE ", real(1)}, eInvalidInput},
                                             {{L"TDCREATE", real(1)}, eNotImplemented},
                                             {{L"DWGNAME", text(L"a")}, eNotImplemented},
                                             {{L"LTSCALE", whole(2)}, eInvalidResBuf},
                                             {{L"LTSCALE", real(HUGE_VAL)}, eInvalidInput},
                                             {{L"LIMMAX", point(1, NAN)}, eInvalidInput},
                                             {{L"USERS2", whole(2)}, eInvalidResBuf},
                                             {{L"CECOLOR", text(L"red")}, eInvalidResBuf},
                                             {{L"USERI1", wide(70000)}, eInvalidInput},
                                             {{L"TRACEPAPERCTL", whole(300)}, eInvalidInput},
                                             {{L"LOFTPARAM", whole(263)}, eInvalidInput},
                                             {{L"DIMADEC", whole(-2)}, eInvalidInput},
                                             {{L"PICKBOX", whole(51)}, eInvalidInput},
                                             {{L"BINDTYPE", whole(2)}, eInvalidInput},
                                             {{L"CLAYER", text(L"0")}, eInvalidInput},
                                             {{L"CANNOSCALE", text(L"1:7")}, eInvalidInput},
                                             {{L"CETRANSPARENCY", text(L"91")}, eOutOfRange},
                                             {{L"CETRANSPARENCY", text(L"5%")}, eOutOfRange},
                                             {{L"CETRANSPARENCY", text(L" ")}, eInvalidInput},
                                             {{L"GRIDMAJOR", whole(0)}, eInvalidInput},
                                             {{L"SNAPUNIT", point(1, 0)}, eInvalidInput},
                                             {{L"CVPORT", whole(1)}, eInvalidInput},
                                             {{L"CVPORT", whole(3)}, eInvalidIndex},
                                             {{L"CTAB", text(L"Layout1")}, eInvalidInput},
                                             {{L"TEXTSIZE", real(0)}, eInvalidInput},
                                             {{L"TEXTSTYLE", text(L"0")}, eInvalidInput},
                                             {{L"WIPEOUTFRAME", whole(3)}, eInvalidInput},
                                             {{L"FRAME", whole(-1)}, eInvalidInput},
                                             {{L"CPLOTSTYLE", text(L"Grey")}, eNotImplemented},
                                             {{L"VSEDGES", whole(2)}, eInvalidInput},
                                             {{L"VSMONOCOLOR", text(L"pink")}, eInvalidInput}};
  // A step that is undone leaves something to redo. A newly recorded change would discard it, so
  // hasRedo at the end shows that there was none.
  database->startUndoRecord();
  set(L"LTSCALE", real(2));
  database->undo();
  takeHeard();
  for (const auto& [given, refusal] : cases)
    EXPECT_EQ(trySet(given.name, given.value), refusal) << KvString(given.name).toUtf8();
  for (const auto& [name, entry] : allVariables())
    EXPECT_EQ(trySet(name, nullptr), entry->setter ? eNullObject : eNotImplemented) << name.toUtf8();
  EXPECT_THROW(get(L""), KvError_UnknownSysvar);
  EXPECT_EQ(takeHeard(), "");
  EXPECT_TRUE(database->hasRedo());
}

TEST_F(ByName, entriesDoNothingWithoutADrawing) {
  for (const auto& [name, entry] : allVariables()) {
    // Both functions must tolerate a null database, and the setter also a null value, without
    // announcing anything.
    EXPECT_TRUE(entry->getter(nullptr).isNull()) << name.toUtf8();
    if (entry->setter) entry->setter(nullptr, nullptr);
  }
  EXPECT_EQ(takeHeard(), "");
}

TEST_F(ByName, aDrawingWithNothingInItAnswersOrThrows) {
  // Created directly, not through the host services. Hence a setting of the host such as PICKBOX
  // fails with eServiceNotFound, while one of the drawing such as LTSCALE works.
  const KvDbDatabasePtr bare = KvDbDatabase::createObject();
  std::map<KvString, KvResult> failures;
  for (const auto& [name, entry] : allVariables()) try {
      const KvResBufPtr value = bare->getSysVar(name);
      if (entry->setter) bare->setSysVar(name, value);
      if (entry->hook) entry->hook(bare, value, KvSysVarInfo::kOutward);
    } catch (const KvError& error) {
      failures[name] = error.code();
    }
  EXPECT_EQ(failures[L"PICKBOX"], eServiceNotFound);
  EXPECT_FALSE(failures.contains(L"LTSCALE"));
  takeHeard();
  EXPECT_THROW(bare->setSysVar(L"PICKBOX", whole(5)), KvError);
  EXPECT_EQ(takeHeard(), "");
}

TEST_F(ByName, theApplicationsSettingsAreTheHosts) {
  const KvDbDatabasePtr second = services.createDatabase();
  takeHeard();
  database->startUndoRecord();
  set(L"mtmode", 1); // the value does not change
  set(L"PICKBOX", 50);
  // Both are announced, in capitals whatever was typed, and also when the value stays the same.
  EXPECT_EQ(takeHeard(), "[MTMODE MTMODE][PICKBOX PICKBOX]");
  // These settings belong to the host: they leave nothing to undo, and a second drawing of the
  // same host reads the new 50.
  EXPECT_FALSE(database->hasUndo());
  EXPECT_EQ(second->getSysVar(L"PICKBOX")->getInt16(), 50);

  struct School : HostServices {
    KvInt16 getPICKBOX() const override { return 7; }
    KvUInt32 educationalPlotStamp() const override { return 1; }
  };
  KvStaticRxObject<School> school;
  for (const KvDbDatabasePtr& drawing : {school.createDatabase(), school.createDatabase(false)}) {
    // Setting 9 raises no error, yet reading gives 7, because the getter of this host answers with
    // a fixed value.
    drawing->setSysVar(L"PICKBOX", whole(9));
    EXPECT_EQ(drawing->getSysVar(L"PICKBOX")->getInt16(), 7);
    EXPECT_EQ(drawing->getSysVar(L"STUDENTDRAWING")->getInt16(), 1);
  }
  EXPECT_EQ(number(L"STUDENTDRAWING"), 0);
}

TEST_F(ByName, userTextsAreUndone) {
  database->startUndoRecord();
  set(L"USERS3", text(L"abc"));
  set(L"BINDTYPE", 1);
  EXPECT_EQ(takeHeard(), "[*USERS3 *USERS3][BINDTYPE BINDTYPE]");
  // The first state is the one before the changes, the second the one after them. The lambda reads
  // both variables at once, so they must go back and forth together.
  expectUndoneAndRedone(std::vector<std::pair<KvString, int>>{{L"", 0}, {L"abc", 1}},
                        [&] { return std::pair(get(L"USERS3")->getString(), number(L"BINDTYPE")); });
}

TEST_F(ByName, hooksTakeBackWhatTheyWrite) {
  addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls");
  const std::pair<const KvChar*, const KvChar*> cases[] = {
      {L"CLAYER", L"Walls"},     {L"DIMBLK", L"Dot"},    {L"DIMBLK", L""},           {L"DIMLTYPE", L"Continuous"},
      {L"DIMLTYPE", L""},        {L"UCSBASE", L"."},     {L"HPCOLOR", L"RGB:1,2,3"}, {L"HPCOLOR", L"NONE"},
      {L"DIMDSEP", L"\xFF0C"},   {L"DRAGVS", L"Shaded"}, {L"DRAGVS", L""},           {L"CMLSTYLE", L"Standard"},
      {L"CMATERIAL", L"Global"}, {L"CTAB", L"Layout2"}};
  // What was typed must be shown again to the letter, also empty texts and a dot. CLAYER can take
  // Walls because that layer was added above.
  for (const auto& [name, value] : cases) {
    SCOPED_TRACE(KvString(name).toUtf8());
    EXPECT_NO_THROW(type(name, value));
    EXPECT_EQ(shown(name), value);
  }
  EXPECT_EQ(shown(L"CVIEWDETAILSTYLE"), L"Imperial24");
  EXPECT_EQ(shown(L"DWGCODEPAGE"), L"ANSI_1252");
  // -1 in 8 bits is 255 when read without a sign.
  EXPECT_EQ(hooked(L"DIMZIN", KvResBuf::newRb(280, KvInt8(-1)), KvSysVarInfo::kOutward)->getInt16(), 255);
}

TEST_F(ByName, aHookThatFailsLeavesTheValue) {
  // The low 16 bits of 65536 are zero, so cutting it down would turn it into a valid 0; 300 would
  // likewise become 44 in 8 bits.
  const Case cases[] = {{L"DIMALT", whole(2)},         {L"DIMALT", wide(65536)},       {L"DIMZIN", whole(300)},
                        {L"DIMDSEP", text(L".,")},     {L"DIMDSEP", text(L"\x1F600")}, {L"CECOLOR", text(L"x")},
                        {L"CLAYER", text(L"Nowhere")}, {L"DIMBLK", text(L"Blunt")},    {L"DRAGVS", text(L"Dull")},
                        {L"DIMDSEP", text(L"")},       {L"DIMTXSTY", text(L"")}};
  for (const auto& [name, value] : cases) {
    // Hooks change their argument in place, so each gets a copy. A failure halfway would show as a
    // difference from the original.
    const KvResBufPtr copy = value->clone();
    EXPECT_THROW(hooked(name, copy, KvSysVarInfo::kInward), KvError) << KvString(name).toUtf8();
    EXPECT_TRUE(*copy == *value) << KvString(name).toUtf8();
  }
}

TEST_F(ByName, lookingCostsNobodyHisRedo) {
  // With these dictionaries gone, reading a variable that needs one must cope without a recorded
  // change, which would cost the redo checked below.
  for (const KvChar* key : {L"ACAD_MLINESTYLE", L"ACAD_VISUALSTYLE", L"ACAD_SCALELIST"})
    EXPECT_EQ(namedObjects()->getAt(key, KvDb::kForWrite)->erase(), eOk);
  database->startUndoRecord();
  set(L"LTSCALE", real(2));
  database->undo();
  EXPECT_EQ(trySet(L"CMLSTYLE", KvResBuf::newRb(330, database->getLayerZeroId())), eInvalidInput);
  for (const auto& [name, entry] : allVariables()) {
    const KvResBufPtr value = get(name);
    if (entry->hook) entry->hook(database, value, KvSysVarInfo::kOutward);
    ASSERT_TRUE(database->hasRedo()) << name.toUtf8();
  }
  // The hook returns a block for the arrow. That block must stay outside the undo steps: the redo
  // still works after the call, and the undo does not erase the block.
  const KvDbObjectId arrow = hooked(L"DIMBLK", text(L"Oblique"), KvSysVarInfo::kInward)->getObjectId(database);
  database->redo();
  EXPECT_EQ(database->getLTSCALE(), 2);
  database->undo();
  EXPECT_FALSE(arrow.isErased());
  EXPECT_FALSE(namedObjects()->getAt(L"ACAD_IMAGE_VARS").isErased());
}

TEST_F(ByName, anArrowBlockExistsOnceWhateverIsUndoneAndRedone) {
  const auto numDots = [&] {
    const KvDbSymbolTablePtr blocks = database->getBlockTableId().safeOpenObject();
    int count = 0;
    for (const KvDbSymbolTableRecordPtr block : blocks->records()) count += block->getName() == L"_Dot";
    return count;
  };
  const KvDbObjectId dot = hooked(L"DIMBLK", text(L"Dot"), KvSysVarInfo::kInward)->getObjectId(database);
  database->startUndoRecord();
  EXPECT_EQ(openAs(dot)->erase(), eOk);
  database->startUndoRecord();
  type(L"DIMBLK", L"Dot");
  EXPECT_EQ(numDots(), 1);
  // The first undo takes back the typed value, the second the erasure. The old block returns, so
  // one made in its place must not remain beside it.
  database->undo();
  database->undo();
  EXPECT_EQ(numDots(), 1);

  database->startUndoRecord();
  EXPECT_EQ(openAs(dot)->erase(), eOk);
  database->startUndoRecord();
  type(L"DIMBLK", L"Dot");
  database->undo(); // removes the block
  type(L"DIMBLK", L"Dot");
  // The redo has to cope with a block that was made again after the undo; a second _Dot would show
  // in the count.
  database->redo();
  EXPECT_EQ(numDots(), 1);
}

// This uses no fixture, because the test starts and stops the library itself.
TEST(Names, comeAndGoWithTheLibrary) {
  kvInitializeDbCore(nullptr);
  const KvSmartPtr<KvRxDictionary> registry = kvrxSysRegistry();
  EXPECT_EQ(KvSmartPtr<KvRxDictionary>(registry->getAt(KVDB_SETVARDICT))->numEntries(), 0u);
  kvUninitializeDbCore();
  EXPECT_FALSE(registry->has(KVDB_SYSVARDICT) || registry->has(KVDB_SETVARDICT));
  for (int start = 0; start < 50; ++start) {
    kvInitializeDbCore(nullptr);
    EXPECT_EQ(variableDictionary()->numEntries(), 496u);
    const KvRxObjectPtr entry = variableDictionary()->getAt(L"LTSCALE");
    kvUninitializeDbCore();
    // This pointer must be the last one to the entry. A reference kept anywhere else would raise
    // the count above 1, and fifty rounds also show that restarting leaves no extra entries
    // behind.
    EXPECT_EQ(entry->numRefs(), 1);
  }
}
