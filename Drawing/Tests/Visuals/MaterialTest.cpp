/*
 * Tests materials as part of a drawing: how the defaults come back after an erasure, also through
 * undo and redo, how names and dictionary keys go together, and what reaches a renderer. Asking
 * the drawing for a missing default makes a new one, so the order of calls matters, and ids are
 * kept to tell an old object from its replacement. Renderer passes what it is given on to a
 * material, which makes the traits comparable with their source or lets them serve as one.
 */
#include "DbLayerTableRecord.h"
#include "DbXrecDxfFiler.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "Gi/KvGiAsset.h"
#include "KvRxDictionary.h"
#include "KvRxDynamicLinker.h"
#include "TestVisuals.h"

namespace {
using Materials = TestVisuals;

struct Renderer : KvGiMaterialTraits { // stores the traits that it gets in a material
  // Belongs to no drawing and starts with the defaults. A test may put another material here, and
  // the traits then hand out its values.
  KvDbMaterialPtr kept = KvDbMaterial::createObject();
  // Kept apart from the material. It starts at 0, so the -0.1 and 0.96 expected below show that
  // setAttributes() passed a factor.
  double factor = 0;
  using Color = KvGiMaterialColor;
  using Map = KvGiMaterialMap;
  void setAmbient(const Color& color) override { kept->setAmbient(color); }
  void ambient(Color& color) const override { kept->ambient(color); }
  void setDiffuse(const Color& color, const Map& map) override { kept->setDiffuse(color, map); }
  void diffuse(Color& color, Map& map) const override { kept->diffuse(color, map); }
  void setSpecular(const Color& color, const Map& map, double gloss) override { kept->setSpecular(color, map, gloss); }
  void specular(Color& color, Map& map, double& gloss) const override { kept->specular(color, map, gloss); }
  void setReflection(const Map& map) override { kept->setReflection(map); }
  void reflection(Map& map) const override { kept->reflection(map); }
  void setOpacity(double value, const Map& map) override { kept->setOpacity(value, map); }
  void opacity(double& value, Map& map) const override { kept->opacity(value, map); }
  void setBump(const Map& map) override { kept->setBump(map); }
  void bump(Map& map) const override { kept->bump(map); }
  void setRefraction(double value, const Map& map) override { kept->setRefraction(value, map); }
  void refraction(double& value, Map& map) const override { kept->refraction(value, map); }
  void setNormalMap(const Map& map, NormalMapMethod method, double value) override {
    kept->setNormalMap(map, method, value);
  }
  void normalMap(Map& map, NormalMapMethod& method, double& value) const override {
    kept->normalMap(map, method, value);
  }
  void setMaterialFactor(double value) override { factor = value; }
  double materialFactor() const override { return factor; }
#define KEEP(T, getter, setter)                                                                                        \
  void setter(T value) override { kept->setter(value); }                                                               \
  T getter() const override { return kept->getter(); }
  KEEP(double, translucence, setTranslucence)
  KEEP(double, selfIllumination, setSelfIllumination)
  KEEP(double, reflectivity, setReflectivity)
  KEEP(IlluminationModel, illuminationModel, setIlluminationModel)
  KEEP(ChannelFlags, channelFlags, setChannelFlags)
  KEEP(Mode, mode, setMode)
  KEEP(double, colorBleedScale, setColorBleedScale)
  KEEP(double, indirectBumpScale, setIndirectBumpScale)
  KEEP(double, reflectanceScale, setReflectanceScale)
  KEEP(double, transmittanceScale, setTransmittanceScale)
  KEEP(bool, twoSided, setTwoSided)
  KEEP(LuminanceMode, luminanceMode, setLuminanceMode)
  KEEP(double, luminance, setLuminance)
  KEEP(GlobalIlluminationMode, globalIllumination, setGlobalIllumination)
  KEEP(FinalGatherMode, finalGather, setFinalGather)
#undef KEEP
};

// Does nothing when loaded. Static registration under the two names below lets a load by name
// succeed without a file on disk.
struct AssetModule : KvRxModule {
  void initModule() override {}
  void uninitModule() override {}
};
struct AssetParser : AssetModule {};
struct MaterialReader : AssetModule {};
KV_REGISTER_STATIC_MODULE("QX_AssetXMLParser", AssetParser);
KV_REGISTER_STATIC_MODULE("QX_MaterialReader", MaterialReader);

// Writes group 71 of the asset data into the luminance, so a test can see from one number whether
// the service ran and got the right data.
struct AssetService : KvGiAsset {
  void apply(KvDbBaseHostAppServices*, KvRxObject*, KvMaterialFBXAssetXData* data,
             const KvSmartPtr<KvGiMaterialTraits>& traits, KvRxObjectPtr&) override {
    traits->setLuminance(static_cast<KvMaterialFBXAssetXDataImpl*>(data)->m_value71);
  }
};

KvCmEntityColor ambientOf(const KvDbObjectId& material) {
  KvGiMaterialColor color;
  KvDbMaterialPtr(material.safeOpenObject())->ambient(color);
  return color.color();
}

void append(KvDbXrecord* record, int code, std::initializer_list<KvUInt8> bytes) {
  KvDbXrecDxfFiler(record, nullptr).wrBinaryChunk(code, bytes.begin(), KvUInt32(bytes.size()));
}
} // namespace

