// Block references and texts with several annotation scales.
#include "AnnotationScales.h"
#include "RecordingFilers.h"
#include "Screen.h"

// Checks that block references and texts keep a position, rotation and size of their own per
// annotation scale, through edits, copies, files, undo and exchanged ids. A new tag at 4,2 is
// placed before a test body runs. The tests edit it under some current scale (CANNOSCALE) and
// compare the strings of looks(), which switches the drawing to 1:1 and 1:50 in turn and reads the
// same properties. The current scale is therefore shared between edits and checks: a new position
// belongs to the scale that is current at that moment.
struct Tags : AnnotationScales {
  KvDbBlockReferencePtr tag = placeTag({4, 2, 0});
  // The position and the size at each scale.
  std::string looks(const KvDbBlockReference* reference) {
    const KvDbDerivedWrite derived(reference->database()); // looking must not end redo
    std::string all;
    // The order matters to callers: 1:50 comes last and stays current after the call, so an edit
    // meant for another scale must set CANNOSCALE again.
    for (const KvChar* name : {L"1:1", L"1:50"}) {
      reference->database()->setCANNOSCALE(scale(name, reference->database()));
      char text[80];
      const KvGePoint3d at = reference->position();
      const KvGeScale3d size = reference->scaleFactors();
      std::snprintf(text, sizeof text, "%g,%g x%g/%g @%g; ", at.x, at.y, size.sx, size.sy, reference->rotation());
      all += text;
    }
    return all;
  }
  std::string looks() { return looks(tag); }
};

TEST_F(Tags, haveAPlaceAndSizeOfTheirOwnAtEachScale) {
  EXPECT_TRUE(has(tag, L"1:1")); // the current scale, when it was placed
  // The new scale takes over the place of the existing one, while the size follows the ratio: 1 at
  // 1:1 becomes 50 at 1:50.
  EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  EXPECT_EQ(looks(), "4,2 x1/1 @0; 4,2 x50/50 @0; ");
  database->setCANNOSCALE(scale(L"1:50"));
  tag->setPosition({40, 20, 0});
  tag->setRotation(1);
  EXPECT_EQ(looks(), "4,2 x1/1 @0; 40,20 x50/50 @1; ");
  // Unlike the setters above, which change the current scale alone, a transformation reaches both:
  // 4,2 moves to 5,3 and 40,20 to 41,21.
  EXPECT_EQ(tag->transformBy(KvGeMatrix3d::translation({1, 1, 0})), eOk);
  EXPECT_EQ(looks(), "5,3 x1/1 @0; 41,21 x50/50 @1; ");
  // Mirroring at the plane x = 0 negates x and the x size. The angle 1 becomes 2 pi - 1 = 5.28319,
  // and 0 stays 0.
  EXPECT_EQ(tag->transformBy(KvGeMatrix3d::mirroring(KvGePlane(KvGePoint3d::kOrigin, KvGeVector3d::kXAxis))), eOk);
  EXPECT_EQ(looks(), "-5,3 x-1/1 @0; -41,21 x-50/50 @5.28319; ");
}

TEST_F(Tags, takeNoScaleThatTheDrawingLacks) {
  // The block is plain while the reference is placed, so the reference starts without a scale. The
  // block becomes annotative again afterwards.
  makeAnnotative(block(door), false);
  const KvDbBlockReferencePtr plain = placeTag({});
  makeAnnotative(block(door));
  const KvDbDatabasePtr other = services.createDatabase();
  const KvDbAnnotationScalePtr added = KvDbAnnotationScale::createObject();
  EXPECT_EQ(added->setName(L"1:33"), eOk);
  EXPECT_EQ(scales(other)->addContext(added), eOk);
  const KvDbAnnotationScalePtr foreign = scale(L"1:33", other);
  // The scale is an object of the other drawing and is refused. The refusal must not leave 1:1
  // behind either, or the reference would vanish from views of other scales.
  EXPECT_EQ(KvDbObjectContextInterface::cast(plain)->addContext(plain, foreign), eDifferentDatabase);
  EXPECT_FALSE(has(plain, L"1:1")) << "it is still displayed at all scales";
}

TEST_F(Tags, areGivenToApplicationsAsForTheCurrentScale) {
  EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  database->setCANNOSCALE(scale(L"1:50"));
  tag->setPosition({40, 20, 0});
  const std::string expected = looks();
  KvStaticRxObject<RecordingDxfFiler> groups;
  groups.tape.type = KvDbFiler::kBagFiler;
  groups.tape.database = database;
  tag->dxfOutFields(&groups);
  database->setCANNOSCALE(scale(L"1:50"));
  // Moves the tag away so that reading has something to restore: 1,1 must go back to 40,20 at
  // 1:50.
  tag->setPosition({1, 1, 0});
  EXPECT_EQ(tag->dxfInFields(&groups), eOk);
  EXPECT_EQ(looks(), expected);
}

