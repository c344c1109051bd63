// Whole drawings to files and back.
#include "DbAppInfo.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbSummaryInfo.h"
#include "DrawingWithEverything.h"
#include "DwgFiles.h"
#include "Files/SummaryRecord.h"
#include "KvRxSystemServices.h"
#include "RxEvent.h"
#include "SameDrawings.h"
#include <filesystem>
#include <fstream>

namespace {

using DwgSaving = DwgFiles;

// Builds the predicate that excuses what a version can't store: the start of the name and the
// exact value must both match, so any other change of the same object still fails the comparison.
// The version comparisons rest on the enum growing with the format: vAC15 excuses both
// differences, vAC18 only the viewport one, later versions neither. The version is captured by
// value, so the predicate may outlive this call.
DrawingImage::Excuse lostIn(KvDb::DwgVersion version) {
  return [version](const DrawingImage::Difference& difference) {
    const auto is = [&](const char* name, const char* value) {
      return difference.name.starts_with(name) && difference.value == value;
    };
    return (version <= KvDb::vAC18 && is("AcDbViewportTableRecord", "#28")) || // the ambient colour
           (version <= KvDb::vAC15 && is("AcDbVisualStyle", "#22"));           // the true colour of faces
  };
}

TEST_F(DwgSaving, aNewDrawingComesBack) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  EXPECT_TRUE(sameDrawings(drawing, throughFile(drawing, {})));
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(DwgSaving, everythingComesBackFromEveryVersionAndIsNotChanged) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  kvdbStoreSummaryRecord(drawing); // files of AC1015 have it
  for (const KvDb::DwgVersion version : kDwgVersions) {
    SCOPED_TRACE(version);
    // Taken anew in each round, so that a change is blamed on the version whose writing made it.
    const DrawingImage before(drawing);
    const KvDbDatabasePtr back = throughFile(drawing, {KvDb::kDwg, version});
    EXPECT_TRUE(sameDrawings(drawing, back, lostIn(version)));
    EXPECT_EQ(back->originalFileVersion(), version);
    EXPECT_EQ(back->getCANNOSCALE()->getName(), L"1:2");
    // Compares the source with itself, not with the copy: writing an old format must not convert
    // the drawing in memory. Here lostIn would be wrong, since the source has to keep even what
    // the file can't hold.
    EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing), isTimeOfSave));
  }
  // Warnings pile up over the whole loop, so one check covers the writing and reading of all
  // versions.
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(DwgSaving, coloursOfBooksComeBackFromEveryVersion) {
  KvCmColor color = everything::rgb(200, 30, 20);
  color.setNames(L"Signal red", L"Workshop");
  EXPECT_EQ(openAs<KvDbEntity>(lines[0])->setColor(color), eOk);
  for (const KvDb::DwgVersion version : kDwgVersions) {
    const KvDbDatabasePtr back = read(file(version));
    const KvCmColor found = openAs<KvDbEntity>(in(back, lines[0]))->color();
    // The value and the book key are compared separately, as a colour could keep its RGB and still
    // lose its names.
    EXPECT_TRUE(found.color() == color.color() && found.getDictionaryKey() == color.getDictionaryKey()) << version;
  }
}

// Each line gets just one special property. If storing one of them depended on another being
// present, a drawing where they occur together would hide the loss.
TEST_F(DwgSaving, eachPropertyThatAVersionLacksComesBackWhenItIsTheOnlyOne) {
  const KvDbDictionaryPtr styles = database->getVisualStyleDictionaryId(true).safeOpenObject();
  EXPECT_EQ(openAs<KvDbEntity>(lines[1])->setColor(everything::rgb(200, 30, 20)), eOk);
  EXPECT_EQ(openAs<KvDbEntity>(lines[2])->setMaterial(database->globalMaterialId()), eOk);
  openAs<KvDbEntity>(lines[3])->setCastShadows(false);
  EXPECT_EQ(
      openAs<KvDbEntity>(lines[4])->setVisualStyle(styles->newIterator()->objectId(), KvDbEntity::kEdgeVisualStyle),
      eOk);
  // These are the newest versions for which lostIn still excuses something: vAC15 for both of its
  // cases, vAC18 for the viewport alone.
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18})
    EXPECT_TRUE(sameDrawings(database, read(file(version)), lostIn(version))) << version;
}

