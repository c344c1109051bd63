// What each kind of damage does to a plain load and to a recovery.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbDictionaryWithDefault.h"
#include "DbEntityExtensions.h"
#include "DbIO/Dwg/DwgPages.h"
#include "DbLayout.h"
#include "DbLinetypeTableRecord.h"
#include "DbText.h"
#include "DbTextStyleTableRecord.h"
#include "DwgFiles.h"
#include "Styles/DbDimStyleTableRecordImpl.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "DbObjectName.h"
#include "DbSummaryInfo.h"
#include "DbSymUtl.h"
#include "DrawingWithEverything.h"
#include <set>
#include "Ge/KvGeExtents3d.h"

namespace {

using enum KvDwgSection;
using Ids = std::vector<KvDbObjectId>;

// What one damaged file has to lead to in both ways of loading. The tables below fill it by
// position: {"cut off", {}, false} is a refusal by the plain load, no watched object lost, and
// variables that are back at their defaults.
struct Outcome {
  std::string refusal; // in the error of a plain load; empty: that takes the file
  // Expected to be erased once the recovered drawing has been saved and read again. Watched
  // objects that are not listed here have to be there.
  Ids lost = {};       // of the watched objects, in a recovery
  // Checked with LTSCALE alone: 2.5 if the variables came through, 1 if the recovery had to start
  // from defaults.
  bool keepsVariables = true;
};

// Loads the same bytes plainly and by recovery, and changes single records of a file that has been
// taken apart into FileParts. The database of the fixture stays the sound drawing with which
// results are compared, so a test that changes it for one record has to restore it if later rounds
// use it.
struct DwgDamage : DwgFiles {
  // Without an audit, the caller sees just the drawing, or the exception if there is none.
  KvDbDatabasePtr recover(const std::string& bytes, KvDbAuditInfo* audit = nullptr) {
    return services.recoverFile(streamOf(bytes).get(), audit);
  }
  // Runs the plain load, the recovery, and a save of what was recovered, in this order. Objects
  // are looked up only in the drawing that was read back, so something that recovery mended in
  // memory but that cannot be written counts as lost.
  void expect(const std::string& bytes, const Outcome& outcome) {
    const std::string failure = failureOf([&] { read(bytes); });
    // Both halves are needed: an empty refusal is found in any text, so without the comparison of
    // empty() an unexpected failure would pass for a file that should load.
    EXPECT_TRUE(failure.empty() == outcome.refusal.empty() && failure.find(outcome.refusal) != failure.npos) << failure;

    KvDbAuditInfo audit;
    KvDbDatabasePtr drawing;
    // ASSERT rather than EXPECT, because the lines below use the drawing. It leaves this function
    // only; the calling test goes on with its next case.
    ASSERT_EQ(failureOf([&] { drawing = recover(bytes, &audit); }), "");
    // What a plain load refuses has to be counted by the recovery. The reverse is not demanded: a
    // file that loads may still give errors in the audit.
    EXPECT_TRUE(audit.numErrors() > 0 || failure.empty());
    EXPECT_EQ(audit.numFixes(), audit.numErrors());
    KvDbDatabasePtr again; // what was recovered is sound, and has its owners
    ASSERT_EQ(failureOf([&] { again = throughFile(drawing, {}); }), "");
    // A copy, as the fixture's own list of lines must not grow with each call.
    Ids watched = lines;
    watched.insert(watched.end(), {walls, door, leaf, entrance, folder, note});
    // Checks both directions: a listed object that survives is as much a failure as an unlisted
    // one that is gone.
    for (const KvDbObjectId& id : watched)
      EXPECT_EQ(in(again, id).isErased(), std::ranges::count(outcome.lost, id) != 0)
          << kvDbGetObjectIdName(id).toUtf8();
    EXPECT_EQ(again->getLTSCALE(), outcome.keepsVariables ? 2.5 : 1);
  }

  // Puts the record of one object under the handle of another. The first object keeps its own
  // record, so afterwards the file has the same content under two handles.
  static void replace(FileParts& parts, const KvDbObjectId& id, const KvDbObjectId& by) {
    ASSERT_TRUE(parts.putCopy(parts.recordOf(by), id.getHandle()));
  }
  // The record that the object would have in that state.
  void rewrite(FileParts& parts, const KvDbObjectId& id) {
    // The version comes from the file's parts and the object from the fixture's database, so one
    // record can be written in the format of the file around it without saving the whole drawing
    // again.
    KvStaticRxObject<KvDbFilerController> controller;
    controller.setDatabase(database);
    controller.setDwgVer(parts.head.version);
    // Has to be read before the old record is cleared, as the new one is written with the same
    // type number. For objects of classes, that number depends on the class list of this file.
    const KvUInt16 type = parts.headOf(parts.recordOf(id)).type;
    parts.recordOf(id).clear();
    KvDwgFileWriter(controller).writeRecord(id.safeOpenObject(), type, parts.recordOf(id));
  }
};

// Describes what a block or a dictionary holds as text, so that the owners in two drawings can be
// compared. Object ids belong to one drawing, so handles are used. As it is a set, a difference in
// order alone is not noticed.
std::set<std::string> contentOf(const KvDbObjectId& owner) {
  std::set<std::string> content;
  const auto note = [&](const KvString& name, const KvDbObjectId& id) {
    content.insert((name + L" " + id.getHandle().ascii()).toUtf8());
  };
  const KvDbObjectPtr object = owner.safeOpenObject();
  note(L"extension", object->extensionDictionary());
  // Decides between the two kinds of owner: the cast gives null for what is not a block, and that
  // has to be a dictionary.
  if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(object); !block.isNull()) {
    // The "+" makes a block that has lost the knowledge of its attribute definitions differ from
    // the sound one, even if its entities are the same.
    note(block->getName() + (block->hasAttributeDefinitions() ? L"+" : L""), block->getLayoutId());
    for (const KvDbObjectId id : block->ids()) note(L"entity", id);
  } else {
    for (const auto it = KvDbDictionaryPtr(object)->newIterator(); !it->done(); it->next())
      note(it->name(), it->objectId());
  }
  return content;
}

// Changes one bit and leaves the sum as it was, so the two no longer fit. A second call undoes the
// first (0x41 becomes 0x51, then 0x41 again), so an id must not occur twice among those that a
// test hits. The record needs at least four bytes.
void flip(KvDwgBytes& record) { record[record.size() - 4] ^= 0x10; }
// Gives a reference into the map, so that a case can assign another place. The handle has to be in
// the map, since the result of the search is used unchecked.
KvUInt32& placeOf(KvDwgObjectMap& map, const KvDbObjectId& id) {
  return std::ranges::find(map, KvUInt64(id.getHandle()), &KvDwgObjectPlace::handle)->place;
}

TEST_F(DwgDamage, ofBlocksDoesNotKeepTransactionsFromEnding) {
  const KvDbObjectId begin = openAs<KvDbBlockTableRecord>(door)->openBlockBegin()->objectId(),
                     end = openAs<KvDbBlockTableRecord>(door)->openBlockEnd()->objectId();
  FileParts parts(file());
  // Two kinds of damage at once: the block refers to no beginning at all, while its end has a
  // record that does not fit its sum.
  ASSERT_TRUE(parts.redirect(door, begin, KvDbObjectId()));
  parts.recordOf(end).back() ^= 1;
  // A partial load leaves objects in the file until they are opened, so the damaged end is still
  // ahead when the transaction starts.
  const KvDbDatabasePtr read = readPartially(parts.file());
  // The argument is reversed: false switches the recording on.
  read->disableUndoRecording(false);
  read->startUndoRecord();
  // This change is made before the transaction and the erasure within it, so aborting has an
  // object to restore that belongs to the damaged block.
  openAs<KvDbLine>(in(read, leaf))->setEndPoint({1, 2, 3});
  read->startTransaction();
  (void)openAs<KvDbLine>(in(read, leaf))->erase();
  read->abortTransaction();
  EXPECT_EQ(read->numActiveTransactions(), 0);
}

