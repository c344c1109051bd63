/*
 * Maps names to the ids of objects and acts as owner and persistent reactor of what it lists.
 * Lookups read the list m_items of the implementation; setAt and remove first announce the change,
 * then alter the list through KvDbDictionaryImpl. When a listed object is erased, its notice
 * arrives in erased, which removes the entries. A dictionary filled before it has an id takes over
 * its entries in subClose. The filer methods read the list directly into the implementation,
 * except that a list of values passed to dxfIn is applied as a series of ordinary changes.
 */
#include "DbDictionary.h"

#include "Database/DbDatabaseState.h"
#include "DbBlockTableRecord.h"
#include "DbDeepCloneFiler.h"
#include "DbDictionaryImpl.h"
#include "Database/DbMutexPool.h"
#include "DbDxfFiler.h"
#include "DbNames.h"
#include "KvPath.h"
#include "Objects/ReferenceCheck.h"
#include "Tables/OwnerListing.h"
#include "Undo/AllOrNothing.h"
#include "Undo/DbTransactImpl.h"
#include "DbDwgFiler.h"
#include <algorithm>

KV_DB_DEFINE_OBJECT(KvDbDictionary, KvDbObject);

// --- searching

KvDbObjectId KvDbDictionary::getAt(const KvString& name, KvResult* status) const {
  const Impl* impl = reading<Impl>(this);
  // Erased entries count as missing here, although they can still occupy a place in the list.
  const KvInt64 place = impl->findUnerased(name);
  const bool found = place != KvDbDictionaryImpl::kNotFound;
  if (status) *status = found ? eOk : eKeyNotFound;
  return found ? impl->m_items[static_cast<size_t>(place)].val : KvDbObjectId();
}

KvDbObjectPtr KvDbDictionary::getAt(const KvString& name, KvDb::OpenMode mode) const {
  return getAt(name).openObject(mode);
}

bool KvDbDictionary::has(const KvString& name) const {
  return reading<Impl>(this)->findUnerased(name) != KvDbDictionaryImpl::kNotFound;
}

// Searches with find and not findUnerased, so an entry whose object has just been erased is still
// found. The loop in erased depends on this.
bool KvDbDictionary::has(const KvDbObjectId& id) const {
  return reading<Impl>(this)->find(id) != KvDbDictionaryImpl::kNotFound;
}

// Returns an empty string when the id is not listed. If an object has several names, only the one
// at the place that find returns is given.
KvString KvDbDictionary::nameAt(const KvDbObjectId& id) const {
  const Impl* impl = reading<Impl>(this);
  const KvInt64 place = impl->find(id);
  return place == KvDbDictionaryImpl::kNotFound ? KvString() : impl->m_items[static_cast<size_t>(place)].key;
}

KvUInt32 KvDbDictionary::numEntries() const { return reading<Impl>(this)->m_numEntries; }

KvDbDictionaryIteratorPtr KvDbDictionary::newIterator(KvRx::DictIterType type) const {
  assertReadEnabled();
  return KvDbDictionaryImpl::newIterator(this, type, true);
}

// --- changes

