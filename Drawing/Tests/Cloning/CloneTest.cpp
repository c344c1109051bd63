// The id mapping, and copying chosen objects.
#include "TestCopies.h"

#include "Cloning/DbIdMappingImpl.h"
#include "Cloning/DbXlateFilerImpl.h"
#include "Db2dPolyline.h"
#include "DbArc.h"
#include "DbAttribute.h"
#include "DbCircle.h"
#include "DbLinetypeTableRecord.h"
#include "DbMaterial.h"
#include "DbObjectOverrule.h"
#include "DbSortentsTable.h"
#include "DbTransactionReactor.h"
#include "DbViewport.h"
#include "Files.h"
#include "Growth.h"
#include "RoundTrip.h"

// Checks how an id mapping pairs originals with their copies, and how chosen objects are copied
// within a drawing, into another one or into a new one. Tests build their objects in database or
// source, run a copy with the fixture's idMap, and reach the results through copyOf, which goes by
// the pairs of that mapping. Knots carry links of chosen reference kinds, so that a test can see
// which objects follow and where a link leads afterwards. The diary holds the events that a copy
// sent, and taking its text empties it, so that the next check sees only later events. Where
// source is released before the results are read, the copies have to stand without the drawing
// they came from.
KV_CONS_DEFINE_MEMBERS(Knot, KvDbEntity, KvDbNewObject<Knot>);

TEST_F(Copies, aMappingKeepsItsKeysInTheOrderInWhichTheyCame) {
  Ids ids;
  for (int i = 0; i < 100; ++i) idMap->assign(KvDbIdPair(ids.emplace_back(addLine(model(), i))));
  // A second assignment to a known key replaces its value but does not move the key: ids[1] stays
  // in its place and now leads to ids[2].
  idMap->assign({ids[1], ids[2], true, false, true});
  EXPECT_TRUE(idMap->remove(ids[0]));
  EXPECT_FALSE(idMap->remove(ids[0]));
  // A lookup that fails leaves the pair as it was, so the value ids[5] given here must survive it.
  // The same pair is then assigned, which brings the removed key back at the end.
  KvDbIdPair pair(ids[0], ids[5], true, true, true);
  EXPECT_FALSE(idMap->lookup(pair));
  EXPECT_EQ(pair.value(), ids[5]);
  idMap->assign(pair);
  // The expected order after ids[0] was removed and assigned again: ids[1] to ids[99], then
  // ids[0]. From here on ids[0] is the former ids[1], whose copy is the former ids[2], now ids[1].
  std::rotate(ids.begin(), ids.begin() + 1, ids.end());
  Ids keys;
  const KvDbIdMappingIterPtr it = idMap->newIterator();
  for (it->start(); !it->done(); it->next()) it->getPair(pair), keys.push_back(pair.key());
  EXPECT_EQ(keys, ids);
  EXPECT_EQ(copyOf(ids[0]), ids[1]);
  // The iterator stands behind the last pair here. Reading or advancing it there must throw, not
  // repeat the last pair or return silently.
  EXPECT_EQ(errorCodeOf([&] { it->getPair(pair); }), eOutOfRange);
  EXPECT_EQ(errorCodeOf([&] { it->next(); }), eOutOfRange);
}

// Each call has one thing wrong with it and must throw its own error code. The empty diary at the
// end shows that these checks come before the first event, so that no reactor hears of a copy that
// never begins.
TEST_F(Copies, whatCannotBeCopiedIsRefusedBeforeAnybodyHears) {
  const KvDbObjectId line = addLine(sourceModel(), 1);
  EXPECT_EQ(errorCodeOf([&] { source->deepCloneObjects({line}, {}, *idMap); }), eNullOwner);
  // deepCloneObjects works within one drawing, so an owner in the other drawing is refused. For
  // wblockCloneObjects the same owner is valid, and the call further down fails only because of
  // its way of treating duplicate names.
  EXPECT_EQ(errorCodeOf([&] { source->deepCloneObjects({line}, model(), *idMap); }), eDifferentDatabase);
  EXPECT_EQ(errorCodeOf([&] { source->wblockCloneObjects({line}, {}, *idMap, KvDb::kDrcIgnore); }), eNullOwner);
  EXPECT_EQ(errorCodeOf([&] { source->wblockCloneObjects({line}, model(), *idMap, KvDb::kDrcXrefMangleName); }),
            eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { database->wblock({line}, {}); }), eWrongObjectType);
  EXPECT_EQ(errorCodeOf([&] { database->insert(L"Door", nullptr); }), eNoDatabase);
  EXPECT_EQ(errorCodeOf([&] { database->insert(L"Door", L"Gate", source); }), eBlockNotFound);
  // Nothing to copy is no error, but it is no copy either: no event is sent. The mapping is not
  // open afterwards, so aborting it is silent too.
  source->wblockCloneObjects({}, model(), *idMap, KvDb::kDrcIgnore);
  source->abortDeepClone(*idMap);
  EXPECT_EQ(diary.taken(), "");

  // The context of a mapping is chosen when it is created. This one is meant for another
  // operation, so wblockCloneObjects refuses it although the objects and the owner would do.
  idMap = KvDbIdMapping::createObject(KvDb::kDcInsertMovingSource);
  EXPECT_EQ(errorCodeOf([&] { source->wblockCloneObjects({line}, model(), *idMap, KvDb::kDrcIgnore); }),
            eNotApplicable);
}

