// What the library saves, it can read: faults that once made a file unreadable or incomplete.
#include "DbDxfFiler.h"
#include "DbSecurity.h"
#include "DbSymUtl.h"
#include "DwgFiles.h"

namespace {

// Adds one point after the fields of the base class. Reading has to follow the same order, since a
// DWG file does not name its fields.
template<class Base> struct Bolt : Base {
  KvGePoint3d center;
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    Base::dwgOutFields(filer);
    filer->wrPoint3d(center);
  }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    const KvResult result = Base::dwgInFields(filer);
    center = filer->rdPoint3d();
    return result;
  }
};

struct NamedBolt : Bolt<KvDbEntity> {
  KV_DECLARE_MEMBERS(NamedBolt);
  void dxfOutFields(KvDbDxfFiler* filer) const override {
    KvDbEntity::dxfOutFields(filer);
    filer->wrSubclassMarker(desc()->name());
    filer->wrPoint3d(10, center);
  }
  KvResult dxfInFields(KvDbDxfFiler* filer) override {
    if (const KvResult failed = KvDbEntity::dxfInFields(filer); failed != eOk) return failed;
    // Without its own section the object stays as it is, and that is no error.
    if (!filer->enterSubclass(desc()->name())) return eOk;
    while (!filer->atEOF()) filer->nextItem() == 10 ? filer->rdPoint3d(center) : filer->reportUnknownGroup();
    return eOk;
  }
};
KV_DB_DEFINE_CLASS(NamedBolt, KvDbEntity, "WORKSHOP_BOLT", "Workshop");

// Holds the same data but has no DXF name, so only DWG files can keep it.
struct NamelessBolt : Bolt<KvDbEntity> {
  KV_DECLARE_MEMBERS(NamelessBolt);
};
KV_CONS_DEFINE_MEMBERS(NamelessBolt, KvDbEntity, KvDbNewObject<NamelessBolt>);

struct Readable : DwgFiles {
  Readable() {
    NamedBolt::rxInit();
    NamelessBolt::rxInit();
  }
  ~Readable() override {
    // The drawing holds objects of both classes, so it must go before the classes are
    // unregistered.
    database.release();
    NamelessBolt::rxUninit();
    NamedBolt::rxUninit();
  }
  // Gathers the entities of a block that are of class T or derived from it; for others the cast
  // gives null and they are passed over.
  template<class T> static std::vector<KvSmartPtr<T>> entitiesOf(const KvDbObjectId& block) {
    std::vector<KvSmartPtr<T>> found;
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(block, KvDb::kForRead)->entities())
      if (const KvSmartPtr<T> wanted = T::cast(entity); !wanted.isNull()) found.push_back(wanted);
    return found;
  }
  template<class T> static std::vector<KvSmartPtr<T>> inModelSpace(KvDbDatabase* drawing) {
    return entitiesOf<T>(drawing->getModelSpaceId());
  }
};

TEST_F(Readable, objectsOfAnApplicationComeBackFromBothFormatsIfTheirClassHasADxfName) {
  const KvSmartPtr<NamedBolt> bolt = NamedBolt::createObject();
  bolt->center = {1, 2, 3};
  add(bolt);
  add(NamelessBolt::createObject());
  // The warnings are not cleared between the passes, so DWG, which gives none, has to come first.
  // DXF leaves out the nameless object and warns once.
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const KvDbDatabasePtr back = throughFile(database, {type});
    ASSERT_EQ(inModelSpace<NamedBolt>(back).size(), 1u) << type;
    EXPECT_EQ(inModelSpace<NamedBolt>(back)[0]->center, KvGePoint3d(1, 2, 3));
    EXPECT_EQ(inModelSpace<NamelessBolt>(back).size(), type == KvDb::kDwg ? 1u : 0u);
    EXPECT_EQ(inModelSpace<KvDbLine>(back).size(), lines.size());
    EXPECT_EQ(services.warnings.size(), type == KvDb::kDwg ? 0u : 1u);
  }
}

