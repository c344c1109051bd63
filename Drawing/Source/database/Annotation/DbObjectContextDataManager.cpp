/*
 * Keeps the context data of an entity in memory and mirrors them in nested dictionaries: the
 * extension dictionary holds ACDBCONTEXTDATAMANAGER, which holds one dictionary for each
 * collection, which holds the copies. Loading runs from the dictionaries to memory; after that,
 * memory leads. Two steps bring the dictionaries up to date, in this order: fileIn makes the right
 * copies exist, then updateCopies refreshes their values. The ID in each entry links the data in
 * memory to their copy, and most decisions here rest on what that ID opens. Filers in memory carry
 * the data together with these IDs.
 */
#include "DbObjectContextDataManager.h"

#include "Database/DbDatabaseState.h"
#include "DbClassList.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDwgFiler.h"
#include "DbNames.h"
#include "DbObjectContextDataImpl.h"
#include "DbObjectContextPE.h"
#include "Objects/ReferenceCheck.h"
#include "ScaleUsers.h"
#include <algorithm>
#include <set>

// --- the data of one collection

int KvDbContextDataSubManager::findContextData(std::intptr_t contextId) const {
  // Data whose scale is gone have a null context and are passed over. If there are several for one
  // context, the first one added is found.
  const auto found = std::ranges::find_if(m_entries, [contextId](const Entry& entry) {
    const KvDbObjectContext* context = entry.data->context();
    return context && context->uniqueIdentifier() == contextId;
  });
  return found == m_entries.end() ? -1 : static_cast<int>(found - m_entries.begin());
}

KvDbObjectContextDataPtr KvDbContextDataSubManager::getContextData(const KvDbObjectContext& context) const {
  const int found = findContextData(context.uniqueIdentifier());
  // This is the object in the manager itself, so a change to it counts at once, and its copy
  // follows with updateCopies.
  return found < 0 ? nullptr : m_entries[static_cast<size_t>(found)].data;
}

KvDbObjectContextDataPtr KvDbContextDataSubManager::getDefaultContextData() const {
  // A mark on data whose scale is gone does not count, which lets defaultOrFirst fall back to data
  // that can be used.
  for (const Entry& entry : m_entries)
    if (entry.data->isDefaultContextData() && entry.data->context()) return entry.data;
  return nullptr;
}

KvDbObjectContextDataPtr KvDbContextDataSubManager::defaultOrFirst() const {
  if (KvDbObjectContextDataPtr marked = getDefaultContextData(); !marked.isNull()) return marked;
  // If the first entry is marked but its scale is gone, and the second has a context, the second
  // is returned.
  const auto first = std::ranges::find_if(m_entries, [](const Entry& entry) { return entry.data->context(); });
  return first == m_entries.end() ? nullptr : first->data;
}

void KvDbContextDataSubManager::addContextData(KvDbObjectContextData* data) {
  if (!data) return;
  // Data outside a database are taken in as they are, not cloned. The null ID makes isFiledIn
  // return false, so that fileIn creates the copy.
  if (!data->isDBRO()) return m_entries.push_back({KvDbObjectId(), data});
  const KvDbObjectContext* context = data->context();
  if (!context) return;
  const KvDbObjectContextDataPtr copy = data->clone();
  // The context pointer is not among the filed fields, so the clone is given its context
  // explicitly.
  copy->setContext(*context);
  // The object in the database serves as the copy from now on. Data loaded from the dictionary are
  // therefore not filed a second time.
  m_entries.push_back({data->objectId(), copy});
}

void KvDbContextDataSubManager::eraseCopy(const KvDbObjectId& id) const {
  // if an overrule refuses this, the copy is erased when the data are filed again
  (void)kvdbEraseOwned(m_dictionaryId, id);
}

KvResult KvDbContextDataSubManager::removeContextData(const KvDbObjectContext& context) {
  const int found = findContextData(context.uniqueIdentifier());
  if (found < 0) return eKeyNotFound;
  // A copy of the entry, since erasing it from the vector would destroy the ID and the data that
  // are needed below.
  const Entry removed = m_entries[static_cast<size_t>(found)];
  m_entries.erase(m_entries.begin() + found);
  // The search comes after the erasure and so cannot return the removed data. If 1:1 was the
  // default and 1:2 and 1:4 follow, 1:2 gets the mark. Only the data in memory change here.
  if (const KvDbObjectContextDataPtr next = defaultOrFirst(); removed.data->isDefaultContextData() && !next.isNull())
    next->setIsDefault(true);
  eraseCopy(removed.id);
  return eOk;
}

void KvDbContextDataSubManager::removeAllContextData(bool withDefault) {
  // Null if everything is to go, but also if no default with a valid context exists; then all
  // entries are removed in both cases.
  const KvDbObjectContextDataPtr kept = withDefault ? nullptr : getDefaultContextData();
  std::vector<Entry> removed;
  std::swap(removed, m_entries);
  for (const Entry& entry : removed)
    if (entry.data == kept)
      m_entries.push_back(entry);
    else
      eraseCopy(entry.id);
}

