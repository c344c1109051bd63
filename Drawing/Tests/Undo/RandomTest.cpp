// Random work on a drawing, held against a plain model after each step. Reactors throw in between, at any notice.
#include "DbDatabaseReactor.h"
#include "DbLayerTableRecord.h"
#include "DbTransactionReactor.h"
#include "Entities/DbEntityImpl.h"
#include "Paging/DbPager.h"
#include "UndoHost.h"
#include <random>

// Puts a drawing through long runs of random edits, transactions, undo, redo, marks and paging,
// and does the same to a Model that is a plain value. A change is first worked out on a copy of
// the model, then tried on the drawing through change(), and only kept if it took hold. Two
// History stacks of whole model states foretell what undo and redo must bring back. Reactors and
// the disk share the habit of throwing Thrown at a random notice, so the model also has to know
// what an interrupted call leaves behind. After each step seen() reads the drawing and
// isAsModelled() compares.
KV_CONS_DEFINE_MEMBERS(Shape, KvDbObject, KvDbNewObject<Shape>);

namespace {

struct Thing { // what stands behind one id
  // Ids that have not been used yet count as erased, so the model can hold all kIds entries from
  // the start.
  bool isErased = true;
  KvInt32 colour = 0;
  std::vector<double> points;
  KvDbObjectId owner, reactor;
  // Two erased things are equal whatever else they hold: the model keeps the last colour and
  // points of a thing it erases, while seen() leaves an erased id at its defaults.
  bool operator==(const Thing& other) const {
    if (isErased != other.isErased) return false;
    return isErased ||
           (colour == other.colour && points == other.points && owner == other.owner && reactor == other.reactor);
  }
};

class Dot : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(Dot);
};
KV_CONS_DEFINE_MEMBERS(Dot, KvDbEntity, KvDbNewObject<Dot>);

struct Look { // of one entity
  KvUInt16 colour = 256;
  KvDbObjectId layer;
  bool isInvisible = false, isHiddenForNow = false;
  bool operator==(const Look&) const = default;
};

constexpr size_t kIds = 60, kEntities = 3;

struct Model {
  std::vector<Thing> things = std::vector<Thing>(kIds);
  std::vector<Look> looks = std::vector<Look>(kEntities);
  // Only placeholders; the constructor of the fixture reads the real values from the new drawing.
  double ltscale = 1, dimasz = 0.18;
  KvString project;
  bool operator==(const Model&) const = default;
};

// The undo steps or the redo steps as the model expects them. Each step carries a whole Model, so
// going back is an assignment and cannot go wrong in the way the tested code might.
struct History {
  enum Kind { kPlain, kMark, kBlockBegin, kBlockEnd };
  struct Step {
    Model state; // before the step; for redo after it
    Kind kind = kPlain;
    // Read by markOrBlock() alone, to tell a block in which nothing happened from one that has to
    // stay.
    bool hasChanges = false;
  };
  std::deque<Step> steps; // newest last
  bool isOpen = false;    // the newest one still grows
  // Kept up to date in the undo history only.
  bool isBlockStarted = false;
  bool isMarked = false; // the next step will be; only without a controller
};

struct Thrown {};

// Throws at the n-th notice from now, and then at every other one too if it insists.
struct Troublemaker {
  int in = 0;
  bool insists = false;
  // With in = 3 two notices pass and the third throws; 0 means silence. If it insists, the count
  // goes back to 1, so the next notice throws as well, even one sent while the first exception is
  // being dealt with.
  void hear() {
    if (in == 0 || --in > 0) return;
    in = insists;
    throw Thrown();
  }
};
// Overrides a notice so that it does nothing but count. The class that uses it needs a member
// called trouble.
#define HEARS(name, ...)                                                                                               \
  void name(__VA_ARGS__) override { trouble->hear(); }
struct BadReactor : KvStaticRxObject<KvDbDatabaseReactor> {
  // Has no initial value, so it must be set before the reactor is added to a drawing. Both
  // reactors get the same one, and the countdown runs across the notices of both.
  Troublemaker* trouble;
  HEARS(objectOpenedForModify, const KvDbDatabase*, const KvDbObject*)
  HEARS(objectModified, const KvDbDatabase*, const KvDbObject*)
  HEARS(objectErased, const KvDbDatabase*, const KvDbObject*, bool)
  HEARS(objectUnAppended, const KvDbDatabase*, const KvDbObject*)
  HEARS(headerSysVarWillChange, const KvDbDatabase*, const KvString&)
  HEARS(headerSysVarChanged, const KvDbDatabase*, const KvString&)
};
struct BadTransactionReactor : KvStaticRxObject<KvDbTransactionReactor> {
  Troublemaker* trouble;
  HEARS(transactionStarted, KvDbDatabase*)
  HEARS(transactionAboutToAbort, KvDbDatabase*)
  HEARS(transactionAborted, KvDbDatabase*)
};

