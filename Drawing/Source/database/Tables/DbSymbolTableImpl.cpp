/*
 * Keeps the records of a symbol table as a list of ids, and an index that leads from names to
 * positions in it. Erased records stay in the list, so one name can have several positions.
 * m_sorted tells whether the index is complete. Small changes update it in place, while others
 * call needSorting(), and the next search rebuilds it through sort(). While a change is under way
 * m_sorted is false, so a failure leads to a rebuild rather than to wrong results. Positions
 * matter to the index and to undo, so removed records usually leave a null item.
 */
#include "DbSymbolTableImpl.h"

#include "Database/DbDatabaseState.h"
#include "Database/DbMutexPool.h"
#include "DbDatabase.h"
#include "OwnerListing.h"
#include "DbSymUtl.h"
#include "DbSymbolTableRecordImpl.h"
#include "DbDwgFiler.h"
#include "Objects/Conversion.h"
#include "Objects/JoiningDrawings.h"
#include "Objects/ReferenceCheck.h"
#include "XRef/DbDrawingXrefs.h"
#include <algorithm>

// Does not open or load the table. Returns null if it is not in memory or the object is not a
// symbol table.
KvDbSymbolTableImpl* KvDbSymbolTableImpl::inMemory(const KvDbObjectId& table) {
  const auto* object = table.isNull() ? nullptr : dynamic_cast<KvDbSymbolTable*>(table->getObjectPtr());
  return object ? implOf<KvDbSymbolTableImpl>(object) : nullptr;
}

bool KvDbSymbolTableImpl::isValidRecordClass(const KvRxClass* cls) const {
  return cls && cls->isDerivedFrom(KvDbSymbolTableRecord::desc());
}

// A record that cannot be read counts as live, so that decomposeForSave does not remove it from
// the list.
bool KvDbSymbolTableImpl::isLiveRecord(KvDbObjectId id) const {
  if (id.objectLeftOnDisk()) (void)id.openObject(); // only then it is known whether the record is erased
  if (id.isErased()) return false;
  if (id.objectLeftOnDisk()) return true; // it cannot be read
  id.convertToRedirectedId();             // the record of an xref may belong to the xref's drawing
  return !id.isErased() && isValidRecordClass(id.objectClass());
}

// Empty for an object that does not belong in the table, so that it is not found.
KvString KvDbSymbolTableImpl::nameOf(const KvDbObjectId& id) const {
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(kvdbOpenUnlessErased(id, KvDb::kForRead, true));
  // The class is tested by the table itself: a layer listed in the table of linetypes gets the
  // empty name.
  return record.isNull() || !isValidRecordClass(record->isA()) ? KvString() : record->getName();
}

// --- positions

KvDbObjectId KvDbSymbolTableImpl::getByIndex(long index) const {
  // The cast turns a negative index into a huge number, so a single comparison refuses -1 as well
  // as an index beyond the end.
  if (static_cast<size_t>(index) >= m_items.size()) throw KvError_InvalidIndex();
  return m_items[static_cast<size_t>(index)];
}

KvInt64 KvDbSymbolTableImpl::nextLive(KvInt64 position, bool isForward) const {
  return static_cast<KvInt64>(m_erased.nextLive(static_cast<size_t>(position), m_items.size(), isForward, database(),
                                                [this](size_t i) { return m_items[i]; }));
}

KvString KvDbSymbolTableImpl::getNameByIndex(long index) const { return KvDbSymUtil::getSymbolName(getByIndex(index)); }

