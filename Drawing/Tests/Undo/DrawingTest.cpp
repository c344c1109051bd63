// Random work on a whole drawing: layers, dictionaries, xrecords, extended data and settings change together. Undo,
// redo and aborted transactions must lead to every state again, byte by byte.
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbDxfFiler.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbObjectName.h"
#include "DbObjectReactor.h"
#include "DbXrecord.h"
#include "ResBuf.h"
#include "UndoHost.h"
#include "Variables/VariableChange.h"
#include "Undo/DbUndoObjFiler.h"
#include "DbDatabaseReactor.h"
#include "VariablesByName.h"
#include "Paging/DbPager.h"
#include "Files.h"
#include "ShortMemory.h"
#include "UndoSteps.h"
#include <map>
#include <random>

namespace {

using State = std::map<KvUInt64, std::vector<KvUInt8>>; // by handle; of the database: its settings

// Passes for a copy filer by default, so objects write what a copy would get. contents() switches
// it to kUndoFiler for the settings of the database.
struct Contents : KvDbUndoObjFiler { // without what only undo keeps
  using KvDbUndoObjFiler::KvDbUndoObjFiler;
  KvDbFiler::FilerType filerType() const override { return type; }
  KvDbFiler::FilerType type = KvDbFiler::kCopyFiler;
};

#pragma GCC diagnostic ignored "-Wunused-parameter"
// The .def file expands to one override per event, and each adds its own name. After a save, an
// empty `heard` means that no notice came outside the conversion; otherwise the failed EXPECT_EQ
// shows which did.
struct ChangeCounter : KvDbDatabaseReactor {
  std::string heard; // what is no part of a save
#define KV_DATABASE_EVENT(name, parameters, arguments)                                                                 \
  void name parameters override {                                                                                      \
    if (!db->isDatabaseConverting()) heard += #name " ";                                                               \
  }
#include "DbDatabaseEvents.def"
};

class RandomDrawing : public UndoHost, public testing::WithParamInterface<std::tuple<unsigned, bool>> {
protected:
  RandomDrawing() {
    services.stepsKept = 1000;
    services.pages = PagesInMemory::create();
    database = services.createDatabase(true);
    KvDbDrawingPages::of(database).initializePaging();
    database->newRegApp(L"TEST");
    database->addReactor(&reactor);
    for (const auto& [name, entry] : allVariables()) {
      const KvResBufPtr value = database->getSysVar(name); // what looking makes is no part of any step
      if (entry->hook) entry->hook(database, value, KvSysVarInfo::kOutward);
      if (entry->setter) settable.push_back(name);
    }
  }
  // `reactor` is a member of this class and is destroyed before the database in the base class, so
  // the database must let go of it here.
  ~RandomDrawing() override {
    database->removeReactor(&reactor);
    asserted("Invalid Execution."); // the first refusal in a process
  }
  // `n` must not be 0. Each call takes one number from `random`, so adding or removing a call
  // shifts all later choices of a seed.
  size_t pick(size_t n) { return random() % n; }
  bool oneIn(size_t n) { return pick(n) == 0; }
  // Just nine names, n0 to n8, so that they often meet: setAt() then replaces an entry, and
  // remove() or setName() finds one.
  KvString name() { return KvString().format(L"n%d", static_cast<int>(pick(9))); }
  KvInt16 number() { return static_cast<KvInt16>(1 + pick(200)); }

