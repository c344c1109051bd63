// Undo and redo in the cases that need a word of their own; RandomTest.cpp does the rest.
#include "DbCopyFiler.h"
#include "Database/DbDatabaseState.h"
#include "Variables/DbDrawingSettings.h"
#include "DbDatabaseReactor.h"
#include "DbTransactionReactor.h"
#include "DbXrecord.h"
#include "ResBuf.h"
#include "Undo/AllOrNothing.h"
#include "Undo/DatabaseRecords.h"
#include "UndoHost.h"
#include "UndoSteps.h"

namespace {

// Starts with one step in which a shape is created and gets colour 1, so undoing that step erases
// the shape. Tests that call createDrawing again leave this drawing behind and must add a shape of
// their own; its colour is 0 and no step has been opened for it.
struct Undo : UndoHost {
  Undo() {
    createDrawing(100);
    database->startUndoRecord();
    id = add();
    setColour(1);
  }
  void setColour(KvInt32 colour) { open(id)->setColour(colour); }
  KvInt32 colour() const { return open(id, KvDb::kForRead)->colour(); }
  KvDbObjectId id;
};

// Runs its work before an undo and before a redo alike, since the flag is ignored. The work must
// be set before the reactor is added, because calling an empty std::function throws.
struct BusyReactor : KvStaticRxObject<KvDbDatabaseReactor> {
  std::function<void()> work;
  void undoStarted(const KvDbDatabase*, bool) override { work(); }
};

// Puts the events into one string, so that a single comparison checks their order as well as their
// kind.
struct UndoDiary : KvStaticRxObject<KvDbDatabaseReactor> {
  std::string text;
  void write(const char* event, bool redo) { text += std::string(redo ? "redo " : "undo ") + event + ". "; }
  void objectUnAppended(const KvDbDatabase*, const KvDbObject*) override { text += "object removed. "; }
  void objectReAppended(const KvDbDatabase*, const KvDbObject*) override { text += "object added again. "; }
  void undoStarted(const KvDbDatabase*, bool redo) override { write("started", redo); }
  void undoEnded(const KvDbDatabase*, bool redo) override { write("ended", redo); }
  void undoAborted(const KvDbDatabase*, bool redo) override { write("aborted", redo); }
};

} // namespace

// Undoing the step means removing the shape, which its refusal forbids. The failed undo must leave
// the step where it was: the colour stays 2, nothing can be redone, and the same undo works once
// the refusal is lifted.
TEST_F(Undo, isAbortedByARefusalAndCanBeTriedAgain) {
  UndoDiary diary;
  database->addReactor(&diary);
  setColour(2);
  open(id)->refusal = eNotApplicable; // the object was created in this step
  EXPECT_EQ(errorCodeOf([&] { database->undo(); }), eNotApplicable);
  EXPECT_EQ(colour(), 2);
  EXPECT_FALSE(database->hasRedo());
  open(id)->refusal = eOk;
  database->undo();
  EXPECT_TRUE(id.isErased());
  database->redo();
  EXPECT_EQ(colour(), 2);
  EXPECT_EQ(diary.text, "undo started. undo aborted. undo started. object removed. undo ended. "
                        "redo started. object added again. redo ended. ");
  database->removeReactor(&diary);
}

// The same refusal that stops an undo does not stop an abort, so the new shape ends up erased.
TEST_F(Undo, ofATransactionIsRefusedByNobody) {
  database->startTransaction();
  const KvDbObjectId fresh = add();
  open(fresh)->refusal = eNotApplicable;
  database->abortTransaction();
  EXPECT_TRUE(fresh.isErased());
}

TEST_F(Undo, ofATransactionThatWasNotRecordedSaysSo) {
  database->startTransaction();
  {
    // The guard lives only in this block, so recording is on again when the transaction is
    // aborted.
    const KvDbUndoRecordingOff off(database);
    setColour(2);
  }
  // With no record of the change, the abort cannot take it back and throws. The colour stays 2,
  // but the transaction must be closed all the same.
  EXPECT_EQ(errorCodeOf([&] { database->abortTransaction(); }), eNothingToUndo);
  EXPECT_EQ(colour(), 2);
  EXPECT_EQ(database->numActiveTransactions(), 0);
}

// The transaction starts with recording off, so the abort has only the records written after it
// was switched on, and these must be enough to get from 2 back to 1.
TEST_F(Undo, ofATransactionWorksWhenRecordingBeganInIt) {
  database->disableUndoRecording(true);
  database->startTransaction();
  database->disableUndoRecording(false);
  setColour(2);
  database->abortTransaction();
  EXPECT_EQ(colour(), 1);
}

