/*
 * Checks that the scale objects in a drawing's dictionary and the two collections of contexts made
 * from them, the plain one and that of the viewports, agree at all times. Tests change one side
 * through contexts, scale objects, undo, threads or files and then compare the names on each side,
 * usually along with the current scale CANNOSCALE. The Scales fixture gives access to both sides
 * of whatever drawing its database member holds; several tests exchange that drawing midway, which
 * redirects all its helpers. A loaded drawing has its list read on first use, so the first access
 * in such a test is itself part of the check.
 */
#include "DbAnnotationScale.h"
#include "DbDatabaseReactor.h"
#include "DbDictionary.h"
#include "DbDictionaryVar.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbScale.h"
#include "DbViewTable.h"
#include "DbXrecord.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "Files.h"
#include "Growth.h"
#include "KvThreads.h"
#include "SaveAndLoad.h"
#include "TestDrawing.h"
#include <latch>
#include <random>
#include <set>
#include <thread>

namespace {

using Names = std::vector<std::string>;

// Name and value are independent: a scale called "1:2" made here has 3 drawing units unless told
// otherwise. Tests use this to see whether an existing scale of that name was kept or overwritten.
template<class Context = KvDbAnnotationScale> KvDbAnnotationScalePtr newScale(const KvString& name, double units = 3) {
  const KvDbAnnotationScalePtr scale = Context::createObject();
  EXPECT_EQ(scale->setName(name), eOk);
  EXPECT_EQ(scale->setDrawingUnits(units), eOk);
  return scale;
}

// Keeps the order of the iterator and does not sort. Comparing with listed() therefore also checks
// that a collection is ordered by name and has no duplicates.
Names namesIn(const KvDbObjectContextCollection* collection) {
  Names names;
  for (const auto it = collection->newIterator(); !it->done(); it->next()) {
    names.push_back(it->getContext()->getName().toUtf8());
    EXPECT_EQ(it->getContext()->collectionName(), collection->name());
  }
  return names;
}

// Starts with a new metric drawing. The helpers look everything up again on each call, so they
// follow when a test assigns another drawing to database.
struct Scales : TestDrawing {
  Scales() : TestDrawing(KvDb::kMetric) {}
  KvDbAnnotationScaleCollection* plain() {
    return KvDbAnnotationScaleCollection::cast(
        database->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION));
  }
  KvDbObjectContextCollection* ofViewports() {
    return database->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALE_VIEW_COLLECTION);
  }
  // Passes false so that a missing list is not created by merely looking at it.
  KvDbDictionaryPtr list(KvDb::OpenMode mode = KvDb::kForRead) {
    return database->getScaleListDictionaryId(false).safeOpenObject(mode);
  }
  KvDbAnnotationScalePtr context(const KvString& name) { return plain()->getContext(name); }
  KvDbScalePtr object(const KvString& name) { return openAs<KvDbScale>(kvdbFindScale(database, name)); }
  std::string current() { return database->getCANNOSCALE()->getName().toUtf8(); }
  // Reads the dictionary directly, without the collections, and is thus the independent side of
  // each comparison. The set sorts the names and merges equal ones; entries that are not scales
  // are skipped.
  Names listed(bool onlyUnitScales = false) {
    std::set<std::string> names;
    const KvDbDictionaryPtr scales = list();
    for (KvDbDictionaryIterator& entry : *scales)
      if (const KvDbScalePtr scale = KvDbScale::cast(entry.getObject()); !scale.isNull())
        if (!onlyUnitScales || scale->isUnitScale()) names.insert(scale->scaleName().toUtf8());
    return {names.begin(), names.end()};
  }

  // A drawing as it is after loading: the scale objects exist, but the list has not been read yet.
  void loadDrawingWith(std::initializer_list<const KvChar*> names, const KvChar* saved = nullptr) {
    // Created without the default contents, so the dictionaries have to be made by hand before
    // anything can be listed in them.
    database = services.createDatabase(false);
    KvDbDrawingDictionaries::of(database).createNamedObjectsDictionary();
    const auto root = openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId());
    const KvDbDictionaryPtr scales = KvDbDictionary::createObject(), variables = KvDbDictionary::createObject();
    root->setAt(ACAD_SCALELIST, scales);
    for (const KvChar* name : names) {
      const KvDbScalePtr scale = KvDbScale::createObject();
      scale->setScaleName(name);
      // The key "*A" is used for each entry and gets a unique one in its place. Several scales can
      // therefore have the same name, because the name is stored in the object and not taken from
      // the key.
      scales->setAt(L"*A", scale);
    }
    if (!saved) return;
    // An entry that is no scale, which readers of the list have to pass over.
    scales->setAt(L"*A", KvDbXrecord::createObject());
    root->setAt(L"AcDbVariableDictionary", variables);
    const KvDbDictionaryVarPtr variable = KvDbDictionaryVar::createObject();
    variable->setValue(saved);
    variables->setAt(L"CANNOSCALE", variable);
  }
};