long KvDbSymbolTableImpl::getIndexById(const KvDbObjectId& id) const {
  if (id.isNull()) return -1;
  constexpr size_t kQuickerToWalk = 200;
  // In a long list, the name leads to the position without a walk through all items. If this finds
  // nothing, for example because the index has the record under another name, the walk below
  // decides.
  if (m_items.size() > kQuickerToWalk && m_sorted && id.originalDatabase() == database() && !id->flags(kResolverMask))
    if (const long position = positionOf(nameOf(id), id); position >= 0) return position;
  // Compares the stubs themselves, which needs no other object. Only an id from another drawing is
  // worth the second walk, which compares the ids.
  const auto isSameStub = [&](const KvDbObjectId& item) {
    return static_cast<KvDbStub*>(item) == static_cast<KvDbStub*>(id);
  };
  auto place = std::find_if(m_items.begin(), m_items.end(), isSameStub);
  if (place == m_items.end() && id.originalDatabase() != database()) // the id may be forwarded
    place = std::find(m_items.begin(), m_items.end(), id);
  return place == m_items.end() ? -1 : static_cast<long>(place - m_items.begin());
}

long KvDbSymbolTableImpl::getIndexByName(const KvString& name) const { return findRecord(name, false); }

// --- the index of names

void KvDbSymbolTableImpl::sort(bool needsAll) const {
  // The test without a lock keeps searches quick once the index exists. Acquire makes sure that a
  // thread that sees true also sees the finished index.
  if (m_sorted.load(std::memory_order_acquire)) return;
  const KvDbMTMutexAutoLock lock(this, database());
  // Another thread may have built the index while this one waited for the lock.
  if (m_sorted) return;
  // Collected apart from m_names, so the former index is untouched if a record cannot be read and
  // the error is passed on.
  std::vector<KvNameIndex<KvString::lessnocase>::Entry> entries;
  entries.reserve(m_items.size());
  bool hasAll = true;
  for (size_t i = 0; i < m_items.size(); ++i) {
    // Null items get no entry, but they count as positions: for A, null, B the entries are 0 and
    // 2.
    if (m_items[i].isNull()) continue;
    try {
      entries.push_back({nameOf(m_items[i]), static_cast<KvUInt32>(i)});
    } catch (const KvError&) {
      if (needsAll) throw;
      // The index is usable without this record but stays marked as incomplete, so a later search
      // can try again.
      hasAll = false;
    }
  }
  // These hints refer to the positions before the change.
  m_firstLivePosition.clear();
  m_names.assign(std::move(entries));
  // Set last, since other threads use the index without a lock as soon as this is true.
  m_sorted = hasAll;
}

// Returns -1 if there is no such record. Ignores records that have been deleted permanently.
long KvDbSymbolTableImpl::findRecord(const KvString& name, bool getErasedRecord) const {
  sort(false);
  const auto* entry = m_names.find(
      name, [&](KvUInt32 position) { return !m_items[position].isErased(); }, firstLivePosition(name));
  if (!entry && !m_sorted) { // a record that cannot be read may have the name
    // This time an unreadable record raises its error. If there is none, the index is complete
    // afterwards, so the function calls itself once at most.
    sort();
    return findRecord(name, getErasedRecord);
  }
  // A living record has precedence. An erased one is returned only if no living record has the
  // name.
  if (!entry && getErasedRecord)
    entry = m_names.find(name, [&](KvUInt32 position) { return m_items[position].isValid(); });
  return entry ? static_cast<long>(entry->id) : -1;
}

KvDbObjectIdArray KvDbSymbolTableImpl::idsBeginningWith(const KvString& prefix) const {
  sort();
  KvDbObjectIdArray ids;
  constexpr KvUInt32 kBeforeAll = ~0u; // the next position is 0
  // The index is ordered by name without regard to case, then by position. For the prefix "AB" it
  // yields "AB", "ab1" and "ABC", and the loop ends at "AC".
  for (const auto* entry = m_names.next(prefix, kBeforeAll); entry; entry = m_names.next(entry->key, entry->id)) {
    if (entry->key.left(prefix.getLength()).iCompare(prefix) != 0) break;
    if (!m_items[entry->id].isErased()) ids.append(m_items[entry->id]);
  }
  return ids;
}