// No step is opened here, so each transaction becomes one: the colour goes from 0 to 2 to 3 and
// back the same way. The shape was added before the first transaction and is not taken back with
// it, or its colour could not be read as 0.
TEST_F(Undo, takesTransactionsAsStepsWhereTheHostOpensNone) {
  createDrawing(100);
  id = add();
  for (const KvInt32 value : {2, 3}) {
    database->startTransaction();
    setColour(value);
    database->endTransaction();
  }
  database->undo();
  EXPECT_EQ(colour(), 2);
  database->undo();
  EXPECT_EQ(colour(), 0);
  database->redo();
  EXPECT_EQ(colour(), 2);
}

TEST_F(Undo, passesOverCommandsThatWereCancelled) {
  for (const size_t stepsKept : {0, 100})
    for (const bool hasSteps : {false, true}) {
      // Replaces the drawing in each of the four combinations, so that no history is carried from
      // one to the next.
      createDrawing(stepsKept);
      id = add();
      const auto run = [&](KvInt32 value, bool isCancelled) {
        if (hasSteps) database->startUndoRecord();
        database->startTransaction();
        setColour(value);
        isCancelled ? database->abortTransaction() : database->endTransaction();
      };
      // A cancelled command must not count as a step even when it is the first one.
      run(1, true);
      EXPECT_FALSE(database->hasUndo());
      run(1, false);
      // Two cancelled commands now lie after the one that was kept. A single undo must pass over
      // both and take the colour from 1 to 0.
      for (const KvInt32 value : {2, 3}) run(value, true);
      EXPECT_EQ(colour(), 1);
      database->undo();
      EXPECT_EQ(colour(), 0);
      EXPECT_FALSE(database->hasUndo());
      database->redo();
      EXPECT_EQ(colour(), 1);
      database->undo();
      // Opening a new step is enough to give up redo, even before anything is changed in it.
      database->startUndoRecord();
      EXPECT_FALSE(database->hasRedo());
    }
}

// Even with a limit of 0 the last step can be undone. The block holds two steps, but only the
// second, from 1 to 2, is taken back; the first is not kept, so the colour stays 1 and there is
// nothing more to undo.
TEST_F(Undo, ofABlockTakesTheLastStepIfNoOthersAreKept) {
  createDrawing(0);
  id = add();
  database->blockUndoRecording(true);
  EXPECT_TRUE(database->isUndoBlockStarted());
  for (const KvInt32 value : {1, 2}) {
    database->startUndoRecord();
    setColour(value);
  }
  database->blockUndoRecording(false);
  EXPECT_FALSE(database->isUndoBlockStarted());
  database->undo();
  EXPECT_EQ(colour(), 1);
  EXPECT_FALSE(database->hasUndo());
}

// A redo fits only the state that its undo has left. When the reactor adds a shape before the redo
// begins, the redo must be refused and the colour must stay at 2.
TEST_F(Undo, cannotBeRedoneIfAReactorChangesTheDrawingFirst) {
  BusyReactor busy;
  busy.work = [&] { add(); };
  for (const KvInt32 value : {2, 3}) {
    database->startUndoRecord();
    setColour(value);
  }
  database->undo();
  database->addReactor(&busy);
  EXPECT_EQ(errorCodeOf([&] { database->redo(); }), eNotApplicable);
  EXPECT_EQ(colour(), 2);
  busy.work = [] {};
  database->undo(); // the change of the reactor
  busy.work = [&] { add(); };
  // The shape added at the start of this undo goes together with the step, which is why the redo
  // that follows is possible and brings back colour 2.
  database->undo(); // also takes back what the reactor changes now
  EXPECT_EQ(colour(), 1);
  busy.work = [] {};
  database->redo();
  EXPECT_EQ(colour(), 2);
  // The history disappears after the undo has announced itself, so the undo must look again and
  // report that nothing is left.
  busy.work = [&] { database->clearUndo(); };
  EXPECT_EQ(errorCodeOf([&] { database->undo(); }), eNothingToUndo);
  database->removeReactor(&busy);
}

// The reactor's transaction runs after undo was called but before it acts. Where transactions make
// steps, it would be the newest step itself, and taking back only that would leave colour 2
// instead of 1.
TEST_F(Undo, takesBackTheStepOfTheUserWhateverAReactorChangesFirst) {
  BusyReactor busy;
  for (const size_t stepsKept : {0, 100})
    for (const bool hasSteps : {false, true}) {
      createDrawing(stepsKept);
      id = add();
      for (const KvInt32 value : {1, 2}) {
        if (hasSteps) database->startUndoRecord();
        database->startTransaction();
        setColour(value);
        database->endTransaction();
      }
      // Here the user's step is closed already, and what the reactor adds falls into a new one.
      if (hasSteps) database->startUndoRecord();
      busy.work = [&] {
        database->startTransaction();
        for (int i = 0; i < 2; ++i) add();
        database->endTransaction();
      };
      database->addReactor(&busy);
      database->undo();
      EXPECT_EQ(colour(), 1) << stepsKept << hasSteps;
      database->removeReactor(&busy);
    }
}