TEST_F(Readable, theBlocksOfTheSpacesCannotBeErased) {
  for (const KvDbObjectId& space : {database->getModelSpaceId(), database->getPaperSpaceId()})
    EXPECT_EQ(openAs(space)->erase(), eCannotBeErased);
  // A layout that is not current loses its block; readers then drop the layout.
  EXPECT_EQ(openAs(KvDbSymUtil::getBlockId(L"*Paper_Space0", database))->erase(), eOk);
  // The drawing now has a layout without a block. It must still be readable, with the model space
  // complete.
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    EXPECT_EQ(inModelSpace<KvDbLine>(throughFile(database, {type})).size(), lines.size()) << type;
}

// Readers must find the two spaces whatever their blocks are called. The line added to the paper
// space would show up in the wrong count if the spaces were mixed up.
TEST_F(Readable, renamedSpacesKeepTheirEntities) {
  const KvDbObjectId paper = database->getPaperSpaceId();
  add(KvDbLine::createObject(), paper);
  openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->setName(L"Plan");
  openAs<KvDbBlockTableRecord>(paper)->setName(L"Sheet");
  for (const KvDbWriteOptions& options :
       {KvDbWriteOptions{KvDb::kDwg}, {KvDb::kDxf}, {KvDb::kDxf, KvDb::vAC15}, {KvDb::kDxf, KvDb::vAC12}}) {
    const KvDbDatabasePtr back = throughFile(database, options);
    EXPECT_EQ(inModelSpace<KvDbLine>(back).size(), lines.size()) << options.type << " " << options.version;
    EXPECT_EQ(entitiesOf<KvDbLine>(back->getPaperSpaceId()).size(), 1u) << options.type << " " << options.version;
  }
  // Saving must not change the names in the open drawing, whatever it writes to the file.
  EXPECT_EQ(openAs<KvDbBlockTableRecord>(paper)->getName(), L"Sheet");
}

TEST_F(Readable, aCopyIntoARecordOfTheTableDuplicatesNoName) {
  const KvDbObjectId gate = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Gate");
  const KvDbObjectId roof = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Roof");
  // The copy takes over the content but not the name. With a second Door in the table, a search by
  // name could find the wrong block, and a file with two equal names would be ambiguous.
  openAs(gate)->copyFrom(openAs(door));
  // The colour is set before the copy is made, so the 4 found in Roof below proves that the
  // properties came along.
  openAs<KvDbLayerTableRecord>(walls)->setColorIndex(4);
  openAs(roof)->copyFrom(openAs(walls));
  EXPECT_EQ(KvDbSymUtil::getBlockId(L"Gate", database), gate);
  EXPECT_EQ(KvDbSymUtil::getBlockId(L"Door", database), door);
  EXPECT_EQ(KvDbSymUtil::getLayerId(L"Roof", database), roof);
  EXPECT_EQ(openAs<KvDbLayerTableRecord>(roof)->colorIndex(), 4);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const KvDbDatabasePtr back = throughFile(database, {type});
    // The single line comes from the door's block, so the copied content also survives the file.
    EXPECT_EQ(entitiesOf<KvDbLine>(KvDbSymUtil::getBlockId(L"Gate", back)).size(), 1u) << type;
  }
}

TEST_F(Readable, aReferenceWhoseBlockWasErasedIsLeftOut) {
  EXPECT_EQ(openAs(door)->erase(), eOk);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    // Each format has to give its own single warning about the reference that is left out, so the
    // count starts anew in each pass.
    services.warnings.clear();
    const KvDbDatabasePtr back = throughFile(database, {type});
    EXPECT_EQ(inModelSpace<KvDbLine>(back).size(), lines.size());
    EXPECT_EQ(inModelSpace<KvDbBlockReference>(back).size(), 0u);
    EXPECT_EQ(services.warnings.size(), 1u);
  }
}

TEST_F(Readable, aDrawingThatIsToBeSignedIsNotSavedWithoutASignature) {
  KvSecurityParams signature;
  signature.flags = 0x10;
  database->setSecurityParams(signature);
  // Saving has to fail openly: a file written without the signature would look complete to the
  // caller.
  EXPECT_EQ(errorCodeOf([&] { file(); }), eNotImplemented);
}

} // namespace