// The last argument of deepCloneObjects says that more is to come. The mapping then stays open and
// the links stay untranslated until a call without it. That is why the link from first to second
// can lead to a copy that only the second portion makes, and why the diary shows one copy, not
// two.
TEST_F(Copies, portionsAreOneCopyAndAnEndedMappingBeginsAnew) {
  const KvDbObjectId first = addKnot(model(), 1), second = addKnot(model(), 2);
  openAs<Knot>(first)->link(KvDb::kSoftPointerRef, second);
  database->deepCloneObjects({first}, model(), *idMap, true);
  // A portion has to come on the transaction level on which the copy was left. With another
  // transaction started in between it is refused, but the open copy is not spoilt: once that
  // transaction has ended, the next portion goes through.
  database->startTransaction();
  EXPECT_EQ(errorCodeOf([&] { database->deepCloneObjects({second}, model(), *idMap); }), eNotApplicable);
  database->endTransaction();
  // The object first is named again although the first portion has copied it. It must not be
  // copied twice, which the count of entities at the end of the test would show.
  database->deepCloneObjects({second, first}, model(), *idMap);
  EXPECT_EQ(diary.taken(), "beginDeepClone beginDeepCloneXlation endDeepClone");
  EXPECT_EQ(look<Knot>(copyOf(first))->links[0].id, copyOf(second));

  // This outer transaction belongs to the test. Aborting the copy may take back only what the copy
  // itself began, so one transaction must still be active afterwards.
  database->startTransaction();
  database->deepCloneObjects({first}, model(), *idMap, true);
  const KvDbObjectId aborted = copyOf(first);
  // The second abort finds no open copy and does nothing, so the diary has abortDeepClone once.
  for (int i = 0; i < 2; ++i) database->abortDeepClone(*idMap);
  EXPECT_EQ(diary.taken(), "beginDeepClone abortDeepClone");
  EXPECT_FALSE(aborted.isValid());
  EXPECT_EQ(database->numActiveTransactions(), 1);
  // The mapping is used again after its abort and must have forgotten the earlier pairs. As second
  // is not part of this copy, the soft pointer keeps leading to the original and not to the copy
  // from the first half of the test.
  database->deepCloneObjects({first}, model(), *idMap);
  EXPECT_EQ(look<Knot>(copyOf(first))->links[0].id, second);
  // Two originals, their two copies from the first half, and the one copy just made. The aborted
  // one does not count.
  EXPECT_EQ(entitiesOf(model()).size(), 5u);
  database->endTransaction();
}

// An open copy into another drawing depends on a transaction of the destination. When the host
// aborts that, what was copied so far is gone, and a further portion would continue from objects
// that no longer exist. It must be refused, and the copy is reported as aborted exactly once.
TEST_F(Copies, aCopyWhoseTransactionTheHostHasAbortedGoesNoFurther) {
  const KvDbObjectId line = addLine(sourceModel(), 1);
  source->wblockCloneObjects({line}, model(), *idMap, KvDb::kDrcIgnore, true);
  database->abortTransaction();
  database->startTransaction(); // on the same level, but not the transaction of the copy
  EXPECT_EQ(errorCodeOf([&] { source->wblockCloneObjects({line}, model(), *idMap, KvDb::kDrcIgnore); }),
            eNotApplicable);
  EXPECT_EQ(diary.taken(), "beginDeepClone beginWblockObjects abortDeepClone");
  // The transaction left is the one the test has started. Refusing the portion must not have
  // closed it in place of the lost one.
  EXPECT_EQ(database->numActiveTransactions(), 1);
  database->endTransaction();
  EXPECT_TRUE(isSelfContained(database));
}

// The first undo takes back the second of two steps. After the aborted copy, the next undo must
// reach the first step, so that only the original line is left. If the copy had left a step of its
// own, this undo would be spent on it and the line added in the first step would remain.
TEST_F(Copies, anAbortedCopyLeavesNoStep) {
  const KvDbObjectId line = addLine(model(), 1);
  // With a dictionary and a record below it, the line is copied as several objects, all of which
  // the abort has to take back.
  openAs(line)->createExtensionDictionary();
  openAs<KvDbDictionary>(openAs(line)->extensionDictionary())->setAt(L"X", KvDbXrecord::createObject());
  for (int step = 0; step < 2; ++step) {
    database->startUndoRecord();
    addLine(model(), 2);
  }
  database->undo();
  database->startTransaction();
  database->deepCloneObjects({line}, model(), *idMap);
  database->abortTransaction();
  database->undo();
  EXPECT_EQ(entitiesOf(model()), Ids{line});
}

// The reactor aborts the transaction of the insert just as it is about to end, when endDeepClone
// has already been sent. The insert must notice that its work is gone and fail, not return the id
// of a block that does not exist.
TEST_F(Copies, aCopyThatAReactorAbortsAtTheLastMomentHasFailed) {
  struct Veto : KvStaticRxObject<KvDbTransactionReactor> {
    void transactionAboutToEnd(KvDbDatabase* drawing) override {
      drawing->abortTransaction();
      if (throws) throw KvError(eWriteFailed);
    }
    bool throws = false;
  } veto;
  addLine(sourceModel(), 1);
  database->startTransaction();
  database->addTransactionReactor(&veto);
  // If the reactor only aborts, the insert has to find a reason itself, eNotApplicable. If the
  // reactor also throws, its own error, eWriteFailed, must get through to the caller.
  for (const KvResult reason : {eNotApplicable, eWriteFailed}) {
    veto.throws = reason == eWriteFailed;
    EXPECT_EQ(errorCodeOf([&] { database->insert(L"Door", source); }), reason);
    EXPECT_TRUE(diary.taken().ends_with("endDeepClone abortInsert"));
    // Only the inner transaction was aborted. The outer one, started by the test, must not be
    // taken for it on the way out.
    EXPECT_EQ(database->numActiveTransactions(), 1);
  }
  // The reactor has to go before the outer transaction ends, because it would abort that one as
  // well.
  database->removeTransactionReactor(&veto);
  database->endTransaction();
  EXPECT_TRUE(KvDbSymUtil::getBlockId(L"Door", database).isNull());
}