TEST_F(DwgSaving, aDrawingOfManyPagesComesBackInAnyOrderOfReading) {
  for (int i = 0; i < 6000; ++i) {
    const KvDbLinePtr line = KvDbLine::createObject();
    // Gives each line its own end point, for example 1.0 for i = 7 and about 1.143 for i = 8, so
    // that a mix-up of two records is noticed.
    line->setEndPoint({i / 7.0, 1, 2});
    lines.push_back(add(line));
  }
  const std::string bytes = file();
  for (const bool isBackwards : {false, true}) {
    const KvDbDatabasePtr back = isBackwards ? readPartially(bytes) : read(bytes);
    // Both rounds walk from the last line to the first. In the partially read drawing this opens
    // the objects against the order in which they were added. ASSERT ends the test at the first
    // mismatch instead of reporting thousands.
    for (auto id = lines.rbegin(); id != lines.rend(); ++id)
      ASSERT_EQ(KvDbLinePtr(in(back, *id).safeOpenObject())->endPoint(), KvDbLinePtr(id->safeOpenObject())->endPoint());
  }
}

TEST_F(DwgSaving, aDxfFileIsTheSameAfterTheWayThroughDwg) {
  // The source goes through DXF once before the loop, so whatever DXF itself drops is missing on
  // both sides and only losses on the way through DWG remain.
  const KvDbDatabasePtr first = throughFile(drawingWithEverything(services), {KvDb::kDxf});
  kvdbStoreSummaryRecord(first);
  for (const KvDb::DwgVersion version : kDwgVersions) {
    const KvDbDatabasePtr last = throughFile(throughFile(first, {KvDb::kDwg, version}), {KvDb::kDxf});
    EXPECT_TRUE(sameDrawings(first, last, [&](const auto& difference) {
      return isTimeOfSave(difference) || lostIn(version)(difference);
    })) << version;
  }
}

TEST_F(DwgSaving, summaryAndWriterComeBack) {
  const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(database);
  summary->setText1(L"Erdgeschoß");
  summary->setText8(L"план");
  summary->addCustomProperty(L"Checked by", L"R. Ames");
  kvdbPutSummaryInfo(summary);
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18, KvDb::vAC32}) {
    const KvDbDatabasePtr back = read(file(version));
    KvString value;
    EXPECT_EQ(kvdbGetSummaryInfo(back)->texts(), summary->texts());
    EXPECT_TRUE(kvdbGetSummaryInfo(back)->getCustomProperty(L"Checked by", value) && value == L"R. Ames");
    // The texts are checked for all three versions, the product name of the writer only for vAC32.
    if (version != KvDb::vAC32) continue;
    EXPECT_TRUE(back->getAppInfo()->newIterator()->record()->productName(value) && value == services.product());
  }
  EXPECT_TRUE(services.warnings.empty());
  std::string encrypted = file();
  // Patches a byte of the finished file. Reading must still succeed, with an empty summary and
  // exactly one warning; the count is reliable because the list was found empty just before.
  encrypted[0x18] = 2;
  EXPECT_TRUE(kvdbGetSummaryInfo(read(encrypted))->getText1().isEmpty());
  EXPECT_EQ(services.warnings.size(), 1u) << "saving that drawing loses its summary";
}

TEST_F(DwgSaving, aFileNamesNoReactorThatIsLeftOutWithItsOwner) {
  openAs(lines[0])->createExtensionDictionary();
  const KvDbObjectId watcher =
      openAs<KvDbDictionary>(openAs(lines[0])->extensionDictionary())->setAt(L"WATCHER", KvDbXrecord::createObject());
  // One reactor lives in the extension dictionary of lines[0], the other is independent of that
  // line. After the erasure the first must vanish from the file and the second must stay.
  for (const KvDbObjectId& reactor : {watcher, note}) openAs(lines[1])->addPersistentReactor(reactor);
  EXPECT_EQ(openAs(lines[0])->erase(), eOk);
  const KvDbDatabasePtr back = read(file(KvDb::vAC18));
  KvDbAuditInfo audit;
  back->auditDatabase(&audit);
  // A reactor that pointed to an object left out of the file would have to show up here; the next
  // check guards against dropping all reactors instead.
  EXPECT_EQ(audit.numErrors(), 0);
  EXPECT_TRUE(openAs(in(back, lines[1]))->hasPersistentReactor(in(back, note)));
}

