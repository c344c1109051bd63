// Who hears of changes, when, and what reactors may do meanwhile.
#include "DbObjectOverrule.h"
#include "Objects/DbObjectImpl.h"
#include "TestObject.h"

namespace {

// Two diaries record what is heard: one sits on the drawing for the whole test, and watch() hangs
// another on a single object. change() then opens, edits and closes that object, and the tests
// compare the events as one string from taken(), which also empties the diary, so each comparison
// covers only what came since the last one. A diary can also run a callback, then, when the event
// named in when arrives, which is how the tests interfere in the middle of a notification. The
// last two tests use overrules and a class extension instead, and both must be unregistered before
// the local objects behind them go.
class Reactors : public Drawing {
protected:
  Reactors() { database->addReactor(&byDatabase); }
  ~Reactors() override {
    // A test may have released the drawing itself, and then there is nothing left to unregister
    // from.
    if (!database.isNull()) database->removeReactor(&byDatabase);
  }
  KvSmartPtr<ObjectDiary> watch(const KvDbObjectId& id) {
    const KvSmartPtr<ObjectDiary> diary = ObjectDiary::create();
    open(id)->addReactor(diary);
    return diary;
  }
  // The part closes when the smart pointer leaves this scope, so the closing events have arrived
  // by the time change() returns.
  static void change(const KvDbObjectId& id) {
    const PartPtr part = open(id, KvDb::kForWrite);
    part->setNumber(part->number() + 1);
  }
  DatabaseDiary byDatabase;
};

} // namespace

TEST_F(Reactors, hearAChangeWhenTheObjectCloses) {
  const KvDbObjectId owner = add(), id = add(0, owner);
  // Empties the diary of what add() caused, so that the next comparison starts from nothing.
  byDatabase.taken();
  const auto diary = watch(id);
  std::vector<KvDbObjectId> told;
  open(owner, KvDb::kForWrite)->onSubObject = [&](const KvDbObject* part) { told.push_back(part->objectId()); };
  open(id, KvDb::kForWrite).release();
  EXPECT_EQ(diary->taken() + byDatabase.taken(), "") << "open for write, but not changed";
  change(id);
  // openedForModify comes with the first real change and not with the opening, as the check before
  // change() shows; the other two come when the object closes.
  EXPECT_EQ(diary->taken(), "openedForModify modified objectClosed");
  EXPECT_EQ(byDatabase.taken(), "objectOpenedForModify objectModified");
  // The owner is told once for the one change, although the part was also opened for write without
  // being changed.
  EXPECT_EQ(told, std::vector{id});

  // The call returns the previous setting: false here, and true when the suppression is lifted
  // again below.
  EXPECT_FALSE(kvdbSetDbNotificationSuppression(database, true));
  change(id);
  EXPECT_TRUE(kvdbSetDbNotificationSuppression(database, false));
  EXPECT_EQ(byDatabase.taken(), "");
  EXPECT_EQ(diary->taken(), "openedForModify modified objectClosed") << "the object's own reactors are not suppressed";

  database.release();
  EXPECT_EQ(diary->taken(), "goodbye");
  EXPECT_EQ(byDatabase.taken(), "goodbye");
}

TEST_F(Reactors, mayRemoveThemselvesAndOthers) {
  const KvDbObjectId id = add();
  // late is only created here; the callback attaches it in the middle of the notification.
  const auto first = watch(id), second = watch(id), late = ObjectDiary::create();
  first->when = "modified";
  // This runs while the object is still going through its reactors for modified. second is removed
  // before its turn and misses the event, while late joins the list and hears only what follows.
  first->then = [&] {
    const PartPtr part = open(id);
    part->removeReactor(first);
    part->removeReactor(second);
    part->addReactor(late);
  };
  DatabaseDiary next;
  database->addReactor(&next);
  byDatabase.when = "objectModified";
  // The same for reactors of the drawing: byDatabase was registered before next, so it can remove
  // next before objectModified reaches it.
  byDatabase.then = [&] {
    database->removeReactor(&byDatabase);
    database->removeReactor(&next);
  };
  change(id);
  EXPECT_EQ(first->taken(), "openedForModify modified");
  EXPECT_EQ(second->taken(), "openedForModify");
  EXPECT_EQ(late->taken(), "objectClosed");
  EXPECT_EQ(next.taken(), "objectOpenedForModify");
  // The object has given up its reference to the removed reactor. The callback captures by
  // reference and adds none, so only the test's own pointer counts.
  EXPECT_EQ(first->numRefs(), 1);
}

