// The frame around operations that are to change databases wholly or not at all.
#include "DbTransactionReactor.h"
#include "Undo/AllOrNothing.h"
#include "UndoHost.h"

namespace {

using Points = std::vector<double>;

// Does nothing until a test replaces one of the functions, so the tests that need no interference
// can share the fixture.
struct Reactor : KvDbTransactionReactor {
  std::function<void()> aboutToEnd = [] {}, ended = [] {};
  void transactionAboutToEnd(KvDbDatabase*) override { aboutToEnd(); }
  void transactionEnded(KvDbDatabase*) override { ended(); }
};

class AllOrNothing : public UndoHost {
protected:
  // The object a has the point 1 and lives in `database`, b has the point 2 and lives in `other`.
  // The first drawing must be kept before the second createDrawing, which makes `database` the new
  // one. The reactor hears only of `other`.
  AllOrNothing() {
    createDrawing(10);
    other = database;
    b = add({2});
    createDrawing(10);
    a = add({1});
    other->addTransactionReactor(&reactor);
  }
  // Members die in reverse order, the reactor before `other`. Letting go of the drawing here keeps
  // it from outliving the reactor it knows.
  ~AllOrNothing() override { other.release(); }
  void changeBoth() {
    kvdbAllOrNothing({database, other}, [this] {
      open(a)->changePoints() = {3};
      open(b)->addPoint(4);
    });
  }
  static Points points(const KvDbObjectId& id) { return open(id, KvDb::kForRead)->points(); }
  void expectUnchanged() const {
    EXPECT_EQ(points(a), Points{1});
    EXPECT_EQ(points(b), Points{2});
    // Neither count can be negative, so a sum of 0 means that no transaction was left open in
    // either.
    EXPECT_EQ(database->numActiveTransactions() + other->numActiveTransactions(), 0);
  }

  KvDbDatabasePtr other;
  KvDbObjectId a, b;
  KvStaticRxObject<Reactor> reactor;
};

TEST_F(AllOrNothing, aFailureTakesEverythingBackWithAndWithoutUndo) {
  KvDbObjectId added;
  const auto failHalfWay = [&] {
    kvdbAllOrNothing(database, [&] {
      open(a)->changePoints() = {3};
      added = add();
      throw KvError(eWriteFailed);
    });
  };
  // The second round runs without undo recording, so taking back must not depend on the recording
  // that undo uses.
  for (const bool isUndoOff : {false, true}) {
    database->disableUndoRecording(isUndoOff);
    try {
      failHalfWay();
      // Reached only if the exception was swallowed on its way out.
      ADD_FAILURE();
    } catch (const KvError& error) {
      EXPECT_EQ(error.code(), eWriteFailed);
    }
    expectUnchanged();
    EXPECT_TRUE(added.isErased());
    EXPECT_FALSE(database->hasUndo());
  }
}

TEST_F(AllOrNothing, theWorkIsPartOfTheOpenStep) {
  // The step already holds the point 5 when the operation adds 6. One undo goes from {1, 5, 6} to
  // {1}, so the operation must not begin a step of its own.
  database->startUndoRecord();
  open(a)->addPoint(5);
  kvdbAllOrNothing(database, [this] { open(a)->addPoint(6); });
  EXPECT_EQ(points(a), (Points{1, 5, 6}));
  database->undo();
  EXPECT_EQ(points(a), Points{1});
}

TEST_F(AllOrNothing, twoDatabasesChangeTogether) {
  changeBoth();
  EXPECT_EQ(points(a), Points{3});
  EXPECT_EQ(points(b), (Points{2, 4}));
}

TEST_F(AllOrNothing, whoeverRefusesInOneDatabaseRefusesForBoth) {
  // Three ways to refuse just before the end: an exception, and an abort of the transaction in
  // either database. All reach the caller as a KvError.
  const std::function<void()> refusals[] = {[] { throw KvError(eWriteFailed); }, [this] { other->abortTransaction(); },
                                            [this] { database->abortTransaction(); }};
  for (const auto& refusal : refusals) {
    reactor.aboutToEnd = refusal;
    EXPECT_THROW(changeBoth(), KvError);
    expectUnchanged();
  }
}

// When one database has ended its transaction, nobody can abort that of the other.
TEST_F(AllOrNothing, whatIsFinalInOneDatabaseIsFinalInBoth) {
  // `other` comes first in the list, so `database` still has its transaction open when this runs.
  // The abort must fail there, and the exception must not stop the second end.
  reactor.ended = [this] {
    database->abortTransaction();
    throw KvError(eWriteFailed);
  };
  // Takes the exception that comes too late to undo anything. The operation itself returns
  // normally, with both changes in place.
  KvFirstException late;
  kvdbAllOrNothing(
      {other, database}, [this] { open(a)->addPoint(3), open(b)->addPoint(4); }, &late);
  EXPECT_THROW(late.rethrow(), KvError);
  EXPECT_EQ(asserted("Invalid Execution"), 1); // of abortTransaction
  EXPECT_EQ(points(a), (Points{1, 3}));
  EXPECT_EQ(points(b), (Points{2, 4}));
  EXPECT_EQ(database->numActiveTransactions(), 0);
}

} // namespace
