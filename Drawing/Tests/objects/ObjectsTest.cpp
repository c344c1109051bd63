/*
 * Takes an object of a custom class through adding, opening, a refused write, an upgrade and
 * closing, in a database that the fixture creates after registering the class and releases before
 * unregistering it.
 */
#include "../KvTestHost.h"
#include "DbDatabaseReactor.h"
#include "DbObjectReactor.h"
#include "KvArray.h"
#include "TestObject.h"

KV_CONS_DEFINE_MEMBERS(Part, KvDbObject, KvDbNewObject<Part>);

namespace {

class Objects : public KvTestHost {
protected:
  Objects() {
    Part::rxInit();
    database = KvDbDatabase::createObject();
  }
  ~Objects() override {
    database.release();
    Part::rxUninit();
  }
  KvDbObjectId add(KvInt32 number = 0) {
    KvSmartPtr<Part> part = Part::createObject();
    part->setNumber(number);
    return database->addKvDbObject(part);
  }
  KvDbDatabasePtr database;
};

} // namespace

TEST_F(Objects, liveInADatabaseAndCloseWhenLetGo) {
  const KvDbObjectId id = add(7);
  EXPECT_EQ(id.getHandle(), KvDbHandle(1));
  KvSmartPtr<Part> part(id.openObject());
  ASSERT_FALSE(part.isNull());
  EXPECT_EQ(part->number(), 7);
  EXPECT_THROW(part->setNumber(8), KvError);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
  part->upgradeOpen();
  part->setNumber(8);
  // Letting go of the pointer closes the object, so that it can be opened again below.
  part.release();
  EXPECT_EQ(KvSmartPtr<Part>(id.openObject())->number(), 8);
}
