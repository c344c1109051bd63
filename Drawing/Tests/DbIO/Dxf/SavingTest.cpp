// The frame of a save: it changes nothing, tells what it leaves out, and fails without harm.
#include "DbDimStyleTable.h"
#include "DbLine.h"
#include "DbLinetypeTableRecord.h"
#include "DbMlineStyle.h"
#include "DbRegAppTable.h"
#include "DbSymUtl.h"
#include "DbTextStyleTableRecord.h"
#include "DrawingWithEverything.h"
#include "KvRxSystemServices.h"
#include "RxEvent.h"
#include "SameDrawings.h"
#include "TestDxf.h"
#include <filesystem>
#include <fstream>

namespace {

// Tests saving to DXF and DWG: what a save must leave as it was, what it reports as lost, and what
// is left after a failure. DxfSaving adds a folder of its own to DxfFiles, for the tests that go
// through writeFile() with a name. Others save through fileOf() or throughFile() and look at
// warnings(), which empties the list, so the order of those calls matters. Unwritable is an
// xrecord that throws as soon as its fields are asked for, which makes a save fail halfway, and
// FileDiary notes the events of loads and saves.
class Unwritable : public KvDbXrecord {
public:
  KV_DECLARE_MEMBERS(Unwritable);
  void dxfOutFields(KvDbDxfFiler*) const override { throw KvError(eInvalidInput); }
};
KV_DB_DEFINE_CLASS(Unwritable, KvDbXrecord, "UNWRITABLE", "Tests");

// Listens for as long as it lives, so its scope decides which events are noted. The database is
// ignored: events of different drawings land in the same text, in the order in which they were
// sent.
struct FileDiary : KvStaticRxObject<KvRxEventReactor> {
  FileDiary() { kvrxEvent()->addReactor(this); }
  ~FileDiary() override { kvrxEvent()->removeReactor(this); }
// The stringised parameter is both the method's name and the word noted, so the two cannot differ.
#define HEARS(name)                                                                                                    \
  void name(KvDbDatabase*) override { text += #name " "; }
  HEARS(beginDxfIn)
  HEARS(dxfInComplete)
  HEARS(abortDxfIn)
  HEARS(beginDxfOut)
  HEARS(dxfOutComplete)
  HEARS(abortDxfOut)
#undef HEARS
  std::string text;
};

// Gives each test a folder with a fresh GUID as its name, so tests that run side by side never
// share a plan.dxf. The folder goes with the test, along with whatever a save left in it.
class DxfSaving : public DxfFiles {
protected:
  DxfSaving() {
    Unwritable::rxInit();
    std::filesystem::create_directories(folder);
  }
  ~DxfSaving() override {
    // The database may still own an Unwritable, so it has to go before the class is unregistered.
    // The base class would let go of it only after this destructor.
    database.release();
    Unwritable::rxUninit();
    std::filesystem::remove_all(folder);
  }
  // Reads in binary mode, so that line ends count when two states of the file are compared. A file
  // that cannot be opened gives an empty string.
  std::string content() const {
    std::ostringstream bytes;
    bytes << std::ifstream(folder / "plan.dxf", std::ios::binary).rdbuf();
    return bytes.str();
  }
  // Has to stay declared before path, which is built from it: members are initialised in the order
  // of their declaration.
  const std::filesystem::path folder =
      std::filesystem::path(testing::TempDir()) / kvSystemServices()->generateGuid().toUtf8();
  const KvString path = KvString::fromUtf8((folder / "plan.dxf").string());
};

} // namespace

// Saves a drawing that has steps to undo as well as one to redo, and checks that both directions
// still work afterwards. A save that recorded its own changes, or dropped the redo step, would
// show in the last lines.
TEST_F(DxfSaving, changesNeitherTheDrawingNorItsHistory) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  const KvDbObjectId wall = entitiesOf(drawing->getModelSpaceId()).at(0)->objectId();
  const DrawingImage first(drawing);
  for (const int color : {2, 3}) {
    drawing->startUndoRecord();
    EXPECT_EQ(openAs<KvDbEntity>(wall)->setColorIndex(static_cast<KvUInt16>(color)), eOk);
  }
  // No new undo record is started here, so the line belongs to the same step as colour 3. The one
  // undo below takes back both and leaves colour 2.
  const KvDbObjectId undone =
      openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->appendKvDbEntity(KvDbLine::createObject());
  drawing->undo();
  const DrawingImage before(drawing);
  for (const KvDb::DwgVersion version : kDxfVersions) {
    fileOf(drawing, {KvDb::kDxf, version});
    EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing), isTimeOfSave)) << version;
    // The version asked for is remembered as that of the last save only. The drawing in memory
    // keeps the current version, however old the file is.
    EXPECT_EQ(drawing->lastSavedAsVersion(), version);
    EXPECT_EQ(drawing->version(), KvDb::kDHL_CURRENT);
  }
  // Each pass of the loop counts as one save, so this number has to follow the length of
  // kDxfVersions.
  EXPECT_EQ(drawing->numberOfSaves(), 7);
  // Brings back colour 3 and the line together. Of the two undos further down, the first takes
  // that step back again and the second the step with colour 2, which leads to the image taken
  // first.
  drawing->redo();
  EXPECT_EQ(openAs<KvDbEntity>(wall, KvDb::kForRead)->colorIndex(), 3);
  EXPECT_FALSE(undone.isErased());
  drawing->undo();
  drawing->undo();
  EXPECT_TRUE(sameDrawings(first, DrawingImage(drawing), isTimeOfSave));
}

