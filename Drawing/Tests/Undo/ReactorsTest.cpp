// Undo and transactions while reactors change things, end transactions or take objects away.
#include "DbDatabaseReactor.h"
#include "DbDictionary.h"
#include "DbTransactionReactor.h"
#include "DbXrecord.h"
#include "UndoHost.h"
#include <algorithm>
#include <ctime>
#include <random>
#include <string>

namespace {

using Points = std::vector<double>;
using Answer = std::function<void()>;

// Empties the slot before the call, so changes that the answer makes itself do not set it off
// again, and the answer may even fill the slot anew.
void once(Answer& answer) {
  if (answer) std::exchange(answer, nullptr)();
}

class Group : public Shape { // owns one object, and counts the changes of that
public:
  KV_DECLARE_MEMBERS(Group);
  KvDbObjectId child;
  int heard = 0;
  // Lets a test count how often the owner is told about its child. The count is not filed, unlike
  // the child.
  void recvPropagateModify(const KvDbObject*) override { ++heard; }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    const KvResult result = Shape::dwgInFields(filer);
    // Must be read in the order in which dwgOutFields() writes: the fields of Shape first, then
    // the child.
    child = filer->rdHardOwnershipId();
    return result;
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    Shape::dwgOutFields(filer);
    filer->wrHardOwnershipId(child);
  }
};
KV_CONS_DEFINE_MEMBERS(Group, Shape, KvDbNewObject<Group>);

class Unique : public Shape { // its class cannot make another
public:
  KV_DECLARE_MEMBERS(Unique);
};
KV_DEFINE_MEMBERS(Unique, Shape, Unique::pseudoConstructor, 0, 0, 0, L"Unique", L"", L"", 0);
// Answers with no object, so anything that has to build a Unique from its class alone fails.
KvRxObjectPtr Unique::pseudoConstructor() { return {}; }

// Gives each test a drawing with the shapes a at {1} and b at {2}, and reactors that stay passive
// until a test puts an Answer into one of their slots. The answer then runs at the next notice of
// that kind, in the middle of whatever the database is doing. The parameter switches between undo
// with and without stored differences.
class UndoAmongReactors : public UndoHost, public testing::WithParamInterface<bool> {
protected:
  // The reactors are added after a and b, so they do not hear of their creation. The record is
  // started last, so that an undo in a test takes back the changes of the test and leaves both
  // shapes.
  UndoAmongReactors() {
    Group::rxInit(), Unique::rxInit();
    kvdbSetDiffUndoEnabled(GetParam());
    services.stepsKept = 100;
    database = services.createDatabase(true);
    a = add({1});
    b = add({2});
    database->addReactor(&on);
    database->addTransactionReactor(&onTransaction);
    database->startUndoRecord();
  }
  ~UndoAmongReactors() override {
    // The reactors are still attached here, which works because they are members and outlive this
    // body. The classes go after the drawing, the derived ones among them before what they depend
    // on.
    database.release();
    Unique::rxUninit(), Group::rxUninit();
  }
  static Points points(const KvDbObjectId& id) { return open(id, KvDb::kForRead)->points(); }
  static ShapePtr newShape(double point) {
    const ShapePtr shape = Shape::createObject();
    shape->changePoints() = {point};
    return shape;
  }
  // Links both ways: the group files the child as its own, and the child gets the group as owner,
  // which is what lets changes of the child reach recvPropagateModify().
  KvDbObjectId addGroupOf(const KvDbObjectId& child) {
    const KvSmartPtr<Group> group = Group::createObject();
    group->child = child;
    const KvDbObjectId id = database->addKvDbObject(group);
    open(child)->setOwnerId(id);
    return id;
  }
  KvDbDictionaryPtr names() { return database->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite); }

  struct Reactor : KvDbDatabaseReactor {
    Answer firstChange, modified, variable, beforeVariable;
    // Grows by "(NAME" before a change and ")" after it, so one complete change of LTSCALE reads
    // "(LTSCALE)", and a missing or nested notice shows in the text.
    std::string variableNotices;
    std::vector<KvDbObjectId> heard;
    void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) override { once(firstChange); }
    void objectModified(const KvDbDatabase*, const KvDbObject* object) override {
      // Noted before the answer runs, so an answer that clears the list removes this notice too.
      heard.push_back(object->objectId());
      once(modified);
    }
    void headerSysVarWillChange(const KvDbDatabase*, const KvString& name) override {
      variableNotices += "(" + name.toUtf8();
      once(beforeVariable);
    }
    void headerSysVarChanged(const KvDbDatabase*, const KvString&) override {
      variableNotices += ")";
      once(variable);
    }
  };
  struct TransactionReactor : KvDbTransactionReactor {
    Answer started, aboutToEnd;
    void transactionStarted(KvDbDatabase*) override { once(started); }
    void transactionAboutToEnd(KvDbDatabase*) override { once(aboutToEnd); }
  };
  KvStaticRxObject<Reactor> on;
  KvStaticRxObject<TransactionReactor> onTransaction;
  KvDbObjectId a, b;
};

