// Recovery of the object map, the tables, the named objects and the entity lists.
#include "DwgRecovery.h"

#include "Blocks/DbBlockTableRecordImpl.h"
#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbDrawingSpaces.h"
#include "DbSymUtl.h"
#include "Objects/ReferenceCheck.h"
#include "Objects/ReferencedIds.h"
#include "Database/DbDatabaseState.h"
#include "DbBlockReference.h"
#include "DbDictionary.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbRoot/KvHandleTree.h"
#include "DbSymbolTableRecord.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "Layouts/DbLayoutImpl.h"
#include "ObjLoadResolver.h"
#include "Tables/DbDrawingTables.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Tables/OwnerListing.h"
#include "Variables/DbDrawingSettings.h"

void KvDwgRecovery::resetVariables() {
  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database());
  settings.setDefaultsOfFile(settings.getMEASUREMENT());
  settings.setDWGCODEPAGE(kvCodePageForFiles(m_loader.m_pContainer->head().codePage));
  settings.setCurUcsOrthoRefId(KvDbObjectId());
  settings.setCurPUcsOrthoRefId(KvDbObjectId());
  database()->resetTimes();
}

void KvDwgRecovery::recoverStructure() {
  const KvDwgObjectMap map = recoverObjectMap();
  m_loader.leaveOnDisk(map);
  findSpaces();
  sortByOwner(map);
  recoverTables();
  recoverNamedObjects();
  refillLostOwners();
}

// Searches the file for objects whose entry in the object map is lost, or does not lead to an undamaged file record
// with their handle. If none is found, the entry is kept, and the damage is reported when the object is opened. Others
// that the file contains have been erased.
KvDwgObjectMap KvDwgRecovery::recoverObjectMap() {
  KvDwgContainer& file = *m_loader.m_pContainer;
  try {
    m_listed.entries = file.objectMap();
  } catch (const KvError_DwgDamaged& damage) {
    damaged(damage, KvString(), msgRebuilt);
    m_listed = file.remainsOfMap();
  }
  KvDwgObjectMap map, doubtful;
  for (const KvDwgObjectPlace& entry : m_listed.entries) {
    const std::optional<KvDwgRecordHead> head = m_loader.headAt(entry.place);
    const bool isSound = head && head->handle == entry.handle && m_loader.recordAt(entry.place, *head);
    (isSound ? map : doubtful).push_back(entry);
  }
  if (file.mayBeOld() && !m_listed.entries.empty()) { // handles are never used again
    m_newestListed = m_listed.entries.back().handle;
    m_listed.gaps.push_back({m_newestListed, ~KvUInt64(0)});
  }
  if (doubtful.empty() && m_listed.gaps.empty()) return map;

  for (const KvDwgObjectPlace& found : kvDwgFindRecords(file.whole(KvDwgSection::kObjects), m_loader.getDwgVer())) {
    const bool isListed = std::ranges::binary_search(doubtful, found.handle, {}, &KvDwgObjectPlace::handle);
    if (isListed) damaged(KvError_DwgDamaged(L"object map"), kvDbGetHandleName(found.handle), msgCorrected);
    if (!isListed && !m_listed.isInGap(found.handle)) continue;
    map.push_back(found);
    m_found.insert(found.handle);
  }
  map.insert(map.end(), doubtful.begin(), doubtful.end());
  kvDwgSortObjectMap(map);
  return map;
}

void KvDwgRecovery::reportUnreadable(const KvError& error, KvUInt32 place) {
  const std::optional<KvDwgRecordHead> head = m_loader.headAt(place);
  const auto listed = m_damagedHandles.find(place);
  const KvUInt64 handle = listed != m_damagedHandles.end() ? listed->second : head ? head->handle : 0;
  const bool isInFile = place < m_loader.m_pContainer->size(KvDwgSection::kObjects);
  reportLost(isInFile ? error : KvError_DwgDamaged(L"its record is lost"), handle, head ? head->type : 0);
}

void KvDwgRecovery::reportLost(const KvError& error, KvUInt64 handle, KvUInt16 type) {
  m_hasLosses = true;
  damaged(error, handle ? kvDbGetHandleName(handle) : KvString());
  try {
    if (!m_loader.getObjectClass(type).isDerivedFrom(KvDbEntity::desc())) return;
  } catch (const KvError&) { // it may have been one
  }
  m_loader.noteLostEntity();
}

