// Which way of copying keeps what, of the drawing, its blocks and its entities.
#include "DbEntityExtensions.h"
#include "DbGeoData.h"
#include "DbNames.h"
#include "DbObjectContextPE.h"
#include "DbAnnotationScale.h"
#include "DbPlotSettings.h"
#include "DbSummaryInfo.h"
#include "Files.h"
#include "Ge/KvGeExtents3d.h"
#include "TestCopies.h"
#include "XRefMan.h"
#include <filesystem>
#include <functional>

namespace {

// The source has a note and a reference to the block "Door" in model space.
class WhatIsKept : public Copies {
protected:
  using Keys = std::initializer_list<KvString>;

  // The note is appended first and the reference to the door second. byEachWay relies on this
  // order when it takes entity 1 as the reference.
  WhatIsKept() : door(addBlock(source, L"Door")), note(addLine(sourceModel(), 1)) {
    addReference(sourceModel(), door);
    // other programs mark these dictionaries as soft
    addSoftEntry(note, {ACDBCONTEXTDATAMANAGER, KVDB_ANNOTATIONSCALES_COLLECTION});
    // A second path in the same extension dictionary, apart from the one for scales, so that each
    // can be kept or lost separately.
    addSoftEntry(note, {L"SURVEY"});
    addSoftEntry(door, {L"ACAD_ASSOCNETWORK"});
    fillBlock();
    // Differs from the inches of the block on purpose: the tests can tell which of the two units
    // arrived.
    source->setINSUNITS(KvDb::kUnitsFeet);
    openAs<KvDbDictionary>(source->getPlotSettingsDictionaryId(true))->setAt(L"A4", KvDbPlotSettings::createObject());
    const KvDbXrecordPtr group = KvDbXrecord::createObject();
    openAs<KvDbDictionary>(source->getGroupDictionaryId(true))->setAt(L"Notes", group);
    EXPECT_EQ(group->setFromRbChain(KvResBuf::newRb(340, note)), eOk);
    const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(source);
    summary->setText1(L"House");
    // The summary is changed as a separate object and reaches the drawing only by being put back.
    kvdbPutSummaryInfo(summary);
    const KvDbGeoDataPtr place = KvDbGeoData::createObject();
    EXPECT_EQ(place->setBlockTableRecordId(sourceModel()), eOk);
    KvDbObjectId id;
    EXPECT_EQ(place->postToDb(id), eOk);
  }

  // Sets what isLikeDoor() checks, so the two must be changed together.
  void fillBlock() {
    const auto block = openAs<KvDbBlockTableRecord>(door);
    const KvDbObjectId hinge = addLine(door, 2);
    block->setComments(L"One wing");
    block->setExplodable(false);
    block->setBlockInsertUnits(KvDb::kUnitsInches);
    EXPECT_EQ(KvDbAnnotativeObjectPE::cast(block)->setAnnotativeState(block, true), eOk);
    // Xdata can be attached only under a registered application name, so this has to come first.
    source->newRegApp(L"DOORS");
    const KvResBufPtr data = KvResBuf::newRb(1001, L"DOORS");
    data->setNext(KvResBuf::newRb(1005));
    // The handle points to a line in the same block. A copy has to translate it, or it does not
    // lead to the copied line.
    data->last()->setHandle(hinge.getHandle());
    block->setXData(data);
  }

  // The keys form a path: {A, B} makes a dictionary A in the extension dictionary, B inside A and
  // a record inside B. The record makes the innermost dictionary non-empty, which hasEntry()
  // requires.
  static void addSoftEntry(const KvDbObjectId& owner, Keys keys) {
    openAs(owner)->createExtensionDictionary();
    KvDbDictionaryPtr entries = openAs<KvDbDictionary>(openAs(owner)->extensionDictionary());
    for (const KvString& key : keys) {
      const KvDbDictionaryPtr nested = KvDbDictionary::createObject();
      // Each dictionary joins its parent before it gets entries of its own, so the path is built
      // from the outside in.
      entries->setAt(key, nested);
      entries = nested;
    }
    entries->setAt(L"*", KvDbXrecord::createObject());
  }

  // Once a key is missing, the pointer stays null for the remaining keys and the result is false.
  // A path that ends in an empty dictionary also counts as lost.
  static bool hasEntry(const KvDbObject* owner, Keys keys) {
    KvDbDictionaryPtr entries = KvDbDictionary::cast(owner->extensionDictionary().openObject());
    for (const KvString& key : keys)
      if (!entries.isNull()) entries = KvDbDictionary::cast(entries->getAt(key, KvDb::kForRead));
    return !entries.isNull() && entries->numEntries() > 0;
  }