  // --- the drawing as it is
  void writeSettings(KvDbDwgFiler& filer) const {
#define KV_HDR(N, T, Mode, ...) KV_IF_REPLAYED(Mode, kvdbWriteUndoValue(filer, database->get##N());)
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, ...) kvdbWriteUndoValue(filer, database->dim##N());
#include "Variables/DimensionVariables.def"
    for (const KvChar* name : {L"USERS1", L"USERS5", L"BINDTYPE", L"TILEMODE", L"CANNOSCALE", L"CVPORT"})
      kvdbDwgOutResBufChain(&filer, database->getSysVar(name));
  }
  std::vector<KvUInt8> contents(const KvDbObjectPtr& object) const {
    Contents filer(database);
    if (object == database) {
      filer.type = KvDbFiler::kUndoFiler;
      writeSettings(filer);
    } else if (const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(object); !dictionary.isNull()) {
      for (const KvDbDictionaryIterator& entry : *dictionary) { // whatever holes there are between them
        filer.wrString(entry.name());
        filer.wrSoftPointerId(entry.objectId());
      }
    } else {
      object->dwgOut(&filer);
    }
    // Added for each kind, as the first two branches do not call dwgOut(). An object that comes
    // back under another owner is thus noticed.
    filer.wrSoftPointerId(object->ownerId());
    const KvDbObjectState state = filer.takeState();
    return {state.bytes(), state.bytes() + state.size()};
  }
  // Goes from handle 1 to the last one below HANDSEED, the next free handle. Erased objects open
  // as null and get no entry, so erasing shows as a missing handle. Opening also reads in again
  // what is paged out.
  State seen() const {
    State now;
    for (KvUInt64 handle = 1; handle < KvUInt64(database->handseed()); ++handle)
      if (const KvDbObjectPtr object = database->getKvDbObjectId(handle).openObject(); !object.isNull())
        now[handle] = contents(object);
    return now;
  }
  // Works on copies because operator[] adds an empty vector for a missing handle, so an object
  // found in just one of the states counts as different. Streamed into an expectation, it runs
  // only when that fails.
  std::string changedSince(const State& before) const { // the classes of what differs
    State then = before, now = seen();
    std::string classes;
    for (KvUInt64 handle = 1; handle < KvUInt64(database->handseed()); ++handle)
      if (then[handle] != now[handle]) classes += kvDbGetObjectIdName(database->getKvDbObjectId(handle)).toUtf8() + " ";
    return classes;
  }