TEST_F(Copies, aMappingIsFreeAgainWhenTheDrawingOfItsOpenCopyIsGone) {
  const KvDbObjectId line = addLine(sourceModel(), 1);
  // The new drawing is held by nothing but this expression, so it is destroyed at the end of the
  // statement, while the copy into it is still open. The mapping must not hold on to it: the abort
  // has to work without it, and the next copy may go into another drawing.
  source->wblockCloneObjects({line}, services.createDatabase()->getModelSpaceId(), *idMap, KvDb::kDrcIgnore, true);
  source->abortDeepClone(*idMap);
  source->wblockCloneObjects({line}, model(), *idMap, KvDb::kDrcIgnore);
  EXPECT_EQ(entitiesOf(model()), Ids{copyOf(line)});
}

// With kDrcReplace the definitions of source take the names Door and Doors from those of the
// destination. The reactor on the reference then throws when it hears of the copy, and the whole
// operation has to be undone: the former block and layer have their names again and the drawing
// looks as before.
TEST_F(Copies, aFailureAfterNamesWereTakenOverGivesThemBack) {
  struct Refusing : KvStaticRxObject<KvDbObjectReactor> {
    void copied(const KvDbObject*, const KvDbObject*) override { throw KvError(eWriteFailed); }
  } refusing;
  // Both drawings get a block and a layer of the same names, but the layer has colour 1 in source
  // and 2 in database, so a replacement that was not taken back would show in the image.
  for (const KvDbDatabase* drawing : {database.get(), source.get()})
    addLine(addBlock(drawing, L"Door"), 1, addLayer(drawing, L"Doors", drawing == source.get() ? 1 : 2));
  addReference(model(), KvDbSymUtil::getBlockId(L"Door", database));
  const KvDbObjectId reference = addReference(sourceModel(), KvDbSymUtil::getBlockId(L"Door", source));
  look(reference)->addReactor(&refusing);
  const DrawingImage before(database);
  EXPECT_EQ(errorCodeOf([&] { source->wblock(database, {reference}, {}, KvDb::kDrcReplace); }), eWriteFailed);
  // Source goes before the comparison, so that an id in database that still leads there would be
  // found.
  source.release();
  EXPECT_TRUE(sameDrawings(before, DrawingImage(database), isChangedByQueries));
  EXPECT_TRUE(isSelfContained(database));
}

TEST_F(Copies, ownersInARingEndTheirWalks) {
  const KvDbObjectId user = addKnot(sourceModel(), 0), first = addKnot(user, 1), second = addKnot(first, 2);
  // The link from user to first was made as ownership. As a hard pointer it still demands that
  // first be copied, but first now has its owner elsewhere.
  openAs<Knot>(user)->links[0].kind = KvDb::kHardPointerRef;
  openAs<Knot>(second)->link(KvDb::kHardOwnershipRef, first);
  // Now first owns second, second owns first, and each names the other as its owner. A walk
  // upwards from first never reaches a block, so it has to stop when it comes to an object it has
  // met before.
  openAs(first)->setOwnerId(second);
  source->wblockCloneObjects({user}, model(), *idMap, KvDb::kDrcIgnore);
  EXPECT_EQ(copyOf(first)->ownerId(), copyOf(second));

  const KvDbObjectId block = addBlock(database, L"Door"), reference = addReference(model(), block);
  addLine(block, 1);
  addLine(addBlock(source, L"Door"), 2);
  const KvDbXrecordPtr owning = openAs(reference)->createXrecord(L"Ring");
  EXPECT_EQ(owning->setFromRbChain(KvResBuf::newRb(360, reference)), eOk);
  database->insert(L"Door", L"Door", source);
  EXPECT_EQ(linesOf(block), std::vector<double>{2});
}

TEST_F(Copies, aCopiedBlockHasItsOwnReferencesAndItsDrawOrder) {
  const KvDbObjectId door = addBlock(database, L"Door"), room = addBlock(database, L"*U");
  const KvDbObjectId bottom = addLine(room, 1), inner = addReference(room, door), outer = addReference(model(), room);
  addLine(room, 2);
  openAs<KvDbBlockTableRecord>(room)->getSortentsTable()->moveToTop({bottom});
  expectUndoableCopy([&] {
    database->startTransaction();
    // The reference inner is named by itself and also lies in the block room, which follows it in
    // the list. It must be copied once, as part of the copied block. The check below shows this,
    // as door has just one new user.
    database->deepCloneObjects({inner, room}, database->getBlockTableId(), *idMap);
    EXPECT_EQ(usersOf(door), (Ids{inner, copyOf(inner)})); // before any object is closed
    database->endTransaction();
  });
  EXPECT_EQ(usersOf(room), Ids{outer});
  // Only outer shows the original room. Its place in that list must not be copied along, as
  // nothing refers to the copied block yet.
  EXPECT_EQ(usersOf(copyOf(room)), Ids{});
  EXPECT_EQ(linesOf(copyOf(room), true), (std::vector<double>{2, 1}));
  // Room is an anonymous block, and names in the block table are unique, so the copy has to get a
  // name of its own.
  EXPECT_NE(KvDbSymUtil::getSymbolName(copyOf(room)), KvDbSymUtil::getSymbolName(room));
}