  // The name is not checked, so a renamed copy still passes. The last two conditions demand that
  // the handle in the xdata leads to an object in this very block, and the test for erasure must
  // precede the dereference.
  static bool isLikeDoor(const KvDbBlockTableRecord* block) {
    const KvResBufPtr data = block->xData(L"DOORS");
    const KvDbObjectId hinge =
        data.isNull() ? KvDbObjectId() : block->database()->getKvDbObjectId(data->last()->getHandle());
    return block->comments() == L"One wing" && !block->explodable() &&
           block->blockInsertUnits() == KvDb::kUnitsInches &&
           KvDbAnnotativeObjectPE::cast(block)->annotativeState(block) && !hinge.isErased() &&
           hinge->ownerId() == block->objectId();
  }

  // The set sorts the words and drops duplicates, so expected texts must list them alphabetically,
  // as in "block constraints group".
  static std::string keptIn(KvDbDatabase* drawing) {
    std::set<std::string> kept;
    // Inside this function the name stands for the lambda, not for the member with the id of the
    // line.
    const auto note = [&](bool isKept, const char* what) {
      if (isKept) kept.insert(what);
    };
    // All blocks are searched, model space included, since the ways of copying put things in
    // different places. One find anywhere is enough.
    for (const KvDbBlockTableRecordPtr block : look<KvDbSymbolTable>(drawing->getBlockTableId())->records()) {
      note(isLikeDoor(block), "block");
      note(hasEntry(block, {L"ACAD_ASSOCNETWORK"}), "constraints");
      for (const KvDbEntityPtr entity : block->entities()) {
        note(hasEntry(entity, {ACDBCONTEXTDATAMANAGER, KVDB_ANNOTATIONSCALES_COLLECTION}), "scales");
        note(hasEntry(entity, {L"SURVEY"}), "survey");
      }
    }
    // A dictionary that exists but is empty proves nothing about the copy, so it does not count.
    const auto isFilled = [](const KvDbObjectId& id) {
      return !id.isErased() && look<KvDbDictionary>(id)->numEntries() > 0;
    };
    note(isFilled(drawing->getGroupDictionaryId(false)), "group");
    note(isFilled(drawing->getPlotSettingsDictionaryId(false)), "setup");
    note(kvdbGetSummaryInfo(drawing)->getText1() == L"House", "title");
    KvDbObjectId id;
    note(kvdbGetGeoDataObjId(drawing, id) == eOk, "place");
    std::string text;
    for (const std::string& each : kept) text += (text.empty() ? "" : " ") + each;
    return text;
  }

  KvDbDatabasePtr bound(bool asInserted) {
    // The random name keeps runs from overwriting each other's files. The file is removed after
    // binding, because load() still needs it.
    const std::string path = testing::TempDir() + kvSystemServices()->generateGuid().toUtf8() + ".dwg";
    source->writeFile(KvString::fromUtf8(path.c_str()));
    const KvDbBlockTableRecordPtr block =
        KvDbXRefManExt::addNewXRefDefBlock(database, KvString::fromUtf8(path.c_str()), L"House");
    EXPECT_EQ(KvDbXRefMan::load(block), eOk);
    EXPECT_EQ(KvDbXRefMan::bind(block, asInserted), eOk);
    std::filesystem::remove(path);
    return database;
  }

  const KvDbObjectId door, note;
};

} // namespace

TEST_F(WhatIsKept, byEachWay) {
  const KvDbObjectIdArray all{note, entitiesOf(sourceModel())[1]};
  // Wraps a copy into the fixture's drawing so that it returns this drawing. The member is read
  // when the function runs, after the loop has replaced it with a new one. The copy is captured by
  // value because the wrapper outlives this call.
  const auto into = [&](auto copy) {
    return [this, copy] {
      copy();
      return database;
    };
  };
  // Each row has the way, the words that keptIn() must give and the copy itself. "wblock(block)"
  // lacks "block" because the contents of the door become the model space of the new drawing.
  const struct {
    const char *way, *kept;
    std::function<KvDbDatabasePtr()> copy;
  } kWays[] = {
      {"wblock()", "block constraints group place scales setup title", [&] { return source->wblock(); }},
      {"wblock(model space)", "block constraints place scales", [&] { return source->wblock(sourceModel()); }},
      {"wblock(block)", "constraints", [&] { return source->wblock(door); }},
      {"wblock(ids)", "block constraints place scales", [&] { return source->wblock(all, KvGePoint3d()); }},
      {"wblock(drawing)", "block constraints scales",
       into([&] { source->wblock(database, all, {}, KvDb::kDrcIgnore); })},
      {"wblockCloneObjects", "block constraints scales",
       into([&] { source->wblockCloneObjects(all, model(), *idMap, KvDb::kDrcIgnore); })},
      {"insert(name)", "block constraints group scales setup survey",
       into([&] { database->insert(L"House", source); })},
      {"insert(matrix)", "block constraints group scales setup survey",
       into([&] { database->insert(KvGeMatrix3d(), source); })},
      {"insert(block)", "block setup", into([&] { database->insert(L"Door", L"Gate", source); })},
      {"bind", "block constraints group scales", [&] { return bound(false); }},
      {"bind as inserted", "block constraints group scales", [&] { return bound(true); }},
  };
  for (const auto& [way, kept, copy] : kWays) {
    SCOPED_TRACE(way);
    // A fresh drawing for each way, or the finds of earlier ways would be counted again. The
    // source is shared by all of them.
    database = services.createDatabase();
    EXPECT_EQ(keptIn(throughFile(copy(), {KvDb::kDwg})), kept);
  }
}

