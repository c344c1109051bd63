// What each kind of damage does to a plain load and to a recovery.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DwgFiles.h"
#include "DbObjectName.h"
#include "Ge/KvGeExtents3d.h"

namespace {

using enum KvDwgSection;
using Ids = std::vector<KvDbObjectId>;

// Damages one part of a sound drawing file at a time and compares two ways of loading it: a plain
// read, which refuses with a certain text or takes the file, and a recovery, which may lose only
// certain objects. DwgDamage::expect runs both against an Outcome, and a table of cases feeds it
// for two versions. The remaining tests cover damage that needs checks of its own, such as rings
// of neighbours or entities that list themselves. Damage is done either to the bytes of FileParts
// or by changing the live object and writing its record anew.
struct Outcome {
  std::string refusal; // in the error of a plain load; empty: that takes the file
  Ids lost = {};       // of the watched objects, in a recovery
  // False where the header variables cannot be read; the drawing then has an LTSCALE of 1 instead
  // of 2.5.
  bool keepsVariables = true;
};

struct DwgDamage : DwgFiles {
  // The ASSERT macros leave only this function, so a caller's loop goes on with its next case.
  void expect(const std::string& bytes, const Outcome& outcome) {
    const std::string failure = failureOf([&] { read(bytes); });
    // An empty refusal demands an empty failure; find then gives 0, so the second condition holds
    // by itself.
    EXPECT_TRUE(failure.empty() == outcome.refusal.empty() && failure.find(outcome.refusal) != failure.npos) << failure;

    KvDbAuditInfo audit;
    KvDbDatabasePtr drawing;
    ASSERT_EQ(failureOf([&] { drawing = services.recoverFile(streamOf(bytes).get(), &audit); }), "");
    // What a plain load refuses, a recovery must report; what it takes, a recovery may still find
    // errors in.
    EXPECT_TRUE(audit.numErrors() > 0 || failure.empty());
    EXPECT_EQ(audit.numFixes(), audit.numErrors());
    KvDbDatabasePtr again; // what was recovered is sound, and has its owners
    ASSERT_EQ(failureOf([&] { again = throughFile(drawing, {}); }), "");
    Ids watched = lines;
    watched.insert(watched.end(), {walls, door, leaf, entrance, folder, note});
    // Checks both directions: for a damaged door with {door, leaf} as lost, these two must be
    // erased and all the other watched objects must not be.
    for (const KvDbObjectId& id : watched)
      EXPECT_EQ(in(again, id).isErased(), std::ranges::count(outcome.lost, id) != 0)
          << kvDbGetObjectIdName(id).toUtf8();
    EXPECT_EQ(again->getLTSCALE(), outcome.keepsVariables ? 2.5 : 1);
  }

