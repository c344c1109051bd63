/*
 * Finds and changes the entries of a dictionary. Lookups go through find, which builds the name or
 * id index on demand and returns a position in m_items; insert, removeAt and setId keep the list,
 * the indexes and m_erased in step. Above them, add, replace, remove and rename write an undo
 * record before they make the change, and applyPartialUndo reads such a record and calls one of
 * them for the opposite change. The iterator walks the same list, either by position or over a
 * snapshot of positions sorted by name.
 */
#include "DbDictionaryImpl.h"

#include "Module/ClassTable.h"
#include "DbDatabase.h"
#include "DbDrawingDictionaries.h"
#include "Database/DbDatabaseState.h"
#include "Database/DbMutexPool.h"
#include "DbDwgFiler.h"
#include "DbLayout.h"
#include "Objects/ReferenceCheck.h"
#include "Tables/OwnerListing.h"
#include <algorithm>
#include <set>

// --- entries

void KvDbDictionaryImpl::sort() const {
  // Several readers can arrive here at once. This test avoids the lock when the index is complete;
  // the second one, under the lock, is for a thread that waited while another built the index.
  if (m_sorted.load(std::memory_order_acquire)) return;
  const KvDbMTMutexAutoLock lock(this, database());
  if (m_sorted) return;
  std::vector<KvNameIndex<KvString::lessnocase>::Entry> entries;
  entries.reserve(m_numEntries);
  for (size_t i = 0; i < m_items.size(); ++i)
    if (!m_items[i].isHole()) entries.push_back({m_items[i].key, static_cast<KvUInt32>(i)});
  m_names.assign(std::move(entries));
  // Set last, so that a thread that sees the flag without taking the lock also sees the finished
  // index.
  m_sorted = true;
}

KvInt64 KvDbDictionaryImpl::find(const KvString& key) const {
  sort();
  const auto* entry = m_names.find(key);
  return entry ? KvInt64(entry->id) : kNotFound;
}

// While a file is read, objects can be missing that are not erased.
KvInt64 KvDbDictionaryImpl::findUnerased(const KvString& key) const {
  // An entry with a key but a null id counts as found; only an object that carries the erased flag
  // makes the entry absent.
  const KvInt64 place = find(key);
  const KvDbStub* stub = place == kNotFound ? nullptr : m_items[static_cast<size_t>(place)].val;
  return stub && stub->flags(kErasedMask) ? kNotFound : place;
}

KvDbObjectId KvDbDictionaryImpl::listedAt(const KvDbDictionary* dictionary, const KvString& key) {
  const auto* impl = reading<KvDbDictionaryImpl>(dictionary);
  const KvInt64 place = impl->find(key);
  return place == kNotFound ? KvDbObjectId() : impl->m_items[static_cast<size_t>(place)].val;
}

void KvDbDictionaryImpl::indexIds() const {
  if (m_idsIndexed.load(std::memory_order_acquire)) return;
  const KvDbMTMutexAutoLock lock(this, database());
  if (m_idsIndexed) return;
  m_places.clear();
  // Null ids are left out: find returns before it looks for one, and setId does not add them
  // either.
  for (size_t i = 0; i < m_items.size(); ++i)
    if (!m_items[i].val.isNull()) m_places.emplace(m_items[i].val, i);
  m_idsIndexed = true;
}

// Short lists are scanned directly, which saves building and updating the index for them.
KvInt64 KvDbDictionaryImpl::find(const KvDbObjectId& id) const {
  constexpr size_t kFew = 32;
  if (id.isNull()) return kNotFound;
  if (m_items.size() <= kFew || id.originalDatabase() != database()) { // an id of another database may be redirected
    const auto item =
        std::find_if(m_items.begin(), m_items.end(), [&](const KvDbDictItem& each) { return each.val == id; });
    return item == m_items.end() ? kNotFound : item - m_items.begin();
  }
  indexIds();
  const auto [first, last] = m_places.equal_range(id);
  // Equal ids come in no particular order, so the lowest position is chosen: for an object listed
  // at 40 and at 7 the result is 7, as in the scan above. An empty range gives last.
  const auto place = std::min_element(first, last, [](const auto& a, const auto& b) { return a.second < b.second; });
  return place == last ? kNotFound : static_cast<KvInt64>(place->second);
}