// One table of damages for two versions. Each case changes the parts of a sound file, and expect()
// compares the result with the outcome beside it. Cases that list nothing as lost demand more than
// a load: the damaged block, layer or dictionary itself has to be there again, with what it owned.
TEST_F(DwgDamage, ofSectionsAndRecords) {
  using Parts = FileParts&;
  // Gives the block an extension dictionary, which one of the cases below replaces by a line.
  EXPECT_EQ(openAs(door)->createXrecord(L"Maker")->setFromRbChain(KvResBuf::newRb(1, L"Ames")), eOk);
  // Changes a byte of the sum that stands before the end mark, so the content itself is intact and
  // the variables have to survive.
  const auto wrongCrc = [](KvDwgBytes& section) { section[FileParts::endMarkOf(section) - 1] ^= 1; };
  const auto cut = [](KvDwgBytes& bytes) { bytes.resize(bytes.size() / 2); };
  // Three bytes in front shift all that follows, so whatever is looked up by its place is found
  // three bytes too early.
  const auto moved = [](KvDwgBytes& bytes) { bytes.insert(bytes.begin(), 3, 0); };
  // Sets the highest byte of the 32-bit length that follows the start mark. The section then
  // claims at least 0x7F000000 bytes, about two billion, which a reader must not try to take.
  const auto overgrown = [](KvDwgBytes& section) { section[sizeof(KvDwgMark) + 3] = 0x7F; };
  const std::string refusedWithoutTables = KvError(eNoDefaultTables).description().toUtf8();
  // A changeMap function does not run here but when parts.file() puts the file together, because
  // the places of the records are known only then.
  const struct {
    const char* name;
    std::function<void(Parts)> damage;
    Outcome outcome;
  } kCases[] = {
      {"header: CRC", [&](Parts p) { wrongCrc(p.sections[kHeader]); }, {"header variables have a wrong CRC"}},
      {"header: cut", [&](Parts p) { cut(p.sections[kHeader]); }, {"header variables are cut off", {}, false}},
      {"header: moved", [&](Parts p) { moved(p.sections[kHeader]); }, {"header variables"}},
      {"header: overgrown", [&](Parts p) { overgrown(p.sections[kHeader]); }, {"header variables"}},
      {"header: of another version",
       [&](Parts p) { p.sections[kHeader] = FileParts(file(KvDb::vAC18)).sections[kHeader]; },
       {"header variables do not fit", {}, false}},
      {"classes: CRC", [&](Parts p) { wrongCrc(p.sections[kClasses]); }, {"classes have a wrong CRC"}},
      {"classes: cut", [&](Parts p) { cut(p.sections[kClasses]); }, {"classes are cut off"}},
      {"classes: moved", [&](Parts p) { moved(p.sections[kClasses]); }, {"classes"}},
      {"classes: overgrown", [&](Parts p) { overgrown(p.sections[kClasses]); }, {"classes"}},
      {"template: cut", [&](Parts p) { cut(p.sections[kTemplate]); }, {""}},
      {"map: a handle twice", [](Parts p) { p.changeMap = [](auto& map) { map[5] = map[4]; }; }, {"object map"}},
      {"map: place outside", [](Parts p) { p.changeMap = [](auto& map) { map[5].place = 1 << 30; }; }, {"object map"}},
      {"map: two handles at one place",
       [&](Parts p) { p.changeMap = [&](auto& map) { placeOf(map, lines[2]) = placeOf(map, leaf); }; },
       {"has another handle"}},
      {"map: a record moved", [&](Parts p) { moved(p.recordOf(lines[2])); }, {"the record at"}},
      {"record: CRC", [&](Parts p) { flip(p.recordOf(lines[2])); }, {"has a wrong CRC", {lines[2]}}},
      {"record: cut", [&](Parts p) { cut(p.recordOf(note)); }, {"the record at", {note}}},
      {"record: overgrown", [&](Parts p) { p.recordOf(leaf)[1] = 0xFF; }, {"cannot be read", {leaf}}},
      {"record: missing", [&](Parts p) { p.records.erase(note.getHandle()); }, {"", {note}}},
      {"record: of no class",
       [&](Parts p) {
         // The two highest bits, which say how the type number is stored, stay as they are.
         // Setting the six bits below changes the number to one that no class has.
         KvDwgBytes& record = p.recordOf(note);
         record[p.headOf(record).lead] |= 0x3F;
         // With a fitting sum, the type is all that is wrong. Otherwise the case would end at the
         // CRC and repeat an earlier one.
         FileParts::seal(record);
       },
       {KvError(eUnknownObjectType).description().toUtf8(), {note}}},
      {"records: the lines around others",
       [&](Parts p) {
         for (const int i : {1, 5}) flip(p.recordOf(lines[i]));
       },
       {"has a wrong CRC", {lines[1], lines[5]}}},
      {"records, and no map",
       [&](Parts p) {
         // The map is what the plain load complains about. The recovery has to find the records by
         // itself and still notice that one of them is cut.
         cut(p.recordOf(lines[2]));
         p.changeMap = [](auto& map) { map[5] = map[4]; };
       },
       {"object map", {lines[2]}}},
      {"a dictionary", [&](Parts p) { flip(p.recordOf(folder)); }, {"has a wrong CRC"}},
      {"a layer", [&](Parts p) { flip(p.recordOf(walls)); }, {"has a wrong CRC"}},
      {"a block", [&](Parts p) { flip(p.recordOf(door)); }, {"has a wrong CRC"}},
      {"model space",
       [&](Parts p) { p.records.erase(database->getModelSpaceId().getHandle()); },
       {refusedWithoutTables}},
      {"a block, and its table",
       [&](Parts p) {
         // Neither the table's list nor the block's own record is left to say that the block
         // exists, yet nothing may be lost.
         for (const KvDbObjectId& id : {door, database->getBlockTableId()}) flip(p.recordOf(id));
       },
       {"has a wrong CRC"}},
      {"a dictionary, and the named objects",
       [&](Parts p) {
         for (const KvDbObjectId& id : {folder, database->getNamedObjectsDictionaryId()}) flip(p.recordOf(id));
       },
       {"has a wrong CRC"}},
      {"paper space", [&](Parts p) { flip(p.recordOf(database->getPaperSpaceId())); }, {"has a wrong CRC"}},
      {"the layer table", [&](Parts p) { flip(p.recordOf(database->getLayerTableId())); }, {"has a wrong CRC"}},
      {"the linetype table",
       [&](Parts p) { p.records.erase(database->getLinetypeTableId().getHandle()); },
       {"missing"}},
      {"the block table", [&](Parts p) { flip(p.recordOf(database->getBlockTableId())); }, {"has a wrong CRC"}},
      {"the named objects",
       [&](Parts p) { p.records.erase(database->getNamedObjectsDictionaryId().getHandle()); },
       {"missing"}},
      {"a line in place of a layer", [&](Parts p) { replace(p, walls, leaf); }, {"", {walls}}},
      {"a line in place of a block", [&](Parts p) { replace(p, door, leaf); }, {"misplaced", {door, leaf}}},
      {"a line in place of the end of a block",
       [&](Parts p) { replace(p, openAs<KvDbBlockTableRecord>(door)->openBlockEnd()->objectId(), leaf); },
       {"another class"}},
      {"a line in place of an extension dictionary",
       [&](Parts p) { replace(p, openAs(door)->extensionDictionary(), leaf); },
       {""}},
      {"a ring of owners",
       [&](Parts p) {
         // The note is owned by the folder, so making it the folder's owner closes a ring of two.
         // Just the record keeps this state: the owner is put back at once, because the following
         // files are written from the same database.
         const KvDbObjectId owner = folder->ownerId();
         folder->setOwnerId(note);
         rewrite(p, folder);
         folder->setOwnerId(owner);
       },
       {KvError(eInvalidOwner).description().toUtf8(), {folder, note}}},
  };
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    // Written once for each version; each case then damages a copy, so no damage reaches the next
    // case.
    const FileParts sound(file(version));
    for (const auto& each : kCases) {
      SCOPED_TRACE(testing::Message() << each.name << ", version " << version);
      FileParts parts = sound;
      each.damage(parts);
      expect(parts.file(), each.outcome);
    }
  }
}