// Saves while the block and the polyline are still held open for writing, once with undo recording
// off and once inside a transaction. The file must contain the polyline all the same, and the open
// pointers must stay usable.
TEST_F(DxfSaving, takesWhatIsStillOpenAlsoInATransactionAndWithoutUndo) {
  for (const bool isInTransaction : {false, true}) {
    const KvDbDatabasePtr drawing = services.createDatabase();
    if (isInTransaction) drawing->startTransaction();
    if (!isInTransaction) drawing->disableUndoRecording(true);
    const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
    const KvDbPolylinePtr polyline = KvDbPolyline::createObject();
    polyline->addVertex({1, 2});
    model->appendKvDbEntity(polyline);
    EXPECT_EQ(kindsIn(throughFile(drawing, {KvDb::kDxf})->getModelSpaceId()), "LWPOLYLINE");
    // The oldest version gets the outline as POLYLINE. This is a matter of the file only: the
    // check below still finds the very same object in the model space.
    EXPECT_EQ(kindsIn(throughFile(drawing, {KvDb::kDxf, KvDb::vAC12})->getModelSpaceId()), "POLYLINE");
    polyline->addVertex({3, 4}); // still the drawing's, and open
    EXPECT_EQ(entitiesOf(drawing->getModelSpaceId()).at(0), polyline);
    if (!isInTransaction) continue;
    // Takes the polyline back out, which also shows that the saves before it neither ended the
    // transaction nor made its changes permanent.
    drawing->abortTransaction();
    EXPECT_EQ(kindsIn(drawing->getModelSpaceId()), "");
  }
}

// The polyline does not record undo, so a conversion made in memory for the oldest version could
// not be taken back through its undo records. After each save its id must still open the same
// object.
TEST_F(DxfSaving, convertsNothingForGoodInOpenObjectsWithoutUndoRecording) {
  const KvDbBlockTableRecordPtr model = openAs<KvDbBlockTableRecord>(database->getModelSpaceId());
  const KvDbPolylinePtr polyline = KvDbPolyline::createObject();
  polyline->addVertex({1, 2});
  polyline->disableUndoRecording(true);
  model->appendKvDbEntity(polyline);
  const KvDbObjectId line = model->appendKvDbEntity(KvDbLine::createObject());
  for (const bool isSwapped : {false, false, true}) { // the first save also leaves the recording off
    // From here on the polyline has the id that was the line's. The check asks for the id anew, so
    // it holds with and without the swap.
    if (isSwapped) polyline->swapIdWith(line);
    fileOf(database, {KvDb::kDxf, KvDb::vAC12});
    EXPECT_EQ(polyline->objectId().openObject(), polyline) << isSwapped;
  }
}

// Two xrecords without an owner give one message, since the message names the class and not the
// object.
TEST_F(DxfSaving, tellsOfObjectsThatNobodyOwns) {
  for (int i = 0; i < 2; ++i) database->addKvDbObject(KvDbXrecord::createObject());
  fileOf(database, {KvDb::kDxf});
  EXPECT_EQ(warnings(), "Objects of the class AcDbXrecord have no place in the file, and were left out\n");
}

