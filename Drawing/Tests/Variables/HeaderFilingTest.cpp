// The header in DWG filers, the flags of the file controller, and the objects that every drawing must have.
#include "Database/DbDatabaseImpl.h"
#include "DbDwgClassMap.h"
#include "DbRoot/KvAuditInfo.h"
#include "DrawingWithEverything.h"
#include "DwgTestFiler.h"
#include "KvRxModule.h"
#include "Loader.h"
#include "SameDrawings.h"
#include "TestDrawing.h"
#include "Files.h"
#include "DbSymUtl.h"

using DrawingFiles = TestDrawing;

// Variables that the header does not support are stored in the variable dictionary.
TEST_F(DrawingFiles, keepEveryVariableInTheHeaderOrTheDictionary) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(drawing);
  // Multiplying by 1.1 before each use gives the reals different values (0.11, 0.121 and so on),
  // so two variables that change places in the file make the final comparison fail.
  double real = 0.1;
  for (const KvStoredVariable& variable : kvdbStoredVariables()) {
    const KvStoredValue value = variable.get(settings);
    if (std::holds_alternative<double>(value)) variable.set(settings, real *= 1.1);
    if (std::holds_alternative<KvString>(value)) variable.set(settings, variable.name);
    if (std::holds_alternative<KvGePoint3d>(value)) variable.set(settings, KvGePoint3d(real *= 1.1, 2, 3));
    // Flipping the lowest bit moves a number to its neighbour, 4 to 5 or 5 to 4, and cannot make
    // it negative. Negative numbers and the code page keep their values.
    if (const KvInt64* number = std::get_if<KvInt64>(&value); number && *number >= 0 && variable.name != L"DWGCODEPAGE")
      variable.set(settings, *number ^ 1);
  }
  // Set after the loop, so that nothing the loop stores can replace this pair.
  settings.setCEPSNTYPE(KvDb::kPlotStyleById);
  settings.setCEPSNID(drawing->getLayerZeroId());
  const DrawingImage before(drawing);
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18, KvDb::vAC21, KvDb::vAC24, KvDb::vAC32}) {
    DwgTestFiler file(drawing, KvDbFiler::kFileFiler, version, KvDb::kMReleaseCurrent);
    // What the header of this version cannot hold goes to the dictionary before writing and is
    // taken back after reading. Both calls must be given the same capacity, or a variable would be
    // missed or taken twice.
    kvdbStoreVariableDictionary(drawing, kvdbDwgHeaderCapacity(version));
    file.write(drawing);
    // The reset to metric defaults ensures that equal values come from the file and did not just
    // stay in memory. MEASUREMENT is carried over by hand, so the comparison does not show whether
    // the filer stores it.
    const KvDb::MeasurementValue measurement = drawing->getMEASUREMENT();
    settings.setDefaultVar(KvDb::kMetric);
    settings.setMEASUREMENT(measurement);
    // With the id gone, the layer table can be found again only if reading restores it.
    KvDbDrawingTables::of(drawing).layerTableId().setNull();
    EXPECT_EQ(file.read(drawing), eOk);
    EXPECT_TRUE(file.isAllRead());
    kvdbTakeVariableDictionary(drawing, kvdbDwgHeaderCapacity(version));
    EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing))) << version;
  }
}

TEST_F(DrawingFiles, giveOtherFilersTheWholeHeader) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  const DrawingImage before(drawing);
  const KvSmartPtr<KvDbDwgFiler> filer = kvdbCreateCopyFiler(drawing, 0);
  drawing->dwgOutFields(filer);
  // Overwrites the variables between writing and reading, so values that the filer leaves out show
  // up as differences. No variable dictionary is used here.
  KvDbDrawingSettings::of(drawing).setDefaultVar(KvDb::kEnglish);
  filer->seek(0, KvDb::kSeekFromStart);
  EXPECT_EQ(drawing->dwgInFields(filer), eOk);
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));
}

