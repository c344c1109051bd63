/*
 * Keeps numbered entries for the files on which a drawing depends, each with a reference count and
 * what was last learned about the file. Most queries pass through lockUpToDate, which recounts the
 * files used by the drawing's objects after a change and applies the differences. Files are
 * searched for when a caller wants fresh data, the number of live entries or an iteration. An
 * iteration belongs to the calling thread and can descend into xrefs, whose entries are copied
 * into this list under a second range of indices. The methods share one recursive mutex, so they
 * can call each other while holding it.
 */
#include "FileDependencyList.h"

#include "Module/ClassTable.h"
#include "DbDatabase.h"
#include "Database/DbDatabaseState.h"
#include "DbFilerController.h"
#include "Host/HiddenDrawings.h"
#include "KvPath.h"
#include "KvRxDictionary.h"
#include "KvRxSystemServices.h"
#include "KvStreamBuf.h"
#include "KvToolKit.h"
#include <algorithm>

KV_DEFINE_CLASS(KvFileDependencyInfo, KvRxObject, KvRxObjectImpl<KvFileDependencyInfo>);
KV_DEFINE_ABSTRACT_CLASS(KvFileDependencyManager, KvRxObject);

using FileList = KvFileDependencyManagerImpl;

namespace {

// makeId stops at id 0x10000, so a larger index belongs to an entry copied from a nested drawing.
// Slot 3 has index 3 for an own entry and 0x10003 for a copy; idOfIndex turns both into 3.
constexpr KvUInt32 kNestedIndex = 0x10000;

bool isNestedEntry(const KvFileDependencyInfo& entry) { return static_cast<KvUInt32>(entry.index) > kNestedIndex; }
KvUInt32 idOfIndex(KvUInt32 index) { return index > kNestedIndex ? index - kNestedIndex : index; }

// These are the features that kvdbCountNeededFiles produces. Entries of other features, such as
// images, depend on added and stored references, so a recount must not remove them.
bool isCountedByDrawing(const KvString& feature) {
  return feature == kXrefFeature || feature == kFontFeature || feature == kPlotConfigFeature ||
         feature == kPlotStyleFeature;
}

KvDbHostAppServices::FindFileHint hintOfFeature(const KvString& feature) {
  return feature == kXrefFeature    ? KvDbHostAppServices::kXRefDrawing
         : feature == kFontFeature  ? KvDbHostAppServices::kFontFile
         : feature == kImageFeature ? KvDbHostAppServices::kEmbeddedImageFile
                                    : KvDbHostAppServices::kAnyFile;
}

KvDbDatabasePtr headerOfDrawing(const KvString& path, KvDbHostAppServices* host) { // null if the file cannot be read
  try {
    const KvSmartPtr<KvStreamBuf> file =
        kvSystemServices()->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
    const KvSmartPtr<KvDbFilerController> loader = KvDbFilerController::createFilerController(file, false);
    loader->setIsXref(true);
    KvDbHiddenDrawings drawings(host);
    const KvDb::DwgVersion version = loader->getDwgVer();
    // An unsupported version gives null just as a KvError does; refreshFileInfo then leaves the
    // GUIDs of the entry unchanged.
    return version >= KvDb::vAC14 && version <= KvDb::vAC32 ? loader->loadDbHeader(&drawings) : nullptr;
  } catch (const KvError&) {
    return nullptr;
  }
}

KvString plainPathOf(KvString path) {
  // The result is the key for visited and loaded drawings, so a\b.dwg and a/b.dwg must become the
  // same text.
  path.replace(L'/', L'\\');
  Kvg::adjustPath(path, false);
  return path;
}

template<class T> bool assignIfDifferent(T& stored, const T& value) {
  if (stored == value) return false; // an entry that stays the same may be read by another thread
  stored = value;
  return true;
}

} // namespace

void KvFileDependencyInfo::copyFrom(const KvRxObject* source) {
  const KvFileDependencyInfoPtr other(source);
  static_cast<KvFileDependencyFields&>(*this) = *other;
  referenceCount = other->referenceCount.load();
}

// --- the list of a drawing

KvDbDrawingFileList::~KvDbDrawingFileList() {
  if (!m_pFileList.isNull()) m_pFileList->detachFromDatabase();
}

