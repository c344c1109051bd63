// The life of objects in a drawing: added, opened, changed, closed, erased, brought back.
#include "DbClassList.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvErrorWithId.h"
#include "TestObject.h"

KV_CONS_DEFINE_MEMBERS(Part, KvDbObject, KvDbNewObject<Part>);

namespace {
using Objects = Drawing;
}

TEST_F(Objects, liveInADatabaseAndCloseWhenLetGo) {
  DatabaseDiary diary;
  database->addReactor(&diary);
  const KvDbObjectId id = database->addKvDbObject(Part::createObject());
  // The pointer returned by createObject() lives until the end of the statement, so the object has
  // closed by now and objectModified is already reported.
  EXPECT_EQ(diary.taken(), "objectOpenedForModify objectAppended objectModified");
  PartPtr part = id.safeOpenObject(KvDb::kForWrite);
  part->setNumber(7);
  part->setNumber(8);
  EXPECT_EQ(diary.taken(), "objectOpenedForModify") << "once for an opening";
  part.release();
  EXPECT_EQ(diary.taken(), "objectModified");
  EXPECT_EQ(numberOf(id), 8);
  // Opening an object to read its number reports nothing to the reactors of the database.
  EXPECT_EQ(diary.taken(), "");
  // The diary is a local object while the database belongs to the fixture, so it must be taken off
  // before it goes out of scope.
  database->removeReactor(&diary);
}

TEST_F(Objects, areChangedOnlyWhileOpenForWrite) {
  const KvDbObjectId id = add(7);
  const PartPtr part = open(id);
  // The object is open for reading only. The refused change throws and also raises one assertion,
  // which the next line accounts for.
  EXPECT_EQ(errorCodeOf([&] { part->setNumber(8); }), eNotOpenForWrite);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
  EXPECT_EQ(part->upgradeOpen(), eOk);
  part->setNumber(8);
  part->downgradeOpen();
  EXPECT_TRUE(part->isReadEnabled() && !part->isWriteEnabled());
  EXPECT_EQ(part->number(), 8);
}

TEST_F(Objects, sayWhyTheyDoNotOpen) {
  KvDbObjectPtr object;
  EXPECT_EQ(KvDbObjectId().openObject(object), eNullObjectId);
  EXPECT_EQ(errorCodeOf([] { KvDbObjectId().safeOpenObject(); }), eNullObjectId);

  // Passing true creates an id for a handle that has no object yet. Opening it fails even when
  // erased objects are allowed, just with another error.
  const KvDbObjectId waiting = database->getKvDbObjectId(0x500, true);
  EXPECT_EQ(waiting.openObject(object), eWasErased);
  EXPECT_EQ(waiting.openObject(object, KvDb::kForRead, true), ePermanentlyErased);

  const KvDbObjectId doomed = add();
  const PartPtr held = open(doomed);
  // The object is still held by a pointer here. Even so, erasing it this way cannot be taken back
  // through that pointer.
  forseErasing(doomed);
  EXPECT_NE(held->erase(false), eOk);
  EXPECT_TRUE(doomed.isErased());

  const KvDbObjectId id = add();
  PartPtr reader = open(id);
  // The class now refuses to be opened for writing. The failed call must return no object and must
  // leave the existing reader as it was.
  reader->refusal = eNotApplicable;
  EXPECT_EQ(id.openObject(object, KvDb::kForWrite), eNotApplicable);
  EXPECT_TRUE(object.isNull() && reader->isReadEnabled() && !reader->isWriteEnabled());
  reader->refusal = eOk;
  ASSERT_EQ(id.openObject(object, KvDb::kForNotify), eOk);
  EXPECT_TRUE(reader->isWriteEnabled() && reader->isNotifyEnabled()) << "one object, whoever opened it";
}

TEST_F(Objects, closeEvenWhenTheirClassFails) {
  const KvDbObjectId id = add();
  // The pointer is a temporary, so the object closes, and its class throws, at the end of this
  // statement. It must still end up closed for writing.
  open(id, KvDb::kForWrite)->throwsOnClose = true;
  const PartPtr part = open(id);
  EXPECT_TRUE(part->isReadEnabled() && !part->isWriteEnabled());
  // Switched off before part is released at the end of the test, so that this last closing does
  // not throw.
  part->throwsOnClose = false;
}

TEST_F(Objects, mayBeChangedOrKeptByTheirClassWhenAReaderCloses) {
  const KvDbObjectId id = add();
  const auto diary = ObjectDiary::create();
  // A plain pointer does not keep the object open. The database keeps it alive, so the test can
  // look at its state after every closing.
  Part* const part = open(id);
  open(id)->addReactor(diary);
  // Runs while the last reader closes, upgrades that reader and changes the object. The closing
  // then has to report the change and still finish.
  part->onClose = [&] { (void)part->upgradeOpen(), part->setNumber(5); };
  open(id);
  EXPECT_EQ(diary->taken(), "openedForModify modified objectClosed");
  EXPECT_FALSE(part->isReadEnabled() || part->isModified());

  PartPtr kept;
  // This time the class takes a new reference during the closing, so the object has to stay open
  // until kept is released.
  part->onClose = [&] { kept = part; };
  open(id);
  EXPECT_EQ(kept->number(), 5);
  kept.release();
  EXPECT_FALSE(part->isReadEnabled());
}

