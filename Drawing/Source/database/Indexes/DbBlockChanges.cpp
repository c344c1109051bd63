#include "DbBlockChanges.h"

#include "Database/DbDatabaseState.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbIndexFilterManager.h"
#include "DbIndexImpl.h"

namespace Manager = KvDbIndexFilterManager;

bool KvDbBlockChanges::isListing() const { return (drawing()->indexingMode() & 2) != 0; }

void kvdbNoteChange(const KvDbObject* object) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  // A reactor may have given the id to another object, which reports its own changes.
  if (impl->isEntity() && impl->isDBRO()) KvDbBlockChanges::of(impl->database()).note(impl->objectId());
}

void KvDbBlockChanges::note(const KvDbObjectId& entity) {
  if (m_watched.empty()) return;
  const auto found = m_watched.find(entity->owner());
  if (found == m_watched.end()) return;
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(drawing());
  if (state->isDatabaseConverting()) return;
  Watch& watch = found->second;
  watch.lastChange = ++m_lastChange;
  if (!watch.pList) return;
  if (isListing())
    watch.pList->add(entity);
  else
    watch.pList = nullptr; // it would be incomplete from now on
}

bool KvDbBlockChanges::isUnchangedSince(const KvDbObjectId& block, KvInt64 change) const {
  const auto found = m_watched.find(block);
  return found != m_watched.end() && found->second.lastChange <= change;
}

// Undo can bring back an index from before the block was watched.
KvDbBlockChanges::Watch& KvDbBlockChanges::watch(const KvDbObjectId& block) {
  const auto [place, isNew] = m_watched.try_emplace(block);
  if (isNew) place->second.lastChange = ++m_lastChange;
  return place->second;
}

std::unique_ptr<KvDbBlockChangeIterator> KvDbBlockChanges::restartList(Watch& watch) {
  watch.listStart = m_lastChange;
  return std::exchange(watch.pList, isListing() ? std::make_unique<KvDbBlockChangeIterator>() : nullptr);
}

void KvDbBlockChanges::beginList(const KvDbObjectId& blockId) {
  if (!isListing()) return;
  const KvDbBlockTableRecordPtr block = blockId.safeOpenObject();
  const int count = Manager::numIndexes(block);
  if (count == 0) return;
  restartList(watch(blockId));
  for (int i = 0; i < count; ++i)
    if (const KvDbIndexPtr index = Manager::getIndex(block, i); !index.isNull() && index->isUptoDate())
      implOf<KvDbIndexImpl>(index)->m_lastChange = m_lastChange;
}

// If an index throws, those that have not been updated are older than the new list, and are rebuilt the next time.
void KvDbBlockChanges::updateIndexes(const KvDbBlockTableRecord* block, KvDbIndexUpdateData& data) {
  const KvDbObjectId id = block->objectId();
  data.m_block = id;
  const int count = Manager::numIndexes(block);
  if (count == 0) {
    m_watched.erase(id);
    return;
  }
  Watch& watch = this->watch(id);
  const KvInt64 listStart = watch.listStart, now = m_lastChange;
  const auto list = restartList(watch);
  if (list) {
    list->removeRepeated();
    list->updateData()->m_block = id;
  }
  for (int i = 0; i < count; ++i) {
    const KvDbIndexPtr index = Manager::getIndex(block, i, KvDb::kForWrite);
    if (index.isNull()) continue;
    if (list && implOf<KvDbIndexImpl>(index)->m_lastChange >= listStart) {
      list->clearProcessedFlags();
      list->start();
      index->rebuildModified(list.get());
    } else {
      index->rebuildFull(&data);
    }
    if (const KvDbDate date = block->database()->getTDUPDATE(); index->lastUpdatedAt() != date)
      index->setLastUpdatedAt(date); // otherwise updating an unchanged drawing would change it
    implOf<KvDbIndexImpl>(index)->m_lastChange = now;
  }
}
