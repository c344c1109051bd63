// The list of files on which a drawing depends.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbDictionary.h"
#include "DbSetPlotSettingsPE.h"
#include "DbTextStyleTableRecord.h"
#include "Files.h"
#include "Files/FileDependencyList.h"
#include "KvPath.h"
#include "KvRxDictionary.h"
#include "KvRxSystemServices.h"
#include "TestDrawing.h"
#include <filesystem>
#include <fstream>
#include <thread>

namespace {

using Counts = std::map<std::string, int>;
using Names = std::vector<std::string>;

// Each test works in a folder of its own, named by a new GUID. The drawing gets a file name in
// that folder, so relative names such as a.png are found beside it.
class NeededFiles : public TestDrawing {
protected:
  NeededFiles() {
    std::filesystem::create_directory(folder);
    database->setFilename(pathOf("plan.dwg"));
    // The standard text style must not name a font file, or its entry would turn up in the counts
    // that the tests expect.
    openAs<KvDbTextStyleTableRecord>(database->getTextStyleStandardId())->setFileName(L"");
  }
  ~NeededFiles() override { std::filesystem::remove_all(folder); }

  KvString pathOf(const std::string& name) const { return kvFromNativePath((folder / name).c_str()); }
  // The temporary stream is closed at the end of the statement, so the text is on disk before the
  // next call looks at the file.
  void write(const std::string& name, const std::string& text) { std::ofstream(folder / name) << text; }
  // Adds a block that stands for an external reference. Its path is kept as given, mostly
  // relative, and the file need not exist. The entry in the list comes from adding the record, not
  // from a call to the list.
  static KvDbObjectId attach(KvDbDatabase* host, const KvChar* name, const KvString& path) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
    block->setName(name);
    block->setPathName(path);
    implOf<KvDbBlockTableRecordImpl>(block)->setFlag(KvDbBlockTableRecordImpl::kFromXref, true);
    return openAs<KvDbSymbolTable>(host->getBlockTableId())->add(block);
  }
  // Each name in shown becomes a reference to a drawing beside this one: b leads to b.dwg. Files
  // that do not exist, or refer back to this drawing, are allowed.
  void writeDrawing(const std::string& name, std::initializer_list<const KvChar*> shown) {
    const KvDbDatabasePtr drawing = services.createDatabase();
    for (const KvChar* other : shown) attach(drawing, other, KvString(other) + L".dwg");
    drawing->writeFile(pathOf(name), {});
  }
  // Maps feature and name to the number of references, as in "Acad:Image a.png" to 1. An entry
  // with no references left must be missing from the map, not be there with 0.
  static Counts countsOf(const KvDbDatabase* drawing) {
    Counts counts;
    for (const KvFileDependencyInfoPtr& file : KvDbDrawingFileList::of(drawing).fileList().ownEntries())
      counts[(file->feature + L" " + file->fullFileName).toUtf8()] = file->referenceCount;
    return counts;
  }
  Names walk(const KvChar* feature, bool modifiedOnly, bool affectsGraphicsOnly, bool tree) {
    Names names;
    list->startIteration(feature, modifiedOnly, affectsGraphicsOnly, tree);
    // Index 0 ends the walk, so no entry may have it.
    while (const KvUInt32 index = list->nextIndex()) {
      KvFileDependencyInfoPtr file;
      EXPECT_EQ(list->entryByIndex(index, file, true), eOk);
      // Indices above 0x10000 belong to entries copied from nested drawings; the plus sign makes
      // them visible in the expected names.
      names.push_back((index > 0x10000 ? "+" : "") + file->fileName.toUtf8());
    }
    return names;
  }

  const std::filesystem::path folder = testing::TempDir() + kvSystemServices()->generateGuid().toUtf8();
  KvFileDependencyManagerPtr list = database->fileDependencyManager();
  KvFileDependencyInfoPtr info;
};