// Without a database, lockUpToDate stops counting, resolveEntry finds no further files and
// enterDrawing returns at once. Entries that were found before can still be queried.
void FileList::detachFromDatabase() {
  m_pDatabase = nullptr;
  m_walks.clear();
  m_loadedDrawings.clear(); // their application services may be destroyed earlier than this list
}

FileList& KvDbDrawingFileList::fileList() {
  std::call_once(m_fileListMade, [this] { m_pFileList = KvRxObjectImpl<FileList>::createObject(drawing()); });
  return *m_pFileList;
}

KvFileDependencyManagerPtr KvDbDatabase::fileDependencyManager() const {
  return &KvDbDrawingFileList::of(this).fileList();
}

// --- counting references

FileList::Lock FileList::lockUpToDate() {
  Lock lock(m_mutex);
  KvDbDatabaseState* state = KvDbDatabaseState::getImpl(m_pDatabase);
  // The flag is taken last, so it stays set while the drawing is loading and the first query
  // afterwards does the counting.
  if (!state || state->isDatabaseLoading() || state->isDatabaseDestroying() || !state->takeFilesMayDiffer())
    return lock;
  try {
    takeCounts(kvdbCountNeededFiles(m_pDatabase));
  } catch (...) {
    // The counts may be applied only in part, so the next query has to count again.
    state->noteFilesMayDiffer();
    throw;
  }
  return lock;
}

// Applies differences instead of totals, so that references added through addEntry survive. If the
// objects using a file go from 2 to 5, hold adds 3; if they then drop to 1, releaseReferences
// takes 4 away. The loop runs over m_ids, not over the counts, so that a file no longer used by an
// object gets 0.
void FileList::takeCounts(const KvNeededFiles& counts) {
  for (const auto& counted : counts) makeId(counted.first);
  for (const auto& [file, id] : m_ids) {
    Slot& slot = m_slots[id];
    const auto found = counts.find(file);
    const KvInt32 objects = found == counts.end() ? 0 : found->second;
    const KvInt32 before = std::exchange(slot.objects, objects);
    // If the count is unchanged, for example 0 before and after, a stored entry of a counted
    // feature has not been taken up by an object and is dropped.
    if (objects > before)
      hold(id, file, objects - before);
    else if (objects < before)
      releaseReferences(slot, before - objects);
    else if (slot.isStored && isCountedByDrawing(file.first))
      slot.entry = slot.missing = nullptr;
  }
}

KvUInt32 FileList::idOf(const KvNeededFile& file) const {
  const auto found = m_ids.find(file);
  return found == m_ids.end() ? 0 : found->second;
}

// An id is not given up when its entry is removed, so a feature and name keep their slot as long
// as the list exists. Adding a slot at the end of the deque leaves references to other slots
// valid.
KvUInt32 FileList::makeId(const KvNeededFile& file) {
  if (const KvUInt32 id = idOf(file); id || m_slots.size() > kNestedIndex) return id;
  m_slots.emplace_back();
  return m_ids[file] = static_cast<KvUInt32>(m_slots.size() - 1);
}

// An entry that was copied from another list, or read from the file, becomes an entry of this drawing when it is first
// used.
KvFileDependencyInfo* FileList::hold(KvUInt32 id, const KvNeededFile& file, KvInt32 holders) {
  Slot& slot = m_slots[id];
  // A missing entry has no file name yet, so once it is back in place the next resolveEntry
  // searches for its file again.
  if (!slot.missing.isNull()) slot.entry = std::exchange(slot.missing, nullptr);
  if (slot.entry.isNull()) {
    slot.entry = KvFileDependencyInfo::createObject();
    slot.entry->feature = file.first;
    slot.entry->fullFileName = file.second;
    slot.entry->isModified = true;
  } else if (slot.isStored || isNestedEntry(*slot.entry)) {
    // The old count belongs to the file or to another drawing. A stored count of 5 becomes 0 here
    // and, with 2 objects counted, 2 below.
    slot.entry->referenceCount = 0;
  }
  slot.isStored = false;
  slot.entry->index = static_cast<KvInt32>(id);
  // objects that were counted while the entry was missing still count
  slot.entry->referenceCount =
      slot.entry->referenceCount > 0 ? slot.entry->referenceCount + holders : std::max(holders, slot.objects);
  return slot.entry;
}