  // The handle stays that of id while the record comes from by, so a reader finds an object of
  // another kind where it expects the first.
  static void replace(FileParts& parts, const KvDbObjectId& id, const KvDbObjectId& by) {
    ASSERT_TRUE(parts.putCopy(parts.recordOf(by), id.getHandle()));
  }
  // The record that the object would have in that state.
  void rewrite(FileParts& parts, const KvDbObjectId& id) {
    KvStaticRxObject<KvDbFilerController> controller;
    controller.setDatabase(database);
    // The new record joins those already written for the file, so it has to be in the file's
    // version.
    controller.setDwgVer(parts.head.version);
    // The type must be read before the record is cleared, because the new one is written with it.
    const KvUInt16 type = parts.headOf(parts.recordOf(id)).type;
    parts.recordOf(id).clear();
    KvDwgFileWriter(controller).writeRecord(id.safeOpenObject(), type, parts.recordOf(id));
  }
};

// Changes one bit near the end without renewing the CRC, so the two no longer match. The record
// needs at least four bytes.
void flip(KvDwgBytes& record) { record[record.size() - 4] ^= 0x10; }
// Returns a reference, so that a caller can redirect the entry. The handle must be in the map, as
// the result of the search is used without a test.
KvUInt32& placeOf(KvDwgObjectMap& map, const KvDbObjectId& id) {
  return std::ranges::find(map, KvUInt64(id.getHandle()), &KvDwgObjectPlace::handle)->place;
}

TEST_F(DwgDamage, ofSectionsAndRecords) {
  using Parts = FileParts&;
  // Has to come before the files are written: the case of the extension dictionary needs one at
  // the door.
  openAs(door)->createXrecord(L"Maker")->setFromRbChain(KvResBuf::newRb(1, L"Ames"));
  // Hits the last byte ahead of the closing mark, so the mark itself stays intact.
  const auto wrongCrc = [](KvDwgBytes& section) { section[section.size() - sizeof(KvDwgMark) - 1] ^= 1; };
  // Keeps the first half, rounded down: 101 bytes become 50.
  const auto cut = [](KvDwgBytes& bytes) { bytes.resize(bytes.size() / 2); };
  const auto moved = [](KvDwgBytes& bytes) { bytes.insert(bytes.begin(), 3, 0); };
  // This is the fourth byte after the opening mark, the highest one of a little-endian 32-bit
  // number, which thereby becomes at least 0x7F000000.
  const auto overgrown = [](KvDwgBytes& section) { section[sizeof(KvDwgMark) + 3] = 0x7F; };
  const struct {
    const char* name;
    // Works on the parts in place. The map cases only store a function in changeMap, which has no
    // effect until the parts are put together as a file.
    std::function<void(Parts)> damage;
    // Losses follow ownership: a damaged door also costs leaf, and a damaged folder also costs
    // note. Damage to one of the symbol tables costs none of the watched objects.
    Outcome outcome;
  } kCases[] = {
      {"header: CRC", [&](Parts p) { wrongCrc(p.sections[kHeader]); }, {"header variables have a wrong CRC"}},
      {"header: cut", [&](Parts p) { cut(p.sections[kHeader]); }, {"header variables are cut off", {}, false}},
      {"header: moved", [&](Parts p) { moved(p.sections[kHeader]); }, {"header variables", {}, false}},
      {"header: overgrown", [&](Parts p) { overgrown(p.sections[kHeader]); }, {"header variables", {}, false}},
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
         KvDwgBytes& record = p.recordOf(note);
         // Only sets bits, so the result has all six low bits whatever the type was before; the
         // load must then report an unknown object type.
         record[p.headOf(record).lead] |= 0x3F;
         // Without a fitting CRC the load would be refused for that, as after flip, and would not
         // get as far as the type.
         FileParts::seal(record);
       },
       {KvError(eUnknownObjectType).description().toUtf8(), {note}}},
      {"records: the lines around others",
       [&](Parts p) {
         // The lines before, between and after these two must survive, so the gaps may not end the
         // list of entities.
         for (const int i : {1, 5}) flip(p.recordOf(lines[i]));
       },
       {"has a wrong CRC", {lines[1], lines[5]}}},
      {"records, and no map",
       [&](Parts p) {
         cut(p.recordOf(lines[2]));
         // One entry now repeats another's handle, so the map is refused; a recovery must still
         // find all watched objects but the line cut above.
         p.changeMap = [](auto& map) { map[5] = map[4]; };
       },
       {"object map", {lines[2]}}},
      {"a dictionary", [&](Parts p) { flip(p.recordOf(folder)); }, {"has a wrong CRC", {folder, note}}},
      {"a layer", [&](Parts p) { flip(p.recordOf(walls)); }, {"has a wrong CRC", {walls}}},
      {"a block", [&](Parts p) { flip(p.recordOf(door)); }, {"has a wrong CRC", {door, leaf}}},
      {"paper space", [&](Parts p) { flip(p.recordOf(database->getPaperSpaceId())); }, {"has a wrong CRC"}},
      {"the layer table", [&](Parts p) { flip(p.recordOf(database->getLayerTableId())); }, {"has a wrong CRC"}},
      {"the linetype table",
       [&](Parts p) { p.records.erase(database->getLinetypeTableId().getHandle()); },
       {"missing"}},
      {"the block table", [&](Parts p) { flip(p.recordOf(database->getBlockTableId())); }, {"has a wrong CRC"}},
      {"the named objects",
       [&](Parts p) { p.records.erase(database->getNamedObjectsDictionaryId().getHandle()); },
       {"missing", {folder, note}}},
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
         const KvDbObjectId owner = folder->ownerId();
         // Folder owns note, so this closes a ring of two.
         folder->setOwnerId(note);
         rewrite(p, folder);
         // The drawing is shared by all cases and both versions, so the owner has to be put back
         // once the record is written.
         folder->setOwnerId(owner);
       },
       {KvError(eInvalidOwner).description().toUtf8(), {folder, note}}},
  };
  // The case of a foreign header takes one of vAC18, which differs from both of these.
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    const FileParts sound(file(version));
    for (const auto& each : kCases) {
      SCOPED_TRACE(testing::Message() << each.name << ", version " << version);
      // A copy for each case, since the damage would otherwise pile up in the parts.
      FileParts parts = sound;
      each.damage(parts);
      expect(parts.file(), each.outcome);
    }
  }
}

TEST_F(DwgDamage, aFileWithoutItsEndHasAllItsObjects) {
  for (const KvDb::DwgVersion version : kDwgVersions) {
    SCOPED_TRACE(version);
    const std::string bytes = file(version);
    // No ids are named as lost, so every watched object and the header variables must survive the
    // missing 300 or 500 bytes.
    expect(bytes.substr(0, bytes.size() - (version == KvDb::vAC15 ? 300 : 500)), {"damaged"});
  }
}