TEST_F(NeededFiles, entriesCountTheirHolders) {
  const KvUInt32 index = list->addEntry(L"Acad:Image", L"a.png");
  EXPECT_EQ(list->addEntry(L"Acad:Image", L"a.png"), index);
  EXPECT_EQ(list->addEntry(L"Acad:Image", L"a.png", false, true), index);
  // An index raised by 0x10000 still reaches the entry. The first two additions counted, the third
  // with its last argument true did not, so one release leaves 2 - 1 = 1.
  EXPECT_EQ(list->releaseByIndex(index + 0x10000), eOk);
  EXPECT_EQ(countsOf(database), (Counts{{"Acad:Image a.png", 1}}));
  KvSmartPtr<KvRxDictionary> features;
  list->collectFeatures(features);
  EXPECT_TRUE(features->has(L"Acad:Image"));
  EXPECT_EQ(list->releaseByName(L"Acad:Image", L"a.png"), eOk);
  // With its last reference the entry is gone, and the name and the index fail with different
  // codes.
  EXPECT_EQ(list->releaseByName(L"Acad:Image", L"a.png"), 26);
  EXPECT_EQ(list->releaseByIndex(index), 28);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(list->addEntry(L"Acad:Image", L"a.png"), index);
  // The argument true drops all three references at once.
  EXPECT_EQ(list->releaseByIndex(index, true), eOk);
  EXPECT_EQ(countsOf(database), Counts());
}

TEST_F(NeededFiles, areLookedForAndSeenToChange) {
  write("a.png", "one");
  write("b.png", "two");
  const KvUInt32 a = list->addEntry(L"Acad:Image", L"a.png", true), lost = list->addEntry(L"Acad:Image", L"lost.png");
  list->addEntry(L"Other", L"b.png");
  // There are three entries, but lost.png has no file and is not counted.
  EXPECT_EQ(list->liveEntryCount(), 2u);
  EXPECT_EQ(list->entryByIndex(lost, info), 28);
  EXPECT_EQ(list->refreshByName(L"Acad:Image", L"a.png"), eOk);
  // Refreshing recorded the present state of a.png. b.png was never refreshed and therefore counts
  // as modified; lost.png is not listed at all.
  EXPECT_EQ(walk(L"", true, false, false), Names{"b.png"});
  EXPECT_EQ(walk(L"", false, true, false), Names{"a.png"});
  EXPECT_EQ(walk(L"Other", false, false, false), Names{"b.png"});
  ASSERT_EQ(list->entryByIndex(a, info), eOk);
  EXPECT_FALSE(info->isModified);
  // The new text has 6 bytes instead of 3, so the change shows in the size even if both writes
  // fall into one tick of the file's clock. The entry is compared with the disk each time it is
  // asked for.
  write("a.png", "longer");
  ASSERT_EQ(list->entryByIndex(a, info), eOk);
  EXPECT_TRUE(info->isModified);
  EXPECT_EQ(info->fileSize, 6u);

  list->addEntry(L"Other", L"a.png");
  database = nullptr; // the list must remain usable without its drawing
  EXPECT_EQ(list->entryByName(L"Other", L"a.png", info), 26);
}

TEST_F(NeededFiles, ofObjectsFollowEveryChangeAndItsUndo) {
  KvDbObjectId site, style;
  const KvDbObjectId layout = openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->getLayoutId();
  // The first state is the empty list before any step, so there is one state more than there are
  // undo records.
  std::vector<Counts> states{{}};
  // Makes one change in an undo record of its own. The state is stored only after the change, so
  // during it states.back() is still the state before.
  const auto step = [&](const Counts& expected, auto change) {
    database->startUndoRecord();
    change();
    EXPECT_EQ(countsOf(database), expected) << states.size();
    states.push_back(expected);
  };
  step({{"Acad:XRef a.dwg", 1}}, [&] { site = attach(database, L"Site", L"a.dwg"); });
  step({{"Acad:XRef a.dwg", 2}}, [&] {
    const KvDbBlockTableRecordPtr copy = openAs(site)->clone();
    copy->setName(L"Copy");
    openAs<KvDbSymbolTable>(database->getBlockTableId())->add(copy);
  });
  // The copy still holds a.dwg, so only one of its two references moves to b.dwg. The name c.dwg
  // counts at once inside the transaction and must vanish when that is aborted.
  step({{"Acad:XRef a.dwg", 1}, {"Acad:XRef b.dwg", 1}}, [&] {
    database->startTransaction();
    openAs<KvDbBlockTableRecord>(site)->setPathName(L"c.dwg");
    EXPECT_EQ(countsOf(database).count("Acad:XRef c.dwg"), 1u);
    database->abortTransaction();
    EXPECT_EQ(countsOf(database), states.back());
    openAs<KvDbBlockTableRecord>(site)->setPathName(L"b.dwg");
  });
  step({{"Acad:XRef a.dwg", 1}}, [&] { EXPECT_EQ(openAs(site)->erase(), eOk); });
  // The font named without an extension is listed as romans.shx. One style can hold two entries,
  // one for each of its fonts.
  step({{"Acad:XRef a.dwg", 1}, {"Acad:Text romans.shx", 1}, {"Acad:Text big.shx", 1}}, [&] {
    style = addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"Notes");
    openAs<KvDbTextStyleTableRecord>(style)->setFileName(L"romans");
    openAs<KvDbTextStyleTableRecord>(style)->setBigFontFileName(L"big.shx");
  });
  // Erasing the style releases both of its fonts, while the layout's plot settings add a device
  // and a style sheet.
  step({{"Acad:XRef a.dwg", 1}, {"Acad:PlotConfig A0.PC3", 1}, {"Acad:PlotStyle mono.ctb", 1}}, [&] {
    EXPECT_EQ(openAs(style)->erase(), eOk);
    const KvSmartPtr<KvDbPlotSettings> setup = openAs(layout);
    EXPECT_EQ(KvDbSetPlotSettingsPE::cast(setup)->setPlotCfgName(setup, L"A0.PC3"), eOk);
    EXPECT_EQ(KvDbSetPlotSettingsPE::cast(setup)->setStyleSheet(setup, L"mono.ctb"), eOk);
  });
  expectUndoneAndRedone(states, [&] { return countsOf(database); });
  // The second trip saves a drawing that was itself read from a file. References counted both from
  // the stored list and from the objects would show as 2 here.
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    EXPECT_EQ(countsOf(throughFile(throughFile(database, {type}), {type})), states.back());
}