// Returns the ids of objects by their class, without reading the objects. Leaves out those that cannot be read: if they
// were opened, they would count as erased for the objects that refer to them and have yet to be read.
KvDbObjectIdArray KvDwgRecovery::idsOf(const std::function<bool(const KvRxClass*)>& isWanted) const {
  KvDbObjectIdArray ids;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database())->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    if (!id.objectLeftOnDisk()) {
      if (!id.isErased() && isWanted(id.objectClass())) ids.push_back(id);
      continue;
    }
    if (isLost(id)) continue;
    const auto head = m_loader.headAt(static_cast<const KvObjLoadResolver*>(id->getObjectPtr())->offset());
    try {
      if (head && isWanted(&m_loader.getObjectClass(head->type))) ids.push_back(id);
    } catch (const KvError&) { // the type has no class
    }
  }
  return ids;
}

void KvDwgRecovery::placeOrphans() {
  m_loader.getDwgVer() <= KvDb::vAC15 ? recoverEntityLists() : completeOldOwners();
  placeLostDictionaries();
  replaceLostBlocks();
  replaceUsedRecords();
  m_loader.readListedObjects();
}

// --- tables and named objects

void KvDwgRecovery::recoverTables() {
  KvDbDrawingTables& tables = KvDbDrawingTables::of(database());
  KvDbObjectIdArray missing;
  for (const KvDbDrawingTables::Slot& slot : tables.slots()) {
    if (!slot.cls || slot.id->objectClass() == slot.cls) continue;
    if (slot.id == &tables.vxTableId() && m_loader.getDwgVer() > KvDb::vAC15) continue;
    const bool isReported = !m_loader.m_hasVariables || (!slot.id->isNull() && (*slot.id)->flags(kErasedPermanently));
    if (!isReported) damaged(KvError_DwgDamaged(slot.cls->name() + L" is missing"), KvString(), msgRebuilt);
    *slot.id = KvDbObjectId();
    for (const KvDbObjectId& id : idsOf([&](const KvRxClass* cls) { return cls == slot.cls; }))
      if (slot.id->isNull() && !id.openObject().isNull()) *slot.id = id;
    if (slot.id->isNull()) missing.push_back(*slot.id = database()->addKvDbObject(KvDbObjectPtr(slot.cls->create())));
  }
  recoverRecords(missing);
  replaceLostOwners();
  nameLostBlocks();
  for (const KvDbObjectId& table : missing) refillTable(table);
  for (const KvDbDrawingTables::Slot& slot : tables.slots())
    if (slot.cls && !slot.id->isErased()) weedTable(*slot.id);
  recoverSpaces();
  listRecords();
}

// Intact records may be missing in the list of their table.
void KvDwgRecovery::listRecords() {
  for (const KvDbObjectId& id :
       idsOf([](const KvRxClass* cls) { return cls->isDerivedFrom(KvDbSymbolTableRecord::desc()); })) {
    const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
    const KvDbSymbolTablePtr table = record.isNull() ? nullptr : KvDbSymbolTable::cast(record->ownerId().openObject());
    if (table.isNull() || !kvdbBelongsToDrawing(table->objectId()) || table->has(id)) continue;
    const KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(table);
    const bool isTaken = impl->needNameUnicity(record) && table->has(record->getName());
    if (isTaken || !impl->isValidRecordClass(record->isA()) || std::ranges::count(impl->leadingRecords(), id)) continue;
    damaged(KvError_DwgDamaged(L"its table does not name this object"), kvDbGetObjectIdName(id), msgCorrected);
    addRecord(table->objectId(), id);
  }
}

// The record of a space may be intact although the block table does not name it.
void KvDwgRecovery::recoverSpaces() {
  using Table = KvDbBlockTableImpl;
  Table* table = implOf<Table>(KvDbBlockTablePtr(database()->getBlockTableId().safeOpenObject()));
  for (const auto& [which, filed] : {std::pair(Table::kModelSpace, m_modelSpace), {Table::kPaperSpace, m_paperSpace}}) {
    const auto isIt = [which = which](const KvDbObjectId& id) {
      return Table::spaceNamed(KvDbSymUtil::getSymbolName(id)) == which;
    };
    const KvDbObjectId listed = table->space(which);
    if (!listed.isErased() && isIt(listed)) {
      table->setSpace(which, listed); // also of the drawing
      continue;
    }
    KvDbObjectId found;
    for (const KvDbObjectId& id : idsOf([](const KvRxClass* cls) { return cls == KvDbBlockTableRecord::desc(); }))
      if (found.isNull() && isIt(id)) found = id;
    if (found.isNull() && listed.isErased() && kvdbRefersTo(filed, KvDbBlockTableRecord::desc())) found = filed;
    if (found.isNull()) continue;
    damaged(KvError_DwgDamaged(L"the block table does not name this block"), kvDbGetObjectIdName(found), msgCorrected);
    table->setSpace(which, found);
    found->setOwnerId(table->objectId());
    m_loader.addReference(found, KvDb::kHardOwnershipRef);
  }
}

