// Drawings whose objects stay in the file until they are opened.
#include "DbDatabaseReactor.h"
#include "DbEntitySequence.h"
#include "DbIdMapping.h"
#include "DbSelectionSet.h"
#include "DbSymUtl.h"
#include "DbViewTable.h"
#include "Database/DbDatabaseState.h"
#include "DbRoot/KvHandleTree.h"
#include "DwgFiles.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"
#include "KvRxThreadPool.h"
#include "SameDrawings.h"

namespace {

struct DwgPartial : DwgFiles {
  // Asks the ids and opens nothing, since opening an object would read it and change the count.
  static int numUnread(KvDbDatabase* drawing) {
    int count = 0;
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
      count += KvDbObjectId(it.getCurrentObjectId()).objectLeftOnDisk();
    return count;
  }
};

TEST_F(DwgPartial, readsOnlyWhatIsAskedFor) {
  for (const KvDb::DwgVersion version : kDwgVersions) {
    const KvDbDatabasePtr drawing = readPartially(file(version));
    for (const KvDbObjectId& id : {lines[0], lines[6], leaf, entrance, note})
      EXPECT_TRUE(in(drawing, id).objectLeftOnDisk()) << version << " " << kvDbGetObjectIdName(id).toUtf8();
    // The count must fall by exactly one, so that nothing else is read along with the line.
    const int before = numUnread(drawing);
    const KvDbLinePtr line = in(drawing, lines[4]).safeOpenObject();
    EXPECT_EQ(numUnread(drawing), before - 1);
    EXPECT_EQ(line->endPoint().y, 4);
    EXPECT_EQ(line->layer(), L"Wände");
    EXPECT_EQ(line->ownerId(), drawing->getModelSpaceId());
    EXPECT_FALSE(line->isWriteEnabled() || line->isModified() || line->isNewObject());
  }
}

TEST_F(DwgPartial, findsTheOwnerOfAnObjectThatIsStillInTheFile) {
  const auto findOwnerOfNote = [&](KvDbDatabase* drawing) {
    KvDbDatabaseState::getImpl(drawing)->filerController()->findOwner(in(drawing, note));
  };
  FileParts parts(file());
  const KvDbDatabasePtr drawing = readPartially(parts.file());
  // The owner is null until findOwner has looked for it. The search must not read the whole
  // drawing, so something is still unread afterwards.
  EXPECT_TRUE(in(drawing, note)->ownerId().isNull());
  findOwnerOfNote(drawing);
  EXPECT_EQ(in(drawing, note)->ownerId(), in(drawing, folder));
  EXPECT_GT(numUnread(drawing), 0);

  // One flipped bit in the last byte spoils the checksum of the record.
  parts.recordOf(folder).back() ^= 1;
  const KvDbDatabasePtr damaged = readPartially(parts.file());
  // Asked twice, because a failed search must not be remembered as done: the second call has to
  // fail as well.
  for (int i = 0; i < 2; ++i) EXPECT_NE(failureOf([&] { findOwnerOfNote(damaged); }), "");
  EXPECT_NE(failureOf([&] { damaged->closeInput(); }), "") << "the folder must not be lost";
}

TEST_F(DwgPartial, onlyWhatComposingHasLeftAloneIsTheSameOnDisk) {
  EXPECT_EQ(openAs<KvDbEntity>(lines[1])->setMaterial(database->globalMaterialId()), eOk); // travels in extended data
  // In this version the material of lines[1] is put back from the extended data after reading, so
  // the object no longer equals its record.
  const KvDbDatabasePtr drawing = readPartially(file(KvDb::vAC18));
  const auto isSame = [&](const KvDbObjectId& id) {
    return in(drawing, id).safeOpenObject()->objectId()->flags(kObjectSameOnDisk) != 0;
  };
  EXPECT_TRUE(isSame(lines[0]) && isSame(lines[2]) && isSame(note));
  EXPECT_FALSE(isSame(lines[1]));
  openAs<KvDbLine>(in(drawing, lines[2]))->setStartPoint({1, 1, 1});
  EXPECT_FALSE(isSame(lines[2]));
}

TEST_F(DwgPartial, savingKeepsDataOfOtherPrograms) {
  const KvDbObjectId data = openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())
                                ->setAt(L"AcDsDecomposeData", KvDbXrecord::createObject());
  // Two files are involved: the drawing is read partially from the first and saved, and the second
  // is read back to see whether the record survived.
  EXPECT_FALSE(in(throughFile(readPartially(file()), {}), data).isErased());
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(DwgPartial, namesBlocksAndListsEntitiesLikeAWholeDrawing) {
  const KvDbObjectId window = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Window");
  openAs(window)->createXrecord(L"ACAD_ENHANCEDBLOCK"); // a dynamic block, anonymous up to AC1018
  // The application is registered before extended data carries its name. In the chain, 1001 is the
  // code of such a name and 1000 that of a string.
  database->newRegApp(L"AcDbDynamicBlockTrueName");
  const KvResBufPtr trueName = KvResBuf::newRb(1001, KvString(L"AcDbDynamicBlockTrueName"));
  trueName->setNext(KvResBuf::newRb(1000, KvString(L"Window")));
  openAs(window)->setXData(trueName);
  for (const KvDbObjectId& space : {database->getPaperSpaceId(), database->getModelSpaceId()})
    for (int i = 0; i < 2; ++i) add(KvDbLine::createObject(), space);
  // Puts the block names, the last entity and the walk through the entities into one string, so
  // that comparing two drawings also compares the order.
  const auto look = [](KvDbDatabase* drawing) {
    std::string text;
    const KvDbBlockTablePtr blocks = drawing->getBlockTableId().safeOpenObject();
    for (const KvDbObjectId& id : blocks->ids()) text += KvDbSymUtil::getSymbolName(id).toUtf8() + " ";
    text += kvdbEntLast(drawing).getHandle().ascii().toUtf8() + ":";
    for (KvDbObjectId id = kvdbEntNext({}, drawing); !id.isNull(); id = kvdbEntNext(id, drawing))
      text += " " + id.getHandle().ascii().toUtf8();
    return text;
  };
  for (const KvDb::DwgVersion version : kDwgVersions) {
    const std::string bytes = file(version), whole = look(read(bytes));
    // Guards the comparison: without it, two drawings that both lost the true name would agree.
    EXPECT_NE(whole.find("Window"), whole.npos);
    const KvDbDatabasePtr drawing = readPartially(bytes);
    EXPECT_EQ(look(drawing), whole) << version;
    // Looks once more after the rest is read, since that must change neither names nor order.
    drawing->closeInput();
    EXPECT_EQ(look(drawing), whole) << version;
  }
}

TEST_F(DwgPartial, entitiesStayOnTheirSheetWhenAnotherBecomesCurrent) {
  const KvDbObjectId sheet = database->getPaperSpaceId(), frame = add(KvDbLine::createObject(), sheet);
  const KvDbDatabasePtr drawing = readPartially(file());
  drawing->setCurrentLayout(L"Layout2");
  // The switch must really change the paper space and leave the frame unread, or the last check
  // would prove nothing. The frame is read after the switch and must still get its old sheet as
  // owner, not the current one.
  ASSERT_NE(drawing->getPaperSpaceId(), in(drawing, sheet));
  ASSERT_TRUE(in(drawing, frame).objectLeftOnDisk());
  EXPECT_EQ(in(drawing, frame).safeOpenObject()->ownerId(), in(drawing, sheet));
}

TEST_F(DwgPartial, aBlockKnowsItsReferencesBeforeTheyAreRead) {
  const KvDbDatabasePtr drawing = readPartially(file());
  const KvDbObjectId reference = in(drawing, entrance);
  // The first round asks while the reference is in the file and must not read it. The second,
  // after it was opened, checks that it is not listed twice.
  for (const bool isRead : {false, true}) {
    KvDbObjectIdArray users;
    openAs<KvDbBlockTableRecord>(in(drawing, door), KvDb::kForRead)->getBlockReferenceIds(users);
    EXPECT_EQ(users, KvDbObjectIdArray{reference});
    EXPECT_EQ(reference.objectLeftOnDisk(), !isRead);
    reference.safeOpenObject();
  }
}

TEST_F(DwgPartial, aRestoredBlockStillKnowsReferencesThatWereReadWhileItWasErased) {
  const KvDbDatabasePtr drawing = readPartially(file());
  const KvDbObjectId former = in(drawing, door);
  // The second round starts from the result of the first undo and shows that the block has its
  // reference again.
  for (int i = 0; i < 2; ++i) {
    drawing->startUndoRecord();
    KvDbObjectIdArray users;
    openAs<KvDbBlockTableRecord>(former, KvDb::kForRead)->getBlockReferenceIds(users);
    EXPECT_EQ(users, KvDbObjectIdArray{in(drawing, entrance)});
    EXPECT_EQ(openAs(former)->erase(), eOk);
    const KvDbObjectId next = addRecord<KvDbBlockTableRecord>(drawing->getBlockTableId(), L"Gate");
    // In the first round this reads the reference while its block is erased, and moves it to the
    // new block at once. undo has to bring back both the block and its list of references.
    for (const KvDbObjectId& id : users) openAs<KvDbBlockReference>(id)->setBlockTableRecord(next);
    drawing->undo();
  }
}

TEST_F(DwgPartial, readsNoEntityForAVisualStyle) {
  const auto setHaloGap = [](KvDbDatabase* drawing, KvInt16 value) {
    drawing->setSysVar(L"VSHALOGAP", KvResBuf::newRb(KvResBuf::kRtInt16, value));
  };
  setHaloGap(database, 1); // gives the view its own copy
  const KvDbDatabasePtr drawing = readPartially(file());
  // Changing the variable must not open the entities; lines[0] stands for them.
  setHaloGap(drawing, 2);
  EXPECT_TRUE(in(drawing, lines[0]).objectLeftOnDisk());
}

TEST_F(DwgPartial, readsTheRestWhenAllIsNeeded) {
  const std::function<void(KvDbDatabase*)> kNeeds[] = {
      [](KvDbDatabase* drawing) { drawing->closeInput(); },
      [](KvDbDatabase* drawing) { drawing->setMultiThreadedMode(KvDb::kMTRendering); },
      [](KvDbDatabase* drawing) {
        KvDbDatabaseState::getImpl(drawing)->filerController()->loadDrawingMT(nullptr, nullptr);
      },
      [&](KvDbDatabase* drawing) {
        KvDbObjectIdArray users;
        // With both flags true the rest of the drawing is read, unlike the plain call, which
        // leaves the reference in the file.
        openAs<KvDbBlockTableRecord>(in(drawing, door))->getBlockReferenceIds(users, true, true);
        EXPECT_EQ(users.size(), 1u);
      }};
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    const std::string bytes = file(version);
    for (const auto& need : kNeeds) {
      const KvDbDatabasePtr drawing = readPartially(bytes);
      need(drawing);
      EXPECT_EQ(numUnread(drawing), 0) << version << " " << &need - kNeeds;
      // Read anew for each need, since setting the mode on it changes the drawing.
      const KvDbDatabasePtr whole = read(bytes);
      whole->setMultiThreadedMode(drawing->multiThreadedMode()); // creates what getters would create
      EXPECT_TRUE(sameDrawings(whole, drawing));
    }
  }
}