// If the earlier block or mark stopped later transactions from making steps, a single undo would
// take back 2 and 3 together and give 1.
TEST_F(Undo, marksAndBlocksMakeNoStepOfLaterTransactions) {
  createDrawing(100);
  id = add();
  const auto run = [&](KvInt32 value) {
    database->startTransaction();
    setColour(value);
    database->endTransaction();
  };
  database->blockUndoRecording(true);
  run(1);
  database->blockUndoRecording(false);
  database->setUndoMark();
  for (const KvInt32 value : {2, 3}) run(value);
  database->undo();
  EXPECT_EQ(colour(), 2);
}

// In the first round the block holds an empty transaction, in the second a change to 9 that was
// aborted. Both times undo must pass over the block to the real step before it, so the colour goes
// from 3 to 2 and then to 1.
TEST_F(Undo, passesOverBlocksWithoutChanges) {
  for (const KvInt32 value : {2, 3}) {
    database->startUndoRecord();
    setColour(value);
  }
  for (const bool isCancelled : {false, true}) {
    database->blockUndoRecording(true);
    database->startUndoRecord();
    database->startTransaction();
    if (isCancelled) setColour(9);
    database->abortTransaction();
    database->blockUndoRecording(false);
    database->undo();
    EXPECT_EQ(colour(), isCancelled ? 1 : 2);
  }
}

// The block is still open when undo is called, and the reactor closes it just then. Only the
// change to 3 in the block may be taken back, not the step before it as well.
TEST_F(Undo, takesBackOneStepAlsoIfAReactorEndsTheUndoBlock) {
  BusyReactor busy;
  busy.work = [&] { database->blockUndoRecording(false); };
  database->startUndoRecord();
  setColour(2);
  database->blockUndoRecording(true);
  setColour(3);
  database->startUndoRecord();
  database->addReactor(&busy);
  database->undo();
  database->removeReactor(&busy);
  EXPECT_EQ(colour(), 2);
}

TEST_F(Undo, endsLoopsOfReactorsThatWaitForTheEndOfTheTransaction) {
  // Aborts a transaction the moment it starts, so the function that opened it finds none to work
  // in. Trying again would meet the same reactor, hence the error expected below.
  struct Impatient : KvStaticRxObject<KvDbTransactionReactor> {
    void transactionStarted(KvDbDatabase* db) override {
      while (db->numActiveTransactions() > 0) db->abortTransaction();
    }
  } impatient;
  database->addTransactionReactor(&impatient);
  // The plus sign turns the lambda into a plain function pointer, so that both entries of the list
  // have the same type.
  for (const auto run : {+[](KvDbDatabase*db, const KvDbWork&work) { kvdbAllOrNothing(db, work); }, &kvdbWithoutTrace})
    EXPECT_EQ(errorCodeOf([&] { run(database, [&] { setColour(2); }); }), eNotApplicable);
  database->removeTransactionReactor(&impatient);
  EXPECT_EQ(colour(), 1);
  EXPECT_EQ(database->numActiveTransactions(), 0);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
}

// The first return finds nothing changed since its mark and must not reach the step before it. The
// second takes back one step, from 2 to 1, and uses up its mark.
TEST_F(Undo, goesBackToAMarkAlsoIfOnlyOneStepIsKept) {
  createDrawing(0);
  id = add();
  database->startUndoRecord();
  setColour(1);
  database->setUndoMark();
  database->undoBack();
  EXPECT_EQ(colour(), 1) << "nothing has changed since the mark";
  database->setUndoMark();
  database->startUndoRecord();
  setColour(2);
  EXPECT_TRUE(database->hasUndoMark());
  database->undoBack();
  EXPECT_EQ(colour(), 1);
  EXPECT_FALSE(database->hasUndoMark());
}