TEST_F(Scales, ofANewDrawingAreTheUsualOnes) {
  // Ordered as text and not by value: "1:100" comes before "1:16", and "1:16" before "1:2".
  EXPECT_EQ(namesIn(plain()), (Names{"100:1", "10:1", "1:1", "1:10", "1:100", "1:16", "1:2", "1:20", "1:30", "1:4",
                                     "1:40", "1:5", "1:50", "1:8", "2:1", "4:1", "8:1"}));
  for (const std::string& name : listed()) {
    double paper = 0, drawn = 0, scale = 0;
    // The expected value is calculated from the name, for example 1 / 50 = 0.02 for "1:50". An
    // exact comparison is possible because the same division is done on both sides.
    ASSERT_EQ(std::sscanf(name.c_str(), "%lf:%lf", &paper, &drawn), 2);
    EXPECT_EQ(context(KvString::fromUtf8(name))->getScale(scale), eOk);
    EXPECT_EQ(scale, paper / drawn) << name;
  }
  for (const KvDb::MeasurementValue measurement : {KvDb::kMetric, KvDb::kEnglish}) {
    database = services.createDatabase(true, measurement);
    EXPECT_EQ(listed().size(), 17u);
    EXPECT_EQ(namesIn(ofViewports()), listed());
    EXPECT_EQ(listed(true), Names{"1:1"});
    EXPECT_EQ(current(), "1:1");
    // The lists of both kinds of drawing show 17 names, so the count cannot tell them apart, but
    // this key can.
    EXPECT_EQ(list()->has(L"B0"), measurement == KvDb::kMetric);
  }
  // Relies on the loop ending with the English drawing. A quarter inch stands for one foot, which
  // is 12 inches.
  EXPECT_EQ(object(L"1/4\" = 1'-0\"")->scale(), 0.25 / 12);
}

TEST_F(Scales, ofALoadedDrawingAreReadOnFirstUse) {
  loadDrawingWith({L"b", L"1:1", L"c"}, L"c");
  EXPECT_EQ(current(), "c");
  // A saved name that is not in the list falls back to "1:1".
  loadDrawingWith({L"b", L"1:1"}, L"gone");
  EXPECT_EQ(current(), "1:1");
  loadDrawingWith({L"b", L"a", L"b"});
  // Adding has to read the list first; otherwise the collection would hold just the new scale.
  EXPECT_EQ(plain()->addContext(newScale(L"c")), eOk);
  // Neither a saved name nor "1:1" exists, so the first scale by name is taken, although "b" comes
  // first in the list.
  EXPECT_EQ(current(), "a");
  EXPECT_EQ(plain()->removeContext(L"b"), eOk); // the other scale with this name remains
  EXPECT_EQ(namesIn(ofViewports()), (Names{"a", "b", "c"}));
  // An empty list is filled with the usual scales.
  loadDrawingWith({});
  EXPECT_EQ(current(), "1:1");
  EXPECT_EQ(namesIn(plain()).size(), 17u);
}

TEST_F(Scales, areReadOnceWhenThreadsAskTogether) {
  loadDrawingWith({L"a", L"b", L"c"}, L"b");
  database->setMultiThreadedMode(KvDb::kMTRendering);
  kvThreadsStart(3);
  // Lets the three threads go at the same moment, so that they compete for the first reading.
  // Without it the first might finish before the last has started.
  std::latch start(3);
  std::vector<std::jthread> readers;
  for (int i = 0; i < 3; ++i)
    readers.emplace_back([&] {
      start.arrive_and_wait();
      EXPECT_EQ(ofViewports()->currentContext(nullptr)->getName(), L"b");
      EXPECT_EQ(namesIn(plain()), (Names{"a", "b", "c"}));
    });
  // Destroying a jthread joins it. This has to happen before the threads are signed off and the
  // drawing returns to single-threaded mode.
  readers.clear();
  kvThreadsStop(3);
  database->setMultiThreadedMode(KvDb::kSTMode);
}