TEST_F(DwgPartial, theWorkOfALoaderRunsOnceOnEachThread) {
  struct Work : KvStaticRxObject<KvApcAtom> {
    void apcEntryPoint(KvInt64 thread) override {
      // Counts only while the table of applications carries kHoldsReference, so a sum of 7 also
      // proves that the flag was set during the work.
      if (!applications->flags(kHoldsReference)) return;
      // Each thread adds its own bit: threads 0, 1 and 2 give 1 + 2 + 4 = 7. If one of them ran
      // twice, the sum would pass 7 and end in an exception.
      if ((seen += 1 << thread) > 7) throw KvError(eOutOfMemory);
    }
    KvDbObjectId applications;
    std::atomic<int> seen{0};
  };
  struct Loader : KvStaticRxObject<KvDbFilerController> {
    KvSmartPtr<KvApcAtom> beginMTLoading(int, KvDbObjectIterator*, KvMTLoadReactor*) override { return &work; }
    void endMTLoading() override { ++ends; }
    // Notes the ids it is called for; the pending folder must not be among them, only the note.
    KvResult turnToOriginalObject(KvDbObject* proxy) override {
      proxies.push_back(proxy->objectId());
      return eOk;
    }
    Work work;
    int ends = 0;
    std::vector<KvDbObjectId> proxies;
  } loader;
  loader.work.applications = database->getRegAppTableId();
  loader.setDatabase(database);
  loader.setUseMTEngine(3);
  loader.addMTProxyReference(note);
  loader.addMTPendingReference(folder);
  loader.loadDrawingMT(nullptr, nullptr);
  EXPECT_EQ(loader.proxies, std::vector{note});
  EXPECT_TRUE(loader.getIdList().isEmpty());
  EXPECT_EQ(loader.work.seen, 7);
  // The sum is still 7, so any further thread passes it, as in 7 + 1 = 8, and throws. The
  // exception has to reach the caller, yet endMTLoading must run a second time and the flag must
  // be cleared.
  EXPECT_THROW(loader.loadDrawingMT(nullptr, nullptr), KvError);
  EXPECT_EQ(loader.ends, 2);
  EXPECT_FALSE(loader.work.applications->flags(kHoldsReference));
}

