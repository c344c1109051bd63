// Drawables and a context for tests, defined by functions.
#pragma once

#include "Gi/KvGiContext.h"
#include "Gi/KvGiDrawableImpl.h"
#include "Gi/KvGiFastExtCalc.h"
#include "KvGiInit.h"
#include "KvRxInit.h"
#include <functional>
#include <gtest/gtest.h>

using Drawer = std::function<void(KvGiWorldDraw&, KvGiWorldGeometry&)>;

// Whatever `flags` holds goes back as the attribute flags, so a test can hide a sketch by changing
// the field between two drawings. With no layer given, the traits keep the layer that the caller
// had set.
struct Sketch : KvStaticRxObject<KvGiDrawableImpl<>> {
  explicit Sketch(Drawer how = {}, KvDbStub* onLayer = nullptr) : drawer(std::move(how)), layer(onLayer) {}
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override {
    if (layer) KvGiSubEntityTraits::cast(traits)->setLayer(layer);
    return flags;
  }
  bool subWorldDraw(KvGiWorldDraw* draw) const override {
    if (drawer) drawer(*draw, draw->geometry());
    return true;
  }
  Drawer drawer;
  KvDbStub* layer;
  KvUInt32 flags = 0;
};

struct Graphics : testing::Test {
  void SetUp() override {
    EXPECT_EQ(kvrxInitialize(nullptr), eOk);
    kvGiInitialize();
  }
  void TearDown() override {
    kvGiUninitialize();
    kvrxUninitialize();
  }
  // The extents are reset first because the calculator adds up all that it is given. If nothing
  // was drawn, the box stays invalid, and tests read that as "hidden".
  KvGeExtents3d measure(const KvGiDrawable& drawable) {
    KvGeExtents3d box;
    calculator.resetExtents();
    calculator.draw(&drawable);
    calculator.getExtents(box);
    return box;
  }
  // One calculator serves the whole test: a context, view or visibility setting made on it stays
  // in force for later calls of `measure`.
  KvStaticRxObject<KvGiFastExtCalc> calculator;
};

// Two empty boxes count as equal, so a default box can be the expected result.
inline testing::AssertionResult isBox(const KvGeExtents3d& box, const KvGeExtents3d& expected) {
  const KvGePoint3d low = box.minPoint(), high = box.maxPoint();
  if (low == expected.minPoint() && high == expected.maxPoint()) return testing::AssertionSuccess();
  return testing::AssertionFailure() << low.x << ' ' << low.y << ' ' << low.z << " to " << high.x << ' ' << high.y
                                     << ' ' << high.z;
}