// With pages, everything that nobody has open leaves memory between two steps, unless the controller is full or fails.
// With odd numbers, objects also leave memory during the steps.
class RandomWork : public UndoHost, public testing::WithParamInterface<std::tuple<int, bool, size_t, bool>> {
protected:
  // The four parameters are the seed, whether undo stores differences, the number of steps kept
  // and whether there are pages. Troublemakers are still silent here, so the set-up itself cannot
  // be interrupted.
  RandomWork() {
    kvdbSetDiffUndoEnabled(std::get<1>(GetParam()));
    if (std::get<3>(GetParam())) services.pages = PagesInMemory::create();
    createDrawing(limit);
    KvDbDrawingPages::of(database).initializePaging();
    if (std::get<0>(GetParam()) % 2) passage.emplace(database, 0);
    reactor.trouble = transactionReactor.trouble = &trouble;
    Disk::onWrite = [this] { disk.hear(); };
    database->addReactor(&reactor);
    database->addTransactionReactor(&transactionReactor);
    model.ltscale = database->getLTSCALE();
    model.dimasz = database->dimasz();
    // Reserves the handles 1 to 60 before any object exists, so that an object created later can
    // be added under an id that the model already knows by its index.
    for (KvDbObjectId& id : ids) id = database->getKvDbObjectId(static_cast<KvUInt64>(&id - ids + 1), true);
    Dot::rxInit();
    for (size_t i = 0; i < kEntities; ++i) {
      entities[i] = database->addKvDbObject(Dot::createObject());
      layers[i] = model.looks[i].layer = database->addKvDbObject(KvDbLayerTableRecord::createObject());
      EXPECT_EQ(entity(i)->setLayer(layers[i]), eOk);
    }
  }
  // The disk hook holds this and has to go first. Held objects are closed before the drawing is
  // released, and the class Dot is unregistered after the drawing that contains its objects.
  ~RandomWork() override {
    Disk::onWrite = [] {};
    held.clear();
    passage.reset();
    database->removeReactor(&reactor);
    database->removeTransactionReactor(&transactionReactor);
    database.release();
    Dot::rxUninit();
  }

  KvDbEntityPtr entity(size_t i, KvDb::OpenMode mode = KvDb::kForWrite) { return entities[i].safeOpenObject(mode); }
  // Reaches write mode by a random path: opened for write at once, upgraded from read, downgraded
  // and upgraded again, or opened a second time while the first pointer is still there. The result
  // must be the same for the caller.
  ShapePtr openInAnyWay(const KvDbObjectId& id) { // for write
    const KvDb::OpenMode first = oneIn(2) ? KvDb::kForRead : KvDb::kForWrite;
    const ShapePtr shape = open(id, first);
    if (first == KvDb::kForWrite && oneIn(4)) shape->downgradeOpen();
    if (oneIn(2)) return open(id);
    EXPECT_EQ(shape->upgradeOpen(), eOk);
    return shape;
  }

  // n must not be 0. The generator is used without a distribution, so a seed gives the same run
  // with each standard library.
  size_t pick(size_t n) { return random() % n; }
  bool oneIn(size_t n) { return pick(n) == 0; }

  // --- the drawing as it is
  Model seen() {
    Model now;
    now.ltscale = database->getLTSCALE();
    now.dimasz = database->dimasz();
    now.project = database->getPROJECTNAME();
    // Ids from numIds on have had no object and stay at the default, which equals the untouched
    // entries of the model.
    for (size_t i = 0; i < numIds; ++i) {
      if (ids[i].isErased()) continue;
      const ShapePtr shape = open(ids[i], KvDb::kForRead);
      const KvDbObjectIdArray reactors = shape->getPersistentReactors();
      // The first reactor is enough, as changeDrawing() gives a thing one at most.
      now.things[i] = {false, shape->colour(), shape->points(), shape->ownerId(),
                       reactors.isEmpty() ? KvDbObjectId() : reactors.getAt(0)};
    }
    for (size_t i = 0; i < kEntities; ++i) {
      const KvDbEntityPtr dot = entity(i, KvDb::kForRead);
      now.looks[i] = {dot->colorIndex(), dot->layerId(), implOf<KvDbEntityImpl>(dot)->isInvisible(),
                      dot->tempVisibility() == KvDb::kInvisible};
    }
    return now;
  }