// --- transactions

TEST_P(UndoAmongReactors, flushingStopsWithItsTransaction) {
  for (const bool aborts : {true, false}) {
    database->startTransaction();
    // Both pointers live until the end of the statement, so the two shapes are closed only after
    // both have been changed.
    open(a)->changePoints() = open(b)->changePoints() = {3};
    on.heard.clear();
    // The first notice of the flush ends the transaction under its feet. The flush must then stop
    // and not go on with a list that is no longer valid.
    on.modified = [&] { aborts ? database->abortTransaction() : database->endTransaction(); };
    database->flushAllTransactedChanges();
    EXPECT_EQ(database->numActiveTransactions(), 0);
    EXPECT_EQ(points(a), Points{aborts ? 1. : 3.});
    // The notice that sets off the answer is one of them. After it, a commit gives one more and an
    // abort two.
    EXPECT_EQ(on.heard.size(), aborts ? 3u : 2u);
  }
}

TEST_P(UndoAmongReactors, anAnswerToAnAbortIsAChangeLikeAnyOther) {
  // The answer comes while an abort is putting things back, once from an object and once from a
  // header variable, which is why LTSCALE is changed as well.
  for (Answer* answer : {&on.modified, &on.variable})
    for (const int levels : {1, 2}) {
      database->startUndoRecord();
      // With two levels the inner transaction is aborted, and the change made in the answer has to
      // live on in the outer one.
      for (int level = 0; level < levels; ++level) database->startTransaction();
      open(b)->changePoints() = {4};
      open(a)->changePoints() = {3};
      database->setLTSCALE(5);
      *answer = [&] {
        open(b)->addPoint(7);
        // Forgets what was heard so far, so the count below covers only what follows the new
        // point: b must be reported exactly once for it.
        on.heard.clear();
      };
      database->abortTransaction();
      if (levels == 2) database->endTransaction();
      EXPECT_EQ(points(b), (Points{2, 7}));
      EXPECT_EQ(std::count(on.heard.begin(), on.heard.end(), b), 1);
      database->undo();
      // The change of the answer was recorded in the step like any other, so undo takes the 7
      // away.
      EXPECT_EQ(points(b), Points{2});
    }
}

TEST_P(UndoAmongReactors, whatIsChangedWhenAnAbortIsForetoldGoesWithIt) {
  database->startTransaction();
  database->setLTSCALE(5);
  database->startTransaction();
  database->setLTSCALE(6);
  database->endTransaction();
  // Drops the notices of the two settings above; only those of the abort are of interest.
  on.variableNotices.clear();
  on.beforeVariable = [&] {
    // The notice has to come before anything is put back, so the value of the inner, already ended
    // transaction is still there.
    EXPECT_EQ(database->getLTSCALE(), 6);
    open(b)->addPoint(7);
  };
  database->abortTransaction();
  // One pair for each of the two changes that are taken back, and none nested in another.
  EXPECT_EQ(on.variableNotices, "(LTSCALE)(LTSCALE)");
  EXPECT_EQ(database->getLTSCALE(), 1);
  EXPECT_EQ(points(b), Points{2});
}

