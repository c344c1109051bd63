/*
 * Composes a drawing as DXF text in two buffers and delivers them in the opposite order of their
 * making: the body with tables, blocks, entities and objects comes first, then the head with
 * header and classes. While objects write themselves through m_filer, it queues the ids they own,
 * and writeEntitiesOf and writeObjects follow this queue to reach whatever no table or block
 * lists. The sections must therefore be composed in the given order, with OBJECTS behind those
 * that fill the queue. AC1009 takes a path of its own, without objects and classes and with
 * entities in draw order.
 */
#include "DxfSaver.h"

#include "Blocks/DbBlockTableRecordImpl.h"
#include "Cloning/CloneSteps.h"
#include "DbBlockTable.h"
#include "DbClassList.h"
#include "DbLayout.h"
#include "DbSortentsTable.h"
#include "DbVersions.h"
#include "DxfHeader.h"
#include "DxfTables.h"
#include "KvRxDictionary.h"
#include "ProxyClass.h"
#include "Tables/DbDrawingTables.h"
#include "VersionName.h"
#include "Viewports/ViewportNumbers.h"
#include "Classes/RxClassesDictionaryImpl.h"
#include "KvThumbnailImage.h"
#include <algorithm>

KvDxfFileSaver::KvDxfFileSaver(const KvDbWriteOptions& options) : KvDrawingSaver(options) {
  constexpr KvDb::DwgVersion kWritten[] = {KvDb::vAC12, KvDb::vAC15, KvDb::vAC18, KvDb::vAC21,
                                           KvDb::vAC24, KvDb::vAC27, KvDb::vAC32};
  // Refusing here means that an unsupported version fails before anything is composed.
  if (std::find(std::begin(kWritten), std::end(kWritten), options.version) == std::end(kWritten))
    throw KvError(L"DXF files of version " + kvVersionName(options.version) +
                  L" are not written; write AC1015 or newer");
  m_filer.setPrecision(options.precision);
}

KvSupportedHeaderVariables KvDxfFileSaver::headerCapacity() const { return kvDxfHeaderCapacity(getDwgVer()); }

// Tells which objects are not written as such. Beyond those of the base class, this concerns
// AC1009 alone: draw order tables, the block table and what it owns, the linetypes ByLayer and
// ByBlock, and the default objects.
bool KvDxfFileSaver::isImplied(const KvDbObject* object) const {
  if (KvDrawingSaver::isImplied(object)) return true;
  if (getDwgVer() > KvDb::vAC12) return false;
  if (object->isKindOf(KvDbSortentsTable::desc())) return true; // see writeInDrawOrder
  // AC1009 files contain the blocks without their table.
  const KvDbObjectId id = object->objectId(), table = database()->getBlockTableId();
  return id == table || object->ownerId() == table || id == database()->getLinetypeByLayerId() ||
         id == database()->getLinetypeByBlockId() || m_defaultObjects.contains(object);
}

template<class Content> void KvDxfFileSaver::section(const KvChar* name, Content content) {
  m_filer.wrString(0, L"SECTION");
  m_filer.wrString(2, name);
  content();
  m_filer.wrString(0, L"ENDSEC");
}

void KvDxfFileSaver::composeFile() {
  // Nothing below uses this object by name; it lives until the whole file is composed.
  const KvDbKnownViewportNumbers numbers;
  const bool hasObjects = getDwgVer() > KvDb::vAC12;
  m_filer.setCodePage(kvCodePageForFiles(database()->getDWGCODEPAGE()));
  m_filer.openW(m_body);
  section(L"TABLES", [&] { writeTables(); });
  section(L"BLOCKS", [&] { writeBlocks(); });
  section(L"ENTITIES", [&] {
    // These are the two blocks whose entities writeBlocks leaves out, so the conditions there and
    // the calls here must stay in step.
    writeEntitiesOf(database()->getModelSpaceId());
    writeEntitiesOf(database()->getPaperSpaceId());
  });
  if (hasObjects) section(L"OBJECTS", [&] { writeObjects(); });
  if (hasObjects && m_pThumbnail) writePreview();
  // EOF belongs to the body, which deliver puts last.
  m_filer.wrString(0, L"EOF");
  takeStock();
  m_filer.openW(m_head);
  section(L"HEADER", [&] { kvDxfWriteHeader(m_filer); });
  if (hasObjects) section(L"CLASSES", [&] { writeClasses(); });
}

