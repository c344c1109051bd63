// Random changes of a dictionary and its entries. Undo, redo and aborted transactions must restore every state.
#include "Dictionaries/DbDrawingDictionaries.h"
#include "UndoHost.h"
#include "DbXrecord.h"
#include "ResBuf.h"
#include "TestDictionaries.h"
#include "UndoSteps.h"
#include <random>
#include <set>

KV_CONS_DEFINE_MEMBERS(Shape, KvDbObject, KvDbNewObject<Shape>);

namespace {

// The parameters are the seed of the random changes and the setting for kvdbSetDiffUndoEnabled(),
// which is made before the drawing exists.
class DictionaryUndo : public UndoHost, public testing::WithParamInterface<std::tuple<int, bool>> {
protected:
  DictionaryUndo() {
    kvdbSetDiffUndoEnabled(std::get<1>(GetParam()));
    createDrawing(1000);
    KvDbDrawingDictionaries::of(database).createNamedObjectsDictionary();
  }
  KvDbDictionaryPtr root() {
    return KvDbDictionaryPtr(database->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite));
  }
  // Gives 0 to n - 1; n must not be 0.
  int pick(int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); }
  KvString name() {
    // The few names clash often: a with A, and the last two with each other, differ only in case.
    // The names * and empty ask for generated ones.
    static const KvChar* const names[] = {L"a", L"A", L"b", L"C", L"d", L"*", L"", L"\u0416", L"\u0436"};
    return names[pick(std::size(names))];
  }

  void change() {
    const KvDbDictionaryPtr dictionary = root();
    const KvDbObjectId some =
        ids.empty() ? KvDbObjectId() : ids[static_cast<size_t>(pick(static_cast<int>(ids.size())))];
    const KvDbObjectPtr object = some.openObject(KvDb::kForWrite);
    // Numbers 0 to 8 pick one change each, 9 and 10 both add an entry, so adding is twice as
    // likely as any other change.
    switch (pick(11)) {
    case 0: dictionary->remove(name()); break;
    case 1: dictionary->setName(name(), name()); break;
    case 2:
      if (!object.isNull()) kvThrowIfFailed(object->erase());
      break;
    case 3:
      if (!object.isNull()) dictionary->setAt(name(), object); // possibly a second name for the same object
      break;
    case 4:
      if (!object.isNull()) object->createExtensionDictionary();
      break;
    case 5:
      // The result is ignored, because an extension that still has data rightly refuses.
      if (!object.isNull()) object->releaseExtensionDictionary();
      break;
    case 6:
      if (!object.isNull())
        kvThrowIfFailed(object->createXrecord(L"data")->appendRbChain(KvResBuf::newRb(70, KvInt16(pick(100)))));
      break;
    // This and the next change write an undo image of the whole dictionary.
    case 7: dictionary->setTreatElementsAsHard(pick(2)); break;
    case 8: dictionary->setMergeStyle(static_cast<KvDb::DuplicateRecordCloning>(pick(6))); break;
    // Undo does not shorten this list, so it also holds ids whose objects are erased at the
    // moment. Those do not open and are skipped.
    default: ids.push_back(dictionary->setAt(name(), KvDbPlaceHolder::createObject()));
    }
  }

  // Describes all that undo must restore as one text, and checks on the way that lookup by name
  // and by id agrees with the walk.
  std::string state() {
    const KvDbDictionaryPtr dictionary = root();
    std::string text = std::to_string(dictionary->mergeStyle()) + (dictionary->isTreatElementsAsHard() ? "h " : "s ");
    std::set<KvDbStub*> stored;
    for (KvDbDictionaryIterator& entry : *dictionary) {
      stored.insert(entry.objectId());
      text += entry.name().toUtf8() + "=" + entry.objectId().getHandle().ascii().toUtf8() + " ";
      EXPECT_EQ(dictionary->getAt(entry.name()), entry.objectId());
    }
    for (const KvDbObjectId& id : ids) {
      EXPECT_EQ(dictionary->has(id), stored.contains(id));
      const KvDbObjectPtr object = id.openObject();
      if (object.isNull()) continue;
      text += id.getHandle().ascii().toUtf8() + (object->extensionDictionary().isNull() ? "; " : "+; ");
      if (const KvDbXrecordPtr data = KvDbXrecord::open(object, L"data", KvDb::kForRead); !data.isNull())
        for (KvDbXrecordIterator& item : *data) text += std::to_string(item.getCurResbuf()->getInt16()) + " ";
    }
    return text;
  }

  std::mt19937 random{static_cast<unsigned>(std::get<0>(GetParam()))};
  std::vector<KvDbObjectId> ids;
};

TEST_P(DictionaryUndo, leadsBackToEveryState) {
  // states[now] describes the drawing as it is. Earlier elements can be reached by undo, later
  // ones by redo.
  std::vector<std::string> states{state()};
  size_t now = 0;
  for (int round = 0; round < 400; ++round) {
    const int what = pick(10);
    // A choice that is not possible falls through: 0 with nothing to undo becomes a redo if there
    // is one, otherwise a new step.
    if (what < 2 && now > 0) {
      database->undo();
      --now;
    } else if (what < 4 && now + 1 < states.size()) {
      ASSERT_TRUE(database->hasRedo());
      database->redo();
      ++now;
    } else if (what == 4) {
      database->startTransaction();
      for (int n = pick(4); n >= 0; --n) change();
      database->abortTransaction();
      // Even an aborted transaction ends the chance to redo, so the later states go.
      states.resize(now + 1);
    } else {
      startChangedStep(database);
      for (int n = pick(3); n >= 0; --n) change();
      // With now at 2 and five states, three are kept and the new one is added at index 3.
      states.resize(++now);
      states.push_back(state());
    }
    ASSERT_EQ(state(), states[now]) << "round " << round << ", choice " << what;
  }
}
TEST_P(DictionaryUndo, ofAnInnerTransactionBringsBackEntriesOfANewDictionary) {
  database->startTransaction();
  const KvDbDictionaryPtr dictionary = KvDbDictionary::createObject();
  root()->setAt(L"new", dictionary);
  const KvDbObjectId entry = dictionary->setAt(L"entry", KvDbPlaceHolder::createObject());
  database->startTransaction();
  EXPECT_EQ(entry.safeOpenObject(KvDb::kForWrite)->erase(), eOk);
  // The dictionary is new in the outer transaction, so aborting the inner one must bring it back
  // with its entry, not discard it.
  EXPECT_EQ(dictionary->erase(), eOk);
  database->abortTransaction();
  EXPECT_EQ(dictionary->getAt(L"entry"), entry);
  EXPECT_FALSE(entry.isErased());
  database->endTransaction();
}

// Seeds 1 to 8, each with both settings, give 16 runs of each test.
INSTANTIATE_TEST_SUITE_P(Seeds, DictionaryUndo, testing::Combine(testing::Range(1, 9), testing::Bool()));

} // namespace