// The outer transaction changes a and erases the entry, the inner one touches both again and is
// aborted. The outer changes must still be passed on to owner and dictionary when it ends.
TEST_P(UndoAmongReactors, whatStaysAfterAnInnerAbortIsStillNews) {
  const KvDbObjectId group = addGroupOf(a), entry = names()->setAt(L"entry", newShape(0));
  for (const bool isFlushed : {false, true}) {
    database->startUndoRecord();
    // The count runs on over both rounds, so only the difference tells something.
    const int before = KvSmartPtr<Group>(open(group))->heard;
    database->startTransaction();
    open(a)->addPoint(3);
    EXPECT_EQ(open(entry)->erase(), eOk);
    database->startTransaction();
    open(a)->addPoint(4);
    open(entry)->addPoint(4);
    if (isFlushed) database->flushAllTransactedChanges();
    database->abortTransaction();
    database->endTransaction();
    // Without a flush the owner hears once, at the end. A flush has told it about the state with
    // the inner change, so it must hear again after the abort.
    EXPECT_EQ(KvSmartPtr<Group>(open(group))->heard - before, isFlushed ? 2 : 1);
    EXPECT_FALSE(names()->has(L"entry"));
    // Brings the entry back for the second round.
    database->undo();
  }
}

TEST_P(UndoAmongReactors, knowInTheEndWhatIsErased) {
  struct : KvStaticRxObject<KvDbDatabaseReactor> {
    void objectErased(const KvDbDatabase*, const KvDbObject* object, bool erased) override {
      // Only the last notice counts: there may be several on the way, as long as the final one is
      // right.
      if (object->objectId() == id) isKnownErased = erased;
    }
    KvDbObjectId id;
    bool isKnownErased = false;
  } listener;
  listener.id = a;
  database->addReactor(&listener);
  std::mt19937 random(1);
  for (int step = 0; step < 5000 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const int level = database->numActiveTransactions();
    switch (random() % 6) {
    // Goes at most three levels deep, then closes one instead.
    case 0: level < 3 ? database->startTransaction() : database->endTransaction(); break;
    case 1: level > 0 ? database->endTransaction() : database->startUndoRecord(); break;
    case 2: level > 0 ? database->abortTransaction() : database->startTransaction(); break;
    case 3: database->flushAllTransactedChanges(); break;
    case 4: open(a)->addPoint(1); break;
    // Toggles: an erased object is opened and brought back by the same call.
    default: EXPECT_EQ(open(a)->erase(!a.isErased()), eOk);
    }
    // Inside a transaction notices may still be due, so the two are compared only when none is
    // open.
    if (database->numActiveTransactions() == 0) {
      EXPECT_EQ(a.isErased(), listener.isKnownErased);
    }
  }
  // The listener is a local, so it must leave the drawing before the test returns. The checks
  // above are no assertions that would return early and skip this.
  database->removeReactor(&listener);
}

// --- redo

TEST_P(UndoAmongReactors, aRedoThatIsAbortedKeepsItsStep) {
  open(a)->changePoints() = open(b)->changePoints() = {3};
  database->undo();
  // Four moments during a redo, from the start of its transaction to just before its end. An abort
  // at each of them must make redo fail, put both shapes back and keep the step.
  for (Answer* answer : {&onTransaction.started, &on.firstChange, &on.modified, &onTransaction.aboutToEnd}) {
    *answer = [&] { database->abortTransaction(); };
    EXPECT_THROW(database->redo(), KvError);
    EXPECT_EQ(points(a), Points{1});
    EXPECT_EQ(points(b), Points{2});
    // Without a step to redo, the remaining rounds would prove nothing, so the test stops here.
    ASSERT_TRUE(database->hasRedo());
  }
  // The answers are used up, so this redo runs through.
  database->redo();
  EXPECT_EQ(points(b), Points{3});
}

TEST_P(UndoAmongReactors, anOuterTransactionStaysWhenANewOneIsAbortedAndRefused) {
  database->startTransaction();
  // Set after the outer transaction has started, so it meets the second one only. That one is
  // already gone when the exception comes, and cleaning up must not close the outer one in its
  // place.
  onTransaction.started = [&] {
    database->abortTransaction();
    throw KvError(eVetoed);
  };
  EXPECT_THROW(database->startTransaction(), KvError);
  EXPECT_EQ(database->numActiveTransactions(), 1);
  database->abortTransaction();
}

TEST_P(UndoAmongReactors, everyChangeButADerivedOneEndsRedo) {
  // The guards in the other cases are temporaries that last until the end of the whole expression,
  // so they cover the change after the comma.
  const std::pair<Answer, bool> cases[] = {{[&] { open(b)->addPoint(1); }, false}, // no step is left to record it
                                           {[&] { KvDbUndoRecordingOff{database}, database->setLTSCALE(3); }, false},
                                           {[&] { KvDbDerivedWrite{database}, open(b)->addPoint(1); }, true},
                                           {[&] { database->getColorDictionaryId(true); }, true}};
  for (const auto& [change, keepsRedo] : cases) {
    // Gives each case a drawing with no steps, so after the undo below there is one to redo and
    // none to undo.
    database->clearUndo();
    database->startUndoRecord();
    open(a)->addPoint(3);
    database->undo();
    change();
    EXPECT_EQ(database->hasRedo(), keepsRedo);
  }
}

