#include "DbSymbolTableIterator.h"

#include "ClassTable.h"
#include "DbSymbolTableImpl.h"
#include "DbSymbolTableRecord.h"
#include <algorithm>

KV_DEFINE_ABSTRACT_CLASS(KvDbSymbolTableIterator, KvRxObject);

namespace {
KvInt64 numItems(const KvDbSymbolTable* table) {
  return static_cast<KvInt64>(implOf<KvDbSymbolTableImpl>(table)->items().size());
}
} // namespace

KvDbSymbolTableIterator::KvDbSymbolTableIterator(const KvDbSymbolTable* table) : m_pTable(table) { start(); }
KvDbSymbolTableIterator::~KvDbSymbolTableIterator() = default;

void KvDbSymbolTableIterator::start(bool atBeginning, bool skipDeleted) {
  m_skipsErased = skipDeleted;
  m_position = atBeginning ? 0 : numItems(m_pTable) - 1;
  skipErased(atBeginning ? 1 : -1);
}

bool KvDbSymbolTableIterator::done() const { return m_position < 0 || m_position >= numItems(m_pTable); }

bool KvDbSymbolTableIterator::step(bool forward, bool skipDeleted) {
  m_skipsErased = skipDeleted;
  const int direction = forward ? 1 : -1;
  const KvInt64 end = numItems(m_pTable);
  m_position = std::clamp<KvInt64>(std::min(m_position, end) + direction, -1, end);
  skipErased(direction);
  return !KvDbSymbolTableIterator::done();
}

void KvDbSymbolTableIterator::skipErased(int direction) {
  if (!m_skipsErased) return;
  for (; !KvDbSymbolTableIterator::done(); m_position += direction) {
    const KvDbObjectId id = KvDbSymbolTableIterator::getRecordId();
    if (id.objectLeftOnDisk()) id.openObject(); // only the record itself can tell
    if (!id.isErased()) return;
  }
}

bool KvDbSymbolTableIterator::seek(const KvDbSymbolTableRecord* record) { return seek(record->objectId()); }

bool KvDbSymbolTableIterator::seek(const KvDbObjectId& id) {
  const long position = implOf<KvDbSymbolTableImpl>(m_pTable)->KvDbSymbolTableImpl::getIndexById(id);
  if (position >= 0) m_position = position;
  return position >= 0;
}

KvDbObjectId KvDbSymbolTableIterator::getRecordId() const {
  if (KvDbSymbolTableIterator::done()) {
    KV_FAIL();
    throw KvError_InvalidIndex();
  }
  return implOf<KvDbSymbolTableImpl>(m_pTable)->items()[static_cast<size_t>(m_position)];
}

KvDbSymbolTableRecordPtr KvDbSymbolTableIterator::getRecord(KvDb::OpenMode mode, bool openErasedRecord) const {
  return getRecordId().openObject(mode, openErasedRecord);
}

// --- the table's side

KvDbSymbolTableIteratorPtr KvDbSymbolTable::newIterator(bool atBeginning, bool skipDeleted) const {
  assertReadEnabled();
  const KvDbSymbolTableIteratorPtr it = KvRxObjectImpl<KvDbSymbolTableIterator>::createObject(this);
  it->start(atBeginning, skipDeleted);
  return it;
}

KvDbRecordCollectionView KvDbSymbolTable::records(bool atBeginning, bool skipDeleted) const {
  return KvDbRecordCollectionView(newIterator(atBeginning, skipDeleted));
}
KvDbRecordIdCollectionView KvDbSymbolTable::ids(bool atBeginning, bool skipDeleted) const {
  return KvDbRecordIdCollectionView(newIterator(atBeginning, skipDeleted));
}