TEST_F(Undo, goesBackToAMarkWhateverReactorsChangeAfterEachStep) {
  // Changes the drawing after each undone step, while the way back to the mark is still under way.
  struct Journal : KvStaticRxObject<KvDbDatabaseReactor> {
    std::function<void()> write;
    int calls = 0;
    void undoEnded(const KvDbDatabase*, bool) override {
      ++calls;
      write();
    }
  } journal;
  KvDbObjectId log;
  const auto note = [&] { open(log)->addPoint(journal.calls); };
  const auto inTransaction = [&](const std::function<void()>& change) {
    database->startTransaction();
    change();
    database->endTransaction();
  };
  // The five ways leave the entry in the current step, in a step of its own, between two marks, in
  // a block that stays open, and in two transactions.
  const std::function<void()> kWays[] = {
      note, [&] { database->startUndoRecord(), note(), database->startUndoRecord(); },
      [&] { database->setUndoMark(), note(), database->setUndoMark(); },
      [&] { database->blockUndoRecording(true), note(); }, [&] { inTransaction(note), inTransaction(note); }};
  for (const bool hasSteps : {false, true})
    for (const auto& way : kWays) {
      // The subtraction gives the index of the way; this holds only because the loop takes the
      // elements by reference.
      SCOPED_TRACE(std::to_string(&way - kWays) + (hasSteps ? " with steps" : ""));
      createDrawing(100);
      id = add(), log = add();
      const auto run = [&](KvInt32 value) {
        if (hasSteps) database->startUndoRecord();
        inTransaction([&] { setColour(value); });
      };
      run(1);
      database->setUndoMark();
      for (const KvInt32 value : {2, 3, 4}) run(value);
      journal.calls = 0;
      journal.write = [&] { journal.calls > 9 ? database->clearUndo() : way(); }; // otherwise a failure never ends
      database->addReactor(&journal);
      database->undoBack();
      database->removeReactor(&journal);
      EXPECT_EQ(colour(), 1);
      // Three steps lie between colour 4 and colour 1, but four undos are expected. The entries of
      // the first three are taken back by the undo that follows each, so the entry left over is
      // the one numbered 4.
      EXPECT_EQ(journal.calls, 4);
      ASSERT_FALSE(open(log)->points().empty());
      EXPECT_EQ(open(log)->points().front(), 4) << "only the last entry stays";
      // What the reactor wrote last is a step like others: one undo removes it and leaves the
      // colour alone.
      database->undo();
      EXPECT_TRUE(open(log)->points().empty());
      EXPECT_EQ(colour(), 1);
    }
}

// There is no mark, so undoBack would go on past several steps. A transaction left open by the
// reactor stops it after one, at colour 3; an exception stops it after the next, at colour 2, and
// reaches the caller.
TEST_F(Undo, backToAMarkEndsIfAReactorLeavesATransactionOpenOrThrows) {
  struct Rude : KvStaticRxObject<KvDbDatabaseReactor> {
    bool throws = false;
    void undoEnded(const KvDbDatabase* drawing, bool) override {
      if (throws) throw KvError(eNotApplicable);
      // The cast is needed because the callback gets the drawing as const, while starting a
      // transaction changes it.
      const_cast<KvDbDatabase*>(drawing)->startTransaction();
    }
  } rude;
  for (const KvInt32 value : {2, 3, 4}) {
    database->startUndoRecord();
    setColour(value);
  }
  database->addReactor(&rude);
  database->undoBack();
  EXPECT_EQ(colour(), 3);
  // Closes the transaction that the reactor left open, before the second attempt.
  database->abortTransaction();
  rude.throws = true;
  EXPECT_EQ(errorCodeOf([&] { database->undoBack(); }), eNotApplicable);
  database->removeReactor(&rude);
  EXPECT_EQ(colour(), 2);
  // Setting a mark shows that the interrupted return has not left the drawing in a state that
  // still counts as going back.
  database->setUndoMark(); // possible again
  EXPECT_TRUE(database->hasUndoMark());
}

// The error of the reading reaches the caller, but the transaction must not stay open because of
// it.
TEST_F(Undo, ofATransactionEndsAlsoIfItsRecordsCannotBeRead) {
  database->startTransaction();
  setColour(2);
  Disk::onRead = [] { throw KvError(eWriteFailed); };
  EXPECT_EQ(errorCodeOf([&] { database->abortTransaction(); }), eWriteFailed);
  // The hook is static and would go on throwing in later tests if it were not replaced.
  Disk::onRead = [] {};
  EXPECT_EQ(database->numActiveTransactions(), 0);
}

TEST_F(Undo, historyIsNotTouchedByWorkThatIsTakenBack) {
  createDrawing(100);
  id = add();
  database->startTransaction();
  setColour(2);
  database->endTransaction();
  // With a controller that takes no more steps, the work must still run, so it cannot depend on
  // handing one over.
  StepsInMemory::isFull = true;
  kvdbWithoutTrace(database, [&] { setColour(3); });
  StepsInMemory::isFull = false;
  // Made outside a transaction, this joins the newest step, that of colour 2, so one undo goes
  // straight to 0. A step left behind by the work before it would have made the undo stop earlier.
  setColour(4);
  database->undo();
  EXPECT_EQ(colour(), 0);

  createDrawing(100);
  id = add();
  kvdbWithoutTrace(database, [&] { setColour(3); });
  kvdbAllOrNothing(database, [&] { setColour(4); });
  // The two calls before must not have begun a history. With none, nothing could bring the shape
  // back, so erasing it is final.
  EXPECT_EQ(open(id)->erase(), eOk);
  KvDbObjectPtr object;
  EXPECT_EQ(id.openObject(object, KvDb::kForRead, true), ePermanentlyErased) << "there is no history";
}

