// Random work with the scales of block references, held against a plain model after each step. KV_ANNOTATION_ROUNDS
// sets the number of rounds.
#include "FromEnvironment.h"
#include "AnnotationScales.h"
#include "Entities/DbEntityImpl.h"
#include "Entities/EntityChecks.h"
#include <random>

namespace {

// Makes the same random changes to block references and to a plain Model, then compares both as
// text. Tag number i of the model stands for the reference ids[i], and scales are known by their
// index, so these lists must stay parallel. Each step undoes, redoes, or runs a transaction of one
// to four changes. Copies of the model from before each step form stacks that must match the undo
// records of the database one for one. Each round seeds the generator with its own number.
struct Data {
  size_t scale;
  double x;
};
// `first` is an index into `data`, not a scale, so it has to move when an entry before it is
// erased. Data of scales that are not listed stay here, because the scale may return.
struct Tag {
  std::vector<Data> data;
  size_t first = 0; // the default
  bool isErased = false;
};
struct Model {
  std::vector<Tag> tags;
  std::vector<int> names = {0, 1, 2, 3}; // of the scales
  std::vector<bool> isListed = {true, true, true, true};
  size_t current = 0;

  bool isListedIn(const Data& data) const { return isListed[data.scale]; }
  // Gives data.size() if no scale of the tag is listed, so callers first make sure that one
  // remains.
  size_t firstListed(const Tag& tag) const {
    return size_t(std::ranges::find_if(tag.data, [&](const Data& each) { return isListedIn(each); }) -
                  tag.data.begin());
  }
  // Also true for a tag without data, as erased ones may be, which is why removeOrRestore tests
  // isErased first.
  bool isOnlyScaleOf(const Tag& tag, size_t scale) const {
    return std::ranges::none_of(tag.data, [&](const Data& each) { return each.scale != scale && isListedIn(each); });
  }
  // What a position change affects: the data for the current scale or, if the tag has none, the
  // default.
  Data& shown(Tag& tag) const {
    for (Data& data : tag.data)
      if (data.scale == current) return data;
    return tag.data[tag.first];
  }
};

struct RandomScales : AnnotationScales {
  static KvString nameOf(int number) { return KvString().format(L"S%d", number); }

  RandomScales() {
    for (size_t i = 0; i < model.names.size(); ++i) {
      const KvDbAnnotationScalePtr added = KvDbAnnotationScale::createObject();
      EXPECT_EQ(added->setName(nameOf(int(i))), eOk);
      // Scale i has i + 1 drawing units, which is why the expected size of its data is data.scale
      // + 1.
      EXPECT_EQ(added->setDrawingUnits(double(i + 1)), eOk);
      EXPECT_EQ(scales(database)->addContext(added), eOk);
      contexts.push_back(scales(database)->getContext(nameOf(int(i))));
      scaleIds.emplace_back(reinterpret_cast<KvDbStub*>(contexts.back()->uniqueIdentifier()));
    }
    database->setCANNOSCALE(contexts[0]);
  }
  void placeTags() {
    // References of earlier rounds stay in the drawing but are no longer compared. Names, listing
    // and the current scale carry over in the model as in the drawing.
    ids.clear();
    model.tags.clear();
    for (int i = 0; i < 3; ++i) {
      ids.push_back(placeTag({1.0 * i, 0, 0})->objectId());
      openAs<KvDbBlockReference>(ids.back())->setScaleFactors({1, 1, 1});
      model.tags.push_back({{{model.current, 1.0 * i}}});
    }
    // Undo must not reach back before the tags, since the stacks of models start empty.
    database->clearUndo();
  }