TEST_F(DrawingFiles, listEachOwnedObjectOnceAndMarkWhatIsPointedAt) {
  const KvDbObjectId owned = database->getLayerTableId(), named = database->getLayerZeroId();
  {
    // Declared before the controller, so it outlives it. Its layer table must not appear in the
    // list, although the reference to it is an owning one.
    const KvDbDatabasePtr other = services.createDatabase();
    KvStaticRxObject<KvDbFilerController> controller;
    controller.setDatabase(database);
    controller.addReference(owned, KvDb::kHardOwnershipRef);
    controller.addReference(owned, KvDb::kSoftOwnershipRef);
    controller.addReference(other->getLayerTableId(), KvDb::kHardOwnershipRef);
    controller.addReference(named, KvDb::kHardPointerRef);
    // Four references leave one entry: the second to the same object adds nothing, the foreign one
    // is ignored, and a pointer is not listed.
    EXPECT_EQ(controller.getIdList().next(), owned);
    EXPECT_TRUE(controller.getIdList().isEmpty());
    EXPECT_EQ(named->flags(kOwnedMark | kReferencedMark), kReferencedMark);

    EXPECT_EQ(&controller.getObjectClass(19), KvDbLine::desc());
    EXPECT_EQ(controller.getObjectClass(static_cast<KvUInt16>(controller.getClassId(KvDbMaterial::desc()))).name(),
              L"AcDbMaterial");
    // The same number is unknown until a version is set and names a class once it is, so the
    // version must precede the lookup.
    EXPECT_EQ(errorCodeOf([&] { controller.getObjectClass(83); }), eUnknownObjectType);
    controller.setDwgVer(KvDb::vAC18);
    controller.setMaintVer(KvDb::kMRelease0);
    EXPECT_EQ(controller.getObjectClass(83).name(), L"AcDbColor");
  }
  // The marks lie on the objects themselves and vanish with the controller at the end of the
  // block.
  EXPECT_FALSE(owned->flags(kOwnedMark) || named->flags(kReferencedMark));
}

TEST_F(DrawingFiles, makeWhatADrawingMustHaveAndCountEachErrorOnce) {
  KvDbDatabaseImpl* impl = KvDbDatabaseImpl::getImpl(database);
  // Runs the audit and returns its number of errors. When repairing, each error must count as one
  // repair, otherwise there must be none.
  const auto errors = [&](bool fix) {
    KvDbAuditInfo audit;
    audit.setFixErrors(fix);
    impl->auditDefaultObjects(&audit, fix);
    EXPECT_EQ(audit.numFixes(), fix ? audit.numErrors() : 0);
    return audit.numErrors();
  };
  EXPECT_EQ(errors(false), 0);
  // An object of the wrong class takes the place of the dictionary. A mere check finds one error,
  // as there is no dictionary to search for the style.
  openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())
      ->setAt(L"ACAD_MLINESTYLE", KvDbXrecord::createObject());
  EXPECT_EQ(errors(false), 1);
  EXPECT_EQ(errors(true), 2); // the dictionary and its style
  // One id is null and the other leads to a table of the wrong kind. Without repair the audit
  // throws; with it, two tables and two records make four errors.
  impl->viewportTableId().setNull();
  impl->dimStyleTableId() = database->getLayerTableId();
  EXPECT_EQ(errorCodeOf([&] { errors(false); }), eNoDefaultTables);
  EXPECT_EQ(errors(true), 4); // each table and its record
  EXPECT_EQ(errors(false), 0);
  EXPECT_FALSE(database->activeViewportId().isNull());
}

TEST_F(DrawingFiles, tellWhoWroteThem) {
  EXPECT_EQ(database->originalFileSavedByVersion(), 0);
  EXPECT_EQ(throughFile(database, {KvDb::kDwg, KvDb::vAC24})->originalFileSavedByVersion(), KvDb::vAC24);
  EXPECT_EQ(kvFileWasSavedByKVGSoftware(database), L"");
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18, KvDb::vAC32}) {
    const KvDbDatabasePtr read = throughFile(database, {KvDb::kDwg, version});
    const auto& v = kKvRxApiVersion;
    // A drawing read from the oldest of these versions yields no text about the program, the
    // others yield its name and four version numbers.
    EXPECT_EQ(kvFileWasSavedByKVGSoftware(read),
              version == KvDb::vAC15
                  ? KvString()
                  : KvString().format(L"%ls %d.%d.%d.%d", services.program().c_str(), v[0], v[1], v[2], v[3]));
    EXPECT_EQ(read->numberOfSaves(), database->numberOfSaves());
    KvDb::MaintReleaseVer release{}, expected{};
    EXPECT_EQ(read->lastSavedAsVersion(&release), version);
    database->lastSavedAsVersion(&expected);
    EXPECT_EQ(release, expected);
  }
}

TEST_F(DrawingFiles, numberAnonymousBlocksByTheirPlacesAndKeepOnlyTheUsedOnesOfADwg) {
  const KvDbObjectId gone = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Gone");
  const KvDbObjectId used = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"*U");
  const KvDbObjectId unused = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"*D");
  EXPECT_EQ(openAs(gone)->erase(), eOk);
  // This reference is what makes the block a used one; nothing refers to the *D block.
  database->setDimblk(used);
  for (const KvDb::SaveType type : {KvDb::kDxf, KvDb::kDwg}) {
    const KvDbDatabasePtr back = throughFile(database, {type});
    EXPECT_EQ(KvDbSymUtil::getSymbolName(back->dimblk()), L"*U1");
    EXPECT_EQ(back->getKvDbObjectId(unused.getHandle()).isErased(), type == KvDb::kDwg);
  }
}