TEST_F(DwgPartial, readingIsNoChangeOfTheDrawing) {
  struct Listener : KvStaticRxObject<KvDbDatabaseReactor> {
    void objectAppended(const KvDbDatabase*, const KvDbObject*) override { ++heard; }
    void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) override { ++heard; }
    void objectModified(const KvDbDatabase*, const KvDbObject*) override { ++heard; }
    int heard = 0;
  } listener;
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    const std::string bytes = file(version);
    const DrawingImage whole(read(bytes));
    const KvDbDatabasePtr drawing = readPartially(bytes);
    // Leaves something to redo before the listener is attached. A new change would discard it, so
    // hasRedo shows below that reading was not recorded as one.
    drawing->startUndoRecord();
    openAs<KvDbLine>(in(drawing, lines[1]))->setStartPoint({9, 9, 9});
    EXPECT_EQ(openAs(in(drawing, lines[2]))->erase(), eOk);
    drawing->undo();

    drawing->addReactor(&listener);
    // Objects read during a transaction must outlast its abort, because they come from the file
    // and are not its work.
    drawing->startTransaction();
    in(drawing, entrance).safeOpenObject();
    drawing->closeInput();
    drawing->abortTransaction();
    drawing->removeReactor(&listener);
    EXPECT_EQ(listener.heard, 0);
    EXPECT_TRUE(drawing->hasRedo());
    EXPECT_TRUE(sameDrawings(whole, DrawingImage(drawing))) << version;
  }
}