// Removes entries from a table that are not table records of its kind. The objects may be sound and have another owner.
void KvDwgRecovery::weedTable(const KvDbObjectId& tableId) {
  const KvDbSymbolTablePtr table = tableId.safeOpenObject();
  KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(table);
  const auto isReported = [&](const KvDbObjectId& id) {
    const KvDbObjectPtr entry = id.openObject();
    if (entry.isNull() || impl->isValidRecordClass(entry->isA())) return false;
    damaged(KvError(eUnknownObjectType), kvDbGetObjectIdName(id));
    return true;
  };
  for (size_t i = 0; i < impl->items().size(); ++i)
    if (isReported(impl->items()[i])) impl->replaceItem(i, KvDbObjectId());
  for (size_t i = 0; i < impl->leadingRecords().size(); ++i) // the standard records, which are created again
    if (const KvDbObjectId id = impl->leadingRecords()[i]; isReported(id)) impl->clearLeadingRecord(id);
}

void KvDwgRecovery::refillTable(const KvDbObjectId& tableId) {
  const KvDbSymbolTablePtr table = tableId.safeOpenObject();
  const KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(table);
  const KvDbObjectIdArray ids = idsOf([impl](const KvRxClass* cls) { return impl->isValidRecordClass(cls); });
  for (const bool areSpaces : {true, false}) // the first block named "*Paper_Space" becomes the paper space
    for (const KvDbObjectId& id : ids)
      if (isSpace(id) == areSpaces) addRecord(tableId, id);
}

void KvDwgRecovery::addRecord(const KvDbObjectId& tableId, const KvDbObjectId& id) {
  try {
    const KvDbSymbolTableRecordPtr record = id.openObject(KvDb::kForWrite);
    if (record.isNull()) return;
    id->setOwnerId(KvDbObjectId());
    const KvDbSymbolTablePtr table = tableId.safeOpenObject(KvDb::kForWrite);
    if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(record);
        !block.isNull() && table->has(block->getName())) {
      const KvString name = block->getName();
      auto* impl = implOf<KvDbBlockTableRecordImpl>(block);
      const bool isPaperSpace = kvdbIsPaperSpaceName(name), isNumbered = isPaperSpace || kvdbIsAnonymousName(name);
      impl->setNameFromDXF(isPaperSpace ? KvString(paperSpaceStr)
                           : isNumbered ? name.left(2)
                                        : kvDbGenerateName(id, database()->appServices()),
                           KvDb::kDHL_CURRENT);
      impl->setState(KvDbBlockTableRecordImpl::kNeedsNumber, isNumbered);
    }
    table->add(record);
    m_loader.addReference(id, KvDb::kSoftOwnershipRef);
  } catch (const KvError& error) {
    damaged(error, kvDbGetObjectIdName(id));
    id->erasePermanently();
  }
}

// The dictionary of named objects is the only one without an owner.
void KvDwgRecovery::recoverNamedObjects() {
  KvDbHardOwnershipId& root = KvDbDrawingDictionaries::of(database()).namedObjectsDictionaryId();
  if (root.objectClass() == KvDbDictionary::desc()) return;
  root = KvDbObjectId();
  for (const KvDbObjectId& id : idsOf([](const KvRxClass* cls) { return cls == KvDbDictionary::desc(); }))
    if (root.isNull() && !m_orphans.contains(id.getHandle()) && !id.openObject().isNull() && id->ownerId().isNull())
      root = id;
  if (root.isNull()) root = database()->addKvDbObject(KvDbDictionary::createObject());
}

// Blocks of which nothing is left. References to them remain valid, but could not be saved; layouts would be erased.
void KvDwgRecovery::replaceLostBlocks() {
  const auto hasNothing = [this](const KvDbObjectId& block) {
    return !block.isNull() && (isLost(block) || block.openObject().isNull());
  };
  for (const KvDbObjectId& id :
       idsOf([](const KvRxClass* cls) { return cls->isDerivedFrom(KvDbBlockReference::desc()); })) {
    const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(id.objectLeftOnDisk() ? nullptr : id.openObject());
    if (const KvDbObjectId block = reference.isNull() ? KvDbObjectId() : reference->blockTableRecord();
        hasNothing(block))
      replaceLostBlock(block, kvDbGenerateName(block, database()->appServices()));
  }
  const KvDbBlockTableRecordPtr model = KvDbBlockTableRecord::cast(database()->getModelSpaceId().openObject());
  for (const KvDbObjectId& id : idsOf([](const KvRxClass* cls) { return cls == KvDbLayout::desc(); })) {
    const KvDbLayoutPtr layout = KvDbLayout::cast(id.objectLeftOnDisk() ? nullptr : id.openObject());
    if (layout.isNull() || !hasNothing(layout->getBlockTableRecordId())) continue;
    auto* impl = implOf<KvDbLayoutImpl>(layout);
    if (!impl->KvDbPlotSettingsImpl::isModelLayout())
      replaceLostBlock(impl->m_PaperSpaceId, paperSpaceStr);
    else if (!model.isNull() && model->getLayoutId().openObject().isNull())
      impl->m_PaperSpaceId = model->objectId();
  }
}