TEST_F(DwgDamage, thatAHostHasMetAndIgnoredStillKeepsTheDrawingFromBeingSaved) {
  FileParts parts(file());
  replace(parts, openAs<KvDbBlockTableRecord>(door)->openBlockEnd()->objectId(), leaf);
  const KvDbDatabasePtr drawing = readPartially(parts.file());
  // The exception is caught here, as a host might do, yet closing the input must fail all the
  // same.
  EXPECT_THROW(in(drawing, entrance).openObject(), KvError);
  EXPECT_THROW(drawing->closeInput(), KvError);
}

TEST_F(DwgDamage, eachDamagedObjectCountsOnce) {
  FileParts parts(file());
  for (const KvDbObjectId& id : {lines[1], lines[4], note}) flip(parts.recordOf(id));
  KvDbAuditInfo audit;
  services.recoverFile(streamOf(parts.file()).get(), &audit);
  // Three damaged records give three errors: what follows from them, such as a dictionary entry
  // without its object, is not counted again.
  EXPECT_EQ(audit.numErrors(), 3);
}

TEST_F(DwgDamage, withoutModelSpaceThereIsNoDrawing) {
  FileParts parts(file());
  parts.records.erase(database->getModelSpaceId().getHandle());
  EXPECT_THROW(read(parts.file()), KvError);
  // A recovery gets past a damaged block table or missing named objects, but not past a missing
  // model space.
  EXPECT_THROW(services.recoverFile(streamOf(parts.file()).get()), KvError);
}

TEST_F(DwgDamage, aRingOfNeighboursEndsTheList) {
  FileParts parts(file(KvDb::vAC15));
  implOf<KvDbEntityImpl>(openAs(lines[3]))->attachEntityStub({lines[2], lines[1]});
  rewrite(parts, lines[3]);
  expect(parts.file(), {});
  // The loads within expect may have left warnings too, and only those of the next read are to be
  // counted.
  services.warnings.clear();
  const KvDbDatabasePtr drawing = read(parts.file());
  EXPECT_EQ(services.warnings.size(), 1u);
  EXPECT_TRUE(!in(drawing, lines[3]).isErased() && in(drawing, lines[4]).isErased());
}

TEST_F(DwgDamage, aRingOfBlocksHasExtents) {
  const KvDbBlockReferencePtr inner = KvDbBlockReference::createObject();
  // The reference shows the same block that it is added to, so door contains itself; computing the
  // extents must still come to an end.
  inner->setBlockTableRecord(door);
  add(inner, door);
  expect(file(), {});
  KvGeExtents3d box;
  const KvDbDatabasePtr drawing = read(file());
  EXPECT_EQ(openAs<KvDbEntity>(in(drawing, entrance))->getGeomExtents(box), eOk);
}

TEST_F(DwgDamage, anEntityThatListsItselfIsCopiedChangedAndWritten) {
  const KvDb2dPolylinePtr outline = KvDb2dPolyline::createObject();
  outline->appendVertex(KvDb2dVertex::createObject());
  // The outline has one vertex, so its own id becomes the second entry of its list.
  const KvDbObjectId damaged[] = {entrance, add(outline)};
  FileParts parts(file());
  for (const KvDbObjectId& id : damaged) {
    implOf<KvDbEntityImpl>(openAs(id))->entContainer()->appendId(id);
    rewrite(parts, id);
  }
  const KvDbDatabasePtr drawing = read(parts.file());
  for (const KvDbObjectId& id : damaged) {
    const auto entity = openAs<KvDbEntity>(in(drawing, id));
    ASSERT_EQ(implOf<KvDbEntityImpl>(entity)->entContainer()->numEntries(), 2u);
    // Has to end although the entity's list leads back to the entity.
    entity->setDatabaseDefaults(drawing, true);
    // The clone has one entry less, because the entity's entry for itself is not copied.
    EXPECT_EQ(implOf<KvDbEntityImpl>(KvDbEntityPtr(entity->clone()))->entContainer()->numEntries(), 1u);
  }
  EXPECT_NO_THROW(read(fileOf(drawing, {KvDb::kDxf, KvDb::vAC32})));
}

TEST_F(DwgDamage, whatNobodyOwnsIsDropped) {
  FileParts parts(file());
  // The parts were taken before this, so the file still holds the record of note; only the
  // folder's record is replaced, and no entry leads to note any more.
  openAs<KvDbDictionary>(folder)->remove(L"First");
  rewrite(parts, folder);
  const KvDbDatabasePtr drawing = read(parts.file());
  EXPECT_TRUE(in(drawing, note).isErased());
}

} // namespace
