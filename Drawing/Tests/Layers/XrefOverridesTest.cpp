// Changes that the host drawing makes to layers of an xref. The xref is created by hand, not loaded.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbBlockReference.h"
#include "DbLayerTableRecord.h"
#include "DbXRefLayerPropertyOverride.h"
#include "ResBuf.h"
#include "TestDrawing.h"
#include "Variables/DbDrawingSettings.h"
#include "XRef/LayerOverrides.h"
#include <functional>

namespace {

using Layer = KvDbLayerTableRecord;
using Override = KvXRefLayerPropertyOverride;
using Type = Override::XRefLayerPropertyOverrideType;

// The host drawing has the layer Site|Walls, which stands for Walls in the drawing of the xref.
// Tests change either side and ask which properties count as changed by the host.
class XrefLayers : public TestDrawing {
protected:
  XrefLayers() {
    site = services.createDatabase();
    block = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Site");
    auto* impl = implOf<KvDbBlockTableRecordImpl>(openAs<KvDbBlockTableRecord>(block));
    // The flag and the database pointer are what makes this ordinary block count as a loaded xref.
    impl->setFlag(KvDbBlockTableRecordImpl::kFromXref, true);
    impl->m_pXrefDatabase = site;
    const KvDbLayerTableRecordPtr layer = Layer::createObject();
    layer->setName(L"Site|Walls");
    // Ties the layer to its reference. A bar in the name alone does not say which block it belongs
    // to.
    KvDbSymbolTableRecordImpl::setXrefBlockId(layer, block);
    walls = openAs<KvDbSymbolTable>(database->getLayerTableId())->add(layer);
    source = addRecord<Layer>(site->getLayerTableId(), L"Walls");
    // Ids of the xref's drawing now lead to the layers of the host, as they do for a resolved
    // xref. Both layers 0 are joined as well, though that one belongs to the host.
    forward(source, walls);
    forward(site->getLayerZeroId(), database->getLayerZeroId());
  }
  static void forward(const KvDbObjectId& id, const KvDbObjectId& target) {
    id->setData(kRedirectionData, static_cast<KvDbStub*>(target));
    id->setFlags(kRedirected, kRedirected);
  }
  // Opens the object of this very id. An ordinary opening of source would follow the redirection
  // and end at walls.
  static KvDbLayerTableRecordPtr own(const KvDbObjectId& id) {
    KvDbObjectPtr layer;
    EXPECT_EQ(id.openOwnObject(layer, KvDb::kForWrite), eOk);
    return layer;
  }
  // Bit n stands for type n. With colour as type 4, an override of the colour alone gives 16.
  static int overrides(const KvDbObjectId& layer) {
    int mask = 0;
    for (int type = 0; type <= Override::kDescription; ++type)
      mask |= Override::hasXRefLayerOverride(layer, Type(type)) << type;
    return mask;
  }
  static bool hasRecord(const KvDbObjectId& layer) {
    return !own(layer)->xData(L"AcXRefLayerPropertyOverride").isNull();
  }

  // by type of the override
  const std::function<void(Layer&)> changes[11] = {
      [](Layer& layer) { layer.setIsOff(true); },
      [](Layer& layer) { layer.setIsFrozen(true); },
      [](Layer& layer) { layer.setIsLocked(true); },
      [](Layer& layer) { layer.setIsPlottable(false); },
      [](Layer& layer) { layer.setColorIndex(3); },
      [](Layer& layer) { layer.setLinetypeObjectId(layer.database()->getLinetypeByBlockId()); },
      [](Layer& layer) { layer.setLineWeight(KvDb::LineWeight(50)); },
      [](Layer& layer) {
        KvCmTransparency half;
        half.setAlpha(128);
        EXPECT_EQ(layer.setTransparency(half), eOk);
      },
      [](Layer& layer) { (void)layer.setPlotStyleName(L"Thin"); },
      [](Layer& layer) { layer.setVPDFLT(true); },
      [](Layer& layer) { layer.setDescription(L"of brick"); }};
  // Both drawings need it, because the same change is made in the host and in the xref.
  void useNamedPlotStyles() {
    for (KvDbDatabase* drawing : {database.get(), site.get()}) KvDbDrawingSettings::of(drawing).setPSTYLEMODE(false);
  }

