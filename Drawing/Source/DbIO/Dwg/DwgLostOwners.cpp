// If the file record of a block or dictionary is damaged, the objects that it owned still store their owner. The
// recovery creates a new block or dictionary with the same handle, so that references to it remain valid, and adds
// these objects to it. Only the data of the damaged record are lost, such as the base point of a block or the keys of a
// dictionary. Damaged layers, linetypes, styles and applications are replaced in the same way, and get new names.
#include "DwgRecovery.h"

#include "Blocks/DbBlockTableRecordImpl.h"
#include "Blocks/DbDrawingSpaces.h"
#include "DbColor.h"
#include "DbDictionary.h"
#include "DbDwgClassMap.h"
#include "DbHostAppServices.h"
#include "DbClassList.h"
#include "DbLayerTableRecord.h"
#include "DbSymbolTable.h"
#include "Tables/DbSymbolTableImpl.h"
#include "DbLayout.h"
#include "DbMaterial.h"
#include "DbNames.h"
#include "DbObjectName.h"
#include "DbPlaceHolder.h"
#include "DbVisualStyle.h"
#include "Dictionaries/DbDrawingDictionaries.h"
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

bool isSpace(const KvDbObjectId& id) {
  const KvDbDrawingSpaces& spaces = KvDbDrawingSpaces::of(id.database());
  return id == spaces.modelSpaceId || id == spaces.paperSpaceId;
}

// --- keys

KvString ownNameOf(const KvDbObject* object) {
  if (const KvDbLayoutPtr it = KvDbLayout::cast(object); !it.isNull()) return it->getLayoutName();
  if (const KvDbPlotSettingsPtr it = KvDbPlotSettings::cast(object); !it.isNull()) return it->getPlotSettingsName();
  if (const KvDbMaterialPtr it = KvDbMaterial::cast(object); !it.isNull()) return it->name();
  if (const KvDbVisualStylePtr it = KvDbVisualStyle::cast(object); !it.isNull()) return it->description();
  if (const KvDbColorPtr it = KvDbColor::cast(object); !it.isNull()) return it->cmColor().getDictionaryKey();
  return KvString();
}

// Dictionaries of named objects are recognised by the class of their first entry.
KvString keyByContent(const KvDbDictionary* dictionary) {
  const std::pair<const KvChar*, KvString> keys[] = {{L"AcDbLayout", ACAD_LAYOUT},
                                                     {L"AcDbPlotSettings", ACAD_PLOTSETTINGS},
                                                     {L"AcDbPlaceHolder", ACAD_PLOTSTYLENAME},
                                                     {L"AcDbGroup", ACAD_GROUP},
                                                     {L"AcDbMlineStyle", ACAD_MLINESTYLE},
                                                     {L"AcDbMaterial", ACAD_MATERIAL_DICT},
                                                     {L"AcDbVisualStyle", ACAD_VISUALSTYLE},
                                                     {L"AcDbColor", ACAD_COLOR_DICT},
                                                     {L"AcDbScale", ACAD_SCALELIST},
                                                     {L"AcDbTableStyle", ACAD_TABLESTYLE_DICT},
                                                     {L"AcDbMLeaderStyle", ACAD_MLEADERSTYLE},
                                                     {L"AcDbDictionaryVar", L"AcDbVariableDictionary"}};
  const KvDbDictionaryIteratorPtr entries = dictionary->newIterator();
  const KvDbObjectPtr first = entries->done() ? nullptr : entries->getObject();
  for (const auto& [className, key] : keys)
    if (!first.isNull() && first->isA()->name() == className) return key;
  return KvString();
}

void enter(const KvDbObjectId& dictionaryId, KvDbObject* entry) {
  KvDbDatabase* drawing = dictionaryId.database();
  const KvDbDictionaryPtr dictionary = dictionaryId.safeOpenObject(KvDb::kForWrite),
                          inner = KvDbDictionary::cast(entry);
  const bool isRoot = dictionaryId == drawing->getNamedObjectsDictionaryId();
  KvString key = isRoot && !inner.isNull() ? keyByContent(inner) : ownNameOf(entry);
  if (key.isEmpty() || dictionary->has(key)) key = kvDbGenerateName(entry->objectId(), drawing->appServices());
  dictionary->setAt(key, entry);
  if (isRoot) KvDbDrawingDictionaries::of(drawing).forgetStandardDictionaries();
}

} // namespace lost
} // namespace

// --- before any object is read

void KvDwgRecovery::findLostOwners(const KvDwgObjectMap& map) {
  std::vector<std::pair<KvUInt32, KvDwgRecordHead>> sound;
  for (const auto& [handle, place] : map) {
    std::optional<KvDwgRecordHead> head = m_loader.headAt(place);
    if (head && head->handle != handle) head.reset();
    if (head && m_loader.recordAt(place, *head))
      sound.emplace_back(place, *head);
    else
      m_damagedTypes[handle] = head ? head->type : 0;
  }
  KvDwgFileReader reader(m_loader, m_loader.m_lastHandle);
  for (const auto& [place, head] : sound) {
    try {
      const bool isEntity = m_loader.getObjectClass(head.type).isDerivedFrom(KvDbEntity::desc());
      reader.openRecord(head, m_loader.m_pContainer->read(KvDwgSection::kObjects, place, head.length()));
      const auto [owner, isReactor] = reader.readOwner(isEntity);
      if (!owner.isNull() && (!owner.isValid() || m_damagedTypes.contains(owner.getHandle())))
        m_orphans[owner.getHandle()].push_back({idOf(head.handle), head.type, isEntity, isReactor});
    } catch (const KvError&) { // the damage is reported when the object is read
    }
  }
  std::erase_if(m_orphans, [&](const auto& each) { return !replaceOwner(idOf(each.first)); });
}

