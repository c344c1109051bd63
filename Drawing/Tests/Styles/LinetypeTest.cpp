/*
 * Tests linetype records and their table in memory: the dashes and their limits, the standard
 * linetypes, the order of the table, undo, audits, and what a linetype hands to the graphics
 * system. The fixture supplies a database and the gas line, which has a dash, a gap with a text, a
 * gap with a shape and a dot. Some tests go past the public table to its implementation, either to
 * see positions or to build damaged tables that the public methods would refuse. The graphics
 * tests pass a PatternTaker to setAttributes and look at what it has received.
 */
#include "DbRoot/KvAuditInfo.h"
#include "DbScale.h"
#include "Gi/KvGiLinetypeTraits.h"
#include "Styles/DbLinetypeTableRecordImpl.h"
#include "TestStyles.h"

namespace {
using Linetypes = StylesTest;
} // namespace

// A stored length of 0 means "not known yet": patternLength() then adds up the absolute dash
// lengths and keeps the sum. Hence the third dash of 9 changes nothing at first, and 0.75 is
// returned again. 1e-11 counts as 0 and brings about a new sum, 0.5 + 0.25 + 9 = 9.75. A length
// that was set, such as 2, is returned even though the dashes do not add up to it.
TEST_F(Linetypes, findTheirLengthOutWhenItIsAskedFor) {
  const KvDbLinetypeTableRecordPtr linetype = newLinetype(L"Dashed");
  EXPECT_EQ(linetype->patternLength(), 0);
  linetype->setNumDashes(3);
  linetype->setDashLengthAt(0, 0.5);
  linetype->setDashLengthAt(1, -0.25);
  EXPECT_EQ(linetype->patternLength(), 0.75);
  linetype->setDashLengthAt(2, 9);
  EXPECT_EQ(linetype->patternLength(), 0.75);
  linetype->setPatternLength(1e-11);
  EXPECT_EQ(linetype->patternLength(), 9.75);
  linetype->setPatternLength(2);
  EXPECT_EQ(linetype->patternLength(), 2);
}

TEST_F(Linetypes, carryATextOrAShape) {
  const KvDbLinetypeTableRecordPtr linetype = newLinetype(L"Dashed");
  linetype->setNumDashes(1);
  linetype->setShapeNumberAt(0, 7);
  // An empty text does not displace the shape, but a real one sets the shape number to 0, because
  // a dash carries one or the other.
  linetype->setTextAt(0, L"");
  EXPECT_EQ(linetype->shapeNumberAt(0), 7);
  linetype->setTextAt(0, L"GAS");
  EXPECT_EQ(linetype->shapeNumberAt(0), 0);
  linetype->setNumDashes(127);
  EXPECT_EQ(linetype->textAt(0), L"") << "all dashes are new";
  // 0 to 127 dashes are allowed, so with 127 of them the valid indexes end at 126.
  for (const int count : {-1, 128}) EXPECT_EQ(errorCodeOf([&] { linetype->setNumDashes(count); }), eInvalidInput);
  for (const int dash : {-1, 127}) {
    EXPECT_EQ(errorCodeOf([&] { linetype->dashLengthAt(dash); }), eInvalidIndex);
    EXPECT_EQ(errorCodeOf([&] { linetype->setTextAt(dash, L"GAS"); }), eInvalidIndex);
  }
}

TEST_F(Linetypes, areAuditedWhileOtherThreadsReadThem) {
  const auto gas = openAs<KvDbLinetypeTableRecord>(linetypes()->add(newGasLine()));
  const auto& dashes = implOf<const KvDbLinetypeTableRecordImpl>(gas)->dashes();
  // A second owner of the same storage. Access for writing would make the record detach from it
  // and copy the list, which the pointers below would show. While threads read the list, an audit
  // must therefore go through constant access.
  const auto shared = dashes; // as in a window
  KvDbAuditInfo look;
  gas->audit(&look);
  EXPECT_EQ(dashes.getPtr(), shared.getPtr()) << "it has replaced the list";
}

