// Transactions hold changed objects open until the outermost one ends; a drawing may go in the middle of one.
#include "DbTransactionReactor.h"
#include "Objects/DbObjectImpl.h"
#include "ResBuf.h"
#include "TestObject.h"

namespace {

// Two diaries listen here: TransactionDiary hears transactions start, end and abort, and changes,
// in the fixture, hears what happens to the objects. The tests nest transactions, flush them
// early, and throw or call back into the drawing from within a notification. Then they check the
// events, the number of active transactions and whether the objects are still open. The last group
// releases the drawing while a host, a transaction or a reactor still holds on to something, and
// checks what survives.
struct TransactionDiary : KvStaticRxObject<KvDbTransactionReactor>, Diary {
// Each method writes its own name, so the expected strings below are exactly the method names.
#define HEARS(name)                                                                                                    \
  void name(KvDbDatabase*) override { write(#name); }
  HEARS(transactionAboutToStart)
  HEARS(transactionStarted)
  HEARS(transactionAboutToEnd)
  HEARS(transactionEnded)
  HEARS(transactionAboutToAbort)
  HEARS(transactionAborted)
  HEARS(endCalledOnOutermostTransaction)
#undef HEARS
  void objectIdSwapped(const KvDbObject*, const KvDbObject*, KvDbDatabase*) override { write("objectIdSwapped"); }
};

class Transactions : public Drawing {
protected:
  Transactions() { database->addReactor(&changes); }
  ~Transactions() override {
    if (!database.isNull()) database->removeReactor(&changes);
  }
  // The smart pointer ends with this call, so the result is good only as long as something else
  // keeps the object alive.
  static KvDbObjectImpl* recordOf(const KvDbObjectId& id) { return KvDbSystemInternals::getImpl(open(id)); }
  DatabaseDiary changes;
};

} // namespace

TEST_F(Transactions, announceThemselves) {
  TransactionDiary diary;
  database->addTransactionReactor(&diary);
  const KvDbObjectId a = add(), b = add();
  database->startTransaction();
  open(a, KvDb::kForWrite)->swapIdWith(b);
  database->endTransaction();
  EXPECT_EQ(diary.taken(), "transactionAboutToStart transactionStarted objectIdSwapped transactionAboutToEnd "
                           "endCalledOnOutermostTransaction transactionEnded");
  // Unlike an object's reactors, a transaction reactor added twice is kept twice: the next start
  // is heard in pairs, and each removal takes away one entry.
  database->addTransactionReactor(&diary);
  // The suppression covers only the start of the transaction, and the diary hears that start
  // nevertheless.
  kvdbSetDbNotificationSuppression(database, true);
  database->startTransaction();
  kvdbSetDbNotificationSuppression(database, false);
  EXPECT_EQ(diary.taken(), "transactionAboutToStart transactionAboutToStart transactionStarted transactionStarted");
  database->removeTransactionReactor(&diary);
  database->abortTransaction();
  EXPECT_EQ(diary.taken(), "transactionAboutToAbort transactionAborted");
  database->removeTransactionReactor(&diary);
  // No transaction is left, so this call and the next each raise an assertion and the count stays
  // at zero.
  database->endTransaction();
  database->abortTransaction();
  EXPECT_EQ(asserted("Invalid Execution."), 2) << "there is none to end";
  EXPECT_EQ(database->numActiveTransactions(), 0);
}

TEST_F(Transactions, holdChangedObjectsOpenToTheEnd) {
  const KvDbObjectId released = add(), held = add();
  changes.taken();
  database->startTransaction();
  open(released, KvDb::kForWrite)->setNumber(1);
  const PartPtr part = open(held, KvDb::kForWrite);
  part->setNumber(1);
  // The first pointer is already gone, yet no objectModified has come: the transaction keeps the
  // object open.
  EXPECT_EQ(changes.taken(), "objectOpenedForModify objectOpenedForModify");
  EXPECT_TRUE(open(released)->isWriteEnabled());
  database->endTransaction();
  EXPECT_EQ(changes.taken(), "objectModified objectModified");
  EXPECT_FALSE(open(released)->isWriteEnabled());
  // The end of the transaction closes only what nobody else holds; this part stays writable for
  // the pointer above.
  EXPECT_TRUE(part->isWriteEnabled()) << "the host still has it";
  EXPECT_FALSE(part->isTransactionResident());
}

TEST_F(Transactions, leaveNestedChangesToTheLevelAround) {
  const KvDbObjectId early = add(), late = add();
  database->disableUndoRecording(false);
  database->startTransaction();
  open(early, KvDb::kForWrite)->setNumber(1);
  database->startTransaction();
  open(late, KvDb::kForWrite)->setNumber(2);
  open(early, KvDb::kForWrite)->setNumber(2);
  const KvDbObjectId added = add();
  // The object remembers the nesting level it was added in, here the inner one.
  EXPECT_EQ(recordOf(added)->transSavedIn(), 2);
  database->endTransaction();
  for (const KvDbObjectId& id : {early, late, added}) {
    // Ending the inner transaction passes its changes to level 1, including the object that was
    // added in level 2.
    EXPECT_EQ(recordOf(id)->transModifiedIn(), 1);
    EXPECT_LE(recordOf(id)->transSavedIn(), 1);
  }
  changes.taken();
  EXPECT_TRUE(database->flushAllTransactedChanges());
  // early and late announced their opening before the diary was emptied, so only objectModified is
  // left for them. The added object sends all three of its events now.
  EXPECT_EQ(changes.taken(), "objectModified objectModified objectOpenedForModify objectAppended objectModified");
  // A flush returns whether there was anything to announce; right after another one there is not.
  EXPECT_FALSE(database->flushAllTransactedChanges());
  open(late, KvDb::kForWrite)->setNumber(3);
  EXPECT_TRUE(database->flushAllTransactedChanges());
  // After a flush a further change counts as new, so the opening is announced again.
  EXPECT_EQ(changes.taken(), "objectOpenedForModify objectModified");
  database->endTransaction();
  EXPECT_FALSE(database->flushAllTransactedChanges());
  // Everything was flushed before, so the end of the transaction has nothing more to say.
  EXPECT_EQ(changes.taken(), "");
  EXPECT_EQ(recordOf(late)->transModifiedIn(), -1);
}

TEST_F(Transactions, letAllObjectsGoWhenAReactorThrows) {
  const KvDbObjectId a = add(), b = add();
  database->startTransaction();
  const PartPtr first = open(a, KvDb::kForWrite), second = open(b, KvDb::kForWrite);
  first->setNumber(1);
  second->setNumber(1);
  changes.when = "objectModified";
  // The exception comes at the first objectModified, while the second object is still waiting for
  // its turn.
  changes.then = [] { throw KvError(L"no"); };
  EXPECT_THROW(database->endTransaction(), KvError);
  EXPECT_EQ(database->numActiveTransactions(), 0);
  EXPECT_FALSE(first->isTransactionResident() || second->isTransactionResident());
  // Both are out of the transaction but remain writable, because the test still holds them.
  EXPECT_TRUE(first->isWriteEnabled() && second->isWriteEnabled());
}

TEST_F(Transactions, mayBeAbortedUntilTheyClose) {
  using Leave = void (KvDbDatabase::*)();
  constexpr Leave end = &KvDbDatabase::endTransaction, abort = &KvDbDatabase::abortTransaction,
                  start = &KvDbDatabase::startTransaction;
  // Each case calls leave, and calls then from within it at the given event. In the first, an
  // abort during transactionAboutToEnd still works and the number falls back from 2 to 1; in the
  // third, objectModified is already being sent, so the abort is refused and 2 stays.
  const struct {
    Leave leave;
    std::string event;
    Leave then;
    bool isRefused;
    int number; // afterwards; 2 is what the transaction sets
  } cases[] = {
      {end, "transactionAboutToEnd", abort, false, 1}, {end, "endCalledOnOutermostTransaction", abort, false, 1},
      {end, "objectModified", abort, true, 2},         {end, "transactionAboutToEnd", start, false, 2},
      {end, "objectModified", start, false, 2},        {abort, "transactionAboutToAbort", end, true, 1},
      {abort, "objectModified", end, true, 1},         {abort, "objectModified", start, false, 1}};
  TransactionDiary diary;
  database->addTransactionReactor(&diary);
  // Aborting has to bring back the old number, so undo recording is switched on.
  database->disableUndoRecording(false);
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const KvDbObjectId id = add(1);
    // objectModified is heard by the reactor of the drawing, all other events in the table by the
    // transaction diary.
    Diary& hearing = c.event == "objectModified" ? static_cast<Diary&>(changes) : diary;
    database->startTransaction();
    open(id, KvDb::kForWrite)->setNumber(2);
    hearing.when = c.event;
    hearing.then = [&] { (database->*c.then)(); };
    (database->*c.leave)();
    // A refusal shows as one assertion, so the count is compared with the flag as 1 or 0.
    EXPECT_EQ(asserted("Invalid Execution."), c.isRefused);
    // This holds for the cases with start as well: a transaction begun inside the end or the abort
    // does not remain.
    EXPECT_EQ(database->numActiveTransactions(), 0);
    EXPECT_EQ(numberOf(id), c.number);
    EXPECT_FALSE(open(id)->isWriteEnabled());
  }
  database->removeTransactionReactor(&diary);
}

// --- the end of a drawing

TEST_F(Transactions, whatAHostHoldsOutlivesItsDrawing) {
  for (const char* way : {"open for read", "erased", "replaced", "refused"}) {
    SCOPED_TRACE(way);
    const std::string how = way;
    database->initialize(KvDb::kEnglish);
    const KvDbObjectId id = add(3), watcher = add();
    PartPtr part =
        how == "refused" ? Part::createObject() : open(id, how == "open for read" ? KvDb::kForRead : KvDb::kForWrite);
    // Gives the object a link to another object of the drawing that is about to go.
    open(id, KvDb::kForWrite)->addPersistentReactor(watcher);
    if (how == "erased") kvThrowIfFailed(part->erase());
    if (how == "replaced") part->handOverTo(Part::createObject());
    if (how == "refused") {
      const KvResBufPtr data = KvResBuf::newRb(1001, L"MINE");
      data->setNext(KvResBuf::newRb(1070, KvInt16(7)));
      part->setXData(data);
      // The handle is already taken by the object at id, so the part stays outside the drawing and
      // in the host's hands.
      EXPECT_EQ(errorCodeOf([&] { database->addKvDbObject(part, KvDbObjectId(), id.getHandle()); }), eDuplicateKey);
    }
    const auto diary = ObjectDiary::create();
    part->addReactor(diary);
    // The assignment drops the old drawing while part is still held.
    database = KvDbDatabase::createObject();
    // Only the refused part was given this data, and it keeps it.
    EXPECT_EQ(part->hasXData(L"MINE"), how == "refused");
    EXPECT_EQ(part->database(), nullptr);
    const KvDbObjectId newId = database->addKvDbObject(part);
    // Let go before the object is opened for write through its new id.
    part.release();
    open(newId, KvDb::kForWrite)->setNumber(4);
    EXPECT_EQ(numberOf(newId), 4);
    database = KvDbDatabase::createObject();
    // The diary was attached before the move, so it has come along into the second drawing and
    // hears the end there.
    EXPECT_TRUE(diary->taken().ends_with("goodbye"));
  }
}

TEST_F(Transactions, mayBeOpenWhenTheDrawingGoes) {
  const KvDbObjectId id = add(), other = add();
  // Two levels are left open on purpose, with one object changed and another erased inside them.
  database->startTransaction();
  database->startTransaction();
  PartPtr part = open(id, KvDb::kForWrite);
  part->setNumber(3);
  EXPECT_EQ(open(other, KvDb::kForWrite)->erase(), eOk);
  database->flushAllTransactedChanges();
  database.release();
  // The host's pointer keeps the part and its number, but the part no longer belongs to any
  // drawing.
  EXPECT_FALSE(part->isDBRO());
  EXPECT_EQ(part->database(), nullptr);
  EXPECT_EQ(part->number(), 3);
  database = KvDbDatabase::createObject();
  EXPECT_EQ(numberOf(database->addKvDbObject(part)), 3) << "it may live in another drawing";
}

TEST_F(Transactions, aReactorMayKeepWhatSaysGoodbye) {
  const KvDbObjectId id = add(5);
  PartPtr kept;
  {
    const PartPtr part = open(id);
    const auto diary = ObjectDiary::create();
    diary->when = "goodbye";
    // Captures a raw pointer, because a smart one inside the callback would itself keep the object
    // alive and put off the goodbye.
    diary->then = [&kept, raw = part.get()] { kept = raw; };
    part->addReactor(diary);
  }
  KvDbDatabasePtr keptDrawing;
  changes.when = "goodbye";
  // Taking a reference during the goodbye is enough to keep the drawing, so the release below does
  // not end it.
  changes.then = [&, raw = database.get()] { keptDrawing = raw; };
  database.release();
  EXPECT_EQ(numberOf(id), 5) << "the drawing lives on with its new holder";
  // Otherwise the next release would run the callback again, which would take hold of the drawing
  // once more.
  keptDrawing->removeReactor(&changes);
  keptDrawing.release();
  ASSERT_FALSE(kept.isNull());
  EXPECT_FALSE(kept->isDBRO());
  // The drawing is gone and has given up its reference; only kept is left.
  EXPECT_EQ(kept->numRefs(), 1);
}
