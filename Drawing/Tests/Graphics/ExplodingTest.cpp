// Entities look the same after they have been exploded.
#include "DbIndexFilterManager.h"
#include "DbLinetypeTableRecord.h"
#include "DbSpatialFilter.h"
#include "DrawnLines.h"
#include "Files.h"
#include "Ge/KvGePlane.h"
#include "Gi/KvGiTextStyle.h"
#include "GiContextForDbDatabase.h"
#include "TestReferences.h"
#include <random>

namespace {

// Draws entities whole and again in pieces, then compares the two lists of lines by position, so
// the order of the pieces counts as well as their shape. RandomBlocks builds nested blocks from a
// seed, which makes a failure repeatable; Wheel is an entity whose pieces can only be derived from
// what it draws. Curves are approximated within this distance, and the tests with random blocks
// allow twice as much, because both drawings may be off by it.
constexpr double kDeviation = 0.01;
// The same for all curves and places, so that both drawings are approximated to the same degree.
struct Deviation : KvGiDeviation {
  double deviation(KvGiDeviationType, const KvGePoint3d&) const override { return kDeviation; }
};

// --- random blocks, exploded until only lines and curves are left

class RandomBlocks : public References, public testing::WithParamInterface<unsigned> {
protected:
  double number(double most) { return std::uniform_real_distribution(-most, most)(m_random); }
  // Yields 0 to n - 1. With n = 0 it would divide by zero, so callers must not choose from an
  // empty list.
  int below(int n) { return static_cast<int>(m_random() % static_cast<unsigned>(n)); }
  // The braces fix the order of the three calls, which a list of function arguments would not.
  KvGePoint3d place() { return {number(20), number(20), number(20)}; }

  KvDbEntityPtr shape(bool withCurves) {
    // Without curves, no random number is spent on the choice, and the result is a line.
    switch (withCurves ? below(4) : 0) {
    case 1: return turned(circle());
    case 2: return turned(arc());
    case 3: return turned(polyline());
    default: {
      const KvDbLinePtr made = KvDbLine::createObject();
      made->setStartPoint(place());
      made->setEndPoint(place());
      return made;
    }
    }
  }
  KvDbEntityPtr turned(const KvDbEntityPtr& shape) {
    // Moves a copy and leaves the given shape as it is.
    const KvDbEntityPtr copy = KvDbEntity::cast(shape->clone());
    // The last component is fixed, so the axis can never have length zero. The normals below are
    // made in the same way.
    EXPECT_EQ(copy->transformBy(KvGeMatrix3d::rotation(number(3), {number(1), number(1), 1.5})), eOk);
    EXPECT_EQ(copy->transformBy(KvGeMatrix3d::translation(place().asVector())), eOk);
    return copy;
  }
  // Circles do not remain circles if the factors differ.
  KvDbBlockReferencePtr insert(const KvDbObjectId& shown, const KvDbObjectId& owner, bool isUniform) {
    KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
    // One reference in three becomes a grid of two by two, whose spacings may be negative.
    if (below(3) == 0) {
      const KvDbMInsertBlockPtr grid = KvDbMInsertBlock::createObject();
      grid->setColumns(2);
      grid->setRows(2);
      grid->setColumnSpacing(number(30));
      grid->setRowSpacing(number(30));
      reference = grid;
    }
    reference->setBlockTableRecord(shown);
    block(owner)->appendKvDbEntity(reference);
    // Lies between 0.5 and 2, so no block shrinks to nothing.
    const double size = 0.5 + std::abs(number(1.5));
    // Half of the factors become negative. Factors of a uniform scale therefore share their size
    // but not always their sign, which mirrors the block.
    const auto mirrored = [&](double factor) { return below(2) ? factor : -factor; };
    reference->setScaleFactors(isUniform ? KvGeScale3d(mirrored(size), mirrored(size), mirrored(size))
                                         : KvGeScale3d(mirrored(size), mirrored(1), mirrored(2)));
    reference->setNormal({number(1), number(1), 1.2});
    reference->setRotation(number(3) + 3);
    reference->setPosition(place());
    return reference;
  }
  void clip(const KvDbBlockReferencePtr& reference) {
    const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
    KvDbIndexFilterManager::addFilter(reference, clip);
    // Two points are the opposite corners of a rectangle.
    clip->setDefinition({{number(20), number(20)}, {number(20), number(20)}}, KvGeVector3d(number(1), number(1), 1));
    // Half of the clips keep what is outside of the rectangle instead of what is inside.
    clip->setFilterInverted(below(2) == 0);
  }
  // Makes four blocks of three shapes each. All but the first also contain three references to
  // randomly chosen earlier blocks, and the last one is inserted into model space.
  void fill(bool isUniform, bool isClipped) { // model space shows blocks in blocks
    std::vector<KvDbObjectId> blocks;
    for (const KvChar* name : {L"A", L"B", L"C", L"D"}) {
      const KvDbObjectId made = addBlock(name);
      block(made)->setOrigin(place());
      for (int i = 0; i < 3; ++i) {
        block(made)->appendKvDbEntity(shape(isUniform));
        // The first block has nothing to refer to. As a block joins the list only when it is
        // finished, none can contain itself.
        if (blocks.empty()) continue;
        const auto inside =
            insert(blocks[static_cast<size_t>(below(static_cast<int>(blocks.size())))], made, isUniform);
        if (isClipped) clip(inside);
      }
      blocks.push_back(made);
    }
    insert(blocks.back(), database->getModelSpaceId(), isUniform);
  }