// Drops the entry when its count falls below 1. `entry` refers to the pointer in the slot, so
// assigning null empties the slot itself.
void FileList::releaseReferences(Slot& slot, KvInt32 holders) {
  KvFileDependencyInfoPtr& entry = slot.missing.isNull() ? slot.entry : slot.missing;
  if (!entry.isNull() && (entry->referenceCount -= holders) < 1) entry = nullptr;
}

KvUInt32 FileList::addEntry(const KvString& feature, const KvString& fullFileName, bool affectsGraphics,
                            bool noIncrement) {
  const Lock lock = isCountedByDrawing(feature) ? lockUpToDate() : Lock(m_mutex);
  const KvNeededFile file(feature, fullFileName);
  const KvUInt32 id = makeId(file);
  if (id == 0) return 0;
  // A missing entry does not count as known, so adding its file brings it back even with
  // noIncrement.
  const KvFileDependencyInfoPtr known = m_slots[id].entry;
  if (noIncrement && !known.isNull()) return static_cast<KvUInt32>(known->index);
  KvFileDependencyInfo* entry = hold(id, file, 1);
  if (known.isNull()) entry->affectsGraphics = affectsGraphics;
  return id;
}

KvResult FileList::releaseByIndex(KvUInt32 index, bool forceRemove) {
  const Lock lock(m_mutex);
  KvFileDependencyInfoPtr entry;
  const KvResult found = entryByIndex(index, entry, true);
  // A missing entry is not found above but still loses its reference below. An unknown name has id
  // 0 and leads to the unused slot 0, where there is nothing to release.
  if (idOfIndex(index) >= m_slots.size()) return found;
  Slot& slot = m_slots[idOfIndex(index)];
  releaseReferences(slot, 1);
  if (forceRemove) slot.entry = slot.missing = nullptr;
  return found;
}

KvResult FileList::releaseByName(const KvString& feature, const KvString& fullFileName, bool forceRemove) {
  const Lock lock = lockUpToDate();
  return releaseByIndex(idOf({feature, fullFileName}), forceRemove) == eOk ? eOk : eKeyNotFound;
}

// --- storing the list in drawing files

std::vector<KvFileDependencyInfoPtr> FileList::ownEntries() {
  const Lock lock = lockUpToDate();
  std::vector<KvFileDependencyInfoPtr> entries;
  for (const auto& known : m_ids) { // sorted by name, so that the file does not depend on the order of queries
    const Slot& slot = m_slots[known.second];
    // If an iteration has put a copy from an xref beside a missing entry, the missing one is the
    // drawing's own and has to be saved.
    const KvFileDependencyInfoPtr& entry = slot.missing.isNull() ? slot.entry : slot.missing;
    if (!entry.isNull() && !isNestedEntry(*entry)) entries.push_back(entry);
  }
  return entries;
}

// Takes the plain lock, so that adding stored entries does not start a count. An existing entry
// wins over the stored one, and the stored index is replaced by the id in this list.
void FileList::addStoredEntry(const KvFileDependencyFields& stored, KvInt32 holders) {
  const Lock lock(m_mutex);
  const KvUInt32 id = makeId({stored.feature, stored.fullFileName});
  if (id == 0 || !m_slots[id].entry.isNull()) return;
  Slot& slot = m_slots[id];
  slot.entry = KvFileDependencyInfo::createObject();
  static_cast<KvFileDependencyFields&>(*slot.entry) = stored;
  slot.entry->index = static_cast<KvInt32>(id);
  slot.entry->referenceCount = std::max(holders, 1);
  slot.isStored = true;
}

// --- searching for files

bool FileList::resolveEntry(Slot& slot) {
  const KvFileDependencyInfoPtr entry = slot.entry;
  if (entry.isNull()) return false;
  if (!entry->fileName.isEmpty()) return true;
  const KvString found = m_pDatabase ? m_pDatabase->appServices()->findFile(entry->fullFileName, m_pDatabase,
                                                                            hintOfFeature(entry->feature))
                                     : KvString();
  if (found.isEmpty()) {
    // An own entry is set aside because the drawing still refers to the file; a copied one can
    // simply go.
    if (!isNestedEntry(*entry)) slot.missing = entry;
    slot.entry = nullptr;
    return false;
  }
  const int name = kvFileNameStart(found);
  entry->fileName = found.mid(name);
  // If a.dwg is found as C:\x\a.dwg, the name starts at 5, fileName becomes a.dwg and foundPath
  // C:\x\. If the file is found under its saved name, foundPath is left alone.
  if (found != entry->fullFileName) entry->foundPath = name > 0 ? found.left(name) : KvString(L".\\");
  return true;
}