TEST_F(Copies, ofSingleEntitiesAreDrawnInTheOrderOfTheirOriginals) {
  const auto fill = [](const KvDbObjectId& block) {
    const KvDbObjectIdArray ids{addLine(block, 1), addLine(block, 2), addLine(block, 3)};
    openAs<KvDbBlockTableRecord>(block)->getSortentsTable()->moveToBottom({ids[2]});
    return ids;
  };
  const KvDbObjectIdArray own = fill(addBlock(database, L"Door")), other = fill(source->getPaperSpaceId());
  const std::function<void(KvDbObjectId)> ways[] = {
      [&](auto to) { database->deepCloneObjects(own, to, *idMap); },
      [&](auto to) {
        database->deepCloneObjects({own[1]}, to, *idMap, true);
        database->deepCloneObjects({own[0], own[2]}, to, *idMap);
      },
      [&](auto to) { source->wblockCloneObjects(other, to, *idMap, KvDb::kDrcIgnore); }};
  for (const auto& copy : ways)
    for (const bool hasOrder : {false, true}) {
      const KvDbObjectId room = addBlock(database, L"*U");
      const KvDbObjectId top = addLine(room, 7);
      addLine(room, 8);
      // Without an order of its own the block draws 7, 8. With 7 on top it draws 8, 7. In both
      // cases the copies follow as 3, 1, 2, so an order that exists is extended and not replaced.
      if (hasOrder) openAs<KvDbBlockTableRecord>(room)->getSortentsTable()->moveToTop({top});
      idMap = KvDbIdMapping::createObject();
      expectUndoableCopy([&] { copy(room); });
      EXPECT_EQ(linesOf(room, true),
                (hasOrder ? std::vector<double>{8, 7, 3, 1, 2} : std::vector<double>{7, 8, 3, 1, 2}));
    }
  source->wblock(database, other, {}, KvDb::kDrcIgnore);
  EXPECT_EQ(linesOf(model(), true), (std::vector<double>{3, 1, 2}));
  EXPECT_EQ(linesOf(source->wblock(other, {})->getModelSpaceId(), true), (std::vector<double>{3, 1, 2}));
}

// Extended data hold a layer by its name (1003) and an object by its handle (1005), and the record
// holds a hard pointer (340). None of these is an id, yet the copy must bring the layer and the
// line along and have its handles changed to those in the destination.
TEST_F(Copies, handlesInXrecordsAndExtendedDataFollowIntoTheOtherDrawing) {
  for (int i = 0; i < 9; ++i) addLine(model(), i); // so that handles differ between the two drawings
  const KvDbObjectId layer = addLayer(source, L"Noted", 3), first = addLine(sourceModel(), 1),
                     second = addLine(sourceModel(), 2);
  source->newRegApp(L"NOTES");
  const KvResBufPtr data = KvResBuf::newRb(1001, L"NOTES");
  data->setNext(KvResBuf::newRb(1003, L"Noted"));
  data->next()->setNext(KvResBuf::newRb(1005));
  data->last()->setHandle(second.getHandle());
  openAs(first)->setXData(data);
  EXPECT_EQ(openAs(first)->createXrecord(L"Other")->setFromRbChain(KvResBuf::newRb(340, second)), eOk);
  // A persistent reactor is a reference back to an object that watches. It is not followed, so the
  // list of the copy ends up empty.
  openAs(first)->addPersistentReactor(addLine(sourceModel(), 3));
  expectUndoableCopy([&] { source->wblockCloneObjects({first}, model(), *idMap, KvDb::kDrcIgnore); });
  const KvDbObjectId copy = copyOf(first), needed = copyOf(second);
  EXPECT_EQ(KvDbSymUtil::getSymbolName(copyOf(layer)), L"Noted");
  source.release();
  const KvResBufPtr copied = look(copy)->xData(L"NOTES");
  EXPECT_EQ(copied->next()->getString(), L"Noted");
  EXPECT_EQ(copied->last()->getHandle(), needed.getHandle());
  // The record that came with the copy already has this key, so its data are read here and not
  // those of a new, empty record.
  EXPECT_EQ(openAs(copy)->createXrecord(L"Other")->rbChain()->getHandle(), needed.getHandle());
  EXPECT_TRUE(look(copy)->getPersistentReactors().isEmpty());
}

