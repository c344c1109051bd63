// Small drawings that are xrefs of each other in random ways, and random operations on them, compared with a simple
// model.
#include "DbUndoFiler.h"
#include "DbXrefGraph.h"
#include "Files/FileDependencyList.h"
#include "TestXrefs.h"
#include <map>

namespace {

// A reactor may throw this code as a KvError. KvDbXRefMan::load then returns it as its result,
// which change() recognizes.
constexpr KvResult kThrown = eOutOfRange;
const std::string kDrawings[] = {"A", "B", "C", "D", "Gone"};
// the xrefs of each drawing, and whether they are overlays
using Files = std::map<std::string, std::map<std::string, bool>>;

// The model is a plain value. Each step changes a copy of the last plan, so undo and redo only
// move an index.
struct Plan {
  // The numbers matter, as both words() functions append them to the block name: "A1" is a loaded
  // A, "A4" a bound one.
  enum State { kWaiting, kLoaded, kUnloaded, kMissing, kBound };
  struct Block {
    State state = kWaiting;
    bool isInserted = false; // by an entity of the plan itself
    bool isUsed = false;     // its layer, by another one
    // Overlays are left out. Each name in here needs its own entry in blocks, because reaches()
    // looks it up with at().
    Names nested;
  };
  std::map<std::string, Block> blocks;
  Names layers;
  bool retains = true;

  bool is(const std::string& name, State state) const {
    return blocks.contains(name) && blocks.at(name).state == state;
  }
  bool isXref(const std::string& name) const { return blocks.contains(name) && !is(name, kBound); }
  // The recursion ends because load() adds no xref from which the outer one can already be
  // reached. A drawing reaches itself, so an xref to itself is left out too.
  bool reaches(const std::string& from, const std::string& to) const {
    if (from == to) return true;
    for (const std::string& next : blocks.at(from).nested)
      if (reaches(next, to)) return true;
    return false;
  }
  // With inLoaded, only loaded outer xrefs count. These make detach() of the drawing refuse, while
  // any outer one keeps a nested xref from being detached along with another.
  bool isNested(const std::string& name, bool inLoaded) const {
    for (const auto& [outer, block] : blocks)
      if (block.nested.contains(name) && (!inLoaded || block.state == kLoaded)) return true;
    return false;
  }

  void load(const std::string& name, const Files& files) {
    if (is(name, kLoaded)) return;
    blocks[name].state = files.contains(name) ? kWaiting : kMissing;
    if (!files.contains(name)) return;
    // A bound block of the same name stops the load, and the xref stays waiting. If the xref
    // already had that one nested before it was bound, the load goes on.
    for (const auto& [inner, isOverlay] : files.at(name))
      if (!isOverlay && is(inner, kBound) && !blocks[name].nested.contains(inner)) return;
    blocks[name].nested.clear();
    // The entry is made before reaches() needs it. If A and B contain each other and A is loaded
    // first, A gets B, but B later does not get A. Nested xrefs are only entered as waiting here,
    // not loaded.
    for (const auto& [inner, isOverlay] : files.at(name))
      if (!isOverlay && (blocks[inner], !reaches(inner, name))) blocks[name].nested.insert(inner);
    blocks[name].state = kLoaded;
    layers.insert(name + "|Walls");
  }
  void dropUnusedLayer(const std::string& name) {
    if (!retains && !blocks[name].isUsed) layers.erase(name + "|Walls");
  }
  void unload(const std::string& name) {
    dropUnusedLayer(name);
    blocks[name].state = kUnloaded;
  }
  void detach(const std::string& name) {
    // Copied, since erasing the block destroys the set that the last loop walks through.
    const Names nested = blocks[name].nested;
    blocks.erase(name);
    layers.erase(name + "|Walls");
    for (auto& [outer, block] : blocks) block.nested.erase(name);
    // The block is gone by now, so it no longer counts as an outer one. If A and B both contain C,
    // detaching A leaves C, and detaching B then takes C along, unless the plan inserts C itself.
    for (const std::string& inner : nested)
      if (isXref(inner) && !blocks[inner].isInserted && !isNested(inner, false)) detach(inner);
  }
  // Each xref is bound completely or not at all. If one fails, those nested in it are still bound.
  void bind(const std::string& outermost, const std::function<bool(const std::string&)>& fails) {
    if (fails(outermost)) return;
    std::vector<std::string> waiting{outermost};
    // An index and a copied name, because the insertion below may move the elements. An xref that
    // is queued twice is bound once, as it is no longer loaded the second time.
    for (size_t i = 0; i < waiting.size(); ++i) {
      const std::string name = waiting[i];
      if (!is(name, kLoaded)) continue;
      waiting.insert(waiting.end(), blocks[name].nested.begin(), blocks[name].nested.end());
      if (fails(name)) continue;
      blocks[name].state = kBound;
      layers.erase(name + "|Walls");
      layers.insert(name + "$0$Walls");
      // The bound block no longer lists its nested xrefs. They count as inserted instead, so
      // detaching another xref that contains them does not remove them.
      for (const std::string& inner : std::exchange(blocks[name].nested, {})) blocks[inner].isInserted = true;
    }
  }
  // Unloaded and bound blocks keep their state in a file. The others wait to be loaded again, and
  // their layers remain only if retained or used.
  void saveAndRead() {
    for (auto& [name, block] : blocks) {
      if (block.state == kLoaded || block.state == kMissing) block.state = kWaiting;
      dropUnusedLayer(name);
    }
  }