void KvDxfFileSaver::writePreview() {
  unsigned long size;
  // Leaving before the section is opened avoids an empty one when there is no image data.
  if (!m_pThumbnail->getImageData(size)) return;
  section(L"THUMBNAILIMAGE", [&] {
    m_filer.wrInt32(90, static_cast<KvInt32>(size));
    m_filer.wrBinaryChunk(310, m_pThumbnail->bmp);
  });
}

void KvDxfFileSaver::deliver(KvStreamBuf* stream) {
  m_head.moveTo(stream);
  m_body.moveTo(stream);
}

// Lists the classes in the order of the drawing, the first entry for each name, without those that
// have no DXF name. Both writeClasses and getClassId rely on this order, so a filter added to one
// of them alone would make the numbers disagree with the section.
std::vector<KvSmartPtr<KvProxyClass>> KvDxfFileSaver::classesOfFile() const {
  std::vector<KvSmartPtr<KvProxyClass>> classes;
  std::set<KvString> written; // a class may have several numbers
  for (const auto it = kvDbGetDrawingClasses(*database()); !it->done(); it->next()) {
    const KvSmartPtr<KvProxyClass> listed = KvProxyClass::cast(it->object());
    if (!listed.isNull() && !listed->dxfName().isEmpty() && written.insert(listed->name()).second)
      classes.push_back(listed);
  }
  return classes;
}

KvUInt32 KvDxfFileSaver::getClassId(const KvRxClass* cls) const {
  // A name not met before makes the whole map be filled again. Numbers count up from kFirstNumber,
  // so the third class listed gets kFirstNumber + 2, and earlier ones keep theirs as long as the
  // list grows at its end. A class that is not listed even then raises KvError_InvalidKey.
  if (KvUInt32 number = KvRxClassesDictionaryImpl::kFirstNumber; !m_classNumbers.contains(cls->name()))
    for (const KvSmartPtr<KvProxyClass>& listed : classesOfFile()) m_classNumbers[listed->name()] = number++;
  const auto found = m_classNumbers.find(cls->name());
  if (found == m_classNumbers.end()) throw KvError_InvalidKey();
  return found->second;
}

void KvDxfFileSaver::writeClasses() {
  for (const KvSmartPtr<KvProxyClass>& listed : classesOfFile()) {
    // The registered class describes itself better than the entry in the drawing, which stands in
    // if the application is not loaded. Group 280 below is 1 in that case.
    const KvRxClass *registered = kvdbClassByName(listed->name()), *cls = registered ? registered : listed.get();
    m_filer.wrString(0, L"CLASS");
    m_filer.wrString(1, cls->dxfName());
    m_filer.wrString(2, cls->name());
    m_filer.wrString(3, kvdbAppNameFor(cls, getDwgVer()));
    m_filer.wrUInt32(90, cls->proxyFlags());
    if (getDwgVer() > KvDb::vAC15) m_filer.wrUInt32(91, listed->numObjects());
    m_filer.wrUInt8(280, !registered);
    m_filer.wrUInt8(281, classItemClassId(cls) == KvProxyClass::kEntityItem);
  }
}

void KvDxfFileSaver::writeTables() {
  for (const KvDxfTable& table : kDxfTables) {
    const KvDbHardOwnershipId* id = KvDbDrawingTables::of(database()).tableId(table.className);
    // The order is that of kDxfTables, not of its `turn`, which concerns reading. AC1009 has no
    // table of block records.
    if (id && !id->isNull() && (getDwgVer() > KvDb::vAC12 || *id != database()->getBlockTableId()))
      id->safeOpenObject()->dxfOut(&m_filer);
  }
}

