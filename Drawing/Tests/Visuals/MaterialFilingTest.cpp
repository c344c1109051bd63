/*
 * Sends materials through filers in memory and through DWG and DXF files, and compares what comes
 * back with a clone of what went in. For older versions, converting moves data into xrecords of
 * the extension dictionary, and composing after loading takes it back from there. The tests look
 * at both ends and at the records in between, and also feed in odd group lists and damaged
 * records.
 */
#include "DbXrecDxfFiler.h"
#include "TestVisuals.h"

namespace {
using MaterialFiling = TestVisuals;

KvGiMaterialMap bumpOf(const KvDbMaterial* material) {
  KvGiMaterialMap map;
  material->bump(map);
  return map;
}
KvGiMaterialMap diffuseOf(const KvDbMaterial* material) {
  KvGiMaterialColor color;
  KvGiMaterialMap map;
  material->diffuse(color, map);
  return map;
}

// Writes a clone to the tape and lets a new material read from the same filer. The result belongs
// to no drawing.
KvDbMaterialPtr throughGroups(const KvDbMaterial* material) { // uses a filer in memory
  KvStaticRxObject<RecordingDxfFiler> filer;
  filer.tape.type = KvDbFiler::kBagFiler;
  KvDbMaterialPtr(material->clone())->dxfOutFields(&filer);
  const KvDbMaterialPtr read = KvDbMaterial::createObject();
  EXPECT_EQ(read->dxfInFields(&filer), eOk);
  return read;
}

// Compares copies, which do not belong to a drawing.
testing::AssertionResult sameMaterials(const KvDbMaterial* a, const KvDbMaterial* b) {
  return sameObjects(KvDbObjectPtr(a->clone()), KvDbObjectPtr(b->clone()));
}

struct ForeignTexture : KvGiProceduralTexture {
  Type type() const override { return Type(7); }
};
} // namespace

TEST_F(MaterialFiling, ComesBackFromFilersThatAreNoFiles) {
  const KvDbMaterialPtr material = addOddMaterial();
  EXPECT_TRUE(sameMaterials(material, throughGroups(material)));
  // 70000 does not fit into 16 bits; cut down, it would come back as 70000 - 65536 = 4464.
  material->setBump(mapOf(generic(70000)));
  for (const Via via : {Via::kCopy, Via::kUndo, Via::kPage}) {
    const KvDbMaterialPtr read = roundTrip(material, {via});
    EXPECT_TRUE(sameMaterials(material, read)) << Way{via};
    KvString name;
    EXPECT_EQ(KvGiGenericTexture::cast(bumpOf(read).texture())->definition()->getElemAt(0, name)->asInt(), 70000);
    EXPECT_EQ(bumpOf(read).mapper(), bumpOf(material).mapper());
    EXPECT_EQ(read->finalGather(), 28);
  }
}

TEST_F(MaterialFiling, ComesBackFromFilesOfEveryVersion) {
  for (const Via via : {Via::kDwg, Via::kDxf})
    for (const KvDb::DwgVersion version : kFileVersions)
      for (const bool isGeneric : {false, true}) {
        if (version <= KvDb::vAC12) continue;
        const KvDbMaterialPtr material = addOddMaterial();
        if (isGeneric) material->setDiffuse({}, mapOf(generic(1)));
        // The clone must be taken first: it is the measure for the loaded material and also shows
        // whether saving changed the one in the drawing.
        const KvDbMaterialPtr before = material->clone(), loaded = saveAndLoad(material, {via, version});
        EXPECT_TRUE(sameMaterials(before, loaded)) << Way{via, version};
        EXPECT_TRUE(sameMaterials(before, material)) << "converting changed it";
        EXPECT_TRUE(loaded->extensionDictionary().isNull());
      }
}

TEST_F(MaterialFiling, WithoutRoundTripOldFilesLoseShadingAndDiffuseMarble) {
  // Without round trip data the diffuse map falls back to a file map and translucence to 0, while
  // the procedural bump map and luminance 26 still come back.
  services.setSAVEROUNDTRIP(false);
  const KvDbMaterialPtr loaded = saveAndLoad(addOddMaterial(), {Via::kDwg, KvDb::vAC18});
  EXPECT_EQ(diffuseOf(loaded).source(), KvGiMaterialMap::kFile);
  EXPECT_EQ(loaded->translucence(), 0);
  EXPECT_EQ(bumpOf(loaded).source(), KvGiMaterialMap::kProcedural);
  EXPECT_EQ(loaded->luminance(), 26);
}

