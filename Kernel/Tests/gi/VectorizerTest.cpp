// Nested drawables: their path, the state after drawing them, and what hides them.
#include "../dbroot/StubTest.h"
#include "Gi/KvGiLayerTraits.h"
#include "Gi/KvGiPathNode.h"
#include "KvError.h"
#include "Sketch.h"
#include <map>

namespace {

using Vectorizer = Graphics;

// A polyline with a single point makes a box without size, so the measured corner tells exactly
// where the dot landed. The position is captured by value because the function outlives this call.
Drawer dotAt(double x) {
  return [x](auto&, auto& g) {
    const KvGePoint3d point(x, 0, 0);
    g.polyline(1, &point);
  };
}

// Stands for a layer: its `flags` are read as layer flags. The cast gives null for other kinds of
// traits, and then only the flags are returned.
struct Layer : Sketch {
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override {
    if (const auto layerTraits = KvGiLayerTraits::cast(traits); !layerTraits.isNull())
      layerTraits->setLinetype(nullptr);
    return flags;
  }
};

struct Layers : KvStaticRxObject<KvGiContext> {
  // An id that is not in the map yet gets a new layer with flags 0. Entries of a map keep their
  // address when others are added, so the returned pointers stay good.
  KvSmartPtr<KvGiDrawable> openDrawable(KvDbStub* id) override { return &layers[id]; }
  bool isPlotGeneration() const override { return isPlot; }
  std::map<KvDbStub*, Layer> layers;
  bool isPlot = false;
};

} // namespace

TEST_F(Vectorizer, knowsThePathAndPutsAllBackAfterAnError) {
  Sketch outer;
  const Sketch inner([&](KvGiWorldDraw& d, auto& g) {
    const KvGiPathNode* node = d.currentGiPath();
    EXPECT_EQ(node->selectionMarker(), 0);
    EXPECT_EQ(node->parent()->transientDrawable(), &outer);
    EXPECT_EQ(node->parent()->selectionMarker(), 7);
    EXPECT_EQ(node->parent()->parent(), nullptr);
    d.subEntityTraits().setThickness(3);
    // The transform is left pushed on purpose, and the exception skips whatever would follow. The
    // vectorizer itself has to undo it together with the thickness.
    g.pushModelTransform(KvGeMatrix3d::scaling(2));
    throw KvError(eInvalidInput);
  });
  outer.drawer = [&](KvGiWorldDraw& d, auto& g) {
    d.subEntityTraits().setSelectionMarker(7);
    EXPECT_THROW(g.draw(&inner), KvError);
    EXPECT_EQ(d.subEntityTraits().thickness(), 0);
    EXPECT_EQ(d.currentGiPath()->selectionMarker(), 7);
    // Drawn after the failure: with the scale of 2 still in force the dot would be at 2 instead of
    // 1.
    dotAt(1)(d, g);
  };
  EXPECT_EQ(measure(outer).maxPoint().x, 1);
  EXPECT_EQ(calculator.currentGiPath(), nullptr);
}

TEST_F(Vectorizer, endsInADrawableThatDrawsItself) {
  Sketch endless;
  // Each level draws its dot at 1 and then shifts everything nested by 1, so level n puts its dot
  // at x = n. The largest x is therefore the number of levels that were drawn.
  endless.drawer = [&](auto& d, auto& g) {
    dotAt(1)(d, g);
    g.pushModelTransform(KvGeMatrix3d::translation({1, 0, 0}));
    g.draw(&endless);
  };
  EXPECT_EQ(measure(endless).maxPoint().x, KvGiBaseVectorizer::kMaxDepth);
}

TEST_F(Vectorizer, measuresTheInvisibleOnlyWhenItIsAskedItself) {
  Sketch invisible(dotAt(1));
  invisible.flags = KvGiDrawable::kDrawableIsInvisible;
  // The same drawable is hidden when it is nested in a block but measured when it is passed in
  // directly, unless the calculator is told to treat everything as visible.
  const Sketch block([&](auto&, auto& g) { g.draw(&invisible); });
  EXPECT_TRUE(measure(invisible).isValidExtents());
  EXPECT_FALSE(measure(block).isValidExtents());
  calculator.setAlwaysVisible(true);
  EXPECT_TRUE(measure(block).isValidExtents());
}

TEST_F(Vectorizer, inAViewLeavesOutWhatLayersHide) {
  using L = KvGiLayerTraits;
  TestStub zero(nullptr, {}), walls(nullptr, {}), doors(nullptr, {});
  Layers context;
  context.layers[&zero].flags = L::kLayerZero | L::kLayerFrozen; // ignored inside a block
  context.layers[&walls].flags = L::kLayerPlottable;
  // The dot at 1 lies on layer zero and so follows the layer of the reference, `doors`. The dot at
  // 2 has its own layer, `walls`.
  const Sketch onZero(dotAt(1), &zero), onWalls(dotAt(2), &walls);
  const Sketch block([&](auto&, auto& g) { g.draw(&onZero), g.draw(&onWalls); });
  const Sketch reference([&](auto&, auto& g) { g.draw(&block); }, &doors);
  const KvGiViewport plan;
  calculator.setContext(&context);
  calculator.setView(plan, nullptr);
  calculator.setOutputTransform(KvGeMatrix3d::translation({0, 5, 0}));

  const KvGeExtents3d both({1, 5, 0}, {2, 5, 0}), second({2, 5, 0}, {2, 5, 0}), none;
  // Turning `doors` off, or plotting while it is not plottable, hides only the dot that follows
  // it, which leaves `second`. Freezing it hides the reference with everything inside. The y of 5
  // comes from the output transform.
  const struct {
    KvUInt32 doorFlags;
    bool isPlot;
    KvGeExtents3d box;
  } cases[] = {{0, false, both},
               {0, true, second},
               {L::kLayerOff, false, second},
               {L::kLayerFrozen, false, none},
               {L::kLayerPlottable, true, both}};
  for (const auto& c : cases) {
    context.layers[&doors].flags = c.doorFlags;
    context.isPlot = c.isPlot;
    EXPECT_TRUE(isBox(measure(reference), c.box)) << c.doorFlags << c.isPlot;
  }
  // The flags are still those of the last case, in which both dots were visible, so only the list
  // of layers frozen in this view can hide them.
  KvDbStub* const frozenHere[] = {&doors};
  calculator.setView(plan, nullptr, frozenHere);
  EXPECT_TRUE(isBox(measure(reference), none));
}

TEST_F(Vectorizer, handsOnOnlyTheWholeFacesOfAShell) {
  struct Sink : KvGiGeometrySink {
    void shellProc(Points, std::span<const KvInt32> faces) override { size = faces.size(); }
    size_t size = 0;
  } sink;
  KvStaticRxObject<KvGiBaseVectorizer> vectorizer;
  vectorizer.setDestGeometry(sink);
  const KvGePoint3d corners[3];
  // Each list is a broken tail: a face with one index missing, an index beyond the three corners,
  // and a count that cannot be negated without overflow.
  for (std::vector<KvInt32> list : {std::vector{3, 0, 1}, {3, 0, 1, 3}, {INT32_MIN, 0}}) {
    // A whole face and a hole, marked by the negative count, go in front. Their 2 * (1 + 3) = 8
    // numbers must arrive and nothing of the tail.
    list.insert(list.begin(), {3, 0, 1, 2, -3, 2, 1, 0});
    vectorizer.shell(3, corners, static_cast<KvInt32>(list.size()), list.data());
    EXPECT_EQ(sink.size, 8u);
  }
}
