/*
 * Tests how block references are written to files, read back and repaired. References with various
 * scales, grids and attributes go through the filers and must come back equal. Other tests put DXF
 * groups on a tape by hand, with damaged values or names of blocks that aren't there yet, and
 * check what the reader makes of them. The loader then supplies the missing blocks when the whole
 * file has been read.
 */
#include "Audits.h"
#include "DxfTape.h"
#include "Objects/Conversion.h"
#include "RoundTrip.h"
#include "TestReferences.h"

class FiledReferences : public References {
protected:
  using Groups = std::vector<std::pair<int, std::any>>;
  static void put(DxfTape& file, const Groups& groups) {
    for (const auto& [code, value] : groups) file.tape.put(code, value);
  }
  // A literal passed directly would be stored in the any as a pointer to characters, not as a
  // KvString.
  static std::any name(const KvChar* text) { return KvString(text); }
};

TEST_F(FiledReferences, comeBackFromEveryFilerAndVersion) {
  std::vector<Way> ways(std::begin(kAllWays), std::end(kAllWays));
  for (const auto version : {KvDb::vAC14, KvDb::vAC15, KvDb::vAC18}) ways.push_back({Via::kDwg, version});
  for (const auto version : {KvDb::vAC12, KvDb::vAC14}) ways.push_back({Via::kDxf, version});
  const KvDbBlockReferencePtr references[] = {place(door), placeGrid()};
  // The scales cover none, unequal, uniform and partly negative ones. With the normal along x and
  // a rotation, a mistake in any of these values shows in the block transform.
  for (const KvDbBlockReferencePtr& reference : references)
    for (const KvGeScale3d& scale : {KvGeScale3d(), {1, 3, 1}, {2, 2, 2}, {-2, 3, -2}}) {
      reference->setNormal({1, 0, 0});
      reference->setPosition({1, 2, 3});
      reference->setRotation(1);
      reference->setScaleFactors(scale);
      for (const Way& way : ways) {
        const KvDbBlockReferencePtr read = roundTrip(reference, way);
        EXPECT_EQ(read->blockTableRecord(), door) << way;
        EXPECT_EQ(read->position(), KvGePoint3d(1, 2, 3)) << way;
        EXPECT_EQ(read->blockTransform(), reference->blockTransform()) << way;
        EXPECT_TRUE(sameBox(boxOf(read), boxOf(reference))) << way;
      }
    }
}

TEST_F(FiledReferences, bringTheirAttributes) {
  addDefinition(L"A");
  addDefinition(L"B");
  const KvDbObjectId id = place(door, {5, 0, 0})->objectId();
  const auto reference = openAs<KvDbBlockReference>(id, KvDb::kForRead);
  // DWG files refer to the attributes by id, so the reference read has the very same ones.
  for (const auto version : {KvDb::vAC15, KvDb::kDHL_CURRENT}) {
    const KvDbBlockReferencePtr read = roundTrip(reference, {Via::kDwg, version});
    EXPECT_EQ(attributesOf(read), attributesOf(reference));
    EXPECT_EQ(read->openSequenceEnd(KvDb::kForRead), reference->openSequenceEnd(KvDb::kForRead));
  }
  for (const auto version : {KvDb::vAC12, KvDb::kDHL_CURRENT}) {
    { const KvDbConversion forgetsWhatWasWritten(database, KvDb::kDxf); }
    DxfTape file(database);
    file.tape.version = version;
    reference->dxfOut(&file);
    // Group 66 announces that attributes follow and stands before the block name.
    EXPECT_NE(file.tape.text().find("66:1 2:Door"), std::string::npos) << file.tape.text();
    const KvDbBlockReferencePtr read = file.readObject();
    // Reading the reference also takes its attributes and the sequence end off the tape. They are
    // new objects that belong to the reference just read.
    EXPECT_TRUE(file.tape.isAtEnd());
    EXPECT_EQ(attributesOf(read).at(1)->tag(), L"B");
    EXPECT_EQ(attributesOf(read).at(1)->ownerId(), read->objectId());
    EXPECT_EQ(read->openSequenceEnd(KvDb::kForRead)->ownerId(), read->objectId());
  }
}