void KvDxfFileSaver::writeBlocks() {
  const KvDbBlockTablePtr table = database()->getBlockTableId().safeOpenObject();
  for (const KvDbObjectId& id : table->ids()) {
    const KvDbBlockTableRecordPtr block = id.safeOpenObject();
    // The record can come from the database of a loaded xref, whose blocks are not part of this
    // drawing.
    if (block->database() != database()) continue;
    const KvDbBlockTableRecordImpl* impl = implOf<KvDbBlockTableRecordImpl>(block);
    impl->m_BlockBeginId.safeOpenObject()->dxfOut(&m_filer);
    // Paper spaces other than the current one do have their entities here, between BLOCK and
    // ENDBLK.
    if (!impl->isXref() && id != table->getModelSpaceId() && id != table->getPaperSpaceId()) writeEntitiesOf(id);
    impl->m_BlockEndId.safeOpenObject()->dxfOut(&m_filer);
  }
}

void KvDxfFileSaver::writeEntitiesOf(const KvDbObjectId& block) {
  const KvDbBlockTableRecordPtr opened = block.safeOpenObject();
  if (getDwgVer() <= KvDb::vAC12) return writeInDrawOrder(opened);
  const std::deque<KvDbObjectId>& owned = m_filer.ownedIds();
  // Ids queued earlier belong to other objects and wait for writeObjects; those from here on come
  // from this block.
  const size_t before = owned.size();
  implOf<KvDbBlockTableRecordImpl>(opened)->KvEntityContainer::dxfOutFields(&m_filer);
  // Writing a part can append to the queue, so the size is read anew each time and an index is
  // used, as push_back invalidates the iterators of a deque. References to its elements stay
  // valid, which writeIfPart needs for its argument; a vector would not do.
  for (size_t i = before; i < owned.size(); ++i) writeIfPart(owned[i]); // parts may have parts
}

// Files of AC1009 have no other draw order than that of their entities. A sheet begins with the viewport of the paper.
void KvDxfFileSaver::writeInDrawOrder(const KvDbBlockTableRecord* block) {
  const KvDbLayoutPtr sheet = KvDbLayout::cast(block->getLayoutId().openObject());
  const KvDbObjectId paper = sheet.isNull() ? KvDbObjectId() : sheet->overallVportId();
  KvDbObjectIdArray ids = kvdbEntitiesInDrawOrder(block->objectId());
  // Being stable, the partition keeps the draw order of the rest: A, P, B becomes P, A, B if P is
  // the viewport of the paper.
  std::stable_partition(ids.begin(), ids.end(), [&](const KvDbObjectId& id) { return id == paper; });
  const KvDbBlockTableRecordImpl* impl = implOf<KvDbBlockTableRecordImpl>(block);
  for (const KvDbObjectId& id : std::as_const(ids)) // lists from damaged files can contain anything
    if (const KvDbEntityPtr entity = KvDbEntity::cast(id.openObject());
        !entity.isNull() && impl->isValidSubentityClass(entity->isA()))
      entity->dxfOut(&m_filer);
}

// An application's entity can own others, which are in no block. It may have written them itself.
void KvDxfFileSaver::writeIfPart(const KvDbObjectId& id) {
  if (id.isErased() || id->flags(kOwnedMark)) return;
  const KvDbEntityPtr part = KvDbEntity::cast(id.openObject());
  // An entity owned by a block is written with that block, so one whose owner is itself an entity
  // is what remains to be done.
  if (!part.isNull() && !KvDbEntity::cast(part->ownerId().openObject()).isNull()) part->dxfOut(&m_filer);
}

void KvDxfFileSaver::writeObjects() {
  std::deque<KvDbObjectId>& owned = m_filer.ownedIds();
  // The queue is worked off breadth first: if the dictionary owns A and B, and A owns C, the order
  // is dictionary, A, B, C. The front is removed after its object has been written, and `continue`
  // also gets there. What an object appends meanwhile leaves the reference to the front valid.
  for (owned.push_front(database()->getNamedObjectsDictionaryId()); !owned.empty(); owned.pop_front()) {
    if (owned.front().isErased() || owned.front()->flags(kOwnedMark)) continue; // the first owner wins
    const KvDbObjectPtr object = owned.front().safeOpenObject();
    // Entities and table records have sections of their own.
    if (!object->isKindOf(KvDbEntity::desc()) && !object->isKindOf(KvDbSymbolTableRecord::desc()))
      object->dxfOut(&m_filer);
  }
}
