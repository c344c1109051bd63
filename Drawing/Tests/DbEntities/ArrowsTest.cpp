// The blocks of built-in arrowheads.
#include "DbBlockTableRecord.h"
#include "DbDimUtil.h"
#include "DimensionInfo.h"
#include "TestShapes.h"

using Arrows = TestDrawing; // the module is loaded automatically

TEST_F(Arrows, areMadeOnceAtUnitSizeWhateverTheCurrentSettings) {
  // Settings that would show in an arrowhead that took them over: a thickness of 5 would leave the
  // flat box below, and the weight would no longer be by block.
  database->setTHICKNESS(5);
  database->setCELWEIGHT(KvDb::LineWeight(50));
  const KvGeExtents3d room({-1, -0.6, 0}, {0.6, 0.6, 0});
  for (const KvString name : {L"None", L"Closed", L"Dot", L"ClosedBlank", L"Oblique", L"ArchTick", L"Open", L"Origin",
                              L"Origin2", L"Open90", L"Open30", L"DotBlank", L"DotSmall", L"BoxFilled", L"BoxBlank",
                              L"DatumFilled", L"DatumBlank", L"Integral", L"Small"}) {
    SCOPED_TRACE(name.toUtf8());
    // findArrowId just looks and so gives null at first; getArrowId makes the block. Upper case
    // and a leading underscore lead to the same block, and arrowName returns the usual spelling.
    EXPECT_TRUE(KvDmUtil::findArrowId(name, database).isNull());
    const KvDbObjectId id = KvDmUtil::getArrowId(KvString(name).makeUpper(), database);
    EXPECT_EQ(KvDmUtil::arrowName(id), name);
    EXPECT_EQ(KvDmUtil::getArrowId(L"_" + name, database), id);
    int count = 0;
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(id, KvDb::kForRead)->entities()) {
      EXPECT_TRUE(room.contains(boxOf(entity)));
      EXPECT_TRUE(entity->entityColor().isByBlock() && entity->lineWeight() == KvDb::kLineWeightByBlock);
      ++count;
    }
    // "None" is a block as well, the one among these without entities.
    EXPECT_EQ(count == 0, name == L"None");
  }
}

TEST_F(Arrows, giveWayToBlocksOfTheUser) {
  // A block of the user called "Dot" wins for the plain name, while "_Dot" still means the
  // built-in one.
  const KvDbObjectId own = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Dot");
  EXPECT_EQ(KvDmUtil::getArrowId(L"Dot", database), own);
  EXPECT_NE(KvDmUtil::getArrowId(L"_Dot", database), own);
  // Just one underscore is taken off and the rest must match as a whole, so neither "__Dot" nor
  // "Dots" is an arrow.
  for (const KvChar* name : {L"", L".", L"_", L"__Dot", L"Dots"})
    EXPECT_TRUE(KvDmUtil::getArrowId(name, database).isNull());
  EXPECT_EQ(errorCodeOf([] { KvDmUtil::findArrowId(L"Dot", nullptr); }), eNoDatabase);
}

TEST_F(Arrows, areSetByNameInDimensionValues) {
  KvDimensionInfo info;
  // The codes 5, 6 and 7 set dimblk, dimblk1 and dimblk2; each name is turned into the id of its
  // block.
  for (const auto& [code, name] : {std::pair{5, L"Dot"}, {6, L"Open"}, {7, L"Small"}})
    info.setByDxfCode(code, KvResBuf::newRb(1000, KvString(name)), database);
  EXPECT_EQ(KvDmUtil::arrowName(info.dimblk()), L"Dot");
  EXPECT_EQ(KvDmUtil::arrowName(info.dimblk1()), L"Open");
  EXPECT_EQ(KvDmUtil::arrowName(info.dimblk2()), L"Small");
}