KvResult KvDbContextDataSubManager::setDefaultContext(const KvDbObjectContext& context) {
  // Looked up before a mark is changed, so a failure leaves the old default in place.
  const KvDbObjectContextDataPtr chosen = getContextData(context);
  if (chosen.isNull()) return eKeyNotFound;
  for (const Entry& entry : m_entries) entry.data->setIsDefault(entry.data == chosen);
  return eOk;
}

// --- the copies in the dictionary of a collection

static KvDbObjectContextDataPtr openCopy(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForRead) {
  // Null stands for an erased object as well as for one that is not context data. The callers use
  // this to recognise entries of unknown classes, which they must not erase.
  return KvDbObjectContextData::cast(id.openObject(mode));
}

// True for a collection without entries. The comparison of owners detects an ID that leads to a
// copy in some other dictionary.
bool KvDbContextDataSubManager::isFiledIn(const KvDbObjectId& dictionary) const {
  return std::ranges::all_of(m_entries, [&](const Entry& entry) {
    const KvDbObjectContextDataPtr copy = openCopy(entry.id);
    return !copy.isNull() && copy->isA() == entry.data->isA() && copy->ownerId() == dictionary;
  });
}

void KvDbContextDataSubManager::fileIn(KvDbDictionary* dictionary, const KvDbObject* owner) {
  m_dictionaryId = dictionary->objectId();
  std::set<KvDbStub*> current;
  for (Entry& entry : m_entries) {
    const KvDbObjectContextDataPtr copy = openCopy(entry.id);
    if (copy.isNull() || copy->isA() != entry.data->isA() || copy->ownerId() != m_dictionaryId) {
      // The name asks the dictionary for a unique key of its own making; entries are found by ID,
      // not by key. A clone is filed so that the data in memory stay separate from the copy.
      entry.id = dictionary->setAt(L"*", KvDbObjectContextDataPtr(entry.data->clone()));
      kvdbNoteScaleUser(owner, entry.data);
    }
    // Must follow the replacement above. Otherwise a new copy would be taken for a leftover below
    // and erased.
    current.insert(entry.id);
  }
  // Collected first and erased afterwards, because erasing would change the dictionary during the
  // iteration.
  std::vector<KvDbObjectId> others;
  for (KvDbDictionaryIterator& entry : *dictionary)
    if (!current.contains(entry.objectId()) && !openCopy(entry.objectId()).isNull()) others.push_back(entry.objectId());
  for (const KvDbObjectId& id : others) eraseCopy(id);
}

// Classes of applications may have more data than can be compared here.
static bool isEqual(const KvDbObjectContextData* a, const KvDbObjectContextData* b) {
  const bool isOwnClass =
      a->isA() == KvDbAnnotScaleObjectContextData::desc() || a->isA() == KvDbBlkRefObjectContextData::desc();
  // Only the class of the first object is tested, so callers must make sure that the second has
  // the same. Data of other classes count as different each time, and so their copies are always
  // written.
  return isOwnClass && implOf<KvDbObjectContextDataImpl>(a)->isEqualTo(implOf<KvDbObjectContextDataImpl>(b));
}

void KvDbContextDataSubManager::updateCopies(const KvDbDatabase* drawing) const {
  for (const Entry& entry : m_entries) {
    const KvDbObjectContextDataPtr copy = openCopy(entry.id);
    // Copies that are absent or of another class are left to fileIn; this method only refreshes
    // values.
    if (copy.isNull() || copy->isA() != entry.data->isA() || isEqual(entry.data, copy)) continue;
    const KvDbDerivedWrite derived(drawing);
    // A copy that cannot be opened for writing is skipped. It still differs, so the next call
    // tries again.
    if (copy->upgradeOpen() == eOk) copy->copyFrom(entry.data);
  }
}

// --- all data of an entity

KvDbContextDataSubManager* KvDbObjectContextDataManager::getSubManager(const KvString& collectionName) const {
  const auto found = m_subManagers.find(collectionName);
  return found == m_subManagers.end() ? nullptr : found->second.get();
}

KvResult KvDbObjectContextDataManager::addSubManager(KvDbContextDataSubManager* subManager) {
  // Tested before the unique_ptr takes over, as the caller keeps the object if the name is in use.
  if (getSubManager(subManager->name())) return eDuplicateKey;
  std::unique_ptr<KvDbContextDataSubManager> owned(subManager);
  m_subManagers[subManager->name()] = std::move(owned);
  return eOk;
}

