// Indexes of blocks, and iteration over the entities on some layers.
#include "FromEnvironment.h"
#include "DbBlockIterator.h"
#include "DbDatabaseReactor.h"
#include "DbDictionary.h"
#include "DbIdBuffer.h"
#include "DbIndexFilterManager.h"
#include "DbIndexUpdateData.h"
#include "DbLayerFilter.h"
#include "DbLayerIndex.h"
#include "DbLayerTableRecord.h"
#include "DbObjectOverrule.h"
#include "DbSpatialFilter.h"
#include "RealDrawings.h"
#include "TestReferences.h"
#include <map>
#include <random>
#include <set>

namespace Manager = KvDbIndexFilterManager;
using Ids = std::vector<KvDbObjectId>;

namespace {

// An index of an application, which records how it is updated.
class OwnIndex : public KvDbIndex {
public:
  KV_DECLARE_MEMBERS(OwnIndex);
  // This leaves the list of changes as it was, so that list has a meaning only while isFull is
  // false.
  void rebuildFull(KvDbIndexUpdateData* data) override {
    isFull = true;
    block = data->objectBeingIndexedId();
  }
  void rebuildModified(KvDbBlockChangeIterator* changes) override {
    isFull = false;
    block = changes->updateData()->objectBeingIndexedId();
    // The list holds the changes of the latest update alone.
    changed.clear();
    for (changes->start(); !changes->done(); changes->next()) changed.push_back(changes->id());
    // This comes last because the callback may restart the iterator and change its data; the ids
    // have been noted by then.
    if (onChanges) onChanges(changes);
  }
  // It starts as false, so a test that finds it true knows that a full rebuild took place.
  bool isFull = false;
  KvDbObjectId block;
  Ids changed;
  std::function<void(KvDbBlockChangeIterator*)> onChanges;
};
KV_DB_DEFINE_CLASS(OwnIndex, KvDbIndex, "TEST_INDEX", "Tests");

// The order of the names matters, since the entities are found layer by layer in that order.
KvDbLayerFilterPtr filterFor(std::initializer_list<KvString> names) {
  const KvDbLayerFilterPtr filter = KvDbLayerFilter::createObject();
  for (const KvString& name : names) filter->add(name);
  return filter;
}

// Returns a single null id when no iterator is made. That keeps "the filter cannot be used" apart
// from "no entity matches", which gives an empty list.
Ids walk(const KvDbBlockTableRecord* block, const KvDbFilter* filter) {
  const KvDbBlockIteratorPtr it = KvDbBlockIterator::newFilteredIterator(block, filter);
  Ids found;
  if (it.isNull()) return {KvDbObjectId()};
  for (it->start(); !it->currentId().isNull(); it->nextId()) found.push_back(it->currentId());
  return found;
}

// The yardstick for the iterators: it reads the layer of each entity, ignores case, and returns
// the ids in the order of the block.
Ids search(const KvDbBlockTableRecord* block, const KvString& layer) {
  Ids found;
  for (const KvDbEntityPtr entity : block->entities())
    if (entity->layer().iCompare(layer) == 0) found.push_back(entity->objectId());
  return found;
}

// The class OwnIndex is registered for the life of the fixture, and the layers Walls, Doors and
// Roof exist before a test begins.
class Indexes : public References {
protected:
  Indexes() {
    OwnIndex::rxInit();
    // The member initializers have run before this body, so the id of the layer table can be used
    // here.
    for (const KvChar* name : {L"Walls", L"Doors", L"Roof"}) addRecord<KvDbLayerTableRecord>(layers, name);
  }
  ~Indexes() override {
    // The database goes first, because it may hold objects of OwnIndex, whose class is
    // unregistered next.
    database.release();
    OwnIndex::rxUninit();
  }
  KvDbObjectId add(const KvChar* layer) {
    const KvDbObjectId id = addLine(model, {}, {1, 0, 0});
    EXPECT_EQ(openAs<KvDbEntity>(id)->setLayer(layer), eOk);
    return id;
  }
  KvDbBlockTableRecordPtr space() const { return openAs<KvDbBlockTableRecord>(model, KvDb::kForRead); }
  // The caller keeps the pointer to the index itself, and so can see afterwards how an update
  // treated it.
  KvSmartPtr<OwnIndex> addOwnIndex() {
    const KvSmartPtr<OwnIndex> index = OwnIndex::createObject();
    Manager::addIndex(block(model), index);
    return index;
  }