TEST_F(DwgSaving, otherVersionsAreRefusedByName) {
  for (const auto& [version, name] : {std::pair(KvDb::vAC21, "AC1021"), {KvDb::vAC14, "AC1014"}}) {
    const std::string refusal = "DWG files of version " + std::string(name) + " are not supported";
    EXPECT_TRUE(failureOf([&, v = version] { file(v); }).starts_with(refusal));
    // The version name is the first six bytes of a file, so swapping them makes a valid file claim
    // the refused version. Reading must then give the same message as writing.
    EXPECT_TRUE(failureOf([&, n = name] { read(file().replace(0, 6, n)); }).starts_with(refusal));
  }
}

TEST_F(DwgSaving, aTextThatNoFileCanHoldIsNamed) {
  // 0x10000 is 65536 characters, one more than the 0xffff named in the assertion below, so this is
  // the shortest text that fails.
  const KvString tooLong(std::wstring(0x10000, L'x').c_str());
  database->setHYPERLINKBASE(tooLong);
  EXPECT_NE(failureOf([&] { file(); }).find("HYPERLINKBASE"), std::string::npos);
  // Without this reset the header text would be refused first again and the comments of the block
  // would never be reached.
  database->setHYPERLINKBASE(L"");
  openAs<KvDbBlockTableRecord>(door)->setComments(tooLong);
  const std::string named = KvError_WithId(eInvalidInput, door, door.objectClass()->name()).description().toUtf8();
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) EXPECT_EQ(failureOf([&] { file(version); }), named);
  asserted("units <= 0xffff");
  asserted("Invalid Execution."); // the first refusal in a process
}

// An entity that can be made to fail while a file is written. It throws before its base class has
// written anything, and only for filers that belong to a file, so other uses of dwgOutFields go on
// working while the switch is on.
struct Brittle : KvDbEntity {
  KV_DECLARE_MEMBERS(Brittle);
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    if (breaks && filer->isFile()) throw KvError(eWriteFailed);
    KvDbEntity::dwgOutFields(filer);
  }
  // Shared by all instances and outliving each test, so whoever sets it must set it back.
  static inline bool breaks = false;
};
KV_CONS_DEFINE_MEMBERS(Brittle, KvDbEntity, KvDbNewObject<Brittle>);

