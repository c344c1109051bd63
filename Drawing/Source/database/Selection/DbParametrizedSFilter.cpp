/*
 * Keeps the conditions of a filter as separate copies, so the caller may change or release its own
 * chain. setConditions takes the chain apart, and conditions() links fresh copies into a new one.
 * accept judges an entity with a KvSelectionFiltering made for that call.
 */
#include "DbParametrizedSFilter.h"

#include "Module/ClassTable.h"
#include "SelectionFiltering.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbSelectionFilter, KvRxObject);
KV_DEFINE_CLASS(KvDbParametrizedSF, KvDbSelectionFilter, KvRxObjectImpl<KvDbParametrizedSFilter>);

KvDbParametrizedSFPtr KvDbParametrizedSF::createObject(const KvResBuf* conditions, const KvDbDatabase* database) {
  const KvDbParametrizedSFPtr filter = createObject();
  filter->setConditions(conditions, database);
  return filter;
}

static KvResBufPtr copyOf(const KvResBuf* item) {
  const KvResBufPtr copy = KvResBuf::newRb(item->restype());
  constexpr int kXDataStart = -3; // has no value
  if (item->restype() != kXDataStart) copy->copyFrom(item);
  return copy;
}

void KvDbParametrizedSFilter::setConditions(const KvResBuf* conditions, const KvDbDatabase* database) {
  std::vector<KvResBufPtr> items;
  for (const KvResBuf* item = conditions; item; item = item->next()) items.push_back(copyOf(item));
  // The copies are complete before the swap, so an exception while copying leaves the earlier
  // conditions and database in place.
  m_items.swap(items);
  m_pDatabase = database;
}

KvResBufPtr KvDbParametrizedSFilter::conditions() const {
  KvResBufPtr first;
  // Going backwards, each copy can be linked to the one made before it. Without items the result
  // is null.
  for (size_t i = m_items.size(); i-- > 0;) {
    const KvResBufPtr copy = copyOf(m_items[i]);
    copy->setNext(first);
    first = copy;
  }
  return first;
}

bool KvDbParametrizedSFilter::accept(const KvDbObjectId& entity) const {
  return KvSelectionFiltering(this, m_pDatabase).accepts(entity);
}