  // --- steps. The controller keeps `limit` of them beside the open one. Without a controller, the last one stays until
  // the next one has a change.
  void end(History& history) {
    while (history.steps.size() > std::max<size_t>(limit, 1)) history.steps.pop_front();
    history.isOpen = false;
  }
  // The state is the one to return to. A mark that was waiting in isMarked is used up by this step
  // and takes precedence over the kind asked for.
  void begin(History& history, const Model& state, History::Kind kind = History::kPlain) {
    end(history);
    if (limit == 0) history.steps.clear();
    history.steps.push_back({state, std::exchange(history.isMarked, false) ? History::kMark : kind});
    history.isOpen = true;
  }
  // A plain step is not pushed here: the open one is closed, and noteChange() pushes the next when
  // something changes, so two calls in a row leave no empty step. With a controller, marks and
  // blocks are pushed at once, even if empty. Without one, a mark waits in isMarked.
  void startStep(History::Kind kind = History::kPlain) {
    kind == History::kPlain || limit == 0 ? end(undo) : begin(undo, model, kind);
    undo.isMarked |= kind == History::kMark && limit == 0;
    redo = {};
    hasSteps |= kind == History::kPlain;
  }
  // The state before counts only if this change opens the step. Further changes join it, and undo
  // then goes back to before the first of them.
  void noteChange(const Model& before) {
    if (!undo.isOpen) begin(undo, before);
    undo.steps.back().hasChanges = true;
    redo = {};
  }

  // One change of the drawing. An exception on the way leaves it as it was; one after it comes too late.
  template<class Work> void change(const Model& after, Work work) {
    // Outside transactions and with no step left, a change would have no record to go into, so one
    // is started first. The disk is kept quiet meanwhile, since the model takes this start for
    // granted.
    if (level.empty() && undo.steps.empty()) {
      const Troublemaker later = std::exchange(disk, {});
      database->startUndoRecord();
      disk = later;
      startStep();
    }
    const Model before = model;
    bool isDone = true;
    try {
      work();
    } catch (const Thrown&) {
      // The exception does not tell whether it came before or after the change took hold, so the
      // drawing is asked. If it differs from before, the change counts as done, and a half-done
      // one fails later in isAsModelled().
      isDone = !(seen() == before);
    }
    if (!isDone) {
      if (!database->hasRedo()) redo = {}; // a record that could not be written whole has ended it
      return;
    }
    model = after;
    noteChange(before);
  }

  size_t living() { // the index of one, or kIds
    // Gives up after 20 tries, so kIds may come back although something is alive. Callers treat
    // that as nothing found.
    for (size_t tries = 0; tries < 20 && numIds > 0; ++tries)
      if (const size_t i = pick(numIds); !model.things[i].isErased) return i;
    return kIds;
  }