void KvDbDictionaryImpl::clear() {
  m_items.clear();
  m_names.clear();
  m_places.clear();
  // An empty name index is complete for an empty list, so insert can extend it at once. The
  // counter of generated names is not reset, so their numbers continue.
  m_sorted = true;
  m_idsIndexed = false;
  m_erased.changed(0);
  m_numEntries = 0;
  m_suggestions = {};
}

void KvDbDictionaryImpl::append(const KvString& key, const KvDbObjectId& id) {
  m_items.push_back({key, id});
  m_erased.changed(m_items.size() - 1);
  // A hole is stored only to keep the positions of the items after it. Appending A, a hole and B
  // fills positions 0 to 2 but gives m_numEntries 2, and the hole leaves both indexes valid.
  if (m_items.back().isHole()) return;
  m_sorted = m_idsIndexed = false;
  ++m_numEntries;
}

// The place must be a hole or lie past the end, since the name of an entry already there would
// stay in the index. A gap before it is filled with holes: place 5 in a list of 3 items makes
// positions 3 and 4 holes.
void KvDbDictionaryImpl::insert(const KvString& key, const KvDbObjectId& id, size_t place) {
  const bool sorted = m_sorted.exchange(false); // remains false if memory runs out
  if (place >= m_items.size()) m_items.resize(place + 1);
  if (sorted) m_names.insert(key, static_cast<KvUInt32>(place));
  setId(place, id);
  m_items[place].key = key;
  ++m_numEntries;
  m_sorted = sorted;
}

void KvDbDictionaryImpl::removeAt(size_t place) {
  // The index and noteFree both need the old key, so it is overwritten only after them.
  if (m_sorted) m_names.remove(m_items[place].key, static_cast<KvUInt32>(place));
  setId(place, KvDbObjectId());
  noteFree(m_items[place].key);
  const KvDbDatabaseState* drawing = KvDbDatabaseState::getImpl(database());
  const bool isUnfiled = drawing && (drawing->isDatabaseLoading() || drawing->isDatabaseConverting());
  m_items[place].key = isUnfiled ? KvDbDictItem::kUnfiled : L"";
  --m_numEntries;
}

// Holes are in neither index, so dropping them needs no update there. With A, hole, B, hole, hole
// the list shrinks to 3 items and the result is 3; the hole between A and B stays, because B must
// not move.
size_t KvDbDictionaryImpl::nextPlace() {
  while (!m_items.empty() && m_items.back().isHole()) m_items.pop_back();
  return m_items.size();
}

void KvDbDictionaryImpl::setId(size_t place, const KvDbObjectId& id) {
  KvDbObjectId& stored = m_items[place].val;
  if (m_idsIndexed.exchange(false)) {
    // The same object can be listed at several positions, so only the pair with this position is
    // erased. The lookup uses the old id, which is why the new one is stored after it.
    const auto [first, last] = m_places.equal_range(stored);
    if (const auto old = std::find_if(first, last, [&](const auto& each) { return each.second == place; }); old != last)
      m_places.erase(old);
    if (!id.isNull()) m_places.emplace(id, place);
    m_idsIndexed = true;
  }
  stored = id;
  m_erased.changed(place);
}

KvInt64 KvDbDictionaryImpl::nextLive(KvInt64 place, bool isForward) const {
  return static_cast<KvInt64>(m_erased.nextLive(static_cast<size_t>(place), m_items.size(), isForward, database(),
                                                [this](size_t i) { return m_items[i].val; }));
}

bool KvDbDictionaryImpl::getByIndex(const KvDbDictionary* dictionary, KvUInt32 index, KvDbObjectId& id) {
  const std::vector<KvDbDictItem>& items = implOf<KvDbDictionaryImpl>(dictionary)->m_items;
  if (index >= items.size()) return false;
  id = items[index].val;
  return true;
}