// Applications keep data in the extension dictionary of a layer, block or table, and refer to them. Where the
// destination has the definition too, its own data stay as they are.
TEST_F(Copies, referToTheDataOfTheDefinitionsThatAreThere) {
  // Puts a record under the key at two depths, directly in the extension dictionary and in a
  // dictionary Inner below it, and returns both ids in this order. It is called twice for one
  // holder, so Inner is created only if it is not there yet.
  const auto addData = [](const KvDbObjectId& holder, const KvChar* key) {
    openAs(holder)->createExtensionDictionary();
    const auto data = openAs<KvDbDictionary>(openAs(holder)->extensionDictionary());
    if (!data->has(L"Inner")) data->setAt(L"Inner", KvDbDictionary::createObject());
    const auto inner = openAs<KvDbDictionary>(data->getAt(L"Inner"));
    return Ids{data->setAt(key, KvDbXrecord::createObject()), inner->setAt(key, KvDbXrecord::createObject())};
  };
  const std::function<KvDbObjectId(const KvDbDatabase*)> holders[] = {
      [](const KvDbDatabase* drawing) { return KvDbSymUtil::getLayerId(L"Walls", drawing); },
      [](const KvDbDatabase* drawing) { return drawing->getLayerZeroId(); },
      [](const KvDbDatabase* drawing) { return KvDbSymUtil::getBlockId(L"Door", drawing); },
      [](const KvDbDatabase* drawing) { return drawing->getModelSpaceId(); },
      [](const KvDbDatabase* drawing) { return drawing->getLayerTableId(); }};
  const std::function<void()> ways[] = {[&] {
                                          source->wblockCloneObjects({entitiesOf(sourceModel())[0]}, model(),
                                                                     *KvDbIdMapping::createObject(), KvDb::kDrcIgnore);
                                        },
                                        [&] { database->insert(KvGeMatrix3d(), source); }};
  for (const auto& holderIn : holders)
    for (const auto& way : ways) {
      SCOPED_TRACE(testing::Message() << &holderIn - holders << ", " << &way - ways);
      database = services.createDatabase();
      source = services.createDatabase();
      for (const KvDbDatabasePtr& drawing : {database, source}) {
        addLayer(drawing, L"Walls", 1);
        addBlock(drawing, L"Door");
      }
      const Ids theirs = addData(holderIn(source), L"Price"), only = addData(holderIn(source), L"Only there"),
                own = addData(holderIn(database), L"Price");
      // The destination has an entry of the same name, but it is a dictionary where source has a
      // record. It cannot stand for that record, so links[2] must become null. For links[3] there
      // is no entry at all, with the same result.
      openAs<KvDbDictionary>(openAs(holderIn(database))->extensionDictionary())
          ->setAt(L"Only there", KvDbDictionary::createObject()); // of another class
      const KvDbObjectId knot = addKnot(sourceModel(), 1);
      EXPECT_EQ(openAs<KvDbEntity>(knot)->setLayer(L"Walls"), eOk);
      // The links are, in this order, the outer and inner Price and the outer and inner Only
      // there. The first two have counterparts in the destination and must lead to own.
      for (const KvDbObjectId& id : {theirs[0], theirs[1], only[0], only[1]})
        openAs<Knot>(knot)->link(KvDb::kHardPointerRef, id);
      const DrawingImage before(database);
      expectUndoableCopy(way);
      ASSERT_EQ(entitiesOf(model()).size(), 1u);
      const KnotPtr copy = look<Knot>(entitiesOf(model())[0]);
      EXPECT_EQ((Ids{copy->links[0].id, copy->links[1].id}), own);
      EXPECT_TRUE(copy->links[2].id.isNull() && copy->links[3].id.isNull());
      // Goes through what has changed in the destination and fails for a dictionary whose
      // difference has a value, as the dictionaries that were there must not gain or lose entries.
      for (const DrawingImage::Difference& each : before.differencesTo(DrawingImage(database)))
        EXPECT_FALSE(each.name.starts_with("AcDbDictionary(") && !each.value.empty()) << each.name << each.value;
    }
}

TEST_F(Copies, groupsComeWithAllTheirEntitiesOrNotAtAll) {
  const auto numGroups = [](const KvDbDatabase* drawing) {
    return look<KvDbDictionary>(drawing->getGroupDictionaryId(true))->numEntries();
  };
  const KvDbObjectId door = addBlock(source, L"Door"), leaf = addLine(door, 1), frame = addLine(door, 2),
                     erased = addLine(sourceModel(), 3), wall = addLine(sourceModel(), 4);
  addReference(sourceModel(), door);
  // Of these five groups the first has its living members in the door, the second has one member
  // inside and one outside, the third has one outside only, and the last two have no living member
  // once erased is gone.
  for (const Ids& members : {Ids{leaf, frame, erased}, {wall, frame}, {wall}, {erased}, {}}) addGroup(L"*A", members);
  EXPECT_EQ(openAs(erased)->erase(), eOk);

  database->insert(L"Door", L"Door", source);
  // Only the group whose living members all came with the door follows. The group of wall and
  // frame stays away, and it must not pull the wall into the model space either.
  EXPECT_EQ(numGroups(database), 1u);
  EXPECT_EQ(entitiesOf(model()), Ids{});
  for (int i = 0; i < 2; ++i) { // the second time, the door and its group are there
    database->insert(i ? L"Again" : L"House", source);
    // One group is there already and each insert of the whole drawing adds two: 1 + 2 = 3, then 3
    // + 2 = 5.
    EXPECT_EQ(numGroups(database), 3u + 2 * i);
  }
  source->insert(L"Door", L"Gate", source);
  // Source has kept its five groups, and the copy of the door within the same drawing gets one of
  // its own, which makes six.
  EXPECT_EQ(numGroups(source), 6u);
}

TEST_F(Copies, haveTheXrecordsUnderAPathOfKeys) {
  const KvDbObjectId line = addLine(sourceModel(), 1);
  KvArray<KvString> path;
  for (const KvChar* key : {L"Survey", L"2026", L"Heights"}) path.append(key);
  // Opening for writing creates the dictionaries on the way, so the record lies two dictionaries
  // below the extension dictionary of the line.
  EXPECT_EQ(KvDbXrecord::open(openAs(line), path, KvDb::kForWrite)->setFromRbChain(KvResBuf::newRb(40, 2.5)), eOk);
  const KvDbDatabasePtr saved = throughFile(source, {KvDb::kDxf});
  for (KvDbDatabase* from : {source.get(), saved.get()}) {
    const KvDbIdMappingPtr copies = KvDbIdMapping::createObject();
    // The drawing read from the file has other ids but the same handles, so the handle finds the
    // line in both. The lookup then fills in the copy as the value of this pair.
    KvDbIdPair pair(from->getKvDbObjectId(line.getHandle()));
    from->wblockCloneObjects({pair.key()}, model(), *copies, KvDb::kDrcIgnore);
    ASSERT_TRUE(copies->lookup(pair));
    const KvDbXrecordPtr heights = KvDbXrecord::open(openAs(pair.value()), path, KvDb::kForRead);
    ASSERT_FALSE(heights.isNull());
    EXPECT_EQ(heights->rbChain()->getDouble(), 2.5);
  }
}