TEST_F(DwgPartial, aReadThatFailsLeavesTheObjectInTheFile) {
  struct Moody : KvDbObject {
    // A function holds the counter because a local class may not have static data members.
    static int& refusals() {
      static int count = 0;
      return count;
    }
    KvResult dwgInFields(KvDbDwgFiler* filer) override {
      // Reads the fields before it refuses, so the failure comes when the object is already
      // filled.
      const KvResult result = KvDbObject::dwgInFields(filer);
      return refusals() > 0 && refusals()-- ? eInvalidInput : result;
    }
  };
  const KvDbDatabasePtr drawing = readPartially(file());
  KvDbXrecord::desc()->setConstructor([]() -> KvRxObjectPtr { return KvDbNewObject<Moody>::createObject().get(); });
  // One refusal is for openObject, which gives null, and one for closeInput, which throws.
  Moody::refusals() = 2;
  EXPECT_TRUE(in(drawing, note).openObject().isNull());
  EXPECT_THROW(drawing->closeInput(), KvError);
  // The class description is shared by the whole program, so the usual constructor is put back
  // even if a check above has failed; EXPECT does not leave the test.
  KvDbXrecord::desc()->setConstructor(KvDbXrecord::pseudoConstructor);
  // A failed closeInput must leave the drawing partially open and the object in the file, so that
  // the next call can read it.
  EXPECT_TRUE(drawing->isPartiallyOpened() && in(drawing, note).objectLeftOnDisk());
  drawing->closeInput();
  EXPECT_EQ(openAs<KvDbXrecord>(in(drawing, note))->rbChain()->getString(), L"keep dry");
}