// The last of them say which blocks are model space and the current paper space.
TEST_F(DwgDamage, ofTheLastVariablesLeavesTheSpaces) {
  // Zeros replace the end of the header variables, from 4 to 36 bytes in steps of 4. Whatever is
  // gone, entities have to stay in model space, and the recovered drawing has to pass an audit.
  const KvDbObjectId model = database->getModelSpaceId();
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32})
    for (size_t lost = 4; lost < 40; lost += 4) {
      SCOPED_TRACE(testing::Message() << lost << " bytes, version " << version);
      FileParts parts(file(version));
      KvDwgBytes& section = parts.sections[kHeader];
      // Two bytes before the end mark are left out because they hold the sum. With the mark at 500
      // and lost = 8, the bytes 490 to 497 become zero.
      const auto end = section.begin() + std::ptrdiff_t(FileParts::endMarkOf(section)) - 2;
      std::fill(end - std::ptrdiff_t(lost), end, KvUInt8(0));
      const KvDbDatabasePtr drawing = recover(parts.file());
      EXPECT_EQ(in(drawing, lines[0])->ownerId(), in(drawing, model));
      KvDbAuditInfo audit;
      drawing->auditDatabase(&audit);
      // The first report is read only if the comparison fails, and then there is at least one.
      EXPECT_EQ(audit.numErrors(), 0) << audit.reports()[0].value.toUtf8();
    }
}

TEST_F(DwgDamage, isNothingThatAnErasedObjectHasLeftInTheFile) {
  // Nothing refers to this anonymous block, so without its record there is no reason to bring it
  // back.
  const KvDbObjectId picture = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"*D"),
                     arrow = add(KvDbLine::createObject(), picture);
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32})
    for (const auto& [erased, owned] : {std::pair(folder, note), {picture, arrow}}) {
      SCOPED_TRACE(testing::Message() << kvDbGetObjectIdName(erased).toUtf8() << ", version " << version);
      FileParts parts(file(version));
      // This is what erasing leaves behind: the owner has no record, but what it owned still has
      // one. It differs from a record that is there and unreadable, which the recovery has to
      // replace.
      parts.records.erase(erased.getHandle());
      KvDbAuditInfo audit;
      // The owned object must not be revived by a new owner, and its leftover record is no error.
      EXPECT_TRUE(in(recover(parts.file(), &audit), owned)->isObjectEffectivelyErased());
      EXPECT_EQ(audit.numErrors(), 0) << audit.reports()[0].value.toUtf8();
    }
}

TEST_F(DwgDamage, aFileWithoutItsEndHasAllItsObjects) {
  for (const KvDb::DwgVersion version : kDwgVersions) {
    SCOPED_TRACE(version);
    const std::string bytes = file(version);
    // The cut takes away what stands at the end and tells where the rest is. The outcome names no
    // lost object, so each watched one has to be found by other means.
    expect(bytes.substr(0, bytes.size() - (version == KvDb::vAC15 ? 300 : 500)), {"damaged"});
  }
}

TEST_F(DwgDamage, aFileWithoutItsBeginningHasTheRest) {
  for (const KvDb::DwgVersion version : kDwgVersions) {
    SCOPED_TRACE(version);
    std::string bytes = file(version);
    // Zeros of the same length (0x60 is 96 bytes) keep all later places valid. The call changes
    // bytes itself, so the recovery below gets the damaged file too.
    expect(bytes.replace(0, 0x60, 0x60, '\0'), {"neither"});
    // The file names its version in its first bytes, which are gone; it has to be inferred from
    // what follows.
    EXPECT_EQ(recover(bytes)->originalFileVersion(), version);
  }
}

TEST_F(DwgDamage, aFileWithoutItsBeginningHasTheRestAlsoIfItsFirstObjectFillsAPage) {
  const KvDbBlockTablePtr blocks = openAs<KvDbBlockTable>(database->getBlockTableId());
  // Makes the block table longer than a page: a reference to a handle above 0xFF takes three
  // bytes, so 12,000 of them need about 36,000, while a page holds 0x7400, or 29,696.
  for (int i = 0; i < 12'000; ++i) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
    block->setName(KvString().format(L"Part %d", i));
    blocks->add(block);
  }
  EXPECT_EQ(recover(file(KvDb::vAC18).replace(0, 0x60, 0x60, '\0'))->originalFileVersion(), KvDb::vAC18);
}

// Other programs leave old pages in the file, and put new ones into gaps before them.
TEST_F(DwgDamage, aFileWithoutItsEndHasItsNewestState) {
  using namespace KvDwgPages;
  // The state before the two changes below. Its pages are later put behind those of the newer
  // state, so a recovery that took the last pages for the newest would show the wrong drawing.
  const FileParts old(file());
  const KvDbObjectId newest = add(KvDbLine::createObject());
  EXPECT_EQ(openAs(lines[2])->erase(), eOk);
  std::string bytes = file();
  // Cuts the end off and rounds down, since pages start at multiples of kAlignment. If that were
  // 32, a file of 10,000 bytes would be cut to 9,500 and then to 9,472.
  bytes.resize((bytes.size() - 500) / kAlignment * kAlignment);
  const auto container = KvDwgContainer::open(streamOf(old.file()).get());
  for (const auto& [section, id] : {std::pair(kObjects, 7), {kHandles, 4}}) {
    // The head is made from the place where it will stand, so it has to be computed while
    // bytes.size() is still that place, before anything is appended.
    const KvDwgBytes all = container->whole(section), page = storedPage(all, {kPageSize, kPacked}),
                     head = dataHead(KvUInt32(id), 0, page, bytes.size());
    bytes.append(head.begin(), head.end()).append(page.begin(), page.end());
    bytes.resize(roundedUp(bytes.size(), kAlignment));
  }
  const KvDbDatabasePtr drawing = recover(bytes + std::string(kAlignment, 0));
  // The three lines tell the states apart: the first exists only in the newer one, the second in
  // both, and the third only in the older one.
  EXPECT_FALSE(in(drawing, newest).isErased());
  EXPECT_FALSE(in(drawing, lines[3]).isErased());
  EXPECT_TRUE(in(drawing, lines[2]).isErased());
}

