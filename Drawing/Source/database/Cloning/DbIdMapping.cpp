/*
 * Stores the pairs of a mapping in a vector, in the order in which their keys were added, and
 * finds them through a hash table of positions. Removing a pair only flags its entry, so positions
 * stay stable while somebody iterates. A key that is assigned again after its removal gets a new
 * entry at the end, and its slot then leads there.
 */
#include "DbIdMappingImpl.h"

#include "Module/ClassTable.h"
#include <algorithm>
#include <bit>
#include <cstdint>

// Works with an index, since assign may reallocate the vector. Pairs appended meanwhile are met
// too. It refers to the entries of the mapping without holding the mapping, so it must not outlive
// it.
class KvDbIdMappingIterImpl : public KvDbIdMappingIter {
public:
  KV_DECLARE_MEMBERS(KvDbIdMappingIterImpl);
  explicit KvDbIdMappingIterImpl(const KvDbIdMappingImpl* mapping) : m_entries(mapping->m_entries) {}

  void start() override { settleFrom(0); }
  void getPair(KvDbIdPair& pair) override {
    // The current pair may have been removed since the last step; then the next remaining one is
    // returned.
    settleFrom(m_position);
    if (done()) throw KvError(eOutOfRange);
    pair = m_entries[m_position].pair;
  }
  void next() override {
    if (done()) throw KvError(eOutOfRange);
    settleFrom(m_position + 1);
  }
  bool done() const override { return m_position >= m_entries.size(); }

private:
  void settleFrom(size_t position) {
    for (m_position = position; !done() && m_entries[m_position].isRemoved;) ++m_position;
  }

  const std::vector<KvDbIdMappingImpl::Entry>& m_entries;
  size_t m_position = 0;
};

KV_DEFINE_CLASS(KvDbIdMapping, KvRxObject, KvRxObjectImpl<KvDbIdMappingImpl>);
KV_DEFINE_CLASS(KvDbIdMappingImpl, KvDbIdMapping, KvRxObjectImpl<KvDbIdMappingImpl>);
KV_DEFINE_ABSTRACT_CLASS(KvDbIdMappingIter, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbIdMappingIterImpl, KvDbIdMappingIter);

KvDbIdMappingPtr KvDbIdMapping::createObject(KvDb::DeepCloneType context) {
  return KvDbIdMappingImpl::createObject(nullptr, nullptr, context);
}

KvDbIdMappingImplPtr KvDbIdMappingImpl::createObject(KvDbDatabase* origin, KvDbDatabase* destination,
                                                     KvDb::DeepCloneType context, KvDb::DuplicateRecordCloning rule,
                                                     WblockKind kind) {
  const KvDbIdMappingImplPtr mapping = createObject();
  mapping->m_pOrigDb = origin;
  mapping->m_pDestDb = destination;
  mapping->m_context = context;
  mapping->m_rule = rule;
  mapping->m_wblockKind = kind;
  return mapping;
}

// Finds the slot of a key in the hash table. Removed keys keep their slot, so that keys after them are still found.
// Keys are never dereferenced, because their database may be gone. Objects that are adjacent in memory are usually
// copied one after the other, so they get adjacent slots; the probing step jumps over such groups.
inline size_t KvDbIdMappingImpl::slotOf(const KvDbStub* key) const {
  constexpr KvUInt64 kGoldenRatio = 0x9E3779B97F4A7C15;
  constexpr size_t kNeighbours = 16;
  const KvUInt64 number = reinterpret_cast<std::uintptr_t>(key) / sizeof(KvDbStub);
  // Keys numbered 32 to 47 share the quotient 2 and so get 16 adjacent slots. The step of 17 is
  // odd and the table size a power of two, so probing reaches every slot. It ends only if one is
  // free, which assign ensures by keeping the table at most half full.
  for (size_t slot = (number / kNeighbours * kGoldenRatio >> 32) * kNeighbours + number % kNeighbours;;
       slot += kNeighbours + 1) {
    slot &= m_slots.size() - 1;
    if (!m_slots[slot] || static_cast<KvDbStub*>(m_entries[m_slots[slot] - 1].pair.key()) == key) return slot;
  }
}

void KvDbIdMappingImpl::expect(size_t more) {
  // For 800 keys in an empty mapping, count is 900, and the table gets 2048 slots, the next power
  // of two from 1800.
  const size_t count = m_entries.size() + more + more / 8; // some objects bring others with them
  if (count > m_entries.capacity()) m_entries.reserve(std::max(count, m_entries.capacity() * 2));
  if (count * 2 > m_slots.size()) setSlots(std::bit_ceil(count * 2));
}

// The count must be a power of two, as slotOf masks with it. Removed entries get no slot in the
// new table.
void KvDbIdMappingImpl::setSlots(size_t count) {
  m_slots = std::vector<KvUInt32>(count);
  for (size_t i = 0; i < m_entries.size(); ++i)
    if (!m_entries[i].isRemoved) m_slots[slotOf(m_entries[i].pair.key())] = static_cast<KvUInt32>(i + 1);
}

void KvDbIdMappingImpl::assign(const KvDbIdPair& pair) {
  // Removed entries count as well. With 16 slots, the ninth entry enlarges the table to 64. This
  // must come before `place` is taken, which refers into m_slots.
  if (m_entries.size() * 2 >= m_slots.size()) setSlots(m_slots.size() * 4);
  KvUInt32& place = m_slots[slotOf(pair.key())];
  if (place && !m_entries[place - 1].isRemoved) {
    m_entries[place - 1].pair = pair;
    return;
  }
  m_entries.push_back({pair});
  place = static_cast<KvUInt32>(m_entries.size());
}

// Without a match the caller's pair stays unchanged, which kvdbPairOf relies on.
bool KvDbIdMappingImpl::lookup(KvDbIdPair& pair) const {
  const KvUInt32 place = m_slots[slotOf(pair.key())];
  if (!place || m_entries[place - 1].isRemoved) return false;
  pair = m_entries[place - 1].pair;
  return true;
}

bool KvDbIdMappingImpl::remove(const KvDbObjectId& key) {
  const KvUInt32 place = m_slots[slotOf(key)];
  // Returns false for a key that is absent or already removed.
  return place && !std::exchange(m_entries[place - 1].isRemoved, true);
}

bool KvDbIdMappingImpl::hasValue(const KvDbObjectId& value) const {
  return std::ranges::any_of(m_entries, [stub = static_cast<KvDbStub*>(value)](const Entry& entry) {
    return !entry.isRemoved && static_cast<KvDbStub*>(entry.pair.value()) == stub;
  });
}

void KvDbIdMappingImpl::removeAll() {
  // The table must not become empty, since slotOf masks with its size minus 1.
  m_slots = std::vector<KvUInt32>(16);
  m_entries.clear();
  m_isSameXref.clear();
  m_layersByXref.clear();
}

KvDbIdMappingIterPtr KvDbIdMappingImpl::newIterator() {
  return KvRxObjectImpl<KvDbIdMappingIterImpl, KvDbIdMappingIter>::createObject(this);
}

// The result is a copy; changes to it take effect only through assign.
KvDbIdPair kvdbPairOf(const KvDbIdMapping& idMap, const KvDbObjectId& key) {
  KvDbIdPair pair(key);
  idMap.lookup(pair);
  return pair;
}
