#include "IndexedIds.h"

#include <unordered_set>
#include <utility>

struct KvIndexedIds::Index : std::unordered_multiset<KvDbStub*> {
  using unordered_multiset::unordered_multiset;
};

KvIndexedIds::KvIndexedIds(KvDbObjectIdArray ids) : m_ids(std::move(ids)) {}
KvIndexedIds::KvIndexedIds(KvIndexedIds&&) noexcept = default;
KvIndexedIds& KvIndexedIds::operator=(KvIndexedIds&&) noexcept = default;
KvIndexedIds::~KvIndexedIds() = default;

bool KvIndexedIds::contains(const KvDbObjectId& id) const {
  return m_pIndex ? m_pIndex->contains(id) : m_ids.contains(id);
}

void KvIndexedIds::append(const KvDbObjectId& id) {
  constexpr KvUInt32 kFew = 32;
  std::unique_ptr<Index> index = std::move(m_pIndex); // should memory run out on the way
  if (!index && m_ids.length() >= kFew) index = std::make_unique<Index>(ids().begin(), ids().end());
  if (index) index->insert(id);
  m_ids.append(id);
  m_pIndex = std::move(index);
}

void KvIndexedIds::remove(const KvDbObjectId& id) {
  for (KvUInt32 i = m_ids.length(); i-- > 0;) {
    const KvDbObjectId stored = ids()[i];
    if (stored != id) continue;
    m_ids.removeAt(i);
    if (m_pIndex) m_pIndex->erase(m_pIndex->find(stored));
    return;
  }
}