TEST_F(Materials, ErasedDefaultComesBackWhenAskedForButNotByDrawing) {
  EXPECT_EQ(namesIn(materials()->objectId()), "ByLayer,ByBlock,Global");
  EXPECT_EQ(database->getCMATERIAL(), database->byLayerMaterialId());
  const KvDbObjectId old = database->globalMaterialId();
  EXPECT_EQ(ambientOf(old), KvCmEntityColor(128, 128, 128));
  database->startUndoRecord();
  EXPECT_EQ(openAs(old)->erase(), eOk);

  KvStaticRxObject<Renderer> renderer;
  EXPECT_EQ(openAs(database->byBlockMaterialId())->setAttributes(&renderer), KvGiMaterialTraits::kByBlock);
  // Returns its flag without touching the traits, so a null pointer is accepted.
  EXPECT_EQ(openAs(database->byLayerMaterialId())->setAttributes(nullptr), KvGiMaterialTraits::kByLayer);
  openAs<KvDbLayerTableRecord>(database->getLayerZeroId())->setIsOff(true);
  // Neither asking for the attributes nor changing a layer has made Global again.
  EXPECT_EQ(materials()->numEntries(), 2u);

  // Asking layer 0 for its material makes the new Global. It differs from the first one: its
  // ambient colour is a default KvCmEntityColor and not 128, 128, 128.
  const KvDbObjectId global = openAs<KvDbLayerTableRecord>(database->getLayerZeroId())->materialId();
  EXPECT_EQ(global, materials()->getAt(L"Global"));
  EXPECT_EQ(ambientOf(global), KvCmEntityColor());
  EXPECT_EQ(openAs(global)->setAttributes(&renderer), 0u);
  EXPECT_EQ(renderer.factor, -0.1);
  database->undo();
  EXPECT_EQ(database->globalMaterialId(), old);
}

TEST_F(Materials, AskingForAnErasedDefaultEndsNoRedo) {
  const KvDbObjectId old = database->globalMaterialId();
  database->startTransaction();
  EXPECT_EQ(openAs(old)->erase(), eOk);
  // The replacement is made inside the transaction, so aborting must remove it along with the
  // erasure.
  EXPECT_NE(database->globalMaterialId(), old);
  database->abortTransaction();
  EXPECT_EQ(database->globalMaterialId(), old);

  database->startUndoRecord();
  EXPECT_EQ(openAs(old)->erase(), eOk);
  database->startUndoRecord();
  database->setLTSCALE(2);
  // Takes back just the scale. Global is still erased, and a redo step is now waiting.
  database->undo();
  // Makes a new Global in the middle of the history. This must not count as a new change, which
  // would throw away the redo step.
  const KvDbObjectId made = database->globalMaterialId();
  ASSERT_TRUE(database->hasRedo());
  database->undo();
  EXPECT_EQ(database->globalMaterialId(), old);
  // The first redo erases the old Global again and the second sets the scale to 2. The replacement
  // must come back with the id it had.
  database->redo();
  database->redo();
  EXPECT_EQ(database->globalMaterialId(), made);
  EXPECT_EQ(database->getLTSCALE(), 2);
}