  const KvDbObjectId layers = database->getLayerTableId(), model = database->getModelSpaceId();
};

} // namespace

TEST_F(Indexes, findEntitiesInTheOrderOfTheLayersInTheFilter) {
  const KvDbObjectId wall = add(L"Walls"), door = add(L"Doors"), second = add(L"Walls");
  // The answers must be the same with and without an index; it may change the speed but not the
  // result.
  for (const bool isIndexed : {false, true}) {
    if (isIndexed) {
      database->setINDEXCTL(1);
      Manager::updateIndexes(database);
    }
    EXPECT_EQ(Manager::numIndexes(space()), isIndexed);
    // The door comes first although a wall was added before it, because Doors is first in the
    // filter. The case of the names does not matter.
    EXPECT_EQ(walk(space(), filterFor({L"DOORS", L"walls"})), (Ids{door, wall, second}));
    // Roof exists but has no entities, so there is an iterator and it finds nothing.
    EXPECT_EQ(walk(space(), filterFor({L"Roof"})), Ids());
    // One unknown name makes the whole filter unusable, even though Walls has entities.
    EXPECT_EQ(walk(space(), filterFor({L"Walls", L"Cellar"})), Ids{KvDbObjectId()}) << "there is no such layer";
  }
  const KvSmartPtr<KvDbFilteredBlockIterator> it =
      KvDbBlockIterator::newCompositeIterator(space(), {filterFor({L"Doors", L"Walls"})});
  EXPECT_TRUE(it->seek(second));
  // The order is door, wall, second, so nothing comes after second.
  EXPECT_EQ(it->nextId(), KvDbObjectId());
  EXPECT_FALSE(it->seek(addLine(model, {}, {})));
  // The answer does not depend on where the iterator stands.
  EXPECT_TRUE(it->acceptsId(door));
  EXPECT_EQ(it->hitShare(), 1);
  // Filters that cannot serve give a null iterator, but an empty list of filters is an error.
  EXPECT_TRUE(KvDbBlockIterator::newCompositeIterator(space(), {filterFor({}), filterFor({})}).isNull());
  EXPECT_TRUE(KvDbBlockIterator::newFilteredIterator(space(), KvDbSpatialFilter::createObject()).isNull());
  EXPECT_EQ(errorCodeOf([&] { (void)KvDbBlockIterator::newCompositeIterator(space(), {}); }), eInvalidInput);

  database->setINDEXCTL(0);
  Manager::updateIndexes(database);
  // With INDEXCTL at 0 the update removes the layer index, and the extension dictionary that held
  // it must go too.
  EXPECT_TRUE(space()->extensionDictionary().isNull());
}