  // Each case prepares the state after the change and hands it over with the work that should lead
  // there. The lambdas may refer to locals because change() runs them before it returns.
  void changeDrawing() {
    Model after = model;
    const size_t i = living();
    // With nothing alive only creation is possible. Otherwise 11, 12 and 13 have no case of their
    // own, so edits of the point list get 3 chances in 14.
    switch (i == kIds ? 0 : pick(14)) {
    case 0: {
      if (numIds == kIds) return;
      const ShapePtr shape = Shape::createObject();
      shape->changePoints() = {double(pick(9)), 0, 0, double(pick(9))};
      const KvDbObjectId id = ids[numIds], owner = i == kIds ? KvDbObjectId() : ids[i];
      // The index is used up even if adding throws, so a later creation does not try the same id
      // again.
      after.things[numIds++] = {false, 0, shape->points(), owner, KvDbObjectId()};
      return change(after, [&] { database->addKvDbObject(shape, owner, id.getHandle()); });
    }
    case 1:
      after.things[i].isErased = true;
      return change(after, [&] { EXPECT_EQ(openInAnyWay(ids[i])->erase(), eOk); });
    case 2:
    case 3:
      after.things[i].colour = static_cast<KvInt32>(random());
      return change(after, [&] { openInAnyWay(ids[i])->setColour(after.things[i].colour); });
    case 4: {
      const size_t j = living();
      if (i == j || j == kIds) return;
      // Owners are left out: they belong to the id, while colour, points and reactor move with the
      // object.
      std::swap(after.things[i].colour, after.things[j].colour);
      std::swap(after.things[i].points, after.things[j].points);
      std::swap(after.things[i].reactor, after.things[j].reactor);
      return change(after, [&] { openInAnyWay(ids[i])->swapIdWith(ids[j]); });
    }
    case 5: {
      KvDbObjectId& reactor = after.things[i].reactor;
      const KvDbObjectId old = reactor;
      // Adds a reactor if there is none and removes it otherwise. The new one may be the thing
      // itself or an erased one.
      reactor = old.isNull() ? ids[pick(numIds)] : KvDbObjectId();
      return change(after, [&] {
        if (old.isNull())
          openInAnyWay(ids[i])->addPersistentReactor(reactor);
        else
          openInAnyWay(ids[i])->removePersistentReactor(old);
      });
    }
    case 6:
      after.ltscale = 1 + double(pick(1000));
      // Setting the value it already has would be noted as a step in the model, so that draw is
      // dropped.
      if (after == model) return;
      return change(after, [&] { database->setLTSCALE(after.ltscale); });
    case 7: after.dimasz = model.dimasz + 1; return change(after, [&] { database->setDimasz(after.dimasz); });
    // A character beyond the basic plane, which takes two units where wide characters have 16
    // bits.
    case 8: after.project += L"\U0001F3E0"; return change(after, [&] { database->setPROJECTNAME(after.project); });
    case 9: after.things[i].points.push_back(1); return change(after, [&] { openInAnyWay(ids[i])->addPoint(1); });
    case 10: {
      const ShapePtr shape = Shape::createObject();
      // The new object brings its own points and colour 0; owner and reactor stay as they were, as
      // they must follow the id.
      shape->changePoints() = after.things[i].points = {5};
      after.things[i].colour = 0;
      return change(after, [&] { openInAnyWay(ids[i])->handOverTo(shape); });
    }
    default: {
      std::vector<double>& points = after.things[i].points;
      // May be one past the last point. Then nothing can be nudged, and the list either grows at
      // its end or is resized to the size it has, which still counts as a change.
      const size_t at = pick(points.size() + 1);
      if (oneIn(3))
        points.insert(points.begin() + static_cast<std::ptrdiff_t>(at), 1 + pick(5), double(pick(4)));
      else if (oneIn(3) || at == points.size())
        points.resize(at);
      else
        points[at] += 1e-12; // less than any tolerance
      return change(after, [&] { openInAnyWay(ids[i])->changePoints() = points; });
    }
    }
  }

  void changeEntity() {
    Model after = model;
    const size_t i = pick(kEntities);
    Look& look = after.looks[i];
    switch (pick(4)) {
    case 0:
      // Runs through 1 to 255 and differs from the old value each time: 256 becomes 2, 254 becomes
      // 255, and 255 becomes 1.
      look.colour = look.colour % 255 + 1;
      return change(after, [&] { EXPECT_EQ(entity(i)->setColorIndex(look.colour), eOk); });
    case 1:
      look.layer = layers[pick(kEntities)];
      if (after == model) return;
      return change(after, [&] { EXPECT_EQ(entity(i)->setLayer(look.layer), eOk); });
    case 2:
      look.isInvisible = !look.isInvisible;
      return change(after, [&] { EXPECT_EQ(entity(i)->setVisibility(KvDb::Visibility(look.isInvisible)), eOk); });
    default:
      look.isHiddenForNow = !look.isHiddenForNow;
      // The cast relies on true being KvDb::kInvisible, with which seen() compares the answer.
      return change(after, [&] { entity(i)->setTempVisibility(KvDb::Visibility(look.isHiddenForNow)); });
    }
  }