// Covers losses that must stay silent: what a new drawing has and the oldest version lacks, an
// empty dictionary without an owner, and what a drawing from a bare file gains on its way through
// old and new versions.
TEST_F(DxfSaving, tellsNothingWhereNothingIsLost) {
  fileOf(database, {KvDb::kDxf, KvDb::vAC12});
  database->addKvDbObject(KvDbDictionary::createObject());
  fileOf(database, {KvDb::kDxf});
  const KvDbDatabasePtr old = read(dxf(section("ENTITIES", "0 LINE|8 0|10 1|") + "0 EOF|"));
  for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC24, KvDb::vAC12}) fileOf(old, {KvDb::kDxf, version});
  EXPECT_EQ(warnings(), "");
  // A style with a description of its own holds something that the user would miss, so now its
  // loss is told. The warnings() call above has emptied the list, and the next one sees this save
  // alone.
  openAs<KvDbMlineStyle>(old->getCMLSTYLE())->setDescription(L"mine");
  fileOf(old, {KvDb::kDxf, KvDb::vAC12});
  EXPECT_EQ(warnings(), "Objects of the class AcDbMlineStyle have no place in the file, and were left out\n");
}

// The second record stays in memory, since others refer to it. In a file, they refer to the first one.
TEST_F(DxfSaving, andInDwgFilesTellsOfRecordsThatWereListedTwiceOnlyIfTheFirstIsGone) {
  KvDbObjectId first, second;
  for (const auto& [name, id] : {std::pair(L"First", &first), std::pair(L"Second", &second)}) {
    *id = addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), name);
    addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), name);
    addRecord<KvDbRegAppTableRecord>(database->getRegAppTableId(), name);
  }
  // Makes the dimension style refer to the second record, which is the reference that has to be
  // led to the first one in the file.
  openAs<KvDbDimStyleTableRecord>(database->getDimStyleStandardId())->setDimtxsty(second);
  std::string text = fileOf(database, {KvDb::kDxf});
  // Renames each value line that is exactly "Second"; at + 2 skips the line end in front of it.
  // Handles stay as they are, so three tables now list two different records under one name. Each
  // pass removes a match, which ends the loop.
  for (size_t at; (at = text.find("\r\nSecond\r\n")) != text.npos;) text.replace(at + 2, 6, "First");
  const KvDbDatabasePtr drawing = read(text);
  const std::string told = warnings();
  // One message for each of the three tables with a doubled name: text styles, linetypes and
  // registered applications.
  EXPECT_EQ(std::count(told.begin(), told.end(), '\n'), 3) << told;
  // Saves in both formats, reads the result back, and checks which text style the dimension style
  // has there and what was told on the way.
  const auto expect = [&](const KvString& style, const std::string& lost) {
    for (const KvDb::SaveType type : {KvDb::kDxf, KvDb::kDwg}) {
      const KvDbDatabasePtr saved = throughFile(drawing, {type});
      const auto dimensions = openAs<KvDbDimStyleTableRecord>(saved->getDimStyleStandardId());
      EXPECT_EQ(KvDbSymUtil::getSymbolName(dimensions->dimtxsty()), style);
      EXPECT_EQ(warnings(), lost);
    }
  };
  expect(L"First", "");
  // The handle from the first database also finds the record in the drawing that was read. Once it
  // is erased, nothing of that name is left to refer to, so the reference ends at Standard and the
  // loss is told.
  EXPECT_EQ(openAs(drawing->getKvDbObjectId(first.getHandle()))->erase(), eOk);
  expect(L"Standard", "Objects of the class AcDbTextStyleTableRecord have no place in the file, and were left out\n");
}

