/*
 * Packs values into groups that start with a key, stores them in one shared xrecord and takes them
 * out again. The writer collects a chain in memory and touches the record only in append() or
 * prepend(). The reader lists the items with a read mark on each. Its key() selects a group, the
 * value calls advance through it, and finish() writes back what is unmarked. Owned objects pass to
 * the record on writing, and to an object again on reading.
 */
#include "RoundTripRecord.h"

#include "DbClassList.h"
#include "ObjectXrecords.h"
#include "DbDxfFiler.h"

namespace {

constexpr int kKeyCode = 102, kOwnedCode = 360;

// A proxy stands for an object of a class that is not registered.
bool isOfClass(const KvDbObjectId& id, const KvString& className) {
  const KvDbObjectPtr object = id.openObject();
  return kvdbClassByName(className) ? !kvdbCastByClassName(object, className).isNull()
                                    : !object.isNull() && object->isAProxy();
}

void setOwner(const KvDbObjectId& id, const KvDbObjectId& owner) {
  if (const KvDbObjectPtr object = id.openObject(KvDb::kForWrite); !object.isNull()) object->setOwnerId(owner);
}

} // namespace

// --- writing

KvRoundTripWriter& KvRoundTripWriter::items(KvResBuf* chain) {
  if (!chain) return *this;
  if (m_pFirst.isNull())
    m_pFirst = chain;
  else
    m_pLast->setNext(chain);
  // A chain can have several items, so the next call must link to its end.
  m_pLast = chain->last();
  return *this;
}

KvRoundTripWriter& KvRoundTripWriter::integer(int code, KvInt64 value) {
  // The value is cut to the width of the code's type, so the caller must choose a code that is
  // wide enough: 40000 under code 70, which has 16 bits, becomes -25536.
  switch (KvDxfCode::_getType(code)) {
  case KvDxfCode::Bool: return items(KvResBuf::newRb(code, value != 0));
  case KvDxfCode::Integer8: return items(KvResBuf::newRb(code, static_cast<KvInt8>(value)));
  case KvDxfCode::Integer16: return items(KvResBuf::newRb(code, static_cast<KvInt16>(value)));
  case KvDxfCode::Integer32: return items(KvResBuf::newRb(code, static_cast<KvInt32>(value)));
  default: return items(KvResBuf::newRb(code, value));
  }
}

KvRoundTripWriter& KvRoundTripWriter::value(int code, const KvBinaryData& bytes) {
  const KvResBufPtr chunk = KvResBuf::newRb(code);
  chunk->setBinaryChunk(bytes);
  return items(chunk);
}

void KvRoundTripWriter::idGroup(const KvString& name, int code, const KvDbObjectId& id) {
  if (!id.isErased()) group(name, code, id);
}

void KvRoundTripWriter::ownedGroup(const KvString& name, const KvString& className, const KvDbObjectId& id) {
  if (!isOfClass(id, className)) return;
  idGroup(name, kOwnedCode, id);
  // The record may not exist yet, so the id waits here until makeRecord() can set the new owner.
  m_owned.push_back(id);
}

KvDbXrecordPtr KvRoundTripWriter::makeRecord() {
  const KvDbXrecordPtr record = m_pOwner->createXrecord(kRoundTripRecordName, KvDb::kDrcIgnore);
  for (const KvDbObjectId& id : m_owned) setOwner(id, record->objectId());
  return record;
}

void KvRoundTripWriter::append() {
  if (!m_pFirst.isNull()) kvThrowIfFailed(makeRecord()->appendRbChain(m_pFirst));
}

void KvRoundTripWriter::prepend() {
  if (m_pFirst.isNull()) return;
  const KvDbXrecordPtr record = makeRecord();
  // The old items become part of the writer's own chain, so storing again with the same writer
  // would duplicate them.
  items(kvdbReadableItems(record));
  kvThrowIfFailed(record->setFromRbChain(m_pFirst));
}

// --- reading