KvDbObjectId KvDbDictionary::setAt(const KvString& name, KvDbObject* object) {
  if (!object) throw KvError(eNullEntry);
  Impl* impl = implOf<Impl>(this);
  // An object without an id has to be added to a database, and here there would be none to add it
  // to.
  if (!object->isDBRO() && !database()) throw KvError(eNotInDatabase);
  // Holds the database through the call, because reactors run in between. A dictionary without a
  // database takes that of the object.
  const KvDbDatabasePtr kept(database() ? database() : object->database());
  if (object->database() && object->database() != kept.get()) throw KvError(eDifferentDatabase);
  // Refuses an object that may itself be an owner of this dictionary, as ownership would then run
  // in a circle.
  if (object->isDBRO() && !kvdbKeepsReferences(this) && kvdbMayBeOwnerOf(object->objectId(), objectId()))
    throw KvError(eInvalidOwner);
  // Remembered only to compare whether there was an id before and after the reactors ran.
  const KvDbObjectId ownId = objectId();
  Impl::announceChange(this); // reactors may refuse the change before the object is added
  // A reactor may have added the dictionary to a database, or removed it.
  if (objectId().isNull() != ownId.isNull()) throw KvError(eNotInDatabase);
  const KvDbObjectPtr former = kvdbOpenUnlessErased(getAt(name), KvDb::kForWrite); // stays open until it is erased
  // The entry to be replaced and the added object are announced before the list changes, so a
  // refusal by their reactors leaves the list as it was.
  if (!former.isNull() && former.get() != object) Impl::announceChange(former);
  if (object->isDBRO() && object->isWriteEnabled()) Impl::announceChange(object);
  // If the dictionary has no id yet, the new object is added with a null owner, which subClose
  // fills in later.
  const KvDbObjectId id = object->isDBRO() ? object->objectId() : kept->addKvDbObject(object, objectId());
  // Objects that belong to the drawing itself keep their owner and are merely listed.
  if (object->ownerId() != objectId() && !kvdbBelongsToDrawing(id)) object->setOwnerId(objectId());

  // The key can differ from name, since freeKey has the last word. A caller that needs the actual
  // key should ask nameAt with the returned id.
  const KvString key = impl->freeKey(name);
  const KvInt64 found = impl->find(key);
  // A new key gets a new place and a known key keeps its place with another id. Setting the same
  // object under the same key again leaves the list untouched.
  if (found == KvDbDictionaryImpl::kNotFound) {
    KvDbDictionaryImpl::add(this, key, id, impl->nextPlace());
  } else if (const KvDbObjectId previous = impl->m_items[static_cast<size_t>(found)].val; previous != id) {
    KvDbDictionaryImpl::replace(this, static_cast<size_t>(found), id);
    (void)kvdbEraseOwned(objectId(), previous); // if an overrule refuses this, it stays outside the dictionary
  }
  // If the dictionary has no id yet, subClose does this.
  if (!objectId().isNull()) object->addPersistentReactor(objectId());
  return id;
}

KvDbObjectId KvDbDictionary::remove(const KvString& name) {
  if (reading<Impl>(this)->find(name) == KvDbDictionaryImpl::kNotFound) return KvDbObjectId();
  // Keeps the database alive while the reactors called by announceChange run.
  const KvDbDatabasePtr kept(database());
  Impl::announceChange(this);
  // The id is read after the announcement, so it is the one that is listed once the reactors are
  // done.
  const KvDbObjectId id = Impl::listedAt(this, name);
  // The place is searched again for the same reason: reactors may have changed the list since the
  // first test.
  KvDbDictionaryImpl::remove(this, implOf<Impl>(this)->find(name));
  return id;
}

void KvDbDictionary::remove(const KvDbObjectId& id) {
  if (!has(id)) return;
  const KvDbDatabasePtr kept(database());
  Impl::announceChange(this);
  KvDbDictionaryImpl::remove(this, implOf<Impl>(this)->find(id));
}

bool KvDbDictionary::setName(const KvString& oldName, const KvString& newName) {
  if (newName.isEmpty()) return false;
  assertWriteEnabled(false, false);
  const KvDbDatabasePtr kept(database());
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(kept);
  // While the database is restoring, the test for an unerased entry is waived and rename decides
  // by itself.
  if (!has(oldName) && !(state && state->isRestoring())) return false;
  return KvDbDictionaryImpl::rename(this, oldName, implOf<Impl>(this)->freeKey(newName));
}

// Takes the file name in text without folder and extension, cut to maxLength, and adds a number if
// that name is in use. With maxLength 6 and a listed "window", the suffix "_1" leaves room for 4
// characters and gives "wind_1", then "wind_2" if that is listed too.
KvString KvDbDictionary::suggestName(const KvString& text, int maxLength) const {
  const int start = kvFileNameStart(text), dot = text.reverseFind(L'.');
  // A dot in front of the file name belongs to a folder, and a missing dot gives -1; in both cases
  // the name runs to the end of the text.
  const KvString base =
      text.mid(start, std::clamp((dot < start ? text.getLength() : dot) - start, 0, std::max(maxLength, 0)));
  if (!has(base)) return base;
  // The function is const but updates the remembered numbers, hence the lock.
  const KvDbMTMutexAutoLock lock(implOf<Impl>(this), database());
  Impl::Suggestions& known = implOf<Impl>(this)->m_suggestions;
  // Numbers found for another length are dropped, since shortening the base differently gives
  // other names.
  if (known.maxLength != maxLength) known = {maxLength, {}};
  // The loop counts in the stored number itself, so the next call for this base resumes at the
  // number last suggested instead of at 1. That number is tested again, because the caller may not
  // have used the name.
  for (int& number = known.numbers.try_emplace(base, 1).first->second;; ++number) {
    const KvString suffix = KvString().format(L"_%d", number);
    const int room = maxLength - suffix.getLength();
    // The suffix alone is too long: with maxLength 1, "_1" gives a room of -1. An empty result
    // means that there is no name to suggest.
    if (room < 0) return KvString();
    if (const KvString name = base.left(room) + suffix; !has(name)) return name;
  }
}

