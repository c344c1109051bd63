// Drawing random blocks, and exploding them until only lines and curves are left, gives the same lines.
#include "DrawnLines.h"
#include "Ge/KvGePlane.h"
#include "GiContextForDbDatabase.h"
#include "TestReferences.h"
#include <random>

namespace {

constexpr double kDeviation = 0.01;
struct Deviation : KvGiDeviation {
  double deviation(KvGiDeviationType, const KvGePoint3d&) const override { return kDeviation; }
};

class RandomBlocks : public References, public testing::WithParamInterface<unsigned> {
protected:
  double number(double most) { return std::uniform_real_distribution(-most, most)(m_random); }
  int below(int n) { return static_cast<int>(m_random() % static_cast<unsigned>(n)); }
  KvGePoint3d place() { return {number(20), number(20), number(20)}; }

  KvDbEntityPtr shape(bool withCurves) {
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
    const KvDbEntityPtr copy = KvDbEntity::cast(shape->clone());
    EXPECT_EQ(copy->transformBy(KvGeMatrix3d::rotation(number(3), {number(1), number(1), 1.5})), eOk);
    EXPECT_EQ(copy->transformBy(KvGeMatrix3d::translation(place().asVector())), eOk);
    return copy;
  }
  // Circles do not remain circles if the factors differ.
  void insert(const KvDbObjectId& shown, const KvDbObjectId& owner, bool isUniform) {
    const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
    reference->setBlockTableRecord(shown);
    block(owner)->appendKvDbEntity(reference);
    const double size = 0.5 + std::abs(number(1.5));
    const auto mirrored = [&](double factor) { return below(2) ? factor : -factor; };
    reference->setScaleFactors(isUniform ? KvGeScale3d(mirrored(size), mirrored(size), mirrored(size))
                                         : KvGeScale3d(mirrored(size), mirrored(1), mirrored(2)));
    reference->setNormal({number(1), number(1), 1.2});
    reference->setRotation(number(3) + 3);
    reference->setPosition(place());
  }

  // Returns the number of shapes.
  int drawPieces(const KvDbEntityPtr& entity, DrawnLines& lines) {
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
  const bool isUniform = GetParam() % 2 == 0;
  std::vector<KvDbObjectId> blocks;
  for (const KvChar* name : {L"A", L"B", L"C", L"D"}) {
    const KvDbObjectId made = addBlock(name);
    block(made)->setOrigin(place());
    for (int i = 0; i < 3; ++i) {
      block(made)->appendKvDbEntity(shape(isUniform));
      if (!blocks.empty()) insert(blocks[static_cast<size_t>(below(static_cast<int>(blocks.size())))], made, isUniform);
    }
    blocks.push_back(made);
  }
  insert(blocks.back(), database->getModelSpaceId(), isUniform);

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
  EXPECT_GE(shapes, 12);
  ASSERT_EQ(drawn.all.size(), exploded.all.size());
  for (size_t i = 0; i < drawn.all.size(); ++i)
    ASSERT_TRUE(drawn.all[i].isCloseTo(exploded.all[i], 2 * kDeviation)) << "line " << i;
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomBlocks, testing::Range(1u, 21u));

} // namespace