// Returns a position before which no living record has the name, or 0 if nothing is known. A
// search that starts there skips the erased records that had the name earlier.
KvUInt32 KvDbSymbolTableImpl::firstLivePosition(const KvString& name) const {
  const auto known = m_firstLivePosition.find(name);
  return known == m_firstLivePosition.end() ? 0 : known->second;
}

void KvDbSymbolTableImpl::recordUnerased(const KvString& name, const KvDbObjectId& id) {
  // A record that returns may lie before the known position and would then not be found. If it is
  // not found from there on, the hint is dropped. With the hint 5, this happens for a record at
  // position 2 but not for one at 5.
  const KvUInt32 from = firstLivePosition(name);
  if (from && m_sorted &&
      !m_names.find(
          name, [&](KvUInt32 position) { return m_items[position] == id; }, from))
    m_firstLivePosition.erase(name);
}

// Updates the index when a record that could not be named becomes available. Returns false if the
// table does not list it.
bool KvDbSymbolTableImpl::recordRestored(const KvDbObjectId& id) {
  sort();
  const KvString name = nameOf(id), none;
  if (positionOf(name, id) >= 0) return true;
  // The index was built while the record had no name, so its entry is under the empty one.
  const long position = positionOf(none, id); // as it was missing
  if (position >= 0) moveName(static_cast<KvUInt32>(position), none, name);
  return position >= 0;
}

KvDbObjectId KvDbSymbolTableImpl::getIdByName(const KvString& name, bool getErasedRecord) const {
  const long position = findRecord(name, getErasedRecord);
  return position < 0 ? KvDbObjectId() : m_items[static_cast<size_t>(position)];
}

// Needs both, since several records, erased ones included, can be listed under one name.
long KvDbSymbolTableImpl::positionOf(const KvString& name, const KvDbObjectId& id) const {
  const auto* entry = m_names.find(name, [&](KvUInt32 position) { return m_items[position] == id; });
  return entry ? static_cast<long>(entry->id) : -1;
}

void KvDbSymbolTableImpl::moveName(KvUInt32 position, const KvString& oldName, const KvString& newName) {
  const bool sorted = m_sorted.exchange(false); // in case memory runs out before both are done
  m_names.remove(oldName, position);
  m_names.insert(newName, position);
  // The record may now be the first living one with the new name. The hint for the old name can
  // stay, since a name that goes away puts no living record before it.
  m_firstLivePosition.erase(newName);
  m_sorted = sorted;
}

// Returns another living record that has the new name, or null. An erased record has no rival, as
// it does not occupy its name.
KvDbObjectId KvDbSymbolTableImpl::rivalOf(const KvDbObjectId& record, const KvString& oldName,
                                          const KvString& newName) const {
  sort();
  const long position = positionOf(oldName, record);
  if (position < 0 || record.isErased()) return KvDbObjectId();
  // The record itself is excluded, so changing "wall" to "Wall" is not a conflict, although both
  // are equal in the index.
  const auto* rival = m_names.find(
      newName, [&](KvUInt32 other) { return other != static_cast<KvUInt32>(position) && !m_items[other].isErased(); });
  return rival ? m_items[rival->id] : KvDbObjectId();
}

KvResult KvDbSymbolTableImpl::renameRecord(const KvString& oldName, const KvString& newName,
                                           KvDbSymbolTableRecord* record) {
  // The complete index is needed here: with an unreadable record left out, a duplicate could go
  // unnoticed.
  sort();
  const KvDbObjectId id = record->objectId();
  const long found = positionOf(oldName, id);
  if (found < 0) return eKeyNotFound;
  // Everything is checked before the first change, so a refused name leaves the index and the
  // record as they were.
  if (!rivalOf(id, oldName, newName).isNull()) return eDuplicateRecordName;
  moveName(static_cast<KvUInt32>(found), oldName, newName);
  m_hasRenamed = true;
  // Comes after the index was changed, which has to find its entry by the old name.
  implOf<KvDbSymbolTableRecordImpl>(record)->setKeyName(newName);
  return eOk;
}