// An erased object may stay in memory only while a pointer holds it or a redo may need it. Opening
// with the last argument true also finds erased objects, so the result tells whether one is still
// there.
TEST_F(Undo, leavesNoObjectsInMemoryThatNothingCanBringBack) {
  const auto resultOfOpening = [](const KvDbObjectId& each) {
    KvDbObjectPtr object;
    return each.openObject(object, KvDb::kForRead, true);
  };
  database->startTransaction();
  const KvDbObjectId aborted = add(), held = add();
  KvDbObjectPtr holder = held.safeOpenObject();
  database->abortTransaction();
  EXPECT_EQ(resultOfOpening(aborted), ePermanentlyErased);
  EXPECT_EQ(resultOfOpening(held), eOk);
  // Lets go of the last pointer to this shape; the check at the end expects it to be gone.
  holder.release();

  database->undo();
  // The shape must survive this, because the redo after it has to bring it back with colour 1.
  kvdbWithoutTrace(database, [&] { add(); }); // takes redo away until it ends
  EXPECT_EQ(resultOfOpening(id), eOk);
  database->redo();
  EXPECT_EQ(colour(), 1);
  database->undo();
  // The new step ends redo for good, and with it the last reason to keep the shape.
  database->startUndoRecord();
  EXPECT_EQ(resultOfOpening(id), ePermanentlyErased);
  EXPECT_EQ(resultOfOpening(held), ePermanentlyErased);
}

// Two kinds of record meet in this step, that of the drawing as an object and that of the single
// setting. Undo must still end at the value before both, 1.
TEST_F(Undo, restoresSettingsAlsoAfterTheDrawingItselfWasRecorded) {
  database->startUndoRecord();
  database->assertWriteEnabled(true, true);
  database->setLTSCALE(3);
  database->undo();
  EXPECT_EQ(database->getLTSCALE(), 1);
}

// With recording off hasUndo answers no, yet undo itself still works and takes the colour from 2
// to 1. As it records nothing on its way, there is no redo afterwards, while the older step is
// still there to be undone.
TEST_F(Undo, worksWhileNothingIsRecordedAndThenCannotBeRedone) {
  database->startUndoRecord();
  setColour(2);
  database->disableUndoRecording(true);
  EXPECT_FALSE(database->hasUndo());
  database->undo();
  EXPECT_EQ(colour(), 1);
  database->disableUndoRecording(false);
  EXPECT_TRUE(database->hasUndo());
  EXPECT_FALSE(database->hasRedo());
}

// The records of the open transaction must outlive clearUndo, or the abort would get no further
// back than 2. Once it is aborted, nothing remains to be undone.
TEST_F(Undo, historyIsForgottenButAnOpenTransactionIsNot) {
  database->startUndoRecord();
  database->startTransaction();
  setColour(2);
  database->clearUndo();
  setColour(3);
  database->abortTransaction();
  EXPECT_EQ(colour(), 1);
  EXPECT_FALSE(database->hasUndo());
}

TEST_F(KvTestHost, aControllerMayReleaseTheDrawingWhenItIsCleared) {
  struct Controller : StepsInMemory {
    explicit Controller(KvDbDatabasePtr* drawing) : StepsInMemory(9), m_pDrawing(drawing) {}
    // Lets go of the drawing while its own clearUndo is still running, so that clearUndo must not
    // rely on the drawing after this call.
    void clearData() override { m_pDrawing->release(); }
    KvDbDatabasePtr* m_pDrawing;
  };
  struct Services : HostServices {
    KvSmartPtr<KvDbUndoController> newUndoController() override {
      // The controller gets the address of the member, not its value, so it sees the drawing that
      // is assigned later.
      return KvRxObjectImpl<Controller, KvDbUndoController>::createObject(&drawing);
    }
    KvDbDatabasePtr drawing;
  };
  KvStaticRxObject<Services> services;
  services.drawing = services.createDatabase();
  for (int step = 0; step < 2; ++step) startChangedStep(services.drawing);
  services.drawing->clearUndo();
  EXPECT_TRUE(services.drawing.isNull());
}

// The shape stays open for writing all the time. Its first image is forgotten with the history, so
// the second change must write a new one; without it the undo could not return to {1}.
TEST_F(Undo, ofAHeldObjectNeedsANewImageOnceTheHistoryIsForgotten) {
  const KvDbObjectId other = add();
  database->startUndoRecord();
  const ShapePtr held = open(id);
  held->changePoints() = {1};
  database->startTransaction();
  open(other)->setColour(2);
  database->clearUndo();
  database->endTransaction();
  held->changePoints() = {2};
  database->undo();
  EXPECT_EQ(held->points(), std::vector<double>({1}));
}