// The older map is still in the file when a newer one follows it. If the newer one is unusable,
// the drawing falls back to an earlier state, and the user has to be told; if it is usable, there
// must be no such report.
TEST_F(DwgDamage, ofTheNewestObjectMapIsReportedIfAnOlderOneTakesItsPlace) {
  using namespace KvDwgPages;
  std::string bytes = file();
  bytes.resize((bytes.size() - 500) / kAlignment * kAlignment);
  // Makes the two maps differ, as the newer one has one handle more.
  add(KvDbLine::createObject());
  const KvDwgBytes newest = FileParts(file()).sections[kHandles];
  enum Damage { kNone, kWrongByte, kCutOff };
  for (const Damage damage : {kNone, kWrongByte, kCutOff}) {
    KvDwgBytes map = newest;
    // The comparison gives 1 in one round and 0 in the others, so a bit changes only for
    // kWrongByte. This comes before the page and its head are made, so both fit the wrong content
    // and only the map itself can give it away.
    map[20] ^= damage == kWrongByte;
    KvDwgBytes page = storedPage(map, {kPageSize, kPacked});
    const KvDwgBytes head = dataHead(4, 0, page, bytes.size());
    // Done after the head was made, so here the head describes a page that is no longer there.
    if (damage == kCutOff) std::fill(page.begin() + 20, page.end(), 0);
    std::string changed = bytes + std::string(head.begin(), head.end()) + std::string(page.begin(), page.end());
    changed.resize(roundedUp(changed.size(), kAlignment) + kAlignment);
    KvDbAuditInfo audit;
    recover(changed, &audit);
    // The search gives a negative number if the text is not found, so 0, a match at the start,
    // counts as found.
    const auto isIt = [](const KvAuditInfo::Report& each) { return each.value.find(L"earlier state") >= 0; };
    EXPECT_EQ(std::ranges::any_of(audit.reports(), isIt), damage != kNone) << damage;
  }
}

TEST_F(DwgDamage, ofTheNewestClassesAndVariablesBringsBackOlderOnes) {
  using namespace KvDwgPages;
  // An object whose type is defined by the list of classes: without a usable list, its record
  // could not be interpreted.
  const KvDbObjectId other = openAs<KvDbDictionary>(folder)->setAt(L"Other", KvDbDictionaryWithDefault::createObject());
  std::string bytes = file();
  const auto container = KvDwgContainer::open(streamOf(bytes).get());
  bytes.resize((bytes.size() - 500) / kAlignment * kAlignment);
  for (const auto& [section, id] : {std::pair(kHeader, 1), {kClasses, 3}}) {
    KvDwgBytes page = storedPage(container->whole(section), {kPageSize, kPacked});
    const KvDwgBytes head = dataHead(KvUInt32(id), 0, page, bytes.size());
    // Zeros from byte 40 on spoil the new pages after their heads were made. The same sections,
    // written earlier, are still intact further ahead in the file.
    std::fill(page.begin() + 40, page.end(), 0);
    bytes.append(head.begin(), head.end()).append(page.begin(), page.end());
    bytes.resize(roundedUp(bytes.size(), kAlignment));
  }
  // The default outcome includes the variables, so LTSCALE has to come from the older page and not
  // from the defaults.
  expect(bytes, {"damaged"});
  EXPECT_FALSE(in(recover(bytes), other).isErased());
}

TEST_F(DwgDamage, theOtherSectionsAreFoundWithoutTheMaps) {
  // The summary needs a text of its own; otherwise an empty one made by the recovery would look
  // like the one that was saved.
  const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(database);
  summary->setText1(L"Ground floor");
  kvdbPutSummaryInfo(summary);
  FileParts parts(file());
  parts.sections[kVbaProject] = KvDwgBytes(0x100, 3);
  // Four distinct bytes, then sevens up to 59,392 bytes, twice 0x7400. The section thus takes more
  // than one page, and the pages have to be joined in the right order and number.
  KvDwgBytes& bulk = parts.sections[kBulkData] = {'j', 'a', 'r', 'd'};
  bulk.resize(2 * 0x7400, 7);
  parts.sections.erase(kObjFreeSpace);
  const std::string bytes = parts.file();

  const KvDbDatabasePtr drawing = recover(bytes.substr(0, bytes.size() - 300));
  EXPECT_EQ(kvdbGetSummaryInfo(drawing)->texts(), summary->texts());
  // This variable is stored in the template section, apart from the header variables, so it shows
  // whether that section was found.
  EXPECT_EQ(drawing->getMEASUREMENT(), KvDb::kMetric);
  FileParts saved(fileOf(drawing, {}));
  for (const KvDwgSection section : {kBulkData, kVbaProject})
    EXPECT_EQ(saved.sections[section], parts.sections[section]);

  // The beginning of the file holds the place of the macros as a 32-bit number at 0x24.
  const size_t macros = kvDwgNumberAt<KvUInt32>(reinterpret_cast<const KvUInt8*>(&bytes[0x24]));
  // A section of which only a part is left has to be dropped as a whole instead of being saved
  // incomplete. The first cut may still leave the bulk data, so these are checked only for the
  // second.
  for (const size_t end : {macros + 9, macros - 0x60}) { // within them, and within the bulk data
    saved = FileParts(fileOf(recover(bytes.substr(0, end)), {}));
    EXPECT_FALSE(saved.sections.contains(kVbaProject) || (end < macros && saved.sections.contains(kBulkData)));
  }
  EXPECT_EQ(recover(file(KvDb::vAC15).replace(0x1B, 1, "?"))->getMEASUREMENT(), KvDb::kMetric);
}

// Whichever block or dictionary is hit, no other object is lost, and what knows its name has it again.
TEST_F(DwgDamage, whatALostRecordOwnedComesBack) {
  services.setSAVEFIDELITY(0); // the list of objects that were added to old files would be lost, and they would remain
  const KvDbDatabasePtr sound = drawingWithEverything(services);
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    FileParts parts(fileOf(sound, {KvDb::kDwg, version}));
    // Loaded before anything is damaged; its ids and contents are what the recovered drawings are
    // compared with.
    const KvDbDatabasePtr whole = read(parts.file());
    // The order matters: the layouts are used below as hit[2] and the materials as hit[3].
    KvDbObjectIdArray hit{whole->getModelSpaceId(), whole->getPaperSpaceId(), whole->getLayoutDictionaryId(false),
                          whole->getMaterialDictionaryId(false), KvDbSymUtil::getBlockId(L"Door", whole)};
    // Outside the inner loop, because flipping a record a second time would mend it. The second
    // round keeps this damage and adds that of the named objects.
    for (const KvDbObjectId& id : hit) flip(parts.recordOf(id));
    for (const bool withTheRoot : {false, true}) {
      SCOPED_TRACE(testing::Message() << version << " " << withTheRoot);
      if (withTheRoot) flip(parts.recordOf(whole->getNamedObjectsDictionaryId()));
      KvDbAuditInfo audit;
      const KvDbDatabasePtr drawing = throughFile(recover(parts.file(), &audit), {});
      // Ties the two texts of a report together: a record is called lost exactly where the report
      // says that it was replaced.
      for (const KvAuditInfo::Report& report : audit.reports())
        EXPECT_EQ(report.value.find(L"record is lost") >= 0, report.defaultValue == L"Replaced");
      for (const KvDbObjectId& id : hit) {
        // Compares the names with their handles, so a block or dictionary that came back empty, or
        // with its content renamed, fails.
        EXPECT_EQ(contentOf(in(drawing, id)), contentOf(id));
        EXPECT_EQ(in(drawing, id)->ownerId().getHandle(), id->ownerId().getHandle());
      }
      // The drawing keeps its own references to these dictionaries. They have to lead to the
      // restored ones and not to new ones beside them.
      EXPECT_EQ(drawing->getLayoutDictionaryId(false), in(drawing, hit[2]));
      EXPECT_EQ(drawing->getMaterialDictionaryId(false), in(drawing, hit[3]));
    }
  }
}

