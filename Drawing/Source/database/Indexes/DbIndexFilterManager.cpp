/*
 * Keeps the indexes of a block table record and the filters of a block reference in a dictionary
 * of their own inside the owner's extension dictionary. The add, remove, get and count functions
 * for both kinds just choose the dictionary key, the entry name and the class, and pass them to
 * shared helpers. Dictionaries are created with the first element and taken away again with the
 * last. updateIndexes first adds or removes the layer index of model space, then has the recorded
 * block changes bring the indexes of each block up to date.
 */
#include "DbIndexFilterManager.h"

#include "DbBlockChanges.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbLayerIndex.h"
#include "DbSpatialFilter.h"
#include "Objects/ReferenceCheck.h"

namespace Manager = KvDbIndexFilterManager;

// --- indexes and filters are kept in the same way

namespace {

constexpr KvChar kIndexes[] = L"ACAD_INDEX", kFilters[] = L"ACAD_FILTER", kAnyName[] = L"*A";

// Null if the owner has no extension dictionary or nothing usable under the key, so callers treat
// a missing list as an empty one. The mode applies to the list alone; the extension dictionary is
// opened for reading.
KvDbDictionaryPtr listOf(const KvDbObject* owner, const KvChar* key, KvDb::OpenMode mode = KvDb::kForRead) {
  const KvDbDictionaryPtr extension = KvDbDictionary::cast(owner->extensionDictionary().openObject());
  return extension.isNull() ? nullptr : KvDbDictionary::cast(extension->getAt(key, mode));
}

void add(KvDbObject* owner, const KvChar* key, const KvChar* name, KvDbObject* element) {
  KvDbDictionaryPtr list = listOf(owner, key, KvDb::kForWrite);
  // Adding an element that is already in this list changes nothing.
  if (!element->isErased() && !list.isNull() && list->has(element->objectId())) return;
  if (element->isDBRO() && !element->ownerId().isNull())
    throw KvError(eAlreadyInDb); // two owners would share its data and its end
  owner->createExtensionDictionary();
  if (list.isNull()) {
    list = KvDbDictionary::createObject();
    list->setTreatElementsAsHard(true);
    // The new list gets its owner before the element is put into it, so the element never hangs on
    // a list without an owner.
    KvDbDictionaryPtr(owner->extensionDictionary().safeOpenObject(KvDb::kForWrite))->setAt(key, list);
  }
  list->setAt(name, element);
}

template<class Element>
KvSmartPtr<Element> find(const KvDbObject* owner, const KvChar* key, const KvRxClass* cls, KvDb::OpenMode mode) {
  const KvDbDictionaryPtr list = listOf(owner, key);
  if (list.isNull()) return nullptr;
  for (KvDbDictionaryIterator& entry : *list) {
    const KvSmartPtr<Element> element = entry.getObject(); // throws if it is anything else
    // The class must match exactly, a derived class is passed over. Only the match is opened again
    // in the requested mode, the others are just read.
    if (!element.isNull() && element->isA() == cls) return entry.getObject(mode);
  }
  return nullptr;
}

template<class Element>
KvSmartPtr<Element> find(const KvDbObject* owner, const KvChar* key, int position, KvDb::OpenMode mode) {
  const KvDbDictionaryPtr list = listOf(owner, key);
  if (list.isNull() || position < 0) return nullptr;
  // Counts down in the order of the dictionary. With two entries, position 1 passes the first and
  // returns the second, and position 2 ends the loop and gives null.
  for (KvDbDictionaryIterator& entry : *list)
    if (position-- == 0) return entry.getObject(mode);
  return nullptr;
}

int count(const KvDbObject* owner, const KvChar* key) {
  const KvDbDictionaryPtr list = listOf(owner, key);
  return list.isNull() ? 0 : static_cast<int>(list->numEntries());
}

template<class Element> void remove(KvDbObject* owner, const KvChar* key, const KvRxClass* cls) {
  // Takes the first element of exactly this class; if there is none, nothing is touched.
  const KvSmartPtr<Element> element = find<Element>(owner, key, cls, KvDb::kForWrite);
  if (element.isNull()) return;
  KvDbDictionaryPtr list = listOf(owner, key, KvDb::kForWrite);
  kvThrowIfFailed(kvdbEraseOwned(list->objectId(), element->objectId()));
  list->remove(element->objectId()); // it would remove it by itself only when the element closes
  // The list and the extension dictionary go only when nothing is left in them, so elements of
  // other classes keep their place.
  if (list->numEntries() > 0) return;
  kvThrowIfFailed(kvdbEraseOwned(owner->extensionDictionary(), list->objectId()));
  list.release(); // so that the extension dictionary is empty
  owner->releaseExtensionDictionary();
}

} // namespace

