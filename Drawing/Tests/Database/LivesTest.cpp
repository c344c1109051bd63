// Drawings that end while they work, and objects that outlive them. The address sanitizer sees most of what can go
// wrong.
#include "DbDatabaseReactor.h"
#include "DbDictionaryWithDefault.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTable.h"
#include "DbObjectOverrule.h"
#include "DbTransactionReactor.h"
#include "DbXrecord.h"
#include "TestDrawing.h"
#include "Undo/DatabaseRecords.h"
#include "KvBinaryData.h"
#include <functional>

namespace {

#pragma GCC diagnostic ignored "-Wunused-parameter"
// Turns every notice named in the event list into one call of `hear`, for the drawing and its
// transactions alike. An event added to the list is covered without a change here.
struct Listener {
  // Must hold a function before a reactor is attached, as calling an empty std::function throws.
  std::function<void()> hear;
  struct OfDrawing : KvStaticRxObject<KvDbDatabaseReactor> {
    Listener* listener;
#define KV_DATABASE_EVENT(name, parameters, arguments)                                                                 \
  void name parameters override { listener->hear(); }
#include "DbDatabaseEvents.def"
  } ofDrawing;
  struct OfTransactions : KvStaticRxObject<KvDbTransactionReactor> {
    Listener* listener;
#define KV_TRANSACTION_EVENT(name, parameters, arguments)                                                              \
  void name parameters override { listener->hear(); }
#include "DbDatabaseEvents.def"
  } ofTransactions;
};

class Lives : public TestDrawing {
protected:
  // Undo and redo both need work to do. The first record holds the layers and the entry and can
  // still be undone; the second holds colour 3 and scale 4, and the undo at the end makes it the
  // step to redo.
  void makeDrawing() { // with a step to undo and one to redo
    database = services.createDatabase(true);
    // A raw pointer that keeps nothing alive: `database` is the holder, and releasing it is what
    // ends the drawing.
    drawing = database;
    database->startUndoRecord();
    a = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"a");
    b = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"b");
    names()->setAt(L"entry", KvDbXrecord::createObject());
    database->startUndoRecord();
    layer()->setColorIndex(3);
    database->setLTSCALE(4);
    database->undo();
  }
  KvDbDictionaryPtr names() const { return openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId()); }
  KvDbLayerTableRecordPtr layer() const { return openAs<KvDbLayerTableRecord>(a); }
  // Leaves the transaction open on purpose, so that flush, end and abort find changes to deal
  // with.
  void changeInTransaction() const {
    drawing->startTransaction();
    layer()->setColorIndex(5);
    drawing->setLTSCALE(6);
  }

  KvDbDatabase* drawing = nullptr; // as a host knows it that has its holder elsewhere
  KvDbObjectId a, b;
};

TEST_F(Lives, aReactorMayLetTheDrawingGoAtAnyNotice) {
  const struct {
    const char* name;
    std::function<void()> operation;
    bool isInTransaction = false;
  } cases[] = {
      {"variable", [&] { drawing->setLTSCALE(2); }},
      {"dimension variable", [&] { drawing->setDimasz(2); }},
      {"text size", [&] { drawing->setTEXTSIZE(9); }},
      {"coordinate system",
       [&] {
         kvdbSetUcsHeaderVars(drawing, {1, 2, 3}, KvGeVector3d::kXAxis, KvGeVector3d::kYAxis, {}, 0);
       }},
      {"undo", [&] { drawing->undo(); }},
      {"undoBack", [&] { drawing->undoBack(); }},
      {"redo", [&] { drawing->redo(); }},
      {"start", [&] { drawing->startTransaction(); }},
      {"flush", [&] { drawing->flushAllTransactedChanges(); }, true},
      {"end", [&] { drawing->endTransaction(); }, true},
      {"abort", [&] { drawing->abortTransaction(); }, true},
      {"swap", [&] { layer()->swapIdWith(b); }},
      {"swap in a transaction", [&] { layer()->swapIdWith(b); }, true},
      {"hand over", [&] { layer()->handOverTo(KvDbLayerTableRecord::createObject()); }},
      {"erase", [&] { (void)layer()->erase(); }},
      {"setter with an id", [&] { layer()->setLinetypeObjectId(drawing->getLinetypeContinuousId()); }},
      {"rename a record", [&] { layer()->setName(L"c"); }},
      {"add a record", [&] { addRecord<KvDbLayerTableRecord>(drawing->getLayerTableId(), L"c"); }},
      {"application", [&] { drawing->newRegApp(L"NEW"); }},
      {"setAt", [&] { names()->setAt(L"entry", KvDbXrecord::createObject()); }},
      {"remove", [&] { names()->remove(L"entry"); }},
      {"rename an entry", [&] { names()->setName(L"entry", L"other"); }},
      {"standard dictionary", [&] { drawing->getColorDictionaryId(true); }},
      {"xrecord", [&] { layer()->createXrecord(L"x"); }},
      {"description", [&] { layer()->setDescription(L"text"); }},
      {"bytes", [&] { (void)layer()->setBinaryData(L"x", KvBinaryData()); }},
  };
  // The drawing is let go at the first notice, then in a new round at the second, and so on until
  // a round hears fewer notices than `last`. With an operation of three notices, rounds 1 to 3
  // lose the drawing; in round 4 `heard` stays at 3, the operation runs to its end undisturbed,
  // and the loop stops. `heard` starts at 1 just to enter the loop.
  for (const auto& [name, operation, isInTransaction] : cases)
    for (int last = 1, heard = 1; heard >= last; ++last) {
      SCOPED_TRACE(testing::Message() << name << ", notice " << last);
      makeDrawing();
      if (isInTransaction) changeInTransaction();
      heard = 0;
      Listener listener;
      listener.ofDrawing.listener = listener.ofTransactions.listener = &listener;
      listener.hear = [&] {
        // Compares for equality so that the drawing is released once; notices that still arrive
        // afterwards are merely counted.
        if (++heard == last) database.release();
      };
      drawing->addReactor(&listener.ofDrawing);
      drawing->addTransactionReactor(&listener.ofTransactions);
      try {
        operation();
      } catch (const KvError& error) {
        // An operation may finish quietly or report that its drawing has gone, but no other error
        // is accepted.
        EXPECT_EQ(error.code(), eNoDatabase);
      }
      // In the last round the drawing is still alive and ends below. Notices of that must not
      // raise `heard`, or the loop would go on for another round.
      listener.hear = [] {};
      // The drawing has to end before `listener` leaves its scope, because the reactors inside it
      // are still attached.
      database.release();
    }
}

