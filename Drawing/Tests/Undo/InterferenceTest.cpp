// Reactors that interfere with operations, at each notification in turn.
#include "DbDatabaseAccess.h"
#include "DbDatabaseReactor.h"
#include "DbDictionary.h"
#include "DbEntityExtensions.h"
#include "DbField.h"
#include "DbIdMapping.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbLayoutManager.h"
#include "DbObjectReactor.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvHandleTree.h"
#include "DbTransactionReactor.h"
#include "DbXrecord.h"
#include "DrawingWithEverything.h"
#include "Files.h"
#include "KvFirstException.h"
#include "ResBuf.h"
#include "SameDrawings.h"
#include "TestReferences.h"
#include <optional>

namespace {

// A type of its own, so that tests can tell the refusal of a reactor from an error of the library,
// a KvError.
struct Refusal {};

// What a save may leave different: its times and, as it can use up handles, the next free one.
bool isOfTheSave(const DrawingImage::Difference& each) { return isTimeOfSave(each) || each.name == "$HANDSEED"; }

#pragma GCC diagnostic ignored "-Wunused-parameter"
// Calls one function whatever the notice is, so tests can count notices regardless of kind.
// `onNotice` starts as a lambda that does nothing, since calling an empty std::function would
// throw.
struct Listener : KvDbDatabaseReactor { // to everything
  std::function<void()> onNotice = [] {};
#define KV_DATABASE_EVENT(name, parameters, arguments)                                                                 \
  void name parameters override { onNotice(); }
#include "DbDatabaseEvents.def"
};
struct TransactionListener : KvDbTransactionReactor {
  std::function<void()> onNotice = [] {};
// The same list serves database and transaction reactors; the macro defined before the include
// decides whose overrides come out.
#define KV_TRANSACTION_EVENT(name, parameters, arguments)                                                              \
  void name parameters override { onNotice(); }
#include "DbDatabaseEvents.def"
};
struct ObjectListener : KvDbObjectReactor {
  std::function<void()> onNotice = [] {};
#define KV_OBJECT_EVENT(name, parameters, arguments)                                                                   \
  void name parameters override { onNotice(); }
#include "DbObjectEvents.def"
};
struct Refuser : KvDbDatabaseReactor { // throws at the n-th notification of a change to come
  // 0 means idle. Set to 3, it goes to 2, 1 and 0 and throws there; later notices pass until it is
  // set again.
  int countdown = 0;
  void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) override {
    if (countdown > 0 && --countdown == 0) throw Refusal();
  }
};

class Interference : public References {
protected:
  Interference() { draw(); }
  // Works with whatever `database` and `door` hold, so drawAnew() can use it again. It sets all
  // ids declared below, which are valid for that one database.
  void draw() {
    addDefinition(L"NUMBER");
    addDefinition(L"NAME");
    window = addBlock(L"Window");
    addLine(window, {}, {1, 0, 0});
    addLine(window, {}, {0, 1, 0});
    block(window)->appendKvDbEntity(text<KvDbAttributeDefinition>());
    reference = place(door, {1, 2, 0})->objectId();
    polyline = addToModel(oldPolyline());
    shape = addToModel(line());
    note = addToModel(text());
    otherPolyline = addToModel(oldPolyline());
    otherReference = place(window)->objectId();
    layer = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls");
    root()->setAt(L"Notes", KvDbXrecord::createObject());
    database->newRegApp(L"SURVEY");
    (void)database->getColorDictionaryId(true);
    fileOf(database, {KvDb::kDwg}); // adds what every saved drawing has
    // Drawing all this must not count as a step, as tests expect hasUndo() to be false once an
    // operation is refused or undone.
    database->clearUndo();
  }
  // For use after a reactor has released the database. `door` comes from the base class and still
  // names a block of the old one, so it is made again before draw() places a reference to it.
  void drawAnew() {
    database = services.createDatabase();
    door = addBlock(L"Door");
    addLine(door, {10, 0, 0}, {12, 1, 0});
    draw();
  }
  KvDbDictionaryPtr root() const { return openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId()); }
  KvDbObjectId addToModel(const KvDbEntityPtr& entity) {
    return block(database->getModelSpaceId())->appendKvDbEntity(entity);
  }

  struct Operation {
    const char* name;
    std::function<void()> run;
    // doesNoHarm skips these; refusedMeansRefused and whatIsCancelledIsNoStep run them too.
    bool isLikeOthers = false; // one of several setters that work alike
  };
  std::vector<Operation> operations();
  std::vector<Operation> operationsOnAll();
  // Serves to add the reactors and to remove them. Erased objects are opened as well, since the
  // operation in between may have erased the reference, and safeOpenObject() would throw.
  void forEachListened(const std::function<void(const KvDbObjectPtr&)>& act) const {
    for (const KvDbObjectId& id : {reference, polyline, shape, note, window, layer, database->getModelSpaceId(),
                                   database->getNamedObjectsDictionaryId()})
      act(id.safeOpenObject(KvDb::kForRead, true));
  }
  KvDbObjectId reference, polyline, shape, note, otherReference, otherPolyline, window, layer;
};