TEST_F(Linetypes, keepTheStandardOnes) {
  const KvDbObjectId byBlock = database->getLinetypeByBlockId(), byLayer = database->getLinetypeByLayerId(),
                     continuous = database->getLinetypeContinuousId(), gas = linetypes()->add(newGasLine());
  EXPECT_EQ(linetypes()->getAt(L"BYLAYER"), byLayer);
  EXPECT_EQ(linetypes()->getAt(L"byblock", KvDb::kForRead)->objectId(), byBlock);
  // A linetype in use as the current one is protected from erasing, like the three standard ones,
  // until CELTYPE names another.
  database->setCELTYPE(gas);
  for (const KvDbObjectId& id : {byBlock, byLayer, continuous, gas}) EXPECT_EQ(openAs(id)->erase(), eCannotBeErased);
  database->setCELTYPE(byLayer);
  EXPECT_EQ(openAs(gas)->erase(), eOk);
}

TEST_F(Linetypes, haveNoSecondByLayer) {
  const KvDbObjectId byLayer = database->getLinetypeByLayerId(), gas = linetypes()->add(newGasLine());
  // Names are compared without regard to case, so these are taken, both for new records and for
  // renaming.
  for (const KvChar* name : {L"bylayer", L"BYBLOCK", L"continuous"}) {
    EXPECT_EQ(errorCodeOf([&] { linetypes()->add(newLinetype(name)); }), eDuplicateRecordName);
    EXPECT_EQ(errorCodeOf([&] { openAs<KvDbLinetypeTableRecord>(gas)->setName(name); }), eDuplicateRecordName);
  }
  // Copying takes over the contents but not the name; otherwise there would be a second ByLayer.
  openAs(gas)->copyFrom(openAs(byLayer, KvDb::kForRead));
  EXPECT_EQ(linetypes()->getAt(L"Gas"), gas);
  EXPECT_EQ(errorCodeOf([&] { openAs<KvDbLinetypeTableRecord>(byLayer)->setName(L"Other"); }), eInvalidInput);
  // A different spelling of its own name is the one change of name that ByLayer accepts here.
  openAs<KvDbLinetypeTableRecord>(byLayer)->setName(L"BYLAYER");
  EXPECT_EQ(database->getLinetypeByLayerId(), byLayer);
}

TEST_F(Linetypes, areWalkedFromByBlockToTheLast) {
  linetypes()->add(newGasLine());
  const KvDbLinetypeTablePtr table = linetypes(KvDb::kForRead);
  EXPECT_EQ(namesOf(table->records()), "ByBlock ByLayer Continuous Gas");
  std::string back;
  // false starts the iterator at the end, and step(false) moves it towards the front.
  const KvDbSymbolTableIteratorPtr it = table->newIterator(false);
  for (; !it->done(); it->step(false)) back += it->getRecord()->getName().toUtf8() + " ";
  EXPECT_EQ(back, "Gas Continuous ByLayer ByBlock ");
  // The iterator has run off the front by now; seek() puts it back on a record, and step() goes
  // forward from there.
  EXPECT_TRUE(it->seek(database->getLinetypeByLayerId()) && it->step());
  EXPECT_EQ(it->getRecordId(), database->getLinetypeContinuousId());
  EXPECT_FALSE(it->seek(database->getTextStyleStandardId()));
}

// ByBlock and ByLayer are kept apart from the list of the other linetypes, which counts from 0.
// They answer to fixed positions at the top of the 16-bit range, although iteration gives them
// first.
TEST_F(Linetypes, haveTheSpecialOnesAtTheLastPositions) {
  const KvDbLinetypeTablePtr table = linetypes(KvDb::kForRead);
  const KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(table);
  const struct {
    const KvChar* name;
    KvDbObjectId id;
    long position;
  } cases[] = {{L"ByBlock", database->getLinetypeByBlockId(), 32766},
               {L"ByLayer", database->getLinetypeByLayerId(), 32767},
               {L"Continuous", database->getLinetypeContinuousId(), 0}};
  for (const auto& expected : cases) {
    EXPECT_EQ(impl->getIndexByName(expected.name), expected.position);
    EXPECT_EQ(impl->getIndexById(expected.id), expected.position);
    EXPECT_EQ(impl->getByIndex(expected.position), expected.id);
    EXPECT_EQ(impl->getNameByIndex(expected.position), expected.name);
    EXPECT_TRUE(table->has(expected.id));
  }
  // An unknown id gets the same position as ByLayer, so the position does not prove that a record
  // is in the table. has() does.
  EXPECT_EQ(impl->getIndexById(KvDbObjectId()), 32767);
  EXPECT_FALSE(table->has(KvDbObjectId()));
}