// Layer Both exists in the two drawings, Copied comes along because the line lies on it, and
// Missing is known only to the list of the viewport. Being frozen is no reason to copy a layer, so
// Missing drops out of the list, while Both is replaced by the layer of the destination.
TEST_F(Copies, keepLayersFrozenInTheirViewports) {
  const KvDbObjectId both = addLayer(source, L"Both", 1), copied = addLayer(source, L"Copied", 2),
                     missing = addLayer(source, L"Missing", 3), own = addLayer(database, L"Both", 4);
  const KvDbObjectId id = append(source->getPaperSpaceId(), KvDbViewport::createObject());
  openAs<KvDbViewport>(id)->freezeLayersInViewport({both, copied, missing});
  // This line weight holds in one viewport only and is kept with the layer. It has to pass to the
  // layer of the destination and be filed there under the copied viewport.
  openAs<KvDbLayerTableRecord>(both)->setLineWeight(KvDb::LineWeight(50), id);
  const KvDbObjectId line = addLine(source->getPaperSpaceId(), 1, copied);
  expectUndoableCopy([&] {
    source->wblockCloneObjects({id, line}, database->getPaperSpaceId(), *idMap, KvDb::kDrcIgnore);
  });
  KvDbObjectIdArray frozen;
  look<KvDbViewport>(copyOf(id))->getFrozenLayerList(frozen);
  EXPECT_EQ(frozen, (KvDbObjectIdArray{own, look<KvDbEntity>(copyOf(line))->layerId()}));
  EXPECT_EQ(look<KvDbLayerTableRecord>(own)->lineWeight(copyOf(id)), KvDb::LineWeight(50));
  EXPECT_TRUE(KvDbSymUtil::getLayerId(L"Missing", database).isNull());
}

TEST_F(Copies, anEntityThatIsNeededComesWithItsBlockOrNotAtAll) {
  const KvDbObjectId knot = addKnot(sourceModel(), 1), known = addBlock(database, L"Known");
  for (const KvChar* name : {L"New", L"Known"}) {
    const KvDbObjectId block = addBlock(source, name);
    addLine(block, 1);
    openAs<Knot>(knot)->link(KvDb::kHardPointerRef, addLine(block, 2));
  }
  expectUndoableCopy([&] { source->wblockCloneObjects({knot}, model(), *idMap, KvDb::kDrcIgnore); });
  EXPECT_EQ(look<Knot>(copyOf(knot))->links[0].id, entitiesOf(KvDbSymUtil::getBlockId(L"New", database)).at(1));
  // Known exists in the destination, and its definition there is kept. The linked line has no
  // counterpart in it and must not be added to it, so the link becomes null and the block stays
  // empty.
  EXPECT_TRUE(look<Knot>(copyOf(knot))->links[1].id.isNull());
  EXPECT_EQ(entitiesOf(known), Ids{});
}

TEST_F(Copies, longChainsNeedNeitherADeepStackNorQuadraticTime) {
  EXPECT_TRUE(isNotQuadratic(8000, [&](int n) {
    const KvDbObjectId head = addKnot(sourceModel(), 0);
    KvDbObjectId last = head;
    // Each knot is owned by the one before, so the chain is n objects deep. Code that calls itself
    // once for each owned object would run out of stack here.
    for (int i = 1; i < n; ++i) last = addKnot(last, i);
    source->wblockCloneObjects({head}, model(), *idMap, KvDb::kDrcIgnore);
    EXPECT_EQ(look<Knot>(copyOf(last))->ownerId(), copyOf(last->ownerId()));
  }));
}

TEST_F(Copies, replacingManyLayersIsNotQuadratic) {
  EXPECT_TRUE(isNotQuadratic(1600, [&](int n) {
    const KvDbDatabasePtr from = services.createDatabase(), to = services.createDatabase();
    KvDbObjectIdArray layers;
    for (int i = 0; i < n; ++i) layers.append(addLayer(from, KvString().format(L"L%d", i), 1));
    // The first pass adds the layers. In the second all names are taken, so each layer replaces
    // the one before it, and this must not cost a search through the whole table every time.
    for (int i = 0; i < 2; ++i) from->wblockCloneObjects(layers, to->getLayerTableId(), *idMap, KvDb::kDrcReplace);
  }));
}