// --- generated names

KvString KvDbDictionaryImpl::checkAnonym(const KvString& name) {
  // Whatever follows the star is discarded: with the counter at 4, "*U" becomes "*A5". Other
  // names, including the empty one, are returned as they are.
  return name.isEmpty() || name[0] != L'*' ? name : KvString().format(L"*A%d", ++m_anonymousNames);
}

// Unlike checkAnonym, this also generates a name for an empty one. With the counter at 2 and "*A3"
// in use, the result is "*A4".
KvString KvDbDictionaryImpl::freeKey(const KvString& name) {
  if (!name.isEmpty() && name[0] != L'*') return name;
  KvString key;
  do key = checkAnonym(L"*");
  while (find(key) != kNotFound); // undo may have restored an entry with this name
  return key;
}

// Lowers the numbers from which the search for a free name starts. If 12 is stored for "Name",
// freeing "Name_7" changes it to 7; a stored 5 stays.
void KvDbDictionaryImpl::noteFree(const KvString& key) {
  const int end = key.reverseFind(L'_');
  if (end < 0 || m_suggestions.numbers.empty()) return;
  const KvString start = key.left(end);
  // The limits keep the conversion to int in range. A text without digits after the underscore
  // counts as 1.
  const int number = static_cast<int>(std::clamp(std::wcstol(key.c_str() + end + 1, nullptr, 10), 1L, 1L << 30));
  const bool isCut = key.getLength() == m_suggestions.maxLength; // longer texts may have led to this name
  // The map ignores case and is sorted, so texts beginning with start follow one another and the
  // loop can end at the first mismatch. For a key of the full length, "ABCDE_12" also lowers the
  // number of "ABCDEFG".
  for (auto it = m_suggestions.numbers.lower_bound(start); it != m_suggestions.numbers.end(); ++it) {
    if ((isCut ? it->first.left(end) : it->first).iCompare(start) != 0) return;
    it->second = std::min(it->second, number);
  }
}

// --- changes. The undo records contain what is needed to reverse a change. Undo calls these functions for the reverse
// change, which writes the record for redo.

KvDbDwgFiler* KvDbDictionaryImpl::wrUndo(KvDbDictionary* dictionary, UndoCode code) {
  // Callers must write their fields in the order in which applyPartialUndo reads them: the key
  // first, then what the code requires.
  if (code == kUndoAdded || code == kUndoReplaced)
    return beginForcedUndoRecord(dictionary, KvDbDictionary::desc(), code);
  return dictionary->beginUndoRecord(KvDbDictionary::desc(), code);
}

void KvDbDictionaryImpl::add(KvDbDictionary* dictionary, const KvString& key, const KvDbObjectId& id, size_t place) {
  // The key is enough, because the reverse change is a removal that looks up the position by name.
  if (const KvPartialRecord undo = wrUndo(dictionary, kUndoAdded)) undo->wrString(key);
  implOf<KvDbDictionaryImpl>(dictionary)->insert(key, id, place);
}

void KvDbDictionaryImpl::replace(KvDbDictionary* dictionary, size_t place, const KvDbObjectId& id) {
  KvDbDictionaryImpl* impl = implOf<KvDbDictionaryImpl>(dictionary);
  if (const KvPartialRecord undo = wrUndo(dictionary, kUndoReplaced)) {
    undo->wrString(impl->m_items[place].key);
    undo->wrHardPointerId(impl->m_items[place].val);
  }
  impl->setId(place, id);
}

// Accepts kNotFound, so the result of find can be passed on unchecked.
void KvDbDictionaryImpl::remove(KvDbDictionary* dictionary, KvInt64 place) {
  if (place == kNotFound) return;
  KvDbDictionaryImpl* impl = implOf<KvDbDictionaryImpl>(dictionary);
  if (const KvPartialRecord undo = wrUndo(dictionary, kUndoRemoved)) {
    const KvDbDictItem& item = impl->m_items[static_cast<size_t>(place)];
    undo->wrString(item.key);
    undo->wrHardPointerId(item.val);
    // The position is recorded so that undo can put the entry back where it was and the order of
    // the dictionary is kept.
    undo->wrInt32(static_cast<KvInt32>(place));
  }
  impl->removeAt(static_cast<size_t>(place));
}