  // --- changes
  template<class T> KvSmartPtr<T> some() { // of the living, open for write; null when there is none
    // `ids` also holds objects that are erased, undone or of another class. If one in ten fits,
    // all 20 draws miss with a chance of 0.9^20, about 12 percent, so callers must expect null.
    for (size_t tries = 0; tries < 20 && !ids.empty(); ++tries)
      if (const KvSmartPtr<T> object = T::cast(ids[pick(ids.size())].openObject(KvDb::kForWrite)); !object.isNull())
        return object;
    return nullptr;
  }
  void addLayer() {
    const KvDbLayerTablePtr table(database->getLayerTableId().safeOpenObject(KvDb::kForWrite));
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
    layer->setName(name());
    if (!table->has(layer->getName())) ids.push_back(table->add(layer));
  }
  void addEntry() {
    KvDbDictionaryPtr dictionary = some<KvDbDictionary>();
    if (dictionary.isNull() || oneIn(2))
      dictionary = database->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite);
    const KvDbObjectPtr entry =
        oneIn(3) ? KvDbObjectPtr(KvDbDictionary::createObject()) : KvDbObjectPtr(KvDbXrecord::createObject());
    ids.push_back(dictionary->setAt(name(), entry));
  }
  void changeObject(KvDbObject* object) {
    switch (pick(6)) {
    case 0: (void)object->erase(); break;
    case 1: object->createExtensionDictionary(); break;
    case 2: object->releaseExtensionDictionary(); break;
    case 3: ids.push_back(object->createXrecord(name())->objectId()); break;
    default: {
      // A chain with just the application name, one time in three, removes the data again. The
      // name has to be registered, which the constructor does.
      const KvResBufPtr data = KvResBuf::newRb(1001, L"TEST");
      if (!oneIn(3)) data->setNext(KvResBuf::newRb(1070, number()));
      object->setXData(data);
    }
    }
  }
  void changeSettings() {
    database->setLTSCALE(number());
    database->setDimasz(number());
    database->setPROJECTNAME(name());
    if (const KvDbLayerTableRecordPtr layer = some<KvDbLayerTableRecord>(); !layer.isNull())
      database->setCLAYER(layer->objectId());
  }
  KvResBufPtr valueLike(const KvResBufPtr& value) { // of the same kind, in range or not
    const int code = value->restype();
    // One in four lies between -70000 and 69999 and may not fit into 16 bits; the others run from
    // -1 to 3, near what switches accept.
    const KvInt32 small = oneIn(4) ? static_cast<KvInt32>(pick(140000)) - 70000 : static_cast<KvInt32>(pick(5)) - 1;
    if (code == 330) return KvResBuf::newRb(code, database->getKvDbObjectId(pick(KvUInt64(database->handseed()))));
    switch (KvDxfCode::_getType(code)) {
    case KvDxfCode::String: return KvResBuf::newRb(code, oneIn(4) ? L"6\" = 1'-0\"" : KvString().format(L"%d", small));
    case KvDxfCode::Double:
    case KvDxfCode::Angle: return KvResBuf::newRb(code, small / 2.0);
    case KvDxfCode::Point: return KvResBuf::newRb(code, KvGePoint2d(small, 2));
    default: return KvResBuf::newRb(KvResBuf::kRtInt32, small);
    }
  }
  void changeByName() {
    const KvString name = oneIn(20) ? KvString(oneIn(2) ? L"TILEMODE" : L"CVPORT") : settable[pick(settable.size())];
    const KvResBufPtr value = valueLike(database->getSysVar(name));
    // A setter that refuses a value must do so before it announces the change or records anything:
    // neither the count of notices nor the position of the undo filer may move.
    const auto traces = [&] {
      KvDbDwgFiler* undo = database->undoFiler();
      return std::pair(reactor.announced, undo ? undo->tell() : 0);
    };
    const auto before = traces();
    try {
      database->setSysVar(name, value);
    } catch (const KvError&) {
      EXPECT_EQ(traces(), before) << name.toUtf8();
    }
  }
  // 0 to 2 make one change and return. 8 and 9 set four variables by name and then go on to an
  // object, as 3 to 7 do directly.
  void change() {
    if (const size_t what = pick(10); what >= 8)
      for (int n = 0; n < 4; ++n) changeByName();
    else if (what == 0)
      return addLayer();
    else if (what == 1)
      return addEntry();
    else if (what == 2)
      return changeSettings();
    const KvDbObjectPtr object = some<KvDbObject>();
    if (object.isNull()) return;
    if (oneIn(2)) return changeObject(object);
    if (const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(object); !layer.isNull())
      oneIn(2) ? layer->setColorIndex(number()) : layer->setDescription(name());
    else if (const KvDbXrecordPtr xrecord = KvDbXrecord::cast(object); !xrecord.isNull())
      kvThrowIfFailed(xrecord->appendRbChain(KvResBuf::newRb(70, number())));
    else if (const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(object); !dictionary.isNull())
      oneIn(2) ? void(dictionary->remove(name())) : void(dictionary->setName(name(), name()));
  }
  // `depth` starts at 1 and nests while below 4, so at most four levels are open. When an inner
  // transaction ends normally, an outer abort must still take its changes back.
  void changeInTransaction(int depth) {
    const State before = seen();
    database->startTransaction();
    for (size_t n = pick(15); n > 0; --n) depth < 4 && oneIn(4) ? changeInTransaction(depth + 1) : change();
    if (oneIn(40)) save();
    if (oneIn(3)) return database->endTransaction();
    if (oneIn(4)) database->flushAllTransactedChanges();
    const bool isAnswered = oneIn(4); // undo must then take back the answer too
    // Changes the drawing in the middle of the abort. The state may then differ from `before`, so
    // the check below lets it pass, and a later undo in comesBackWhole has to take it back.
    if (isAnswered) reactor.answer = [this] { change(); };
    database->abortTransaction();
    // An abort that restores no header variable leaves the answer unused; it must not go off in a
    // later step.
    reactor.answer = nullptr;
    EXPECT_TRUE(isAnswered || seen() == before) << "aborted: " << changedSince(before);
  }

