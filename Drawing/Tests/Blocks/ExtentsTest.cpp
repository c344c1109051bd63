/*
 * Tests the extents that BlockImpl computes for the content of a block. They are measured from the
 * block's origin, can leave out entities on hidden layers, and include blocks shown by other
 * blocks. The last two tests make blocks that show each other and a deep nest of blocks, where a
 * plain recursive walk would not end.
 */
#include "TestBlocks.h"
#include <thread>

namespace {

class BlockExtents : public Blocks {
protected:
  static KvDbObjectId addWire(const KvDbObjectId& to, const KvGePoint3d& from, const KvGePoint3d& end) {
    const WirePtr wire = Wire::createObject();
    wire->ends[0] = from;
    wire->ends[1] = end;
    return block(to)->appendKvDbEntity(wire);
  }
  static void show(const KvDbObjectId& in, const KvDbObjectId& shown) {
    const CablePtr cable = Cable::createObject();
    cable->shown = shown;
    block(in)->appendKvDbEntity(cable);
  }
  // The corners as min x, min y, max x, max y. It is empty where there are no extents, as in a
  // block without entities.
  static std::vector<double> box(const KvDbObjectId& id, int layerFlags = 0) {
    KvGeExtents3d extents;
    if (BlockImpl::getGeomExtents(block(id, KvDb::kForRead), extents, layerFlags) != eOk) return {};
    return {extents.minPoint().x, extents.minPoint().y, extents.maxPoint().x, extents.maxPoint().y};
  }
  using Box = std::vector<double>;
};

} // namespace

TEST_F(BlockExtents, countFromTheBasePointAndLeaveOutHiddenLayers) {
  const KvDbObjectId id = addBlock(L"Door");
  EXPECT_EQ(box(id), Box());
  block(id)->setOrigin({10, 0, 0});
  addWire(id, {10, 0, 0}, {20, 5, 0});
  EXPECT_EQ(openAs<Wire>(addWire(id, {10, 0, 0}, {11, 9, 0}))->setLayer(walls), eOk);
  openAs<KvDbLayerTableRecord>(walls)->setIsOff(true);
  // From the origin at x = 10, the first wire spans 0 to 10 by 0 to 5, and the second reaches y =
  // 9. The layer of the second is off but not frozen, so only kWithoutOff lowers the top to 5.
  EXPECT_EQ(box(id, BlockImpl::kWithoutFrozen), (Box{0, 0, 10, 9}));
  EXPECT_EQ(box(id, BlockImpl::kWithoutOff), (Box{0, 0, 10, 5}));

  KvGeExtents3d doubled;
  block(id)->setOrigin({});
  EXPECT_EQ(block(id)->geomExtentsBestFit(doubled, KvGeMatrix3d::scaling(2.0)), eOk);
  // With the origin back at zero the corner is (20, 9), doubled to (40, 18); the wire on the layer
  // that is off counts here.
  EXPECT_EQ(doubled.maxPoint(), KvGePoint3d(40, 18, 0));
}

TEST_F(BlockExtents, ofBlocksThatContainEachOtherEndForEveryThread) {
  const KvDbObjectId a = addBlock(L"A"), b = addBlock(L"B");
  addWire(a, {0, 0, 0}, {1, 1, 0});
  addWire(b, {5, 5, 0}, {6, 6, 0});
  block(b)->setOrigin({0, 100, 0});
  show(a, b);
  show(b, a);
  show(model, a);
  show(model, b);
  database->setMultiThreadedMode(KvDb::kMTRendering);
  kvThreadsStart(4);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 3; ++i)
    threads.emplace_back([&] {
      // Counted from its origin, the wire of b spans y from -95 to -94, and that of a spans 0 to
      // 1.
      for (int n = 0; n < 50; ++n) ASSERT_EQ(box(model), (Box{0, -95, 6, 1}));
    });
  threads.clear();
  kvThreadsStop(4);
  database->setMultiThreadedMode(KvDb::kSTMode);
}

TEST_F(BlockExtents, measureABlockOnceHoweverOftenItIsShown) {
  KvDbObjectId inner = addBlock(L"*U");
  addWire(inner, {0, 0, 0}, {1, 1, 0});
  // Each level shows the one below twice, so the innermost wire is reached along 2 to the power of
  // 60 paths. The test ends only if a measured block isn't measured again.
  for (int level = 0; level < 60; ++level) {
    const KvDbObjectId outer = addBlock(L"*U");
    for (int i = 0; i < 2; ++i) show(outer, inner);
    inner = outer;
  }
  EXPECT_EQ(box(inner), (Box{0, 0, 1, 1}));
}