// The lambdas outlive this function, so they hold copies of its local values. The ids of the
// objects are read through `this` at each run and so stay right after drawAnew().
std::vector<Interference::Operation> Interference::operations() {
  const KvGeMatrix3d turned = KvGeMatrix3d::rotation(1, KvGeVector3d::kXAxis, {3, 3, 3});
  const auto entity = [](const KvDbObjectId& id) { return openAs<KvDbEntity>(id); };
  const auto annotate = [](const KvDbObjectPtr& object) {
    (void)KvDbAnnotativeObjectPE::cast(object)->setAnnotativeState(object, true);
  };
  // Names of a colour and its book make this more than an RGB value: the drawing keeps an entry
  // for it in its colour dictionary.
  KvCmColor rust;
  rust.setRGB(183, 65, 14);
  rust.setNames(L"Rust", L"Metals");
  KvGiMapper tiles;
  tiles.setUTiling(KvGiMapper::kCrop);
  const KvDbDimStyleTableRecordPtr small = KvDbDimStyleTableRecord::createObject();
  small->setDimtxt(0.5);
  small->setDimasz(0.5);
  return {
      // --- entities with parts
      {"transform a reference", [=, this] { (void)entity(reference)->transformBy(turned); }},
      {"transform a polyline", [=, this] { (void)entity(polyline)->transformBy(turned); }},
      {"layer of a reference", [=, this] { (void)entity(reference)->setLayer(layer); }},
      {"layer of a polyline", [=, this] { (void)entity(polyline)->setLayer(layer); }, true},
      {"colour", [=, this] { (void)entity(polyline)->setColorIndex(3); }, true},
      {"true colour", [=, this] { (void)entity(polyline)->setColor(KvCmColor(KvCmEntityColor::kByBlock)); }, true},
      {"linetype", [=, this] { (void)entity(polyline)->setLinetype(L"Continuous"); }, true},
      {"linetype scale", [=, this] { (void)entity(polyline)->setLinetypeScale(3); }, true},
      {"line weight", [=, this] { (void)entity(polyline)->setLineWeight(KvDb::LineWeight(50)); }, true},
      {"material", [=, this] { (void)entity(polyline)->setMaterial(L"Global"); }, true},
      {"visibility", [=, this] { (void)entity(polyline)->setVisibility(KvDb::kInvisible); }},
      {"all properties", [=, this] { entity(polyline)->setPropertiesFrom(entity(shape)); }},
      {"copy a polyline", [=, this] { openAs(polyline)->copyFrom(openAs(otherPolyline, KvDb::kForRead)); }, true},
      {"copy a reference", [=, this] { openAs(reference)->copyFrom(openAs(otherReference, KvDb::kForRead)); }},
      {"erase a reference", [=, this] { (void)openAs(reference)->erase(); }},

      {"colour of a book", [=, this] { (void)entity(polyline)->setColor(rust); }},
      {"properties with a colour of a book",
       [=, this] {
         // This line belongs to no drawing, so setPropertiesFrom() has to bring the colour into
         // the drawing of the polyline.
         const KvDbLinePtr model = KvDbLine::createObject();
         (void)model->setColor(rust);
         entity(polyline)->setPropertiesFrom(model);
       }},
      {"material mapper", [=, this] { entity(polyline)->setMaterialMapper(&tiles); }},
      {"move entities",
       [=, this] {
         (void)block(window)->assumeOwnershipOf(KvDbObjectIdArray{shape, note});
       }},

      // --- records and settings
      {"rename a layer", [=, this] { openAs<KvDbLayerTableRecord>(layer)->setName(L"Partitions"); }},
      {"rename a block", [=, this] { block(door)->setName(L"Gate"); }},
      {"settings of a dimension style", [=, this] { database->setDimstyleData(small.get()); }},

      // --- blocks and layouts
      {"block of a reference", [=, this] { openAs<KvDbBlockReference>(reference)->setBlockTableRecord(window); }},
      {"add a reference",
       [=, this] {
         const KvDbBlockReferencePtr placed = KvDbBlockReference::createObject();
         placed->setBlockTableRecord(window);
         addToModel(placed);
       }},
      {"copy a block", [=, this] { block(door)->copyFrom(block(window)); }},
      {"explode into a block", [=, this] { (void)entity(polyline)->explodeToBlock(block(window)); }},
      {"create a layout", [=, this] { database->createLayout(L"Roof"); }},
      {"delete a layout", [=, this] { database->deleteLayout(L"Layout2"); }},
      {"switch the layout", [=, this] { database->setCurrentLayout(L"Layout1"); }},
      {"copy a layout",
       [=, this] {
         const KvDbLayoutPtr original = openAs<KvDbLayout>(database->findLayoutNamed(L"Layout1"), KvDb::kForRead);
         // A null id means that nothing was copied. As a Refusal it is handled like the exception
         // of a reactor, even if the layout manager did not let that one through.
         if (services.layoutManager()->cloneLayout(database, original, L"Copy").isNull()) throw Refusal();
       }},

      // --- data of objects
      {"replace an entry", [=, this] { root()->setAt(L"Notes", KvDbXrecord::createObject()); }},
      {"create an xrecord", [=, this] { openAs(shape)->createXrecord(L"Notes"); }},
      {"binary data",
       [=, this] {
         (void)openAs(shape)->setBinaryData(L"Data", {1, 2});
       }},
      {"extended data", [=, this] { openAs(shape)->setXData(KvResBuf::newRb(1001, L"SURVEY")); }},
      {"field", [=, this] { openAs(shape)->setField(L"TEXT", KvDbField::createObject()); }, true},
      {"annotative block", [=, this] { annotate(openAs(window)); }, true},
      {"annotative text", [=, this] { annotate(openAs(note)); }},
  };
}