// Tables, dimensions and the like refer to their picture in the same way.
TEST_F(DwgDamage, ofAnEntityLeavesTheAnonymousBlockThatItShows) {
  // An anonymous block exists for the sake of what shows it, so its line lives or goes with the
  // reference below.
  const KvDbObjectId picture = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"*U"),
                     line = add(KvDbLine::createObject(), picture);
  const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
  reference->setBlockTableRecord(picture);
  const KvDbObjectId shown = add(reference);
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    SCOPED_TRACE(version);
    FileParts parts(file(version));
    parts.records.erase(shown.getHandle()); // as after it was erased
    EXPECT_TRUE(in(recover(parts.file()), line)->isObjectEffectivelyErased());
    parts = FileParts(file(version));
    // Now the record is there but unreadable, so it may have shown the block. The block has to be
    // kept, in contrast to the case above, where nothing in the file points to a user.
    flip(parts.recordOf(shown));
    KvDbAuditInfo audit;
    // Two saves, because the damaged reference is no longer there to protect the block: it has to
    // last without it.
    const KvDbDatabasePtr drawing = throughFile(throughFile(recover(parts.file(), &audit), {}), {});
    EXPECT_FALSE(in(drawing, line)->isObjectEffectivelyErased());
    EXPECT_EQ(audit.numErrors(), 2);
  }
}

TEST_F(DwgDamage, ofABlockLeavesItsEntitiesAlsoIfTheTableIsAnOlderOne) {
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    SCOPED_TRACE(version);
    // Taken before the new block exists, so the block table in it does not list that block.
    FileParts older(file(version));
    // The block of the first round stays in the database, so the second round needs another name
    // to add one that its older table does not know.
    const KvDbObjectId blocks = database->getBlockTableId(),
                       window = addRecord<KvDbBlockTableRecord>(blocks, version == KvDb::vAC15 ? L"Window" : L"Gate"),
                       frame = add(KvDbLine::createObject(), window);
    FileParts parts(file(version));
    // The file now has a table that does not know the block and a block whose own record is
    // unreadable. What remains are the entities that name it as their owner.
    parts.recordOf(blocks) = older.recordOf(blocks);
    flip(parts.recordOf(window));
    const KvDbDatabasePtr drawing = recover(parts.file());
    EXPECT_FALSE(in(drawing, frame)->isObjectEffectivelyErased());
    // The name is stored a second time, in the entity that begins the block, so it can be restored
    // without the record or the table.
    EXPECT_EQ(KvDbSymUtil::getSymbolName(in(drawing, window)), KvDbSymUtil::getSymbolName(window));
  }
}

TEST_F(DwgDamage, ofTheBlockTableLeavesEachSheetItsEntities) {
  // Taken before the switch to the other sheet: getPaperSpaceId() gives the block of the current
  // layout, which is the second one later on.
  const KvDbObjectId first = database->getPaperSpaceId();
  KvDbObjectId second;
  database->createLayout(L"Plan", &second);
  const KvDbObjectId frames[] = {add(KvDbLine::createObject(), first), add(KvDbLine::createObject(), second)};
  database->setCurrentLayout(L"Plan");
  for (const KvDb::DwgVersion version : kDwgVersions) {
    SCOPED_TRACE(version);
    FileParts parts(file(version));
    flip(parts.recordOf(database->getBlockTableId()));
    KvDbDatabasePtr drawing = recover(parts.file());
    // First as recovered, then after a save in the same version, which shows whether the current
    // sheet was also written correctly.
    for (const bool isSavedAgain : {false, true}) {
      if (isSavedAgain) drawing = throughFile(drawing, {KvDb::kDwg, version});
      EXPECT_EQ(drawing->getPaperSpaceId(), in(drawing, second)) << isSavedAgain;
      EXPECT_EQ(drawing->findActiveLayout(false), L"Plan");
      for (const KvDbObjectId& id : frames) {
        EXPECT_FALSE(in(drawing, id)->isObjectEffectivelyErased()) << isSavedAgain;
        EXPECT_EQ(in(drawing, id)->ownerId().getHandle(), id->ownerId().getHandle()) << isSavedAgain;
      }
    }
  }
}

// Takes a block with its beginning, its end and all its entities, so that only the object which
// shows it still refers to it. Such a user must not vanish or be left with nothing to show; it
// gets an empty block of a suitable name.
TEST_F(DwgDamage, ofAWholeBlockLeavesWhatShowsIt) {
  KvDbObjectId sheet;
  const auto layoutOf = [](const KvDbObjectId& block) { return openAs<KvDbBlockTableRecord>(block)->getLayoutId(); };
  const KvDbObjectId plan = database->createLayout(L"Plan", &sheet), model = database->getModelSpaceId(),
                     paper = database->getPaperSpaceId();
  // The name is only a beginning, as a number may follow: "*Paper_Space0" also passes for
  // "*Paper_Space".
  const struct {
    KvDbObjectId block, user;
    KvString name;
  } kCases[] = {{door, entrance, L"$AUDIT"},
                {sheet, plan, L"*Paper_Space"},
                {paper, layoutOf(paper), L"*Paper_Space"},
                {model, layoutOf(model), L"*Model_Space"}};
  // What is lost in addition, so that neither the table nor the header variables can tell which
  // block it was.
  const struct {
    const char* name;
    std::function<void(FileParts&)> lose;
  } kOthers[] = {{"nothing else", [](FileParts&) {}},
                 {"the block table", [&](FileParts& p) { flip(p.recordOf(database->getBlockTableId())); }},
                 {"the header", [](FileParts& p) { p.sections[kHeader].resize(40); }}};
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32})
    for (const auto& other : kOthers)
      for (const auto& [block, user, name] : kCases) {
        SCOPED_TRACE(testing::Message() << kvDbGetObjectIdName(block).toUtf8() << name.toUtf8() << " and " << other.name
                                        << ", version " << version);
        FileParts parts(file(version));
        // Read from the sound database, since the damaged file cannot say which records belong to
        // the block.
        const auto record = openAs<KvDbBlockTableRecord>(block);
        flip(parts.recordOf(block));
        for (const KvDbObjectId& id : {record->openBlockBegin()->objectId(), record->openBlockEnd()->objectId()})
          flip(parts.recordOf(id));
        for (const KvDbObjectId& id : record->ids()) flip(parts.recordOf(id));
        other.lose(parts);
        const KvDbDatabasePtr drawing = throughFile(recover(parts.file()), {KvDb::kDwg, version});
        ASSERT_FALSE(in(drawing, user)->isObjectEffectivelyErased());
        const KvDbLayoutPtr layout = KvDbLayout::cast(in(drawing, user).safeOpenObject());
        // A layout may have been given a different block, so it is asked for it. A reference is
        // expected to show a block under the old handle.
        const KvDbObjectId shown = layout.isNull() ? in(drawing, block) : layout->getBlockTableRecordId();
        EXPECT_EQ(KvDbSymUtil::getSymbolName(shown).left(name.getLength()), name);
      }
}

TEST_F(DwgDamage, ofABlockIsMendedAlsoIfItsSumIsRight) {
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32})
    for (const KvDbObjectId& id : {database->getModelSpaceId(), door}) {
      SCOPED_TRACE(testing::Message() << version << " " << kvDbGetObjectIdName(id).toUtf8());
      FileParts parts(file(version));
      const KvDwgBytes sound = parts.recordOf(id);
      const KvDwgRecordHead head = parts.headOf(sound);
      // Moves one wrong byte through the record, bit by bit, until a plain load refuses the file.
      // It starts behind the head: with lead = 2 and endOfHead = 50, at bit 66. The first check
      // sees the sound file, so at least one change is made. There is no upper limit; the loop
      // relies on some byte being refused.
      for (size_t bit = 8 * head.lead + head.endOfHead; failureOf([&] { read(parts.file()); }).empty(); ++bit) {
        // Each round starts again from the sound record, so just one byte is wrong at a time.
        KvDwgBytes& record = parts.recordOf(id) = sound;
        FileParts::setByteAt(record, bit, 0x3F);
        FileParts::seal(record);
      }
      // Which refusal it is does not matter here, so it is compared with itself. The point is that
      // the recovery loses nothing although the sum fits.
      expect(parts.file(), {failureOf([&] { read(parts.file()); })});
    }
}