  // --- what a host does with steps
  void undoOnce() {
    if (undo.steps.empty()) {
      EXPECT_EQ(errorCodeOf([&] { database->undo(); }), eNothingToUndo);
      return;
    }
    try {
      database->undo();
    } catch (const Thrown&) {
      // An undo that throws must have done nothing: the model stays as it is, and the next
      // comparison shows whether the drawing did too.
      return;
    }
    takeBack();
  }
  // Moves what one undo takes away from the undo to the redo history and sets the model back.
  History::Kind takeBack() { // answers what ends going back to a mark
    History::Step redone{model, History::kPlain};
    History::Step step = undo.steps.back();
    undo.steps.pop_back();
    const History::Kind kind = step.kind;
    if (kind == History::kBlockEnd) {
      // A finished block goes as a whole, back to the state before its beginning. If the limit has
      // already cut that beginning off, the oldest step left has to do.
      while (!undo.steps.empty() && step.kind != History::kBlockBegin) {
        step = undo.steps.back();
        undo.steps.pop_back();
        // The block becomes a single step for redo, and that one is a mark if there was a mark
        // inside.
        if (step.kind == History::kMark) redone.kind = History::kMark;
      }
    } else {
      redone.kind = kind;
      if (kind == History::kBlockBegin) undo.isBlockStarted = false;
    }
    // The next change must start a step of its own and not grow the one below.
    undo.isOpen = undo.isMarked = false;
    begin(redo, redone.state, limit ? redone.kind : History::kPlain);
    model = step.state;
    return kind;
  }
  void redoOnce() {
    try {
      database->redo();
    } catch (const Thrown&) {
      return;
    }
    if (redo.steps.empty()) return;
    const History::Step step = redo.steps.back();
    redo.steps.pop_back();
    undo.isMarked = false;
    // The redone step is left open, so a change that follows without a new record joins it and is
    // undone together with it.
    begin(undo, model, step.kind);
    if (step.kind == History::kBlockBegin) undo.isBlockStarted = true;
    model = step.state;
  }
  void goBackToMark() {
    // Going back may take several steps, and the model has no answer to a stop halfway.
    trouble.in = disk.in = 0;
    database->undoBack();
    // A mark that has no step yet is only taken off, and nothing is undone. The order matters:
    // with no steps at all, the waiting mark stays.
    if (undo.steps.empty() || std::exchange(undo.isMarked, false)) return;
    undo.isBlockStarted = false;
    // Stops after the step that is a mark or the start of an open block has itself been taken
    // back. Finished blocks are crossed whole, and a mark inside them does not stop the way.
    for (History::Kind kind = History::kPlain;
         !undo.steps.empty() && kind != History::kMark && kind != History::kBlockBegin;)
      kind = takeBack();
  }
  void markOrBlock() {
    trouble.in = 0;
    if (oneIn(2)) {
      database->setUndoMark();
      return startStep(History::kMark);
    }
    // Random on purpose: blocks are also ended when none has begun, and begun while another is
    // open, which ends that one first.
    const bool begins = oneIn(2);
    database->blockUndoRecording(begins);
    const bool isEmpty =
        !undo.steps.empty() && undo.steps.back().kind == History::kBlockBegin && !undo.steps.back().hasChanges;
    if (undo.isBlockStarted) startStep(isEmpty ? History::kPlain : History::kBlockEnd);
    // A block without changes leaves no trace, so its beginning is taken away and no end is
    // written.
    if (undo.isBlockStarted && isEmpty) undo.steps.pop_back();
    if (begins) startStep(History::kBlockBegin);
    undo.isBlockStarted = begins;
  }

  void changeLevel() {
    if (level.empty() || oneIn(3)) {
      // As long as the host has started no step itself, an outermost transaction closes the step
      // before it, so that its changes form a new one.
      if (level.empty() && !hasSteps) {
        disk = {};
        end(undo);
      }
      try {
        database->startTransaction();
        // Saved only once the start has succeeded. Redo is not saved, because an abort does not
        // bring back what a change inside has ended.
        level.push_back({model, undo});
      } catch (const Thrown&) { // it has not started
      }
      return;
    }
    const bool aborts = oneIn(2);
    try {
      if (aborts)
        database->abortTransaction();
      else
        database->endTransaction();
    } catch (const Thrown&) { // after all has been done
    }
    if (aborts) {
      model = level.back().model;
      undo = level.back().undo;
    }
    // Also reached after an exception: the transaction is over in either case.
    level.pop_back();
  }

  void hold() { // as a host that edits an object for long
    if (oneIn(2) && !held.empty())
      held.erase(held.begin() + static_cast<std::ptrdiff_t>(pick(held.size())));
    else if (oneIn(4))
      held.push_back(entity(pick(kEntities)));
    else if (const size_t i = living(); i < kIds)
      held.push_back(open(ids[i]));
  }