TEST_F(Scales, aProxyInTheListIsAnErrorUnlessTheDrawingIsRecovered) {
  loadDrawingWith({L"a"});
  const KvDbObjectId proxy = list(KvDb::kForWrite)->setAt(L"*A", KvDbXrecord::createObject());
  // Marks the record as a proxy, which might be a scale that cannot be read. It is therefore not
  // skipped like an ordinary foreign entry.
  KvDbSystemInternals::getImpl(openAs(proxy))->setAProxy(true);
  EXPECT_THROW(database->getCANNOSCALE(), KvError);
  KvDbAuditInfo audit;
  audit.setFixErrors(true);
  // The same request now succeeds although it failed before, so a failed reading must not be
  // remembered as finished.
  KvDbDatabaseState::getImpl(database)->setRecoverInfo(&audit);
  EXPECT_EQ(current(), "a");
  // The audit object is local, so the drawing must let go of it before the test ends.
  KvDbDatabaseState::getImpl(database)->setRecoverInfo(nullptr);
  EXPECT_TRUE(proxy.isErased() && audit.numFixes() == 1);
}

TEST_F(Scales, areNotReplacedWhenTheirListCannotBeOpened) {
  // A list that exists but refuses each attempt to open it.
  struct Refusal : KvDbDictionary {
    KvResult subOpen(KvDb::OpenMode) override { return eInvalidInput; }
  };
  const KvDbObjectId id = openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())
                              ->setAt(ACAD_SCALELIST, KvDbNewObject<Refusal>::createObject());
  // Asking with true normally creates a missing list. One that cannot be opened is not missing:
  // replacing it would lose its scales, so an exception is thrown and the entry stays.
  EXPECT_THROW(database->getScaleListDictionaryId(true), KvError);
  EXPECT_EQ(database->getScaleListDictionaryId(false), id);
}

TEST_F(Scales, comeBackAloneWhenEmptyingTheListIsUndone) {
  database->setCANNOSCALE(context(L"1:50"));
  const KvDbObjectId first = kvdbFindScale(database, L"1:2");
  database->startUndoRecord();
  // listed() is evaluated once, before the loop starts, so erasing does not disturb it.
  for (const std::string& name : listed()) EXPECT_EQ(object(KvString::fromUtf8(name))->erase(), eOk);
  // The emptied list was filled with the usual scales again, hence the same name with another id.
  EXPECT_NE(kvdbFindScale(database, L"1:2"), first);
  EXPECT_EQ(namesIn(plain()).size(), 17u);
  database->undo();
  // Neither locking nor unlocking is supported. The argument has 3 drawing units, so the check for
  // 2 below also shows that it left no trace.
  EXPECT_TRUE(plain()->lockContext(newScale(L"1:2")) == eNotApplicable && plain()->unlockContext() == eNotApplicable);
  // 17 and not 34: undo has to remove the scales that were filled in as well as bring the erased
  // ones back.
  EXPECT_EQ(list()->numEntries(), 17u);
  EXPECT_EQ(kvdbFindScale(database, L"1:2"), first);
  EXPECT_EQ(context(L"1:2")->getDrawingUnits(), 2);
  EXPECT_EQ(current(), "1:50");
}