// Needs an entry whose file has been found. The results are joined with |= so that each value is
// updated even after an earlier one has differed.
bool FileList::refreshFileInfo(KvFileDependencyInfo& entry) const {
  const KvString path = entry.actualFileName();
  bool hasChanged = assignIfDifferent(entry.timeStamp, kvSystemServices()->fileTimeStamp(path));
  hasChanged |= assignIfDifferent(entry.fileSize, static_cast<KvUInt32>(kvSystemServices()->fileSize(path)));
  if (entry.feature != kXrefFeature || !m_pDatabase) return hasChanged;
  if (const KvDbDatabasePtr header = headerOfDrawing(path, m_pDatabase->appServices()); !header.isNull()) {
    hasChanged |= assignIfDifferent(entry.fingerprintGuid, header->getFINGERPRINTGUID());
    hasChanged |= assignIfDifferent(entry.versionGuid, header->getVERSIONGUID());
  }
  return hasChanged;
}

// With useCachedInfo, no file is searched for and an entry is returned even if its file has not
// been found yet. Otherwise an entry whose file cannot be found leaves its place and the result is
// eKeyNotFound. isModified is set here but not cleared; that is left to refreshByIndex.
KvResult FileList::entryByIndex(KvUInt32 index, KvFileDependencyInfoPtr& info, bool useCachedInfo) {
  const Lock lock = lockUpToDate();
  const KvUInt32 id = idOfIndex(index);
  info = nullptr;
  // The entry of slot 0 stays null, so index 0 fails here. nextNestedEntry relies on this.
  if (id >= m_slots.size() || m_slots[id].entry.isNull()) return eInvalidIndex;
  if (!useCachedInfo && !resolveEntry(m_slots[id])) return eKeyNotFound;
  info = m_slots[id].entry;
  if (!useCachedInfo && refreshFileInfo(*info)) info->isModified = true;
  return eOk;
}

KvResult FileList::entryByName(const KvString& feature, const KvString& fullFileName, KvFileDependencyInfoPtr& info,
                               bool useCachedInfo) {
  const Lock lock = lockUpToDate();
  return entryByIndex(idOf({feature, fullFileName}), info, useCachedInfo) == eOk ? eOk : eKeyNotFound;
}

KvResult FileList::refreshByIndex(KvUInt32 index) {
  const Lock lock(m_mutex);
  KvFileDependencyInfoPtr entry;
  const KvResult found = entryByIndex(index, entry, false);
  if (found == eOk) entry->isModified = false;
  return found;
}

KvResult FileList::refreshByName(const KvString& feature, const KvString& fullFileName) {
  const Lock lock = lockUpToDate();
  return refreshByIndex(idOf({feature, fullFileName})) == eOk ? eOk : eKeyNotFound;
}

KvUInt32 FileList::liveEntryCount() {
  const Lock lock = lockUpToDate();
  KvUInt32 count = 0;
  for (size_t id = 1; id < m_slots.size(); ++id) count += resolveEntry(m_slots[id]);
  return count;
}

void FileList::collectFeatures(KvSmartPtr<KvRxDictionary>& features) {
  const Lock lock = lockUpToDate();
  features = kvrxCreateRxDictionary();
  for (const Slot& slot : m_slots)
    if (!slot.entry.isNull()) features->putAt(slot.entry->feature, nullptr);
}

// --- iteration. The lists of nested drawings return only their own entries, and this list enters each drawing once. So
// the iteration ends even if drawings refer to each other.

void FileList::startIteration(const KvString& featureFilter, bool modifiedOnly, bool affectsGraphicsOnly,
                              bool walkXrefTree) {
  const Lock lock(m_mutex);
  Walk& walk = this->walk() = {featureFilter, modifiedOnly, affectsGraphicsOnly, walkXrefTree, 1, {}, {}, {}};
  // The drawing itself counts as visited, so an xref that leads back to it is not entered.
  if (m_pDatabase) walk.entered.insert(plainPathOf(m_pDatabase->getFilename()));
}