// --- properties

bool KvDbDictionary::isTreatElementsAsHard() const { return reading<Impl>(this)->isTreatElementsAsHard(); }
void KvDbDictionary::setTreatElementsAsHard(bool hard) { writing<Impl>(this)->setTreatElementsAsHard(hard); }
KvDb::DuplicateRecordCloning KvDbDictionary::mergeStyle() const { return implOf<Impl>(this)->m_mergeStyle; }
void KvDbDictionary::setMergeStyle(KvDb::DuplicateRecordCloning style) {
  if (isWriteEnabled()) assertWriteEnabled(); // records undo, but does not require the dictionary to be open for write
  implOf<Impl>(this)->m_mergeStyle = style;
}

// --- maintaining the entries

void KvDbDictionary::erased(const KvDbObject* object, bool erasing) {
  const KvDbDatabaseState* databaseImpl = KvDbDatabaseState::getImpl(database());
  if (!erasing || object->isUndoing() || databaseImpl->isPerformingDbUndo()) return; // undo restores the entries itself
  assertNotifyEnabled();
  while (has(object->objectId())) remove(object->objectId()); // it may be listed under several names
}

// Only checks that the notice is allowed; the list is left alone.
void KvDbDictionary::goodbye(const KvDbObject*) { assertNotifyEnabled(); }

// A dictionary that was filled before it was added to the database becomes the owner and reactor of its entries now.
void KvDbDictionary::subClose() {
  KvDbObject::subClose();
  Impl* impl = implOf<Impl>(this);
  const KvDbTransactImpl* databaseImpl = KvDbTransactImpl::getImpl(database());
  // Remembered across closes, because the function may return below before it has dealt with the
  // entries.
  impl->m_isNewToEntries |= impl->isNewObject();
  // While undo restores the drawing, changes could not be undone, so this is done when the dictionary is closed again.
  // Changes of an erased dictionary would be a step without an effect.
  if (impl->isUndoing() || (databaseImpl && databaseImpl->isReplaying()) || isErased()) return;
  // The exchange comes first, so the flag is cleared even when one of the later conditions ends
  // the function. While a file is loading, the owners and reactors of the entries are left alone.
  if (!std::exchange(impl->m_isNewToEntries, false) || impl->isKvDbObjectIdsInFlux() || !databaseImpl ||
      databaseImpl->isDatabaseLoading())
    return;
  for (size_t i = 0; i < impl->m_items.size(); ++i) {
    // A copy and not a reference, because remove alters the list while the loop still needs the
    // key.
    const KvDbDictItem item = impl->m_items[i];
    if (item.isHole()) continue;
    if (item.val.isErased()) {
      remove(item.key);
    } else if (const KvDbObjectPtr entry = item.val.openObject(KvDb::kForWrite); !entry.isNull()) {
      // Only entries without an owner are taken over; one that has an owner keeps it and just
      // gains this reactor.
      if (entry->ownerId().isNull() && !kvdbBelongsToDrawing(item.val)) entry->setOwnerId(objectId());
      entry->addPersistentReactor(objectId());
    }
  }
}

// --- binary. Files contain only the entries; copies and undo images also keep their positions.

namespace {

// Tells whether the data contains the hard flag. Version 20 with release 4 gives false; version 20
// with release 5 and version 21 with any release give true.
bool holdsHardFlag(KvDb::DwgVersion version, KvDb::MaintReleaseVer release) {
  constexpr int kFirstVersion = 20, kFirstRelease = 5;
  return version > kFirstVersion || (version == kFirstVersion && release >= kFirstRelease);
}

// Whether the entries are parts of the object that has the dictionary: the annotation scales of an entity, or the
// constraints of a block. Other programs mark these dictionaries as soft all the same.
bool hasPartsOfOwner(const KvDbDictionary* dictionary) {
  const KvDbDictionaryPtr parent = KvDbDictionary::cast(dictionary->ownerId().openObject());
  if (parent.isNull()) return false;
  const KvString key = parent->nameAt(dictionary->objectId());
  if (key == ACDBCONTEXTDATAMANAGER || key == KVDB_ANNOTATIONSCALES_COLLECTION) return true;
  // The parent here is the dictionary in which this one is listed, and the parent's owner must be
  // a block that is not a layout for the network to count as a part.
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(parent->ownerId().openObject());
  return key == L"ACAD_ASSOCNETWORK" && !block.isNull() && !block->isLayout();
}

// The entries of other soft dictionaries are copied to another drawing only by an insert.
bool copiesEntries(const KvDbDictionary* dictionary, const KvDbDwgFiler* filer) {
  return implOf<KvDbDictionaryImpl>(dictionary)->isTreatElementsAsHard() ||
         kvdbIsWblockFilerFor(filer, KvDb::kDcInserting) ||
         (filer->filerType() == KvDbFiler::kWblockCloneFiler && hasPartsOfOwner(dictionary));
}

} // namespace