TEST_F(Tags, keepTheirScalesInCopiesAndFiles) {
  EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  database->setCANNOSCALE(scale(L"1:50"));
  tag->setPosition({40, 20, 0});
  const std::string expected = looks();
  const KvDbObjectId id = tag->objectId();
  const KvDbBlockReferencePtr copy = tag->clone();
  block(database->getModelSpaceId())->appendKvDbEntity(copy);
  EXPECT_EQ(looks(copy), expected);
  tag.release();

  const KvDbIdMappingPtr idMap = KvDbIdMapping::createObject();
  idMap->setDestDb(database);
  database->deepCloneObjects({id}, database->getModelSpaceId(), *idMap);
  KvDbIdPair pair(id);
  ASSERT_TRUE(idMap->lookup(pair));
  EXPECT_EQ(looks(openAs<KvDbBlockReference>(pair.value())), expected);
  EXPECT_EQ(looks(onlyReferenceIn(database->wblock(KvDbObjectIdArray{id}, KvGePoint3d::kOrigin))), expected);

  // The clone and the deep clone are in model space too by now. They have to go before the files
  // are written, because onlyReferenceIn() is used on the result.
  EXPECT_EQ(copy->erase(), eOk);
  EXPECT_EQ(openAs(pair.value())->erase(), eOk);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32}) {
      const KvDbDatabasePtr read = throughFile(database, {type, version});
      EXPECT_EQ(looks(onlyReferenceIn(read)), expected) << type << " " << version;
    }
}

TEST_F(Tags, keepTheirPlaceInFilesWhateverElseHappensWhileTheyAreOpen) {
  EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  database->setCANNOSCALE(scale(L"1:50"));
  const KvDbObjectId id = tag->objectId();
  tag.release();
  // looks() gets the reference of the drawing that was read back, so the original stays at 1:50
  // for the edits below.
  const auto saved = [&] { return looks(onlyReferenceIn(throughFile(database, {KvDb::kDwg, KvDb::vAC32}))); };
  {
    const KvDbBlockReferencePtr open = openAs<KvDbBlockReference>(id);
    // Both changes happen within one opening. The move must be filed for 1:50 although the change
    // before it needs no new graphics.
    open->addPersistentReactor(database->getModelSpaceId()); // does not change the graphics
    open->setPosition({40, 20, 0});
  }
  EXPECT_EQ(saved(), "4,2 x1/1 @0; 40,20 x50/50 @0; ");

  Screen screen;
  database->setGsNode(&screen.node);
  database->startTransaction();
  openAs<KvDbBlockReference>(id)->setPosition({50, 20, 0});
  database->flushGraphics();
  database->endTransaction();
  // The screen is a local variable and the drawing outlives it, so the node must be detached here.
  database->setGsNode(nullptr);
  EXPECT_EQ(saved(), "4,2 x1/1 @0; 50,20 x50/50 @0; ");
}

TEST_F(Tags, areUndoneAndRedoneAtEachScale) {
  tag.release();
  const KvDbObjectId id = onlyReferenceIn(database)->objectId();
  const auto state = [&] { return looks(openAs<KvDbBlockReference>(id)) + filed(id); };
  std::vector<std::string> states{state()};
  const auto step = [&](auto change) {
    database->startUndoRecord();
    // The pointer is a temporary, so the object is closed again before state() opens it.
    change(openAs<KvDbBlockReference>(id));
    states.push_back(state());
  };
  database->clearUndo();
  step([&](const KvDbBlockReferencePtr& open) { EXPECT_EQ(addScale(open, L"1:50"), eOk); });
  step([&](const KvDbBlockReferencePtr& open) { open->setPosition({7, 7, 0}); });
  step([&](const KvDbBlockReferencePtr& open) { EXPECT_EQ(removeScale(open, L"1:1"), eOk); });
  step([&](const KvDbBlockReferencePtr& open) {
    EXPECT_EQ(open->transformBy(KvGeMatrix3d::translation({1, 1, 0})), eOk);
  });
  step([&](const KvDbBlockReferencePtr& open) { EXPECT_EQ(addScale(open, L"1:1"), eOk); });
  expectUndoneAndRedone(states, state);
}