  // Returns the number of shapes.
  int drawPieces(const KvDbEntityPtr& entity, DrawnLines& lines) {
    // Anything but a block reference is a shape: it is drawn and counts as one. References are
    // exploded level by level until only shapes are left.
    if (KvDbBlockReference::cast(entity).isNull()) return lines.draw(entity), 1;
    KvArray<KvRxObjectPtr> pieces;
    EXPECT_EQ(entity->explode(pieces), eOk);
    int all = 0;
    for (const KvRxObjectPtr& piece : pieces) all += drawPieces(KvDbEntity::cast(piece), lines);
    return all;
  }

private:
  std::mt19937 m_random{GetParam()};
};

TEST_P(RandomBlocks, areDrawnAsTheyExplode) {
  // Even seeds use uniform factors and may contain curves; odd seeds use different factors and
  // lines only.
  fill(GetParam() % 2 == 0, false);
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(database, false);
  const Deviation deviation;
  DrawnLines drawn(context), exploded(context);
  drawn.setDeviation(&deviation);
  exploded.setDeviation(&deviation);
  const KvDbBlockTableRecordPtr model = openAs<KvDbBlockTableRecord>(database->getModelSpaceId(), KvDb::kForRead);
  drawn.draw(model);
  int shapes = 0;
  for (const KvDbEntityPtr entity : model->entities()) shapes += drawPieces(entity, exploded);
  // The fewest shapes arise if the last block refers to the first one three times without a grid:
  // 3 + 3 * 3 = 12.
  EXPECT_GE(shapes, 12);
  // Must stop the test, because the loop uses the same index for both lists.
  ASSERT_EQ(drawn.all.size(), exploded.all.size());
  for (size_t i = 0; i < drawn.all.size(); ++i)
    ASSERT_TRUE(drawn.all[i].isCloseTo(exploded.all[i], 2 * kDeviation)) << "line " << i;
}

TEST_P(RandomBlocks, keepTheClipsInThem) {
  // Frames of clips would otherwise be drawn as additional lines.
  database->setXCLIPFRAME(0);
  fill(GetParam() % 2 == 0, true);
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(database, false);
  const Deviation deviation;
  DrawnLines drawn(context), exploded(context), inBlock(context);
  for (DrawnLines* lines : {&drawn, &exploded, &inBlock}) lines->setDeviation(&deviation);
  // The reference that fill() inserts last is the only entity in model space.
  const KvDbEntityPtr whole = block(database->getModelSpaceId())->newIterator()->entity();
  drawn.draw(whole);
  KvArray<KvRxObjectPtr> pieces;
  // Explodes a single level, so that the references among the pieces still have their clips.
  ASSERT_EQ(whole->explode(pieces), eOk);
  for (const KvDbEntityPtr piece : std::as_const(pieces)) exploded.draw(piece);
  const KvDbBlockTableRecordPtr target = block(addBlock(L"Target"));
  // The second way to explode puts the pieces into a block, which must then look the same as the
  // loose pieces.
  ASSERT_EQ(whole->explodeToBlock(target), eOk);
  inBlock.draw(target);
  for (const DrawnLines* lines : {&exploded, &inBlock}) {
    ASSERT_EQ(drawn.all.size(), lines->all.size());
    for (size_t i = 0; i < drawn.all.size(); ++i)
      ASSERT_TRUE(drawn.all[i].isCloseTo(lines->all[i], 2 * kDeviation)) << "line " << i;
  }
}

// The end of the range is excluded: the seeds are 1 to 20, ten of each kind.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomBlocks, testing::Range(1u, 21u));

// --- entities of an application that only draw themselves

class Wheel : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(Wheel);
  KvGiTextStyle lettering; // without a size, there is no text

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override {
    const KvGePoint3d center(3, 4, 5), spokes[] = {{3, 4, 5}, {13, 4, 5}, {3, 14, 7}, {3, 4, 5}, {8, 9, 5}};
    draw->geometry().circle(center, 10, {0, 1, 1});
    // Comes after the circle, which therefore keeps the colour of the layer, while all that
    // follows is red.
    draw->subEntityTraits().setColor(1);
    draw->geometry().circularArc(center, 5, KvGeVector3d::kZAxis, {1, 1, 0}, -1);
    draw->geometry().polyline(4, spokes); // in a slanted plane
    // The fifth point leaves the plane of the first four, so this cannot become a flat polyline.
    draw->geometry().polyline(5, spokes); // in no plane
    if (lettering.textSize() > 0) draw->geometry().text({}, {0, 0, 1}, {1, 0, 0}, L"H", -1, false, &lettering);
    return true;
  }
};
KV_CONS_DEFINE_MEMBERS(Wheel, KvDbEntity, KvDbNewObject<Wheel>);

