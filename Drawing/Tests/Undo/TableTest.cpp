// Random work on a table, undone and redone. After each step the index must answer what a walk through all records
// finds.
#include "Database/DbDatabaseState.h"
#include "Tables/DbDrawingTables.h"
#include "DbRegAppTable.h"
#include "DbSymUtl.h"
#include "Tables/DbSymbolTableImpl.h"
#include "UndoHost.h"
#include "UndoSteps.h"
#include <random>

namespace {

// The default comparison covers id, name and erased flag, so two States are equal only if the
// order of the records agrees too.
struct Item {
  KvDbObjectId id;
  KvString name;
  bool isErased;
  bool operator==(const Item&) const = default;
};
using State = std::vector<Item>;

class RandomTable : public UndoHost, public testing::WithParamInterface<std::tuple<unsigned, bool>> {
protected:
  // The argument bounds the steps that are kept; 1000 is more than the 600 steps of the test.
  RandomTable() {
    kvdbSetDiffUndoEnabled(std::get<1>(GetParam()));
    createDrawing(1000);
    KvDbDrawingTables::of(database).createTables();
  }
  size_t pick(size_t n) { return random() % n; }
  bool oneIn(size_t n) { return pick(n) == 0; }
  // Without regard to case the eleven spellings are only seven names, so clashes are frequent.
  KvString someName() { // few, in many cases
    const KvChar* names[] = {L"a", L"A", L"b", L"B", L"\u00E4", L"\u00C4", L"house|c", L"HOUSE|c", L"d", L"e", L"f"};
    return names[pick(std::size(names))];
  }
  KvDbSymbolTablePtr table(KvDb::OpenMode mode = KvDb::kForRead) {
    return database->getRegAppTableId().safeOpenObject(mode);
  }

  State seen() {
    State now;
    for (const KvDbObjectId& id : implOf<KvDbSymbolTableImpl>(table())->items())
      now.push_back({id, KvDbSymUtil::getSymbolName(id), id.isErased()});
    return now;
  }
  // Takes the first match in table order and passes over null ids.
  static KvDbObjectId find(const State& state, const KvString& name, bool erased) {
    for (const Item& item : state)
      if (!item.id.isNull() && item.isErased == erased && item.name.iCompare(name) == 0) return item.id;
    return KvDbObjectId();
  }

  void change() {
    const State now = seen();
    const KvDbObjectId id = now.empty() ? KvDbObjectId() : now[pick(now.size())].id;
    const KvString name = someName();
    const KvDbObjectId living = find(now, name, false);
    // An empty table or a null id leaves only adding, since the other cases need a record to work
    // on.
    switch (id.isNull() ? 0 : pick(9)) {
    case 0:
    case 1:
    case 2: {
      const KvDbRegAppTableRecordPtr record = KvDbRegAppTableRecord::createObject();
      record->setName(name);
      const KvResult expected = living.isNull() ? eOk : eDuplicateRecordName;
      EXPECT_EQ(errorCodeOf([&] { table(KvDb::kForWrite)->add(record); }), expected);
      break;
    }
    case 3:
    case 4:
    case 5: {
      // A name is free if no living record bears it, or only this one, as when "a" becomes "A". An
      // erased record may take a name in use, since it clashes with nobody while it is erased.
      const bool isFree = living.isNull() || living == id || id.isErased();
      const KvDbSymbolTableRecordPtr record = id.safeOpenObject(KvDb::kForWrite, true);
      EXPECT_EQ(errorCodeOf([&] { record->setName(name); }), isFree ? eOk : eDuplicateRecordName);
      break;
    }
    case 6:
    case 7: {
      const KvDbSymbolTableRecordPtr record = id.safeOpenObject(KvDb::kForWrite, true);
      // Erasing cannot clash. Bringing back can: erase "a", add "A", and the first record finds
      // its name taken.
      const bool isFree = !id.isErased() || find(now, record->getName(), false).isNull();
      EXPECT_EQ(record->erase(!id.isErased()), isFree ? eOk : eDuplicateRecordName);
      break;
    }
    default:
      if (pick(2))
        KvDbSymbolTableImpl::moveToFront(table(KvDb::kForWrite), id);
      else
        KvDbSymbolTableImpl::removeId(table(KvDb::kForWrite), id);
    }
  }

  // Goes at most three levels deep, since the outermost call passes 1. An abort must also take
  // back inner transactions that had already ended.
  void changeInTransaction(int depth) {
    const State before = seen();
    database->startTransaction();
    for (size_t n = pick(oneIn(4) ? 30 : 6); n > 0; --n) {
      if (depth < 3 && pick(4) == 0)
        changeInTransaction(depth + 1);
      else
        change();
    }
    if (pick(3)) return database->endTransaction();
    database->abortTransaction();
    EXPECT_TRUE(seen() == before) << "aborted";
  }

  void checkIndex() {
    const State now = seen();
    for (const KvChar* name : {L"A", L"b", L"\u00C4", L"House|C", L"D", L"E", L"F"}) {
      const KvDbObjectId living = find(now, name, false), erased = find(now, name, true);
      EXPECT_EQ(table()->getAt(name), living);
      // A living record goes before an erased one of the same name; with none living, the first
      // erased one in table order is expected.
      EXPECT_EQ(table()->getAt(name, true), living.isNull() ? erased : living);
    }
  }

  std::mt19937 random{std::get<0>(GetParam())};
};

} // namespace

// The stacks hold states to return to: undo must give the top of one and leaves the present state
// on the other. A draw of undo with nothing to undo falls through to redo if there is one, else to
// a new step.
TEST_P(RandomTable, findsItsRecordsUnderUndoAndRedo) {
  std::vector<State> undo, redo;
  for (int step = 0; step < 600 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const State before = seen();
    const size_t what = pick(10);
    if (what < 3 && !undo.empty()) {
      database->undo();
      EXPECT_TRUE(seen() == undo.back()) << "undone";
      undo.pop_back();
      redo.push_back(before);
    } else if (what < 5 && !redo.empty()) {
      database->redo();
      EXPECT_TRUE(seen() == redo.back()) << "redone";
      redo.pop_back();
      undo.push_back(before);
    } else {
      // The random work may come to nothing, yet a state is pushed for it, so the step must count
      // in the drawing even then.
      startChangedStep(database);
      undo.push_back(before);
      redo.clear();
      if (what < 7)
        changeInTransaction(1);
      else
        for (size_t n = pick(oneIn(4) ? 30 : 4); n > 0; --n) change();
    }
    if (pick(3)) checkIndex(); // at other times it stays as the step has left it
  }
}

// Seeds 1 to 8, each with and without differences, make 16 runs.
INSTANTIATE_TEST_SUITE_P(Tables, RandomTable, testing::Combine(testing::Range(1u, 9u), testing::Bool()));