TEST_F(Indexes, areKeptInTheDictionariesOfTheirOwners) {
  const KvDbBlockReferencePtr reference = place(door);
  EXPECT_EQ(Manager::numFilters(reference), 0);
  Manager::removeFilter(reference, KvDbSpatialFilter::desc());
  // Counting or removing filters that are not there must not create a dictionary.
  EXPECT_TRUE(reference->extensionDictionary().isNull());
  const KvDbLayerFilterPtr walls = filterFor({L"Walls"});
  const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
  Manager::addFilter(reference, walls);
  Manager::addFilter(reference, clip);
  EXPECT_EQ(Manager::getFilter(reference, 0), walls);
  EXPECT_EQ(Manager::getFilter(reference, 1), clip);
  // Two filters take the positions 0 and 1; a position past the end gives null and no error.
  EXPECT_TRUE(Manager::getFilter(reference, 2).isNull());
  EXPECT_EQ(Manager::getFilter(reference, KvDbSpatialFilter::desc(), KvDb::kForWrite), clip);
  EXPECT_TRUE(Manager::getFilter(reference, KvDbFilter::desc()).isNull()) << "only the exact class counts";
  {
    // The braces close these dictionaries before the filters are changed again below.
    const KvDbDictionaryPtr extension = reference->extensionDictionary().safeOpenObject();
    const KvDbDictionaryPtr filters = extension->getAt(L"ACAD_FILTER", KvDb::kForRead);
    EXPECT_TRUE(filters->isTreatElementsAsHard());
    EXPECT_EQ(filters->getAt(L"SPATIAL"), clip->objectId());
  }
  const KvDbBlockReferencePtr other = place(door);
  // The clip already belongs to the first reference, so a second one cannot take it. The failed
  // call must not leave an empty dictionary behind.
  EXPECT_EQ(errorCodeOf([&] { Manager::addFilter(other, clip); }), eAlreadyInDb);
  EXPECT_TRUE(other->extensionDictionary().isNull());
  // A clone is not in the database yet, so it can be added.
  Manager::addFilter(other, KvDbSpatialFilterPtr(clip->clone()));
  Manager::addFilter(reference, walls); // it is already there
  EXPECT_EQ(Manager::numFilters(reference), 2);

  Manager::removeFilter(reference, KvDbSpatialFilter::desc());
  EXPECT_EQ(Manager::numFilters(reference), 1);
  EXPECT_EQ(Manager::numFilters(other), 1);
  // With its last filter the reference loses the extension dictionary as well.
  Manager::removeFilter(reference, KvDbLayerFilter::desc());
  EXPECT_TRUE(reference->extensionDictionary().isNull());
}

TEST_F(Indexes, ofApplicationsReceiveEachChangedEntityOnce) {
  const KvDbObjectId first = add(L"Walls"), second = add(L"Walls");
  const KvSmartPtr<OwnIndex> index = addOwnIndex();
  Manager::updateIndexes(database);
  EXPECT_TRUE(index->isFull);
  EXPECT_EQ(index->block, model);
  EXPECT_TRUE(index->isUptoDate());
  Manager::updateIndexes(database);
  EXPECT_TRUE(index->isFull) << "there is no list of changes unless the application asks for it";

  database->setIndexingMode(2);
  // Setting the mode is not enough: changes are listed from this update on.
  Manager::updateIndexes(database); // the list begins
  // Three rounds make six changes to two lines, second before first, with the colours 1, 2 and 3.
  for (int i = 0; i < 3; ++i)
    for (const KvDbObjectId& id : {second, first}) EXPECT_EQ(openAs<KvDbLine>(id)->setColorIndex(i + 1), eOk);
  EXPECT_EQ(openAs<KvDbLine>(first)->erase(), eOk);
  const KvDbObjectId third = add(L"Roof");
  index->onChanges = [&](KvDbBlockChangeIterator* changes) {
    KvDbObjectId id;
    KvUInt8 flags;
    KvUInt32 data;
    // rebuildModified has walked the iterator to its end, so it must start again; it then stands
    // on second, the entity changed first.
    changes->start();
    changes->setCurIdInfo(KvDbIndexUpdateData::kErasedEntity | 5, 7);
    changes->curIdInfo(id, flags, data);
    // The bit kErasedEntity was passed in with the 5 but does not come back: an application cannot
    // mark an entity as erased. The unary plus turns the byte into an int for the comparison.
    EXPECT_EQ(std::tuple(id, +flags, data), std::tuple(second, 5, 7u));
    EXPECT_FALSE(id.isErased());
    EXPECT_TRUE(changes->updateData()->getFlagsAndData(first, flags, data));
    // The first line really was erased, so it has the flag, and its data is still 0.
    EXPECT_EQ(std::pair(+flags, data), std::pair(+KvDbIndexUpdateData::kErasedEntity, 0u));
    // The block's own id is not among the changes, so no data can be attached to it.
    EXPECT_FALSE(changes->updateData()->setIdData(model, 1));
  };
  Manager::updateIndexes(database);
  EXPECT_FALSE(index->isFull);
  // Each entity comes once, in the order of its first change, whether it was recoloured, erased or
  // added.
  EXPECT_EQ(index->changed, (Ids{second, first, third}));
  // The earlier callback expects changes, so it must be replaced before an update that has none.
  index->onChanges = [&](KvDbBlockChangeIterator* changes) { EXPECT_TRUE(changes->done()); };
  Manager::updateIndexes(database);
  const KvSmartPtr<OwnIndex> late = addOwnIndex();
  Manager::updateIndexes(database);
  // The late index was not there for the earlier changes, so a list cannot bring it up to date.
  EXPECT_TRUE(late->isFull && !index->isFull) << "an index that misses changes is rebuilt";
}

