#include "DbParametrizedSFilter.h"

#include "Module/ClassTable.h"
#include "SelectionFiltering.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbSelectionFilter, KvRxObject);
KV_DEFINE_CLASS(KvDbParametrizedSF, KvDbSelectionFilter, KvRxObjectImpl<KvDbParametrizedSFilter>);

KvDbParametrizedSFPtr KvDbParametrizedSF::createObject(const KvResBuf* specification, const KvDbDatabase* database) {
  const KvDbParametrizedSFPtr filter = createObject();
  filter->setSpecification(specification, database);
  return filter;
}

void KvDbParametrizedSFilter::setSpecification(const KvResBuf* specification, const KvDbDatabase* database) {
  std::vector<KvResBufPtr> items;
  for (const KvResBuf* item = specification; item; item = item->next()) {
    items.push_back(KvResBuf::createObject());
    items.back()->copyFrom(item);
  }
  m_items.swap(items);
  m_pDatabase = database;
}

KvResBufPtr KvDbParametrizedSFilter::specification() const {
  KvResBufPtr first, last;
  for (const KvResBufPtr& item : m_items) {
    const KvResBufPtr copy = KvResBuf::createObject();
    copy->copyFrom(item);
    last.isNull() ? first = copy : last->setNext(copy);
    last = copy;
  }
  return first;
}

bool KvDbParametrizedSFilter::accept(const KvDbObjectId& entity) const {
  return SelectionFiltering(this, m_pDatabase).accepts(entity);
}