TEST_P(UndoAmongReactors, aDerivedWriteOutlastsAnAbort) {
  database->startTransaction();
  open(a)->addPoint(3);
  {
    const KvDbDerivedWrite derived(database);
    open(b)->addPoint(3);
  }
  database->abortTransaction();
  EXPECT_EQ(points(a), Points{1});
  EXPECT_EQ(points(b), (Points{2, 3}));
}

TEST_P(UndoAmongReactors, anErasedEntryThatIsHeldLeavesItsDictionaryInItsOwnStep) {
  KvDbXrecordPtr held = KvDbXrecord::createObject();
  const KvDbObjectId id = names()->setAt(L"entry", held);
  database->startUndoRecord();
  // The record is still open here, so its dictionary learns of the erasing only when it is closed,
  // two records later.
  EXPECT_EQ(held->erase(), eOk);
  database->startUndoRecord();
  open(a)->addPoint(3);
  database->undo();
  // Closing takes the entry out of the dictionary. That must not count as a new change, which
  // would end redo, but belong to the step of the erasing.
  held.release();
  EXPECT_TRUE(database->hasRedo());
  EXPECT_FALSE(names()->has(L"entry"));
  // A single undo therefore brings back object and entry together, under the same id.
  database->undo();
  EXPECT_EQ(names()->getAt(L"entry"), id);
}

// --- what stands behind an id

TEST_P(UndoAmongReactors, ownersComeBackAfterSwapAndHandOver) {
  const KvDbObjectId group = addGroupOf(a), other = addGroupOf(b);
  // The group called other still files b as its child, so an undo that derives owners from the
  // children of a group would set the wrong one.
  open(b)->setOwnerId(a); // not the one that files it
  const Answer changes[] = {[&] { open(group)->swapIdWith(other); }, [&] { open(group)->handOverTo(newShape(0)); }};
  for (const Answer& change : changes) {
    database->startUndoRecord();
    // Together with the colour below, this puts records of a on both sides of the swap or the
    // handing over.
    open(a)->changePoints() = {5};
    change();
    open(a)->setColour(6);
    const KvDbObjectId after = open(a)->ownerId();
    EXPECT_NE(after, group);
    // Undo, redo, undo: the second undo works with what redo has recorded, not with the first
    // records.
    for (int round = 0; round < 2; ++round) {
      if (round > 0) {
        database->redo();
        EXPECT_EQ(open(a)->ownerId(), after);
      }
      database->undo();
      EXPECT_EQ(open(a)->ownerId(), group);
      EXPECT_EQ(open(b)->ownerId(), a);
    }
  }
}

TEST_P(UndoAmongReactors, recordsOfAnObjectThatIsGoneArePassedOver) {
  for (const bool isPending : {false, true}) {
    const KvDbObjectId doomed = add({9}), other = add({8});
    database->startUndoRecord();
    // Leaves a record that names both objects, one of which is gone by the time of the undo.
    open(other)->swapIdWith(doomed);
    open(a)->addPoint(3);
    const ShapePtr held = open(doomed);
    held->changePoints() = {4};
    // If it is not downgraded, the object is still open for write when it disappears, with its
    // last change pending.
    if (!isPending) held->downgradeOpen();
    forseErasing(doomed);
    database->startUndoRecord();
    database->undo();
    database->undo();
    // The change of a lies between records of the lost object and must be undone in spite of them.
    EXPECT_EQ(points(a), Points{1});
    database->startUndoRecord();
  }
}

