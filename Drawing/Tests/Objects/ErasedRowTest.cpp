// Iterators pass over long rows of erased objects at once. They must still find each living one.
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbXrecord.h"
#include "TestDrawing.h"
#include <random>

namespace {

using Ids = std::vector<KvDbObjectId>;

// Keeps three lists in step: index i stands for the line, the layer and the dictionary entry that
// one add() made. The lists never shrink, so they also remember the erased objects, and
// expectFound() derives from them what iterators should return.
class ErasedRow : public TestDrawing {
protected:
  KvDbBlockTableRecordPtr model() const { return openAs<KvDbBlockTableRecord>(database->getModelSpaceId()); }
  KvDbSymbolTablePtr layers() const { return openAs<KvDbSymbolTable>(database->getLayerTableId()); }
  KvDbDictionaryPtr entries() const { return openAs<KvDbDictionary>(m_dictionary); }

  // The name comes from the count before anything is appended, so the first is "Object 0" and no
  // name occurs twice.
  void add() {
    const KvString name = KvString().format(L"Object %d", static_cast<int>(m_lines.size()));
    m_lines.push_back(model()->appendKvDbEntity(KvDbLine::createObject()));
    m_layers.push_back(addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), name.c_str()));
    m_entries.push_back(entries()->setAt(name, KvDbXrecord::createObject()));
  }
  // Opens erased objects as well, since erasing = false has to reach them. Those that cannot be
  // opened are passed over.
  void erase(size_t i, bool erasing) {
    for (const Ids* list : {&m_lines, &m_layers, &m_entries}) {
      const KvDbObjectPtr object = (*list)[i].openObject(KvDb::kForWrite, true);
      if (!object.isNull()) (void)object->erase(erasing);
    }
  }
  // Walks each container in both directions and compares the result with the remembered ids that
  // are not erased, in the order in which they were added.
  void expectFound(const std::string& after) {
    SCOPED_TRACE(after);
    for (const bool isForward : {true, false}) {
      Ids lines, layers, entries;
      for (const auto it = model()->newIterator(isForward); !it->done(); it->step(isForward))
        lines.push_back(it->objectId());
      // Layer zero is in the table without add(), so it has no place in m_layers and is left out.
      for (const auto it = this->layers()->newIterator(isForward); !it->done(); it->step(isForward))
        if (it->getRecordId() != database->getLayerZeroId()) layers.push_back(it->getRecordId());
      const KvDbDictionaryPtr dictionary = this->entries();
      for (const auto it = dictionary->newIterator(isForward ? KvRx::kDictById : KvRx::kDictByIdReversed); !it->done();
           it->next())
        entries.push_back(it->objectId());
      const auto living = [&](Ids ids) {
        std::erase_if(ids, [](const KvDbObjectId& id) { return id.isErased(); });
        // The list is in forward order, so it is turned round for the backward walk.
        if (!isForward) std::ranges::reverse(ids);
        return ids;
      };
      EXPECT_EQ(lines, living(m_lines));
      EXPECT_EQ(layers, living(m_layers));
      Ids listed = living(m_entries); // an unerased object does not return to its dictionary
      std::erase_if(listed, [&](const KvDbObjectId& id) { return !dictionary->has(id); });
      EXPECT_EQ(entries, listed);
    }
  }

private:
  const KvDbObjectId m_dictionary =
      openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"Rows", KvDbDictionary::createObject());
  Ids m_lines, m_layers, m_entries;
};

TEST_F(ErasedRow, hidesNoLivingObject) {
  // The fixed seed repeats the same steps in every run, so the step named in a failure can be
  // reached again.
  std::mt19937 random(59);
  constexpr size_t kFirst = 100;
  for (size_t i = 0; i < kFirst; ++i) add();
  for (int step = 0; step < 200 && !HasFailure(); ++step) {
    // The start is between 0 and 69, so a row of 30 ends at index 99 at the latest and stays
    // within the objects made at first.
    const size_t from = random() % (kFirst - 30);
    const auto eraseRow = [&] {
      for (size_t i = from; i < from + 30; ++i) erase(i, true);
    };
    // With undo recorded, erased objects stay in the database. Without it they would leave for
    // good, and the second case could bring nothing back.
    database->startUndoRecord();
    switch (random() % 4) {
    case 0: add(); break;
    case 1: erase(from, false); break;
    case 2: eraseRow(); break;
    default:
      database->startTransaction();
      eraseRow();
      expectFound("a row was erased in a transaction");
      // Aborting revives the row without a call to erase(i, false), so iterators must notice that
      // change as well. The check after the switch sees to it.
      database->abortTransaction();
    }
    expectFound("step " + std::to_string(step));
  }
}

TEST_F(ErasedRow, hidesNothingInADictionaryOutsideTheDrawing) {
  const KvDbDictionaryPtr outside = KvDbDictionary::createObject();
  database->startUndoRecord();
  Ids ids;
  for (int i = 0; i < 30; ++i) {
    const KvDbObjectId id = entries()->setAt(KvString().format(L"%d", i), KvDbXrecord::createObject());
    // The same object gets an entry in both dictionaries, but the outer one was never added to a
    // database.
    ids.push_back(outside->setAt(KvString().format(L"%d", i), openAs(id)));
    EXPECT_EQ(openAs(id)->erase(), eOk);
  }
  EXPECT_TRUE(outside->newIterator()->done());
  // One object comes back from the middle of an erased row. The iterator has to stop at index 5
  // instead of passing over the whole row as before.
  EXPECT_EQ(ids[5].safeOpenObject(KvDb::kForWrite, true)->erase(false), eOk);
  EXPECT_EQ(outside->newIterator()->objectId(), ids[5]);
}

} // namespace
