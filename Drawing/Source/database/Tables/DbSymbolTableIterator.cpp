/*
 * Walks the records of a symbol table by position. Positions from 0 up index the items of the
 * table, and negative ones stand for its leading records, so that these come first. start and step
 * move the position, then skipErased carries it on to a live record if erased ones are to be left
 * out. The ends are worked out again on each call, so they follow a table that grows or shrinks
 * during the walk.
 */
#include "DbSymbolTableIterator.h"

#include "Module/ClassTable.h"
#include "DbSymbolTableImpl.h"
#include "DbSymbolTableRecord.h"
#include "Objects/ReferenceCheck.h"
#include <algorithm>

KV_DEFINE_ABSTRACT_CLASS(KvDbSymbolTableIterator, KvRxObject);

namespace {
KvInt64 numItems(const KvDbSymbolTable* table) {
  return static_cast<KvInt64>(implOf<KvDbSymbolTableImpl>(table)->items().size());
}
std::span<const KvDbHardOwnershipId> leading(const KvDbSymbolTable* table) {
  return implOf<KvDbSymbolTableImpl>(table)->leadingRecords();
}
// With two leading records this is -2, and they have the positions -2 and -1; without any it is 0.
KvInt64 firstPosition(const KvDbSymbolTable* table) { return -static_cast<KvInt64>(leading(table).size()); }
} // namespace

KvDbSymbolTableIterator::KvDbSymbolTableIterator(const KvDbSymbolTable* table) : m_pTable(table) { start(); }
KvDbSymbolTableIterator::~KvDbSymbolTableIterator() = default;

void KvDbSymbolTableIterator::start(bool atBeginning, bool skipDeleted) {
  m_skipsErased = skipDeleted;
  // Without items a backward walk starts at -1, which is the last leading record, or already done
  // if there is none.
  m_position = atBeginning ? firstPosition(m_pTable) : numItems(m_pTable) - 1;
  skipErased(atBeginning ? 1 : -1);
}

bool KvDbSymbolTableIterator::done() const {
  return m_position < firstPosition(m_pTable) || m_position >= numItems(m_pTable);
}

bool KvDbSymbolTableIterator::step(bool forward, bool skipDeleted) {
  m_skipsErased = skipDeleted;
  const int direction = forward ? 1 : -1;
  const KvInt64 end = numItems(m_pTable);
  // If the table has shrunk to 5 items while the position was 9, a step back goes from 5 to 4. The
  // clamp lets the position rest just outside either end, so that a step in the other direction
  // returns to the records.
  m_position = std::clamp<KvInt64>(std::min(m_position, end) + direction, firstPosition(m_pTable) - 1, end);
  skipErased(direction);
  return !done();
}

// Also passes over what does not belong in the table: damaged files can list any object there.
void KvDbSymbolTableIterator::skipErased(int direction) {
  if (!m_skipsErased) return;
  const KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(m_pTable);
  // Leading records are not tested, so a walk visits them even if they are erased.
  for (; m_position >= 0 && !done(); m_position += direction) {
    m_position = impl->nextLive(m_position, direction > 0);
    // done must be tested first, because getRecordId throws outside the range.
    if (m_position < 0 || done() || impl->isLiveRecord(getRecordId())) return;
  }
}

bool KvDbSymbolTableIterator::seek(const KvDbSymbolTableRecord* record) { return seek(record->objectId()); }

bool KvDbSymbolTableIterator::seek(const KvDbObjectId& id) {
  const auto ahead = leading(m_pTable);
  if (const auto found = std::find(ahead.begin(), ahead.end(), id); found != ahead.end() && !id.isNull()) {
    // Gives the negative position: -2 for the first of two leading records.
    m_position = found - ahead.end();
    return true;
  }
  // The qualified call bypasses overrides, because m_position has to be an index into items().
  const long position = implOf<KvDbSymbolTableImpl>(m_pTable)->KvDbSymbolTableImpl::getIndexById(id);
  if (position >= 0) m_position = position;
  return position >= 0;
}

KvDbObjectId KvDbSymbolTableIterator::getRecordId() const {
  if (done()) {
    KV_REFUSE();
    throw KvError_InvalidIndex();
  }
  // Counts back from the end, so -1 is the last leading record.
  if (m_position < 0) return leading(m_pTable).end()[m_position];
  return implOf<KvDbSymbolTableImpl>(m_pTable)->items()[static_cast<size_t>(m_position)];
}

KvDbSymbolTableRecordPtr KvDbSymbolTableIterator::getRecord(KvDb::OpenMode mode, bool openErasedRecord) const {
  return KvDbSymbolTableRecord::cast(kvdbOpenUnlessErased(getRecordId(), mode, openErasedRecord));
}

// --- functions of the table

KvDbSymbolTableIteratorPtr KvDbSymbolTable::newIterator(bool atBeginning, bool skipDeleted) const {
  return started(KvRxObjectImpl<KvDbSymbolTableIterator>::createObject(this), atBeginning, skipDeleted);
}

KvDbSymbolTableIteratorPtr KvDbSymbolTable::started(const KvDbSymbolTableIteratorPtr& it, bool atBeginning,
                                                    bool skipDeleted) const {
  assertReadEnabled();
  it->start(atBeginning, skipDeleted);
  return it;
}

KvDbRecordCollectionView KvDbSymbolTable::records(bool atBeginning, bool skipDeleted) const {
  return KvDbRecordCollectionView(newIterator(atBeginning, skipDeleted));
}
KvDbRecordIdCollectionView KvDbSymbolTable::ids(bool atBeginning, bool skipDeleted) const {
  return KvDbRecordIdCollectionView(newIterator(atBeginning, skipDeleted));
}