TEST_F(NeededFiles, ofAHostsClassAreCountedOnce) {
  KvDb::FileDependency image(L"Acad:Image");
  // Without a drawing the name is only remembered; the reference is counted when the object is
  // closed into the database, and closing it twice counts once.
  image.setFileName(L"a.png", nullptr, true);
  for (int i = 0; i < 2; ++i) image.subClose(database);
  KvDb::FileDependency copy = image;
  copy.setFileName(L"b.png", database, true);
  EXPECT_EQ(countsOf(database), (Counts{{"Acad:Image a.png", 1}, {"Acad:Image b.png", 1}}));
  // Assignment gives the copy another file. After it is closed, b.png has lost its only holder and
  // a.png has two.
  copy = image;
  copy.subClose(database);
  EXPECT_EQ(countsOf(database), (Counts{{"Acad:Image a.png", 2}}));
  copy.subErase(true, database);
  // Closing an erased object must not count its file again; only taking back the erasure does.
  copy.subClose(database);
  EXPECT_EQ(countsOf(database), (Counts{{"Acad:Image a.png", 1}}));
  copy.subErase(false, database);
  EXPECT_EQ(countsOf(database), (Counts{{"Acad:Image a.png", 2}}));
}

TEST_F(NeededFiles, comeBackFromDwgFilesWithWhatWasKnownOfThem) {
  for (const KvDb::DwgVersion version : {KvDb::vAC18, KvDb::vAC32}) {
    writeDrawing("site.dwg", {});
    // The drawing is used in both passes, so the reference is attached only in the first. The
    // images add up: 2 in the first pass, 4 in the second.
    if (version == KvDb::vAC18) attach(database, L"Site", L"site.dwg");
    // The name mixes a Western and a Cyrillic letter, which neither code page 1252 nor 1251 can
    // hold together.
    for (int i = 0; i < 2; ++i) list->addEntry(L"Acad:Image", L"\u00E4\u0416.png");
    // This records the state of site.dwg that goes into the saved list; the drawing read below
    // compares the file with it.
    ASSERT_EQ(list->refreshByName(L"Acad:XRef", L"site.dwg"), eOk);
    database->writeFile(pathOf("plan.dwg"), {KvDb::kDwg, version});

    const KvDbDatabasePtr read = services.readFile(pathOf("plan.dwg"), false, true);
    EXPECT_EQ(countsOf(read), countsOf(database));
    ASSERT_EQ(read->fileDependencyManager()->entryByName(L"Acad:XRef", L"site.dwg", info), eOk);
    EXPECT_FALSE(info->isModified);
    EXPECT_EQ(info->fingerprintGuid, services.readFile(pathOf("site.dwg"))->getFINGERPRINTGUID());
    // A new drawing under the old name has to be noticed. This must come after the checks above,
    // which need the file as it was recorded.
    writeDrawing("site.dwg", {});
    EXPECT_EQ(read->fileDependencyManager()->entryByName(L"Acad:XRef", L"site.dwg", info), eOk);
    EXPECT_TRUE(info->isModified);
    // Replaces a reference that was read from the file.
    read->fileDependencyManager()->addEntry(L"Acad:Image", L"\u00E4\u0416.png");
    // "Acad:Image" sorts before "Acad:XRef", so begin() is the image. Its stored count of 2 or 4
    // is replaced by 1 rather than raised to 3 or 5.
    EXPECT_EQ(countsOf(read).begin()->second, 1);
  }
}

