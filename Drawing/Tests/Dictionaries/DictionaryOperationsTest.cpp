/*
 * Puts named dictionaries in a drawing held in memory through lookup, naming, renaming, walking,
 * ownership and erasure, then does the same for the standard dictionaries and for those that
 * extend an object. Tests on DictionaryOperations start with the root dictionary made by their
 * fixture and fill it through add(), which stores a new placeholder under a name. Tests on
 * TestDrawing open objects by id around transactions and undo steps. Results are compared as ids,
 * as the strings of namesIn(), or as the code that errorCodeOf() takes from a failing call.
 */
#include "DbLayerState.h"
#include "DbLayerStateManager.h"
#include "DbObjectOverrule.h"
#include "DbXrecord.h"
#include "KvGuid.h"
#include "LyLayerFilterManager.h"
#include "Support/TestDrawing.h"
#include "TestDictionaries.h"
#include <atomic>
#include <thread>

namespace {

using DictionaryOperations = DictionaryTest;

TEST_F(DictionaryOperations, findNamesWithoutRegardToCase) {
  // Case folding reaches beyond ASCII: the second key is stored with one upper-case letter and
  // four lower-case ones, and is found with the case of all five swapped.
  const KvDbObjectId layout = add(L"Layout1"), scheme = add(L"\u0421\u0445\u0435\u043c\u0430");
  EXPECT_EQ(root->getAt(L"LAYOUT1"), layout);
  EXPECT_EQ(root->getAt(L"\u0441\u0425\u0415\u041c\u0410"), scheme); // Cyrillic
  EXPECT_EQ(root->nameAt(layout), L"Layout1");
  KvResult status = eOk;
  EXPECT_TRUE(root->getAt(L"Layout", &status).isNull());
  EXPECT_EQ(status, eKeyNotFound);
}

TEST_F(DictionaryOperations, ownTheirEntriesAndForgetErasedOnes) {
  const KvDbObjectId a = add(L"a"), b = add(L"b"), c = add(L"c");
  EXPECT_EQ(open(b)->ownerId(), root->objectId());
  EXPECT_EQ(open(b)->erase(), eOk);
  EXPECT_EQ(namesIn(root), "a c");
  EXPECT_EQ(root->numEntries(), 2u);
  KvDbObjectId id;
  // The index counts places, not live entries. The erased b keeps place 1, which is valid but
  // gives a null id, and c stays at 2 although numEntries() is 2. Index 3 is past the end.
  EXPECT_TRUE(KvDbDictionaryImpl::getByIndex(root, 1, id) && id.isNull());
  EXPECT_TRUE(KvDbDictionaryImpl::getByIndex(root, 2, id) && id == c);
  EXPECT_FALSE(KvDbDictionaryImpl::getByIndex(root, 3, id));
  // Unlike erase(), remove() takes out the entry but leaves the object alive. A second removal
  // finds nothing and gives a null id.
  EXPECT_EQ(root->remove(L"A"), a);
  EXPECT_FALSE(a.isErased());
  EXPECT_TRUE(root->remove(L"A").isNull());
}

TEST_F(DictionaryOperations, eraseWhatLosesItsName) {
  const KvDbObjectId first = add(L"Layout1"), second = add(L"LAYOUT1");
  // Names that differ only in case share one entry. The new object takes it over, the old one is
  // erased because the dictionary owned it, and the first spelling stays.
  EXPECT_TRUE(first.isErased());
  EXPECT_EQ(namesIn(root), "Layout1");
  EXPECT_EQ(root->getAt(L"layout1"), second);
  EXPECT_EQ(root->setAt(L"Layout1", open(second)), second); // adding the same object again
  EXPECT_FALSE(second.isErased());
  // With another owner, the object outlives the loss of its name: a dictionary erases a replaced
  // object only if it owns it.
  open(second)->setOwnerId(add(L"other")); // as an entry of a damaged file
  add(L"Layout1");
  EXPECT_FALSE(second.isErased());
}

TEST_F(DictionaryOperations, giveTenThousandNamesOfTheirOwn) {
  // An empty name and one that starts with * both ask for a generated name and share one counter,
  // so the X is ignored and the names run from *A1 to *A10000.
  for (int i = 0; i < 10000; ++i) add(i % 2 ? L"*X" : L"");
  EXPECT_EQ(root->numEntries(), 10000u);
  EXPECT_TRUE(root->has(L"*A1") && root->has(L"*A10000") && !root->has(L"*A10001"));
  // Freed numbers are not given out again, not even the highest: after these three erasures the
  // next name is *A10001.
  for (const KvChar* name : {L"*A1", L"*A10000", L"*A5000"}) EXPECT_EQ(open(root->getAt(name))->erase(), eOk);
  EXPECT_EQ(root->numEntries(), 9997u);
  add(L"*");
  EXPECT_TRUE(root->has(L"*A10001"));
}

TEST_F(DictionaryOperations, renameEntries) {
  add(L"abc");
  add(L"B");
  // An entry may take its own name in another case, but b is refused because the entry B has it.
  // The refused calls change nothing.
  EXPECT_TRUE(root->setName(L"abc", L"ABC"));
  EXPECT_FALSE(root->setName(L"ABC", L"b"));
  EXPECT_FALSE(root->setName(L"ABC", L""));
  EXPECT_FALSE(root->setName(L"missing", L"c"));
  EXPECT_EQ(namesIn(root), "ABC B");
  EXPECT_TRUE(root->setName(L"abc", L"*"));
  EXPECT_EQ(namesIn(root), "*A1 B");
}

TEST_F(DictionaryOperations, suggestFreeNames) {
  const auto suggest = [&](const KvChar* text, int length) { return root->suggestName(text, length).toUtf8(); };
  EXPECT_EQ(suggest(L"C:\\dir.d\\My Plot.pc3", 31), "My Plot");
  // The dot in the folder must not count as the start of an extension, or the name itself would be
  // lost with it.
  EXPECT_EQ(suggest(L"/etc.d/plot", 31), "plot");
  add(L"My Plot");
  add(L"my plot_1");
  add(L"ABCDE");
  add(L"A");
  EXPECT_EQ(suggest(L"My Plot.pc3", 31), "My Plot_2");
  root->remove(L"my plot_1");
  EXPECT_EQ(suggest(L"My Plot.pc3", 31), "My Plot_1");
  // The limit includes the suffix: ABCDE is taken, and of 5 characters _1 leaves 3 for the name,
  // hence ABC_1. With a limit of 1 no suffix fits, and the result is empty.
  EXPECT_EQ(suggest(L"ABCDE", 5), "ABC_1");
  add(L"ABC_1");
  EXPECT_EQ(suggest(L"ABCDE", 5), "ABC_2");
  root->setName(L"ABC_1", L"other");
  EXPECT_EQ(suggest(L"ABCDE", 5), "ABC_1");
  EXPECT_EQ(suggest(L"A", 1), "");
}

TEST_F(DictionaryOperations, areWalkedInThreeOrders) {
  for (const KvChar* name : {L"b", L"A", L"c"}) add(name);
  EXPECT_EQ(namesIn(root), "b A c");
  EXPECT_EQ(namesIn(root, KvRx::kDictSorted), "A b c");
  EXPECT_EQ(namesIn(root, KvRx::kDictByIdReversed), "c A b");
  EXPECT_TRUE(root->newIterator(static_cast<KvRx::DictIterType>(3)).isNull());
  const KvDbObjectId removed = root->remove(L"b");
  for (const KvDbObjectId& id : {removed, KvDbObjectId()}) EXPECT_FALSE(root->newIterator()->setPosition(id));
  std::string erasedOnTheWay;
  // Each entry is erased while the iterator stands on it, and the walk must still reach the next
  // one.
  for (KvDbDictionaryIterator& entry : *root) {
    erasedOnTheWay += entry.name().toUtf8();
    EXPECT_EQ(entry.getObject(KvDb::kForWrite)->erase(), eOk);
  }
  EXPECT_EQ(erasedOnTheWay, "Ac");
  EXPECT_EQ(root->numEntries(), 0u);
}

TEST_F(DictionaryOperations, answerSeveralThreadsAtOnceAfterReading) {
  // 7919 % 500 is 419, which shares no factor with 500, so each number from 0 to 499 comes exactly
  // once, in mixed order: 0, 419, 338 and so on.
  for (int i = 0; i < 500; ++i) add(KvString().format(L"%d", i * 7919 % 500));
  const KvDbObjectId id = database->addKvDbObject(KvDbDictionary::createObject());
  DwgTestFiler(database, KvDbFiler::kFileFiler).copy(root, open(id)); // its names are not sorted yet
  database->setMultiThreadedMode(KvDb::kMTRendering);
  std::atomic<int> found{0};
  std::vector<std::thread> threads;
  for (int n = 0; n < 4; ++n)
    threads.emplace_back([&] {
      // The result is not cached, so each thread searches for it.
      EXPECT_TRUE(database->getGroupDictionaryId(false).isNull());
      const KvDbDictionaryPtr dictionary = open(id, KvDb::kForRead);
      for (int i = 0; i < 500; ++i) found += dictionary->has(KvString().format(L"%d", i));
    });
  // The threads must have ended before the database returns to single-threaded mode. Each finds
  // all 500 names, which makes 4 * 500 = 2000.
  for (std::thread& thread : threads) thread.join();
  database->setMultiThreadedMode(KvDb::kSTMode);
  EXPECT_EQ(found, 2000);
}

TEST_F(DictionaryOperations, refuseWhatCannotBeStored) {
  EXPECT_EQ(errorCodeOf([&] { root->setAt(L"a", nullptr); }), eNullEntry);
  const KvDbDictionaryPtr loose = KvDbDictionary::createObject();
  EXPECT_EQ(errorCodeOf([&] { loose->setAt(L"a", KvDbPlaceHolder::createObject()); }), eNotInDatabase);
  EXPECT_EQ(loose->numEntries(), 0u);
}

TEST_F(DictionaryOperations, takeEntriesAlongIntoTheDrawing) {
  const KvDbObjectId entry = database->addKvDbObject(KvDbPlaceHolder::createObject()),
                     erased = database->addKvDbObject(KvDbPlaceHolder::createObject());
  KvDbDictionaryPtr loose = KvDbDictionary::createObject();
  // A dictionary outside the drawing can hold these objects because they are in the drawing
  // already. When setAt() takes it in, it becomes the owner of the live entry and drops the erased
  // one.
  loose->setAt(L"entry", open(entry));
  loose->setAt(L"erased", open(erased));
  EXPECT_EQ(open(erased)->erase(), eOk);
  const KvDbObjectId id = root->setAt(L"dictionary", loose);
  loose.release();
  EXPECT_EQ(namesIn(KvDbDictionaryPtr(open(id))), "entry");
  EXPECT_EQ(open(entry)->ownerId(), id);
  EXPECT_EQ(open(entry)->erase(), eOk);
  EXPECT_EQ(namesIn(KvDbDictionaryPtr(open(id))), "");
}

// --- standard dictionaries

TEST_F(DictionaryOperations, findAndMakeTheStandardDictionaries) {
  // With false the getter only looks, with true it also makes the dictionary. An erased one counts
  // as missing in both cases.
  EXPECT_TRUE(database->getLayoutDictionaryId(false).isNull());
  const KvDbObjectId layouts = database->getLayoutDictionaryId(true);
  EXPECT_EQ(root->getAt(L"ACAD_LAYOUT"), layouts);
  EXPECT_EQ(database->getLayoutDictionaryId(false), layouts);
  EXPECT_EQ(open(layouts)->erase(), eOk);
  EXPECT_TRUE(database->getLayoutDictionaryId(false).isNull());
  EXPECT_FALSE(database->getLayoutDictionaryId(true).isErased());
  EXPECT_FALSE(database->getPointCloudDictionaryId().isNull());

  const KvDbDictionaryWithDefaultPtr styles = open(database->getPlotStyleNameDictionaryId(true));
  EXPECT_EQ(namesIn(styles), "Normal");
  EXPECT_EQ(styles->defaultId(), styles->getAt(L"Normal"));

  // This database has no named-object dictionary to hold the others. The getter for plot styles
  // answers with null, the one for layouts throws.
  const KvDbDatabasePtr empty = KvDbDatabase::createObject();
  EXPECT_TRUE(empty->getPlotStyleNameDictionaryId(true).isNull());
  EXPECT_EQ(errorCodeOf([&] { empty->getLayoutDictionaryId(true); }), eNullObjectId);
}

TEST_F(DictionaryOperations, areKnownToTheOutsideByTheirPurpose) {
  const auto idOf = [](const KvDbObjectPtr& dictionary) {
    KvGUID::Bytes bytes{};
    EXPECT_EQ(dictionary->getClassID(bytes.data()), eOk);
    return bytes;
  };
  const auto layouts = idOf(open(database->getLayoutDictionaryId(true)));
  const auto colours = idOf(open(database->getColorDictionaryId(true)));
  EXPECT_EQ(idOf(root), KvGUID(L"0196CD6D-7C63-4695-8DEC-6BDB48BBF54B").bytes());
  EXPECT_EQ(layouts, KvGUID(L"D3F642E6-E8A2-492D-973D-1D9178B9E6DA").bytes());
  EXPECT_EQ(colours, idOf(KvDbDictionary::createObject()));
  // Asking for class ids must not create standard dictionaries as a side effect.
  EXPECT_TRUE(database->getGroupDictionaryId(false).isNull());
}

// --- extension dictionaries

TEST_F(DictionaryOperations, extendObjects) {
  const KvDbObjectId id = add(L"object");
  const KvDbObjectPtr object = open(id);
  EXPECT_TRUE(object->extensionDictionary().isNull() && object->releaseExtensionDictionary());
  object->createExtensionDictionary();
  const KvDbObjectId extension = object->extensionDictionary();
  EXPECT_FALSE(object->isModifiedGraphics());
  {
    const KvDbDictionaryPtr dictionary = open(extension);
    EXPECT_EQ(dictionary->ownerId(), id);
    EXPECT_TRUE(dictionary->isTreatElementsAsHard());
    dictionary->setAt(L"data", KvDbPlaceHolder::createObject());
  }
  // An extension is released only when it is empty. After that, createExtensionDictionary() must
  // supply a live one again.
  EXPECT_FALSE(object->releaseExtensionDictionary());
  KvDbDictionaryPtr(open(extension))->remove(L"data");
  EXPECT_TRUE(object->releaseExtensionDictionary());
  EXPECT_TRUE(object->extensionDictionary().isNull());
  object->createExtensionDictionary();
  EXPECT_FALSE(object->extensionDictionary().isErased());
}

TEST_F(DictionaryOperations, followTheObjectThatTheyExtendAlsoWhenErased) {
  const KvDbObjectId first = root->setAt(L"first", KvDbPlaceHolder::createObject());
  const KvDbObjectId second = root->setAt(L"second", KvDbPlaceHolder::createObject());
  const KvDbObjectPtr object = first.safeOpenObject(KvDb::kForWrite);
  object->createExtensionDictionary();
  object->releaseExtensionDictionary();
  // The swap gives the object the id of second. An extension brought back with its earlier owner
  // would still name first, so the owner has to be set anew.
  object->swapIdWith(second);
  object->createExtensionDictionary();
  EXPECT_EQ(object->extensionDictionary().safeOpenObject()->ownerId(), second);
}

TEST_F(DictionaryOperations, extendOnlyWhatIsOpenForWriteInADrawing) {
  const KvDbObjectId id = add(L"object");
  EXPECT_EQ(errorCodeOf([&] { open(id, KvDb::kForRead)->createExtensionDictionary(); }), eNotOpenForWrite);
  const KvDbObjectPtr loose = KvDbPlaceHolder::createObject();
  EXPECT_EQ(errorCodeOf([&] { loose->createExtensionDictionary(); }), eNoDatabase);
  EXPECT_TRUE(loose->extensionDictionary().isNull() && loose->releaseExtensionDictionary());
}

TEST_F(DictionaryOperations, replaceAnExtensionThatIsNoDictionary) {
  const KvDbObjectPtr object = open(add(L"object"));
  const KvDbObjectId other = add(L"other");
  KvDbSystemInternals::getImpl(object)->restoreExtensionDictionary(other);
  EXPECT_EQ(object->extensionDictionary(), other); // an audit finds it, and saving keeps it
  // createXrecord() needs a real dictionary, so it puts a new one in place of the wrong reference.
  // The object referred to before belongs to root and must survive.
  const KvDbXrecordPtr data = object->createXrecord(L"data");
  EXPECT_EQ(data->ownerId(), object->extensionDictionary());
  EXPECT_FALSE(other.isErased());
}

TEST_F(DictionaryOperations, repairTheOwnerOfAnExtension) {
  const KvDbObjectPtr object = open(add(L"object"));
  object->createExtensionDictionary();
  // Root is named as the owner but has no entry for the dictionary, so the object can claim it
  // back.
  open(object->extensionDictionary())->setOwnerId(root->objectId());
  const KvDbDictionaryPtr repaired = KvDbSystemInternals::getImpl(object)->safeXDictionary();
  EXPECT_EQ(repaired->ownerId(), object->objectId());
}

// In damaged files, entries and references lead to objects of others.
TEST_F(TestDrawing, aDictionaryForgetsTheNamesOfErasedObjectsAtOnceUnlessATransactionIsAborted) {
  const auto names = [&] { return openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId()); };
  const auto add = [&](const KvChar* name) { return names()->setAt(name, KvDbPlaceHolder::createObject()); };
  const KvDbObjectId settings = add(L"Settings"), other = add(L"Other");
  const KvUInt32 count = names()->numEntries();
  // The first pass aborts and so restores the state that the second pass starts from.
  for (const bool isKept : {false, true}) {
    database->startTransaction();
    EXPECT_EQ(openAs(settings)->erase(), eOk);
    KvResult status = eOk;
    EXPECT_TRUE(names()->getAt(L"settings", &status).isNull() && !names()->has(L"settings"));
    EXPECT_EQ(status, eKeyNotFound);
    EXPECT_EQ(names()->suggestName(L"Settings", 31), L"Settings");
    EXPECT_TRUE(names()->has(settings)) << "an abort needs the entry";
    EXPECT_FALSE(names()->setName(L"Settings", L"New"));
    // The erased entry stays stored under its name, yet the name is free for others. From here on,
    // several entries share Settings, and soon Other too; lookups must find the live one.
    EXPECT_TRUE(names()->setName(L"Other", L"Settings"));
    EXPECT_EQ(names()->getAt(L"Settings"), other);
    const KvDbObjectId next = add(L"Other");
    EXPECT_EQ(openAs(next)->erase(), eOk);
    const KvDbObjectId last = add(L"Other");
    isKept ? database->endTransaction() : database->abortTransaction();
    // An abort gives both names back to their first objects. Otherwise Settings now means other,
    // and Other means last, since next was erased in between. The count is the same either way:
    // one entry went and one came.
    EXPECT_EQ(names()->getAt(L"Settings"), isKept ? other : settings);
    EXPECT_EQ(names()->getAt(L"Other"), isKept ? last : other);
    EXPECT_EQ(names()->numEntries(), count);
  }
}