TEST_F(Objects, forgetWhatAReaderHasSwitchedOff) {
  const KvDbObjectId id = add(1);
  // Undo recording is switched off by a reader that closes at once. If the setting outlasted it,
  // the later change would go unrecorded, and aborting could not bring back the 1.
  open(id)->disableUndoRecording(true);
  database->disableUndoRecording(false);
  database->startTransaction();
  open(id, KvDb::kForWrite)->setNumber(2);
  database->abortTransaction();
  EXPECT_EQ(numberOf(id), 1);
}

TEST_F(Objects, getFreeHandlesOrTheOneAskedFor) {
  const KvDbObjectId first = add();
  const KvDbObjectId far = database->addKvDbObject(Part::createObject(), first, 0x2A);
  EXPECT_EQ(far.getHandle(), KvDbHandle(0x2A));
  EXPECT_EQ(far->ownerId(), first);
  // A handle that was asked for moves the seed past it, so the next free handle is 0x2B and 0x2A
  // cannot be given out twice.
  EXPECT_EQ(database->handseed(), KvDbHandle(0x2B));
  EXPECT_EQ(add().getHandle(), KvDbHandle(0x2B));
  EXPECT_EQ(database->getKvDbObjectId(0x2A), far);
  EXPECT_TRUE(database->getKvDbObjectId(0x99).isNull());
  // Handle 0 is refused with an error when an id is to be created, whereas an unknown handle
  // without creation just gives a null id.
  EXPECT_EQ(errorCodeOf([&] { database->getKvDbObjectId(0, true); }), eInvalidInput);
}

TEST_F(Objects, enterADatabaseOnceAndNeverPushAnotherOut) {
  const PartPtr part = Part::createObject();
  const KvDbObjectId id = database->addKvDbObject(part);
  EXPECT_TRUE(database->addKvDbObject(part).isNull());
  EXPECT_TRUE(database->addKvDbObject(nullptr).isNull());
  const PartPtr rival = Part::createObject();
  // The handle is taken, so the call throws. The rival must not become resident, and the id must
  // still lead to the first object.
  EXPECT_EQ(errorCodeOf([&] { database->addKvDbObject(rival, KvDbObjectId(), id.getHandle()); }), eDuplicateKey);
  EXPECT_FALSE(rival->isDBRO());
  EXPECT_EQ(open(id), part);
  const KvDbDatabasePtr other = KvDbDatabase::createObject();
  EXPECT_EQ(errorCodeOf([&] { other->addKvDbObject(part); }), eDifferentDatabase);
}

// --- erasing

TEST_F(Objects, leaveForGoodWhenErasedWithoutUndo) {
  const KvDbObjectId id = add(7);
  PartPtr part = open(id, KvDb::kForWrite);
  // The class can veto its own erasing. The error is passed on and the object stays unerased.
  part->refusal = eNotApplicable;
  EXPECT_EQ(part->erase(), eNotApplicable);
  EXPECT_FALSE(part->isErased());
  part->refusal = eOk;
  const KvSmartPtr<ObjectDiary> diary = ObjectDiary::create();
  part->addReactor(diary);
  EXPECT_EQ(part->erase(), eOk);
  EXPECT_EQ(diary->taken(), "openedForModify erased modified objectClosed");
  part->removeReactor(diary);
  // No undo is recorded here, so nothing could bring the object back and it leaves the database at
  // once. It still names that database but is no longer resident, and so a second erase() fails
  // with eNoDatabase.
  EXPECT_FALSE(part->isDBRO());
  EXPECT_EQ(part->database(), database);
  EXPECT_TRUE(id.isErased());
  EXPECT_EQ(id.openObject(KvDb::kForRead, true), nullptr);
  EXPECT_EQ(part->erase(), eNoDatabase);
  EXPECT_EQ(database->addKvDbObject(part, KvDbObjectId(), id.getHandle()), id) << "it may come back as a new object";
  part.release();
  EXPECT_EQ(numberOf(id), 7);
}

TEST_F(Objects, comeBackWithinATransaction) {
  const KvDbObjectId owner = add(), id = add(7, owner);
  // The transaction may have to restore the object, so erasing only marks it: it stays resident
  // and the id opens it when erased objects are allowed.
  database->startTransaction();
  PartPtr part = open(id, KvDb::kForWrite);
  EXPECT_EQ(part->erase(), eOk);
  EXPECT_TRUE(part->isDBRO() && part->isErased() && id.isErased());
  EXPECT_EQ(id.openObject(KvDb::kForRead), nullptr);
  EXPECT_EQ(id.openObject(KvDb::kForRead, true), part);
  EXPECT_EQ(part->erase(false), eOk);
  part.release();
  database->endTransaction();
  EXPECT_EQ(numberOf(id), 7);

  database->startTransaction();
  EXPECT_EQ(open(owner, KvDb::kForWrite)->erase(), eOk);
  // Erasing the owner leaves the owned object unmarked. It counts as erased only for checks that
  // look at owners as well.
  EXPECT_TRUE(id.isEffectivelyErased() && id->isObjectEffectivelyErased());
  EXPECT_FALSE(id.isErased());
  database->endTransaction();
}