TEST_F(NeededFiles, thatAreMissingHereStayInSavedDrawings) {
  const KvDbObjectId lost = attach(database, L"lost", L"lost.dwg");
  for (int i = 0; i < 2; ++i) list->addEntry(L"Acad:Image", L"lost.png");
  const Counts before = countsOf(database);
  EXPECT_EQ(list->liveEntryCount(), 0u);
  const KvDbDatabasePtr read = throughFile(database, {});
  EXPECT_EQ(read->fileDependencyManager()->liveEntryCount(), 0u);
  // Two trips through a file show that a list that was only read is also written again in full.
  EXPECT_EQ(countsOf(throughFile(read, {})), before);

  EXPECT_EQ(openAs(lost)->erase(), eOk);
  // The call reports that the file is not found, yet it takes away one of the two references.
  EXPECT_EQ(list->releaseByName(L"Acad:Image", L"lost.png"), eKeyNotFound);
  EXPECT_EQ(countsOf(database), (Counts{{"Acad:Image lost.png", 1}}));
}

TEST_F(NeededFiles, areWalkedThroughDrawingsThatShowEachOther) {
  writeDrawing("a.dwg", {L"b", L"plan"});
  writeDrawing("b.dwg", {L"a", L"b", L"lost"});
  writeDrawing("c.dwg", {L"a"});
  attach(database, L"a", L"a.dwg");
  attach(database, L"c", L"c.dwg");
  // The drawing itself must be on disk, because a.dwg refers to it and missing files, such as
  // lost.dwg, are left out of the walk.
  database->writeFile(pathOf("plan.dwg"), {});
  // Nested files follow the drawing that shows them. b.dwg leads back to a.dwg and to itself, and
  // c.dwg to a.dwg, but each file is listed once, so the walk ends.
  const Names all{"a.dwg", "+b.dwg", "+plan.dwg", "c.dwg"};
  EXPECT_EQ(walk(L"Acad:XRef", false, false, true), all);
  // A second walk must not add the copied entries again.
  EXPECT_EQ(walk(L"Acad:XRef", false, false, true).size(), all.size());
  EXPECT_EQ(walk(L"", false, false, false), (Names{"a.dwg", "c.dwg"}));
  attach(database, L"b", L"b.dwg"); // so it is no longer a copied entry
  list->dropNestedEntries();
  EXPECT_EQ(list->liveEntryCount(), 3u);
  writeDrawing("d.dwg", {});
  writeDrawing("c.dwg", {L"d"});
  // b.dwg is now an entry of the drawing itself: it has no plus sign and stands last, where it was
  // attached. The changed c.dwg is read again and brings d.dwg.
  EXPECT_EQ(walk(L"Acad:XRef", false, false, true), (Names{"a.dwg", "+plan.dwg", "c.dwg", "+d.dwg", "b.dwg"}));
}

TEST_F(NeededFiles, getOneEntryFromSeveralThreads) {
  write("a.png", "one");
  write("b.png", "two");
  list->addEntry(L"Other", L"a.png");
  list->addEntry(L"Other", L"b.png");
  // Both threads add to the same two entries and walk the list at the same time. Each walk must
  // see both names, so one thread may not move the other's position.
  const auto add = [&] {
    for (int i = 0; i < 200; ++i) {
      list->addEntry(L"Acad:Image", i % 2 ? L"a.png" : L"b.png");
      EXPECT_EQ(walk(L"Other", false, false, false), (Names{"a.png", "b.png"}));
      list->endIteration();
    }
  };
  std::thread other(add);
  add();
  other.join();
  // Each thread adds each image 100 times, so a lost update would leave less than 200. The counts
  // may be read only after the join.
  EXPECT_EQ(countsOf(database),
            (Counts{{"Acad:Image a.png", 200}, {"Acad:Image b.png", 200}, {"Other a.png", 1}, {"Other b.png", 1}}));
}

} // namespace