void KvDwgRecovery::replaceLostBlock(const KvDbObjectId& id, const KvString& name) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  implOf<KvDbBlockTableRecordImpl>(block)->setNameFromDXF(name, KvDb::kDHL_CURRENT);
  const KvDbBlockTablePtr table = database()->getBlockTableId().safeOpenObject();
  const bool isListed = table->has(id);
  putInPlace(block, id);
  if (!isListed) return addRecord(table->objectId(), id);
  id->setOwnerId(table->objectId());
  if (auto* impl = implOf<KvDbBlockTableImpl>(table); impl->space(KvDbBlockTableImpl::kPaperSpace) == id)
    impl->setSpace(KvDbBlockTableImpl::kPaperSpace, id); // also of the drawing
  m_loader.addReference(id, KvDb::kHardOwnershipRef);
}

// The record that was found in place of a damaged one may be an older one of the same object, and so may all records if
// the object map is an old one. Their lists lack newer entries. Other entries that they lack may have been erased.
void KvDwgRecovery::completeOldOwners() {
  for (const auto& [handle, objects] : m_owned) {
    const KvDbObjectId owner = idOf(handle);
    const bool isFound = m_found.contains(handle);
    const KvUInt64 newest = isFound ? newestOwnedBy(owner) : 0;
    for (const Orphan& each : objects) {
      const KvUInt64 entry = each.id.getHandle();
      const bool isMissing = entry > m_newestListed || (isFound && (entry > newest || !m_listed.isInGap(entry)));
      if (!isMissing || !KvObjLoadResolver::ofUnread(each.id)) continue;
      if (each.isEntity)
        addToOwner(each.id);
      else if (owner.objectClass() == KvDbDictionary::desc())
        refillDictionary(owner, {each});
    }
  }
  m_loader.readListedObjects();
}

KvUInt64 KvDwgRecovery::newestOwnedBy(const KvDbObjectId& owner) const {
  KvUInt64 newest = 0;
  if (const KvDbObjectPtr object = owner.openObject(); !object.isNull())
    for (const KvDbObjectId& id : kvdbOwnedIds(object)) newest = std::max<KvUInt64>(newest, id.getHandle());
  return newest;
}

// Adds an entity to the list of the owner that it stores. Returns false if that has no such list.
bool KvDwgRecovery::addToOwner(const KvDbObjectId& id) {
  const KvDbEntityPtr entity = KvDbEntity::cast(id.openObject(KvDb::kForWrite));
  if (entity.isNull()) return false;
  implOf<KvDbEntityImpl>(entity)->detachEntityStub();
  const KvDbObjectPtr owner = entity->ownerId().openObject(KvDb::kForWrite);
  KvEntityContainer* list = owner.isNull() ? nullptr : KvDbSystemInternals::getImpl(owner)->entContainer();
  if (!list || !list->isValidSubentityClass(entity->isA())) return false;
  id->setOwnerId(KvDbObjectId());
  list->append(entity);
  m_loader.addReference(id, KvDb::kHardOwnershipRef);
  return true;
}

// --- entity lists. Up to AC1015, entities are found through the links of their neighbours, from both ends of a list.
// Entities between two damaged ones can only be found through the owner that they store.

void KvDwgRecovery::recoverEntityLists() {
  const KvDbBlockTablePtr table = database()->getBlockTableId().safeOpenObject();
  const auto complete = [this](const KvDbObjectId& id) {
    if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject()); !block.isNull())
      implOf<KvDbBlockTableRecordImpl>(block)->verifyContent(m_loader.getAuditInfo());
  };
  for (const KvDbObjectId& id : table->ids()) complete(id);
  // Then blocks that are referred to as other objects. They would follow their links when the drawing is saved.
  for (const KvDbObjectId& id : idsOf([](const KvRxClass* cls) { return cls == KvDbBlockTableRecord::desc(); }))
    if (!id.objectLeftOnDisk()) complete(id);

  for (const KvDbObjectId& id : idsOf([](const KvRxClass* cls) { return cls->isDerivedFrom(KvDbEntity::desc()); })) {
    if (!id.objectLeftOnDisk()) continue;                                              // it has been read with its list
    if (id.openObject().isNull() || addToOwner(id) || id->flags(kOwnedMark)) continue; // that ends a sequence
    if (m_hasLosses) damaged(KvError_DwgDamaged(L"its owner is lost"), kvDbGetObjectIdName(id));
    id->erasePermanently();
  }
  m_loader.readListedObjects();
}
