// Properties of layers in single viewports.
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbViewport.h"
#include "DbXrecord.h"
#include "Gi/KvGiLayerTraits.h"
#include "Gi/KvGiSubEntityTraits.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "TestLayers.h"

namespace {

// Has one layer and two viewports in paper space, so that each test can change one viewport and
// see that the other is untouched. The overrides are kept in xrecords in the extension dictionary
// of the layer, which some tests open directly.
class LayerOverrides : public LayerTest {
protected:
  LayerOverrides() : layer(open(add(L"Walls"))), left(addViewport()), right(addViewport()) {
    red.setColorIndex(1);
    half.setAlpha(128);
  }
  KvDbObjectId addViewport() {
    return openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(KvDbViewport::createObject());
  }
  // Gives a null id as long as the layer has no extension dictionary, which is not made here.
  KvDbObjectId xrecord(const KvChar* name) const {
    const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(layer->extensionDictionary().openObject());
    return dictionary.isNull() ? KvDbObjectId() : dictionary->getAt(name);
  }
  KvDbObjectId colours() const { return xrecord(L"ADSK_XREC_LAYER_COLOR_OVR"); }
  size_t countItems(const KvDbObjectId& id) const {
    size_t count = 0;
    for (KvResBufPtr item = KvDbXrecordPtr(id.safeOpenObject())->rbChain(); !item.isNull(); item = item->next())
      ++count;
    return count;
  }
  // Sets the five properties for one viewport. showsAll() expects just these values, so the two
  // have to be changed together.
  void setAll(const KvDbObjectId& viewport) {
    layer->setColor(red, viewport);
    layer->setLinetypeObjectId(linetype(L"Dashed"), viewport);
    layer->setLineWeight(KvDb::LineWeight(50), viewport);
    layer->setPlotStyleName(L"Grey", viewport); // a name that is new in the drawing
    layer->setTransparency(half, viewport);
  }
  // Besides the value, every getter has to report through its flag that it comes from the
  // viewport, since a layer could have the same value itself.
  bool showsAll(const KvDbObjectId& viewport) const {
    bool isOverridden[6] = {};
    return layer->color(viewport, &isOverridden[0]) == red &&
           layer->linetypeObjectId(viewport, &isOverridden[1]) == linetype(L"Dashed") &&
           layer->lineWeight(viewport, &isOverridden[2]) == 50 &&
           layer->plotStyleName(viewport, &isOverridden[3]) == L"Grey" &&
           layer->transparency(viewport, &isOverridden[4]) == half &&
           std::all_of(isOverridden, isOverridden + 5, [](bool is) { return is; });
  }
  bool showsNone(const KvDbObjectId& viewport) const {
    // Starts as true, so that a getter which leaves the flag alone is noticed.
    bool isOverridden = true;
    return layer->color(viewport, &isOverridden) == layer->color() && !isOverridden &&
           layer->linetypeObjectId(viewport) == layer->linetypeObjectId() &&
           layer->lineWeight(viewport) == layer->lineWeight() &&
           layer->plotStyleName(viewport) == layer->plotStyleName() &&
           layer->transparency(viewport) == layer->transparency() && !layer->hasOverrides(viewport);
  }

  KvDbLayerTableRecordPtr layer;
  KvDbObjectId left, right;
  KvCmColor red;
  KvCmTransparency half;
};

} // namespace

TEST_F(LayerOverrides, eachViewportHasItsOwn) {
  EXPECT_FALSE(layer->hasAnyOverrides());
  setAll(left);
  // A null viewport id is allowed for reading and gives the properties of the layer itself.
  EXPECT_TRUE(showsAll(left) && showsNone(right) && showsNone(KvDbObjectId()));
  setAll(right);
  EXPECT_TRUE(showsAll(left) && showsAll(right));
  // Takes away the colour only. The lineweight of the same viewport must still be there, as each
  // property is stored by itself.
  layer->removeColorOverride(left);
  EXPECT_FALSE(layer->color(left) == red);
  EXPECT_EQ(layer->lineWeight(left), 50);
  layer->removeLinetypeOverride(left);
  layer->removeLineWeightOverride(left);
  layer->removePlotStyleOverride(left);
  layer->removeTransparencyOverride(left);
  EXPECT_TRUE(showsNone(left) && showsAll(right));
  setAll(left);
  layer->removeViewportOverrides(left);
  EXPECT_TRUE(showsNone(left) && showsAll(right));
  layer->removeAllOverrides();
  EXPECT_TRUE(showsNone(left) && showsNone(right));
  EXPECT_FALSE(layer->hasAnyOverrides());
}