// The step is refused before anything is lost: the older one must still be there, and undoing it
// erases the shape.
TEST_F(Undo, historyStaysWhenTheControllerIsFull) {
  StepsInMemory::isFull = true;
  EXPECT_EQ(errorCodeOf([&] { database->startUndoRecord(); }), eWriteFailed);
  StepsInMemory::isFull = false;
  database->undo();
  EXPECT_TRUE(id.isErased());
}

// The undo is stopped by the refusal after the block was taken out, and the full controller cannot
// take it back. The block must be kept elsewhere until there is room. If it were lost, the next
// undo would reach the older step and erase the shape, instead of going from 3 to 1.
TEST_F(Undo, hasNoGapsWhenABlockCannotGoBackToTheController) {
  database->blockUndoRecording(true);
  for (KvInt32 colour : {2, 3}) {
    database->startUndoRecord();
    setColour(colour);
  }
  const KvDbObjectId fresh = add();
  database->blockUndoRecording(false);
  open(fresh)->refusal = eNotApplicable;
  StepsInMemory::isFull = true;
  EXPECT_EQ(errorCodeOf([&] { database->undo(); }), eNotApplicable);
  EXPECT_EQ(colour(), 3);
  // A new step now would leave a gap in the history where the block belongs, so it is refused as
  // long as there is no room.
  EXPECT_EQ(errorCodeOf([&] { database->startUndoRecord(); }), eWriteFailed);
  StepsInMemory::isFull = false;
  database->startUndoRecord();
  open(fresh)->refusal = eOk;
  database->undo();
  EXPECT_EQ(colour(), 1);
  database->undo();
  EXPECT_TRUE(id.isErased());
}

TEST_F(Undo, recordsOfUnknownKindAreErrors) {
  for (const KvInt16 code : {-6, 300, 463}) {
    KvStaticRxObject<KvDbMemoryCopyFiler> record;
    record.wrInt16(code);
    record.rewind();
    EXPECT_EQ(errorCodeOf([&] { database->applyPartialUndo(&record, KvDbDatabase::desc()); }), eNotImplemented);
    // One is expected in each round, so the count must start afresh after it has been asked for.
    EXPECT_EQ(asserted("Invalid Execution."), 1);
  }
}

TEST_F(Undo, differencesAreSmallAndExact) {
  kvdbSetDiffUndoEnabled(true);
  std::vector<double> points(1000);
  // Gives each point its own index as value, so that no two are alike and a shift cannot go
  // unnoticed.
  for (double& point : points) point = double(&point - points.data());
  open(id)->changePoints() = points;
  database->startUndoRecord();
  // Near 500 neighbouring doubles are about 6e-14 apart, so this tiny step does change the value
  // and must be restored exactly.
  open(id)->changePoints()[500] += 1e-12;
  // Moves the 996 values behind it forward by one place. Differences taken place by place would be
  // almost as large as the whole shape.
  open(id)->changePoints().erase(open(id)->changePoints().begin() + 3);
  // Closes the step with the two changes, so that the controller has it and its size can be asked
  // for.
  database->startUndoRecord();
  const auto* controller = static_cast<const StepsInMemory*>(kvdbGetUndoController(database));
  EXPECT_LT(controller->newestSize(), 300u) << "of a shape of 8000 bytes";
  database->undo();
  database->undo();
  EXPECT_EQ(open(id, KvDb::kForRead)->points(), points);
}

// The difference between {1, 3} and {1, 2, 3} makes sense only against the recorded state. The
// unrecorded change to four other values has replaced that state, yet undo must still give {1, 2,
// 3} exactly, and after that no points.
TEST_F(Undo, differencesOutliveChangesThatAreNotRecorded) {
  kvdbSetDiffUndoEnabled(true);
  database->startUndoRecord();
  open(id)->changePoints() = {1, 2, 3};
  database->startUndoRecord();
  open(id)->changePoints() = {1, 3};
  {
    const KvDbUndoRecordingOff off(database);
    open(id)->changePoints() = {7, 8, 9, 10};
  }
  database->undo();
  EXPECT_EQ(open(id, KvDb::kForRead)->points(), std::vector<double>({1, 2, 3}));
  database->undo();
  EXPECT_EQ(open(id, KvDb::kForRead)->points(), std::vector<double>());
}

TEST_F(Undo, differencesOfAForgottenHistoryAreNoStep) {
  kvdbSetDiffUndoEnabled(true);
  database->startUndoRecord();
  // Stays open while the history is cleared, so its change is still without a finished difference
  // at that moment.
  ShapePtr held = open(id);
  held->changePoints() = {1};
  database->startTransaction();
  database->clearUndo();
  database->endTransaction();
  // Closing the shape is the last chance to write the difference. It belongs to a forgotten
  // history and must not begin a new one.
  held = nullptr;
  EXPECT_FALSE(database->hasUndo());
}

