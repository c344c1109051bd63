/*
 * Checks that a symbol table finds its records by name in any case, and that an add which it
 * refuses leaves the new record outside the database.
 */
#include "TestTables.h"

TEST_F(TableTest, findsRecordsWithoutRegardToCase) {
  const KvDbObjectId walls = add(L"Walls"), doors = add(L"doors");
  EXPECT_EQ(table->getAt(L"WALLS"), walls);
  EXPECT_EQ(table->getAt(L"Doors", KvDb::kForRead)->objectId(), doors);
  EXPECT_TRUE(table->has(L"walls") && table->has(doors));
  // The start of a name is not enough, and the table's own id is not that of a record.
  EXPECT_FALSE(table->has(L"") || table->has(L"Wall") || table->has(table->objectId()));
  EXPECT_EQ(table->getAt(L"Wall", KvDb::kForRead), nullptr);
  EXPECT_EQ(walls->ownerId(), table->objectId());
}

TEST_F(TableTest, refusesRecordsWithoutATrace) {
  const KvDbObjectId walls = add(L"Walls");
  const KvDbSymbolTableRecordPtr rival = record(L"WALLS");
  try {
    // Differs from the existing name only in case; FAIL() reports an add that throws nothing.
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
}