bool KvDbDictionaryImpl::rename(KvDbDictionary* dictionary, const KvString& oldKey, const KvString& newKey) {
  KvDbDictionaryImpl* impl = implOf<KvDbDictionaryImpl>(dictionary);
  // If the names differ only in case, as "abc" and "ABC", both lookups give the same position;
  // then there is no rival and only the spelling changes.
  const KvInt64 found = impl->find(oldKey), rival = impl->find(newKey);
  if (found == kNotFound || (rival != found && impl->findUnerased(newKey) != kNotFound)) return false;
  if (!impl->isModifiedItself()) { // reactors may change the entries
    announceChange(dictionary);
    // Positions found before the announcement may no longer hold, so the checks start again if
    // either one differs.
    if (impl->find(oldKey) != found || impl->find(newKey) != rival) return rename(dictionary, oldKey, newKey);
  }
  // Only a rival whose object is erased gets this far. Its removal leaves a hole and moves
  // nothing, so found remains valid.
  if (rival != found) remove(dictionary, rival);
  const size_t place = static_cast<size_t>(found);
  // A copy, because the old key is still needed for noteFree after the entry has its new one.
  const KvDbDictItem item = impl->m_items[place];
  if (const KvPartialRecord undo = wrUndo(dictionary, kUndoRenamed)) {
    undo->wrString(item.key);
    undo->wrString(newKey);
  }
  const bool sorted = impl->m_sorted.exchange(false); // remains false if memory runs out
  if (sorted) {
    impl->m_names.remove(item.key, static_cast<KvUInt32>(place));
    impl->m_names.insert(newKey, static_cast<KvUInt32>(place));
  }
  impl->m_items[place].key = newKey;
  impl->noteFree(item.key);
  impl->m_sorted = sorted;
  return true;
}

// Entries that stay are not examined, since files may contain any. An object that another one lists stays there.
void KvDbDictionaryImpl::change(KvDbDictionary* dictionary, const std::vector<KvDbDictItem>& listed) {
  KvDbDictionaryImpl* impl = implOf<KvDbDictionaryImpl>(dictionary);
  using Entries = std::set<std::pair<KvString, KvDbStub*>>;
  const auto entriesOf = [](const std::vector<KvDbDictItem>& items) {
    Entries entries;
    for (const KvDbDictItem& item : items) entries.emplace(item.key, item.val);
    return entries;
  };
  // Key and object are compared together, so an object listed under another key counts as one
  // removal and one addition.
  const Entries before = entriesOf(impl->m_items), after = entriesOf(listed);
  std::vector<KvDbDictItem> removed;
  // All removals precede the additions, which frees names and objects for reuse: A and B can
  // exchange their objects without a duplicate being reported. Each removal leaves a hole, so the
  // loop skips nothing.
  for (size_t place = 0; place < impl->m_items.size(); ++place) {
    const KvDbDictItem item = impl->m_items[place];
    if (item.val.isErased() || after.contains({item.key, item.val})) continue;
    removed.push_back(item);
    remove(dictionary, KvInt64(place));
  }
  for (const KvDbDictItem& item : listed) {
    if (before.contains({item.key, item.val})) continue;
    if (dictionary->has(item.key) || dictionary->has(item.val)) throw KvError(eDuplicateKey, item.key);
    const KvDbObjectId id = kvdbCheckedReference(dictionary, item.val, KvDbObject::desc());
    const KvDbObjectPtr entry = id.safeOpenObject(KvDb::kForWrite);
    if (kvdbIsListedByOwner(id)) throw KvError(eWrongOwner, item.key);
    if (item.key.isEmpty() && entry->ownerId() == dictionary->objectId()) throw KvError(eEmptyName); // as in setName
    dictionary->setAt(item.key, entry);
    // A layout stores its own name, which has to follow the key. A difference in case alone is
    // left as it is.
    if (const KvDbLayoutPtr layout = KvDbLayout::cast(entry);
        !layout.isNull() && layout->getLayoutName().iCompare(item.key) != 0)
      layout->setLayoutName(item.key);
  }
  // Only an object whose name now belongs to another entry, and which is no longer listed itself,
  // is erased. If B changes from object 2 to object 3, object 2 goes; if object 2 moved to the key
  // C, it stays.
  for (const KvDbDictItem& item : removed) // if an overrule refuses this, the object stays outside the dictionary
    if (dictionary->has(item.key) && !dictionary->has(item.val)) (void)kvdbEraseOwned(dictionary->objectId(), item.val);
}