// Undo, redo and abort first make the changes that they take back, so reactors can interfere with
// these as well.
std::vector<Interference::Operation> Interference::operationsOnAll() {
  const auto change = [this](const KvDbDatabasePtr& drawing) {
    (void)openAs<KvDbEntity>(reference)->setLayer(layer);
    drawing->setLTSCALE(7);
  };
  return {
      {"undo",
       [=, this] {
         // Keeps the database alive over several calls, as a reactor may release `database` during
         // the first of them.
         const KvDbDatabasePtr kept(database);
         change(kept);
         kept->undo();
       }},
      {"redo",
       [=, this] {
         const KvDbDatabasePtr kept(database);
         change(kept);
         kept->undo();
         kept->redo();
       }},
      {"abort",
       [=, this] {
         const KvDbDatabasePtr kept(database);
         kept->startTransaction();
         // A reactor may throw out of change(). The transaction has to be aborted all the same, so
         // the exception waits until that is done.
         KvFirstException thrown;
         thrown.attempt([&] { change(kept); });
         kept->abortTransaction();
         thrown.rethrow();
       }},
      {"save",
       [this] {
         fileOf(database, {KvDb::kDwg, KvDb::vAC15});
       }},
      {"insert", [this] { database->insert(L"Inserted", services.createDatabase()); }},
      {"export", [this] { (void)database->wblock(); }},
      {"audit",
       [this] {
         KvDbAuditInfo audit;
         database->auditDatabase(&audit);
       }},
  };
}

// If a reactor refuses an operation, the drawing does not change.
TEST_F(Interference, refusedMeansRefused) {
  KvStaticRxObject<Refuser> reactor;
  database->addReactor(&reactor);
  for (const auto& [name, run, isLikeOthers] : operations()) {
    SCOPED_TRACE(name);
    const DrawingImage before(database);
    bool isOver = false;
    // Refuses at the first notice, then at the second and so on, until a run ends before its count
    // is reached. With four notices, the fifth run leaves the countdown at 1 and is the last.
    for (int notice = 1; !isOver; ++notice) {
      // Gives each run a history of its own, so hasUndo() below speaks of this run alone.
      database->clearUndo();
      database->startUndoRecord();
      reactor.countdown = notice;
      bool isRefused = false;
      try {
        run();
      } catch (const Refusal&) {
        isRefused = true;
      }
      // Also disarms the reactor, as undo() may open objects for modification itself and must not
      // be refused.
      isOver = std::exchange(reactor.countdown, 0) > 0;
      if (!isRefused) database->undo(); // the notice came after the change
      const auto same = sameDrawings(before, DrawingImage(database));
      EXPECT_TRUE(same) << "refused at notice " << notice;
      EXPECT_FALSE(database->hasUndo()) << "refused at notice " << notice;
      // A difference stays in the drawing, so further runs would only report it again.
      isOver |= !same;
    }
  }
  database->removeReactor(&reactor);
}