TEST_F(Scales, contextsKeepTheirValuesUntilTheyStandForAnObject) {
  // The units are accepted, but the ratio they lead to cannot be used, so getScale reports an
  // error instead of returning it.
  const KvDbAnnotationScalePtr scale = newScale(L"1:3", 1e-11);
  double ratio = 7;
  EXPECT_EQ(scale->getScale(ratio), eBadConversion);
  for (const double units : {0., -2., HUGE_VAL, std::nan("")}) EXPECT_EQ(scale->setPaperUnits(units), eInvalidInput);
  // Temporary and with the id 0: the context does not stand for an object of a drawing yet.
  EXPECT_TRUE(scale->getIsTemporaryScale() && scale->matchScaleId(0));
  ASSERT_EQ(plain()->addContext(scale), eOk);
  // The collection holds the very context that was added and not a copy. From here on its setters
  // write to the scale object, which the check of 4 drawing units confirms.
  EXPECT_EQ(context(L"1:3"), scale);
  EXPECT_FALSE(scale->getIsTemporaryScale());
  EXPECT_EQ(scale->setDrawingUnits(4), eOk);
  EXPECT_EQ(object(L"1:3")->drawingUnits(), 4);

  // Copying from a context that stands for an object takes over the link, so the copy matches the
  // id used in the other collection as well. Copying from the scale object itself takes just the
  // values and leaves the id at 0.
  const KvDbAnnotationScalePtr same = newScale(L"x"), loose = newScale(L"y");
  same->copyFrom(scale);
  loose->copyFrom(object(L"1:3"));
  EXPECT_TRUE(same->matchScaleId(ofViewports()->getContext(L"1:3")->uniqueIdentifier()));
  EXPECT_TRUE(loose->matchScaleId(0) && loose->getName() == L"1:3" && loose->getDrawingUnits() == 4);

  EXPECT_EQ(plain()->removeContext(L"1:3"), eOk);
  // With the object gone, its units cannot be read any more. The ratio is still known, 1 / 4 =
  // 0.25, and adding the context again brings back the 4 drawing units.
  EXPECT_THROW(scale->getPaperUnits(), KvError);
  EXPECT_TRUE(scale->getScale(ratio) == eOk && ratio == 0.25);
  EXPECT_EQ(plain()->addContext(scale), eOk);
  EXPECT_EQ(context(L"1:3")->getDrawingUnits(), 4);
}

TEST_F(Scales, goToAnotherDrawingAsCopiesAndOutliveTheirOwn) {
  // Puts an English drawing in the fixture's place and keeps the first one as the source, so
  // plain() and context() refer to the destination from here on.
  KvDbDatabasePtr source = std::exchange(database, services.createDatabase(true, KvDb::kEnglish));
  const KvDbObjectContextCollectionPtr ofSource =
      source->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION);
  const KvDbAnnotationScalePtr scale = ofSource->getContext(L"1:50");
  const auto iterator = ofSource->newIterator();
  // A foreign context is refused while the destination has no scale of that name. Once a copy has
  // been added the same call works, and selects the drawing's own "1:50".
  EXPECT_EQ(errorCodeOf([&] { database->setCANNOSCALE(scale); }), eDifferentDatabase);
  EXPECT_EQ(plain()->addContext(scale), eOk);
  database->setCANNOSCALE(scale);
  EXPECT_EQ(database->getCANNOSCALE(), context(L"1:50"));
  // Changing the copy to 51 must leave the original at 50, so the two share nothing.
  EXPECT_EQ(context(L"1:50")->setDrawingUnits(51), eOk);
  EXPECT_EQ(scale->getDrawingUnits(), 50);
  // The context, the iterator and the collection are all still held while their drawing goes away.
  // The context keeps its values, the iterator simply reaches its end, and the collection throws.
  source.release();
  EXPECT_EQ(scale->getDrawingUnits(), 50);
  EXPECT_TRUE(iterator->next() && iterator->done());
  EXPECT_THROW(ofSource->currentContext(nullptr), KvError);
}