KvDbContextDataSubManager& KvDbObjectContextDataManager::ensureSubManager(const KvString& collectionName) {
  if (KvDbContextDataSubManager* known = getSubManager(collectionName)) return *known;
  auto made = std::make_unique<KvDbContextDataSubManager>(collectionName); // first, since memory may run out
  // A key with a null pointer must not get into the map, since the loops over m_subManagers use
  // the pointers without a test.
  return *(m_subManagers[collectionName] = std::move(made));
}

void KvDbObjectContextDataManager::clear() {
  // The copies in the dictionaries stay for now. As isEmpty is still false, the next
  // saveToExtensionDictionary visits these collections and erases the copies as leftovers.
  for (const auto& [name, subManager] : m_subManagers) subManager->m_entries.clear();
}

// --- the extension dictionary

namespace {

KvDbDictionaryPtr openExtension(const KvDbObject* owner, KvDb::OpenMode mode) {
  return KvDbDictionary::cast(owner->extensionDictionary().openObject(mode));
}

// Files of other programs have hard dictionaries here. Otherwise the entries would not be copied to other drawings.
KvDbDictionaryPtr ensureDictionary(KvDbDictionary* parent, const KvString& key) {
  if (const KvDbDictionaryPtr found = KvDbDictionary::cast(parent->getAt(key, KvDb::kForWrite)); !found.isNull())
    return found;
  const KvDbDictionaryPtr created = KvDbDictionary::createObject();
  created->setTreatElementsAsHard(true);
  // Has to happen before the return, because callers use the object ID of the dictionary at once.
  parent->setAt(key, created);
  return created;
}

} // namespace

void KvDbObjectContextDataManager::updateFromExtensionDictionary(const KvDbObject* owner) {
  const KvDbDictionaryPtr extension = openExtension(owner, KvDb::kForRead);
  // Without an extension dictionary the data in memory stay as they are. If there is one but it
  // has no dictionary of collections, they are dropped below.
  if (extension.isNull()) return;
  const KvDbDictionaryPtr collections = KvDbDictionary::cast(extension->getAt(ACDBCONTEXTDATAMANAGER, KvDb::kForRead));
  m_dictionaryId = extension->getAt(ACDBCONTEXTDATAMANAGER);
  if (collections.isNull()) return m_subManagers.clear();
  const KvDbObjectContextPEPtr contexts = kvdbContextsOf(owner);
  if (contexts.isNull()) return;
  for (KvDbDictionaryIterator& collection : *collections) {
    KvDbContextDataSubManager& subManager = ensureSubManager(collection.name());
    // Only memory is emptied, so that loading twice does not double the entries; the copies are
    // about to be read again.
    subManager.m_entries.clear();
    subManager.m_dictionaryId = collection.objectId();
    const auto load = [&](const KvDbObjectPtr& object) {
      const KvDbObjectContextDataPtr data = KvDbObjectContextData::cast(object);
      if (!contexts->isValidContextData(owner, data)) return;
      // The object is in the database, so a clone goes into the manager and the entry remembers
      // the ID of the original.
      subManager.addContextData(data);
      kvdbNoteScaleUser(owner, data);
    };
    const KvDbObjectPtr stored = collection.getObject();
    if (const KvDbDictionaryPtr entries = KvDbDictionary::cast(stored); !entries.isNull())
      for (KvDbDictionaryIterator& entry : *entries) load(entry.getObject());
    else
      load(stored); // some programs store the data of a single context without a dictionary
  }
}

bool KvDbObjectContextDataManager::isGivenAway() const {
  // Goes up from the dictionary of collections to the extension dictionary and from there to its
  // owner, then checks that this owner points back to the same extension dictionary. If a link is
  // broken, the result is false.
  const KvDbObjectId extension = m_dictionaryId.isErased() ? KvDbObjectId() : m_dictionaryId->ownerId();
  const KvDbObjectPtr owner = extension.isErased() ? nullptr : KvDbObjectId(extension->ownerId()).openObject();
  return !owner.isNull() && owner->extensionDictionary() == extension;
}

bool KvDbObjectContextDataManager::isFiled() const {
  return std::ranges::all_of(m_subManagers, [](const auto& entry) {
    return !entry.second->m_dictionaryId.isErased() && entry.second->isFiledIn(entry.second->m_dictionaryId);
  });
}

KvResult KvDbObjectContextDataManager::saveToExtensionDictionary(KvDbObject* owner) {
  if (!owner->isDBRO()) return eNotInDatabase;
  // No collections at all means that the dictionary itself has to go, rather than be filled.
  if (isEmpty()) {
    removeDictionary(owner);
    return eOk;
  }
  owner->createExtensionDictionary();
  const KvDbDictionaryPtr extension = owner->extensionDictionary().safeOpenObject(KvDb::kForWrite);
  const KvDbDictionaryPtr collections = ensureDictionary(extension, ACDBCONTEXTDATAMANAGER);
  m_dictionaryId = collections->objectId();
  for (const auto& [name, subManager] : m_subManagers) subManager->fileIn(ensureDictionary(collections, name), owner);
  // A pass of its own, after every entry has got a copy of the right class. Copies just made by
  // fileIn normally equal their data and are not written again.
  for (const auto& [name, subManager] : m_subManagers) subManager->updateCopies(owner->database());
  return eOk;
}