void FileList::endIteration() {
  const Lock lock(m_mutex);
  m_walks.erase(kvGetCurrentThreadId());
}

// Goes depth first: after an xref has been returned, the entries of its drawing follow before the
// next own entry. The result is 0 at the end, and also on a thread without an iteration, because a
// new Walk has nextId 0.
KvUInt32 FileList::nextIndex() {
  const Lock lock = lockUpToDate();
  KvFileDependencyInfoPtr entry = nextNestedEntry();
  if (entry.isNull()) entry = nextOwnEntry();
  if (entry.isNull()) return 0;
  enterDrawing(*entry);
  return static_cast<KvUInt32>(entry->index);
}

KvFileDependencyInfoPtr FileList::nextOwnEntry() {
  Walk& walk = this->walk();
  while (walk.nextId != 0 && walk.nextId < m_slots.size()) {
    const KvUInt32 id = walk.nextId++;
    // Copied entries were already returned by nextNestedEntry during this iteration.
    if (walk.copied.contains(id) || !resolveEntry(m_slots[id])) continue;
    const KvFileDependencyInfoPtr entry = m_slots[id].entry;
    if ((entry->isModified || !walk.modifiedOnly) && (entry->affectsGraphics || !walk.affectsGraphicsOnly) &&
        (walk.feature.isEmpty() || walk.feature == entry->feature) && (walk.entersDrawings || !isNestedEntry(*entry)))
      return entry;
  }
  return nullptr;
}

KvFileDependencyInfoPtr FileList::nextNestedEntry() {
  Walk& walk = this->walk();
  while (!walk.nested.empty()) {
    const KvFileDependencyManagerPtr list = walk.nested.back()->fileDependencyManager();
    KvFileDependencyInfoPtr theirs;
    // At the end of the nested list nextIndex returns 0, which entryByIndex rejects; the iteration
    // then goes back to the drawing before it.
    if (list->entryByIndex(list->nextIndex(), theirs, true) != eOk) {
      walk.nested.pop_back();
      continue;
    }
    const KvUInt32 id = makeId({theirs->feature, theirs->fullFileName});
    if (id == 0 || !m_slots[id].entry.isNull()) {
      enterDrawing(*theirs); // relative to another drawing, the same name may refer to another file
      continue;
    }
    const KvFileDependencyInfoPtr copy = theirs->clone();
    copy->index = static_cast<KvInt32>(id + kNestedIndex);
    m_slots[id].entry = copy;
    // If there is a missing entry, isStored describes that one and must be kept for it.
    if (m_slots[id].missing.isNull()) m_slots[id].isStored = false;
    walk.copied.insert(id);
    return copy;
  }
  return nullptr;
}

// The nested list is started without walkXrefTree. Deeper xrefs come back to this method instead,
// so that one set of visited paths covers the whole tree.
void FileList::enterDrawing(const KvFileDependencyInfo& entry) {
  Walk& walk = this->walk();
  if (!walk.entersDrawings || entry.feature != kXrefFeature || !m_pDatabase) return;
  const KvString path = plainPathOf(entry.actualFileName());
  if (!walk.entered.insert(path).second) return;
  ReadDrawing& read = m_loadedDrawings[path];
  // A drawing from an earlier iteration is used again unless the stamp of its file has changed.
  if (const KvUInt64 stamp = kvSystemServices()->fileStamp(path); read.drawing.isNull() || stamp != read.fileStamp)
    read = {m_pDatabase->appServices()->readFile(path, false, true, Kvg::kShareDenyNo), stamp};
  if (read.drawing.isNull()) return;
  read.drawing->fileDependencyManager()->startIteration(walk.feature, walk.modifiedOnly, walk.affectsGraphicsOnly,
                                                        false);
  walk.nested.push_back(read.drawing);
}

// The recount comes first: hold turns copies of files that the drawing itself has begun to use
// into own entries, and those stay. The ids of dropped entries remain reserved.
void FileList::dropNestedEntries() {
  const Lock lock = lockUpToDate();
  for (Slot& slot : m_slots)
    if (!slot.entry.isNull() && isNestedEntry(*slot.entry)) slot.entry = nullptr;
}