// A sound object map does not contain erased dictionaries, whose entries may still be in the file. Only that of the
// named objects cannot have been erased.
bool KvDwgRecovery::mayBeLostDictionary(const KvDbObjectId& id) const {
  const auto damaged = m_damagedTypes.find(id.getHandle());
  if (damaged == m_damagedTypes.end()) return m_isMapLost || id == database()->getNamedObjectsDictionaryId();
  return damaged->second == 0 || damaged->second == kvDbDwgClassMap().dwgType(KvDbDictionary::desc());
}

bool KvDwgRecovery::replaceOwner(const KvDbObjectId& id) {
  const std::vector<Orphan>& orphans = m_orphans.at(id.getHandle());
  KvDbObjectPtr object;
  if (lost::isSpace(id) || std::ranges::any_of(orphans, lost::isMarker))
    object = KvDbBlockTableRecord::createObject();
  else if (mayBeLostDictionary(id) && std::ranges::any_of(orphans, lost::isEntry))
    object = KvDbDictionary::createObject();
  else
    return false;
  putInPlace(object, id);
  if (const auto extension = std::ranges::find_if(orphans, lost::isExtension); extension != orphans.end())
    KvDbSystemInternals::getImpl(object)->restoreExtensionDictionary(extension->id);
  return true;
}

void KvDwgRecovery::putInPlace(KvDbObject* object, const KvDbObjectId& id) {
  id->setFlags(0, kObjectLeftOnDisk);
  id->bindObject(object);
  m_loader.markClosed(object);
  m_loader.composeLater(id);
  damaged(KvError_DwgDamaged(L"its record is lost"), kvDbGetObjectIdName(id), msgReplaced);
}

// --- records of tables

// If the object map is sound, a table record that it does not contain has been erased and is not lost.
bool KvDwgRecovery::isLost(const KvDbObjectId& id) const {
  if (id.isNull()) return false;
  return id.isValid() ? id.objectLeftOnDisk() && m_damagedTypes.contains(id.getHandle()) : m_isMapLost;
}

void KvDwgRecovery::replaceLostRecords() {
  const KvDbDatabase* drawing = database();
  const struct {
    KvDbObjectId table;
    const KvChar* recordClass;
    KvString firstName;
  } kinds[] = {{drawing->getRegAppTableId(), L"AcDbRegAppTableRecord", regAppAcadName},
               {drawing->getTextStyleTableId(), L"AcDbTextStyleTableRecord", standardStr},
               {drawing->getLinetypeTableId(), L"AcDbLinetypeTableRecord", linetypeContinuousNameStr},
               {drawing->getLayerTableId(), L"AcDbLayerTableRecord", layerZeroNameStr},
               {drawing->getDimStyleTableId(), L"AcDbDimStyleTableRecord", standardStr}};
  for (const auto& kind : kinds) {
    const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(kind.table.openObject());
    if (table.isNull()) continue;
    const auto replace = [&](const KvDbObjectId& id, const KvString& name) -> KvDbSymbolTableRecordImpl* {
      if (!isLost(id)) return nullptr;
      const KvDbSymbolTableRecordPtr record = kvdbCreateByClassName(kind.recordClass);
      implOf<KvDbSymbolTableRecordImpl>(record)->setKeyName(name);
      if (const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(record); !layer.isNull())
        layer->setLinetypeObjectId(drawing->getLinetypeContinuousId());
      putInPlace(record, id);
      id->setOwnerId(kind.table);
      return implOf<KvDbSymbolTableRecordImpl>(record);
    };
    const KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(table);
    for (size_t i = 0; i < impl->leadingRecords().size(); ++i)
      replace(impl->leadingRecords()[i], i == 0 ? byBlockNameStr : byLayerNameStr);
    KvDbSymbolTableRecordImpl* first = nullptr;
    for (size_t i = impl->items().size(); i-- > 0;)
      first = replace(impl->items()[i], kvDbGenerateName(impl->items()[i], drawing->appServices()));
    weedTable(kind.table);
    if (first && !table->has(kind.firstName)) first->restoreName(kind.firstName);
  }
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
    if (lost::isSpace(id))
      impl->setNameFromDXF(id == database()->getModelSpaceId() ? modelSpaceStr : paperSpaceStr, m_loader.getDwgVer());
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
  for (const auto& [handle, orphans] : m_orphans) {
    const KvDbObjectId id = idOf(handle);
    const KvDbObjectPtr owner = id.openObject();
    if (owner.isNull()) continue;
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(owner);
    // the block table does not contain the block, so these are remains of a purged one
    if (!block.isNull() && !id->flags(kOwnedMark)) {
      id->erasePermanently();
      continue;
    }
    m_loader.addReference(owner->extensionDictionary(), KvDb::kHardOwnershipRef);
    block.isNull() ? refillDictionary(id, orphans) : refillBlock(block, orphans);
  }
}

void KvDwgRecovery::refillDictionary(const KvDbObjectId& id, const std::vector<Orphan>& orphans) {
  for (const Orphan& orphan : orphans) {
    const KvDbObjectPtr entry = lost::isEntry(orphan) ? orphan.id.openObject(KvDb::kForWrite) : nullptr;
    if (entry.isNull()) continue;
    lost::enter(id, entry);
    m_loader.addReference(orphan.id, KvDb::kSoftOwnershipRef);
  }
}

// --- when all is read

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
      lost::enter(root, id.safeOpenObject(KvDb::kForWrite));
}