  void work() {
    // One step in four has trouble, at the first to sixth notice.
    trouble = {oneIn(4) ? 1 + static_cast<int>(pick(6)) : 0, oneIn(2)};
    const size_t what = pick(100);
    // The disk fails only in steps whose model copes with it: not for marks, blocks and new
    // records, and repeatedly only below 75, which leaves out undo and redo.
    disk = {what < 91 && oneIn(8) ? 1 + static_cast<int>(pick(30)) : 0, what < 75 && oneIn(2)};
    if (what < 15) return changeEntity();
    if (what < 60) return changeDrawing();
    if (what < 70) return changeLevel();
    if (what < 75) return hold();
    // Inside a transaction undo, redo and a new record must have no effect, which is why the model
    // is not touched.
    if (!level.empty()) return what < 80 ? database->undo(), database->redo(), database->startUndoRecord() : void();
    if (what < 84) return undoOnce();
    if (what < 90) return redoOnce();
    if (what < 91) return goBackToMark();
    if (what < 94) return markOrBlock();
    database->startUndoRecord();
    startStep();
  }

  void page() {
    if (services.pages.isNull()) return;
    trouble.in = disk.in = 0;
    const size_t failing = oneIn(4) ? 1 + pick(10) : 0;
    const bool isFull = oneIn(2);
    // The hook outlives this call, so it owns copies of its values and its own count. One write at
    // most fails, either by returning false for a full controller or by throwing.
    services.pages->onWrite = [=, written = size_t(0)]() mutable {
      if (++written != failing) return true;
      return isFull ? false : throw Thrown();
    };
    try {
      database->pageObjects();
    } catch (const Thrown&) {
    }
  }

  bool isAsModelled() {
    trouble.in = disk.in = 0;
    int marks = undo.isMarked;
    bool isInBlock = false;
    // Walks from the newest step back, so an end enters a block and a beginning leaves it. For
    // begin, mark, end, mark the count is 1, as the mark in the finished block is hidden. In a
    // block still open no end is met, and its marks count.
    for (auto step = undo.steps.rbegin(); step != undo.steps.rend(); ++step) {
      if (step->kind == History::kBlockEnd || step->kind == History::kBlockBegin)
        isInBlock = step->kind == History::kBlockEnd;
      marks += step->kind == History::kMark && !isInBlock;
    }
    EXPECT_EQ(static_cast<size_t>(database->numActiveTransactions()), level.size());
    EXPECT_EQ(database->hasUndo(), !undo.steps.empty());
    EXPECT_EQ(database->hasRedo(), !redo.steps.empty());
    EXPECT_EQ(database->getUNDOMARKS(), marks);
    EXPECT_EQ(database->isUndoBlockStarted(), undo.isBlockStarted);
    EXPECT_TRUE(seen() == model);
    return !HasFailure();
  }

  // Seeded by the parameter, so a failing step number can be reached again.
  std::mt19937 random{static_cast<unsigned>(std::get<0>(GetParam()))};
  const size_t limit = std::get<2>(GetParam());
  Troublemaker trouble, disk; // of reactors, and of a disk that is full
  BadReactor reactor;
  BadTransactionReactor transactionReactor;
  std::optional<KvDbPassage> passage;
  KvDbObjectId ids[kIds], entities[kEntities], layers[kEntities];
  size_t numIds = 0; // of objects that have been created, also if undo took them back
  std::vector<KvDbObjectPtr> held;
  Model model;
  History undo, redo;
  bool hasSteps = false; // of the host's own, else each transaction is one
  struct Saved {
    Model model;
    History undo;
  };
  // One entry for each open transaction, with what an abort must bring back.
  std::vector<Saved> level;
};

} // namespace

TEST_P(RandomWork, isUndoneAndRedoneWhole) {
  for (int step = 0; step < 3000; ++step) {
    work();
    // Paging before the check shows that objects come back from their pages as they were; paging
    // after it makes the next step begin with objects that are out of memory.
    page();
    ASSERT_TRUE(isAsModelled()) << "after step " << step;
    page();
  }
  if (!services.pages.isNull()) {
    // Guards against a run that passes because hardly anything was ever paged.
    EXPECT_GT(services.pages->nextKey, 2000);
  }
}

// Eight seeds with two choices for each of the other three parameters make 64 runs. The order must
// match the std::get calls in the fixture.
INSTANTIATE_TEST_SUITE_P(Undo, RandomWork,
                         testing::Combine(testing::Range(1, 9), testing::Bool(), testing::Values(0u, 100u),
                                          testing::Bool()));