// Fills two lines and two linetypes with values that older versions cannot hold, then compares the
// messages of each save with a list of fragments.
TEST_F(DxfSaving, andInDwgFilesTellsOnceOfEachKindOfValueThatTheVersionLacks) {
  const KvDbBlockTableRecordPtr model = openAs<KvDbBlockTableRecord>(database->getModelSpaceId());
  KvCmTransparency half;
  half.setAlphaPercent(0.5);
  KvCmColor brown;
  brown.setRGB(120, 60, 10);
  // Everything exists twice, so a message for each object instead of each kind would spoil the
  // count of lines below.
  for (int i = 0; i < 2; ++i) {
    const KvDbLinePtr line = KvDbLine::createObject();
    model->appendKvDbEntity(line);
    EXPECT_EQ(line->setTransparency(half), eOk);
    EXPECT_EQ(line->setColor(brown), eOk);
    line->setCastShadows(false);
    EXPECT_EQ(line->setVisibility(KvDb::kInvisible), eOk);
    EXPECT_EQ(line->setLinetypeScale(2), eOk);
    EXPECT_EQ(line->setLineWeight(KvDb::LineWeight(50)), eOk);
    const KvDbLinetypeTableRecordPtr dashes = KvDbLinetypeTableRecord::createObject();
    dashes->setName(KvString().format(L"Dashes %d", i));
    // Two more than the 12 that the DXF message speaks of. Lengths alternate between 1 and -1, and
    // the dashes 1 and 3 get a text of 200 characters each.
    dashes->setNumDashes(14);
    for (int k = 0; k < 14; ++k) dashes->setDashLengthAt(k, k % 2 ? -1 : 1);
    for (int k = 1; k < 4; k += 2) dashes->setTextAt(k, KvString(L'x', 200));
    KvDbSymbolTablePtr(database->getLinetypeTableId().safeOpenObject(KvDb::kForWrite))->add(dashes);
  }
  // The list shrinks as the DXF version rises: seven kinds for vAC12, four for vAC15, two for
  // vAC18, one for vAC32. DWG has limits of its own: there the long texts of the linetype are
  // lost, not the number of dashes.
  const struct {
    KvDbWriteOptions file;
    std::vector<const char*> lost;
  } cases[] = {{{KvDb::kDxf, KvDb::vAC12},
                {"transparency", "colours", "materials", "hidden", "linetype scales", "lineweights", "12 dashes"}},
               {{KvDb::kDxf, KvDb::vAC15}, {"transparency", "colours", "materials", "12 dashes"}},
               {{KvDb::kDxf, KvDb::vAC18}, {"materials", "12 dashes"}},
               {{KvDb::kDxf, KvDb::vAC32}, {"12 dashes"}},
               {{KvDb::kDwg, KvDb::vAC15}, {"transparency", "texts of a linetype"}},
               {{KvDb::kDwg, KvDb::vAC32}, {"texts of a linetype"}}};
  for (const auto& each : cases) {
    // Throws away what earlier steps have left, so that the count belongs to this save.
    warnings();
    fileOf(database, each.file);
    const std::string told = warnings();
    for (const char* lost : each.lost) EXPECT_NE(told.find(lost), told.npos) << lost << " in " << told;
    // Compares the number of lines too, so a repeated message or one that nobody expects fails as
    // well as a missing one.
    EXPECT_EQ(size_t(std::count(told.begin(), told.end(), '\n')), each.lost.size()) << told;
  }
  asserted("pbuff + len < pbuffEnd");
}

TEST_F(DxfSaving, givesEntitiesThePointsThatOtherProgramsExpect) {
  const KvDb2dPolylinePtr polyline = KvDb2dPolyline::createObject();
  openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(polyline);
  polyline->appendVertex(KvDb2dVertex::createObject());
  // The elevation belongs to the polyline, yet it must appear as the Z of its vertex: 0.0, 0.0,
  // 2.5 in the groups 10, 20 and 30.
  polyline->setElevation(2.5);
  const KvDbAttributeDefinitionPtr definition = KvDbAttributeDefinition::createObject();
  openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(definition);
  EXPECT_EQ(definition->transformBy(KvGeMatrix3d::translation({7, 8, 0})), eOk);
  const std::string text = fileOf(database, {KvDb::kDxf});
  EXPECT_NE(text.find("AcDb2dVertex\r\n 10\r\n0.0\r\n 20\r\n0.0\r\n 30\r\n2.5\r\n"), text.npos);
  const size_t attribute = text.find("\r\nATTDEF\r\n");
  // Group 11 is the second alignment point. The next one behind ATTDEF must come after the next
  // group 0, that is, in a later record; if there is none, npos is greater too.
  EXPECT_GT(text.find("\r\n 11\r\n", attribute), text.find("\r\n  0\r\n", attribute)) << "it is not justified";
  EXPECT_EQ(text.find("$EXTM"), text.npos) << "they were never set";
}

// Erases a line that has a note, while a circle still lists the note as its reactor. The note's
// handle must not turn up as a value anywhere in the file, since it would point to nothing there.
TEST_F(DxfSaving, namesNoObjectWhoseOwnerIsErased) {
  const KvDbBlockTableRecordPtr model = openAs<KvDbBlockTableRecord>(database->getModelSpaceId());
  const KvDbObjectId erased = model->appendKvDbEntity(KvDbLine::createObject());
  const KvDbObjectId note = openAs(erased)->createXrecord(L"Note")->objectId();
  openAs(model->appendKvDbEntity(KvDbCircle::createObject()))->addPersistentReactor(note);
  EXPECT_EQ(openAs(erased)->erase(), eOk);
  const std::string text = fileOf(database, {KvDb::kDxf});
  // With the line ends on both sides only a whole value matches, not a longer handle that contains
  // this one.
  EXPECT_EQ(text.find("\r\n" + note.getHandle().ascii().toUtf8() + "\r\n"), text.npos);
}