  std::string expected() const {
    // Right after the first placing this gives "S0| *S0 0 x1| *S0 1 x1| *S0 2 x1". An erased tag
    // leaves just its bar, as in found.
    std::string all = KvString(nameOf(model.names[model.current])).toUtf8();
    for (const Tag& tag : model.tags) {
      all += "|";
      std::vector<std::string> lines;
      for (size_t i = 0; i < tag.data.size() && !tag.isErased; ++i)
        if (const Data& data = tag.data[i]; model.isListedIn(data))
          lines.push_back(line(i == tag.first, nameOf(model.names[data.scale]), data.x, double(data.scale + 1)));
      all += joined(lines);
    }
    return all;
  }
  static std::string line(bool isDefault, const KvString& name, double x, double size) {
    char text[80];
    std::snprintf(text, sizeof text, " %s%s %.6g x%.6g", isDefault ? "*" : "", name.toUtf8().c_str(), x, size);
    return text;
  }
  static std::string joined(std::vector<std::string> lines) {
    // The managers and the dictionaries may have another order than the model, so the order must
    // not count.
    std::ranges::sort(lines);
    std::string all;
    for (const std::string& each : lines) all += each;
    return all;
  }
  static void addLine(std::vector<std::string>& lines, const KvDbObject* object) {
    const KvDbBlkRefObjectContextDataPtr data = KvDbBlkRefObjectContextData::cast(object);
    if (data.isNull()) return lines.push_back(" ?");
    if (data->context()) // otherwise the scale has been removed from the list
      lines.push_back(line(data->isDefaultContextData(), data->context()->getName(), data->positionInEcs().x,
                           data->scaleFactors().sx));
  }
  // What the managers have, or what the dictionaries have.
  std::string found(bool inDictionaries) const {
    std::string all = database->getCANNOSCALE()->getName().toUtf8();
    for (const KvDbObjectId& id : ids) {
      all += "|";
      std::vector<std::string> lines;
      const KvDbObjectPtr tag = id.openObject();
      if (tag.isNull()) continue;
      if (!inDictionaries) {
        for (KvDbObjectContextDataIterator it(kvdbEntityImplOf(tag)->annotationScales()); !it.done(); it.next())
          addLine(lines, it.contextData());
      } else if (const KvDbDictionaryPtr extension = tag->extensionDictionary().openObject(); !extension.isNull()) {
        const KvDbDictionaryPtr collections = extension->getAt(L"AcDbContextDataManager", KvDb::kForRead);
        const KvDbDictionaryPtr entries =
            collections.isNull() ? nullptr : collections->getAt(KVDB_ANNOTATIONSCALES_COLLECTION, KvDb::kForRead);
        if (!entries.isNull())
          for (KvDbDictionaryIterator& entry : *entries) addLine(lines, entry.getObject());
      }
      all += joined(lines);
    }
    return all;
  }
  // A file for programs that do not know annotation scales must contain all of them.
  void checkFile(const std::string& what) {
    // The comparison is skipped while a scale is missing from the list.
    if (std::ranges::any_of(model.isListed, [](bool isListed) { return !isListed; })) return;
    const KvDbDatabasePtr read = throughFile(database, {KvDb::kDwg, KvDb::vAC18});
    for (const KvDbObjectId& id : ids) {
      if (id.isErased()) continue;
      EXPECT_EQ(filed(read->getKvDbObjectId(id.getHandle())), filed(id)) << what;
    }
  }
  void check(const std::string& what) {
    const std::string wanted = expected();
    EXPECT_EQ(found(false), wanted) << what;
    EXPECT_EQ(found(true), wanted) << what << ", in the dictionaries";
  }

  // Needs a count above 0, because count - 1 would wrap around.
  size_t any(size_t count) { return std::uniform_int_distribution<size_t>(0, count - 1)(random); }

  // One change of the drawing and of the model.
  void change() {
    const size_t which = any(ids.size()), scale = any(contexts.size());
    Tag& tag = model.tags[which];
    const auto at = std::ranges::find(tag.data, scale, &Data::scale);
    const bool hasScale = at != tag.data.end();
    const size_t place = size_t(at - tag.data.begin());
    const size_t act = any(10);
    // Comes before the test for listing, since it is the one act that can work on a scale that is
    // not listed.
    if (act == 9) return removeOrRestore(scale);
    if (!model.isListed[scale]) return;
    if (act == 7) {
      // Numbers from 10 up cannot meet the first names, 0 to 3.
      model.names[scale] = 10 + int(any(1000000));
      EXPECT_EQ(contexts[scale]->setName(nameOf(model.names[scale])), eOk);
      return;
    }
    if (act == 8) {
      model.current = scale;
      return database->setCANNOSCALE(contexts[scale]);
    }
    if (tag.isErased) return;
    const KvDbBlockReferencePtr open = openAs<KvDbBlockReference>(ids[which]);
    const KvDbObjectContextPEPtr extension = kvdbContextsOf(open);
    switch (act) {
    case 0:
    case 1:
      EXPECT_EQ(extension->addContext(open, contexts[scale]), eOk);
      // New data start at the place of the default. Adding a scale that the tag already has
      // succeeds and changes nothing.
      if (!hasScale) tag.data.push_back({scale, tag.data[tag.first].x});
      break;
    case 2:
      if (model.isOnlyScaleOf(tag, scale)) break; // it would get the current scale when it is closed
      EXPECT_EQ(extension->removeContext(open, contexts[scale]), hasScale ? eOk : eKeyNotFound);
      if (!hasScale) break;
      tag.data.erase(at);
      // If the default itself was removed, the first listed scale follows it. Otherwise the index
      // drops by one when the erased entry stood before it: with the default at 2, erasing entry 0
      // gives 1.
      tag.first = tag.first == place ? model.firstListed(tag) : tag.first - (place < tag.first);
      break;
    case 3:
      open->setPosition({1.0 * any(100), 0, 0});
      model.shown(tag).x = open->position().x;
      break;
    case 4:
      EXPECT_EQ(open->transformBy(KvGeMatrix3d::translation({1, 0, 0})), eOk);
      // A transformation moves the data of all scales, even of those not listed, whereas
      // setPosition changes only the shown ones.
      for (Data& data : tag.data) ++data.x;
      break;
    case 5:
      EXPECT_EQ(extension->setDefaultContext(open, contexts[scale]), eOk);
      // Setting a default that the tag does not have is also answered with eOk, but leaves the
      // default as it was.
      if (hasScale) tag.first = place;
      break;
    case 6:
      // No copies are made once there are nine ids, erased ones included.
      if (any(3) == 0 || ids.size() > 8) {
        EXPECT_EQ(open->erase(), eOk);
        tag.isErased = true;
        break;
      }
      const KvDbBlockReferencePtr copy = open->clone();
      ids.push_back(block(database->getModelSpaceId())->appendKvDbEntity(copy));
      // The explicit copy is made before the vector grows, because growing may invalidate `tag`.
      model.tags.push_back(Tag(tag));
      break;
    }
  }