  KvDbDatabasePtr site;
  KvDbObjectId block, walls, source;
};

TEST_F(XrefLayers, settersRecordAndUndoForgets) {
  useNamedPlotStyles();
  int expected = 0;
  for (int type = 0; type <= Override::kDescription; ++type) {
    // One record for each type, so that the loop at the end undoes exactly as many.
    database->startUndoRecord();
    changes[type](*own(walls));
    expected |= 1 << type;
    EXPECT_EQ(overrides(walls), expected) << type;
    // The same change to a layer of the host itself must not be recorded.
    changes[type](*own(database->getLayerZeroId()));
  }
  EXPECT_FALSE(hasRecord(database->getLayerZeroId()));
  for (int type = 0; type <= Override::kDescription; ++type) database->undo();
  EXPECT_FALSE(hasRecord(walls));
}

TEST_F(XrefLayers, withoutARecordAreComparedWithTheirSource) {
  useNamedPlotStyles();
  for (int type = 0; type <= Override::kDescription; ++type) {
    EXPECT_FALSE(Override::hasAnyXRefLayerOverrides(database.get())) << type;
    // Only the xref's side changes, so the two layers differ in this property and it counts as an
    // override although nothing was recorded.
    changes[type](*own(source));
    EXPECT_EQ(overrides(walls), 1 << type);
    // The host's layer gets the same value without a record being made. Both sides are equal
    // again, so the next round starts without overrides.
    Override::disableXRefLayerPropertyOverrideRecording();
    changes[type](*own(walls));
    // The switch is not bound to a drawing. Left off, it would keep later setters from recording.
    Override::enableXRefLayerPropertyOverrideRecording();
  }
  EXPECT_FALSE(hasRecord(walls));
}

TEST_F(XrefLayers, removingTouchesOnlyLayersOfReferences) {
  own(walls)->setColorIndex(1);
  own(walls)->setIsOff(true);
  // Plot styles depend on colours here, so the call is refused. It must not leave a record either,
  // as the mask below shows.
  EXPECT_EQ(own(walls)->setPlotStyleName(L"Thin"), eColorDependentMode);
  // The query also takes a block reference and then looks at the layers that belong to its block.
  const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
  reference->setBlockTableRecord(block);
  openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(reference);
  EXPECT_TRUE(Override::hasXRefLayerOverride(reference));
  // Only the record of the colour goes. Off stays as the single override.
  Override::removeXRefLayerOverride(database.get(), Override::kColor);
  EXPECT_EQ(overrides(walls), 1 << Override::kOff);
  Override::removeXRefLayerOverrides(database.get());
  EXPECT_FALSE(Override::hasXRefLayerOverride(reference)); // although it differs from the layer in the xref's drawing
  EXPECT_FALSE(hasRecord(database->getLayerZeroId()));
}

TEST_F(XrefLayers, aReloadBringsWhatTheModeNamesAndTheHostHasLeftAlone) {
  useNamedPlotStyles();
  // 0x7FF has one bit for each of the eleven types. Without bit 2, for locked, the mode is 0x7FB,
  // and a reload leaves that property of the host alone.
  services.setVISRETAINMODE(0x7FF & ~(1 << Override::kLocked));
  refreshXrefLayerProperties(site, database);
  // Recorded as a change of the host, so the next refresh must not replace it with the colour 3 of
  // the source.
  own(walls)->setColorIndex(1);
  for (const auto& change : changes) change(*own(source));
  // Redirected to the layer 0 of the host, which a reload must not change.
  own(site->getLayerZeroId())->setIsOff(true);
  refreshXrefLayerProperties(site, database);
  EXPECT_EQ(overrides(walls), 1 << Override::kColor);
  // Deletes the list of overrides. What is left is the comparison: the colour is 1 here and 3 in
  // the source, and locked was never taken over.
  own(walls)->setXData(KvResBuf::newRb(1001, L"AcXRefLayerPropertyOverride"));
  // without a list, found by comparison with the xref's drawing
  EXPECT_EQ(overrides(walls), 1 << Override::kColor | 1 << Override::kLocked);
  // The linetype must be the one of the host, since an id from the xref's drawing would be of no
  // use in this one.
  EXPECT_EQ(own(walls)->linetypeObjectId(), database->getLinetypeByBlockId());
  EXPECT_FALSE(own(database->getLayerZeroId())->isOff());
}

} // namespace