  // A save changes neither the drawing nor its history, and notifies reactors only while isDatabaseConverting().
  void save() {
    // Comes before the counter is added, so that notices of this flush are not taken for those of
    // the save.
    database->flushAllTransactedChanges(); // the user's own
    const State before = seen();
    const auto history = [this] {
      return std::tuple(database->hasUndo(), database->hasRedo(), database->getUNDOMARKS(),
                        database->numActiveTransactions());
    };
    const auto historyBefore = history();
    constexpr KvDb::DwgVersion kVersions[] = {KvDb::vAC15, KvDb::vAC18, KvDb::vAC24, KvDb::vAC32};
    KvStaticRxObject<ChangeCounter> counter;
    database->addReactor(&counter);
    fileOf(database, {oneIn(2) ? KvDb::kDwg : KvDb::kDxf, kVersions[pick(4)]});
    database->removeReactor(&counter);
    EXPECT_EQ(counter.heard, "");
    EXPECT_TRUE(seen() == before) << "saved: " << changedSince(before);
    EXPECT_EQ(history(), historyBefore);
  }

  // Counts notices for changeByName() and runs the answer set by changeInTransaction(). `answer`
  // is emptied before the call, so a variable that the answer itself changes does not start it
  // again.
  struct Reactor : KvStaticRxObject<KvDbDatabaseReactor> {
    std::function<void()> answer; // once
    int announced = 0;
    void headerSysVarWillChange(const KvDbDatabase*, const KvString&) override { ++announced; }
    void headerSysVarChanged(const KvDbDatabase*, const KvString&) override {
      if (answer) std::exchange(answer, nullptr)();
    }
  } reactor;
  std::mt19937 random{std::get<0>(GetParam())};
  std::vector<KvDbObjectId> ids;
  std::vector<KvString> settable;
};

} // namespace

// states[i] is the drawing after i steps, and `now` is the index of the present one. Undo and redo
// just move `now`, while a new step cuts off the states beyond it.
TEST_P(RandomDrawing, comesBackWhole) {
  std::vector<State> states{seen()};
  size_t now = 0;
  for (int step = 0; step < 200 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    kvdbSetDiffUndoEnabled(std::get<1>(GetParam()) && oneIn(2)); // it can be switched at any time
    const size_t what = pick(10);
    // Three draws in ten undo and two redo. At the first state a draw below 3 goes on to redo, and
    // with nothing to redo, to a new step.
    if (what < 3 && now > 0) {
      database->undo();
      --now;
    } else if (what < 5 && now + 1 < states.size()) {
      database->redo();
      ++now;
    } else {
      // The random part may change nothing, as pick(8) can be 0 and a transaction can be aborted.
      // `now` moves on regardless, so the step begun here must count for undo() in either case.
      startChangedStep(database);
      if (oneIn(2))
        changeInTransaction(1);
      else
        for (size_t n = pick(8); n > 0; --n) change();
      // With six states and `now` at 3, `now` becomes 4, states 0 to 3 stay, and the new one is
      // pushed as number 4. The history drops its redo steps in the same way.
      states.resize(++now);
      states.push_back(seen());
    }
    EXPECT_TRUE(seen() == states[now]) << changedSince(states[now]);
    if (oneIn(20)) save();
  }
}