TEST_F(DwgPartial, whatCannotBeReadIsNotTakenForErased) {
  const auto modelOf = [](KvDbDatabase* drawing) {
    return openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId(), KvDb::kForRead);
  };
  const auto idsOf = [&](KvDbDatabase* drawing) {
    KvDbObjectIdArray ids;
    for (const KvDbObjectId& id : lines) ids.append(in(drawing, id));
    return ids;
  };
  // Each use comes across lines[3], whose record is damaged below, and must fail instead of
  // quietly leaving the line out of its result.
  const std::pair<const char*, std::function<void(KvDbDatabase * drawing, KvDbDatabase * other)>> kUses[] = {
      {"iteration",
       [&](KvDbDatabase* drawing, KvDbDatabase*) {
         for (const KvDbEntityPtr entity : modelOf(drawing)->entities()) ASSERT_FALSE(entity.isNull());
       }},
      {"next entity",
       [](KvDbDatabase* drawing, KvDbDatabase*) {
         for (KvDbObjectId id = kvdbEntNext({}, drawing); !id.isNull();) id = kvdbEntNext(id, drawing);
       }},
      {"extents",
       [&](KvDbDatabase* drawing, KvDbDatabase*) {
         KvGeExtents3d extents;
         (void)modelOf(drawing)->getGeomExtents(extents);
       }},
      {"selection",
       [](KvDbDatabase* drawing, KvDbDatabase*) {
         const KvGePoint3d corners[] = {{-9, -9, 0}, {99, 99, 0}};
         KvDbSelectionSet::select(drawing->activeViewportId(), 2, corners, KvDbVisualSelection::kCrossing);
       }},
      {"wblock", [](KvDbDatabase* drawing, KvDbDatabase*) { drawing->wblock(); }},
      {"wblock of a block", [](KvDbDatabase* drawing, KvDbDatabase*) { drawing->wblock(drawing->getModelSpaceId()); }},
      {"wblock of objects", [&](KvDbDatabase* drawing, KvDbDatabase*) { drawing->wblock(idsOf(drawing), {}); }},
      {"wblock into a drawing",
       [&](KvDbDatabase* drawing, KvDbDatabase* other) {
         drawing->wblock(other, idsOf(drawing), {}, KvDb::kDrcIgnore);
       }},
      {"insert as a block", [](KvDbDatabase* drawing, KvDbDatabase* other) { other->insert(L"Site", drawing); }},
      {"insert", [](KvDbDatabase* drawing, KvDbDatabase* other) { other->insert(KvGeMatrix3d::kIdentity, drawing); }},
      {"wblockCloneObjects",
       [&](KvDbDatabase* drawing, KvDbDatabase* other) {
         const KvDbIdMappingPtr map = KvDbIdMapping::createObject();
         other->wblockCloneObjects(idsOf(drawing), other->getModelSpaceId(), *map, KvDb::kDrcIgnore);
       }},
      {"deepCloneObjects",
       [&](KvDbDatabase* drawing, KvDbDatabase*) {
         const KvDbIdMappingPtr map = KvDbIdMapping::createObject();
         drawing->deepCloneObjects(idsOf(drawing), in(drawing, door), *map);
       }},
  };
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    FileParts parts(file(version));
    parts.recordOf(lines[3]).back() ^= 1;
    const std::string bytes = parts.file();
    for (const auto& [name, use] : kUses) {
      SCOPED_TRACE(std::to_string(version) + " " + name);
      // Both drawings are new for each use, so that none depends on what an earlier one has read
      // or added.
      const KvDbDatabasePtr drawing = readPartially(bytes), other = services.createDatabase();
      const DrawingImage before(other);
      // The structured binding use gets a capture of its own. The message must speak of the CRC,
      // so that an unrelated failure does not count.
      EXPECT_NE(failureOf([&, &use = use] { use(drawing, other); }).find("has a wrong CRC"), std::string::npos);
      // A failed use must leave nothing half done in the target drawing.
      EXPECT_TRUE(sameDrawings(before, DrawingImage(other)));
      EXPECT_TRUE(in(drawing, lines[3]).openObject().isNull());
    }
  }
}