TEST_F(TestDrawing, onlyTheOwnerErasesOrMovesAnObject) {
  const auto root = openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId());
  const KvDbObjectId theirs = root->setAt(L"theirs", KvDbDictionary::createObject());
  const KvDbObjectPtr object = openAs(root->setAt(L"object", KvDbXrecord::createObject()));
  KvDbSystemInternals::getImpl(object)->restoreExtensionDictionary(theirs);
  EXPECT_FALSE(object->releaseExtensionDictionary());
  EXPECT_EQ(KvDbSystemInternals::getImpl(object)->safeXDictionary(), nullptr);

  // Makes an entry whose object names a different owner than the dictionary that lists it. Code
  // that drops or replaces such an entry must neither erase the object nor change its owner.
  const auto entryOf = [&](const KvDbObjectId& owner, const KvChar* key) {
    const KvDbObjectId id = openAs<KvDbDictionary>(owner)->setAt(key, KvDbXrecord::createObject());
    openAs(id)->setOwnerId(theirs);
    return id;
  };
  KvDbLayerStateManager* const states = database->getLayerStateManager();
  EXPECT_EQ(states->saveLayerState(L"Own", KvDbLayerStateManager::kMaskAll, {}), eOk);
  const KvDbObjectId state = entryOf(KvDbLayerState::dictionaryId(database), L"Day");
  EXPECT_EQ(states->deleteLayerState(L"Day"), eOk);
  EXPECT_FALSE(states->hasLayerState(L"Day"));

  const KvDbObjectId filters = entryOf(openAs(database->getLayerTableId())->extensionDictionary(), L"ACLYDICTIONARY");
  KvLyLayerFilterPtr all, current;
  ASSERT_EQ(kvlyGetLayerFilterManager(database)->load(all, current), eOk);
  kvlyGetLayerFilterManager(database)->save(all, current);
  EXPECT_FALSE(theirs.isErased());
  for (const KvDbObjectId& id : {state, filters}) EXPECT_TRUE(!id.isErased() && id->ownerId() == theirs);
}