TEST_F(Linetypes, comeAndGoWithUndoAndRedo) {
  // The whole table as text, opened anew at each call, so that two states can be compared as
  // strings.
  const auto state = [&] {
    std::string all;
    for (const KvDbLinetypeTableRecordPtr linetype : linetypes(KvDb::kForRead)->records())
      all += describe(linetype) + "\n";
    return all;
  };
  const std::string before = state();
  database->startUndoRecord();
  const KvDbObjectId gas = linetypes()->add(newGasLine());
  const std::string added = state();
  // Begins a second step. The two changes after it belong together and are undone and redone as
  // one.
  database->startUndoRecord();
  openAs<KvDbLinetypeTableRecord>(gas)->setNumDashes(1);
  openAs<KvDbLinetypeTableRecord>(gas)->setName(L"Water");
  const std::string changed = state();
  // Without this difference the comparisons after undo and redo would prove nothing.
  EXPECT_NE(changed, added);
  database->undo();
  EXPECT_EQ(state(), added);
  database->undo();
  EXPECT_EQ(state(), before);
  database->redo();
  EXPECT_EQ(state(), added);
  database->redo();
  EXPECT_EQ(state(), changed);
}

TEST_F(Linetypes, aSecondByLayerInADamagedTableIsNotAnswered) {
  // each case: the names in the places of ByBlock and ByLayer, and in the list; the number of errors that an audit
  // finds; the table afterwards
  const struct {
    const KvChar *byBlock, *byLayer;
    std::vector<const KvChar*> listed;
    int errors;
    const char* repaired;
  } cases[] = {
      {L"ByBlock", L"ByLayer", {L"Continuous"}, 0, "ByBlock ByLayer Continuous"},
      {L"ByLayer", L"ByBlock", {L"Continuous"}, 2, "ByBlock ByLayer Continuous"},
      {nullptr, nullptr, {}, 3, "ByBlock ByLayer Continuous"},
      {L"ByBlock", nullptr, {L"BYLAYER", L"Gas"}, 3, "ByBlock BYLAYER Continuous Gas"},
      {L"Gas", L"ByLayer", {L"Water", L"Continuous"}, 3, "ByBlock ByLayer Continuous Water Gas"},
  };
  for (const auto& damaged : cases) {
    SCOPED_TRACE(damaged.repaired);
    const KvDbLinetypeTablePtr table = KvDbLinetypeTable::createObject();
    database->addKvDbObject(table);
    KvDbLinetypeTableImpl* impl = implOf<KvDbLinetypeTableImpl>(table);
    // Adds the record as an object owned by the table without going through the table's add(),
    // which would refuse names like these as duplicates. The caller then puts the id where the
    // damage is wanted.
    const auto put = [&](const KvChar* name) { return database->addKvDbObject(newLinetype(name), table->objectId()); };
    if (damaged.byBlock) impl->special(KvDbLinetypeTableImpl::kByBlock) = put(damaged.byBlock);
    if (damaged.byLayer) impl->special(KvDbLinetypeTableImpl::kByLayer) = put(damaged.byLayer);
    // In the last case Gas sits in the place of ByBlock. The repair moves it to the end of the
    // list, brings Continuous to the front and creates ByBlock, so no linetype is lost.
    for (const KvChar* name : damaged.listed) impl->append(table, put(name));

    KvDbAuditInfo look, fix;
    fix.setFixErrors(true);
    const KvDbObjectId byLayer = table->getAt(L"ByLayer");
    const size_t listed = impl->items().size();
    impl->auditStandardLinetypes(&look);
    EXPECT_TRUE(table->getAt(L"ByLayer") == byLayer && impl->items().size() == listed) << "it only looks";
    impl->auditStandardLinetypes(&fix);
    // As many fixes as errors, and the audit after the next one must find nothing left to do.
    EXPECT_EQ(fix.numFixes(), damaged.errors);
    EXPECT_EQ(namesOf(table->records()), damaged.repaired);
    KvDbAuditInfo again;
    impl->auditStandardLinetypes(&again);
    EXPECT_EQ(again.numErrors(), 0);
  }
}