// What a callback does to the very object that it hears about, at each event.
TEST_F(Reactors, mayOpenOrEraseTheObject) {
  for (const char* event : {"openedForModify", "modified", "objectClosed", "objectOpenedForModify", "objectModified"}) {
    SCOPED_TRACE(event);
    const KvDbObjectId id = add();
    byDatabase.taken();
    const auto diary = watch(id);
    // The first three events belong to the object's diary, the last two to the drawing's. The
    // prefix objectO matches objectOpenedForModify but not objectClosed, so objectModified needs
    // its own comparison.
    Diary& hearing = std::string(event).starts_with("objectO") || event == std::string("objectModified")
                         ? static_cast<Diary&>(byDatabase)
                         : *diary;
    hearing.when = event;
    PartPtr kept;
    hearing.then = [&] {
      // Opening for write fails while the object tells its own reactors, but succeeds while the
      // drawing tells its reactors.
      EXPECT_EQ(id.openObject(KvDb::kForWrite).isNull(), &hearing != &byDatabase) << "no change while it notifies";
      // Keeps the object open beyond the callback, so that the outer change() closes while
      // somebody still reads.
      kept = open(id);
    };
    change(id);
    EXPECT_TRUE(kept->isReadEnabled());
    kept.release();

    hearing.then = [&] { EXPECT_EQ(const_cast<Part*>(open(id).get())->erase(), eOk); };
    diary->taken();
    byDatabase.taken();
    change(id);
    EXPECT_TRUE(id.isErased());
    // The leading space demands an event before erased, as in "openedForModify erased". For
    // objectClosed the test asks only that the close was heard.
    EXPECT_NE(diary->taken().find(event == std::string("objectClosed") ? "objectClosed" : " erased"),
              std::string::npos);
    if (event != std::string("objectClosed")) {
      EXPECT_NE(byDatabase.taken().find("objectErased"), std::string::npos);
    }
  }
}

TEST_F(Reactors, mayTakeTheObjectOutOfTheDrawing) {
  for (const char* event : {"objectOpenedForModify", "objectModified"}) {
    SCOPED_TRACE(event);
    const KvDbObjectId id = add(5);
    byDatabase.when = event;
    byDatabase.then = [&] {
      const PartPtr heir = Part::createObject();
      heir->setNumber(9);
      open(id, KvDb::kForWrite)->handOverTo(heir);
    };
    change(id);
    // change() alone would leave 5 + 1 = 6. Reading 9 shows that the id leads to the heir, even if
    // the swap came before the number was set.
    EXPECT_EQ(numberOf(id), 9);
  }
}

TEST_F(Reactors, mayLetTheDrawingGo) {
  for (const char* event : {"objectOpenedForModify", "objectModified", "objectErased"}) {
    SCOPED_TRACE(event);
    // Holds the fixture's drawing while a temporary one takes its place; it is put back at the end
    // of each round.
    const KvDbDatabasePtr kept = database;
    database = KvDbDatabase::createObject();
    const KvDbObjectId id = add(5);
    database->addReactor(&byDatabase);
    byDatabase.when = event;
    byDatabase.then = [&] { database.release(); };
    byDatabase.taken();
    const PartPtr part = open(id, KvDb::kForWrite);
    const std::string when = event;
    if (when == "objectOpenedForModify") {
      // The drawing goes while the setter is still announcing the change, so the setter throws
      // instead of carrying on.
      EXPECT_EQ(errorCodeOf([&] { part->setNumber(6); }), eNoDatabase) << "a setter may have ids of it in its hands";
    } else {
      part->setNumber(6);
      // objectErased is sent by erase(); objectModified needs the end of writing, which
      // downgradeOpen() brings about while the part stays in hand.
      when == "objectErased" ? void(part->erase()) : part->downgradeOpen();
    }
    EXPECT_TRUE(byDatabase.taken().ends_with("goodbye"));
    EXPECT_FALSE(part->isDBRO());
    database = kept;
  }
}

TEST_F(Reactors, mayBeObjectsOfTheDrawing) {
  // missing is an id without an object behind it, which the notification has to pass over.
  const KvDbObjectId watcher = add(), id = add(), missing = database->getKvDbObjectId(0x999, true);
  int heard = 0;
  open(watcher, KvDb::kForWrite)->onSubObject = [&](const KvDbObject* part) {
    ++heard;
    EXPECT_TRUE(open(watcher)->isNotifyEnabled());
    EXPECT_EQ(part->objectId(), id);
  };
  {
    const PartPtr part = open(id, KvDb::kForWrite);
    part->addPersistentReactor(missing);
    part->addPersistentReactor(id); // never told of itself
    for (int twice = 0; twice < 2; ++twice) part->addPersistentReactor(watcher);
    // missing, id and watcher make three; adding the watcher a second time leaves the list as it
    // was.
    EXPECT_EQ(part->getPersistentReactors().length(), 3u);
  }
  // Adding reactors is itself a change, so the watcher hears of it when the block closes the part,
  // and only once.
  EXPECT_EQ(heard, 1);
  change(id);
  EXPECT_EQ(heard, 2);
  open(id, KvDb::kForWrite)->removePersistentReactor(watcher);
  // The removal is a change too, but the watcher is already off the list when the part closes.
  EXPECT_EQ(heard, 2);
  EXPECT_FALSE(open(id)->hasPersistentReactor(watcher));
}