// Writes a DXF file between two saves to the same DWG name. The second of them must work as if the
// DXF had not been written.
TEST_F(DxfSaving, leavesTheDrawingItsOwnFile) {
  const KvString own = KvString::fromUtf8((folder / "plan.dwg").string());
  database->writeFile(own, {KvDb::kDwg});
  database->writeFile(path, {KvDb::kDxf});
  EXPECT_NO_THROW(database->save(own));
}

// Goes from a save that works to ones that fail for different reasons: a version that is refused,
// a path that cannot exist, and an object that throws. The old file, the drawing and the folder
// must come through unchanged.
TEST_F(DxfSaving, byNameLeavesTheOldFileAndTheDrawingWhenItFails) {
  FileDiary diary;
  database->setLTSCALE(4);
  database->writeFile(path, {KvDb::kDxf});
  EXPECT_EQ(database->getFilename(), path);
  const KvDbDatabasePtr back = services.createDatabase(false);
  back->readFile(path);
  EXPECT_EQ(back->getLTSCALE(), 4);
  EXPECT_EQ(back->originalFilename(), path);
  // The text ends right after a section begins. The load has started by then, so the diary gets a
  // begin and an abort.
  EXPECT_THROW(read(dxf("0 SECTION|")), KvError);

  const std::string old = content();
  try {
    database->writeFile(path, {KvDb::kDxf, KvDb::vAC14});
    ADD_FAILURE() << "it was written";
  } catch (const KvError& error) {
    // Here find() gives a position, or a negative number if there is none. The message has to name
    // the version that was refused.
    EXPECT_GE(error.description().find(L"AC1014"), 0) << error.what();
  }
  // Here path is an existing file, so nothing can be created below it.
  EXPECT_THROW(database->writeFile(path + L"/nowhere.dxf", {KvDb::kDxf}), KvError);
  openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"BAD", Unwritable::createObject());
  // Taken after BAD was added, so a difference can only come from the failed save.
  const DrawingImage before(database);
  EXPECT_EQ(errorCodeOf([&] { database->writeFile(path, {KvDb::kDxf, KvDb::vAC15}); }), eInvalidInput);
  EXPECT_TRUE(sameDrawings(before, DrawingImage(database)));
  // The count stays at 1, from the save that worked, and no transaction of the failed save is left
  // open.
  EXPECT_EQ(std::tuple(database->numberOfSaves(), database->version(), database->numActiveTransactions()),
            std::tuple(1, KvDb::kDHL_CURRENT, 0));
  EXPECT_EQ(content(), old);
  // The folder holds plan.dxf alone; a temporary file left behind would make it 2.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
  // In order: the save, the load, the broken text, the Unwritable. The refused version and the
  // impossible path leave no trace, as they fail before a save is announced.
  EXPECT_EQ(diary.text, "beginDxfOut dxfOutComplete beginDxfIn dxfInComplete beginDxfIn abortDxfIn beginDxfOut "
                        "abortDxfOut ");
}

// Fails once for a missing folder and once for a name of 300 characters. The message must give the
// name that the caller asked for, not that of a temporary file.
TEST_F(DxfSaving, namesTheFileThatCannotBeWritten) {
  const KvString nowhere = KvString::fromUtf8((folder / "missing" / "plan.dxf").string());
  const KvString tooLong = KvString::fromUtf8((folder / std::string(300, 'x')).string());
  for (const KvString& name : {nowhere, tooLong}) try {
      database->writeFile(name, {KvDb::kDxf});
      ADD_FAILURE() << "it was written";
    } catch (const KvError& error) {
      EXPECT_GE(error.description().find(name), 0) << error.what();
      EXPECT_LT(error.description().find(L".tmp"), 0) << error.what();
    }
}

// Creates two sheets and draws on one. Only Details has content to lose in the oldest version, so
// Blank must not be mentioned.
TEST_F(DxfSaving, namesTheSheetsThatTheOldestVersionLoses) {
  KvDbObjectId sheet;
  database->createLayout(L"Blank");
  database->createLayout(L"Details", &sheet);
  openAs<KvDbBlockTableRecord>(sheet)->appendKvDbEntity(KvDbLine::createObject());
  fileOf(database, {KvDb::kDxf, KvDb::vAC12});
  const std::string told = warnings();
  EXPECT_NE(told.find("Details cannot be written"), told.npos) << told;
  EXPECT_EQ(told.find("Blank"), told.npos) << told;
}