void KvDbSymbolTableImpl::nameRestored(const KvString& oldName, const KvString& newName, const KvDbObjectId& id) {
  // Without a complete index there is nothing to update, because the next sort() reads the new
  // name.
  if (!m_sorted) return;
  if (const long position = positionOf(oldName, id); position >= 0)
    moveName(static_cast<KvUInt32>(position), oldName, newName);
}

// Takes the name straight from the implementation without opening the object. An object that is
// not a record gives an empty name.
static KvString recordName(const KvDbObject* object) {
  const auto* record = dynamic_cast<const KvDbSymbolTableRecord*>(object);
  return record ? implOf<KvDbSymbolTableRecordImpl>(record)->getName() : KvString();
}

// Called when another object takes over the id of a record. The id keeps its position in the list,
// so only its name in the index has to change.
void KvDbSymbolTableImpl::idTakenOver(const KvDbObjectId& record, const KvDbObject* former,
                                      const KvDbObject* successor) {
  if (KvDbSymbolTableImpl* table = inMemory(record->ownerId()))
    table->nameRestored(recordName(former), recordName(successor), record);
  const auto isDependent = [](const KvDbObject* object) {
    const KvDbSymbolTableRecordPtr opened = KvDbSymbolTableRecord::cast(object);
    return !opened.isNull() && implOf<KvDbSymbolTableRecordImpl>(opened)->isDependentOnXref();
  };
  // A record that newly depends on an xref makes the user marks of the drawing invalid.
  if (isDependent(successor) && !isDependent(former))
    KvDbDrawingXrefs::of(record.originalDatabase()).areUserMarksValid = false;
}

// --- adding records. Undo removes the last record, or adds it again, so the whole list need not be stored for each
// change.

void KvDbSymbolTableImpl::wrUndo(KvDbSymbolTable* table, UndoCode code, const KvDbObjectId& id) {
  // applyPartialUndo reads the code and then the id, so the order must be the same. If no undo
  // record is begun, nothing is written.
  if (const KvPartialRecord undo = table->beginUndoRecord(KvDbSymbolTable::desc(), code)) undo->wrSoftPointerId(id);
}

// Changes nothing, so it can be called repeatedly, as KvDbSymbolTable::add does.
void KvDbSymbolTableImpl::checkNew(const KvDbSymbolTableRecord* record) const {
  if (!record) throw KvError(eNullObject);
  if (!database() || !isDBRO()) throw KvError(eNoDatabase);
  if (!isValidRecordClass(record->isA())) throw KvError(eWrongClass);
  if (!kvdbCanJoin(record, database())) throw KvError(eDifferentDatabase);
  if (record->isDBRO() && record->isErased()) throw KvError(eWasErased); // the table may still contain it
}

void KvDbSymbolTableImpl::adopt(KvDbSymbolTableRecord* record) {
  // A record that is already in the drawing only gets a new owner. Any other is added to the
  // drawing, which gives it its id.
  if (record->isDBRO())
    record->setOwnerId(objectId());
  else
    database()->addKvDbObject(record, objectId());
}

// Appends an empty item for the name. Throws KvError_DuplicateRecordName if a record that is not erased has the name. A
// single search checks this and finds where to insert the name.
KvUInt32 KvDbSymbolTableImpl::reserve(const KvString& name) {
  sort();
  const KvUInt32 position = static_cast<KvUInt32>(m_items.size());
  // Provides the memory before the index is changed, so that adding the item at the end needs
  // none. The capacity grows from 0 to 1, 3 and 7, which keeps repeated adding quick.
  if (m_items.size() == m_items.capacity()) m_items.reserve(2 * m_items.size() + 1);
  // Another position means that the name was there already, possibly from erased records alone.
  // Only a living one prevents the name from being used again.
  if (m_names.findOrInsert(name, position) != position) {
    if (const long living = findRecord(name, false); living >= 0)
      throw KvError_DuplicateRecordName(m_items[static_cast<size_t>(living)]);
    // If "A" was erased at position 2 and the list has 5 items, the new record gets position 5,
    // and searches for "A" start there.
    m_firstLivePosition[name] = position; // first, since memory may run out
    m_names.insert(name, position);
  } else {
    // The name is new to the index, so a hint left from a record that had it before no longer
    // applies.
    m_firstLivePosition.erase(name);
  }
  m_items.emplace_back(); // cannot fail: a name must never refer to a position beyond the end
  return position;
}

