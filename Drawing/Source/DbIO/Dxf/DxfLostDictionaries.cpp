// What a recovery does about damaged dictionaries. Their entries name them as their owner, and what is left of their
// text has keys.
#include "DxfLoader.h"

#include "../LostEntries.h"
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbObjectName.h"
#include "DbPlaceHolder.h"
#include "DbRoot/KvHandleTree.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "Objects/ReferenceCheck.h"
#include "Tables/OwnerListing.h"
#include <algorithm>
#include <numeric>

std::map<KvUInt64, KvString> KvDxfFileLoader::keysInText() const {
  std::map<KvUInt64, KvString> keys;
  KvDxfGroup key, entry;
  KvUInt64 handle = 0;
  for (const KvDxfOutline::Part& part : m_outline.sections) {
    if (part.name != "OBJECTS") continue;
    const auto [begin, end] = part.stretch;
    for (size_t place = begin; (place = m_lines.nextRecord(place, end, "3")) < end; ++place) try {
        if (m_lines.read(place, end, key) && m_lines.read(key.end, end, entry) &&
            (entry.code == 350 || entry.code == 360) && KvDxfLines::isHandle(entry.word(), handle))
          keys.try_emplace(handle, m_filer.textOf(key));
      } catch (const KvError&) { // one of them is damaged
      }
  }
  return keys;
}

// Unlike the extension dictionary of an object, an entry has its owner as a reactor. Some programs write no reactors:
// there, only what the dictionary of named objects lacks is recognised, by its contents.
static bool isEntryOf(const KvDbObject* object, const KvDbObjectId& owner) {
  if (object->hasPersistentReactor(owner)) return true;
  const KvString key = kvdbKeyByContent(object);
  const KvDbObjectId root = object->database()->getNamedObjectsDictionaryId();
  return !key.isEmpty() &&
         (!owner.isValid() || (owner == root && KvDbDictionaryPtr(root.safeOpenObject())->getAt(key).isNull()));
}

// Placeholders are not restored without their keys, since only these have a meaning.
KvDxfFileLoader::EntriesByOwner KvDxfFileLoader::entriesByOwner() const {
  const std::map<KvUInt64, KvString> keys = keysInText();
  EntriesByOwner entries;
  for (const KvDbObjectId& id : m_nonGraphical) {
    const KvDbObjectId owner = id->ownerId();
    const KvDbObjectPtr object = owner.isNull() ? nullptr : id.openObject();
    if (object.isNull()) continue;
    if (const auto key = keys.find(id.getHandle()); key != keys.end())
      entries[owner.getHandle()].push_back({id, key->second});
    else if (isEntryOf(object, owner) && !object->isKindOf(KvDbPlaceHolder::desc()))
      entries[owner.getHandle()].push_back({id, KvString()});
  }
  return entries;
}

// The dictionary of named objects has most of the others among its entries. Returns 0 if none has any.
static KvUInt64 likelyRoot(const auto& entriesByOwner) {
  KvUInt64 root = 0;
  std::ptrdiff_t most = 0;
  for (const auto& [owner, entries] : entriesByOwner) {
    const auto isDictionary = [](const auto& entry) { return entry.id.objectClass() == KvDbDictionary::desc(); };
    if (const auto count = std::ranges::count_if(entries, isDictionary); count > most) root = owner, most = count;
  }
  return root;
}

// Returns the id of the dictionary of named objects if the drawing has none. The damage may also have changed the
// handle by which its entries know it, or its own owner.
KvDbObjectId KvDxfFileLoader::missingRoot(const EntriesByOwner& entries) {
  const KvUInt64 handle = likelyRoot(entries);
  if (handle == 0) return KvDbObjectId();
  const KvDbObjectId likely = database()->getKvDbObjectId(handle);
  KvDbHardOwnershipId& root = KvDbDrawingDictionaries::of(database()).namedObjectsDictionaryId();
  if (!root.isNull() && !likely.isValid() && !entries.contains(root.getHandle())) {
    forseErasing(root);
    root.setNull();
  }
  if (!root.isNull()) return KvDbObjectId();
  if (kvdbRefersTo(likely, KvDbDictionary::desc())) {
    likely->setOwnerId(KvDbObjectId());
    root = likely;
    damaged(KvError(eInvalidOwner), kvDbGetObjectIdName(likely), msgCorrected);
  }
  return likely;
}