TEST_P(RandomDrawing, losesNothingWhenMemoryIsShort) {
  kvdbSetDiffUndoEnabled(std::get<1>(GetParam()));
  // A copy, so that choosing the failures does not shift the changes drawn from `random`.
  std::mt19937 choice = random; // of the allocations that fail
  database->startUndoRecord();
  const State empty = seen();
  for (int n = 0; n < 30; ++n) change();
  const State full = seen();
  withShortMemory(
      choice, [&] { database->undo(); },
      [&](bool hasFailed) {
        // A failed undo must have changed nothing and must work when called again. The redo below
        // returns to `full`, where the next round has to start.
        if (hasFailed) {
          EXPECT_TRUE(seen() == full) << "undo: " << changedSince(full);
          database->undo();
        }
        EXPECT_TRUE(seen() == empty) << "undone: " << changedSince(empty);
        database->redo();
        EXPECT_TRUE(seen() == full) << "undone and redone: " << changedSince(full);
      });
  database->undo();
  withShortMemory(
      choice, [&] { database->redo(); },
      [&](bool hasFailed) {
        if (hasFailed) {
          EXPECT_TRUE(seen() == empty) << "redo: " << changedSince(empty);
          database->redo();
        }
        EXPECT_TRUE(seen() == full) << "redone: " << changedSince(full);
        database->undo();
        EXPECT_TRUE(seen() == empty) << "redone and undone: " << changedSince(empty);
      });
  database->redo();
  // Kept so that begin() makes its ten changes from the same draws in each round.
  const auto changes = random;
  const auto begin = [&] {
    random = changes;
    database->startTransaction();
    for (int n = 0; n < 10; ++n) change();
  };
  begin();
  // An abort cannot be given up halfway: whether or not memory ran out, the transaction must be
  // closed and the state restored. The check then opens the transaction for the next round, and
  // the last one is aborted after the loop.
  withShortMemory(
      choice, [&] { database->abortTransaction(); },
      [&](bool) {
        EXPECT_EQ(database->numActiveTransactions(), 0);
        EXPECT_TRUE(seen() == full) << "aborted: " << changedSince(full);
        begin();
      });
  database->abortTransaction();

  // A transient reactor is not written with its object, so paging must not lose it. seen() cannot
  // notice that, hence the separate check of hasTransientReactors().
  KvStaticRxObject<KvDbObjectReactor> watcher;
  const KvDbObjectId watched = database->getCLAYER();
  watched.safeOpenObject()->addReactor(&watcher);
  const auto expectAllThere = [&](const char* what) {
    EXPECT_TRUE(seen() == full) << what << changedSince(full);
    EXPECT_TRUE(KvDbSystemInternals::getImpl(watched.safeOpenObject())->hasTransientReactors()) << what;
  };
  withShortMemory(
      choice, [&] { database->pageObjects(); }, [&](bool) { expectAllThere("paged out: "); });
  withShortMemory(
      choice,
      [&] {
        database->pageObjects();
        (void)seen();
      },
      [&](bool) { expectAllThere("paged: "); });
  watched.safeOpenObject()->removeReactor(&watcher);

  // Saves first outside a transaction, then inside the one that begin() opens. That one stays open
  // after the loop.
  for (const int levels : {0, 1}) {
    if (levels > 0) begin();
    const State before = seen();
    const auto save = [&] { fileOf(database, {KvDb::kDwg, KvDb::vAC15}); };
    constexpr long kNumFirst = 5; // a save takes long
    const auto check = [&](bool hasFailed) {
      EXPECT_EQ(database->numActiveTransactions(), levels);
      EXPECT_TRUE(seen() == before) << "saved: " << changedSince(before);
      if (hasFailed) save();
    };
    withShortMemory(choice, save, check, kNumFirst);
  }
  database->startTransaction();
  for (int n = 0; n < 10; ++n) change();
  // Two levels are open by now. The inner one is ended and the outer one aborted, so the count
  // goes from 2 to 1 to 0.
  for (const bool aborts : {false, true}) { // cannot restore everything, but comes to an end
    const int level = database->numActiveTransactions();
    staysShort = true;
    allocationsLeft = 1;
    // Whatever is thrown is dropped, as only the level counts here. The shortage is switched off
    // after the catch, so it ends in both cases before anything is checked.
    try {
      aborts ? database->abortTransaction() : database->endTransaction();
    } catch (...) {
    }
    staysShort = false;
    allocationsLeft = 0;
    EXPECT_EQ(database->numActiveTransactions(), level - 1);
  }
}

// Range() excludes its end, so seeds 1 to 15 run with and without differences: 30 instances of
// each test.
INSTANTIATE_TEST_SUITE_P(Drawings, RandomDrawing, testing::Combine(testing::Range(1u, 16u), testing::Bool()));