TEST_F(Scales, collectionsRefuseWhatTheyCannotDo) {
  EXPECT_EQ(plain()->addContext(nullptr), eInvalidInput);
  EXPECT_EQ(plain()->addContext(newScale(L"")), eInvalidInput);
  // The viewports' collection takes contexts of its own kind; this one was made for the plain
  // collection.
  EXPECT_EQ(ofViewports()->addContext(newScale(L"1:3")), eInvalidInput);
  // The name exists, which is no error. The count of 17 further down shows that no second entry
  // was made.
  EXPECT_EQ(plain()->addContext(newScale(L"1:2")), eOk);
  EXPECT_EQ(plain()->setCurrentContext(newScale(L"1:3")), eKeyNotFound);
  database->setCANNOSCALE(context(L"1:2"));
  // The context is not part of the drawing; its name alone decides which scale becomes current.
  EXPECT_EQ(plain()->setCurrentContext(newScale(L"1:4")), eOk);
  // "1:2" is the current scale of the drawing and "1:4" that of the plain collection. They and
  // "1:1" are protected whether model or paper space is active.
  for (const bool isInModel : {false, true}) {
    database->setTILEMODE(isInModel);
    for (const KvChar* name : {L"1:1", L"1:2", L"1:4"}) EXPECT_EQ(plain()->removeContext(name), eScaleInUse);
  }
  EXPECT_EQ(plain()->removeContext(L"1:3"), eKeyNotFound);
  // Three ways for renaming to fail: an empty new name, a new name that is taken, and an old name
  // that does not exist.
  EXPECT_EQ(kvdbChangeNameRuntimeScale(plain(), L"1:2", L""), eInvalidInput);
  EXPECT_EQ(kvdbChangeNameRuntimeScale(plain(), L"1:2", L"1:4"), eDuplicateKey);
  EXPECT_EQ(kvdbChangeNameRuntimeScale(plain(), L"1:3", L"x"), eKeyNotFound);
  EXPECT_EQ(list()->numEntries(), 17u);

  const KvDbObjectContextManagerPtr manager = database->objectContextManager();
  EXPECT_EQ(manager->registerContextCollection(L"", plain()), eInvalidInput);
  EXPECT_EQ(manager->registerContextCollection(KVDB_ANNOTATIONSCALES_COLLECTION, ofViewports()), eOk);
  EXPECT_NE(plain(), nullptr);
  EXPECT_EQ(manager->unregisterContextCollection(KVDB_ANNOTATIONSCALES_COLLECTION), eOk);
  EXPECT_EQ(manager->unregisterContextCollection(KVDB_ANNOTATIONSCALES_COLLECTION), eKeyNotFound);
}

TEST_F(Scales, eachCollectionHasACurrentOneOfItsOwn) {
  // Gives the current scales in the order drawing, plain collection, viewports' collection.
  const auto currents = [&] {
    EXPECT_EQ(ofViewports()->currentContext(nullptr)->collectionName(), ofViewports()->name());
    return Names{current(), plain()->currentContext(nullptr)->getName().toUtf8(),
                 ofViewports()->currentContext(nullptr)->getName().toUtf8()};
  };
  EXPECT_EQ(currents(), (Names{"1:1", "1:1", "1:1"}));
  // Changes the plain collection alone. Setting CANNOSCALE afterwards overrides this choice, as
  // the first two entries are then equal again.
  EXPECT_EQ(plain()->setCurrentContext(context(L"1:4")), eOk);
  EXPECT_EQ(currents(), (Names{"1:1", "1:4", "1:1"}));
  database->setCANNOSCALE(context(L"1:2"));
  EXPECT_EQ(ofViewports()->setCurrentContext(context(L"1:8")), eOk);
  EXPECT_EQ(currents(), (Names{"1:2", "1:2", "1:8"}));
  database->startUndoRecord();
  // A collection whose own choice disappears follows the drawing, here to "1:2". When that is
  // erased too, all of them end at "1:1".
  EXPECT_EQ(object(L"1:8")->erase(), eOk);
  EXPECT_EQ(currents(), (Names{"1:2", "1:2", "1:2"}));
  EXPECT_EQ(object(L"1:2")->erase(), eOk);
  EXPECT_EQ(currents(), (Names{"1:1", "1:1", "1:1"}));
  // Undo has to restore the separate choices along with the erased scales.
  database->undo();
  EXPECT_EQ(currents(), (Names{"1:2", "1:2", "1:8"}));
}

TEST_F(Scales, exactlyOneIsTheUnitScale) {
  // Covers a new name, an existing one, the same one twice, and the return to the first. Each time
  // the previous unit scale has to lose its mark.
  for (const char* name : {"1:3", "1:2", "1:2", "1:1"}) {
    kvdbAddUnitScale(plain(), newScale(KvString::fromUtf8(name)));
    EXPECT_EQ(listed(true), Names{name});
  }
  // The failure must come before the old mark is removed; otherwise the drawing would be left
  // without a unit scale.
  EXPECT_THROW(kvdbAddUnitScale(plain(), newScale(L"")), KvError);
  EXPECT_EQ(listed(true), Names{"1:1"});
}