TEST_F(LayerOverrides, anEqualValueChangesNothingAndTheLastOneTakesItsXrecordAlong) {
  layer->setColor(red, left);
  // An override is a group of four items, from an opening to a closing marker with the value as
  // the third. Two viewports make 8.
  EXPECT_EQ(countItems(colours()), 4u);
  // Closed and opened again, so that isModified() tells only about the next call and not about the
  // override set above.
  layer.release();
  layer = open(KvDbSymUtil::getLayerId(L"Walls", database));
  layer->setColor(red, left);
  EXPECT_FALSE(layer->isModified());
  layer->setColor(red, right);
  EXPECT_EQ(countItems(colours()), 8u);
  KvCmColor blue;
  blue.setColorIndex(5);
  // Another value for the same viewport replaces its group, so the count stays at 8 and does not
  // grow to 12.
  layer->setColor(blue, left);
  EXPECT_EQ(countItems(colours()), 8u);
  layer->removeColorOverride(left);
  EXPECT_EQ(countItems(colours()), 4u);
  // Nothing is left to remove for this viewport, which is no error. Removing the last group in the
  // next line then erases the xrecord.
  layer->removeColorOverride(left);
  layer->removeColorOverride(right);
  EXPECT_TRUE(colours().isErased());
}

TEST_F(LayerOverrides, anErasedViewportHasNoneAndGetsNone) {
  layer->setColor(red, left);
  EXPECT_EQ(openAs(left)->erase(), eOk);
  // The group was not removed by hand. Reading has to notice that its viewport is erased.
  EXPECT_FALSE(layer->hasOverrides(left));
  for (const KvDbObjectId& id : {left, KvDbObjectId()})
    EXPECT_EQ(errorCodeOf([&] { layer->setColor(red, id); }), eInvalidInput);
}

TEST_F(LayerOverrides, damagedGroupsAreNotFound) {
  layer->setColor(red, left);
  const KvDbXrecordPtr xrecord = colours().safeOpenObject(KvDb::kForWrite);
  // Kept as the pattern for every damage, so each call starts from the sound list and spoils just
  // one item.
  const KvResBufPtr whole = xrecord->rbChain();
  const auto damage = [&](int item, const KvResBufPtr& value) {
    // The first item is only a head to append to; what is stored begins with the one after it.
    // Items are copied because relinking them would tear the original list apart.
    KvResBufPtr list = KvResBuf::newRb(), last = list, from = whole;
    for (int i = 0; !from.isNull(); ++i, from = from->next()) {
      const KvResBufPtr copy = KvResBuf::newRb();
      copy->copyFrom(i == item ? value.get() : from.get());
      last = last->setNext(copy);
    }
    EXPECT_EQ(xrecord->setFromRbChain(list->next()), eOk);
  };
  // The opening marker is compared with regard to case, so a group that begins in small letters is
  // not recognised.
  damage(0, KvResBuf::newRb(102, L"{adsk_lyr_color_override"));
  EXPECT_FALSE(layer->hasOverrides(left));
  // A string stands where the colour belongs, so the group has no usable value.
  damage(2, KvResBuf::newRb(1, L"red"));
  EXPECT_FALSE(layer->hasOverrides(left));
  // Opening marker and value are sound, so the override is still found. Without its closing marker
  // the group cannot be removed, but the one added for the other viewport must work regardless.
  damage(3, KvResBuf::newRb(102, L"?"));
  layer->setColor(red, right);
  layer->removeColorOverride(left);
  EXPECT_TRUE(layer->hasOverrides(left)) << "nobody knows where it ends";
  EXPECT_TRUE(layer->hasOverrides(right));
}

