#include "DbDatabaseReactor.h"
#include "Growth.h"
#include "Tables/DbSymbolTableImpl.h"
#include "TestDrawing.h"
#include "TestTables.h"
#include <thread>

TEST_F(TableTest, findsRecordsWithoutRegardToCase) {
  const KvDbObjectId walls = add(L"Walls"), doors = add(L"doors");
  EXPECT_EQ(table->getAt(L"WALLS"), walls);
  EXPECT_EQ(table->getAt(L"Doors", KvDb::kForRead)->objectId(), doors);
  EXPECT_TRUE(table->has(L"walls") && table->has(doors));
  EXPECT_FALSE(table->has(L"") || table->has(L"Wall") || table->has(table->objectId()));
  EXPECT_EQ(table->getAt(L"Wall", KvDb::kForRead), nullptr);
  EXPECT_EQ(walls->ownerId(), table->objectId());
}

TEST_F(TableTest, findsIdsAmongManyRecords) {
  for (int i = 0; i < 300; ++i) add(KvString().format(L"R%d", i).c_str());
  database->startTransaction();
  const KvDbObjectId erased = table->getAt(L"R7");
  erase(erased);
  const KvDbObjectId successor = add(L"R7"), stranger = database->addKvDbObject(record(L"R7"));
  EXPECT_EQ(implOf<KvDbSymbolTableImpl>(table)->getIndexById(erased), 7);
  EXPECT_EQ(implOf<KvDbSymbolTableImpl>(table)->getIndexById(successor), 300);
  EXPECT_FALSE(table->has(stranger));
  database->endTransaction();
}

TEST_F(TableTest, refusesRecordsWithoutATrace) {
  const KvDbObjectId walls = add(L"Walls");
  const KvDbSymbolTableRecordPtr rival = record(L"WALLS");
  try {
    table->add(rival);
    FAIL();
  } catch (const KvError_DuplicateRecordName& error) {
    EXPECT_EQ(error.existingRecordId(), walls);
  }
  EXPECT_FALSE(rival->isDBRO());
  EXPECT_EQ(errorCodeOf([&] { table->add(open(walls)); }), eDuplicateRecordName) << "it is here already";
  EXPECT_EQ(errorCodeOf([&] { table->add(KvDbRegAppTableRecord::createObject()); }), eEmptyName);
  EXPECT_EQ(errorCodeOf([&] { table->add(KvDbSymbolTableRecord::createObject()); }), eWrongClass);
  EXPECT_EQ(errorCodeOf([&] { table->add(nullptr); }), eNullObject);
  EXPECT_EQ(errorCodeOf([&] { KvDbRegAppTable::createObject()->add(rival); }), eNoDatabase);
  const KvDbDatabasePtr other = KvDbDatabase::createObject();
  other->addKvDbObject(rival);
  rival->setName(L"Doors");
  EXPECT_EQ(errorCodeOf([&] { table->add(rival); }), eDifferentDatabase);
  database->startTransaction(); // otherwise the erased record would be removed from the drawing
  erase(walls);
  EXPECT_EQ(errorCodeOf([&] { table->add(open(walls)); }), eWasErased);
  database->endTransaction();
}

TEST_F(TableTest, keepsTheNamesOfErasedRecordsFree) {
  const KvDbObjectId old = add(L"WALLS");
  database->startTransaction();
  erase(old);
  EXPECT_FALSE(table->has(L"walls"));
  EXPECT_EQ(table->getAt(L"walls", true), old);
  const KvDbObjectId young = add(L"Walls");
  EXPECT_EQ(table->getAt(L"walls", true), young) << "the living one first";
  EXPECT_EQ(open(old)->erase(false), eDuplicateRecordName);
  EXPECT_TRUE(old.isErased());
  erase(young);
  EXPECT_EQ(table->getAt(L"walls", true), old);
  EXPECT_EQ(table->getAt(L"walls"), KvDbObjectId());
  erase(old, false);
  EXPECT_EQ(table->getAt(L"walls"), old);
  database->endTransaction();
}

TEST_F(TableTest, renamesRecordsInItsIndex) {
  const KvDbObjectId walls = add(L"Walls"), doors = add(L"Doors");
  const struct {
    const KvChar* name;
    KvResult result;
    const KvChar* after;
  } cases[] = {{L"WALLS", eOk, L"WALLS"},        {L"doors", eDuplicateRecordName, L"WALLS"},
               {L"", eEmptyName, L"WALLS"},      {L"*Walls", eInvalidName, L"WALLS"},
               {L"W/1", eInvalidName, L"WALLS"}, {L"Walls ", eInvalidName, L"WALLS"},
               {L"|W", eInvalidName, L"WALLS"},  {L"House|Walls 1", eOk, L"House|Walls 1"},
               {L"\\U+00C4b", eOk, L"\u00C4b"}};
  for (const auto& expected : cases) {
    const KvDbSymbolTableRecordPtr record = open(walls);
    EXPECT_EQ(errorCodeOf([&] { record->setName(expected.name); }), expected.result);
    EXPECT_EQ(record->getName(), expected.after);
    EXPECT_EQ(table->getAt(expected.after), walls);
    EXPECT_EQ(table->getAt(L"doors"), doors);
  }
  EXPECT_FALSE(table->has(L"Walls"));
  const KvDbSymbolTableRecordPtr loose = record(L"a");
  loose->setName(L"");
  EXPECT_TRUE(loose->getName().isEmpty()) << "any name outside a table";
}