TEST_F(Tags, allGetTheCurrentScaleAndSizeFromTheirBlock) {
  // A size that fits neither scale. It must be replaced by 1 and 50, not multiplied to 150.
  tag->setScaleFactors({3, 3, 3});
  tag.release();
  database->setCANNOSCALE(scale(L"1:50"));
  block(door)->addAnnoScalestoBlkRefs();
  EXPECT_EQ(looks(onlyReferenceIn(database)), "4,2 x1/1 @0; 4,2 x50/50 @0; ");
  // With true, the size at the current scale becomes 1 and the other follows by ratio: 1/50 = 0.02
  // at 1:1.
  block(door)->addAnnoScalestoBlkRefs(true);
  EXPECT_EQ(looks(onlyReferenceIn(database)), "4,2 x0.02/0.02 @0; 4,2 x1/1 @0; ");
}

TEST_F(Tags, getNoScaleFromWorkThatIsTakenBack) {
  // The reference is placed while its block is still plain, so it has no scale when the block
  // becomes annotative.
  const KvDbObjectId sign = addBlock(L"Sign"), placed = place(sign)->objectId();
  makeAnnotative(openAs(sign));
  const auto hasScale = [&] { return has(openAs<KvDbBlockReference>(placed, KvDb::kForRead), L"1:1"); };
  EXPECT_FALSE(hasScale());
  fileOf(database, {KvDb::kDwg, KvDb::vAC15});
  EXPECT_FALSE(hasScale()) << "after a save";
  database->startTransaction();
  openAs<KvDbBlockReference>(placed)->setPosition({1, 1, 0});
  database->abortTransaction();
  EXPECT_FALSE(hasScale()) << "after an abort";
}

TEST_F(Tags, giveTheirScalesAwayWithTheExtensionDictionary) {
  const auto addText = [this] { return block(database->getModelSpaceId())->appendKvDbEntity(text()); };
  const KvDbObjectId id = addText(), plain = addText();
  makeAnnotative(openAs(id));
  // The texts exchange their ids twice. After the first round, id names the text that was plain;
  // after the second, the first text again. The scales must be filed under id both times.
  for (const bool isBack : {false, true}) {
    openAs(id)->swapIdWith(plain, true, true);
    EXPECT_EQ(filed(plain), "nothing") << isBack;
    EXPECT_NE(filed(id), "nothing") << isBack;
  }
  const KvDbEntityPtr moved = openAs<KvDbEntity>(id);
  EXPECT_EQ(moved->erase(), eOk); // for good, as there is no undo history
  EXPECT_NE(filed(block(database->getModelSpaceId())->appendKvDbEntity(moved)), "nothing");
}

TEST_F(Tags, areNotChangedByASaveIfTheirDataWereErased) {
  const KvDbObjectId id = block(database->getModelSpaceId())->appendKvDbEntity(text());
  makeAnnotative(openAs(id));
  const KvDbDictionaryPtr extension = openAs<KvDbDictionary>(openAs(id, KvDb::kForRead)->extensionDictionary());
  const auto openEntry = [](const KvDbDictionaryPtr& in, const KvString& key) {
    return openAs<KvDbDictionary>(in->getAt(key), KvDb::kForRead);
  };
  const KvDbDictionaryPtr filed =
      openEntry(openEntry(extension, L"AcDbContextDataManager"), KVDB_ANNOTATIONSCALES_COLLECTION);
  for (KvDbDictionaryIterator& entry : *filed) EXPECT_EQ(openAs(entry.objectId())->erase(), eOk);
  // Emptied just before the save, the history shows whether the save has changed anything.
  database->clearUndo();
  fileOf(database, {KvDb::kDwg, KvDb::vAC15});
  EXPECT_FALSE(database->hasUndo());
}

TEST_F(Tags, becomePlainEntitiesWithTheOthersOfABlock) {
  const KvDbObjectId room = addBlock(L"Room");
  place(door, {1, 0, 0}, room);
  addLine(room, {0, 0, 0}, {1, 1, 0});
  const KvDbTextPtr note = text();
  block(room)->appendKvDbEntity(note);
  makeAnnotative(note);
  const auto contents = [&] {
    std::string names;
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(room, KvDb::kForRead)->entities())
      names += entity->isA()->dxfName().toUtf8() + " ";
    return names;
  };
  int count = 0;
  // With true, the annotative entities are counted but left as they are: the reference and the
  // text, not the line.
  block(room)->postProcessAnnotativeBTR(count, true);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(contents(), "INSERT LINE TEXT ");
  block(room)->postProcessAnnotativeBTR(count);
  EXPECT_EQ(count, 2);
  // The reference gives way to the line of its block, which goes to the end. The text stays but is
  // plain, so the next call counts nothing.
  EXPECT_EQ(contents(), "LINE TEXT LINE ");
  block(room)->postProcessAnnotativeBTR(count);
  EXPECT_EQ(count, 0);
}