TEST_F(DwgPartial, aFileThatSomebodyElseOverwritesIsNotCopiedInPart) {
  for (int i = 0; i < 3000; ++i) add(KvDbLine::createObject());
  // The test keeps the stream in order to write to it later. The new content has the same length,
  // so the length does not give the change away.
  const KvSmartPtr<KvMemoryStream> stream = streamOf(file());
  const KvDbDatabasePtr drawing = services.readFile(stream.get(), false, true);
  const std::string others(stream->length(), 'x');
  stream->rewind();
  stream->putBytes(others.data(), KvUInt32(others.size()));
  EXPECT_THROW(drawing->wblock(), KvError);
}

TEST_F(DwgPartial, whatCannotBeReadIsNotReplaced) {
  const KvDbObjectId north = addRecord<KvDbViewTableRecord>(database->getViewTableId(), L"North");
  openAs(lines[1])->createExtensionDictionary();
  const KvDbObjectId extension = openAs(lines[1])->extensionDictionary();
  openAs<KvDbDictionary>(extension)->setAt(L"Notes", KvDbXrecord::createObject());
  FileParts parts(file());
  // Three objects become unreadable, and the calls below must not put new ones in their place.
  for (const KvDbObjectId& id : {north, extension, note}) parts.recordOf(id).back() ^= 1;
  const KvDbDatabasePtr drawing = readPartially(parts.file());
  const auto views = openAs<KvDbViewTable>(drawing->getViewTableId());
  EXPECT_THROW(views->getAt(L"North"), KvError);
  EXPECT_THROW(views->add(KvDbViewTableRecord::createObject()), KvError);
  EXPECT_THROW(openAs(in(drawing, lines[1]))->createExtensionDictionary(), KvError);
  EXPECT_THROW(openAs<KvDbDictionary>(in(drawing, folder))->setAt(L"First", KvDbXrecord::createObject()), KvError);
  EXPECT_THROW(drawing->closeInput(), KvError);
}

TEST_F(DwgPartial, aDamagedBlockDoesNotHideTheOthers) {
  const KvDbObjectId window = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Window");
  FileParts parts(file());
  parts.recordOf(door).back() ^= 1;
  const KvDbDatabasePtr drawing = readPartially(parts.file()), other = services.createDatabase();
  // The damage does not stop the partial opening; it shows when the block is needed.
  ASSERT_TRUE(in(drawing, door).objectLeftOnDisk());
  const KvDbBlockTablePtr blocks = openAs<KvDbBlockTable>(drawing->getBlockTableId());
  EXPECT_EQ(blocks->getAt(L"Window"), in(drawing, window));
  // The name must not be reported as missing, nor may Window take it, since the damaged block
  // still bears it.
  EXPECT_THROW(blocks->getAt(L"Door"), KvError);
  EXPECT_THROW(openAs<KvDbBlockTableRecord>(in(drawing, window))->setName(L"Door"), KvError);
  size_t count = 0;
  // Ids are listed without reading the blocks, so the damaged one is counted with Window: 1 + 1 =
  // 2. The walk through the records below does open them and has to throw.
  for (const KvDbObjectId id : blocks->ids()) count += id == in(drawing, window) || id == in(drawing, door);
  EXPECT_EQ(count, 2u);
  EXPECT_THROW(
      {
        for (const KvDbSymbolTableRecordPtr record : blocks->records()) EXPECT_FALSE(record.isNull());
      },
      KvError);
  EXPECT_THROW(drawing->wblock({in(drawing, entrance)}, {}), KvError);
  EXPECT_THROW(other->insert(L"Site", drawing), KvError);
  // Nor can references to it be read, so none is ever measured or drawn as an empty one.
  EXPECT_THROW(openAs<KvDbEntity>(in(drawing, entrance), KvDb::kForRead), KvError);
  KvGeExtents3d extents;
  EXPECT_THROW((void)openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId(), KvDb::kForRead)->getGeomExtents(extents),
               KvError);
  const KvGePoint3d corners[] = {{-9, -9, 0}, {99, 99, 0}};
  EXPECT_THROW(KvDbSelectionSet::select(drawing->activeViewportId(), 2, corners, KvDbVisualSelection::kCrossing),
               KvError);
}