TEST_F(Scales, proposeNamesThatAreFree) {
  const KvDbScalePtr own = KvDbScale::createObject();
  own->setScaleName(L"1:1(1)");
  // The dictionary is changed directly, so the collections have to be told about the new entry.
  kvdbAddRuntimeScale(plain(), list(KvDb::kForWrite)->setAt(L"OWN", own));
  EXPECT_EQ(namesIn(ofViewports()), listed());
  KvString name;
  // With true the number is put in parentheses. "1:1(1)" is taken by the scale above, so the next
  // free name is "1:1(2)"; the form with an underscore has no such conflict and starts at 1.
  EXPECT_TRUE(KvDbScale::nameExists(L"1:1", true, &name, database) && name == L"1:1(2)");
  EXPECT_TRUE(KvDbScale::nameExists(L"1:1", false, &name, database) && name == L"1:1_1");
  EXPECT_TRUE(!KvDbScale::nameExists(L"1:3", true, &name, database) && name == L"1:3");
}

TEST_F(Scales, listAndCollectionsAgreeThroughRandomWork) {
  // A fixed seed, so a failing step can be reproduced.
  std::mt19937 random(22);
  // Compares the list with both collections and returns the names followed by the current scale,
  // which is enough to recognize a state again after undo or redo.
  const auto state = [&] {
    Names names = listed();
    EXPECT_EQ(namesIn(plain()), names);
    EXPECT_EQ(namesIn(ofViewports()), names);
    names.push_back(current());
    return names;
  };
  // Gives the nine names "1:2" to "1:10". So few names make duplicates, renaming to a taken name
  // and repeated erasing frequent.
  const auto anyName = [&] { return KvString().format(L"1:%d", int(2 + random() % 9)); };
  std::vector<KvDbObjectId> erased;
  // Does one random change. Errors of the collections are ignored, since refusing is a valid
  // outcome; what counts is that the sides still agree. Actions from 3 on need an existing scale,
  // so they end early without one.
  const auto work = [&] {
    const KvString name = anyName(), other = anyName();
    const int what = random() % 8;
    if (what == 0) (void)plain()->addContext(newScale(name));
    if (what == 1) (void)ofViewports()->addContext(newScale<KvDbAnnotationScaleView>(name));
    // Opened even though it is erased, and then brought back behind the collections' back. The id
    // stays in the vector, so it may be tried again later when it is no longer erased.
    if (what == 2 && !erased.empty())
      if (const KvDbObjectPtr back = erased.back().openObject(KvDb::kForWrite, true); !back.isNull())
        kvThrowIfFailed(back->erase(false));
    if (!plain()->hasContext(name)) return;
    if (what == 3) (void)plain()->removeContext(name);
    if (what == 4) (void)kvdbChangeNameRuntimeScale(plain(), name, other);
    if (what == 5) database->setCANNOSCALE(context(name));
    if (what < 6) return;
    const KvDbScalePtr scale = object(name);
    if (what == 6) return erased.push_back(scale->objectId()), void(scale->erase());
    scale->setPaperUnits(2); // takes an undo image, which then also contains the name
    database->setCANNOSCALE(context(name));
    scale->setScaleName(other);
    database->setCANNOSCALE(context(L"1:1"));
  };
  // states[at] is the expected state now; later entries are those that redo can reach.
  std::vector<Names> states{state()};
  size_t at = 0;
  for (int i = 0; i < 500 && !HasFailure(); ++i) {
    const int what = random() % 8;
    if (what < 2 && at > 0) {
      database->undo();
      --at;
    } else if (what == 2 && at + 1 < states.size()) {
      database->redo();
      ++at;
    } else {
      // Also reached when undo or redo was drawn but is not possible.
      database->startUndoRecord();
      database->setUSERR1(i + 1); // so that no step is empty
      work();
      work();
      // New work makes redo impossible, so the later states are dropped. With at = 2 of five
      // states, at becomes 3, the states 0 to 2 remain, and the new one is added at index 3.
      states.resize(++at);
      states.push_back(state());
      // Work in an aborted transaction must leave no trace in the list or the collections; the
      // check after the branches would show it.
      database->startTransaction();
      work();
      database->abortTransaction();
    }
    EXPECT_EQ(state(), states[at]) << "step " << i;
  }
}

TEST_F(Scales, comeInThousands) {
  // The names are all different, so each round really adds a scale, and the growing list must not
  // make the later additions ever slower.
  EXPECT_TRUE(isNotQuadratic(4000, [&](int count) {
    database = services.createDatabase();
    for (int i = 0; i < count; ++i) EXPECT_EQ(plain()->addContext(newScale(KvString().format(L"1:50_%d", i))), eOk);
  }));
}

// --- CANNOSCALE