TEST_F(Materials, AnErasedDictionaryComesBackWithItsDefaultsAndTheCurrentOne) {
  // A current material other than the defaults, so that its loss with the dictionary can be seen.
  database->setCMATERIAL(addMaterial()->objectId());
  const auto state = [&] {
    const KvDbObjectId global = database->globalMaterialId();
    EXPECT_EQ(global,
              openAs<KvDbDictionary>(database->getMaterialDictionaryId(true), KvDb::kForRead)->getAt(L"Global"));
    return std::tuple(global, database->getCMATERIAL(), database->byLayerMaterialId());
  };
  std::vector states{state()};
  database->startTransaction();
  EXPECT_EQ(materials()->erase(), eOk);
  EXPECT_NE(state(), states[0]);
  database->abortTransaction();
  EXPECT_EQ(state(), states[0]);

  for (int i = 0; i < 2; ++i) {
    database->startUndoRecord();
    EXPECT_EQ(materials()->erase(), eOk);
    // states ends up with three entries, the start and one after each erasure, in the order in
    // which redo passes through them.
    states.push_back(state());
    EXPECT_EQ(database->getCMATERIAL(), database->byLayerMaterialId());
  }
  expectUndoneAndRedone(states, state);
}

TEST_F(Materials, LivingDictionaryIsNeverReplaced) {
  const KvDbObjectId mine = addMaterial()->objectId(), byLayer = database->byLayerMaterialId();
  kvdbCreateDefMaterials(database);
  EXPECT_TRUE(materials()->has(mine) && materials()->has(byLayer));

  EXPECT_EQ(materials()->erase(), eOk);
  EXPECT_EQ(namesIn(database->getMaterialDictionaryId(true)), "ByLayer,ByBlock,Global");
  EXPECT_EQ(database->getCMATERIAL(), materials()->getAt(L"ByLayer"));
  EXPECT_EQ(database->globalMaterialId(), materials()->getAt(L"Global"));
}

TEST_F(Materials, CurrentOneCannotBeErased) {
  const KvDbMaterialPtr material = addMaterial();
  EXPECT_THROW(database->setCMATERIAL(styles()->getAt(L"Flat")), KvError);
  asserted("Invalid Execution.");
  database->setCMATERIAL(material->objectId());
  EXPECT_EQ(material->erase(), eCannotBeErased);
  // ByLayer is not the current material now, so it can be erased, and asking for it in the next
  // line makes a new one.
  EXPECT_EQ(openAs(database->byLayerMaterialId())->erase(), eOk);
  EXPECT_FALSE(database->byLayerMaterialId().isErased());
  EXPECT_EQ(database->getCMATERIAL(), material->objectId());
}

TEST_F(Materials, NameIsTheKeyAndStaysWhenRefused) {
  const KvDbObjectId id = materials()->setAt(L"Steel", KvDbMaterial::createObject());
  database->startUndoRecord();
  EXPECT_EQ(openAs<KvDbMaterial>(id)->setName(L"Brass"), eOk);
  EXPECT_EQ(materials()->getAt(L"Brass"), id);
  database->undo();
  const KvDbMaterialPtr material = openAs<KvDbMaterial>(id);
  // A clone is in no dictionary, so the name must come along with it.
  EXPECT_EQ(KvDbMaterialPtr(material->clone())->name(), L"Steel");
  // Differs from the old name in case alone, and must not be taken for a clash with itself.
  EXPECT_EQ(material->setName(L"STEEL"), eOk);
  // The key is taken by another material, so the name must stay as it was.
  EXPECT_EQ(material->setName(L"Global"), eUnknownState);
  EXPECT_EQ(material->name(), L"STEEL");
  materials()->remove(id);
  EXPECT_EQ(material->name(), L"STEEL");
}

TEST_F(Materials, RendererGetsEveryProperty) {
  const KvDbMaterialPtr material = addOddMaterial();
  KvStaticRxObject<Renderer> renderer;
  material->setAttributes(&renderer);
  // The traits have no place for the name, description and anonymous flag, so these are set by
  // hand before the comparison.
  EXPECT_EQ(renderer.kept->setName(material->name()), eOk);
  renderer.kept->setDescription(material->description());
  renderer.kept->setAnonymous(true);
  EXPECT_TRUE(sameObjects(KvDbObjectPtr(material->clone()), renderer.kept));
  EXPECT_EQ(renderer.factor, 0.96);
}