TEST_F(DwgPartial, aReplacedBlockHasItsEntitiesAgainAfterUndo) {
  for (const KvDb::DwgVersion version : kDwgVersions) {
    const std::string bytes = file(version);
    const KvDbDatabasePtr drawing = readPartially(bytes);
    const KvDbBlockTableRecordPtr successor = KvDbBlockTableRecord::createObject();
    successor->setName(L"Gate");
    drawing->startUndoRecord();
    // The block is replaced before closeInput has read the rest. After undo, its entities must be
    // found in the old block again, as in a drawing read whole.
    openAs(in(drawing, door))->handOverTo(successor);
    drawing->undo();
    drawing->closeInput();
    EXPECT_TRUE(sameDrawings(read(bytes), drawing)) << version;
  }
}

TEST_F(DwgPartial, aReactorThatCannotBeReadIsPassedOver) {
  openAs(lines[3])->addPersistentReactor(note);
  FileParts parts(file());
  parts.recordOf(note).back() ^= 1;
  const KvDbDatabasePtr drawing = readPartially(parts.file());
  const auto line = openAs<KvDbLine>(in(drawing, lines[3]));
  // Changing, copying and erasing the line must all work although one of its reactors cannot be
  // read.
  line->setThickness(2);
  EXPECT_FALSE(line->clone().isNull());
  EXPECT_EQ(line->erase(), eOk);
}

TEST_F(DwgPartial, aReadThatFailsLosesNoChainOfEntities) {
  const KvDbDatabasePtr drawing = readPartially(file(KvDb::vAC15));
  const auto space = openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId());
  const KvDbLinePtr line = KvDbLine::createObject();
  // An exception from the constructor makes the block reference unreadable for a while, without
  // damage to the file. The first append then fails, and the second must find the chain of
  // entities whole.
  KvDbBlockReference::desc()->setConstructor([]() -> KvRxObjectPtr { throw KvError(eOutOfMemory); });
  EXPECT_THROW(space->appendKvDbEntity(line), KvError);
  KvDbBlockReference::desc()->setConstructor(KvDbBlockReference::pseudoConstructor);
  space->appendKvDbEntity(line);
  size_t count = 0;
  for (const KvDbObjectId id : space->ids()) count += !id.isErased();
  EXPECT_EQ(count, lines.size() + 3); // the reference, the polyline and the new line
}

TEST_F(DwgPartial, anObjectThatErasesItselfIsNoDamage) {
  struct Obsolete : KvDbObject {
    // Erases itself while being read and says so by its result, which must count as erased and not
    // as a failure.
    KvResult dwgInFields(KvDbDwgFiler*) override { return (void)erase(), eWasErased; }
  };
  const KvDbDatabasePtr drawing = readPartially(file());
  KvDbXrecord::desc()->setConstructor([]() -> KvRxObjectPtr { return KvDbNewObject<Obsolete>::createObject().get(); });
  EXPECT_TRUE(in(drawing, note).openObject().isNull());
  // With the usual constructor back, a second reading of the note would succeed. The note stays
  // erased, so closeInput did not read it again.
  KvDbXrecord::desc()->setConstructor(KvDbXrecord::pseudoConstructor);
  drawing->closeInput();
  EXPECT_TRUE(in(drawing, note).isErased());
}

TEST_F(DwgPartial, theHeaderCanBeReadAlone) {
  // The smart pointer to the stream is gone after this statement, so the controller needs a
  // reference of its own for loadDbHeader.
  const auto controller = KvDbFilerController::createFilerController(streamOf(file(KvDb::vAC18)).get(), true);
  const KvDbDatabasePtr header = controller->loadDbHeader(&services);
  EXPECT_EQ(header->getLTSCALE(), 2.5);
  EXPECT_EQ(header->getMEASUREMENT(), KvDb::kMetric);
  EXPECT_EQ(header->originalFileVersion(), KvDb::vAC18);
}

} // namespace