TEST_F(Indexes, thatWereUpToDateInTheFileReceiveTheChangesSince) {
  const KvDbObjectId wall = add(L"Walls");
  add(L"Walls");
  KvDbDate later;
  // This date lies far in the future, so the index counts as up to date when the file is read.
  later.setJulianDate(3000000, 0);
  addOwnIndex()->setLastUpdatedAt(later);
  const KvDbDatabasePtr read = services.createDatabase(false);
  // The mode is set before the file is read, so that changes are listed from the start.
  read->setIndexingMode(2);
  read->readFile(streamOf(fileOf(database, {})).get());
  // The handle is the same in both drawings, while an id belongs to one database.
  const KvDbObjectId same = read->getKvDbObjectId(wall.getHandle());
  EXPECT_EQ(openAs<KvDbLine>(same)->setColorIndex(3), eOk);
  Manager::updateIndexes(read);
  const KvDbBlockTableRecordPtr model = read->getModelSpaceId().safeOpenObject();
  const KvSmartPtr<OwnIndex> index = Manager::getIndex(model, OwnIndex::desc());
  EXPECT_FALSE(index->isFull);
  // The other wall was read but not touched, so it must not be listed.
  EXPECT_EQ(index->changed, Ids{same});
}

TEST_F(Indexes, doNotReceiveWhatASaveChangesAndRestores) {
  const KvDbObjectId wall = add(L"Walls");
  KvCmTransparency half; // older versions cannot store it
  half.setAlpha(128);
  EXPECT_EQ(openAs<KvDbEntity>(wall)->setTransparency(half), eOk);
  const KvSmartPtr<OwnIndex> index = addOwnIndex();
  database->setINDEXCTL(1);
  database->setIndexingMode(2);
  Manager::updateIndexes(database);
  // Both saves go to a version without transparency, so the entity has to be changed for the file
  // and restored.
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) (void)fileOf(database, {type, KvDb::vAC15});
  const KvDbIndexPtr layerIndex = Manager::getIndex(space(), KvDbLayerIndex::desc());
  // The layer index must still answer after the saves: they must not count as changes to the
  // block.
  EXPECT_FALSE(layerIndex->newIterator(filterFor({L"Walls"})).isNull());
  Manager::updateIndexes(database);
  // The first update was a full rebuild, which set this to true. False now proves that the list
  // was used, and the next check that it was empty.
  EXPECT_FALSE(index->isFull);
  EXPECT_EQ(index->changed, Ids());
}

TEST_F(Indexes, areNotChangedByAnUpdateWithoutNeed) {
  add(L"Walls");
  database->setINDEXCTL(1);
  Manager::updateIndexes(database);
  struct Listener : KvStaticRxObject<KvDbDatabaseReactor> {
    // The listener is added after the first update, so whatever the second one modifies is a
    // failure.
    void objectModified(const KvDbDatabase*, const KvDbObject* object) override {
      ADD_FAILURE() << object->isA()->name().toUtf8();
    }
  } listener;
  database->addReactor(&listener);
  Manager::updateIndexes(database);
  // The listener is a local object and must be detached before it goes out of scope.
  database->removeReactor(&listener);
}

