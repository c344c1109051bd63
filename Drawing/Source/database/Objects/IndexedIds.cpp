/*
 * Keeps the ids in order in an array and, once append finds 32 of them there, also a multimap from
 * each id to its positions. From then on remove only sets entries to null, so that the recorded
 * positions of the others stay right, and compact rebuilds both parts when the gaps become too
 * many.
 */
#include "IndexedIds.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

struct KvIndexedIds::Index : std::unordered_multimap<KvDbStub*, KvUInt32> { // ids and their positions
  explicit Index(const KvDbObjectIdArray& ids) {
    reserve(ids.size());
    for (KvUInt32 i = 0; i < ids.size(); ++i) emplace(ids[i], i);
  }
  KvUInt32 numGaps = 0;
};

KvIndexedIds::KvIndexedIds(KvDbObjectIdArray ids) : m_ids(std::move(ids)) {}
KvIndexedIds::KvIndexedIds(KvIndexedIds&&) noexcept = default;
KvIndexedIds& KvIndexedIds::operator=(KvIndexedIds&&) noexcept = default;
KvIndexedIds::~KvIndexedIds() = default;

KvDbObjectIdArray KvIndexedIds::ids() const {
  if (!m_pIndex || m_pIndex->numGaps == 0) return m_ids;
  KvDbObjectIdArray ids(m_ids.size() - m_pIndex->numGaps);
  for (const KvDbObjectId& id : m_ids)
    if (!id.isNull()) ids.append(id);
  return ids;
}

bool KvIndexedIds::contains(const KvDbObjectId& id) const {
  return m_pIndex ? m_pIndex->contains(id) : m_ids.contains(id);
}

void KvIndexedIds::append(const KvDbObjectId& id) {
  constexpr KvUInt32 kFew = 32;
  if (!m_pIndex && m_ids.length() >= kFew) m_pIndex = std::make_unique<Index>(std::as_const(m_ids));
  m_ids.append(id);
  if (!m_pIndex) return;
  // If the index cannot take the entry, the array gives it up too, so that both still agree.
  try {
    m_pIndex->emplace(id, m_ids.size() - 1);
  } catch (...) {
    m_ids.removeLast();
    throw;
  }
}

void KvIndexedIds::remove(const KvDbObjectId& id) {
  if (!m_pIndex) {
    for (KvUInt32 i = m_ids.length(); i-- > 0;)
      if (std::as_const(m_ids)[i] == id) return void(m_ids.removeAt(i));
    return;
  }
  const auto [first, end] = m_pIndex->equal_range(id);
  if (first == end) return;
  // With equal ids at positions 3 and 7, the one at 7 goes.
  const auto last = std::max_element(first, end, [](const auto& a, const auto& b) { return a.second < b.second; });
  m_ids.at(last->second).setNull();
  m_pIndex->erase(last);
  ++m_pIndex->numGaps;
  // The gap count is tested first, so last() is not called on a list that has become empty.
  for (; m_pIndex->numGaps > 0 && std::as_const(m_ids).last().isNull(); --m_pIndex->numGaps) m_ids.removeLast();
  // For example, 40 entries with 21 gaps shrink to 19.
  if (m_pIndex->numGaps > m_ids.size() / 2) compact();
}

void KvIndexedIds::compact() {
  KvDbObjectIdArray ids = this->ids();
  m_pIndex = std::make_unique<Index>(ids);
  m_ids = std::move(ids);
}
