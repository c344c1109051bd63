// Random work with layers and their states, compared with a plain model after each step. KV_LAYER_STATE_ROUNDS sets the
// number of rounds, for longer runs.
#include "FromEnvironment.h"
#include "TestLayerStates.h"
#include <cstdlib>
#include <random>

namespace {

// The defaults describe a newly added layer, since plan.layers[id] creates an entry with them and
// check() then compares it with the real layer.
struct Look {
  int color = 7;
  bool isOff = false, isLocked = false, isDashed = false;
  bool operator==(const Look&) const = default;
};
struct State {
  // Kept by name while the looks are kept by id: after a renaming, a restore still finds the
  // layer's look but no longer makes that layer current.
  KvString current;
  std::map<KvDbObjectId, Look> layers;
};
struct Plan {
  std::map<KvDbObjectId, Look> layers;
  std::map<KvDbObjectId, KvString> names;
  std::map<KvString, State> states;
  KvDbObjectId current;
};

struct RandomStates : LayerStates {
  RandomStates() {
    for (const KvDbObjectId& id : {zero, walls, pipes}) plan.layers[id], plan.names[id] = open(id)->getName();
    plan.current = zero;
    dashed = linetype(L"Dashed");
  }

  // The count must not be 0. The generator keeps its default seed, so a failing round comes back
  // in the next run.
  unsigned pick(size_t count) { return static_cast<unsigned>(random() % count); }
  template<class Map> auto anyOf(Map& map) { return std::next(map.begin(), pick(map.size())); }
  // The counter is not part of Plan, so undo never sets it back and no name is given out twice.
  KvString newName() { return KvString().format(L"N%d", ++lastName); }

  void changeLayers() {
    // This copies the pair, so id outlives the map entry that case 2 erases.
    const auto [id, name] = *anyOf(plan.names);
    Look& look = plan.layers[id];
    switch (pick(6)) {
    case 0: {
      const KvString added = newName();
      const KvDbObjectId layer = add(added.c_str());
      plan.layers[layer], plan.names[layer] = added;
      break;
    }
    case 1:
      if (id == zero) break;
      open(id)->setName(plan.names[id] = newName());
      break;
    // Layer 0 and the current layer have to stay, which also keeps plan.names from becoming empty
    // for anyOf(). Saved states keep their entry for the erased layer.
    case 2:
      if (id == zero || id == plan.current) break;
      EXPECT_EQ(open(id)->erase(), eOk);
      plan.layers.erase(id), plan.names.erase(id);
      break;
    case 3: database->setCLAYER(plan.current = id); break;
    default:
      look = {static_cast<int>(pick(9)) + 1, pick(2) == 0, pick(2) == 0, pick(2) == 0};
      open(id)->setColorIndex(static_cast<KvInt16>(look.color));
      open(id)->setIsOff(look.isOff);
      open(id)->setIsLocked(look.isLocked);
      open(id)->setLinetypeObjectId(look.isDashed ? dashed : database->getLinetypeContinuousId());
    }
  }

  void changeStates() {
    const KvString fresh = newName();
    if (plan.states.empty() || pick(4) == 0) {
      // With states present, half of the saves replace an existing one.
      const KvString name = plan.states.empty() || pick(2) ? fresh : anyOf(plan.states)->first;
      EXPECT_EQ(states->saveLayerState(name, Manager::kMaskAll), eOk);
      plan.states[name] = {plan.names[plan.current], plan.layers};
      return;
    }
    const auto found = anyOf(plan.states);
    // A copy, as the key goes away with its entry when the state is renamed or deleted.
    const KvString name = found->first;
    State& state = found->second;
    const auto [id, layerName] = *anyOf(plan.names);
    switch (pick(6)) {
    case 0:
      EXPECT_EQ(states->renameLayerState(name, fresh), eOk);
      plan.states[fresh] = state;
      plan.states.erase(name);
      break;
    case 1:
      EXPECT_EQ(states->deleteLayerState(name), eOk);
      plan.states.erase(name);
      break;
    case 2:
      EXPECT_EQ(states->removeLayerStateLayers(name, {layerName}), eOk);
      state.layers.erase(id);
      break;
    case 3:
      EXPECT_EQ(states->addLayerStateLayers(name, {id}), eOk);
      // A layer that the state already lists keeps its saved look; only a missing one is added as
      // it looks now.
      state.layers.try_emplace(id, plan.layers[id]);
      break;
    default:
      EXPECT_EQ(states->restoreLayerState(name), eOk);
      // Layers erased since the saving are passed over, and layers that the state lacks keep their
      // look. If no layer bears the saved current name, the current layer stays.
      for (const auto& [layer, look] : state.layers)
        if (plan.layers.contains(layer)) plan.layers[layer] = look;
      for (const auto& [layer, itsName] : plan.names)
        if (itsName == state.current) plan.current = layer;
    }
  }

  void check() {
    std::map<KvDbObjectId, Look> layers;
    for (const KvDbLayerTableRecordPtr layer : openAs<KvDbSymbolTable>(database->getLayerTableId())->records())
      layers[layer->objectId()] = {layer->colorIndex(), layer->isOff(), layer->isLocked(),
                                   layer->linetypeObjectId() == dashed};
    ASSERT_TRUE(layers == plan.layers);
    ASSERT_EQ(database->getCLAYER(), plan.current);
    KvArray<KvString> found;
    (void)states->getLayerStateNames(found); // there may be no dictionary yet
    ASSERT_EQ(found.size(), plan.states.size());
    for (const auto& [name, state] : plan.states) {
      // A state matches if its current layer has the same name and its layers all exist with the
      // saved looks. Layers added later do not count: a state of three layers still matches when a
      // fourth appears.
      const bool isSame =
          state.current == plan.names[plan.current] && std::ranges::all_of(state.layers, [this](const auto& each) {
            const auto present = plan.layers.find(each.first);
            return present != plan.layers.end() && present->second == each.second;
          });
      ASSERT_EQ(states->compareLayerStateToDb(name), isSame) << name.toUtf8();
    }
  }

  std::mt19937 random;
  Plan plan;
  KvDbObjectId dashed;
  int lastName = 0;
};

TEST_F(RandomStates, agreeWithAPlainModel) {
  // history[now] is the model of the present drawing, with undo steps before it and redo steps
  // after it. After three steps there are four plans and now is 3; one undo makes it 2, and redo
  // is possible as 2 + 1 < 4.
  std::vector<Plan> history{plan};
  size_t now = 0;
  for (int round = 0, last = fromEnvironment("KV_LAYER_STATE_ROUNDS", 400); round < last; ++round) {
    SCOPED_TRACE(round);
    const unsigned kind = pick(10);
    if (kind == 0 && now > 0) {
      database->undo();
      plan = history[--now];
    } else if (kind == 1 && now + 1 < history.size()) {
      database->redo();
      plan = history[++now];
    } else if (kind == 2) {
      const Plan before = plan;
      database->startTransaction();
      changeStates();
      changeLayers();
      database->abortTransaction();
      plan = before;
      history.resize(now + 1); // the aborted work has cleared redo
      database->clearRedo();
    } else {
      database->startUndoRecord();
      // New work ends the chance of redo, so the plans after now are dropped before the new one is
      // added.
      history.resize(now + 1);
      // Each step changes something, since undo passes over empty ones.
      database->setLTSCALE(round + 1);
      pick(2) ? changeLayers() : changeStates();
      history.push_back(plan);
      ++now;
    }
    check();
    // A failed ASSERT leaves check() only, so the loop has to stop by itself.
    if (HasFatalFailure()) return;
  }
}

} // namespace