TEST_F(Indexes, thatUndoBringsBackAreUpdated) {
  const KvDbObjectId wall = add(L"Walls");
  database->setINDEXCTL(1);
  Manager::updateIndexes(database);
  // The record starts after the index was made, so the undo takes back only its removal.
  database->startUndoRecord();
  database->setINDEXCTL(0);
  Manager::updateIndexes(database);
  database->undo();
  EXPECT_EQ(openAs<KvDbEntity>(wall)->setLayer(L"Doors"), eOk);
  Manager::updateIndexes(database);
  // The index that came back lists the wall under Walls. If the update took it as current, the
  // wall would still be found there.
  EXPECT_EQ(walk(space(), filterFor({L"Walls"})), Ids());
}

TEST_F(Indexes, canBeUpdatedDuringAnIteration) {
  const KvDbObjectId first = add(L"Walls"), second = add(L"Walls");
  database->setINDEXCTL(1);
  Manager::updateIndexes(database);
  const KvDbBlockIteratorPtr it = KvDbBlockIterator::newFilteredIterator(space(), filterFor({L"Walls"}));
  EXPECT_EQ(it->currentId(), first);
  EXPECT_EQ(openAs<KvDbEntity>(first)->setLayer(L"Doors"), eOk);
  Manager::updateIndexes(database);
  // The update takes the first line out of the layer while the iterator stands on it. An iterator
  // that merely counted positions could skip the second line, which moves up into the free place.
  EXPECT_EQ(it->nextId(), second);
  EXPECT_TRUE(it->nextId().isNull());
}

TEST_F(Indexes, surviveReactorsThatReplaceAnEntity) {
  struct Replacing : KvStaticRxObject<KvDbDatabaseReactor> {
    void objectModified(const KvDbDatabase*, const KvDbObject* object) override {
      // The flag is set before the work begins, because handing over the object can notify this
      // reactor again; without it the replacement could repeat itself.
      if (std::exchange(isDone, true)) return;
      const KvDbLinePtr heir = KvDbLine::createObject();
      // The notification gives a const object, so it is opened again for writing through its id.
      KvDbObjectPtr(object->objectId().safeOpenObject(KvDb::kForWrite))->handOverTo(heir);
      EXPECT_EQ(heir->setLayer(L"Doors"), eOk);
    }
    bool isDone = false;
  } replacing;
  const KvDbObjectId wall = add(L"Walls");
  database->setINDEXCTL(1);
  Manager::updateIndexes(database);
  database->addReactor(&replacing);
  openAs<KvDbLine>(wall)->setEndPoint({5, 5, 0});
  database->removeReactor(&replacing);
  EXPECT_TRUE(replacing.isDone);
  // The heir has taken over the id of the wall but lies on Doors, so the same id must now be found
  // under the other layer.
  EXPECT_EQ(walk(space(), filterFor({L"Doors"})), Ids{wall});
}

namespace {

// A layer filter that names no class of index; that alone must be enough to refuse an iterator.
class UnusableFilter : public KvDbLayerFilter {
public:
  KvRxClass* indexClass() const override { return nullptr; }
};

} // namespace

TEST_F(Indexes, areNotMadeForFiltersThatCannotBeUsed) {
  struct Counter : KvStaticRxObject<KvDbObjectOverrule> {
    bool isApplicable(const KvRxObject*) const override { return true; }
    KvResult open(KvDbObject* object, KvDb::OpenMode mode) override {
      ++numOpened;
      return KvDbObjectOverrule::open(object, mode);
    }
    int numOpened = 0;
  } counter;
  add(L"Walls");
  KvRxOverrule::addOverrule(KvDbLine::desc(), &counter, KvRx::kObjectOverrule);
  // This switch is global, so it is turned off again as soon as the call has been measured.
  KvRxOverrule::s_bIsOverruling = true;
  EXPECT_TRUE(KvDbBlockIterator::newFilteredIterator(space(), filterFor({L"Cellar"})).isNull());
  KvRxOverrule::s_bIsOverruling = false;
  KvRxOverrule::removeOverrule(KvDbLine::desc(), &counter, KvRx::kObjectOverrule);
  // The unknown layer must be noticed before a line is opened; otherwise a refusal would cost a
  // walk through the block.
  EXPECT_EQ(counter.numOpened, 0);
  KvStaticRxObject<UnusableFilter> unusable;
  EXPECT_TRUE(KvDbBlockIterator::newFilteredIterator(space(), &unusable).isNull());
}