void KvDbDictionary::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  const KvDbFiler::FilerType type = filer->filerType();
  const bool isHard = copiesEntries(this, filer);
  // A soft dictionary that is cloned to another drawing without an insert writes a count of 0, so
  // its copy starts empty.
  const size_t count = type == KvDbFiler::kWblockCloneFiler && !isHard ? 0 : impl->m_items.size();
  const auto isUnfiled = [type](const KvDbDictItem& item) {
    return type == KvDbFiler::kFileFiler && item.isUnfiledHole();
  };
  const KvDb::DwgVersion version = getObjectSaveVersion(filer);
  // The count must equal the number of entries that the loop writes. With 5 items of which one is
  // an unfiled hole, a file gets 4, while an undo image gets 5 to keep the positions.
  filer->wrInt32(static_cast<KvInt32>(count - std::ranges::count_if(impl->m_items, isUnfiled)));
  if (version > KvDb::vAC14) filer->wrInt16(static_cast<KvInt16>(impl->m_mergeStyle));
  if (version > KvDb::vAC13) filer->wrUInt8(impl->m_isHard);
  if (type != KvDbFiler::kFileFiler) filer->wrInt32(impl->m_anonymousNames);
  for (size_t i = 0; i < count; ++i) {
    const KvDbDictItem& item = impl->m_items[i];
    if (isUnfiled(item)) continue;
    // An erased entry is still written, as an empty name with a null id, because it is included in
    // the count. Only filers that restore the object get its real key and id.
    const bool isLeftOut = !filer->restoresObject() && item.val.isErased();
    filer->wrString(isLeftOut ? KvString() : item.key);
    const KvDbObjectId id = isLeftOut ? KvDbObjectId() : item.val;
    // A file gets soft ids in every case, as its hardness travels in the flag above. For other
    // filers the kind of id follows copiesEntries.
    if (type == KvDbFiler::kFileFiler || !isHard)
      filer->wrSoftOwnershipId(id);
    else
      filer->wrHardOwnershipId(id);
  }
}

KvResult KvDbDictionary::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  const KvDbFiler::FilerType type = filer->filerType();
  const bool isFile = type == KvDbFiler::kFileFiler;
  KvDb::MaintReleaseVer release = KvDb::kMRelease0;
  const KvDb::DwgVersion version = getObjectSaveVersion(filer, &release);
  // If the count is too large in a damaged file, reading fails at the end of the data.
  const KvUInt32 count = static_cast<KvUInt32>(filer->rdInt32());
  if (version > KvDb::vAC14) impl->m_mergeStyle = static_cast<KvDb::DuplicateRecordCloning>(filer->rdInt16());
  if (holdsHardFlag(version, release)) impl->m_isHard = filer->rdUInt8() != 0;
  // Set before the first name is read, because generated names from a file pass through
  // checkAnonym, while copies and undo images keep their names and the counter.
  impl->m_anonymousNames = isFile ? 0 : filer->rdInt32();
  impl->clear();
  for (KvUInt32 i = 0; i < count; ++i) {
    const KvString name = filer->rdString();
    const KvString key = isFile ? impl->checkAnonym(name) : name;
    // Relies on the hard flag having been read already, which is why it stands in front of the
    // entries.
    const KvDbObjectId id = isFile || !impl->m_isHard ? filer->rdSoftOwnershipId() : filer->rdHardOwnershipId();
    // From a file, an entry with a null id is dropped, and one with an erased id is kept only if
    // the filer has no controller. Otherwise an erased entry is kept only when the object is being
    // restored; else an empty entry takes its place, so that the positions of later ones do not
    // shift.
    if (!id.isErased() || (isFile ? !id.isNull() && !filer->controller() : filer->restoresObject()))
      impl->append(key, id);
    else if (!isFile)
      impl->append(KvString(), KvDbObjectId());
  }
  return eOk;
}