// Nothing interferes here. The operations run in a transaction, and once it is aborted the history
// must be as empty as before.
TEST_F(Interference, whatIsCancelledIsNoStep) {
  for (const auto& [name, run, isLikeOthers] : operations()) {
    database->startTransaction();
    run();
    database->abortTransaction();
    EXPECT_FALSE(database->hasUndo()) << name;
    // Keeps a step left by one operation from being reported for the next one too.
    database->clearUndo();
  }
}

// Whatever reactors do at any notification, the drawing stays whole.
TEST_F(Interference, doesNoHarm) {
  using Deed = std::function<void()>;
  // Refuse, end or abort a transaction begun by somebody else, or let go of the database in the
  // middle of its work.
  const Deed deeds[] = {[] { throw Refusal(); }, [this] { database->endTransaction(); },
                        [this] { database->abortTransaction(); }, [this] { database.release(); }};
  // Builds the list anew at each call. The order stays the same, so the index `i` means the same
  // operation each time.
  const auto all = [this] {
    std::vector<Operation> operations = this->operations();
    std::erase_if(operations, [](const Operation& each) { return each.isLikeOthers; });
    for (Operation& each : operationsOnAll()) operations.push_back(std::move(each));
    return operations;
  };
  for (const Deed& deed : deeds)
    for (size_t i = 0; i < all().size(); ++i) {
      SCOPED_TRACE(testing::Message() << "deed " << &deed - deeds << ", " << all()[i].name);
      std::optional<DrawingImage> before(database);
      bool isOver = false;
      // The steps grow: 1 to 6, then 8, 10, 12, 15, 18, 22 and so on. Notice 100 is reached in the
      // 21st run, so late notices are sampled rather than all tried.
      for (int notice = 1; !isOver && !HasFailure(); notice += 1 + notice / 6) { // some have hundreds
        int countdown = notice;
        KvStaticRxObject<Listener> listener;
        KvStaticRxObject<TransactionListener> transactions;
        KvStaticRxObject<ObjectListener> ofObjects;
        // All three listeners share one countdown, so notices count in the order they come,
        // whatever their source. At 0 it stops, so notices caused by the deed do not start it
        // again.
        listener.onNotice = transactions.onNotice = ofObjects.onNotice = [&] {
          if (countdown > 0 && --countdown == 0) deed();
        };
        database->startUndoRecord();
        database->addReactor(&listener);
        database->addTransactionReactor(&transactions);
        forEachListened([&](const KvDbObjectPtr& object) { object->addReactor(&ofObjects); });
        try {
          all()[i].run();
        } catch (const Refusal&) {
        } catch (const KvError&) {
        }
        // Tells whether the operation ended before the chosen notice, and silences the listeners,
        // which are still attached.
        isOver = std::exchange(countdown, 0) > 0;
        asserted("Invalid Execution.");
        // After a release there is nothing to compare or to remove reactors from. A new drawing
        // with its own image serves for the next notice.
        if (database.isNull()) {
          drawAnew();
          before.emplace(database);
          continue;
        }
        database->removeReactor(&listener);
        database->removeTransactionReactor(&transactions);
        forEachListened([&](const KvDbObjectPtr& object) { object->removeReactor(&ofObjects); });
        EXPECT_EQ(database->numActiveTransactions(), 0);
        // Either nothing has changed, or a single undo must take back all of it. A state in
        // between is what this test looks for.
        if (sameDrawings(*before, DrawingImage(database), isOfTheSave)) continue; // refused
        database->undo();
        EXPECT_TRUE(sameDrawings(*before, DrawingImage(database), isOfTheSave)) << "notice " << notice;
      }
    }
}