namespace {

// Changes a drawing at random, and notes the entities of which reactors are notified.
class Work : public KvStaticRxObject<KvDbDatabaseReactor> {
public:
  // The same seed gives the same steps, so a failure can be repeated from the seed and step in its
  // trace.
  Work(KvDbDatabase* database, unsigned seed) : m_pDatabase(database), m_random(seed) { database->addReactor(this); }
  ~Work() override { m_pDatabase->removeReactor(this); }
  void objectModified(const KvDbDatabase*, const KvDbObject* object) override { note(object); }
  void objectErased(const KvDbDatabase*, const KvDbObject* object, bool) override { note(object); }
  // The count must not be zero, as it is the divisor.
  unsigned pick(size_t count) { return static_cast<unsigned>(m_random() % count); }

  void step() {
    // Of 15 numbers, 0 to 5 choose the special steps; the other nine make one change with an undo
    // record of its own.
    switch (pick(15)) {
    case 0: m_pDatabase->undo(); break;
    case 1: m_pDatabase->redo(); break;
    case 2:
      m_pDatabase->startTransaction();
      change();
      change();
      // Half of the transactions are aborted, so changes already notified are rolled back.
      pick(2) ? m_pDatabase->abortTransaction() : m_pDatabase->endTransaction();
      break;
    case 3: renameLayer(); break;
    case 4: return m_pDatabase->setINDEXCTL(pick(3) ? 1 : 0);
    case 5: return m_pDatabase->setIndexingMode(pick(3) ? 2 : 0);
    default: m_pDatabase->startUndoRecord(); change();
    }
  }
  // A set, since an entity changed several times is to be reported once.
  std::set<KvDbObjectId> changed;

private:
  void note(const KvDbObject* object) {
    // The index under test is on model space, so layers, dictionaries and entities elsewhere are
    // left out.
    if (object->isKindOf(KvDbEntity::desc()) && object->ownerId() == m_pDatabase->getModelSpaceId())
      changed.insert(object->objectId());
  }
  // With five or more entities, a quarter of the calls add a line, a quarter erase one (3/4 *
  // 1/3), a sixth move one in space, and a third put one on another layer. With fewer than five a
  // line is added, so the pick below never has an empty list.
  void change() {
    const KvDbObjectId model = m_pDatabase->getModelSpaceId();
    Ids entities;
    // The ids are copied first, so the block is no longer being walked when it is opened for
    // writing.
    for (const KvDbObjectId& id : KvDbBlockTableRecordPtr(model.safeOpenObject())->ids()) entities.push_back(id);
    if (entities.size() < 5 || pick(4) == 0) {
      const KvDbLinePtr line = KvDbLine::createObject();
      KvDbBlockTableRecordPtr(model.safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(line);
      return moveToAnyLayer(line);
    }
    const KvDbEntityPtr entity = entities[pick(entities.size())].safeOpenObject(KvDb::kForWrite);
    if (pick(3) == 0) return (void)entity->erase();
    // This notifies reactors but leaves the layer alone, so the search must give the same result.
    if (pick(3) == 0) return (void)entity->transformBy(KvGeMatrix3d::translation({1, 0, 0}));
    moveToAnyLayer(entity);
  }
  void moveToAnyLayer(KvDbEntity* entity) {
    std::vector<KvDbObjectId> layers;
    const KvDbSymbolTablePtr table = m_pDatabase->getLayerTableId().safeOpenObject();
    for (const KvDbSymbolTableIteratorPtr it = table->newIterator(); !it->done(); it->step())
      layers.push_back(it->getRecordId());
    EXPECT_EQ(entity->setLayer(layers[pick(layers.size())]), eOk);
  }
  void renameLayer() {
    const KvDbSymbolTablePtr table = m_pDatabase->getLayerTableId().safeOpenObject();
    const KvString from = pick(2) ? L"Walls" : L"Doors", to = pick(2) ? L"Roof" : L"Floor";
    // Nothing happens if the old name is gone or the new one is taken, and then no undo record is
    // started either.
    if (!table->has(from) || table->has(to)) return;
    m_pDatabase->startUndoRecord();
    KvDbSymbolTableRecordPtr(table->getAt(from).safeOpenObject(KvDb::kForWrite))->setName(to);
  }

  KvDbDatabase* m_pDatabase;
  std::mt19937 m_random;
};

} // namespace

TEST_F(Indexes, findWhatAPlainSearchFindsWhateverHappens) {
  const auto rounds = static_cast<unsigned>(fromEnvironment("KV_INDEX_ROUNDS", 20));
  database->setINDEXCTL(1);
  database->setIndexingMode(2);
  const KvSmartPtr<OwnIndex> index = addOwnIndex();
  int numModified = 0, numServed = 0;
  for (unsigned seed = 0; seed < rounds && !HasFailure(); ++seed) {
    // The update comes just before the reactor is attached, so the list of the index and the set
    // in work begin at the same moment.
    Manager::updateIndexes(database);
    Work work(database, seed);
    for (int i = 0; i < 100 && !HasFailure(); ++i) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", step " << i);
      work.step();
      if (work.pick(5) == 0) {
        // The update gets its own undo record, so a later undo can take back the indexes without
        // the changes before it.
        database->startUndoRecord();
        Manager::updateIndexes(database);
        // After a full rebuild there is no list to compare.
        if (!index->isFull) {
          EXPECT_EQ(std::set(index->changed.begin(), index->changed.end()), work.changed);
          // The sets above hide repeats; equal sizes show that no entity was listed twice.
          EXPECT_EQ(index->changed.size(), work.changed.size());
          ++numModified;
        }
        // This happens after either kind of update, since both bring the index up to date.
        work.changed.clear();
      }
      // The table is read again at each step, because layers are renamed and undo can restore
      // their names.
      const KvDbSymbolTablePtr table = openAs<KvDbSymbolTable>(layers, KvDb::kForRead);
      for (const KvDbSymbolTableIteratorPtr it = table->newIterator(); !it->done(); it->step()) {
        const KvString name = it->getRecord()->getName();
        const KvDbLayerFilterPtr filter = filterFor({name});
        // The lists are compared in order too: within one layer the iterator must keep the order
        // of the block.
        EXPECT_EQ(walk(space(), filter), search(space(), name)) << name.toUtf8();
        const KvDbIndexPtr stored = Manager::getIndex(space(), KvDbLayerIndex::desc());
        // Counts the cases in which the stored index itself can answer; in the others the iterator
        // has to manage without it.
        numServed += !stored.isNull() && !stored->newIterator(filter).isNull();
      }
    }
  }
  // These limits make sure that the random steps really reached updates from a list and answers
  // from an index. With zero rounds both counts would be 0 and the test would fail.
  EXPECT_GT(numModified, 10);
  EXPECT_GT(numServed, 100);
}

TEST_F(RealDrawings, areWalkedByEveryLayer) {
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& drawing : all(extension)) {
      SCOPED_TRACE(drawing.name);
      const KvDbDatabasePtr database = services.readFile(streamOf(drawing.bytes()).get());
      database->setINDEXCTL(1);
      Manager::updateIndexes(database);
      for (const KvDbObjectId& id : {database->getModelSpaceId(), database->getPaperSpaceId()}) {
        const KvDbBlockTableRecordPtr block = id.safeOpenObject();
        // A layer without entities gets an empty list on first access, which is also what walk
        // gives for a layer that exists but is empty.
        std::map<KvDbObjectId, Ids> expected;
        // Entities are grouped by the id of their layer while the filter goes by its name, so the
        // two results are reached independently.
        for (const KvDbEntityPtr entity : block->entities()) expected[entity->layerId()].push_back(entity->objectId());
        const KvDbSymbolTablePtr table = database->getLayerTableId().safeOpenObject();
        for (const KvDbSymbolTableIteratorPtr it = table->newIterator(); !it->done(); it->step())
          EXPECT_EQ(walk(block, filterFor({it->getRecord()->getName()})), expected[it->getRecordId()]);
      }
    }
}