  // Removes the scale from the list of the drawing, or returns it to the list.
  void removeOrRestore(size_t scale) {
    if (!model.isListed[scale]) {
      // A removed scale is an erased object, so it is opened in spite of that and its erasing is
      // taken back. Its data then count again, but defaults that moved away do not return.
      EXPECT_EQ(scaleIds[scale].openObject(KvDb::kForWrite, true)->erase(false), eOk);
      model.isListed[scale] = true;
      return;
    }
    const auto needsIt = [&](const Tag& tag) { return !tag.isErased && model.isOnlyScaleOf(tag, scale); };
    // The current scale stays, and so does one that is the last listed scale of a living tag.
    if (scale == model.current || std::ranges::any_of(model.tags, needsIt)) return;
    EXPECT_EQ(scales(database)->removeContext(nameOf(model.names[scale])), eOk);
    // Must precede the loop, so that firstListed passes over this scale.
    model.isListed[scale] = false;
    for (Tag& tag : model.tags)
      if (!tag.isErased && tag.data[tag.first].scale == scale) tag.first = model.firstListed(tag);
  }

  std::mt19937 random;
  Model model;
  std::vector<KvDbObjectId> ids; // of undone copies too: they are erased
  std::vector<KvDbAnnotationScalePtr> contexts;
  std::vector<KvDbObjectId> scaleIds;
};

} // namespace

TEST_F(RandomScales, agreeWithAModel) {
  const auto rounds = unsigned(fromEnvironment("KV_ANNOTATION_ROUNDS", 15));
  for (unsigned round = 0; round < rounds && !HasFailure(); ++round) {
    random.seed(round);
    placeTags();
    std::vector<Model> undone, redone;
    // The ids of copies that do not exist in a state belong to erased tags.
    const auto restore = [&](const Model& state) {
      model = state;
      while (model.tags.size() < ids.size()) model.tags.push_back({{}, 0, true});
    };
    for (int step = 0; step < 40 && !HasFailure(); ++step) {
      const std::string what = "round " + std::to_string(round) + ", step " + std::to_string(step);
      const size_t act = any(6);
      // With an empty stack, the act falls through to a change.
      if (act == 0 && !undone.empty()) {
        redone.push_back(model);
        database->undo();
        restore(undone.back());
        undone.pop_back();
      } else if (act == 1 && !redone.empty()) {
        undone.push_back(model);
        database->redo();
        restore(redone.back());
        redone.pop_back();
      } else {
        const Model before = model;
        const bool aborts = any(4) == 0;
        // An aborted transaction gets no undo record, since it adds no model to `undone` either.
        if (!aborts) database->startUndoRecord();
        database->startTransaction();
        database->setLTSCALE(100.0 * round + step + 2); // so that each step has something to undo
        for (size_t i = any(4) + 1; i > 0; --i) change();
        aborts ? database->abortTransaction() : database->endTransaction();
        if (aborts) {
          restore(before);
        } else {
          undone.push_back(before);
        }
        redone.clear(); // the changes have ended redo, even if they were taken back
      }
      check(what);
    }
    checkFile("round " + std::to_string(round));
  }
}