// Also during an undo, an abort or a save.
TEST_F(Interference, addsWholeObjects) {
  // Adds things made of several objects: a block with a polyline and a copied reference, and a
  // dictionary with an xrecord. If the running operation kept only some of them, the audit would
  // find owners and contents that do not match.
  const auto add = [this] {
    const KvDbBlockTableRecordPtr shed = block(addBlock(L"*U"));
    shed->appendKvDbEntity(oldPolyline());
    const KvDbBlockReferencePtr copy = KvDbBlockReference::createObject();
    shed->appendKvDbEntity(copy);
    copy->copyFrom(openAs(reference, KvDb::kForRead));
    const KvDbDictionaryPtr filled = KvDbDictionary::createObject();
    // The xrecord joins the database before its dictionary does; both get their place in the
    // drawing when `filled` is put into the root.
    filled->setAt(L"Entry", openAs(database->addKvDbObject(KvDbXrecord::createObject())));
    root()->setAt(L"Shed", filled);
  };
  for (const Operation& operation : operationsOnAll()) {
    bool isOver = false;
    // Grows as in doesNoHarm. The drawing is not restored between runs, so it can gather what
    // earlier ones have added.
    for (int notice = 1; !isOver; notice += 1 + notice / 6) {
      int countdown = notice;
      KvStaticRxObject<Listener> listener;
      listener.onNotice = [&] {
        // add() causes notices too, but by then the countdown is 0, so it does not call itself.
        if (countdown > 0 && --countdown == 0) add();
      };
      database->startUndoRecord();
      database->addReactor(&listener);
      operation.run();
      database->removeReactor(&listener);
      isOver = countdown > 0;
      KvDbAuditInfo audit;
      database->auditDatabase(&audit);
      EXPECT_EQ(audit.numErrors(), 0) << operation.name << ", notice " << notice;
    }
  }
}

TEST_F(Interference, aSaveIsTakenBackAlsoInObjectsWithoutUndoRecording) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  // A first save, so that what it adds is already part of the image.
  fileOf(drawing, {});
  const DrawingImage before(drawing);
  std::vector<KvDbObjectPtr> held;
  for (KvUInt64 handle = 1; handle < KvUInt64(drawing->handseed()); ++handle) {
    const KvDbObjectPtr object = drawing->getKvDbObjectId(handle).openObject(KvDb::kForWrite);
    if (object.isNull()) continue;
    object->disableUndoRecording(true);
    // The pointer stays in `held` during the save, so the object must not remain open for write.
    object->downgradeOpen();
    held.push_back(object);
  }
  // An old format, for which the save has to convert parts of the drawing. It must take that back
  // although the objects record nothing.
  fileOf(drawing, {KvDb::kDwg, KvDb::vAC15});
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing), isOfTheSave));
}

TEST_F(Interference, savingIsNoChangeOfTheUsers) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  const DrawingImage before(drawing);
  // Counts the ids that have an object in memory. A save may load or create some, but afterwards
  // the count must be the same.
  const auto numInMemory = [&] {
    int count = 0;
    for (KvHandleTreeIterator it(*kvdbGetHandleTree(drawing)); !it.done(); it.next())
      count += KvDbObjectId(it.getCurrentObjectId())->getObjectPtr() != nullptr;
    return count;
  };
  const int inMemory = numInMemory();
  int heard = 0;
  KvStaticRxObject<Listener> listener;
  KvStaticRxObject<TransactionListener> transactions;
  // Adds 1 for a notice outside the conversion and 0 for one within it, where the save may change
  // the drawing for its own use.
  listener.onNotice = [&] { heard += !drawing->isDatabaseConverting(); };
  // Tries to end and to abort whatever transaction is announced. The save must keep control of its
  // own; the assertion expected below shows that attempts were made and refused.
  transactions.onNotice = [&] { drawing->endTransaction(), drawing->abortTransaction(); };
  drawing->addReactor(&listener);
  drawing->addTransactionReactor(&transactions);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC15, KvDb::vAC18, KvDb::vAC24, KvDb::vAC32}) {
      // vAC12 is saved as DXF alone, which leaves nine of the ten combinations.
      if (type == KvDb::kDwg && version == KvDb::vAC12) continue;
      fileOf(drawing, {type, version});
      EXPECT_EQ(numInMemory(), inMemory) << "after saving version " << version;
      // Set back to 0 here, so a failure counts only the notices of the version it names.
      EXPECT_EQ(std::exchange(heard, 0), 0) << "notices of saving version " << version;
      EXPECT_GT(asserted("Invalid Execution."), 0);
      EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing), isOfTheSave));
    }
  drawing->removeReactor(&listener);
  drawing->removeTransactionReactor(&transactions);
}

} // namespace
