// If the file record of a block or dictionary is damaged, the objects that it owned still store their owner. The
// recovery creates a new block or dictionary with the same handle, so that references to it remain valid, and adds
// these objects to it. Only the data of the damaged record are lost, such as the base point of a block or the keys of a
// dictionary.
#include "DwgRecovery.h"

#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Blocks/DbDrawingSpaces.h"
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbDwgClassMap.h"
#include "DbHostAppServices.h"
#include "DbSymbolTable.h"
#include "DbSymUtl.h"
#include "Tables/DbSymbolTableImpl.h"
#include "DbLayout.h"
#include "DbNames.h"
#include "DbObjectName.h"
#include "DbPlaceHolder.h"
#include "DbRoot/KvHandleTree.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "../LostEntries.h"
#include "ObjLoadResolver.h"
#include "Objects/ReferencedIds.h"
#include "OwnedIds.h"

namespace {
namespace lost {

using Orphan = KvDwgRecovery::Orphan;
using BlockImpl = KvDbBlockTableRecordImpl;

bool isMarker(const Orphan& orphan) { return orphan.type == kBlockBeginClass || orphan.type == kBlockEndClass; }

// Placeholders are not restored, since only their lost keys have a meaning.
bool isEntry(const Orphan& orphan) {
  return orphan.hasOwnerAsReactor && !orphan.isEntity &&
         orphan.type != kvDbDwgClassMap().dwgType(KvDbPlaceHolder::desc());
}

// Unlike an entry of a dictionary, an extension dictionary does not have its owner as a reactor.
bool isExtension(const Orphan& orphan) {
  return !orphan.hasOwnerAsReactor && orphan.type == kvDbDwgClassMap().dwgType(KvDbDictionary::desc());
}

} // namespace lost
} // namespace

// --- before any object is read

// Entities of model space and the current paper space only store in which they are. If its header variable is lost,
// they get an unused id as their owner until replaceLostOwners finds it.
void KvDwgRecovery::findSpaces() {
  KvDbDrawingSpaces& spaces = KvDbDrawingSpaces::of(database());
  for (KvDbObjectId* space : {&spaces.modelSpaceId, &spaces.paperSpaceId})
    if (space->isNull()) *space = database()->getKvDbObjectId(database()->handseed(), true);
  m_modelSpace = spaces.modelSpaceId; // reading the block table replaces them
  m_paperSpace = spaces.paperSpaceId;
}

// Finds the record of a space by its name. If it is lost, it is given the handle before that of its beginning, which it
// usually had, since other objects may refer to it.
void KvDwgRecovery::identifySpace(KvDbObjectId& space, const KvString& name) {
  const auto owned = m_owned.find(space.getHandle());
  if (space.isValid() || owned == m_owned.end()) return;
  KvUInt64 handle = 0;
  const auto begin = std::ranges::find(owned->second, kBlockBeginClass, &Orphan::type);
  if (begin != owned->second.end())
    if (const KvDbObjectId before = idOf(begin->id.getHandle() - KvUInt64(1)); !before.isValid() || isLost(before))
      handle = begin->id.getHandle() - KvUInt64(1);
  for (const KvDbObjectId& id : idsOf([](const KvRxClass* cls) { return cls == KvDbBlockTableRecord::desc(); }))
    if (KvDbBlockTableImpl::spaceNamed(KvDbSymUtil::getSymbolName(id)) == KvDbBlockTableImpl::spaceNamed(name))
      handle = id.getHandle();
  if (handle == 0) return;
  space = database()->getKvDbObjectId(handle, true);
  std::vector<Orphan> entities = std::move(owned->second);
  m_owned.erase(owned);
  std::vector<Orphan>& all = m_owned[handle];
  all.insert(all.end(), entities.begin(), entities.end());
}

void KvDwgRecovery::sortByOwner(const KvDwgObjectMap& map) {
  std::vector<std::pair<KvUInt32, KvDwgRecordHead>> sound;
  for (const auto& [handle, place] : map) {
    std::optional<KvDwgRecordHead> head = m_loader.headAt(place);
    if (head && head->handle != handle) head.reset();
    if (head && m_loader.recordAt(place, *head))
      sound.emplace_back(place, *head);
    else
      noteDamaged(handle, place, head ? head->type : KvUInt16(0));
  }
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  KvDwgFileReader reader(m_loader, m_loader.m_lastHandle);
  for (const auto& [place, head] : sound) {
    try {
      const KvRxClass& cls = m_loader.getObjectClass(head.type);
      const bool isEntity = cls.isDerivedFrom(KvDbEntity::desc());
      reader.openRecord(head, m_loader.m_pContainer->read(KvDwgSection::kObjects, place, head.length()));
      const auto [owner, isReactor] = reader.readOwner(isEntity);
      const bool isOfBlock = implOf<lost::BlockImpl>(block)->isValidSubentityClass(&cls);
      if (!owner.isNull())
        m_owned[owner.getHandle()].push_back({idOf(head.handle), head.type, isEntity, isOfBlock, isReactor});
      if (!m_listed.gaps.empty())
        for (const KvUInt64 needed : reader.readNeeded()) noteNeeded(needed);
    } catch (const KvError&) { // the damage is reported when the object is read
    }
  }
}