struct ScaleListener : KvStaticRxObject<KvDbAnnotationScaleReactor> {
  // Registering returns whether the listener was known before, so false is expected for a new one.
  explicit ScaleListener(std::function<void(const KvDbAnnotationScale*, bool)> heard) : hear(std::move(heard)) {
    EXPECT_FALSE(kvdbAddAnnotationScaleReactor(this));
  }
  // The result is ignored, because a test may already have removed the listener.
  ~ScaleListener() override { kvdbRemoveAnnotationScaleReactor(this); }
  void annotationScaleChanged(const KvDbDatabase*, const KvDbViewport*, const KvDbAnnotationScale* scale,
                              bool initializing) override {
    hear(scale, initializing);
  }
  std::function<void(const KvDbAnnotationScale*, bool)> hear;
};

TEST_F(Scales, aNewCurrentOneIsAnnouncedAndUndone) {
  struct Notices : KvStaticRxObject<KvDbDatabaseReactor> {
    void headerSysVar_CANNOSCALE_WillChange(const KvDbDatabase*) override { heard.push_back("will"); }
    void headerSysVar_CANNOSCALE_Changed(const KvDbDatabase*) override { heard.push_back("has"); }
    Names heard;
  } notices;
  // Writes to the same vector as the database reactor, so that the order between both kinds of
  // notice can be checked.
  const ScaleListener listener([&](const KvDbAnnotationScale* scale, bool initializing) {
    notices.heard.push_back(scale->getName().toUtf8() + (initializing ? " first" : ""));
  });
  loadDrawingWith({L"a", L"b"});
  // Turns undo recording on for this drawing, which the undo step below needs.
  database->disableUndoRecording(false);
  database->addReactor(&notices);
  database->setCANNOSCALE(context(L"b"));
  // Choosing the scale that is already current gives no notice, and neither does the failing call
  // after it.
  database->setCANNOSCALE(newScale(L"b"));
  EXPECT_EQ(errorCodeOf([&] { database->setCANNOSCALE(newScale(L"not listed")); }), eKeyNotFound);
  database->startUndoRecord();
  database->setCANNOSCALE(context(L"a"));
  database->undo();
  database->removeReactor(&notices);
  // Three changes with three entries each: setting "b", which is marked as the first, setting "a",
  // and its undo, which is announced just like a change.
  EXPECT_EQ(notices.heard, (Names{"will", "b first", "has", "will", "a", "has", "will", "b", "has"}));
  EXPECT_EQ(database->getCANNOSCALE(), context(L"b"));
}

TEST_F(Scales, reactorsHearInTheirOrderUntilOneThrows) {
  std::string heard;
  ScaleListener throwing([&](auto...) { heard += 't', throw KvError(eInvalidInput); });
  ScaleListener removed([&](auto...) { heard += 'r'; });
  const ScaleListener removing([&](auto...) { heard += 'x', kvdbRemoveAnnotationScaleReactor(&removed); });
  // Both are known already, hence true, and adding them again moves them to the end. The order is
  // now removing, removed, throwing, and then late.
  EXPECT_TRUE(kvdbAddAnnotationScaleReactor(&removed) && kvdbAddAnnotationScaleReactor(&throwing));
  const ScaleListener late([&](auto...) { heard += 'l'; });
  database->setCANNOSCALE(context(L"1:2"));
  // "x" removes the next listener before its turn, so there is no "r". "t" throws, which ends the
  // round before "l". The exception does not leave setCANNOSCALE, and the new scale stays set.
  EXPECT_EQ(heard, "xt");
  EXPECT_EQ(current(), "1:2");
  EXPECT_TRUE(kvdbRemoveAnnotationScaleReactor(&removed));
}

TEST_F(Scales, aViewHasItsOwnOrTheUnitScale) {
  const auto view = openAs<KvDbViewTableRecord>(addRecord<KvDbViewTableRecord>(database->getViewTableId(), L"Plan"));
  database->setCANNOSCALE(context(L"1:4"));
  // The view has no scale yet and gives the unit scale, not the current "1:4".
  EXPECT_EQ(view->annotationScale(), context(L"1:1"));
  // The name exists in the drawing, but a view needs a context that stands for an object, whereas
  // a name is enough for setting the current scale.
  EXPECT_EQ(view->setAnnotationScale(newScale(L"1:2")), eInvalidInput);
  EXPECT_EQ(view->setAnnotationScale(context(L"1:2")), eOk);
  // The view refers to the object and not to its name, so it follows the renaming.
  EXPECT_EQ(context(L"1:2")->setName(L"half"), eOk);
  EXPECT_EQ(view->annotationScale(), context(L"half"));
  EXPECT_EQ(plain()->removeContext(L"half"), eOk);
  EXPECT_EQ(view->annotationScale(), context(L"1:1"));
  // Without a scale of its own and without a unit scale, the view takes the current one.
  EXPECT_EQ(object(L"1:1")->erase(), eOk);
  EXPECT_EQ(view->annotationScale(), context(L"1:4"));
}