TEST_F(Materials, AssetDataAreReadOrTheReasonIsTold) {
  const KvDbMaterialPtr material = addMaterial();
  KvSharedPtr<KvMaterialFBXAssetXData> data;
  // The errors tell how far the search got: no extension dictionary, then no FBXASSET record, then
  // a record without group 71.
  EXPECT_EQ(material->getFbx(data), eInvalidXrefId);
  material->createExtensionDictionary();
  EXPECT_EQ(material->getFbx(data), eNullObjectId);
  const KvDbXrecordPtr record = material->createXrecord(L"FBXASSET");
  append(record, 310, {1, 2});
  // Joins the chunk before it: 2 + 1 = 3 bytes in the stream.
  append(record, 310, {3});
  // An empty chunk leaves the stream null instead of making an empty one.
  append(record, 311, {});
  EXPECT_EQ(material->getFbx(data), eIncompleteAssetData);
  EXPECT_TRUE(data.isNull());
  EXPECT_EQ(record->appendRbChain(KvResBuf::newRb(71, KvInt16{4})), eOk);
  ASSERT_EQ(material->getFbx(data), eOk);
  const auto& read = static_cast<const KvMaterialFBXAssetXDataImpl&>(*data);
  EXPECT_EQ(read.m_value71, 4);
  EXPECT_EQ(read.m_stream310->length(), 3u);
  EXPECT_TRUE(read.m_stream311.isNull());
  // Group 40 has no place in these data and makes the whole record bad.
  EXPECT_EQ(record->appendRbChain(KvResBuf::newRb(40, 1.0)), eOk);
  EXPECT_EQ(material->getFbx(data), eBadAssetData);
}

TEST_F(Materials, AssetServiceHasTheLastWordWhereTheDrawingAsksForIt) {
  const KvDbMaterialPtr material = addMaterial();
  EXPECT_EQ(material->createXrecord(L"FBXASSET")->setFromRbChain(KvResBuf::newRb(71, KvInt16{4})), eOk);
  const auto luminanceSeen = [&] {
    KvStaticRxObject<Renderer> renderer;
    material->setAttributes(&renderer);
    return renderer.luminance();
  };
  // The record is there, but without a service it has no effect.
  EXPECT_EQ(luminanceSeen(), 0);
  kvrxServiceDictionary()->putAt(KvGiAsset::m_serviceDictionary, KvRxObjectImpl<AssetService>::createObject());
  EXPECT_EQ(luminanceSeen(), 4);
  database->setMATERIALFBX(false);
  EXPECT_EQ(luminanceSeen(), 0);
  // The service dictionary belongs to the whole process; left in, the service would change later
  // tests.
  kvrxServiceDictionary()->remove(KvGiAsset::m_serviceDictionary);
}

TEST_F(Materials, OfFacesGetNamesThatAreFree) {
  KvStaticRxObject<Renderer> traits;
  traits.kept = addOddMaterial();
  // Occupies a name of the kind the conversion makes up, so the numbering has to pass over it.
  materials()->setAt(L"Material_2", KvDbMaterial::createObject());
  const auto access = KvDbBaseDatabasePE::cast(database);
  for (int i = 0; i < 3; ++i) {
    KvDbStub* added = nullptr;
    EXPECT_EQ(access->faceConversionHelper(added, nullptr, database, &traits), eOk);
    const KvDbMaterialPtr material = KvDbObjectId(added).safeOpenObject(KvDb::kForWrite);
    EXPECT_EQ(materials()->getAt(material->name()), material->objectId());
    EXPECT_TRUE(material->name().iCompare(L"Material_2") != 0);
    EXPECT_EQ(material->luminance(), 26);
    KvGiMaterialMap map;
    double index = 0;
    material->refraction(index, map);
    EXPECT_EQ(index, 1.33);
    EXPECT_EQ(map.sourceFileName(), L"water.png");
  }
  const KvDbDatabasePtr other = services.createDatabase(); // the numbers go on, so that drawings can be combined
  KvDbStub *none = nullptr, *added = nullptr;
  EXPECT_EQ(access->faceConversionHelper(added, nullptr, other, &traits), eOk);
  EXPECT_FALSE(materials()->has(KvDbMaterialPtr(KvDbObjectId(added).safeOpenObject())->name()));
  // Without a drawing nothing can be added, and the id passed in stays null.
  EXPECT_EQ(access->faceConversionHelper(none, nullptr, nullptr, &traits), eInvalidInput);
  EXPECT_EQ(none, nullptr);
}