// An object that sound ones need has not been erased. If neither the object map nor a search has found its record, that
// is lost. Made-up files could name millions of them.
void KvDwgRecovery::noteNeeded(KvUInt64 handle) {
  constexpr int kMostNeeded = 100'000; // layers, styles, blocks and the like
  if (m_numNeeded == kMostNeeded) return;
  if (handle == 0 || handle > m_loader.m_lastHandle || !m_listed.isInGap(handle) || idOf(handle).isValid()) return;
  const KvDbObjectId id = database()->getKvDbObjectId(handle, true);
  const auto nowhere = static_cast<KvUInt32>(~m_damaged.size());
  id->setObject(KvObjLoadResolver::createObject(id, nowhere));
  id->setFlags(kObjectLeftOnDisk, kObjectLeftOnDisk);
  noteDamaged(handle, nowhere, 0);
  ++m_numNeeded;
}

void KvDwgRecovery::replaceLostOwners() {
  for (const auto& [space, name] : {std::pair(&m_modelSpace, modelSpaceStr), {&m_paperSpace, paperSpaceStr}})
    if (!m_loader.m_hasVariables || space->getHandle() > m_loader.m_lastHandle) identifySpace(*space, name);
  KvDbDrawingSpaces::of(database()).modelSpaceId = m_modelSpace; // the block table may have another one
  KvDbDrawingSpaces::of(database()).paperSpaceId = m_paperSpace;
  bool hasEntities = false;
  for (auto next = m_owned.begin(); next != m_owned.end();) {
    const auto each = next++;
    hasEntities |= std::ranges::any_of(each->second, &Orphan::isOfBlock);
    const KvDbObjectId id = idOf(each->first);
    if (id.isValid() && !m_damaged.contains(each->first) && !isUnreadableOwner(id)) continue;
    if (replaceOwner(id, each->second)) m_orphans.insert(m_owned.extract(each));
  }
  // Blocks can have entities although nothing is left of model space.
  if (hasEntities && m_modelSpace.openObject().isNull())
    replaceOwner(m_modelSpace, m_orphans[m_modelSpace.getHandle()]);
}

// The sum of a record may be right, and its contents wrong.
bool KvDwgRecovery::isUnreadableOwner(const KvDbObjectId& id) {
  const KvObjLoadResolver* resolver = KvObjLoadResolver::ofUnread(id);
  if (!resolver) return false;
  const KvUInt32 place = resolver->offset();
  const KvUInt16 type = m_loader.headAt(place)->type;
  const KvDbDwgClassMap& classes = kvDbDwgClassMap();
  const bool isReplaceable =
      type == classes.dwgType(KvDbBlockTableRecord::desc()) || type == classes.dwgType(KvDbDictionary::desc());
  if (!isReplaceable || !id.openObject().isNull()) return false;
  noteDamaged(id.getHandle(), place, type);
  return true;
}

// A sound object map does not contain erased dictionaries, whose entries may still be in the file. Only that of the
// named objects cannot have been erased.
bool KvDwgRecovery::mayBeLostDictionary(const KvDbObjectId& id) const {
  const auto damaged = m_damaged.find(id.getHandle());
  if (damaged == m_damaged.end())
    return m_listed.isInGap(id.getHandle()) || id == database()->getNamedObjectsDictionaryId();
  return damaged->second == 0 || damaged->second == kvDbDwgClassMap().dwgType(KvDbDictionary::desc());
}

// Programs may leave the markers of purged blocks in the file.
bool KvDwgRecovery::replaceOwner(const KvDbObjectId& id, const std::vector<Orphan>& orphans) {
  KvDbObjectPtr object;
  const bool isDamaged = m_damaged.contains(id.getHandle()), mayBeLost = isDamaged || m_listed.isInGap(id.getHandle());
  const bool isBlock = isSpace(id) || (mayBeLost && std::ranges::any_of(orphans, lost::isMarker)) ||
                       (isDamaged && std::ranges::any_of(orphans, &Orphan::isOfBlock));
  if (isBlock) {
    object = KvDbBlockTableRecord::createObject();
    m_loader.noteLostEntity(); // its list of entities is lost, too
  } else if (mayBeLostDictionary(id) && std::ranges::any_of(orphans, lost::isEntry))
    object = KvDbDictionary::createObject();
  else
    return false;
  putInPlace(object, id);
  return true;
}