TEST_F(Reactors, areFoundByTheirExactClass) {
  const KvDbObjectId id = add();
  const auto diary = watch(id);
  const PartPtr part = open(id);
  EXPECT_EQ(KvDbObjectReactor::findReactor(part, KvDbObjectReactor::desc()), diary);
  // The diary is also a KvRxObject, yet asking for that base class finds nothing.
  EXPECT_EQ(KvDbObjectReactor::findReactor(part, KvRxObject::desc()), nullptr);
  part->addReactor(diary);
  // Adding the same reactor again does not enter it twice.
  EXPECT_EQ(part->getTransientReactors().length(), 1u);
  part->addReactor(nullptr);
  EXPECT_EQ(asserted("pReactor != NULL"), 1);
}

// --- overrules

TEST_F(Reactors, overrulesStandInForTheObject) {
  // Refuses every opening for write and, while locked, every erase; the rest goes on to the
  // default behaviour. It counts the openings it is asked about.
  struct Guard : KvStaticRxObject<KvDbObjectOverrule> {
    bool isApplicable(const KvRxObject*) const override { return true; }
    KvResult open(KvDbObject* object, KvDb::OpenMode mode) override {
      ++opened;
      return mode == KvDb::kForWrite ? eNotApplicable : KvDbObjectOverrule::open(object, mode);
    }
    KvResult erase(KvDbObject* object, bool erasing) override {
      return locked ? KvResult(eNotApplicable) : KvDbObjectOverrule::erase(object, erasing);
    }
    int opened = 0;
    bool locked = true;
  } guard;
  const KvDbObjectId id = add();
  // Opened before the guard is registered, since the guard would refuse this opening later on.
  const PartPtr part = open(id, KvDb::kForWrite);
  KvRxOverrule::addOverrule(Part::desc(), &guard, KvRx::kObjectOverrule);
  KvRxOverrule::addOverrule(KvDbDatabase::desc(), &guard, KvRx::kObjectOverrule);
  EXPECT_NE(id.openObject(KvDb::kForWrite), nullptr) << "overruling is switched off";
  KvRxOverrule::s_bIsOverruling = true;
  EXPECT_EQ(id.openObject(KvDb::kForWrite), nullptr);
  EXPECT_EQ(id.openObject(), part);
  // The refused write and the allowed read make two; the opening with overruling switched off did
  // not reach the guard.
  EXPECT_EQ(guard.opened, 2);
  EXPECT_NE(database->objectId().openObject(KvDb::kForWrite), nullptr) << "the drawing itself is never overruled";
  EXPECT_EQ(part->erase(), eNotApplicable);
  guard.locked = false;
  EXPECT_EQ(part->erase(), eOk);
  // The switch and the registrations are global and would outlast the test, while guard is a local
  // object.
  KvRxOverrule::s_bIsOverruling = false;
  KvRxOverrule::removeOverrule(Part::desc(), &guard, KvRx::kObjectOverrule);
  KvRxOverrule::removeOverrule(KvDbDatabase::desc(), &guard, KvRx::kObjectOverrule);
}

TEST_F(Reactors, aClassMayWatchAssociatedObjects) {
  struct Watcher : KvStaticRxObject<KvDbEvalWatcherPE> {
    void modified(KvDbObject*, const KvDbObject* other) override { last = other; }
    const KvDbObject* last = nullptr;
  } watcher;
  const PartPtr a = open(add()), b = open(add());
  // Nothing is attached to the class yet, so the call finds nobody to tell.
  KvDbObjectImpl::modified(a, b);
  EXPECT_EQ(watcher.last, nullptr);
  Part::desc()->addX(KvDbEvalWatcherPE::desc(), &watcher);
  KvDbObjectImpl::modified(a, b);
  KvDbObjectImpl::openedForModify(a, b);
  EXPECT_EQ(watcher.last, b);
  // The class description outlives this test, so it must not keep a pointer to the local watcher.
  Part::desc()->delX(KvDbEvalWatcherPE::desc());
}