  // A loaded A that contains a waiting B gives "A1", "A|Door", "A|Walls", "A>B", "B0" and "needs
  // A*1", "needs B*1". RandomXrefs::words() must build the same words from the drawing.
  Names words() const {
    Names words = layers;
    for (const auto& [name, block] : blocks) {
      words.insert(name + std::to_string(block.state));
      if (block.state != kBound) words.insert("needs " + name + "*1");
      if (block.state == kLoaded) words.insert(name + "|Door");
      if (block.state == kBound) words.insert(name + "$0$Door");
      for (const std::string& inner : block.nested) words.insert(name + ">" + inner);
    }
    return words;
  }
};

struct RandomXrefs : TestXrefs, testing::WithParamInterface<unsigned> {
  size_t below(size_t n) { return random() % n; }

  void writeFiles() {
    for (const std::string& name : kDrawings) {
      // Without a file and an entry in files, this one becomes kMissing in the model when it is
      // loaded.
      if (name == "Gone") continue;
      const KvDbDatabasePtr site = newSite();
      // Makes an entry even for a drawing without xrefs, since load() takes a name without one for
      // a missing file.
      files[name];
      for (const std::string& inner : kDrawings)
        if (below(3) == 0) attach(site, inner, files[name][inner] = below(4) == 0);
      write(name, site);
    }
  }

  Names words() const {
    // The index is the value of xrefStatus(). An ordinary block has the first one and counts as
    // bound, and two of the values count as waiting.
    constexpr Plan::State kOfStatus[] = {Plan::kBound,   Plan::kLoaded,  Plan::kUnloaded,
                                         Plan::kWaiting, Plan::kMissing, Plan::kWaiting};
    expectNoLooseIds();
    const KvDbBlockTableRecordPtr model = database->getModelSpaceId().safeOpenObject();
    for (const KvDbEntityPtr entity : model->entities())
      EXPECT_FALSE(entity->layerId().openObject().isNull() || entity->linetypeId().openObject().isNull());
    Names words = layers();
    for (const auto& file : KvDbDrawingFileList::of(database).fileList().ownEntries())
      if (file->feature == L"Acad:XRef")
        words.insert("needs " + kvFileNameFromPath(file->fullFileName).toUtf8() + "*" +
                     std::to_string(file->referenceCount));
    for (const std::string& name : blocks()) {
      const KvDbBlockTableRecordPtr each = KvDbSymUtil::getBlockId(wide(name), database).safeOpenObject();
      words.insert(name.ends_with("Door") ? name : name + std::to_string(kOfStatus[each->xrefStatus()]));
      KvDbObjectIdArray nested;
      if (each->isFromExternalReference()) KvDbXRefManExt::getNestedXRefIds(each, nested);
      for (const KvDbObjectId& id : nested) words.insert(name + ">" + KvDbSymUtil::getSymbolName(id).toUtf8());
      if (each->xrefDatabase()) {
        EXPECT_TRUE(shownBy(each).starts_with(name + "|Walls " + name + "|Door ")) << shownBy(each);
      }
    }
    return words;
  }

  // Adds a line to the plan that uses records of the xref, and makes these records current.
  void use(const std::string& name) {
    const KvDbLinePtr line = KvDbLine::createObject();
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
    EXPECT_EQ(line->setLayer(block(name)->newIterator()->entity()->layerId()), eOk);
    EXPECT_EQ(line->setLinetype(wide(name + "|Spare")), eOk);
    database->setCLAYER(line->layerId());
    database->setCELTYPE(line->linetypeId());
  }

  void bind(const std::string& name, Plan& next) {
    // Must be read before binding, because the counter is below zero once a reactor has thrown.
    const bool mayFail = events.untilThrow >= 0;
    // Only the drawing can tell how far a disturbed bind came, so whatever is still an xref there
    // counts as failed. Without a planned throw nothing may fail, and the model binds all.
    const auto follow = [&] {
      next.bind(name, [&](const std::string& each) { return mayFail && block(each)->isFromExternalReference(); });
    };
    try {
      (void)KvDbXRefMan::bind(block(name));
    } catch (...) {
      follow();
      throw;
    }
    follow();
  }