void Manager::addIndex(KvDbBlockTableRecord* block, KvDbIndex* index) { add(block, kIndexes, kAnyName, index); }
void Manager::removeIndex(KvDbBlockTableRecord* block, const KvRxClass* indexClass) {
  remove<KvDbIndex>(block, kIndexes, indexClass);
}
KvDbIndexPtr Manager::getIndex(const KvDbBlockTableRecord* block, const KvRxClass* indexClass, KvDb::OpenMode mode) {
  return find<KvDbIndex>(block, kIndexes, indexClass, mode);
}
KvDbIndexPtr Manager::getIndex(const KvDbBlockTableRecord* block, int position, KvDb::OpenMode mode) {
  return find<KvDbIndex>(block, kIndexes, position, mode);
}
int Manager::numIndexes(const KvDbBlockTableRecord* block) { return count(block, kIndexes); }

void Manager::addFilter(KvDbBlockReference* reference, KvDbFilter* filter) {
  // The fixed name leaves room for one spatial filter per reference. Other filters share the
  // general name, so they are looked up by class or position, not by name.
  add(reference, kFilters, filter->isA() == KvDbSpatialFilter::desc() ? L"SPATIAL" : kAnyName, filter);
}
void Manager::removeFilter(KvDbBlockReference* reference, const KvRxClass* filterClass) {
  remove<KvDbFilter>(reference, kFilters, filterClass);
}
KvDbFilterPtr Manager::getFilter(const KvDbBlockReference* reference, const KvRxClass* filterClass,
                                 KvDb::OpenMode mode) {
  return find<KvDbFilter>(reference, kFilters, filterClass, mode);
}
KvDbFilterPtr Manager::getFilter(const KvDbBlockReference* reference, int position, KvDb::OpenMode mode) {
  return find<KvDbFilter>(reference, kFilters, position, mode);
}
int Manager::numFilters(const KvDbBlockReference* reference) { return count(reference, kFilters); }

// --- updating

void Manager::updateIndexes(KvDbDatabase* database) {
  {
    // Open for write only within this scope, so model space is closed again before the loop below
    // reaches it as one of the blocks.
    const KvDbBlockTableRecordPtr model = database->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
    constexpr KvInt16 kLayerIndex = 1;
    // Tests a single bit: with INDEXCTL 1 or 3 the layer index is kept or created, with 0 or 2 it
    // is removed.
    if (!(database->getINDEXCTL() & kLayerIndex))
      removeIndex(model, KvDbLayerIndex::desc());
    else if (getIndex(model, KvDbLayerIndex::desc()).isNull())
      addIndex(model, KvDbLayerIndex::createObject());
  }
  KvDbIndexUpdateData data;
  const KvDbBlockTablePtr blocks = database->getBlockTableId().safeOpenObject();
  for (const KvDbSymbolTableIteratorPtr it = blocks->newIterator(); !it->done(); it->step())
    KvDbBlockChanges::of(database).updateIndexes(KvDbBlockTableRecordPtr(it->getRecord()), data);
}