// --- DXF

namespace {

using Entry = std::pair<KvString, KvDbObjectId>;

// Sorted by name, but generated keys ("*A10") by number: readers number them anew in the order in which they stand.
std::vector<Entry> entriesForDxf(const KvDbDictionary* dictionary) {
  std::vector<Entry> entries;
  for (const auto it = dictionary->newIterator(KvRx::kDictSorted); !it->done(); it->next())
    entries.emplace_back(it->name(), it->objectId());
  const auto isGenerated = [](const Entry& entry) { return entry.first.c_str()[0] == L'*'; };
  const auto number = [](const Entry& entry) { return std::wcstoul(entry.first.mid(2).c_str(), nullptr, 10); };
  const auto first = std::ranges::find_if(entries, isGenerated);
  // Sorting by name gives "*A1", "*A10", "*A2"; by number it becomes 1, 2, 10. Only the run of
  // generated keys is reordered, and the stable sort leaves equal numbers in order of name.
  // Without generated keys the range is empty.
  std::ranges::stable_sort(first, std::find_if_not(first, entries.end(), isGenerated), {}, number);
  return entries;
}

} // namespace

void KvDbDictionary::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrSubclassMarker(desc()->name());
  const KvDb::DwgVersion version = getObjectSaveVersion(filer);
  if (version > KvDb::vAC13 && impl->m_isHard) filer->wrInt8(280, 1);
  if (version > KvDb::vAC14) filer->wrUInt8Opt(281, static_cast<KvUInt8>(impl->m_mergeStyle), 0);
  // Entries with these names are written as hard references even when the dictionary is soft.
  const auto isAlwaysHard = [](const KvString& name) {
    return name == L"ACAD_SORTENTS" || name == L"SPATIAL" || name == L"ACAD_FILTER";
  };
  for (const auto& [name, id] : entriesForDxf(this)) {
    filer->wrString(3, name);
    filer->wrObjectId(impl->m_isHard || isAlwaysHard(name) ? 360 : 350, id);
  }
}

// A list of values changes the entries like the functions of the dictionary do.
KvResult KvDbDictionary::dxfIn(KvDbDxfFiler* filer) {
  if (filer->filerType() != KvDbFiler::kBagFiler) return KvDbObject::dxfIn(filer);
  KvResult read = eOk;
  kvdbUnlessListRefused(this, [&] {
    Impl* impl = implOf<Impl>(this);
    // The filer writes straight into the list, so the old entries are saved, put back after
    // reading, and only then changed to the new ones. That way the change starts from the true
    // former state.
    const std::vector<KvDbDictItem> former = impl->m_items;
    KvFirstException refused;
    // An exception is held back until the former entries are restored, and rethrown afterwards.
    refused.attempt([&] { read = KvDbObject::dxfIn(filer); });
    const std::vector<KvDbDictItem> listed = impl->m_items;
    impl->clear();
    for (const KvDbDictItem& item : former) impl->append(item.key, item.val);
    refused.rethrow();
    // A failed read changes no entries, since the former list is already back in place.
    if (read == eOk) Impl::change(this, listed);
  });
  return read;
}

KvResult KvDbDictionary::dxfInFields(KvDbDxfFiler* pFiler) {
  if (const KvResult failed = KvDbObject::dxfInFields(pFiler); failed != eOk) return failed;
  // Without data for this class the entries stay as they are, because clear comes later.
  if (!pFiler->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  const bool keepsKeys = pFiler->filerType() == KvDbFiler::kBagFiler; // also generated ones, see dxfIn
  if (!keepsKeys) impl->m_anonymousNames = 0;
  impl->clear();
  KvString name;
  while (!pFiler->atEOF()) {
    switch (pFiler->nextItem()) {
    // The name is kept until the id that belongs to it arrives in a later group.
    case 3: name = keepsKeys ? pFiler->rdString() : impl->checkAnonym(pFiler->rdString()); break;
    case 280: impl->m_isHard = pFiler->rdInt8() != 0; break;
    case 281: impl->m_mergeStyle = static_cast<KvDb::DuplicateRecordCloning>(pFiler->rdUInt8()); break;
    case 350:
    // Both codes are read alike; whether the dictionary is hard is decided by group 280 alone. The
    // name is emptied once used, so an id without a name of its own does not inherit the previous
    // one.
    case 360: impl->append(std::exchange(name, KvString()), pFiler->rdObjectId()); break;
    default: pFiler->reportUnknownGroup();
    }
  }
  return eOk;
}
