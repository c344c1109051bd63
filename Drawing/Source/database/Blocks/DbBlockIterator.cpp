/*
 * Provides iterators over the entities of a block, either over all of them or over those that pass
 * a filter. Filtered iteration goes through an index, preferably one stored with the block,
 * otherwise one built for the occasion. Null arguments throw, whereas a filter that cannot be
 * served gives a null iterator that callers must check for.
 */
#include "DbBlockIterator.h"

#include "Module/ClassTable.h"
#include "DbBlockTableRecord.h"
#include "DbIndexFilterManager.h"
#include "DbIndexUpdateData.h"
#include "DbLayerFilter.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbBlockIterator, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbFilteredBlockIterator, KvDbBlockIterator);

namespace {

class KvDbBlockIteratorImpl : public KvDbBlockIterator {
public:
  explicit KvDbBlockIteratorImpl(const KvDbBlockTableRecord* block) : m_pBlock(block) {}
  void start() override { m_it = m_pBlock->newIterator(); }
  KvDbObjectId currentId() const override { return m_it.isNull() ? KvDbObjectId() : m_it->objectId(); }
  // Steps first and then returns the id, so the entity at which start leaves the iterator must be
  // fetched with currentId. Before start the result is null, while seek starts by itself.
  KvDbObjectId nextId() override {
    if (!m_it.isNull()) m_it->step();
    return currentId();
  }
  bool seek(KvDbObjectId id) override {
    if (m_it.isNull()) start();
    return m_it->seek(id);
  }

private:
  KvDbBlockTableRecordPtr m_pBlock;
  KvDbObjectIteratorPtr m_it;
};

} // namespace

KvDbBlockIteratorPtr KvDbBlockIterator::newBlockIterator(const KvDbBlockTableRecord* block) {
  if (!block) throw KvError(eNullObject);
  return KvRxObjectImpl<KvDbBlockIteratorImpl, KvDbBlockIterator>::createObject(block);
}

KvDbBlockIteratorPtr KvDbBlockIterator::newFilteredIterator(const KvDbBlockTableRecord* block,
                                                            const KvDbFilter* filter) {
  if (!block || !filter) throw KvError(eNullObject);
  KvRxClass* const indexClass = filter->indexClass();
  const KvDbLayerFilterPtr layers = KvDbLayerFilter::cast(filter);
  // A layer filter must also be valid for the database of this block.
  if (!indexClass || (!layers.isNull() && !layers->isValid(block->database()))) return nullptr;
  // A stored index may decline the filter by returning no iterator. The temporary index below is
  // then tried.
  if (const KvDbIndexPtr index = KvDbIndexFilterManager::getIndex(block, indexClass); !index.isNull())
    if (const KvDbBlockIteratorPtr it = index->newIterator(filter); !it.isNull()) return it;
  const KvDbIndexPtr index = indexClass->create(); // for this iteration only
  if (index.isNull()) return nullptr;
  KvDbIndexUpdateData data;
  data.m_block = block->objectId();
  index->rebuildFull(&data);
  return index->newIterator(filter);
}

KvDbBlockIteratorPtr KvDbBlockIterator::newCompositeIterator(const KvDbBlockTableRecord* block,
                                                             const KvArray<KvDbFilterPtr>& filters) {
  if (!block) throw KvError(eNullObject);
  if (filters.isEmpty()) throw KvError(eInvalidInput);
  // More than one filter gives null.
  return filters.size() == 1 ? newFilteredIterator(block, filters.first()) : nullptr;
}