TEST_F(LayerOverrides, comeAndGoWithUndoAndRedo) {
  // Two undo records: the first covers setting the overrides, the second removing them. One undo
  // therefore brings them back and the next one leads to the state before they were set. The two
  // redos go the same way forward.
  database->startUndoRecord();
  setAll(left);
  database->startUndoRecord();
  layer->removeAllOverrides();
  layer.release();
  // Opened for reading, so that looking at the layer between the steps does not change it. It is
  // released before each undo or redo.
  const auto reopen = [&] { layer = open(KvDbSymUtil::getLayerId(L"Walls", database), KvDb::kForRead); };
  for (int round = 0; round < 2; ++round) {
    database->undo();
    reopen();
    EXPECT_TRUE(showsAll(left));
    layer.release();
    database->undo();
    reopen();
    EXPECT_TRUE(showsNone(left));
    layer.release();
    database->redo();
    reopen();
    EXPECT_TRUE(showsAll(left));
    layer.release();
    database->redo();
    reopen();
    EXPECT_TRUE(showsNone(left));
    layer.release();
  }
}

namespace {

// Keeps what setAttributes() passes on, so that the test can compare it. The material is ignored.
struct LayerTraits : KvStaticRxObject<KvGiLayerTraits> {
  KvCmEntityColor color;
  KvCmTransparency transparency;
  KvDbObjectId linetype, plotStyle;
  int lineWeight = 0;
  void setPlotStyleName(KvDb::PlotStyleNameType, KvDbStub* id) override { plotStyle = id; }
  void setLinetype(KvDbStub* id) override { linetype = id; }
  void setLineWeight(KvDb::LineWeight weight) override { lineWeight = weight; }
  void setTransparency(const KvCmTransparency& value) override { transparency = value; }
  void setColor(const KvCmEntityColor& value) override { color = value; }
  void setMaterial(KvDbStub*) override {}
};

} // namespace

TEST_F(LayerOverrides, theGraphicsSystemGetsWhatAViewportShows) {
  layer->setColorIndex(3);
  layer->setIsLocked(true);
  LayerTraits traits;
  // The result combines the flags of the layer, while its properties go to the traits object.
  EXPECT_EQ(layer->setAttributes(&traits), KvGiLayerTraits::kLayerPlottable | KvGiLayerTraits::kLayerLocked);
  EXPECT_EQ(traits.color.colorIndex(), 3);
  EXPECT_EQ(traits.linetype, database->getLinetypeContinuousId());
  KvStaticRxObject<KvGiSubEntityTraits> other;
  // These traits are not made for layers, so there is nothing to set and no flag is returned.
  EXPECT_EQ(layer->setAttributes(&other), 0u);

  // True means that the layer looks the same in every viewport. With an override it turns to
  // false, and viewportDraw() has to supply the properties for each viewport. The argument is not
  // needed, as the null pointer shows.
  EXPECT_TRUE(layer->worldDraw(nullptr));
  setAll(left);
  EXPECT_FALSE(layer->worldDraw(nullptr));
  const KvGiViewport plan;
  KvStaticRxObject<KvGiBaseVectorizer> viewport;
  // The id given here decides whose overrides viewportDraw() looks up.
  viewport.setView(plan, left);
  layer->viewportDraw(&viewport);
  EXPECT_EQ(viewport.trueColor(), red.entityColor());
  EXPECT_EQ(KvDbObjectId(viewport.lineType()), linetype(L"Dashed"));
  EXPECT_EQ(viewport.lineWeight(), 50);
  EXPECT_EQ(viewport.transparency(), half);
  EXPECT_EQ(KvDbObjectId(viewport.plotStyleNameId()), layer->plotStyleNameId(left));
}