TEST_F(DwgDamage, whatHadALostTableRecordKeepsIt) {
  const KvDbObjectId application = KvDbSymUtil::getRegAppId(L"ACAD", database);
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    FileParts parts(file(version));
    // The ids have to differ from each other, as a second flip would undo the first. Lines and
    // layers that refer to these records are left intact, and their references must not be
    // redirected to defaults.
    for (const KvDbObjectId& id :
         {walls, application, database->getLayerZeroId(), database->getLinetypeByLayerId(),
          database->getLinetypeContinuousId(), database->getTEXTSTYLE(), database->getDIMSTYLE(), lines[3]})
      flip(parts.recordOf(id));
    const KvDbDatabasePtr recovered = recover(parts.file());
    // Warnings of the recovery itself are expected; from here on, those of the save and the second
    // load count.
    services.warnings.clear();
    const KvDbDatabasePtr drawing = throughFile(recovered, {});
    EXPECT_TRUE(services.warnings.empty()) << services.warnings[0].second.toUtf8();
    const auto line = openAs<KvDbEntity>(in(drawing, lines[0]));
    EXPECT_EQ(line->layerId(), in(drawing, walls));
    EXPECT_EQ(line->linetypeId(), in(drawing, database->getLinetypeByLayerId()));
    EXPECT_EQ(line->linetype(), L"ByLayer");
    // Extended data are bound to a registered application, so they would go with its record if
    // that did not come back.
    EXPECT_FALSE(line->xData(L"ACAD").isNull());
    EXPECT_EQ(drawing->getLayerZeroId(), in(drawing, database->getLayerZeroId()));
    EXPECT_FALSE(in(drawing, database->getKvDbObjectId(KvUInt64(entrance.getHandle()) + 2)).isErased())
        << "the end of its attributes";
  }
}

TEST_F(DwgDamage, aLinetypeThatTheFileDoesNotHaveIsReplacedInItsPlace) {
  const KvDbObjectId hidden = addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Hidden");
  // The layer is the only witness of the linetype once its record is taken out.
  openAs<KvDbLayerTableRecord>(walls)->setLinetypeObjectId(hidden);
  add(KvDbLine::createObject()); // references to handles behind the last object are dropped
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    FileParts parts(file(version));
    flip(parts.recordOf(note)); // else there would be nothing to recover
    parts.records.erase(hidden.getHandle());
    const KvDbDatabasePtr drawing = recover(parts.file());
    // The reference is to be kept by putting a linetype at its handle, rather than by changing the
    // layer.
    EXPECT_FALSE(openAs<KvDbLayerTableRecord>(in(drawing, walls))->linetypeObjectId().isErased());
    KvDbAuditInfo audit;
    drawing->auditDatabase(&audit);
    EXPECT_EQ(audit.numErrors(), 0) << audit.reports()[0].value.toUtf8();
  }
}

// One bad sector can contain a table together with its records.
TEST_F(DwgDamage, whatHadARecordOfALostTableKeepsIt) {
  // The lost records each have a user that stays intact: a layer uses the linetype, a dimension
  // style and a linetype use the two text styles. The new records need different names, as they
  // share tables.
  const KvDbObjectId hidden = addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Hidden"),
                     application = KvDbSymUtil::getRegAppId(L"ACAD", database), zero = database->getLayerZeroId(),
                     style = database->getTEXTSTYLE(),
                     glass = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Glass"),
                     sizes = addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"Sizes"),
                     letters = addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"Letters"),
                     gas = addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Gas"),
                     dimensions = database->getDimStyleStandardId();
  writing<KvDbDimStyleTableRecordImpl>(openAs<KvDbSymbolTableRecord>(dimensions))->setDimtxsty(sizes);
  openAs<KvDbLinetypeTableRecord>(gas)->setNumDashes(2);
  openAs<KvDbLinetypeTableRecord>(gas)->setTextAt(1, L"GAS");
  openAs<KvDbLinetypeTableRecord>(gas)->setShapeStyleAt(1, letters);
  // The door holds the leaf and a text, so what is not the leaf is the text.
  KvDbObjectId number; // a text
  for (const KvDbObjectId& id : openAs<KvDbBlockTableRecord>(door)->ids())
    if (id != leaf) number = id;
  openAs<KvDbLayerTableRecord>(glass)->setLinetypeObjectId(hidden);
  const struct {
    const char* name;
    std::function<void(FileParts&, const KvDbObjectId&)> lose;
  } kWays[] = {{"wrong sum", [](FileParts& p, const KvDbObjectId& id) { flip(p.recordOf(id)); }},
               {"zeros", [](FileParts& p, const KvDbObjectId& id) { std::ranges::fill(p.recordOf(id), KvUInt8(0)); }},
               {"missing, as is the object map", [](FileParts& p, const KvDbObjectId& id) {
                  // A missing record alone could mean an erased object. With a handle listed twice
                  // the map is unusable too, so only the references of others tell that there was
                  // something.
                  p.records.erase(id.getHandle());
                  p.changeMap = [](auto& map) { map[5] = map[4]; };
                }}};
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32})
    for (const auto& way : kWays) {
      SCOPED_TRACE(testing::Message() << way.name << ", version " << version);
      FileParts parts(file(version));
      for (const KvDbObjectId& id :
           {database->getLayerTableId(), database->getLinetypeTableId(), database->getTextStyleTableId(),
            database->getRegAppTableId(), walls, zero, hidden, style, sizes, letters, application})
        way.lose(parts, id);
      const KvDbDatabasePtr recovered = recover(parts.file());
      // Copies the whole drawing, which follows the references between its objects and fails if
      // one leads nowhere.
      EXPECT_EQ(failureOf([&] { recovered->wblock(); }), "");
      KvDbAuditInfo audit;
      recovered->auditDatabase(&audit);
      for (const KvAuditInfo::Report& each : audit.reports())
        EXPECT_FALSE(each.isError) << each.name.toUtf8() << " " << each.value.toUtf8();
      // The same demands hold in memory and after a save, since a record can be present in memory
      // without being listed in the table that is written.
      for (const KvDbDatabasePtr& drawing : {recovered, throughFile(recovered, {})}) {
        EXPECT_EQ(openAs<KvDbEntity>(in(drawing, lines[0]))->layerId(), in(drawing, walls));
        EXPECT_FALSE(openAs<KvDbEntity>(in(drawing, lines[0]))->xData(L"ACAD").isNull());
        EXPECT_EQ(openAs<KvDbEntity>(in(drawing, leaf))->layerId(), in(drawing, zero));
        EXPECT_EQ(openAs<KvDbText>(in(drawing, number))->textStyle(), in(drawing, style));
        // Both the style and its table are gone, so this name cannot come from either.
        EXPECT_EQ(openAs<KvDbTextStyleTableRecord>(in(drawing, style))->getName(), L"Standard");
        for (const KvDbObjectId& used : {sizes, letters}) EXPECT_FALSE(in(drawing, used).isErased());
        EXPECT_EQ(openAs<KvDbLinetypeTableRecord>(in(drawing, gas))->shapeStyleAt(1), in(drawing, letters));
        EXPECT_EQ(drawing->getLayerZeroId(), in(drawing, zero));
        EXPECT_EQ(openAs<KvDbLayerTableRecord>(in(drawing, glass))->linetypeObjectId(), in(drawing, hidden));
      }
    }
}