KvRoundTripReader::KvRoundTripReader(KvDbObject* owner, KeyCase keyCase) : m_pOwner(owner), m_keyCase(keyCase) {
  if (owner->extensionDictionary().isNull()) return; // true for nearly every object
  m_pRecord = KvDbXrecord::open(owner, kRoundTripRecordName, KvDb::kForRead);
  if (!hasRecord()) return;
  for (KvResBufPtr item = kvdbReadableItems(m_pRecord); !item.isNull(); item = item->next()) {
    // The size before push_back is the place of this key. Items before the first key get no entry
    // here, so finish() keeps them.
    if (item->restype() == kKeyCode) m_unreadKeys.emplace(item->getString(), m_items.size());
    m_items.push_back({item});
  }
}

bool KvRoundTripReader::key(const KvString& key) {
  m_next = SIZE_MAX;
  for (auto [it, end] = m_unreadKeys.equal_range(key); it != end; ++it) {
    // The map ignores case, so the range can hold several spellings. With kAfterFirstLetter,
    // "Brightness" finds "BRIGHTNESS" but not "brightness".
    if (m_keyCase == kExact ? it->first != key : it->first.left(1) != key.left(1)) continue;
    m_next = it->second;
    m_unreadKeys.erase(it);
    takeNext();
    return true;
  }
  return false;
}

void KvRoundTripReader::takeNext() { m_isChanged = m_items[m_next++].isRead = true; }

int KvRoundTripReader::nextCode() const {
  // SIZE_MAX fails the size test, so having no group looks like the end of one.
  const int code = m_next < m_items.size() ? m_items[m_next].value->restype() : kKeyCode;
  return code == kKeyCode ? 0 : code;
}

const KvResBuf* KvRoundTripReader::item(int code) {
  // At the end of a group nextCode() is 0, so without the first test a request for code 0 would
  // step past it.
  if (code == 0 || nextCode() != code) return nullptr;
  takeNext();
  return m_items[m_next - 1].value;
}

// Needed if the caller leaves values unread, because finish() would keep them without their key.
void KvRoundTripReader::skipGroup() {
  while (nextCode() != 0) takeNext();
}

KvInt64 KvRoundTripReader::integer(const KvResBuf& item) {
  return KvDxfCode::_getType(item.restype()) == KvDxfCode::Bool ? item.getBool() : item.getInt64();
}

bool KvRoundTripReader::ownedGroup(const KvString& name, const KvString& className, KvDbObjectId& id,
                                   const KvDbObjectId& owner) {
  if (!group(name, kOwnedCode, id)) return false;
  if (isOfClass(id, className))
    setOwner(id, owner.isNull() ? m_pOwner->objectId() : owner);
  else
    id.setNull();
  return true;
}

void KvRoundTripReader::finish() {
  if (!hasRecord()) return;
  // Emptying m_pRecord makes a second call do nothing.
  const KvDbXrecordPtr record = std::exchange(m_pRecord, nullptr);
  KvResBufPtr rest;
  // Going backwards, each item is put in front of the rest, which preserves the order.
  for (auto item = m_items.rbegin(); item != m_items.rend(); ++item) {
    if (item->isRead) continue;
    const KvResBufPtr kept = KvResBuf::newRb();
    kept->copyFrom(item->value);
    kept->setNext(rest);
    rest = kept;
  }
  if (!rest.isNull()) return kvThrowIfFailed(m_isChanged ? record->setFromRbChain(rest) : eOk);
  kvdbRemoveRecord(m_pOwner, kRoundTripRecordName);
}

bool kvdbFindKeyedResBuf(KvResBufPtr chain, KvResBufPtr& found, KvResBufPtr& previous, const KvString& key,
                         int restype) {
  for (previous = nullptr; !chain.isNull(); previous = chain, chain = chain->next())
    if (chain->restype() == restype && chain->getString() == key) {
      // The loop has not stepped on yet, so `previous` is still the item before this one.
      found = chain;
      return true;
    }
  return false;
}