TEST_F(FiledReferences, areRepairedWhileTheyAreRead) {
  DxfTape file(database);
  file.tape.version = KvDb::vAC12;
  // The name has spaces around it, group 38 gives the height that the point lacks, and the normal
  // isn't of unit length. A scale of 0 or 1e99 becomes 1, and a rotation that is no number becomes
  // 0.
  put(file, {{0, name(L"INSERT")},
             {2, name(L" Door ")},
             {10, KvGePoint3d(1, 2, 0)},
             {38, 5.0},
             {41, 0.0},
             {42, 2.0},
             {43, 1e99},
             {50, std::nan("")},
             {210, KvGeVector3d(0, 0, 3)},
             {0, name(L"LINE")}});
  const KvDbBlockReferencePtr read = file.readObject();
  EXPECT_EQ(read->blockTableRecord(), door);
  EXPECT_EQ(read->position(), KvGePoint3d(1, 2, 5));
  EXPECT_EQ(read->scaleFactors(), KvGeScale3d(1, 2, 1));
  EXPECT_EQ(read->rotation(), 0);
  EXPECT_EQ(read->normal(), KvGeVector3d::kZAxis);
  EXPECT_EQ(file.audit.numErrors(), 3);
  // The damaged reference was read up to its end and no further, so the next object is found.
  EXPECT_EQ(file.readObject()->isA(), KvDbLine::desc());
}

TEST_F(FiledReferences, haveTheirScaleRepairedOnlyByAnAuditThatRepairs) {
  const KvDbObjectId id = place(door)->objectId();
  // Such a scale is accepted here and is left for the audit to find.
  ASSERT_EQ(openAs<KvDbBlockReference>(id)->setBlockTransform(KvGeMatrix3d::scaling(1e100)), eOk);
  expectAuditRepairs(id, 1);
}

TEST_F(FiledReferences, ofTheOldestFilesGetTheirBlockAtTheEnd) {
  // R12 files name the block, which may be defined after its reference. Later is added before
  // resolve and found without a warning. The other two never appear, so resolve makes blocks whose
  // names begin as given here and warns once for each.
  for (const auto& [filed, made] : {std::pair{L"Later", L"Later"}, {L"Wall", L"Wall"}, {L"*U12", L"*U"}}) {
    DxfLoader loader(database);
    DxfTape file(database);
    file.tape.controller = &loader;
    file.tape.version = loader.version = KvDb::vAC12;
    put(file, {{0, name(L"INSERT")}, {2, name(filed)}, {0, name(L"ENDSEC")}});
    const KvDbBlockReferencePtr read = file.readObject();
    const bool comesLater = filed == KvString(L"Later");
    if (comesLater) addBlock(filed);
    services.warnings.clear();
    loader.resolve(&file);
    EXPECT_EQ(block(read->blockTableRecord())->getName().find(made), 0);
    // The block must also know its new reference.
    EXPECT_EQ(usersOf(read->blockTableRecord()), Ids{read->objectId()});
    EXPECT_EQ(services.warnings.size(), comesLater ? 0u : 1u);
  }
}

TEST_F(FiledReferences, takeAGridBehindEitherMarker) {
  for (const KvChar* marker : {L"AcDbBlockReference", L"AcDbMInsertBlock"}) {
    DxfTape file(database);
    // Three columns 5 apart start at 0, 5 and 10, and the last ends at 12. A row count of 0 is
    // taken as one row, so the height stays 1.
    put(file, {{100, name(L"AcDbEntity")},
               {100, name(marker)},
               {2, name(L"Door")},
               {70, 3},
               {71, 0},
               {44, 5.0},
               {0, name(L"ENDSEC")}});
    const KvDbMInsertBlockPtr read = make<KvDbMInsertBlock>();
    EXPECT_EQ(read->dxfIn(&file), eOk);
    EXPECT_TRUE(sameBox(boxOf(read), {{0, 0, 0}, {12, 1, 0}}));
  }
}

TEST_F(FiledReferences, needABlockForADxfFile) {
  DxfTape file(database);
  // DXF refers to the block by name, and a reference without a block has none to write.
  EXPECT_EQ(errorCodeOf([&] { make<KvDbBlockReference>()->dxfOutFields(&file); }), eEmptyName);
}