KvDbObjectId KvDbSymbolTableImpl::add(KvDbSymbolTable* table, KvDbSymbolTableRecord* record) {
  // Kept for the comparison at the end, because notifications during adopt() can change the name.
  const KvString name = record->getName();
  // The name is reserved before the record joins the drawing, so a duplicate is refused while the
  // record is still unchanged.
  const KvUInt32 position = reserve(name);
  try {
    adopt(record);
    wrUndo(table, kUndoAdded, record->objectId());
  } catch (...) {
    if (m_items.size() == position + 1u) m_items.pop_back(); // else the empty item stays, which is harmless
    needSorting();                                           // removes the name from the index
    throw;
  }
  // Until here the item is null, so a search during the notifications does not return a half-added
  // record.
  m_items[position] = record->objectId();
  m_erased.changed(position);
  if (record->getName() != name) needSorting(); // a reactor has renamed it
  return m_items[position];
}

// Adds a record even if its name is in use. A record that the table already lists is not added
// twice.
KvDbObjectId KvDbSymbolTableImpl::addUnchecked(KvDbSymbolTable* table, KvDbSymbolTableRecord* record) {
  table->assertWriteEnabled(false, true);
  // A file has each record once, and may have thousands with one name.
  const bool isLoading = KvDbDatabaseState::getImpl(database())->isDatabaseLoading();
  // The search through the list is made only if the record could be there: it must be in the
  // drawing and already owned by this table.
  const bool mayBeHere = !isLoading && record->isDBRO() && record->ownerId() == objectId();
  if (mayBeHere && getIndexById(record->objectId()) >= 0) return record->objectId();
  adopt(record);
  append(table, record->objectId());
  return record->objectId();
}

void KvDbSymbolTableImpl::append(KvDbSymbolTable* table, const KvDbObjectId& id) {
  wrUndo(table, kUndoAdded, id);
  const KvUInt32 position = static_cast<KvUInt32>(m_items.size());
  const bool sorted = m_sorted.exchange(false);
  m_items.push_back(id);
  m_erased.changed(position);
  // An incomplete index is not extended, since it has to be rebuilt anyway.
  if (sorted) {
    const KvString name = nameOf(id);
    m_names.insert(name, position);
    // The list may have become shorter since the hint was set. With the hint 5 and a list cut to 3
    // items, the new record at position 3 would be overlooked.
    if (position < firstLivePosition(name)) m_firstLivePosition.erase(name);
  }
  m_sorted = sorted;
}

void KvDbSymbolTableImpl::removeRecord(KvDbSymbolTable* table, const KvDbObjectId& id) {
  // Undo takes back the latest addition first, so the record is usually the last item and needs no
  // search.
  const bool isLast = !m_items.empty() && m_items.back() == id;
  const long position = isLast ? static_cast<long>(m_items.size()) - 1 : KvDbSymbolTableImpl::getIndexById(id);
  if (position < 0) return;
  wrUndo(table, kUndoRemoved, id);
  // The item is emptied rather than taken out, which would shift the positions of the records
  // behind it.
  clearItem(static_cast<size_t>(position));
  if (m_items.back().isNull()) m_items.pop_back(); // it may not be the last one if records were added without undo
}

void KvDbSymbolTableImpl::clearItem(size_t position) {
  // The name has to be read while the item still has its id, as it is the key of the entry to
  // remove.
  const KvString name = nameOf(m_items[position]);
  const bool sorted = m_sorted.exchange(false);
  m_items[position].setNull();
  // If the entry is not found under this name, the index does not match the records and is left to
  // be rebuilt.
  m_sorted = sorted && m_names.remove(name, static_cast<KvUInt32>(position));
}