struct Wheels : References {
  Wheels() { Wheel::rxInit(); }
  ~Wheels() override {
    // The drawing may still contain wheels, so it is released while their class is registered.
    database.release();
    Wheel::rxUninit();
  }
};

TEST_F(Wheels, areDrawnAsTheyExplode) {
  const KvSmartPtr<Wheel> wheel = Wheel::createObject();
  const KvDbObjectId id = block(database->getModelSpaceId())->appendKvDbEntity(wheel);
  KvArray<KvRxObjectPtr> pieces;
  ASSERT_EQ(wheel->explodeGeometry(pieces), eOk);

  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(database, false);
  DrawnLines drawn(context), exploded(context);
  drawn.draw(wheel);
  std::string kinds;
  for (const KvDbEntityPtr piece : std::as_const(pieces)) {
    exploded.draw(piece);
    // An exclamation mark stands for a colour of its own instead of that of the layer.
    kinds += KvString(piece->isA()->dxfName()).toUtf8() + (piece->color().isByLayer() ? " " : "! ");
  }
  // The flat polyline remains one entity, while the one in no plane falls apart into four lines.
  EXPECT_EQ(kinds, "CIRCLE ARC! LWPOLYLINE! LINE! LINE! LINE! LINE! ");
  ASSERT_EQ(exploded.all.size(), 7u);
  for (size_t i = 0; i < 3; ++i) EXPECT_TRUE(drawn.all[i].isCloseTo(exploded.all[i], kDeviation)) << kinds << i;
  // The last polyline is drawn as one line with five points but exploded into four. Piece 3 has to
  // start at its point 0, and piece 6 at its point 3.
  for (size_t i = 3; i < 7; ++i) EXPECT_EQ(exploded.all[i].points[0], drawn.all[3].points[i - 3]);

  const KvDbDatabasePtr old = throughFile(database, {KvDb::kDxf, KvDb::vAC12}); // has no entities of applications
  EXPECT_TRUE(services.warnings.empty());
  // The replacement is found under the handle of the wheel.
  EXPECT_EQ(old->getKvDbObjectId(id.getHandle()).objectClass(), KvDbBlockReference::desc());
}

TEST_F(Wheels, haveTheSameLettersWhenTheyAreExploded) {
  const auto dashed =
      openAs<KvDbLinetypeTableRecord>(addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Dashed"));
  dashed->setNumDashes(2);
  dashed->setDashLengthAt(0, 3);
  // A negative length is a gap.
  dashed->setDashLengthAt(1, -1);
  const KvSmartPtr<Wheel> wheel = Wheel::createObject();
  block(database->getModelSpaceId())->appendKvDbEntity(wheel);
  EXPECT_EQ(wheel->setLinetype(dashed->objectId()), eOk);
  EXPECT_EQ(wheel->setLineWeight(KvDb::LineWeight(50)), eOk);
  wheel->lettering.setTextSize(1);
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(database, false);
  // The letters of the first typeface take the lineweight of the wheel; those of the missing one
  // are expected with 0.
  for (const auto& [typeface, expected] : {std::pair(L"", "0 #FF0000 50"), {L"Missing", "0 #FF0000 0"}}) {
    wheel->lettering.setFont(typeface, false, false, 0, 0);
    KvArray<KvRxObjectPtr> pieces;
    ASSERT_EQ(wheel->explodeGeometry(pieces), eOk);
    DrawnLines drawn(context), exploded(context);
    drawn.draw(wheel);
    for (const KvDbEntityPtr piece : std::as_const(pieces)) exploded.draw(piece);
    // The text is drawn last and the circle first, so back() is a letter and front() is the
    // circle. Only the circle shows the dashes.
    EXPECT_EQ(describe(drawn.all.back().stroke), expected);
    EXPECT_EQ(describe(exploded.all.back().stroke), expected);
    EXPECT_EQ(describe(exploded.all.front().stroke), "0 #FFFFFF 50 [3 -1]");
  }
}

} // namespace