TEST_F(DwgDamage, aClassOfScalesUnderAnotherNameIsMetByTheLoadNotByTheSave) {
  // Called for its effect, the result is not used: the list of classes has to name the one for
  // scales.
  database->cannoscale();
  FileParts parts(file(KvDb::vAC15));
  KvDwgBytes& classes = parts.sections[kClasses];
  // Texts in this section start at any bit. For bit 13, the first character takes the lower three
  // bits of byte 1 and the upper five of byte 2. It reads nine characters, the length of the name
  // that is searched.
  const auto textAt = [&](size_t bit) {
    std::string text;
    for (size_t at = bit / 8; text.size() < 9; ++at)
      text += char(classes[at] << bit % 8 | classes[at + 1] >> (8 - bit % 8));
    return text;
  };
  // The margin of 16 keeps the nine characters, and the byte after them, within the section.
  size_t name = 0;
  while (name / 8 + 16 < classes.size() && textAt(name) != "AcDbScale") ++name;
  for (const auto& [bit, refusal] : {std::pair(name + 2, ""), {name + 7, "misplaced"}}) { // its case, then its letter
    // Bits count from the highest one. Bit 2 of "A" (0x41) is 0x20, which gives "a"; the second
    // round then changes the lowest bit of that, giving 0x60, which is no letter. The first is
    // accepted, as case does not matter in class names.
    classes[bit / 8] ^= 0x80 >> bit % 8;
    // The sum covers what follows the start mark, so the mark is left out.
    FileParts::seal(classes, sizeof(KvDwgMark));
    expect(parts.file(), {refusal});
  }
}

// Each table or object is sound but for one reference, or lacks its name.
TEST_F(DwgDamage, ofReferencesLosesNoObject) {
  const KvDbObjectId linetypes = database->getLinetypeTableId(), blocks = database->getBlockTableId(),
                     hidden = addRecord<KvDbLinetypeTableRecord>(linetypes, L"Hidden"),
                     spare = addRecord<KvDbBlockTableRecord>(blocks, L"Spare");
  // Needed by the case in which the table lacks the block of an annotative reference.
  EXPECT_EQ(KvDbAnnotativeObjectPE::cast(openAs(door))->setAnnotativeState(openAs(door), true), eOk);
  const KvDbObjectId begin = openAs<KvDbBlockTableRecord>(door)->openBlockBegin()->objectId();
  // In the named object, the reference "from" is replaced by "to". The sums fit afterwards, so the
  // plain load has to accept each of these files and mend the reference itself.
  const struct {
    const char* name;
    KvDbObjectId object, from, to;
  } kCases[] = {{"the linetypes list a line", linetypes, hidden, lines[2]},
                {"the linetypes list a layer", linetypes, hidden, walls},
                {"the linetypes list a block", linetypes, hidden, door},
                {"the linetypes list model space", linetypes, hidden, database->getModelSpaceId()},
                {"the blocks lack model space", blocks, database->getModelSpaceId(), spare},
                {"the blocks lack that of an annotative reference", blocks, door, spare},
                {"a block belongs to its own beginning", door, blocks, begin}};
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    for (const auto& each : kCases) {
      SCOPED_TRACE(testing::Message() << each.name << ", version " << version);
      FileParts parts(file(version));
      ASSERT_TRUE(parts.redirect(each.object, each.from, each.to));
      expect(parts.file(), {});
    }
    FileParts parts(file(version));
    auto* record = implOf<KvDbSymbolTableRecordImpl>(openAs<KvDbSymbolTableRecord>(hidden));
    // The empty name is needed only while the record is written. The real one is restored at once,
    // because the next version is saved from the same table.
    record->setKeyName(L"");
    rewrite(parts, hidden);
    record->setKeyName(L"Hidden");
    expect(parts.file(), {});
  }
}

// Without its owner, it would be missing in the next file.
TEST_F(DwgDamage, ofTheOwnerOfABlockLeavesTheBlock) {
  // Gives a handle that was in use but has no record in the file, so a reference to it leads
  // nowhere.
  const KvDbObjectId lost = add(KvDbLine::createObject());
  EXPECT_EQ(openAs(lost)->erase(), eOk);
  add(KvDbLine::createObject()); // references to handles behind the last object are dropped
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32})
    for (const KvDbObjectId& block : {database->getModelSpaceId(), door}) {
      SCOPED_TRACE(testing::Message() << kvDbGetObjectIdName(block).toUtf8() << ", version " << version);
      FileParts parts(file(version));
      ASSERT_TRUE(parts.redirect(block, database->getBlockTableId(), lost));
      const KvDbDatabasePtr byThreads = readPartially(parts.file());
      // Has to be set before the load that uses it.
      KvDbFilerController::of(byThreads)->setUseMTEngine(2);
      KvDbFilerController::of(byThreads)->loadDrawingMT(nullptr, nullptr);
      // Four ways to load the same file: at once, on demand, by several threads, and by recovery.
      // Each of them meets the block by another path, and all have to give it the same owner.
      for (const KvDbDatabasePtr& drawing :
           {read(parts.file()), readPartially(parts.file()), byThreads, recover(parts.file())}) {
        EXPECT_EQ(in(drawing, block).safeOpenObject()->ownerId(), drawing->getBlockTableId());
        EXPECT_EQ(contentOf(in(throughFile(drawing, {}), block)), contentOf(block));
      }
    }
}

TEST_F(DwgDamage, aBlockInPlaceOfItsOwnFirstEntityIsRecovered) {
  FileParts parts(file(KvDb::vAC15));
  // The block's list still has the leaf's handle, where there is now a second block that lists the
  // same entities. Following it without a check would not end.
  replace(parts, leaf, door);
  const KvDbDatabasePtr drawing = recover(parts.file());
  EXPECT_EQ(failureOf([&] { throughFile(drawing, {}); }), "");
}

TEST_F(DwgDamage, thatAHostHasMetAndIgnoredStillKeepsTheDrawingFromBeingSaved) {
  FileParts parts(file());
  replace(parts, openAs<KvDbBlockTableRecord>(door)->openBlockEnd()->objectId(), leaf);
  const KvDbDatabasePtr drawing = readPartially(parts.file());
  // The reference itself is intact; the wrong record is that of the block it shows. openObject()
  // reports this with null instead of an exception, so a host can go on.
  EXPECT_TRUE(in(drawing, entrance).openObject().isNull());
  // Closing the input is where a drawing has to be complete without its file. It has to fail here,
  // or a save would silently leave out what could not be read.
  EXPECT_THROW(drawing->closeInput(), KvError);
}

// A recovery can come across an object more than once, through its owner, its neighbours or a
// reference, but the user should see the number of damaged objects.
TEST_F(DwgDamage, eachDamagedObjectCountsOnce) {
  FileParts parts(file());
  for (const KvDbObjectId& id : {lines[1], lines[4], note}) flip(parts.recordOf(id));
  KvDbAuditInfo audit;
  recover(parts.file(), &audit);
  EXPECT_EQ(audit.numErrors(), 3);
}