TEST_F(Copies, anOverruleMayKeepAnObjectOutAndOriginalsHearOfTheirCopies) {
  struct NoOddOnes : KvStaticRxObject<KvDbObjectOverrule> {
    bool isApplicable(const KvRxObject*) const override { return true; }
    KvDbObjectPtr deepClone(const KvDbObject* object, KvDbIdMapping& map, KvDbObject* owner, bool isPrimary) override {
      // Returning null keeps an object out of the copy. The owner has number 0 and the second
      // child number 2, so only the child with number 1 is left out, and the link to it becomes
      // null.
      return KnotPtr(object)->number % 2 ? nullptr : KvDbObjectOverrule::deepClone(object, map, owner, isPrimary);
    }
  } overrule;
  struct Watcher : KvStaticRxObject<KvDbObjectReactor> {
    // Notes where links[1] of the copy leads at the moment of the call. The expected id is the
    // copied child, so originals hear of their copies only after the links have been translated.
    void copied(const KvDbObject*, const KvDbObject* copy) override { heard.push_back(KnotPtr(copy)->links[1].id); }
    Ids heard;
  } watcher;
  const KvDbObjectId owner = addKnot(model(), 0);
  addKnot(owner, 1);
  const KvDbObjectId even = addKnot(owner, 2);
  look(owner)->addReactor(&watcher);
  KvRxOverrule::addOverrule(Knot::desc(), &overrule, KvRx::kObjectOverrule);
  KvRxOverrule::s_bIsOverruling = true;
  database->deepCloneObjects({owner}, model(), *idMap);
  KvRxOverrule::s_bIsOverruling = false;
  // Overrules are registered for the whole process and this one lives on the stack, so it has to
  // be taken out before the test ends.
  KvRxOverrule::removeOverrule(Knot::desc(), &overrule, KvRx::kObjectOverrule);
  look(owner)->removeReactor(&watcher);
  EXPECT_TRUE(look<Knot>(copyOf(owner))->links[0].id.isNull());
  EXPECT_EQ(watcher.heard, Ids{copyOf(even)});
}

TEST_F(Copies, oneObjectIsFiledAgainThroughAMappingOfTheCallers) {
  struct KeepsSoftPointers : KvStaticRxObject<KvDbXlateFilerImpl> {
    // Reads the id as it stands, past the translation in the filer. Soft pointers therefore stay
    // on the original while hard pointers go through the mapping.
    KvDbObjectId rdSoftPointerId() override { return KvDbMemoryCopyFiler::rdId(KvDb::kSoftPointerRef); }
  } filer;
  const KvDbObjectId knot = addKnot(model(), 0), from = addLine(model(), 1), to = addLine(model(), 2);
  for (const auto kind : {KvDb::kSoftPointerRef, KvDb::kHardPointerRef}) openAs<Knot>(knot)->link(kind, from);
  idMap->assign({from, to, false, true, false});
  filer.setIdMapping(idMap);
  // By default the filer touches only objects whose ids are still in flux, as in a fresh copy.
  // This knot is an ordinary object, so nothing changes until that limit is lifted.
  filer.translateObjectIds(openAs(knot));
  EXPECT_EQ(look<Knot>(knot)->links[1].id, from);
  filer.setInFluxOnly(false);
  expectUndoableCopy([&] { filer.translateObjectIds(openAs(knot)); });
  EXPECT_EQ(look<Knot>(knot)->links[0].id, from);
  EXPECT_EQ(look<Knot>(knot)->links[1].id, to);
}

TEST_F(Copies, aLockedLayerStopsNoCopy) {
  services.setHonourLockedLayer(true);
  const KvDbObjectId locked = addLayer(source, L"Locked", 1);
  addLine(sourceModel(), 1, locked);
  openAs<KvDbLayerTableRecord>(locked)->setIsLocked(true);
  database->insert(KvGeMatrix3d::translation({1, 0, 0}), source);
  // The line is moved from 1 to 2 although its layer is locked and the host honours locks. Placing
  // the copy is part of the insert and not an edit by the user.
  EXPECT_EQ(linesOf(model()), std::vector<double>{2});
}

// The persistent reactor is not copied. It makes the second entity of each pair pass through the filers completely.
TEST_F(Copies, plainEntitiesArriveAsThoseThatAreFiled) {
  const KvDbObjectId layer = addLayer(source, L"Walls", 3), watcher = addLayer(source, L"Watcher", 1);
  const KvDbObjectId linetype = addRecord<KvDbLinetypeTableRecord>(source->getLinetypeTableId(), L"Dashed");
  const KvDbObjectId material =
      openAs<KvDbDictionary>(source->getMaterialDictionaryId(true))->setAt(L"Oak", KvDbMaterial::createObject());
  for (const KvRxClass* cls : {KvDbLine::desc(), KvDbCircle::desc(), KvDbArc::desc()})
    for (const bool hasOwnStyles : {false, true}) {
      KvDbObjectIdArray twins;
      for (int i = 0; i < 2; ++i) {
        const KvSmartPtr<KvDbPlanarEntity> entity = cls->create();
        twins.append(append(sourceModel(), entity));
        entity->setThickness(2);
        // The turn about the x axis through a point off the origin gives the entities a position
        // and a plane that differ from the defaults, so data lost on the way would show.
        EXPECT_EQ(entity->transformBy(KvGeMatrix3d::rotation(1, KvGeVector3d::kXAxis, {1, 2, 3})), eOk);
        EXPECT_EQ(entity->setColorIndex(5), eOk);
        if (!hasOwnStyles) continue;
        EXPECT_EQ(entity->setLayer(layer), eOk);
        EXPECT_EQ(entity->setLinetype(linetype), eOk);
        EXPECT_EQ(entity->setMaterial(material), eOk);
      }
      openAs<KvDbEntity>(twins[1])->addPersistentReactor(watcher);
      expectUndoableCopy([&] { source->wblockCloneObjects(twins, model(), *idMap, KvDb::kDrcIgnore); });
      const KvDbEntityPtr plain = look(copyOf(twins[0])), filed = look(copyOf(twins[1]));
      // The two copies differ in id and handle, so they are compared through clones that lie in no
      // drawing.
      EXPECT_TRUE(sameObjects(KvDbObjectPtr(plain->clone()), KvDbObjectPtr(filed->clone()))) << cls->name().toUtf8();
      EXPECT_EQ(plain->layer(), hasOwnStyles ? L"Walls" : L"0");
      EXPECT_EQ(plain->materialId(), filed->materialId());
    }
}