TEST_F(MaterialFiling, GroupsAndRecordsLieAsTheFormatHasThem) {
  const KvDbMaterialPtr plain = KvDbMaterial::createObject();
  EXPECT_EQ(groupsOf(plain, KvDb::vAC18), "100:AcDbMaterial 1:");
  EXPECT_EQ(groupsOf(plain, KvDb::vAC21), "100:AcDbMaterial 1: 72:1 94:127");
  // The version is still vAC18, but a bag filer gets more properties, where a file of that version
  // stops after group 1.
  EXPECT_EQ(groupsOf(plain, KvDb::vAC18, KvDbFiler::kBagFiler),
            "100:AcDbMaterial 1: 291:0 460:100.000000 461:100.000000 462:100.000000 463:100.000000 290:1 270:0 "
            "464:0.000000 293:0 272:3 273:3");

  using Codes = std::vector<int>;
  const KvDbMaterialPtr material = addOddMaterial();
  ways::convert({material->objectId()}, {Via::kDwg, KvDb::vAC18});
  EXPECT_EQ(namesIn(material->extensionDictionary()),
            "SPECULAR,REFLECTION,OPACITY,BUMP,DIFFUSETILE,SPECULARTILE,REFLECTIONTILE,OPACITYTILE,BUMPTILE,"
            "REFRACTIONTILE,ADVMATERIAL,ACAD_XREC_ROUNDTRIP");
  EXPECT_EQ(codesIn(material, L"SPECULAR"), (Codes{300, 77, 277, 278, 140, 95, 279, 141, 96, 142, 143, 144}));
  EXPECT_EQ(codesIn(material, L"BUMP"),
            (Codes{300, 300, 271, 300, 300, 291, 300, 62, 420, 291, 292, 300, 469, 300, 301, 292}));
  EXPECT_EQ(codesIn(material, L"ACAD_XREC_ROUNDTRIP"), (Codes{102, 148, 149, 149, 93,  94,  282, 72,  277, 280, 145,
                                                              97,  281, 146, 98,  147, 148, 77,  171, 175, 179, 273}));

  material->setBump(KvGiMaterialMap()); // the next save removes the old xrecords
  ways::convert({material->objectId()}, {Via::kDwg, KvDb::vAC32});
  EXPECT_TRUE(recordOf(material, L"BUMP").isNull() && recordOf(material, L"BUMPTILE").isNull());
}

TEST_F(MaterialFiling, MapWithoutAKnownTextureKeepsReaderInStep) {
  const KvSmartPtr<KvGiMaterialTexture> none, foreign = KvRxObjectImpl<ForeignTexture>::createObject();
  for (const KvSmartPtr<KvGiMaterialTexture>& texture : {none, foreign})
    for (const Way& way : kAllWays) {
      const KvDbMaterialPtr material = addOddMaterial();
      material->setDiffuse({}, mapOf(texture));
      // Set next to the odd diffuse map, so that a reader which takes too few or too many items
      // for that one shows up in the comparison.
      material->setBump(mapOf(KvGiGenericTexture::createObject()));
      const KvDbMaterialPtr before = material->clone();
      EXPECT_TRUE(sameMaterials(before, throughGroups(material)));
      // Relies on the order of Via, where the ways through files start at kDwg.
      const KvDbMaterialPtr read = way.via >= Via::kDwg ? saveAndLoad(material, way) : roundTrip(material, way);
      EXPECT_TRUE(sameMaterials(before, read)) << way;
      EXPECT_EQ(diffuseOf(read).source(), KvGiMaterialMap::kProcedural);
    }
}

TEST_F(MaterialFiling, UndoBringsBackAlsoWhatDoesNotCount) {
  const KvDbObjectId id = database->globalMaterialId();
  database->startUndoRecord();
  openAs<KvDbMaterial>(id)->setAmbient({KvGiMaterialColor::kOverride, 1, {255, 0, 0}});
  database->undo();
  KvGiMaterialColor color;
  openAs<KvDbMaterial>(id)->ambient(color);
  // With kInherit the colour does not count, but undo must still bring back 128, 128, 128 and not
  // leave 255, 0, 0.
  EXPECT_EQ(color, KvGiMaterialColor(KvGiMaterialColor::kInherit, 1, {128, 128, 128}));
}