// Adds a folder of its own to the fixture, named by a fresh GUID so that tests running side by
// side don't meet. Member initialisers run before the constructor's body, so folderPath is ready
// when the folder is created.
struct DwgOnDisk : DwgFiles {
  DwgOnDisk() {
    std::filesystem::create_directory(folderPath);
    Brittle::rxInit();
  }
  ~DwgOnDisk() override {
    std::filesystem::remove_all(folderPath);
    // The drawing may still hold Brittle objects, so it has to go before their class is
    // unregistered. Left to the base destructor, it would go only afterwards.
    database.release();
    Brittle::rxUninit();
  }
  KvString pathOf(const char* name) const { return KvString::fromUtf8((folderPath / name).string()); }
  std::string contentOf(const char* name) const {
    // Binary mode keeps the bytes as they are; text mode would translate line ends on Windows.
    std::ifstream in(folderPath / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }
  // Counts all entries of the folder, so a temporary file left behind by a save is noticed too.
  ptrdiff_t numFiles() const { return std::distance(std::filesystem::directory_iterator(folderPath), {}); }

  const std::filesystem::path folderPath = testing::TempDir() + kvSystemServices()->generateGuid().toUtf8();
};

TEST_F(DwgOnDisk, saveGoesOnlyToTheDrawingsOwnFile) {
  // The two lengths lie on either side of a limit: 24 bytes still count as empty, 25 are looked at
  // and found not to be DWG.
  std::ofstream(folderPath / "short.dwg") << std::string(24, 'A');
  std::ofstream(folderPath / "text.dwg") << std::string(25, 'A');
  database->writeFile(pathOf("other.dwg"));
  // Written after other.dwg, which makes this the drawing's own file; a save to other.dwg is
  // therefore refused below.
  database->writeFile(pathOf("plan.dwg"), {KvDb::kDwg, KvDb::vAC15});
  const std::pair<const char*, const char*> kRefusals[] = {
      {"missing.dwg", "Can't save incrementally to an empty stream!"},
      {"short.dwg", "Can't save incrementally to an empty stream!"},
      {"text.dwg", "Can't save incrementally to a non-dwg stream!"},
      {"other.dwg", "Can't save incrementally using the specified path!"}};
  for (const auto& [name, text] : kRefusals) EXPECT_EQ(failureOf([&, n = name] { database->save(pathOf(n)); }), text);
  database->save(pathOf("plan.dwg"));
  EXPECT_EQ(contentOf("plan.dwg").substr(0, 6), "AC1032");
  // Two calls of writeFile and one save make 3; the four refused saves add nothing.
  EXPECT_EQ(database->numberOfSaves(), 3);
  // short, text, other and plan: the refused save has not created missing.dwg.
  EXPECT_EQ(numFiles(), 4);
}

TEST_F(DwgOnDisk, saveDoesNotReplaceWhatSomebodyElseHasSaved) {
  const KvString plan = pathOf("plan.dwg");
  const auto copyFile = [&](const char* from, const char* to) {
    std::filesystem::copy_file(folderPath / from, folderPath / to, std::filesystem::copy_options::overwrite_existing);
  };
  for (const KvDb::DwgVersion version : kDwgVersions) {
    SCOPED_TRACE(version);
    database->writeFile(plan, {KvDb::kDwg, version});
    const KvDbDatabasePtr first = services.readFile(plan), second = services.readFile(plan, false, true);
    const KvInt32 numSaves = first->numberOfSaves();
    second->save(plan);
    const std::string saved = contentOf("plan.dwg");
    // Both drawings came from the same file, but second has saved since, so first would overwrite
    // work it has never seen. The refusal must leave the file and the count of saves as they were.
    EXPECT_THROW(first->save(plan), KvError);
    EXPECT_TRUE(contentOf("plan.dwg") == saved);
    EXPECT_EQ(first->numberOfSaves(), numSaves);
    copyFile("plan.dwg", "older.dwg");
    second->writeFile(pathOf("backup.dwg"));
    // writeFile has made backup.dwg the drawing's file, so the name must be set back before a save
    // to plan.dwg can be accepted.
    second->setFilename(plan);
    copyFile("older.dwg", "plan.dwg"); // has a new date
    EXPECT_NO_THROW(second->save(plan));
    copyFile("older.dwg", "plan.dwg"); // has another state
    // The state in older.dwg was written by second itself, yet it is refused: the save just before
    // has replaced it as the known state.
    EXPECT_THROW(second->save(plan), KvError);
    first->writeFile(pathOf("new.dwg")); // and then it takes the place of the other
    std::filesystem::rename(folderPath / "new.dwg", folderPath / "plan.dwg");
    first->setFilename(plan);
    // Accepted although first was refused earlier, because the file at this path is now one that
    // first has written. What counts is the content, not the path.
    EXPECT_NO_THROW(first->save(plan));
    std::filesystem::rename(folderPath / "plan.dwg", folderPath / "moved.dwg");
    first->setFilename(pathOf("moved.dwg"));
    EXPECT_NO_THROW(first->save(pathOf("moved.dwg")));
    first->writeFile(plan);
    EXPECT_NO_THROW(first->save(plan));
    for (const char* from : {"older.dwg", "plan.dwg"}) { // others, and its own
      copyFile(from, "copy.dwg");
      first->setFilename(pathOf("copy.dwg"));
      // No failure is expected just for the copy of plan.dwg, which first saved last; older.dwg
      // holds the state of second. The std::string makes this a comparison of text, not of
      // pointers.
      EXPECT_EQ(failureOf([&] { first->save(pathOf("copy.dwg")); }).empty(), from == std::string("plan.dwg"));
    }
    std::filesystem::remove(folderPath / "copy.dwg");
  }
}

TEST_F(DwgOnDisk, saveKnowsEveryFileThatTheDrawingHasWrittenSinceItsOwn) {
  const auto replaceBy = [&](const char* name) {
    std::filesystem::copy_file(folderPath / name, folderPath / "plan.dwg",
                               std::filesystem::copy_options::overwrite_existing);
  };
  database->writeFile(pathOf("plan.dwg"));
  const KvDbDatabasePtr drawing = services.readFile(pathOf("plan.dwg"));
  for (const char* name : {"first.dwg", "second.dwg", "export.dxf"})
    drawing->writeFile(pathOf(name), {std::string_view(name).ends_with("dwg") ? KvDb::kDwg : KvDb::kDxf});
  drawing->setFilename(pathOf("plan.dwg"));
  replaceBy("first.dwg");
  // first.dwg is accepted though two more files were written after it: each file written since the
  // drawing's own one is known.
  EXPECT_NO_THROW(drawing->save(pathOf("plan.dwg")));
  // The successful save starts afresh, so the files written before it are now outdated and
  // refused.
  for (const char* older : {"first.dwg", "second.dwg"}) {
    replaceBy(older);
    EXPECT_THROW(drawing->save(pathOf("plan.dwg")), KvError) << older;
  }
}

// Its application services and its events are for the application's own drawings.
TEST_F(DwgOnDisk, applicationsSeeNoDrawingThatTheLibraryMakesForItself) {
  struct Listener : KvStaticRxObject<KvRxEventReactor> {
    void databaseConstructed(KvDbDatabase* drawing) override { made += drawing->appServices() == own ? "own " : "? "; }
    void databaseToBeDestroyed(KvDbDatabase*) override { made += "gone "; }
    const KvDbHostAppServices* own;
    std::string made;
  } listener;
  listener.own = &services;
  database->writeFile(pathOf("plan.dwg"));
  kvrxEvent()->addReactor(&listener);
  EXPECT_NO_THROW(database->save(pathOf("plan.dwg")));
  EXPECT_NO_THROW(fileOf(database, {KvDb::kDxf, KvDb::vAC12}));
  // Neither the save nor the export to the old DXF version may announce a drawing, not even one
  // marked with "? " for foreign services.
  EXPECT_EQ(listener.made, "");
  const auto stream =
      kvSystemServices()->openFile(pathOf("plan.dwg"), Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
  // The returned drawing is dropped at the end of this statement, which gives both events. They
  // also prove that the listener was working when it heard nothing above.
  services.recoverFile(stream);
  EXPECT_EQ(listener.made, "own gone ");
  // The listener is a local object, so it must be taken off the list before it goes out of scope.
  kvrxEvent()->removeReactor(&listener);
}

TEST_F(DwgOnDisk, aRecoveredDrawingIsSavedOverItsDamagedFile) {
  database->writeFile(pathOf("plan.dwg"));
  // Cuts off the last 512 bytes, enough for readFile to refuse the file while recoverFile still
  // gets a drawing out of it.
  std::filesystem::resize_file(folderPath / "plan.dwg", std::filesystem::file_size(folderPath / "plan.dwg") - 0x200);
  const auto stream =
      kvSystemServices()->openFile(pathOf("plan.dwg"), Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
  const KvDbDatabasePtr recovered = services.recoverFile(stream);
  EXPECT_THROW(services.readFile(pathOf("plan.dwg")), KvError);
  recovered->save(pathOf("plan.dwg"));
  EXPECT_NO_THROW(services.readFile(pathOf("plan.dwg")));
}

TEST_F(DwgOnDisk, aSaveThatFailsLeavesFileAndDrawingWhole) {
  // The line added after it means that the failure comes with part of the drawing still to be
  // written.
  add(Brittle::createObject(), door);
  add(KvDbLine::createObject(), door);
  database->writeFile(pathOf("plan.dwg"));
  const std::string old = contentOf("plan.dwg");
  const DrawingImage before(database);
  Brittle::breaks = true;
  EXPECT_THROW(database->save(pathOf("plan.dwg")), KvError);
  EXPECT_THROW(database->writeFile(pathOf("plan.dwg"), {KvDb::kDwg, KvDb::vAC15}), KvError);
  Brittle::breaks = false;
  EXPECT_EQ(asserted("false"), 1);
  EXPECT_TRUE(contentOf("plan.dwg") == old && numFiles() == 1);
  // No excuse is passed, so a failed save may not even change the time of the last save.
  EXPECT_TRUE(sameDrawings(before, DrawingImage(database)));
  file(KvDb::vAC15);
  // The message is evaluated only when the check fails, and then the list has at least one
  // element.
  EXPECT_TRUE(services.warnings.empty()) << services.warnings[0].second.toUtf8();
}

TEST_F(DwgOnDisk, aPartlyOpenedDrawingIsChangedAndSavedOverItsOwnFile) {
  for (const KvDb::DwgVersion version : kDwgVersions) {
    database->writeFile(pathOf("plan.dwg"), {KvDb::kDwg, version});
    const KvDbDatabasePtr partial = services.readFile(pathOf("plan.dwg"), false, true);
    // The same change is made in both drawings, so that database can serve as the expected result.
    // The version in the coordinate makes it a real change in every round.
    for (KvDbDatabase* drawing : {partial.get(), database.get()})
      openAs<KvDbLine>(in(drawing, lines[3]))->setStartPoint({double(version), 0, 0});
    partial->save(pathOf("plan.dwg"));
    EXPECT_FALSE(partial->isPartiallyOpened());
    EXPECT_TRUE(sameDrawings(database, services.readFile(pathOf("plan.dwg")), [&](const auto& difference) {
      return isTimeOfSave(difference) || lostIn(version)(difference);
    })) << version;
  }
}

TEST_F(DwgSaving, saveReplacesAllThatItsStreamHeld) {
  const auto stream = streamOf(file(KvDb::vAC15));
  const KvUInt64 longer = stream->length();
  services.readFile(stream.get(), false, true)->save(stream.get());
  // The new content is shorter than the old, so without truncation the tail of the vAC15 file
  // would remain behind it.
  EXPECT_LT(stream->length(), longer);
  EXPECT_EQ(services.readFile(stream.get())->originalFileVersion(), KvDb::vAC32);
}

TEST_F(DwgSaving, sectionsThatNobodyUnderstandsStayInTheirVersion) {
  const auto namesBulkData = [&](KvDbDatabase* drawing) {
    return KvDbSystemInternals::getImpl(in(drawing, lines[0]).safeOpenObject())->isHasDsData();
  };
  for (const KvDbObjectId& id : {lines[0], database->currentLayoutId()}) // the layout loses no more than a thumbnail
    KvDbSystemInternals::getImpl(openAs(id))->setHasDsData(true);
  FileParts parts(file(KvDb::vAC27));
  EXPECT_FALSE(namesBulkData(read(parts.file()))) << "that file has none";
  // Empties the list as it checks it, so the counts further down start from zero.
  EXPECT_EQ(std::exchange(services.warnings, {}).size(), 1u);
  KvDwgBytes& record = parts.recordOf(lines[0]);
  KvStaticRxObject<KvDbFilerController> controller;
  controller.setDatabase(database);
  controller.setDwgVer(KvDb::vAC27);
  // Read before the record is cleared, since the rewritten record needs the same type.
  const KvUInt16 type = parts.headOf(record).type;
  record.clear();
  // Writes the line's record directly, with its mark for bulk data, which writing the whole file
  // had left out. Together with the sections added below, this makes a file that really has such
  // data.
  KvDwgFileWriter(controller).writeRecord(openAs(lines[0]), type, record);
  parts.sections[KvDwgSection::kBulkData] = KvDwgBytes(40000, 7);
  parts.sections[KvDwgSection::kVbaProject] = {1, 2, 3};

  const KvDbDatabasePtr drawing = read(parts.file());
  const auto stream = streamOf("");
  drawing->save(stream.get());
  const auto saved = KvDwgContainer::open(stream.get());
  // Other saves in these tests move to vAC32. This one keeps the version and must carry both
  // sections over byte for byte.
  EXPECT_EQ(saved->head().version, KvDb::vAC27);
  for (const KvDwgSection section : {KvDwgSection::kBulkData, KvDwgSection::kVbaProject})
    EXPECT_EQ(saved->whole(section), parts.sections[section]);
  EXPECT_TRUE(namesBulkData(services.readFile(stream.get())) && services.warnings.empty());

  EXPECT_FALSE(namesBulkData(throughFile(drawing, {KvDb::kDwg, KvDb::vAC32})));
  // The mark is dropped only in the converted file; the drawing in memory keeps it and can still
  // be saved in its own version.
  EXPECT_TRUE(namesBulkData(drawing));
  EXPECT_EQ(services.warnings.size(), 2u);
  fileOf(drawing, {KvDb::kDxf, KvDb::vAC27});
  // The conversion gave two warnings and the DXF export gives two more, although it names the same
  // version: here the format loses the sections.
  EXPECT_EQ(services.warnings.size(), 4u);

  const KvDbObjectId copy = openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())
                                ->appendKvDbEntity(KvDbEntityPtr(in(drawing, lines[0]).safeOpenObject()->clone()));
  const KvDbDatabasePtr back = throughFile(drawing, {KvDb::kDwg, KvDb::vAC27});
  // The clone takes over the mark of its source, but the bulk data were made before it existed.
  // Only the copy loses the mark, with one more warning, while the original keeps it.
  EXPECT_FALSE(KvDbSystemInternals::getImpl(in(back, copy).safeOpenObject())->isHasDsData());
  EXPECT_TRUE(namesBulkData(back) && services.warnings.size() == 5) << "the bulk data do not know the copy";
  EXPECT_GE(services.warnings.back().second.find(L"is a copy and has no shape"), 0);
}

} // namespace