namespace {
// Keeps what setAttributes hands over. It lives on the stack, and -1 shows that a setter was not
// called, which 0 dashes could not tell.
struct PatternTaker : KvStaticRxObject<KvGiLinetypeTraits> {
  void setDashes(const KvGiLinetype::Dashes& dashes) override { count = static_cast<int>(dashes.size()); }
  void setPatternLength(double value) override { length = value; }
  double scale() const override { return factor; }
  void setScale(double value) override { factor = value; }
  int count = -1;
  // A scale other than 1 lets a test see whether it was multiplied or replaced.
  double length = -1, factor = 3;
};
} // namespace

TEST_F(Linetypes, handTheirPatternToTheGraphicsSystem) {
  PatternTaker taker;
  const struct {
    KvDbObjectId id;
    KvUInt32 flags;
  } standards[] = {{database->getLinetypeByBlockId(), 0x20000},
                   {database->getLinetypeByLayerId(), 0x40000},
                   {database->getLinetypeContinuousId(), 0x80000}};
  for (const auto& standard : standards) EXPECT_EQ(openAs(standard.id)->setAttributes(&taker), standard.flags);
  // The standard linetypes answer with a flag alone and hand over no dashes.
  EXPECT_EQ(taker.count, -1);
  const KvDbLinetypeTableRecordPtr gas = newGasLine();
  // Makes the length unknown, so that setAttributes has to find the sum, 0.5 + 0.25 + 0.25 = 1.
  gas->setPatternLength(0);
  EXPECT_EQ(gas->setAttributes(&taker), 0x100000u);
  EXPECT_EQ(taker.count, 4);
  EXPECT_EQ(taker.length, 1);
}

TEST_F(Linetypes, areDrawnByAModuleThatKnowsTheirOrigin) {
  struct LineStyles : KvStaticRxObject<KvDbDgnLSPE> {
    KvUInt32 setAttributes(const KvDbLinetypeTableRecord*, KvUInt32& flags, KvGiDrawableTraits*) override {
      flags |= 0x1000000;
      // True means that the module has done the drawing, and the linetype adds nothing. With false
      // it goes on as usual and joins its own flag to that of the module: 0x1000000 | 0x100000 =
      // 0x1100000.
      return knowsIt;
    }
    bool knowsIt = false;
  } lineStyles;
  KvDbLinetypeTableRecord::desc()->addX(KvDbDgnLSPE::desc(), &lineStyles);
  for (const bool knowsIt : {false, true}) {
    lineStyles.knowsIt = knowsIt;
    PatternTaker taker;
    EXPECT_EQ(newGasLine()->setAttributes(&taker), knowsIt ? 0x1000000u : 0x1100000u);
    EXPECT_EQ(taker.count, knowsIt ? -1 : 4);
  }
  // The extension is registered for the class and points to a local object, so it must be gone
  // before this test returns.
  KvDbLinetypeTableRecord::desc()->delX(KvDbDgnLSPE::desc());
}

TEST_F(Linetypes, followTheCurrentScaleWhereTheDrawingWantsIt) {
  const KvDbLinetypeTableRecordPtr gas = newGasLine();
  // The linetype has to be in the database, whose MSLTSCALE and current scale it follows.
  openAs<KvDbSymbolTable>(database->getLinetypeTableId())->add(gas);
  const auto factor = [&] {
    PatternTaker taker;
    gas->setAttributes(&taker);
    return taker.factor;
  };
  const KvDbScalePtr current = openAs<KvDbScale>(kvdbFindScale(database, L"1:1"));
  // Two drawing units to one on paper make a factor of 2, so with MSLTSCALE on, the 3 of the taker
  // becomes 6.
  current->setDrawingUnits(2);
  database->setMSLTSCALE(false);
  EXPECT_EQ(factor(), 3);
  database->setMSLTSCALE(true);
  EXPECT_EQ(factor(), 6);
  // A scale without drawing units gives no usable factor, and the 3 stays as it is.
  current->setDrawingUnits(0);
  EXPECT_EQ(factor(), 3);
}