TEST_F(TableTest, followsExchangedIds) {
  struct Curious : KvStaticRxObject<KvDbDatabaseReactor> { // looks up names during the swap
    void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) override { EXPECT_TRUE(table->has(L"A")); }
    KvDbSymbolTable* table;
  } reactor;
  const KvDbObjectId a = add(L"A"), b = add(L"B");
  reactor.table = table;
  database->addReactor(&reactor);
  open(a)->swapIdWith(b);
  database->removeReactor(&reactor);
  EXPECT_EQ(table->getAt(L"A"), b);
  EXPECT_EQ(table->getAt(L"B"), a);
}

TEST_F(TableTest, followsHandOvers) {
  const KvDbObjectId a = add(L"A"), b = add(L"B");
  database->disableUndoRecording(false);
  database->startTransaction();
  EXPECT_THROW(open(a)->handOverTo(record(L"b")), KvError_DuplicateRecordName);
  EXPECT_THROW(open(a)->swapIdWith(database->addKvDbObject(record(L"b"))), KvError_DuplicateRecordName);
  open(a)->handOverTo(record(L"C"));
  open(b)->handOverTo(record(L"A"));
  EXPECT_TRUE(table->getAt(L"C") == a && table->getAt(L"A") == b && !table->has(L"B"));
  EXPECT_THROW(add(L"C"), KvError_DuplicateRecordName);
  database->abortTransaction();
  EXPECT_TRUE(table->getAt(L"A") == a && table->getAt(L"B") == b && !table->has(L"C"));
}

TEST_F(TableTest, isWalkedInBothDirections) {
  const KvDbObjectId a = add(L"C"), b = add(L"B"), c = add(L"A");
  database->startTransaction();
  erase(b);
  const auto walk = [&](bool fromBeginning, bool forward, bool skip) {
    std::string names;
    for (const KvDbSymbolTableIteratorPtr it = table->newIterator(fromBeginning, skip); !it->done();
         it->step(forward, skip))
      names += it->getRecord(KvDb::kForRead, true)->getName().toUtf8();
    return names;
  };
  EXPECT_EQ(walk(true, true, true), "CA");
  EXPECT_EQ(walk(true, true, false), "CBA");
  EXPECT_EQ(walk(false, false, true), "AC");
  EXPECT_EQ(walk(false, true, true), "A");

  const KvDbSymbolTableIteratorPtr it = table->newIterator();
  while (it->step()) {
  }
  EXPECT_EQ(errorCodeOf([&] { it->getRecordId(); }), eInvalidIndex);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
  EXPECT_TRUE(it->step(false));
  EXPECT_EQ(it->getRecordId(), c) << "back from behind the end";
  EXPECT_TRUE(it->seek(b)) << "erased, but there";
  EXPECT_FALSE(it->seek(table->objectId()));
  EXPECT_EQ(it->getRecordId(), b);
  std::vector<KvDbObjectId> ids;
  for (const KvDbObjectId& id : table->ids()) ids.push_back(id);
  EXPECT_EQ(ids, (std::vector<KvDbObjectId>{a, c}));
  EXPECT_TRUE(table->ids(false).begin() != table->ids().end());
  database->endTransaction();
}

TEST_F(TableTest, isSearchedByManyThreads) {
  constexpr int kThreads = 4, kRecords = 200;
  for (int i = 0; i < kRecords; ++i) add(KvString().format(L"Record %d", i));
  table->downgradeOpen();
  kvThreadsStart(kThreads);
  for (const KvDb::MultiThreadedMode mode : {KvDb::kMTLoading, KvDb::kMTRendering}) {
    database->setMultiThreadedMode(mode);
    implOf<KvDbSymbolTableImpl>(table)->needSorting();
    std::atomic<int> found{0};
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t)
      threads.emplace_back([&, t] {
        for (int i = t; i < kRecords; ++i) found += table->has(KvString().format(L"RECORD %d", i));
      });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(found, kThreads * kRecords - 6);
    database->setMultiThreadedMode(KvDb::kSTMode);
  }
  kvThreadsStop(kThreads);
}

TEST_F(TestDrawing, theApplicationOfTheTypefacesKeepsItsName) {
  const auto acad = openAs<KvDbSymbolTableRecord>(database->getRegAppAcadId());
  EXPECT_EQ(errorCodeOf([&] { acad->setName(L"Mine"); }), eInvalidInput);
  const KvDbRegAppTableRecordPtr mine = KvDbRegAppTableRecord::createObject();
  mine->setName(L"Mine");
  acad->copyFrom(mine);
  EXPECT_EQ(errorCodeOf([&] { acad->handOverTo(mine); }), eInvalidInput);
  EXPECT_EQ(acad->getName(), L"ACAD");
}

TEST_F(TestDrawing, aNameIsUsedAgainAndAgain) {
  const KvDbSymbolTablePtr table = openAs<KvDbSymbolTable>(database->getRegAppTableId());
  const auto add = [&](const KvString& name) { return addRecord<KvDbRegAppTableRecord>(table->objectId(), name); };
  database->startUndoRecord();
  int round = 0;
  EXPECT_TRUE(isNotQuadratic(4000, [&](int n) {
    const KvString name = KvString().format(L"Name%d", ++round);
    for (int i = 0; i < n; ++i) EXPECT_EQ(openAs(add(name))->erase(), eOk);
  }));

  const KvDbObjectId first = table->getAt(L"Name1", true);
  EXPECT_EQ(first.safeOpenObject(KvDb::kForWrite, true)->erase(false), eOk);
  EXPECT_EQ(table->getAt(L"Name1"), first);
  EXPECT_THROW(add(L"Name1"), KvError_DuplicateRecordName);
  openAs<KvDbSymbolTableRecord>(first)->setName(L"Name2");
  EXPECT_EQ(table->getAt(L"Name2"), first);
}