void KvDwgRecovery::putInPlace(KvDbObject* object, const KvDbObjectId& id) {
  m_hasLosses = true;
  id->setFlags(0, kObjectLeftOnDisk);
  id->bindObject(object);
  m_loader.markClosed(object);
  m_loader.composeLater(id);
  if (const auto owned = m_owned.find(id.getHandle()); owned != m_owned.end())
    if (const auto extension = std::ranges::find_if(owned->second, lost::isExtension); extension != owned->second.end())
      KvDbSystemInternals::getImpl(object)->restoreExtensionDictionary(extension->id);
  damaged(KvError_DwgDamaged(L"its record is lost"), kvDbGetObjectIdName(id), msgReplaced);
}

// --- blocks

// Reading its begin marker gives a block its name.
void KvDwgRecovery::nameLostBlocks() {
  for (const auto& [handle, orphans] : m_orphans) {
    const KvDbObjectId id = idOf(handle);
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
    if (block.isNull()) continue;
    lost::BlockImpl* impl = implOf<lost::BlockImpl>(block);
    for (const Orphan& orphan : orphans)
      if (lost::isMarker(orphan))
        (orphan.type == kBlockBeginClass ? impl->m_BlockBeginId : impl->m_BlockEndId) = orphan.id;
    if (impl->m_BlockBeginId.objectLeftOnDisk()) impl->m_BlockBeginId->readObject();
    if (isSpace(id))
      impl->setNameFromDXF(id == m_modelSpace ? modelSpaceStr : paperSpaceStr, m_loader.getDwgVer());
    else if (impl->baseName().isEmpty())
      impl->setNameFromDXF(kvDbGenerateName(id, database()->appServices()), m_loader.getDwgVer());
    else if (kvdbIsAnonymousName(impl->baseName()))
      impl->setFlag(lost::BlockImpl::kAnonymous, true);
  }
}

// Adds the entities in the order of their handles, which is usually the order in which they were drawn.
void KvDwgRecovery::refillBlock(KvDbBlockTableRecord* block, const std::vector<Orphan>& orphans) {
  lost::BlockImpl* impl = implOf<lost::BlockImpl>(block);
  block->objectId()->setOwnerId(database()->getBlockTableId());
  for (const KvDbObjectId& marker : {impl->m_BlockBeginId, impl->m_BlockEndId})
    m_loader.addReference(marker, KvDb::kHardOwnershipRef);
  for (const Orphan& orphan : orphans) {
    const KvDbEntityPtr entity = orphan.isEntity ? KvDbEntity::cast(orphan.id.openObject()) : nullptr;
    if (entity.isNull() || !impl->isValidSubentityClass(entity->isA())) continue;
    implOf<KvDbEntityImpl>(entity)->detachEntityStub();
    impl->appendId(orphan.id);
    if (orphan.type == kAttributeDefinitionClass) impl->setFlag(lost::BlockImpl::kHasAttributeDefinitions, true);
    m_loader.addReference(orphan.id, KvDb::kHardOwnershipRef);
  }
}

// --- when the tables are there

void KvDwgRecovery::refillLostOwners() {
  const KvDbSymbolTablePtr table = database()->getBlockTableId().safeOpenObject();
  for (const auto& [handle, orphans] : m_orphans) {
    const KvDbObjectId id = idOf(handle);
    const KvDbObjectPtr owner = id.openObject();
    if (owner.isNull()) continue;
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(owner);
    if (!block.isNull() && !isSpace(id) && !table->has(id)) {
      if (!m_damaged.contains(handle)) { // remains of a purged block
        id->erasePermanently();
        continue;
      }
      addRecord(table->objectId(), id); // the table is older than the block
    }
    if (!block.isNull()) m_loader.addReference(id, KvDb::kHardOwnershipRef);
    m_loader.addReference(owner->extensionDictionary(), KvDb::kHardOwnershipRef);
    block.isNull() ? refillDictionary(id, orphans) : refillBlock(block, orphans);
  }
}

void KvDwgRecovery::refillDictionary(const KvDbObjectId& id, const std::vector<Orphan>& orphans) {
  for (const Orphan& orphan : orphans) {
    const KvDbObjectPtr entry = lost::isEntry(orphan) ? orphan.id.openObject(KvDb::kForWrite) : nullptr;
    if (entry.isNull()) continue;
    kvdbEnterLost(id, entry);
    m_loader.addReference(orphan.id, KvDb::kSoftOwnershipRef);
  }
}