void KvDbDictionaryImpl::eraseEntry(KvDbDictionary* dictionary, const KvString& key) {
  // if an overrule refuses this, the object stays outside the dictionary
  (void)kvdbEraseOwned(dictionary->objectId(), dictionary->remove(key));
}

void KvDbDictionary::applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) {
  if (cls != desc()) return KvDbObject::applyPartialUndo(filer, cls);
  Impl* impl = implOf<Impl>(this);
  // Must come before the lookup below, since reactors may change the entries and thereby the
  // positions.
  KvDbDictionaryImpl::announceChange(this);
  const KvInt16 code = filer->rdInt16();
  const KvString key = filer->rdString();
  const KvInt64 place = impl->find(key);
  switch (code) {
  case KvDbDictionaryImpl::kUndoAdded: return KvDbDictionaryImpl::remove(this, place);
  case KvDbDictionaryImpl::kUndoReplaced: // erasing and unerasing the objects have undo records of their own
  case KvDbDictionaryImpl::kUndoRemoved: {
    const KvDbObjectId id = filer->rdHardPointerId();
    // The record of a replacement contains no position. The size of the list stands for the end,
    // in case the key has disappeared and the entry must be added again.
    size_t former =
        code == KvDbDictionaryImpl::kUndoRemoved ? static_cast<size_t>(filer->rdInt32()) : impl->m_items.size();
    // Read before replace overwrites it, since entryRestored is told which object was displaced.
    const KvDbObjectId inPlaceOf =
        place == KvDbDictionaryImpl::kNotFound ? KvDbObjectId() : impl->m_items[static_cast<size_t>(place)].val;
    // the position has been reused without undo
    if (former < impl->m_items.size() && !impl->m_items[former].isHole()) former = impl->m_items.size();
    // If the key is in use again, its entry takes the restored id, so that no second entry with
    // the same name arises.
    if (place != KvDbDictionaryImpl::kNotFound)
      KvDbDictionaryImpl::replace(this, static_cast<size_t>(place), id);
    else
      KvDbDictionaryImpl::add(this, key, id, former);
    if (isDBRO()) KvDbDrawingDictionaries::of(database()).entryRestored(id, inPlaceOf);
    return;
  }
  // The record has the old name first and the new one second, so key is the name to return to.
  case KvDbDictionaryImpl::kUndoRenamed: KvDbDictionaryImpl::rename(this, filer->rdString(), key); return;
  // Continuing would read the rest of this undo record as another one.
  default: KV_FAIL(); throw KvError(eNotImplemented);
  }
}

// --- iteration

KV_DEFINE_ABSTRACT_CLASS(KvDbDictionaryIterator, KvRxIterator);