// Whether the owner of a dictionary knows it by another handle, if at all. Entries are given back to their owner with
// all that they contain.
static bool hasWrongHandle(const KvDbDictionary* dictionary) {
  const KvDbObjectId owner = dictionary->ownerId();
  return owner.isValid() && !kvdbIsListedByOwner(dictionary->objectId()) && !isEntryOf(dictionary, owner);
}

// Removes the entries that a dictionary lists.
void KvDxfFileLoader::dropListed(EntriesByOwner& entriesByOwner) const {
  std::unordered_set<KvDbStub*> listed;
  const auto note = [&](const KvDbObjectId& id) {
    const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(id.openObject());
    if (dictionary.isNull()) return;
    for (const auto it = KvDbDictionaryImpl::newIterator(dictionary, KvRx::kDictSorted, false); !it->done(); it->next())
      if (const KvDbObjectId entry = it->objectId();
          entry.isErased() || entry->ownerId().isValid() || !hasWrongHandle(dictionary))
        listed.insert(entry);
  };
  note(database()->getNamedObjectsDictionaryId());
  std::ranges::for_each(m_nonGraphical, note);
  for (auto& [owner, entries] : entriesByOwner)
    std::erase_if(entries, [&](const DictionaryEntry& entry) { return listed.contains(entry.id); });
  std::erase_if(entriesByOwner, [](const auto& each) { return each.second.empty(); });
}

void KvDxfFileLoader::replaceDictionary(const KvDbObjectId& id) {
  const KvDbDictionaryPtr dictionary = KvDbDictionary::createObject();
  bind(dictionary, id);
  m_open.push_back(dictionary);
  closeObjects();
  composeLater(id);
  damaged(KvError(L"A dictionary is lost"), kvDbGetObjectIdName(id), msgReplaced);
  m_newDictionaries.push_back(id);
}

// Returns the missing owners that the entries of a dictionary name. If one of them knows the dictionary, returns none.
static std::set<KvDbStub*> missingOwners(const KvDbObjectId& id) {
  std::set<KvDbStub*> owners;
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(id.openObject());
  if (dictionary.isNull()) return owners;
  for (KvDbDictionaryIterator& entry : *dictionary) {
    const KvDbObjectId owner = entry.objectId()->ownerId();
    if (owner == id) return {};
    if (!owner.isNull() && owner.isErased()) owners.insert(owner);
  }
  return owners;
}

// Gives a dictionary its former id back. Returns false if its owner does not know it by that.
bool KvDxfFileLoader::restoreHandle(KvDbObjectId& id, const KvDbObjectId& former) {
  const KvDbDictionaryPtr other = KvDbDictionary::createObject(); // only two objects can exchange their ids
  bind(other, former);
  former->setOwnerId(id->ownerId());
  if (!kvdbIsListedByOwner(former)) {
    former->setOwnerId(KvDbObjectId());
    forseErasing(former);
    return false;
  }
  id.safeOpenObject(KvDb::kForWrite)->swapIdWith(former);
  forseErasing(std::exchange(id, former));
  composeLater(id);
  damaged(KvError(L"The handle of a dictionary is wrong"), kvDbGetObjectIdName(id), msgCorrected);
  return true;
}

// The damage may have changed the handle of a dictionary, but not that by which its owner and its entries know it.
void KvDxfFileLoader::restoreHandles() {
  for (KvDbObjectId& id : m_nonGraphical)
    if (id->ownerId().isValid())
      for (KvDbStub* former : missingOwners(id))
        if (restoreHandle(id, former)) break;
}

// Returns the ids of all entries of dictionaries, and of all extension dictionaries.
static std::unordered_set<KvDbStub*> listedIds(const KvDbDatabase* drawing) {
  std::unordered_set<KvDbStub*> listed;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next()) {
    const KvDbObjectPtr object = KvDbObjectId(it.getCurrentObjectId()).openObject();
    if (object.isNull()) continue;
    listed.insert(object->extensionDictionary());
    if (const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(object); !dictionary.isNull())
      for (KvDbDictionaryIterator& entry : *dictionary) listed.insert(entry.objectId());
  }
  return listed;
}