TEST_F(Undo, differencesOutliveWhatReactorsChangeMeanwhile) {
  struct Follower : KvStaticRxObject<KvDbDatabaseReactor> {
    KvDbObjectId leader, id;
    void objectModified(const KvDbDatabase*, const KvDbObject* object) override {
      // Reacts to the leader only; otherwise its own change to the follower would call it again.
      if (object->objectId() == leader) open(id)->changePoints() = {7, 8, 9, 10};
    }
  } follower;
  kvdbSetDiffUndoEnabled(true);
  follower.leader = id;
  follower.id = add({1, 2});
  database->startUndoRecord();
  open(follower.id)->changePoints() = {1, 2, 3};
  database->startUndoRecord();
  setColour(2);
  database->addReactor(&follower);
  // Undoing the colour modifies the leader, and so the reactor writes four points into the
  // follower in the middle of the undo.
  database->undo();
  database->removeReactor(&follower);
  const auto followed = [&] { return open(follower.id, KvDb::kForRead)->points(); };
  EXPECT_EQ(followed(), std::vector<double>({7, 8, 9, 10}));
  // The step holds a difference against {1, 2, 3}, but the follower now has four other points. The
  // undo must reach {1, 2} all the same.
  database->undo();
  EXPECT_EQ(followed(), std::vector<double>({1, 2}));
  // Redo returns to what the undo found, the reactor's points, and only the next redo gives {1, 2,
  // 3}, the state before the colour was undone.
  database->redo();
  EXPECT_EQ(followed(), std::vector<double>({7, 8, 9, 10}));
  database->redo();
  EXPECT_EQ(followed(), std::vector<double>({1, 2, 3}));
}

TEST_F(Undo, ofOneOpenObjectDiscardsItsChanges) {
  kvdbSetDiffUndoEnabled(true);
  database->startUndoRecord();
  ShapePtr shape = open(id);
  shape->changePoints() = {1, 2, 3};
  // Takes the shape back to its recorded state, without points, while the pointer to it stays open
  // and valid.
  kvdbDiscardChanges(shape);
  EXPECT_EQ(shape->points(), std::vector<double>());
}

// Outside a drawing there is no record to go back to, so the call must leave the point where it
// is.
TEST_F(Undo, discardsNothingInAnObjectOutsideDrawings) {
  const ShapePtr shape = Shape::createObject();
  shape->addPoint(1);
  kvdbDiscardChanges(shape);
  EXPECT_EQ(shape->points(), std::vector<double>({1}));
}

TEST_F(Undo, recordsWhatClassesChangeWhileTheyAreRecorded) {
  struct Busy : Shape {
    void dwgOutFields(KvDbDwgFiler* filer) const override {
      // Called while the undo image is being written, so the changes made by onRecord arrive in
      // the middle of another record.
      if (filer->filerType() == KvDbFiler::kUndoFiler && onRecord) onRecord();
      Shape::dwgOutFields(filer);
    }
    std::function<void()> onRecord;
  };
  for (const bool differences : {false, true}) {
    kvdbSetDiffUndoEnabled(differences);
    const KvSmartPtr<Busy> busy = KvDbNewObject<Busy>::createObject();
    busy->changePoints() = {1};
    const KvDbObjectId busyId = database->addKvDbObject(busy), other = add({3});
    // The second change puts a new shape in the place of this one, which is why the results are
    // read through the id and not through the pointer.
    const std::function<void()> changes[] = {[&] { busy->changePoints() = {2}; },
                                             [&] { busy->handOverTo(Shape::createObject()); }};
    for (const auto& change : changes) {
      database->startUndoRecord();
      int changed = 0;
      // Changes a setting, another object and the very object being recorded. The last may lead to
      // a further call, so the number of calls is counted rather than assumed.
      busy->onRecord = [&] {
        database->setLTSCALE(10 + ++changed);
        open(other)->changePoints().push_back(changed);
        busy->changePoints();
      };
      change();
      // Must be gone before the undo, whose own recording would call it again.
      busy->onRecord = nullptr;
      // Each call has added one point to the single one there was, so none of the nested changes
      // was lost.
      EXPECT_EQ(open(other, KvDb::kForRead)->points().size(), 1u + static_cast<size_t>(changed));
      EXPECT_GT(changed, 0);
      database->undo();
      EXPECT_EQ(open(busyId, KvDb::kForRead)->points(), std::vector<double>({1}));
      EXPECT_EQ(open(other, KvDb::kForRead)->points(), std::vector<double>({3}));
      EXPECT_EQ(database->getLTSCALE(), 1);
    }
  }
}