// In one direction the inches of the block become INSUNITS of the new drawing, and in the other
// the feet of the source become the units of the new block. With the value 99 in the block, the
// new drawing gets the feet of the source instead.
TEST_F(WhatIsKept, aBlockGivesItsUnitsToItsDrawingAndGetsThemFromThere) {
  EXPECT_EQ(source->wblock(door)->getINSUNITS(), KvDb::kUnitsInches);
  EXPECT_EQ(look<KvDbBlockTableRecord>(database->insert(L"House", source))->blockInsertUnits(), KvDb::kUnitsFeet);
  openAs<KvDbBlockTableRecord>(door)->setBlockInsertUnits(KvDb::UnitsValue(99));
  EXPECT_EQ(source->wblock(door)->getINSUNITS(), KvDb::kUnitsFeet);
}

TEST_F(WhatIsKept, anArrowIsWrittenWithoutThePlaceOfItsDrawing) {
  // Now the header refers to the door as well, so the copy has it as a block besides its contents
  // in model space. That is why "block" joins the "constraints" that byEachWay expects for the
  // same call.
  source->setDimblk(door);
  EXPECT_EQ(keptIn(source->wblock(door)), "block constraints");
}

TEST_F(WhatIsKept, anAnnotativeBlockStaysOneWhenItIsFetchedAgain) {
  const KvDbObjectId handle = addBlock(source, L"Handle");
  addReference(door, handle);
  // Both references show the same block, but only the first gets scales, so the second serves as a
  // control.
  const KvDbObjectId reference = addReference(model(), database->insert(L"Door", L"Door", source)),
                     plain = addReference(model(), look<KvDbBlockReference>(reference)->blockTableRecord());
  const KvDbAnnotationScalePtr half =
      database->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->getContext(L"1:2");
  for (const KvDbAnnotationScalePtr& scale : {database->getCANNOSCALE(), half})
    EXPECT_EQ(KvDbObjectContextInterface::cast(openAs(reference))->addContext(openAs(reference), scale), eOk);
  database->setCANNOSCALE(half);
  const auto heights = [&] {
    std::vector<double> all;
    for (const KvDbObjectId& id : {reference, plain}) {
      KvGeExtents3d box;
      EXPECT_EQ(look<KvDbEntity>(id)->getGeomExtents(box), eOk);
      all.push_back(box.maxPoint().y);
    }
    return all;
  };
  // The line in the door reaches up to y = 1. At the current scale 1:2 the annotative reference is
  // drawn twice as large and reaches 2, while the plain one stays at 1.
  EXPECT_EQ(heights(), (std::vector<double>{2, 1}));
  const KvDbDatabasePtr file = source->wblock(door);
  // The block "Door" exists already, so each way defines it again: from the source, from the
  // drawing written out of the block, and from that drawing after a DWG and a DXF file.
  const std::function<void()> ways[] = {[&] { database->insert(L"Door", L"Door", source); },
                                        [&] { database->insert(L"Door", file); },
                                        [&] { database->insert(L"Door", throughFile(file, {KvDb::kDwg})); },
                                        [&] { database->insert(L"Door", throughFile(file, {KvDb::kDxf})); }};
  for (const auto& insert : ways) {
    expectUndoableCopy(insert);
    // The difference of the addresses is the index of the way, which works because the loop
    // variable is a reference into the array.
    EXPECT_EQ(heights(), (std::vector<double>{2, 1})) << &insert - ways;
  }
  const auto isAnnotative = [&](const KvChar* name, KvDbDatabase* drawing) {
    const KvDbObjectPtr block = look(database->insert(name, drawing));
    return KvDbAnnotativeObjectPE::cast(block)->annotativeState(block);
  };
  // Under a new name the block can take the property only from the inserted drawing. The drawing
  // made from "Handle", which was never annotative, must therefore give a plain block.
  EXPECT_TRUE(isAnnotative(L"Gate", file));
  EXPECT_FALSE(isAnnotative(L"Knob", file->wblock(KvDbSymUtil::getBlockId(L"Handle", file))));
}