// Leader adds a reference to a line but passes for a KvDbLine, since it has no class object.
// Whoever copies lines by a shorter way must not go by the class object alone, or target would
// stay behind or keep leading into source.
TEST_F(Copies, aHostsClassBelowAPlainOneIsFiledWhole) {
  struct Leader : KvDbLine { // has no class object of its own
    void dwgOutFields(KvDbDwgFiler* filer) const override {
      KvDbLine::dwgOutFields(filer);
      filer->wrHardPointerId(target);
    }
    KvResult dwgInFields(KvDbDwgFiler* filer) override {
      const KvResult result = KvDbLine::dwgInFields(filer);
      target = filer->rdHardPointerId();
      return result;
    }
    KvDbObjectId target;
  };
  const struct Replaced {
    // Puts the usual constructor back also when the test is left by an exception, since later
    // tests create lines as well.
    ~Replaced() { KvDbLine::desc()->setConstructor(KvDbLine::pseudoConstructor); }
  } replaced;
  KvDbLine::desc()->setConstructor([] { return KvRxObjectPtr(new Leader, kKvRxAttach); });
  const KvDbObjectId line = addLine(sourceModel(), 1), layer = addLayer(source, L"Far", 1);
  dynamic_cast<Leader&>(*openAs<KvDbLine>(line).get()).target = layer;
  source->wblockCloneObjects({line}, model(), *idMap, KvDb::kDrcIgnore);
  EXPECT_EQ(dynamic_cast<Leader&>(*look(copyOf(line)).get()).target, KvDbSymUtil::getLayerId(L"Far", database));
}

TEST_F(Copies, thatAnApplicationChangesTooEarlyLeaveTheirOriginals) {
  struct Changer : KvStaticRxObject<KvRxEventReactor> {
    // At this event the copies exist, but their ids still lead to the originals. A change that
    // passes down to vertices or attributes could therefore reach those of the originals. Only the
    // parts that were added to the copies here may be moved and coloured.
    void beginDeepCloneXlation(KvDbIdMapping& idMap) override {
      const KvDbObjectId ids[] = {kvdbPairOf(idMap, polyline).value(), kvdbPairOf(idMap, reference).value()};
      openAs(ids[0])->copyFrom(KvDb2dPolyline::createObject());
      openAs<KvDb2dPolyline>(ids[0])->appendVertex(vertex);
      openAs<KvDbBlockReference>(ids[1])->appendAttribute(attribute);
      for (const KvDbObjectId& id : ids) {
        EXPECT_EQ(openAs<KvDbEntity>(id)->transformBy(KvGeMatrix3d::translation({5, 0, 0})), eOk);
        EXPECT_EQ(openAs<KvDbEntity>(id)->setColorIndex(3), eOk);
      }
    }
    KvDbObjectId polyline, reference;
    KvDb2dVertexPtr vertex = KvDb2dVertex::createObject();
    KvDbAttributePtr attribute = KvDbAttribute::createObject();
  } changer;
  const KvDb2dVertexPtr vertex = KvDb2dVertex::createObject();
  const KvDbAttributePtr attribute = KvDbAttribute::createObject();
  const KvDb2dPolylinePtr polyline = KvDb2dPolyline::createObject();
  changer.polyline = append(model(), polyline);
  polyline->appendVertex(vertex);
  changer.reference = addReference(model(), addBlock(database, L"Door"));
  openAs<KvDbBlockReference>(changer.reference)->appendAttribute(attribute);
  kvrxEvent()->addReactor(&changer);
  database->deepCloneObjects({changer.polyline, changer.reference}, model(), *idMap);
  kvrxEvent()->removeReactor(&changer);
  EXPECT_TRUE(vertex->position().x == 0 && vertex->colorIndex() != 3 && !vertex->isErased());
  EXPECT_EQ(attribute->position().x, 0);
  EXPECT_TRUE(changer.vertex->position().x == 5 && changer.vertex->colorIndex() == 3);
  EXPECT_EQ(changer.attribute->position().x, 5);
}

TEST_F(Copies, inFluxMoveTheirPartsAlsoOutsideADrawing) {
  const KvDb2dPolylinePtr replaced = KvDb2dPolyline::createObject();
  const KvDb2dVertexPtr vertex = KvDb2dVertex::createObject();
  append(model(), replaced);
  // While ids are in flux the polyline has to keep an appended vertex itself, as it cannot rely on
  // its ids to reach it. After the handover it is no longer the object in the drawing, yet moving
  // it must still move this vertex.
  replaced->setKvDbObjectIdsInFlux();
  replaced->handOverTo(KvDb2dPolyline::createObject());
  replaced->appendVertex(vertex);
  const KvDbBlockReferencePtr unplaced = KvDbBlockReference::createObject();
  const KvDbAttributePtr attribute = KvDbAttribute::createObject();
  unplaced->appendAttribute(attribute);
  unplaced->setKvDbObjectIdsInFlux();
  for (const KvDbEntityPtr& copy : {KvDbEntityPtr(replaced), KvDbEntityPtr(unplaced)})
    EXPECT_EQ(copy->transformBy(KvGeMatrix3d::translation({5, 0, 0})), eOk);
  EXPECT_EQ(vertex->position().x, 5);
  EXPECT_EQ(attribute->position().x, 5);
}