// A sorted iterator works on positions collected at its creation and does not see entries added
// later. The others walk the list itself and reach entries that are appended meanwhile.
class KvDbDictionaryIteratorImpl : public KvDbDictionaryIterator {
public:
  KvDbDictionaryIteratorImpl(const KvDbDictionary* dictionary, KvRx::DictIterType type, bool skipErased)
      : m_pDictionary(const_cast<KvDbDictionary*>(dictionary)), m_isSorted(type == KvRx::kDictSorted),
        m_skipErased(skipErased), m_step(type == KvRx::kDictByIdReversed ? -1 : 1) {
    if (m_isSorted) m_places = implOf<KvDbDictionaryImpl>(dictionary)->sortedPlaces();
    // Needs m_places, as count depends on it. In an empty dictionary the start is 0 or -1, and
    // done is true for both.
    m_position = m_step > 0 ? 0 : count() - 1;
    skip();
  }
  bool done() const override { return m_position < 0 || m_position >= count(); }
  bool next() override {
    if (done()) return false;
    m_position += m_step;
    skip();
    return !done();
  }
  KvString name() const override { return item().key; }
  KvDbObjectId objectId() const override { return item().val; }
  KvDbObjectPtr getObject(KvDb::OpenMode mode) const override { return objectId().openObject(mode); }
  bool setPosition(const KvDbObjectId& id) override {
    KvInt64 position = implOf<KvDbDictionaryImpl>(m_pDictionary)->find(id);
    // Translates the position in the list into one in the sorted snapshot. An entry added after
    // the snapshot gives the end, which equals count and is refused below; the iterator then stays
    // where it was.
    if (m_isSorted && position != KvDbDictionaryImpl::kNotFound)
      position = std::ranges::find(m_places, static_cast<KvUInt32>(position)) - m_places.begin();
    if (position == KvDbDictionaryImpl::kNotFound || position >= count()) return false;
    m_position = position;
    return true;
  }

private:
  const std::vector<KvDbDictItem>& items() const { return implOf<KvDbDictionaryImpl>(m_pDictionary)->m_items; }
  KvInt64 count() const { return static_cast<KvInt64>(m_isSorted ? m_places.size() : items().size()); }
  const KvDbDictItem& itemAt(KvInt64 position) const { // an empty item if the entry has been removed meanwhile
    static const KvDbDictItem none;
    // A position from the snapshot can lie past the end by now, because nextPlace drops holes
    // there.
    const size_t place = m_isSorted ? m_places[static_cast<size_t>(position)] : static_cast<size_t>(position);
    return place < items().size() ? items()[place] : none;
  }
  const KvDbDictItem& item() const {
    static const KvDbDictItem none;
    return done() ? none : itemAt(m_position);
  }
  // Moves from the current position to the first entry to be shown, or to the end. Without
  // m_skipErased, a sorted iterator passes over holes, while an unsorted one stops at them and
  // gives an empty name and a null id.
  void skip() {
    while (!done()) {
      // nextLive works on neighbouring positions of the list, so it cannot be used for the sorted
      // order.
      if (m_skipErased && !m_isSorted)
        m_position = implOf<KvDbDictionaryImpl>(m_pDictionary)->nextLive(m_position, m_step > 0);
      if (done() || !(m_skipErased ? item().val.isErased() : m_isSorted && item().isHole())) return;
      m_position += m_step;
    }
  }

  KvDbDictionaryPtr m_pDictionary;
  std::vector<KvUInt32> m_places; // sorted by name
  const bool m_isSorted, m_skipErased;
  const int m_step;
  KvInt64 m_position = 0;
};

std::vector<KvUInt32> KvDbDictionaryImpl::sortedPlaces() const {
  sort();
  std::vector<KvUInt32> places;
  places.reserve(m_numEntries);
  for (const auto* entry = m_names.first(); entry; entry = m_names.next(entry->key, entry->id))
    places.push_back(entry->id);
  return places;
}

KvDbDictionaryIteratorPtr KvDbDictionaryImpl::newIterator(const KvDbDictionary* dictionary, KvRx::DictIterType type,
                                                          bool skipErased) {
  // Relies on the sorted type being the lowest value of the enumeration and the reversed one the
  // highest.
  if (type < KvRx::kDictSorted || type > KvRx::kDictByIdReversed) return nullptr;
  return KvRxObjectImpl<KvDbDictionaryIteratorImpl, KvDbDictionaryIterator>::createObject(dictionary, type, skipErased);
}