// Runs all 36 pairs of six operations. The answer comes when the first object is opened for
// change, so the second operation is complete before the first has really begun, and may have
// moved the object from under it.
TEST_P(UndoAmongReactors, aReactorMayBeFirstToSwapOrHandOver) {
  const KvDbObjectId c = add({3});
  const Answer operations[] = {[&] { open(a)->swapIdWith(b); },           [&] { open(a)->swapIdWith(c); },
                               [&] { open(b)->swapIdWith(a); },           [&] { open(a)->handOverTo(newShape(7)); },
                               [&] { open(b)->handOverTo(newShape(8)); }, [&] { (void)open(a)->erase(); }};
  for (const Answer& operation : operations)
    for (const Answer& answer : operations) {
      SCOPED_TRACE(testing::Message() << &operation - operations << " and " << &answer - operations);
      database->startUndoRecord();
      on.firstChange = answer;
      try {
        operation();
      } catch (const KvError&) { // its object is no longer in the drawing
        EXPECT_EQ(asserted("Invalid Execution."), 1);
      }
      // Both operations belong to one record, so one undo must restore ids, points and erased
      // flags, whatever the order.
      database->undo();
      EXPECT_EQ((std::vector{points(a), points(b), points(c)}), (std::vector<Points>{{1}, {2}, {3}}));
      EXPECT_FALSE(a.isErased() || b.isErased() || c.isErased());
    }
}

TEST_P(UndoAmongReactors, aReactorMayBeFirstToChangeADictionary) {
  const KvDbObjectId id = names()->setAt(L"own", KvDbDictionary::createObject());
  // Opens the dictionary anew at each use, so no pointer stays open across an operation or an
  // undo.
  const auto own = [&] { return KvDbDictionaryPtr(id.safeOpenObject(KvDb::kForWrite)); };
  const KvDbObjectId x = own()->setAt(L"x", newShape(0));
  const Answer operations[] = {[&] { own()->remove(L"x"); }, [&] { own()->remove(x); },
                               [&] { own()->setName(L"x", L"y"); }, [&] { own()->setName(L"x", L"z"); },
                               [&] { own()->setAt(L"y", newShape(0)); }};
  for (const Answer& operation : operations)
    for (const Answer& answer : operations) {
      SCOPED_TRACE(testing::Message() << &operation - operations << " and " << &answer - operations);
      database->startUndoRecord();
      on.firstChange = answer;
      operation();
      // Counts by walking, then compares with the stored number and with the lookup by name. An
      // entry left in only one of them shows here: with x removed and y set, all three must say 1.
      KvUInt32 met = 0;
      for (const KvDbDictionaryIteratorPtr it = own()->newIterator(); !it->done(); it->next()) ++met;
      EXPECT_EQ(own()->numEntries(), met);
      EXPECT_EQ(met, KvUInt32(own()->has(L"x") + own()->has(L"y") + own()->has(L"z")));
      database->undo();
      EXPECT_EQ(own()->numEntries(), 1u);
      // It must be the same object under the name, not only an entry called x.
      EXPECT_EQ(own()->getAt(L"x"), x);
    }
}

TEST_P(UndoAmongReactors, aHandOverFromAClassWithoutConstructorIsNotUndone) {
  const KvDbObjectId id = database->addKvDbObject(KvDbNewObject<Unique>::createObject());
  database->startUndoRecord();
  open(id)->handOverTo(newShape(7));
  // To go back, undo would have to make a Unique again, which its class cannot do. It must refuse
  // and leave the new shape in place.
  EXPECT_EQ(errorCodeOf([&] { database->undo(); }), eNotApplicable);
  EXPECT_EQ(points(id), Points{7});
}

TEST_P(UndoAmongReactors, manyPersistentReactorsCostNoMoreEachThanFew) {
  const auto secondsEach = [&](KvUInt64 count) {
    database->startTransaction();
    const ShapePtr shape = open(a);
    const std::clock_t start = std::clock();
    // Each id comes twice in a row, as i / 2 runs 0, 0, 1, 1 and so on. The second must be
    // recognised as known, so the length is count and not twice that.
    for (KvUInt64 i = 0; i < 2 * count; ++i) shape->addPersistentReactor(database->getKvDbObjectId(1000 + i / 2, true));
    const double seconds = double(std::clock() - start) / double(count);
    EXPECT_EQ(shape->getPersistentReactors().length(), count);
    database->abortTransaction();
    // 1040 is one of the ids added above, and the abort must have removed it.
    EXPECT_FALSE(shape->hasPersistentReactor(database->getKvDbObjectId(1040)));
    return seconds;
  };
  const double few = secondsEach(500);
  // With 30 times as many reactors, a search through the whole list for each would cost about 30
  // times as much per reactor. The bound of 8 leaves room for noise and still catches that.
  EXPECT_LT(secondsEach(15000), 8 * few);
}

INSTANTIATE_TEST_SUITE_P(WithAndWithoutDifferences, UndoAmongReactors, testing::Bool());

} // namespace
