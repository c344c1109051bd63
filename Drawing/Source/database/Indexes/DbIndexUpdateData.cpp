/*
 * Stores flags and a number for an entity in one value of its id stub, where update data and
 * change iterators both find them. KvDbIndexUpdateData answers for the ids in its own set, while
 * KvDbBlockChangeIterator works on the current id of its list of changed entities and fills an
 * update data object from that list on demand. The general iterator over update data is not
 * supported, and its methods throw.
 */
#include "DbIndexUpdateData.h"

#include "KvError.h"

using Data = KvDbIndexUpdateData;

// --- the flags and the number of an entity, in one value of its stub

namespace {

struct Info {
  KvUInt8 flags;
  KvUInt32 data;
};

Info infoOf(KvDbStub* id) {
  // The number is in the lower 32 bits and the flags are in the 8 bits above. Flags 2 with number
  // 5 are stored as 0x200000005.
  const auto word = reinterpret_cast<KvUInt64>(id->getData(kIndexUpdateData));
  Info info{static_cast<KvUInt8>(word >> 32), static_cast<KvUInt32>(word)};
  // Whether an entity is erased is asked of the stub at each reading, and the lowest flag then
  // gives way to it.
  if (id->flags(kErasedMask)) info.flags = static_cast<KvUInt8>((info.flags & ~1) | Data::kErasedEntity);
  return info;
}

void setInfo(KvDbStub* id, Info info) {
  // The erased flag is never stored, so it cannot outlive an erasure that is undone. The flags
  // need 64 bits before they are shifted by 32.
  const KvUInt64 flags = info.flags & ~Data::kErasedEntity;
  id->setData(kIndexUpdateData, reinterpret_cast<void*>(flags << 32 | info.data));
}

} // namespace

bool Data::setIdFlags(const KvDbObjectId& id, KvUInt8 flags) {
  if (!m_ids.contains(id)) return false;
  setInfo(id, {flags, infoOf(id).data});
  return true;
}

bool Data::setIdData(const KvDbObjectId& id, KvUInt32 data) {
  if (!m_ids.contains(id)) return false;
  setInfo(id, {infoOf(id).flags, data});
  return true;
}

bool Data::getFlagsAndData(const KvDbObjectId& id, KvUInt8& flags, KvUInt32& data) const {
  // For an id outside the set, the output arguments stay as they were.
  if (!m_ids.contains(id)) return false;
  const Info info = infoOf(id);
  flags = info.flags;
  data = info.data;
  return true;
}

bool Data::getIdFlags(const KvDbObjectId& id, KvUInt8& flags) const {
  KvUInt32 data;
  return getFlagsAndData(id, flags, data);
}

bool Data::getIdData(const KvDbObjectId& id, KvUInt32& data) const {
  KvUInt8 flags;
  return getFlagsAndData(id, flags, data);
}

void KvDbIndexUpdateDataIterator::start() { throw KvError(eNotApplicable); }
bool KvDbIndexUpdateDataIterator::done() const { throw KvError(eNotApplicable); }
void KvDbIndexUpdateDataIterator::next() { throw KvError(eNotApplicable); }
KvDbObjectId KvDbIndexUpdateDataIterator::id() const { throw KvError(eNotApplicable); }
void KvDbIndexUpdateDataIterator::currentData(KvDbObjectId&, KvUInt8&, KvUInt32&) const {
  throw KvError(eNotApplicable);
}

// --- changed entities

void KvDbBlockChangeIterator::curIdInfo(KvDbObjectId& id, KvUInt8& flags, KvUInt32& data) const {
  id = this->id();
  const Info info = infoOf(id);
  flags = info.flags;
  data = info.data;
}

void KvDbBlockChangeIterator::setCurIdInfo(KvUInt8 flags, KvUInt32 data) { setInfo(id(), {flags, data}); }

Data* KvDbBlockChangeIterator::updateData() {
  // Filled once; as long as it holds ids, later calls return it without looking at the list again.
  if (m_updateData.m_ids.empty()) m_updateData.m_ids.insert(m_ids.begin(), m_ids.end());
  return &m_updateData;
}

void KvDbBlockChangeIterator::clearProcessedFlags() {
  for (KvDbStub* id : m_ids)
    if (const Info info = infoOf(id); info.flags & Data::kProcessed)
      setInfo(id, {static_cast<KvUInt8>(info.flags & ~Data::kProcessed), info.data});
}

// Called for every change, so repeated entities are only removed when the list would become too long.
void KvDbBlockChangeIterator::add(KvDbStub* id) {
  if (!m_ids.empty() && m_ids.back() == id) return;
  constexpr size_t kAlwaysKept = 1'000'000;
  // The limit grows with the number of different entities, so the cost of cleaning stays small per
  // change. The first cleaning comes after 1,000,000 entries; if 600,000 remain, the next one
  // comes after 2,200,000.
  if (m_ids.size() > 2 * m_numUnique + kAlwaysKept) removeRepeated();
  m_ids.push_back(id);
}

void KvDbBlockChangeIterator::removeRepeated() {
  std::unordered_set<KvDbStub*> known;
  // Keeps the first occurrence of each entity and the order of the rest.
  std::erase_if(m_ids, [&](KvDbStub* id) { return !known.insert(id).second; });
  m_numUnique = m_ids.size();
}