TEST_F(TestDrawing, anExtensionDictionaryIsReleasedInTheTransactionThatErasesItsLastEntry) {
  const KvDbObjectPtr object = openAs(database->getLayerZeroId());
  const KvDbObjectId data = object->createXrecord(L"Data")->objectId(), extension = object->extensionDictionary();
  for (const bool isKept : {false, true}) {
    EXPECT_FALSE(object->releaseExtensionDictionary());
    database->startTransaction();
    EXPECT_EQ(openAs(data)->erase(), eOk);
    EXPECT_TRUE(object->releaseExtensionDictionary());
    isKept ? database->endTransaction() : database->abortTransaction();
    // The abort brings back the extension together with its entry, which is why the second pass
    // again begins with a refused release.
    EXPECT_EQ(extension.isErased(), isKept);
  }
}

TEST_F(TestDrawing, anExtensionDictionaryThatStaysErasedIsNoSuccess) {
  // Lets a dictionary be erased but refuses to bring it back, so reviving the released extension
  // has to fail, and the caller must hear of it.
  struct KeepErased : KvStaticRxObject<KvDbObjectOverrule> {
    bool isApplicable(const KvRxObject*) const override { return true; }
    KvResult erase(KvDbObject* object, bool erasing) override {
      return erasing ? KvDbObjectOverrule::erase(object, erasing) : eNotApplicable;
    }
  } overrule;
  const KvDbObjectPtr object = openAs(database->getLayerZeroId());
  database->startUndoRecord(); // an erased dictionary is kept for undo
  object->createExtensionDictionary();
  EXPECT_TRUE(object->releaseExtensionDictionary());
  KvRxOverrule::addOverrule(KvDbDictionary::desc(), &overrule, KvRx::kObjectOverrule);
  KvRxOverrule::s_bIsOverruling = true;
  EXPECT_EQ(errorCodeOf([&] { object->createExtensionDictionary(); }), eNotApplicable);
  // The switch is static and the overrule is a local object, so both must be undone here, or later
  // tests would call an object that is gone.
  KvRxOverrule::s_bIsOverruling = false;
  KvRxOverrule::removeOverrule(KvDbDictionary::desc(), &overrule, KvRx::kObjectOverrule);
}

} // namespace