TEST_F(Lives, tablesAndDictionariesThatOutliveTheirDrawingAreEmpty) {
  for (const bool haveLeftBefore : {false, true}) {
    makeDrawing();
    const auto layers = openAs<KvDbLayerTable>(database->getLayerTableId());
    const auto linetypes = openAs<KvDbLinetypeTable>(database->getLinetypeTableId());
    const auto styles = openAs<KvDbDictionaryWithDefault>(database->getPlotStyleNameDictionaryId(true));
    const KvDbDictionaryPtr dictionary = names();
    const KvDbSymbolTableIteratorPtr records = layers->newIterator();
    const KvDbDictionaryIteratorPtr entries = dictionary->newIterator(KvRx::kDictSorted);
    if (haveLeftBefore) {
      // The table and the dictionary are replaced by empty successors first. They keep their
      // contents then, and lose them just when the drawing ends.
      layers->handOverTo(KvDbLayerTable::createObject());
      dictionary->handOverTo(KvDbDictionary::createObject());
      EXPECT_TRUE(layers->has(L"a") && dictionary->has(L"entry"));
    }
    database.release();
    EXPECT_FALSE(layers->has(L"a") || dictionary->has(L"entry"));
    EXPECT_TRUE(linetypes->getAt(L"ByLayer").isNull() && styles->defaultId().isNull());
    // An iterator may either be at its end or rest on an id that reports itself as erased; it must
    // not reach into the former drawing.
    EXPECT_TRUE(records->done() || records->getRecordId().isErased());
    EXPECT_TRUE(entries->objectId().isErased() && (haveLeftBefore || !entries->next()));
    // The two refuse with different codes: a table says eNoDatabase, a dictionary eNotInDatabase.
    EXPECT_EQ(errorCodeOf([&] { layers->add(KvDbLayerTableRecord::createObject()); }), eNoDatabase);
    EXPECT_EQ(errorCodeOf([&] { dictionary->setAt(L"new", KvDbXrecord::createObject()); }), eNotInDatabase);
  }
}

TEST_F(Lives, anOverruleMayLetTheDrawingGo) {
  struct Overrule : KvStaticRxObject<KvDbObjectOverrule> {
    bool isApplicable(const KvRxObject*) const override { return true; }
    KvResult open(KvDbObject*, KvDb::OpenMode) override { return hear(); }
    KvResult close(KvDbObject*) override { return hear(); }
    KvResult erase(KvDbObject*, bool) override { return hear(); }
    std::function<KvResult()> hear;
  } overrule;
  KvRxOverrule::addOverrule(KvDbLayerTableRecord::desc(), &overrule, KvRx::kObjectOverrule);
  for (const KvResult answer : {eOk, eNotApplicable})
    for (const bool isErased : {false, true})
      for (int last = 1; last <= 3; ++last) {
        makeDrawing();
        if (isErased) kvThrowIfFailed(layer()->erase());
        int heard = 0;
        // The comma releases the drawing first and then returns `answer`, so the caller has to
        // cope with either result about an object whose drawing has just ended.
        overrule.hear = [&] { return ++heard == last ? (database.release(), answer) : eOk; };
        // Switched on for the open, the erase and the close alone, so that the next round can
        // build its drawing without the counting.
        KvRxOverrule::s_bIsOverruling = true;
        // Opens erased objects as well, since half of the rounds begin with an erased layer and
        // bring it back.
        if (const KvDbObjectPtr object = a.openObject(KvDb::kForWrite, true); !object.isNull())
          (void)object->erase(!isErased);
        KvRxOverrule::s_bIsOverruling = false;
        EXPECT_TRUE(database.isNull());
      }
  // The overrule is a local object and the class is not, so it has to be removed before the test
  // returns.
  KvRxOverrule::removeOverrule(KvDbLayerTableRecord::desc(), &overrule, KvRx::kObjectOverrule);
}

} // namespace