// --- another object behind the id

TEST_F(Objects, giveTheirPlaceToANewObject) {
  const KvDbObjectId owner = add(), id = add(1, owner);
  PartPtr old = open(id, KvDb::kForWrite);
  const KvSmartPtr<ObjectDiary> diary = ObjectDiary::create();
  old->addReactor(diary);
  old->addPersistentReactor(owner);
  PartPtr heir = Part::createObject();
  heir->setNumber(2);
  // The heir takes over the id, the owner and both kinds of reactors, while the old object leaves
  // the database with none of them.
  old->handOverTo(heir);
  EXPECT_FALSE(old->isDBRO());
  EXPECT_TRUE(old->getTransientReactors().isEmpty() && old->getPersistentReactors().isEmpty());
  EXPECT_EQ(heir->objectId(), id);
  EXPECT_EQ(heir->ownerId(), owner);
  EXPECT_TRUE(heir->hasPersistentReactor(owner));
  // The old object has no place left to give, and the heir already has one, so a second attempt
  // throws and raises an assertion.
  EXPECT_EQ(errorCodeOf([&] { old->handOverTo(heir); }), eBadPairing);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
  old.release();
  // Empties the diary, so that what follows comes from the heir alone and proves that the
  // transient reactor has moved to it.
  diary->taken();
  heir.release();
  EXPECT_EQ(diary->taken(), "modified objectClosed");
  EXPECT_EQ(numberOf(id), 2);
  open(id)->removeReactor(diary);
}

TEST_F(Objects, exchangeTheirIds) {
  const KvDbObjectId owner = add(), a = add(1, owner), b = add(2);
  DatabaseDiary diary;
  database->addReactor(&diary);
  const PartPtr one = open(a, KvDb::kForWrite);
  one->swapIdWith(b);
  // Object b was opened and closed within the call, which gives one pair of reports. The first
  // object is still open, so its objectModified is yet to come.
  EXPECT_EQ(diary.taken(), "objectOpenedForModify objectModified") << "the other object has closed";
  EXPECT_EQ(one->objectId(), b);
  EXPECT_TRUE(one->ownerId().isNull());
  EXPECT_EQ(numberOf(a), 2);
  EXPECT_EQ(numberOf(b), 1);
  // The owner belongs to the id and not to the object: a keeps its owner with the new object
  // behind it, and the object that moved to b has none.
  EXPECT_EQ(a->ownerId(), owner);
  EXPECT_EQ(errorCodeOf([&] { one->swapIdWith(KvDbObjectId()); }), eNoDatabase);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
  database->removeReactor(&diary);
}

// --- names

TEST_F(Objects, areKnownByTheNameOfTheirClass) {
  const PartPtr part = open(add());
  EXPECT_EQ(kvdbCastByClassName(part, L"Part"), part);
  EXPECT_EQ(kvdbCastByClassName(part, L"ZuZuDuviru"), part) << "the base of all objects";
  // The first name is a class that Part does not derive from, and the second is no class at all.
  // Both give null and no error.
  for (const KvChar* name : {L"KvDbDatabase", L"NoSuchClass"}) EXPECT_EQ(kvdbCastByClassName(part, name), nullptr);
  EXPECT_EQ(kvdbCastByClassName(nullptr, L"Part"), nullptr);
}

TEST_F(Objects, haveNamesForMessages) {
  const KvDbObjectId id = database->addKvDbObject(Part::createObject(), KvDbObjectId(), 0x2A);
  EXPECT_EQ(kvDbGetObjectIdName(KvDbObjectId()), L"(0)");
  EXPECT_EQ(kvDbGetObjectName(nullptr), L"Null");
  EXPECT_EQ(kvDbGetObjectName(open(id)), L"Part(2A)");
  // A name made from an id shows its handle in hexadecimal and in brackets, and one made from a
  // number shows just the number.
  EXPECT_EQ(kvDbGenerateName(id, nullptr), L"$QX_AUDIT_GENERATED_(2A)");
  EXPECT_EQ(kvDbGenerateName(7, nullptr), L"$QX_AUDIT_GENERATED_7");

  KvDbAuditInfo audit;
  audit.reportError(open(id).get(), L"", L"", L"");
  audit.reportError(KvRxObject::desc(), L"", L"", L""); // no object of a drawing
  EXPECT_EQ(audit.reports()[0].name, L"Part(2A)");
  EXPECT_EQ(audit.reports()[1].name, L"KvRxClass");
}