// --- files

TEST_F(Scales, passThroughEveryFiler) {
  const KvDbScalePtr scale = object(L"1:50");
  // Not the usual value for this scale, so losing it on the way would be noticed.
  scale->setIsUnitScale(true);
  for (const Way& way : kAllWays) EXPECT_TRUE(sameObjects(scale, roundTrip(scale, way))) << way;
  scale->setIsTemporaryScale(true);
  // The undo filer has to keep the temporary mark, since undo must restore the object exactly.
  // Files drop it, as the loop below checks.
  EXPECT_TRUE(roundTrip(scale, {Via::kUndo})->isTemporaryScale());
  for (const Via via : {Via::kDwg, Via::kDxf})
    for (const KvDb::DwgVersion version : kFileVersions) {
      // Leaves out the versions that are not expected to hold scales: up to vAC12 for DWG and up
      // to vAC14 for DXF.
      if (version <= (via == Via::kDwg ? KvDb::vAC12 : KvDb::vAC14)) continue;
      const KvDbScalePtr loaded = saveAndLoad(object(L"1:50"), {via, version});
      EXPECT_TRUE(loaded->drawingUnits() == 50 && loaded->isUnitScale() && !loaded->isTemporaryScale());
      EXPECT_EQ(namesIn(plain()), listed());
    }
}

TEST_F(Scales, comeBackFromFilesThatHaveAPlaceForThem) {
  // One added and one removed keeps the number at 17 but makes the names differ from the usual
  // ones. The names, not the count, then tell whether the scales came from the file.
  EXPECT_EQ(plain()->addContext(newScale(L"1:3")), eOk);
  EXPECT_EQ(plain()->removeContext(L"1:2"), eOk);
  database->setCANNOSCALE(context(L"1:3"));
  const Names own = listed();
  // The fixture's drawing is exchanged in each round, so the original is kept here and put back.
  const KvDbDatabasePtr saved = database;
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC15, KvDb::vAC21, KvDb::vAC32}) {
      if (type == KvDb::kDwg && (version == KvDb::vAC12 || version == KvDb::vAC21)) continue;
      SCOPED_TRACE(testing::Message() << type << ' ' << version);
      database = throughFile(saved, {type, version});
      const Names read = namesIn(ofViewports());
      EXPECT_EQ(read, listed());
      // In vAC12 there is no place for scales. The loaded drawing then gets the usual ones and
      // "1:1" as current.
      EXPECT_EQ(read == own, version != KvDb::vAC12);
      EXPECT_EQ(read.size(), 17u);
      EXPECT_EQ(current(), version == KvDb::vAC12 ? "1:1" : "1:3");
      // Saving to an old version must not change the drawing in memory, neither its scales nor its
      // current one.
      database = saved;
      EXPECT_EQ(current(), "1:3");
      EXPECT_EQ(namesIn(plain()), own);
    }
}

TEST_F(Scales, leaveADrawingThatIsSavedWithoutAPlaceForThem) {
  database->setCANNOSCALE(context(L"1:50"));
  const KvDbObjectId id = kvdbFindScale(database, L"1:50");
  for (const auto& [version, keepsRoundTrip] : {std::pair{KvDb::vAC12, true}, {KvDb::vAC14, false}}) {
    services.setSAVEROUNDTRIP(keepsRoundTrip);
    database->startUndoRecord();
    // Converting to a version without scales erases them, with or without round trip data.
    ways::convert({id}, {Via::kDwg, version});
    EXPECT_TRUE(id.isErased());
    // The erased current scale has to come back as the current one, and the collections have to
    // notice its return.
    database->undo();
    EXPECT_EQ(current(), "1:50");
    EXPECT_EQ(namesIn(plain()), listed());
  }
}

} // namespace