TEST_F(DwgDamage, withoutATraceOfModelSpaceThereIsNoDrawing) {
  const KvDbDatabasePtr empty = services.createDatabase();
  FileParts parts(fileOf(empty, {}));
  const KvDbBlockTableRecordPtr space = empty->getModelSpaceId().safeOpenObject();
  // An empty drawing has no entities that name model space as their owner, so these three records
  // are all that tells of it. If only the first were gone, as in an earlier case, the recovery
  // would succeed.
  for (const KvDbObjectId& id :
       {space->objectId(), space->openBlockBegin()->objectId(), space->openBlockEnd()->objectId()})
    parts.records.erase(id.getHandle());
  EXPECT_THROW(recover(parts.file()), KvError);
}

TEST_F(DwgDamage, ofValuesThatLoadingReadsCostsNothingElse) {
  // The code 330 is stored as the bytes 74 and 1 (330 = 256 + 74), which the search below looks
  // for.
  constexpr int kCode = 330, kUnknownCode = 80;
  const KvDbXrecordPtr list = KvDbXrecord::createObject();
  // Loading itself reads the list under this name, so a bad value in it is met even if nobody
  // opens the object.
  openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(ACDB_RECOMPOSE_DATA, list);
  EXPECT_EQ(list->setFromRbChain(KvResBuf::newRb(kCode, lines[0])), eOk);
  FileParts parts(file());
  KvDwgBytes& record = parts.recordOf(list->objectId());
  // Values start at any bit, so the search goes bit by bit. It has no limit, since the code was
  // just put there.
  size_t bit = 0;
  while (FileParts::byteAt(record, bit) != kCode % 256 || FileParts::byteAt(record, bit + 8) != kCode / 256) ++bit;
  FileParts::setByteAt(record, bit, kUnknownCode);
  FileParts::setByteAt(record, bit + 8, 0);
  // With a fitting sum, the unknown code is the only thing wrong in the record.
  FileParts::seal(record);
  expect(parts.file(), {});
}

TEST_F(DwgDamage, aRingOfNeighboursEndsTheList) {
  FileParts parts(file(KvDb::vAC15));
  implOf<KvDbEntityImpl>(openAs<KvDbEntity>(lines[3]))->attachEntityStub({lines[2], lines[1]});
  rewrite(parts, lines[3]);
  // A recovery does not depend on the chain and has to keep all lines. The plain load below
  // accepts the file too, but its list ends where the ring closes.
  expect(parts.file(), {});
  // Drops the warnings of the loads in expect(), so that just those of the next load are counted.
  services.warnings.clear();
  const KvDbDatabasePtr drawing = read(parts.file());
  EXPECT_EQ(services.warnings.size(), 1u);
  EXPECT_TRUE(!in(drawing, lines[3]).isErased() && in(drawing, lines[4]).isErased());
}

TEST_F(DwgDamage, aRingOfBlocksHasExtents) {
  const KvDbBlockReferencePtr inner = KvDbBlockReference::createObject();
  // The block now contains a reference to itself. The file is sound; it is the drawing that has a
  // ring.
  inner->setBlockTableRecord(door);
  add(inner, door);
  expect(file(), {});
  KvGeExtents3d box;
  const KvDbDatabasePtr drawing = read(file());
  // The extents of a reference are those of its block, which holds a reference again. The
  // calculation has to stop at the repetition and still give a result.
  EXPECT_EQ(openAs<KvDbEntity>(in(drawing, entrance))->getGeomExtents(box), eOk);
}

TEST_F(DwgDamage, anEntityThatListsItselfIsCopiedChangedAndWritten) {
  const KvDb2dPolylinePtr outline = KvDb2dPolyline::createObject();
  outline->appendVertex(KvDb2dVertex::createObject());
  const KvDbObjectId damaged[] = {entrance, add(outline)};
  FileParts parts(file());
  for (const KvDbObjectId& id : damaged) {
    // The container then has two entries: the attribute or vertex, and the entity itself.
    implOf<KvDbEntityImpl>(openAs<KvDbEntity>(id))->entContainer()->appendId(id);
    rewrite(parts, id);
  }
  const KvDbDatabasePtr drawing = read(parts.file());
  for (const KvDbObjectId& id : damaged) {
    const auto entity = openAs<KvDbEntity>(in(drawing, id));
    ASSERT_EQ(implOf<KvDbEntityImpl>(entity)->entContainer()->numEntries(), 2u);
    // Passes the defaults on to the entities in the container, and so would come back to the
    // entity itself again and again if it followed that entry.
    entity->setDatabaseDefaults(drawing, true);
    // The copy takes over the real entry and drops the one that leads back.
    EXPECT_EQ(implOf<KvDbEntityImpl>(KvDbEntityPtr(entity->clone()))->entContainer()->numEntries(), 1u);
  }
  EXPECT_NO_THROW(read(fileOf(drawing, {KvDb::kDxf, KvDb::vAC32})));
}

TEST_F(DwgDamage, whatNobodyOwnsIsDropped) {
  FileParts parts(file());
  // The parts were made before this, so the note's record is still in the file, while the
  // rewritten folder no longer lists it.
  openAs<KvDbDictionary>(folder)->remove(L"First");
  rewrite(parts, folder);
  const KvDbDatabasePtr drawing = read(parts.file());
  EXPECT_TRUE(in(drawing, note).isErased());
}

// DXF files identify blocks by name, and have a place only for the drawing's own tables and their records.
TEST_F(DwgDamage, leavesDrawingsThatCanBeSavedAsDxfToo) {
  const KvDbObjectId window = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Window");
  // The record of "by" is put in place of the damaged one, which gives the DXF writer names or
  // places that it cannot express as they stand.
  const struct {
    const char* name;
    KvDbObjectId damaged, by;
  } kCases[] = {{"two blocks with one name, the same markers and entities", window, door},
                {"a linetype among the layers", walls, database->getLinetypeContinuousId()},
                {"a table in a dictionary", folder, database->getUCSTableId()}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    FileParts parts(file());
    replace(parts, c.damaged, c.by);
    const KvDbDatabasePtr drawing = recover(parts.file());
    for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC32}) {
      KvDbDatabasePtr saved;
      ASSERT_EQ(failureOf([&] { saved = throughFile(drawing, {KvDb::kDxf, version}); }), "") << version;
      int numDoors = 0;
      // Compares four letters without regard to case, so a second block that was renamed to begin
      // with "Door" counts as well.
      for (const KvDbSymbolTableRecordPtr block : openAs<KvDbSymbolTable>(saved->getBlockTableId())->records())
        numDoors += block->getName().left(4).iCompare(L"Door") == 0;
      // Where the window was replaced by the door, both have to arrive in the file under different
      // names; otherwise there is the one door.
      EXPECT_EQ(numDoors, c.damaged == window ? 2 : 1) << version;
    }
    asserted("multiply owned object"); // it is written once
  }
  const KvDbObjectId layers = database->getLayerTableId(),
                     renamed = addRecord<KvDbLayerTableRecord>(layers, L"Outer walls"); // AC1009 has no blanks in names
  // These pass a plain load, so no recovery mends them first, and the writer of DXF files has to
  // cope with the wrong references.
  const struct {
    const char* name;
    KvDbObjectId object, from, to;
  } kReferences[] = {{"a reference shows a dictionary", entrance, door, folder},
                     {"a layer belongs to a line", renamed, layers, lines[0]}};
  for (const auto& each : kReferences) {
    SCOPED_TRACE(each.name);
    FileParts parts(file());
    ASSERT_TRUE(parts.redirect(each.object, each.from, each.to));
    const KvDbDatabasePtr drawing = read(parts.file());
    for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC32})
      EXPECT_EQ(failureOf([&] { throughFile(drawing, {KvDb::kDxf, version}); }), "") << version;
  }
}

} // namespace