void KvDbSymbolTable::applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) {
  // Undo records of other classes have a different content and go to the base class.
  if (cls != desc()) return KvDbObject::applyPartialUndo(filer, cls);
  Impl* impl = implOf<Impl>(this);
  const KvInt16 code = filer->rdInt16();
  const KvDbObjectId id = filer->rdSoftPointerId();
  // Undoes an addition by a removal and the reverse. Both functions write an undo record of their
  // own, from which the step can be redone.
  if (code == KvDbSymbolTableImpl::kUndoAdded)
    impl->removeRecord(this, id);
  else
    impl->append(this, id);
}

void KvDbSymbolTableImpl::dropErasedItems() {
  // The records behind an erased one move forward, so positions known before are no longer valid.
  std::erase_if(m_items, [](const KvDbObjectId& id) { return id.isErased(); });
  needSorting();
}

void KvDbSymbolTableImpl::dropRemovedEnd() {
  // Removes items from the end only, up to the last valid id. Items further ahead keep their
  // positions, even if they are invalid.
  for (; !m_items.empty() && !m_items.back().isValid(); m_items.pop_back()) needSorting();
}

void KvDbSymbolTableImpl::replaceItem(size_t position, const KvDbObjectId& id) {
  // The checked access throws if the position is beyond the end.
  m_items.at(position) = id;
  needSorting();
}

// --- rare changes, for which undo stores the whole list

void KvDbSymbolTableImpl::removeId(KvDbSymbolTable* table, const KvDbObjectId& id) {
  // The qualified call gives a position in m_items, even if a derived table counts differently.
  const long position = implOf<KvDbSymbolTableImpl>(table)->KvDbSymbolTableImpl::getIndexById(id);
  if (position < 0) return;
  // This stores the list for undo, so it has to come before the change.
  table->assertWriteEnabled(true, true);
  implOf<KvDbSymbolTableImpl>(table)->clearItem(static_cast<size_t>(position));
}

void KvDbSymbolTableImpl::removeAll(KvDbSymbolTable* table) {
  table->assertWriteEnabled(true, true);
  implOf<KvDbSymbolTableImpl>(table)->m_items.clear();
  implOf<KvDbSymbolTableImpl>(table)->needSorting();
}

// Exchanges the record with the first one, and the others stay where they are: for A, B, C, D,
// moving C gives C, B, A, D. Nothing happens if the record is already first or is not listed.
void KvDbSymbolTableImpl::moveToFront(KvDbSymbolTable* table, const KvDbObjectId& id) {
  KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(table);
  const long position = impl->KvDbSymbolTableImpl::getIndexById(id);
  if (position <= 0) return;
  table->assertWriteEnabled(true, true);
  std::swap(impl->m_items[0], impl->m_items[static_cast<size_t>(position)]);
  impl->needSorting();
}

// --- conversion

bool KvDbSymbolTableImpl::isOfDrawing() const { return kvdbBelongsToDrawing(objectId()); }

// A DWG file takes any symbol table, a DXF file only those that belong to the drawing itself.
bool KvDbSymbolTableImpl::fitsFile(KvDb::SaveType type, KvDb::DwgVersion) const {
  return type == KvDb::kDwg || isOfDrawing();
}

// Empties the items that are not records of this table, then converts the remaining records. Those
// of other drawings become null through idForFile and are not converted here.
void KvDbSymbolTableImpl::decomposeForSave(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbObjectImpl::decomposeForSave(table, type, version);
  for (size_t i = 0; i < m_items.size(); ++i) // damaged drawings can list any object
    if (!m_items[i].isErased() && !isLiveRecord(m_items[i])) clearItem(i);
  // the table may grow
  for (size_t i = 0; i < m_items.size(); ++i) kvdbConvertOwned(idForFile(m_items[i]), type, version);
}