TEST_F(Undo, turnsBackIdsThatWereReplaced) {
  const KvDbObjectId other = add();
  const KvDbXrecordPtr record = KvDbXrecord::createObject();
  const auto target = [&] { return record->rbChain()->getObjectId(database); };
  const auto setTarget = [&](const KvDbObjectId& to) {
    kvThrowIfFailed(record->setFromRbChain(KvResBuf::newRb(330, to)));
  };
  database->addKvDbObject(record);
  setTarget(id);
  database->startUndoRecord();

  record->assertWriteEnabled(false, true);
  // The record is written by hand: the class, a number, then the id in use after the change, the
  // id before it, and a null id.
  auto* undo = static_cast<KvDbUndoFiler*>(record->undoFiler());
  undo->wrClass(KvDbObject::desc());
  undo->wrInt16(10);
  for (const KvDbObjectId& each : {other, id, KvDbObjectId()}) undo->wrSoftPointerId(each);
  {
    // Keeps the change itself out of the history, so that undo has only the handwritten record to
    // go by.
    const KvDbUndoRecordingOff off(record);
    setTarget(other);
  }
  database->undo();
  EXPECT_EQ(target(), id);
  // The same record must work the other way round, turning the old id into the new one.
  database->redo();
  EXPECT_EQ(target(), other);
}

// --- records of several settings at once

TEST_F(Undo, restoresACoordinateSystemAsOne) {
  const auto set = [&](double x) {
    return kvdbSetUcsHeaderVars(database, {x, 0, 0}, KvGeVector3d::kYAxis, KvGeVector3d::kXAxis, KvDbObjectId(), 3);
  };
  database->startUndoRecord();
  EXPECT_TRUE(set(1));
  // Setting the same values again must report that nothing was changed.
  EXPECT_FALSE(set(1)) << "it is the present one";
  database->undo();
  // Origin, axes and view were set by one call and must go back and forth together, not only the
  // origin.
  EXPECT_EQ(database->getUCSORG(), KvGePoint3d());
  EXPECT_EQ(database->getUCSXDIR(), KvGeVector3d::kXAxis);
  database->redo();
  EXPECT_EQ(database->getUCSORG(), KvGePoint3d(1, 0, 0));
  EXPECT_EQ(database->getUCSORTHOVIEW(), 3);
}

TEST_F(Undo, restoresDimensionVariablesByGroupCode) {
  KvDbDrawingSettings* impl = &KvDbDrawingSettings::of(database);
  const auto sizes = [&] { return std::pair(database->dimasz(), database->dimexo()); };
  const auto before = sizes();
  database->startUndoRecord();
  // Each variable takes two links, its group code and then its present value; a code of 0 closes
  // the chain.
  const KvResBufPtr chain = KvResBuf::newRb(1070, KvInt16(41));
  chain->setNext(impl->getByDxfCode(41))->setNext(KvResBuf::newRb(1070, KvInt16(42)))->setNext(impl->getByDxfCode(42));
  chain->last()->setNext(KvResBuf::newRb(1070, KvInt16(0)));
  // Must come before the new sizes are set, since the chain holds the old values that undo returns
  // to.
  kvdbWriteDimVarsUndoRecord(database, chain);
  impl->setDimasz(5);
  impl->setDimexo(6);
  database->undo();
  EXPECT_EQ(sizes(), before);
  database->redo();
  EXPECT_EQ(sizes(), std::pair(5.0, 6.0));
}

TEST_F(Undo, restoresSettingsWithoutAccessors) {
  KvDbDrawingSettings* impl = &KvDbDrawingSettings::of(database);
  database->startUndoRecord();
  // Both settings are changed in one step, so a single undo must empty the text and reset the bind
  // type.
  kvdbSetUserText(database, 5, L"five");
  kvdbSetBindType(database, 1);
  database->undo();
  EXPECT_TRUE(impl->userText(5).isEmpty() && impl->bindType() == 0);
  database->redo();
  EXPECT_TRUE(impl->userText(5) == L"five" && impl->bindType() == 1);
}

TEST_F(Undo, restoresRedirections) {
  const KvDbObjectId target = add();
  constexpr KvUInt32 marks = kRedirected | kXrefForwarded;
  database->startUndoRecord();
  // Only announces the change; the flags and the data are set by hand afterwards, and redo must
  // bring back both, with the same target.
  kvdbWriteRedirectionAddedUndo(database, id);
  id->setFlags(marks, marks);
  id->setData(kRedirectionData, static_cast<KvDbStub*>(target));
  database->undo();
  EXPECT_EQ(id->flags(marks), 0u);
  EXPECT_EQ(id->getData(kRedirectionData), nullptr);
  database->redo();
  EXPECT_EQ(id->flags(marks), marks);
  EXPECT_EQ(id->getData(kRedirectionData), static_cast<KvDbStub*>(target));
  // Leaves the shape without redirection when the test ends.
  database->undo();
}
