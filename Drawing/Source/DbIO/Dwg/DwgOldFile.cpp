#include "DwgOldFile.h"

#include "Database/DbDatabaseState.h"
#include "DbBlockTableRecord.h"
#include "DbRoot/KvHandleTree.h"
#include "DwgPages.h"
#include "DwgRecordHead.h"
#include "Files/DbFileFacts.h"
#include "Files/IdsInFiles.h"
#include <algorithm>

KvDwgOldFile::KvDwgOldFile(KvStreamBuf* stream, const KvDbDatabase* drawing)
    : m_pContainer(KvDwgContainer::open(stream)), m_map(m_pContainer->objectMap()), m_isKept(m_map.size()) {
  const std::optional<KvDbSavedFile>& saved = KvDbFileFacts::of(drawing).savedFile;
  const KvDwgMaps* maps = m_pContainer->maps();
  if (!saved || !maps || maps->head != saved->head || maps->fileSize != saved->length)
    throw KvError_DwgDamaged(L"not the file that was read or saved last");
  m_usedBefore = saved->records - saved->unused;
  m_keepsUnchanged = !saved->hasLostReferences && saved->standIns == kvdbStandInsInFile(drawing);
  compareContents(drawing);
}

// The file record of an unchanged object is outdated if it refers to an object that the file no longer contains. It has
// a null reference in the place of an object that was erased and has been unerased.
void KvDwgOldFile::compareContents(const KvDbDatabase* drawing) {
  const KvUInt64 firstNewHandle = KvDbFileFacts::of(drawing).savedFile->firstNewHandle;
  auto entry = m_map.begin();
  KvDbObjectId lastOwner; // most objects have the same owner as the one before
  bool isLastOwnerInFile = true;
  const auto isInFile = [&](const KvDbObjectId& id) {
    if (id->ownerId() != lastOwner) {
      lastOwner = id->ownerId();
      isLastOwnerInFile = lastOwner.isNull() || kvdbIsInFile(lastOwner);
    }
    return isLastOwnerInFile && !id.isErased();
  };
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    const KvUInt64 handle = id->handle();
    while (entry != m_map.end() && entry->handle < handle) ++entry;
    const bool wasInFile = entry != m_map.end() && entry->handle == handle;
    if (wasInFile == isInFile(id)) continue;
    m_losesObjects |= wasInFile;
    if (wasInFile ? id->flags(kReferencedOnDisk) : handle < firstNewHandle) m_keepsUnchanged = false;
  }
}

KvUInt32 KvDwgOldFile::takeLastPage(KvDwgBytes& records) const {
  const KvUInt32 size = m_pContainer->size(KvDwgSection::kObjects), rest = size % KvDwgPages::kPageSize;
  KvDwgByteWriter(records).bytes(m_pContainer->read(KvDwgSection::kObjects, size - rest, rest));
  return size - rest;
}

std::optional<size_t> KvDwgOldFile::find(KvUInt64 handle) {
  if (m_next >= m_map.size() || m_map[m_next].handle != handle)
    m_next =
        static_cast<size_t>(std::ranges::lower_bound(m_map, handle, {}, &KvDwgObjectPlace::handle) - m_map.begin());
  if (m_next >= m_map.size() || m_map[m_next].handle != handle) return {};
  return m_next++;
}

// Entities on layouts are always written. Their old file record may say only that they are in the paper space, which
// may be another block by now.
bool KvDwgOldFile::isOnLayout(const KvDbObject* entity) {
  const KvDbObjectId owner = entity->ownerId();
  if (owner != m_lastOwner) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(owner.openObject());
    m_lastOwner = owner;
    m_isLastOwnerLayout = owner != entity->database()->getModelSpaceId() && !block.isNull() && block->isLayout();
  }
  return m_isLastOwnerLayout;
}

// No mark says that a file record has a soft pointer to an object. Only reactors, extended data and xrecords have such
// pointers.
bool KvDwgOldFile::mayReferToLost(const KvDbObject* object) const {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  return m_losesObjects && (impl->hasRefs() || impl->hasXData(nullptr) || !impl->isEntity());
}

std::optional<KvUInt32> KvDwgOldFile::placeOfUnchanged(const KvDbObject* object) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const KvDbObjectId id = impl->objectId();
  if (!m_keepsUnchanged || !id->flags(kObjectSameOnDisk) || impl->isHasDsData() ||
      !impl->isSavedAsItIs(object, KvDb::kDwg, KvDb::kDHL_CURRENT) || (impl->isEntity() && isOnLayout(object)) ||
      mayReferToLost(object))
    return {};
  const std::optional<size_t> index = find(id->handle());
  if (!index) return {};
  m_isKept[*index] = true;
  return m_map[*index].place;
}

std::optional<KvUInt32> KvDwgOldFile::replace(KvUInt64 handle, KvDwgByteSpan record) {
  if (const std::optional<size_t> index = find(handle)) {
    const KvUInt32 place = m_map[*index].place, room = m_pContainer->size(KvDwgSection::kObjects) - place;
    if (record.size() <= room && std::ranges::equal(record, m_pContainer->read(KvDwgSection::kObjects, place,
                                                                               static_cast<KvUInt32>(record.size())))) {
      m_isKept[*index] = true;
      return place;
    }
  }
  m_added += record.size();
  return {};
}

KvUInt32 KvDwgOldFile::lengthAt(KvUInt32 place) const {
  const std::optional<KvDwgRecordHead> head = m_pContainer->recordHeadAt(place, KvDb::kDHL_CURRENT);
  return head ? head->length() : 0;
}

KvUInt64 KvDwgOldFile::unusedAfter(KvUInt64 sizeOfObjects) const {
  KvUInt64 freed = 0;
  for (size_t i = 0; i < m_map.size(); ++i)
    if (!m_isKept[i]) freed += lengthAt(m_map[i].place);
  return sizeOfObjects - std::min(sizeOfObjects, m_usedBefore + m_added - std::min(freed, m_usedBefore + m_added));
}