// --- when all is read

// An object that is neither in the object map nor found is only known from its owner.
void KvDwgRecovery::reportMissing() {
  if (m_listed.gaps.empty()) return;
  const auto isMissing = [this](KvDb::ReferenceType kind, const KvDbObjectId& id) {
    const bool isOwned = kind == KvDb::kSoftOwnershipRef || kind == KvDb::kHardOwnershipRef;
    return isOwned && !id.isNull() && !id->flags(kErasedMask) && !id.isValid() && m_listed.isInGap(id.getHandle());
  };
  for (const KvDbObjectId& id : idsOf([](const KvRxClass*) { return true; })) {
    const KvDbObjectPtr object = id.objectLeftOnDisk() ? nullptr : id.openObject();
    if (object.isNull()) continue;
    for (const KvDbObjectId& missing : kvdbReferencedIds(object, isMissing)) {
      if (missing->flags(kErasedMask)) continue; // listed twice
      reportLost(KvError_DwgDamaged(L"its record is lost"), missing.getHandle(), 0);
      missing->erasePermanently();
    }
  }
}

// Objects that no other one owns are usually remains of erased ones, and are left out without a report.
void KvDwgRecovery::reportLeftOut() {
  reportMissing();
  std::unordered_map<KvUInt64, KvUInt64> owners;
  for (const auto* lists : {&m_orphans, &m_owned})
    for (const auto& [owner, objects] : *lists)
      for (const Orphan& each : objects) owners[each.id.getHandle()] = owner;
  const auto hasLostOwner = [&](KvUInt64 handle) {
    constexpr int kMostOwners = 100; // there may be a ring of them
    for (int level = 0; level < kMostOwners; ++level) {
      const auto owner = owners.find(handle);
      if (owner == owners.end()) return m_hasLosses; // it has none, or its class is lost
      handle = owner->second;
      const KvDbObjectId id = idOf(handle);
      if (m_damaged.contains(handle) || (!id.isValid() && m_listed.isInGap(handle))) return true;
      if (!id.isNull() && !KvObjLoadResolver::ofUnread(id)) return id->flags(kErasedPermanently) != 0;
    }
    return false;
  };
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database())->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    if (!KvObjLoadResolver::ofUnread(id)) continue;
    const KvUInt64 handle = id.getHandle();
    if (m_damaged.contains(handle))
      reportLost(KvError_DwgDamaged(L"its record is lost"), handle, m_damaged.at(handle));
    else if (hasLostOwner(handle))
      damaged(KvError_DwgDamaged(L"its owner is lost"), kvDbGetObjectIdName(id));
  }
}

void KvDwgRecovery::reportOrphans() const {
  if (!m_hasLosses) return;
  for (const KvDbObjectId& id : idsOf([](const KvRxClass*) { return true; }))
    if (id->isObjectEffectivelyErased()) damaged(KvError_DwgDamaged(L"its owner is lost"), kvDbGetObjectIdName(id));
}

// Finds the owner of each new dictionary by searching for the object that refers to it as its owner. If there is none,
// the dictionary is added to the named objects.
void KvDwgRecovery::placeLostDictionaries() {
  const KvDbObjectId root = database()->getNamedObjectsDictionaryId();
  const auto isWithoutOwner = [&](const KvDbObjectId& id) {
    return m_orphans.contains(id.getHandle()) && !id.isErased() && id != root && id->ownerId().isNull();
  };
  if (std::ranges::none_of(m_orphans, [&](const auto& each) { return isWithoutOwner(idOf(each.first)); })) return;
  KvOwnedIds owned(database());
  for (const KvDbObjectId& id : idsOf([](const KvRxClass*) { return true; })) {
    const KvDbObjectPtr owner = id.objectLeftOnDisk() ? nullptr : id.openObject();
    if (!owner.isNull()) owned.addFrom(owner);
    for (KvDbObjectId listed; !(listed = owned.next()).isNull();) {
      if (!isWithoutOwner(listed)) continue;
      listed->setOwnerId(id);
      if (owner->isKindOf(KvDbDictionary::desc()) && owner->extensionDictionary() != listed)
        listed.safeOpenObject(KvDb::kForWrite)->addPersistentReactor(id);
    }
  }
  for (const auto& [handle, orphans] : m_orphans)
    if (const KvDbObjectId id = idOf(handle); isWithoutOwner(id) && !root.isErased())
      kvdbEnterLost(root, id.safeOpenObject(KvDb::kForWrite));
}