// Keeps the dictionary if it contains data of unknown classes.
void KvDbObjectContextDataManager::removeDictionary(const KvDbObject* owner) {
  const KvDbDictionaryPtr extension = openExtension(owner, KvDb::kForWrite);
  const KvDbDictionaryPtr collections =
      extension.isNull() ? nullptr : KvDbDictionary::cast(extension->getAt(ACDBCONTEXTDATAMANAGER, KvDb::kForWrite));
  // The ID is forgotten even if the dictionary turns out to be kept.
  m_dictionaryId.setNull();
  if (collections.isNull()) return;
  for (KvDbDictionaryIterator& collection : *collections)
    if (const KvDbDictionaryPtr entries = KvDbDictionary::cast(collection.getObject()); !entries.isNull())
      for (KvDbDictionaryIterator& entry : *entries)
        if (openCopy(entry.objectId()).isNull()) return;
  (void)kvdbEraseOwned(extension->objectId(), collections->objectId()); // an overrule may refuse this
}

void KvDbObjectContextDataManager::updateExtensionDictionary(KvDbObject* owner) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(owner);
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(impl->database());
  // IDs in flux during cloning, or a database still loading, could make copies look absent that
  // are merely not in place yet.
  if (isEmpty() || impl->objectId().isErased() || impl->isKvDbObjectIdsInFlux() || state->isDatabaseLoading()) return;
  if (!impl->isModifiedGraphics() && !impl->isNewObject()) return;
  // undo restores the dictionaries itself
  if (!isFiled() && !state->isRestoring() && !impl->isUndoing())
    return kvThrowIfFailed(saveToExtensionDictionary(owner));
  for (const auto& [name, subManager] : m_subManagers) subManager->updateCopies(impl->database());
}

// --- filers in memory

KvResult KvDbObjectContextDataManager::dwgOutFields(KvDbDwgFiler* filer) const {
  const KvDbDatabase* drawing = filer->database();
  const auto isKnown = [&](const KvString& name) {
    return !drawing || drawing->objectContextManager()->contextCollection(name);
  };
  filer->wrHardPointerId(m_dictionaryId);
  // Counts with the same test that the loop below applies. With three collections of which one is
  // unknown, 2 is written and two blocks follow; counting all three would make the reader run past
  // the end.
  filer->wrInt32(static_cast<KvInt32>(
      std::ranges::count_if(m_subManagers, [&](const auto& entry) { return isKnown(entry.first); })));
  for (const auto& [name, subManager] : m_subManagers) {
    if (!isKnown(name)) continue;
    filer->wrString(name);
    filer->wrHardPointerId(subManager->m_dictionaryId);
    filer->wrInt32(subManager->getDataCount());
    for (const auto& [id, data] : subManager->m_entries) {
      filer->wrHardPointerId(id);
      // The class name comes before the data because dwgInFields must create the object before it
      // can read the fields.
      filer->wrString(data->isA()->name());
      data->dwgOutContextData(filer);
    }
  }
  return eOk;
}

KvResult KvDbObjectContextDataManager::dwgInFields(KvDbDwgFiler* filer) {
  const bool isCopy = filer->filerType() == KvDbFiler::kCopyFiler; // which files its data itself
  const auto readId = [&](KvDbObjectId& id) {
    // The ID is read in any case, to keep the place in the stream, but a copy does not store it.
    // Otherwise the copy would be tied to the dictionaries of the original.
    if (const KvDbObjectId read = filer->rdHardPointerId(); !isCopy) id = read;
  };
  readId(m_dictionaryId);
  m_subManagers.clear();
  for (KvInt32 collections = filer->rdInt32(); collections > 0; --collections) {
    KvDbContextDataSubManager& subManager = ensureSubManager(filer->rdString());
    readId(subManager.m_dictionaryId);
    for (KvInt32 count = filer->rdInt32(); count > 0; --count) {
      KvDbContextDataSubManager::Entry entry;
      readId(entry.id);
      entry.data = kvdbCreateByClassName(filer->rdString());
      // Without the class it is not known where the data end, so the rest of the stream cannot be
      // read either.
      if (entry.data.isNull()) throw KvError(eUnknownObjectType); // the data have no length
      if (const KvResult failed = entry.data->dwgInContextData(filer); failed != eOk) return failed;
      // Added only once completely read. After a failure the manager holds the entries read before
      // it.
      subManager.m_entries.push_back(entry);
    }
  }
  return eOk;
}