TEST_F(MaterialFiling, OddGroupsOfOtherWritersAreTakenForWhatTheyAre) {
  const KvDbMaterialPtr material = KvDbMaterial::createObject();
  // Group 278 needs a texture to belong to: with none there is eNullObject, and after 277 with 1,
  // which makes a marble texture, it meets the wrong kind.
  EXPECT_EQ(errorCodeOf([&] { (void)readGroups(material, KvDb::vAC21, {{278, 1}}); }), eNullObject);
  EXPECT_EQ(errorCodeOf([&] { (void)readGroups(material, KvDb::vAC21, {{277, 1}, {278, 1}}); }), eNotThatKindOfClass);

  // Two 43 groups are too few for a matrix, so the transform stays the identity, while the 74
  // after them still sets the V tiling.
  EXPECT_EQ(readGroups(material, KvDb::vAC21, {{277, 1}, {465, 0.5}, {466, 3.0}, {43, 2.0}, {43, 2.0}, {74, 2}}), eOk);
  const KvSmartPtr<KvGiMarbleTexture> marble = diffuseOf(material).texture();
  EXPECT_EQ(marble->color(0).factor(), 0.5);
  EXPECT_EQ(marble->real(0), 3);
  EXPECT_EQ(diffuseOf(material).mapper().transform(), KvGeMatrix3d::kIdentity);
  EXPECT_EQ(diffuseOf(material).mapper().vTiling(), 2);

  // The diffuse map ends up without a texture, yet the groups after it must find their place: 44
  // still sets shininess to 0.25.
  EXPECT_EQ(readGroups(material, KvDb::vAC21,
                       {{277, 2}, {300, KvString(L"n")}, {271, 9}, {292, false}, {291, true}, {44, 0.25}}),
            eOk);
  EXPECT_TRUE(diffuseOf(material).texture().isNull());
  EXPECT_EQ(bumpOf(material).mapper().uTiling(), KvGiMapper::kTile);
  EXPECT_EQ(material->shininess(), 0.25);
  EXPECT_EQ(asserted("Invalid Execution."), 2);
}

TEST_F(MaterialFiling, DefinitionsDeeperThan64AreRefused) {
  const KvDbMaterialPtr material = addMaterial();
  const auto read = [&](size_t depth) {
    Items items = {{292, true}, {277, 4}, {277, 2}};
    items.insert(items.end(), depth, {300, KvString(L"inner")});
    items.push_back({271, 1});
    return errorCodeOf([&] { (void)readGroups(material, KvDb::vAC32, items, KvDbFiler::kBagFiler); });
  };
  EXPECT_EQ(read(65), eDwgObjectImproperlyRead);
  // Read after the refused one, because the lines below go on with this material and its 64
  // levels.
  EXPECT_EQ(read(64), eOk);
  EXPECT_TRUE(sameMaterials(material, roundTrip(material, {Via::kUndo})));

  const KvSmartPtr<KvGiVariant> definition = KvGiGenericTexture::cast(bumpOf(material).texture())->definition();
  definition->setElem(L"itself", definition);
  // A definition that contains itself has no end, so clone() must give up with an error and not
  // recurse until the stack is full.
  EXPECT_EQ(errorCodeOf([&] { material->clone(); }), eInvalidInput);
  // Replaces the element, which breaks the circle of references; otherwise the definition would
  // keep itself alive.
  definition->set(1);
}

TEST_F(MaterialFiling, DamagedRecordCostsOnlyWhatItHolds) {
  const KvDbMaterialPtr material = addOddMaterial();
  const ways::Ids ids = {material->objectId()};
  const Way way{Via::kDwg, KvDb::vAC18};
  ways::convert(ids, way);
  // Both records start as expected and then go wrong: the shading one goes on with 140 where the
  // writer puts 148, and the opacity one ends after its first group.
  const KvResBufPtr shading = KvResBuf::newRb(102, L"MATERIAL");
  shading->setNext(KvResBuf::newRb(140, 1.0));
  EXPECT_EQ(material->createXrecord(L"ACAD_XREC_ROUNDTRIP")->setFromRbChain(shading), eOk);
  EXPECT_EQ(material->createXrecord(L"OPACITY")->setFromRbChain(KvResBuf::newRb(300, L"Container")), eOk);
  ways::writeAndRead(ids, way);
  ways::compose(ids, way);

  const KvDbMaterialPtr loaded = openAs<KvDbMaterial>(ids[0]);
  // The two damaged records stay behind, while the others were used and removed.
  EXPECT_EQ(namesIn(loaded->extensionDictionary()), "OPACITY,ACAD_XREC_ROUNDTRIP");
  EXPECT_EQ(diffuseOf(loaded).mapper(), diffuseOf(material).mapper());
  EXPECT_FALSE(bumpOf(loaded).texture().isNull());
  EXPECT_EQ(loaded->luminance(), 26);
  EXPECT_EQ(asserted("Invalid Execution."), 2);
}