// If a dictionary is listed, but not by its owner, the damage has changed its owner, and adoptOrphans finds the right
// one. But if another object has the same handle, that may be the one that is listed.
void KvDxfFileLoader::dropWrongOwners() const {
  const std::unordered_set<KvDbStub*> listed = listedIds(database());
  for (const KvDbObjectId& id : m_nonGraphical) {
    if (!listed.contains(id) || m_sharedIds.contains(id)) continue;
    const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(id.openObject());
    if (dictionary.isNull() || !hasWrongHandle(dictionary)) continue;
    damaged(KvError(eInvalidOwner), kvDbGetObjectIdName(id), msgCorrected);
    id->setOwnerId(KvDbObjectId());
  }
}

// Gives the entries back to the dictionaries that have lost them, and replaces lost dictionaries.
void KvDxfFileLoader::recoverDictionaries() {
  const KvDbKnownOwners known; // many dictionaries may name the same owner
  restoreHandles();
  EntriesByOwner lost = entriesByOwner();
  const KvDbObjectId lostRoot = missingRoot(lost);
  KvDbHardOwnershipId& root = KvDbDrawingDictionaries::of(database()).namedObjectsDictionaryId();
  dropWrongOwners();
  dropListed(lost);
  for (const auto& [owner, entries] : lost) {
    const KvDbObjectId id = database()->getKvDbObjectId(owner);
    if (!id.isValid())
      replaceDictionary(id);
    else if (kvdbRefersTo(id, KvDbDictionary::desc()))
      damaged(KvError(L"A dictionary has lost entries"), kvDbGetObjectIdName(id), msgCorrected);
    else
      continue;
    if (id == lostRoot) { // before its entries are added, whose keys depend on it
      root = id;
      id->setOwnerId(KvDbObjectId()); // the damage may have given it one
    }
    for (const DictionaryEntry& entry : entries) kvdbEnterLost(id, entry.id.safeOpenObject(KvDb::kForWrite), entry.key);
  }
  if (!root.isNull()) correctKeys(root);
  m_nonGraphical.insert(m_nonGraphical.end(), m_newDictionaries.begin(), m_newDictionaries.end());
}

// Whether a few wrong, missing or additional characters make up the difference.
static bool isAlmost(KvString text, KvString wanted) {
  constexpr size_t kMostWrong = 3;
  text.makeUpper(), wanted.makeUpper(); // as in files from AC1014
  const std::basic_string_view<KvChar> found = text.c_str(), key = wanted.c_str();
  std::vector<size_t> wrong(key.size() + 1); // between the text so far and each beginning of the key
  std::iota(wrong.begin(), wrong.end(), 0);
  for (const KvChar letter : found) {
    size_t before = wrong[0]++;
    for (size_t i = 0; i < key.size(); ++i)
      before = std::exchange(wrong[i + 1], std::min({wrong[i + 1] + 1, wrong[i] + 1, before + (letter != key[i])}));
  }
  return wrong.back() <= kMostWrong;
}

// With a wrong or missing key, a dictionary of named objects would be replaced by a new one.
void KvDxfFileLoader::correctKeys(const KvDbObjectId& root) {
  const KvDbDictionaryPtr dictionary = root.safeOpenObject(KvDb::kForWrite);
  std::vector<std::pair<KvString, KvString>> wrong;
  for (KvDbDictionaryIterator& entry : *dictionary)
    if (const KvString key = kvdbKeyByContent(entry.getObject()), found = entry.name();
        !key.isEmpty() && !dictionary->has(key) && (found.isEmpty() || isAlmost(found, key)))
      wrong.emplace_back(found, key);
  for (const auto& [found, key] : wrong)
    if (dictionary->setName(found, key))
      damaged(KvError(L"The key \"" + found + L"\" is wrong"), kvDbGetObjectIdName(dictionary->getAt(key)),
              msgCorrected);
}

// After all others have found their owners.
void KvDxfFileLoader::placeDictionaries() {
  KvDbHardOwnershipId& root = KvDbDrawingDictionaries::of(database()).namedObjectsDictionaryId();
  if (root.isNull() && !m_newDictionaries.empty()) root = database()->addKvDbObject(KvDbDictionary::createObject());
  for (const KvDbObjectId& id : m_newDictionaries)
    if (id != root && id->ownerId().isErased()) kvdbEnterLost(root, id.safeOpenObject(KvDb::kForWrite));
  for (const KvDbObjectId& id : m_nonGraphical)
    if (!id.isErased() && id->isObjectEffectivelyErased())
      damaged(KvError(L"The owner of the object is lost"), kvDbGetObjectIdName(id));
}