  // Where it can, the model changes before the drawing, so that step() has both possible outcomes
  // at hand if a reactor throws.
  void change(const std::string& name, Plan& next) {
    const size_t what = below(9);
    log += " " + name + std::to_string(what);
    if (!next.isXref(name) || what == 0) {
      next.blocks[name].isInserted = true;
      block(name).isNull() ? attach(database, name) : insert(block(name)->objectId());
    } else if (what == 8 && next.is(name, Plan::kLoaded)) {
      next.blocks[name].isUsed = true;
      use(name);
    } else if (what == 5) {
      next.unload(name);
      KvDbXRefMan::unload(block(name));
    } else if (what == 6) {
      // Determined before the model changes. If a loaded A contains B, detaching B is refused, but
      // it works once A is unloaded.
      const bool isRefused = next.isNested(name, true);
      if (!isRefused) next.detach(name);
      EXPECT_EQ(KvDbXRefMan::detach(block(name)), isRefused ? eNestedXref : eOk);
    } else if (what == 7) {
      bind(name, next);
    } else {
      next.load(name, files);
      if (KvDbXRefMan::load(block(name)) != kThrown) return;
      // A load that a reactor has stopped leaves everything as it was before, except that the xref
      // now waits. An unloaded A thus goes from "A2" to "A0".
      next = plans.back();
      next.blocks[name].state = Plan::kWaiting;
    }
  }

  void step() {
    startChangedStep(database);
    // Drops the plans that could have been redone. With five plans and now at 2, three remain, and
    // the new one gets index 3, which is now the value of now.
    plans.resize(++now);
    Plan next = plans.back();
    // One step in four lets a reactor throw, after a random count from 0 to 15. The count may be
    // too high for the operation, which then completes.
    events.untilThrow = below(4) == 0 ? static_cast<int>(below(16)) : -1;
    events.raise = [isOurs = below(2) == 0] { isOurs ? throw KvError(kThrown) : throw std::runtime_error("reactor"); };
    const bool isArmed = events.untilThrow >= 0;
    const std::string name = kDrawings[below(std::size(kDrawings))];
    try {
      change(name, next);
    } catch (...) {
      log += "!";
      EXPECT_TRUE(isArmed && events.untilThrow < 0) << "only reactors throw" << log;
      // An operation that was interrupted has either been completed or left no trace. If the
      // drawing does not match the new plan, it has to match the old one, which the test checks
      // after the step.
      if (words() != next.words()) next = plans.back();
    }
    // Disarmed here, so that no reactor throws during the checks or a later undo.
    events.untilThrow = -1;
    // Added even if nothing has changed, to keep one plan for each step that can be undone.
    plans.push_back(next);
  }

  // Once the undo history is gone, the present plan is the only state left to return to.
  void startHistoryWith(Plan plan) {
    plans = {plan};
    now = 0;
  }

  std::mt19937 random{GetParam()};
  Files files;
  // Starts with one default plan, for the drawing without xrefs. The element at now describes the
  // present state, and those after it can be redone.
  std::vector<Plan> plans{1};
  size_t now = 0;
  std::string log;
};

TEST_P(RandomXrefs, agreeWithAPlainModel) {
  kvdbSetDiffUndoEnabled(GetParam() % 3 == 0);
  writeFiles();
  // Sets the same value in the drawing and in its first plan, from which all later ones are
  // copied.
  database->setVISRETAIN(plans[0].retains = GetParam() % 2 == 0);
  for (int i = 0; i < 70 && !HasFailure(); ++i) {
    const size_t what = below(40);
    // If there is nothing to undo or redo, the number falls through to a later branch, mostly to a
    // new step.
    if (what < 8 && now > 0) {
      log += " undo";
      database->undo();
      --now;
    } else if (what < 20 && now + 1 < plans.size()) {
      log += " redo";
      database->redo();
      ++now;
    } else if (what == 20) {
      log += " clear";
      database->clearUndo();
      startHistoryWith(plans[now]);
    } else if (what == 21 || what == 22) {
      const KvDbWriteOptions formats[] = {{}, {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDxf}};
      const size_t format = below(std::size(formats));
      log += " file" + std::to_string(format);
      services.warnings.clear();
      database = throughFile(database, formats[format]);
      for (const auto& warning : services.warnings) ADD_FAILURE() << warning.second.toUtf8() << log;
      database->setFilename(pathOf("plan"));
      plans[now].saveAndRead();
      startHistoryWith(plans[now]);
    } else {
      step();
    }
    EXPECT_EQ(words(), plans[now].words()) << log;
    // Holds after a throw as well: an interrupted operation must not leave a transaction open.
    EXPECT_EQ(database->numActiveTransactions(), 0);
  }
  // The setting is not tied to one drawing, so it is reset for the tests that follow.
  kvdbSetDiffUndoEnabled(false);
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomXrefs, testing::Range(0u, 14u));

} // namespace
