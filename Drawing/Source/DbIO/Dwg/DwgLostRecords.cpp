// Damaged layers, linetypes, styles and applications are replaced by new records with the same handle, so that whatever
// had one of them still has it in common. Only their values and names are lost.
#include "DwgRecovery.h"

#include "DbClassList.h"
#include "DbEntity.h"
#include "DbHostAppServices.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTableRecord.h"
#include "DbObjectName.h"
#include "DbSymbolTable.h"
#include "DbSymUtl.h"
#include "Filers/IdFiler.h"
#include "Styles/DbDimStyleTableRecordImpl.h"
#include "Styles/DbLinetypeTableImpl.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "XData/XDataBase.h"

namespace {
namespace lostRecords {

using Ids = std::vector<KvDbObjectId>;

Ids applicationsOf(const KvDbObject* user) {
  Ids ids;
  const KvDbXData* data = KvDbSystemInternals::getImpl(user)->xDataBytes();
  KvDbXData::Item item;
  for (KvUInt32 pos = 0; data && data->nextItem(pos, item);) ids.push_back(item.getAppId(user->database()));
  return ids;
}

// The linetypes of dimension styles are left out, since they may be ByBlock or ByLayer.
Ids linetypesOf(const KvDbObject* user) {
  if (const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(user); !layer.isNull())
    return {layer->linetypeObjectId()};
  const KvDbEntityPtr entity = KvDbEntity::cast(user);
  return entity.isNull() ? Ids() : Ids{entity->linetypeId()};
}

Ids layersOf(const KvDbObject* user) {
  const KvDbEntityPtr entity = KvDbEntity::cast(user);
  return entity.isNull() ? Ids() : Ids{entity->layerId()};
}

struct HardPointers : KvStaticRxObject<KvIdFiler> {
  explicit HardPointers(KvDbDatabase* database) : drawing(database) {}
  KvDbDatabase* database() const override { return drawing; }
  void addReference(KvDbObjectId id, KvDb::ReferenceType kind) override { wrId(kind, id); }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    if (kind == KvDb::kHardPointerRef) ids.push_back(id);
  }
  KvDbDatabase* drawing;
  Ids ids;
};

// For classes of another module: the first object that an entity needs in addition to what all entities have.
Ids styleOf(const KvDbObject* user, std::initializer_list<const KvChar*> classNames) {
  const auto isKind = [&](const KvChar* name) {
    const KvRxClass* const cls = kvdbClassByName(name);
    return cls && user->isKindOf(cls);
  };
  if (std::ranges::none_of(classNames, isKind)) return {};
  HardPointers common(user->database()), all(user->database());
  static_cast<const KvDbEntity*>(user)->KvDbEntity::dwgOutFields(&common);
  user->dwgOutFields(&all); // begins with these
  return common.ids.size() < all.ids.size() ? Ids{all.ids[common.ids.size()]} : Ids();
}
Ids textStylesOf(const KvDbObject* user) {
  if (user->isA()->name() == L"AcDbDimStyleTableRecord") return {implOf<KvDbDimStyleTableRecordImpl>(user)->dimtxsty()};
  const KvDbLinetypeTableRecordPtr linetype = KvDbLinetypeTableRecord::cast(user);
  if (linetype.isNull()) return styleOf(user, {L"AcDbText", L"AcDbMText"});
  Ids ids;
  for (int dash = 0; dash < linetype->numDashes(); ++dash) // the style of a shape would need its file
    if (linetype->shapeNumberAt(dash) == 0) ids.push_back(linetype->shapeStyleAt(dash));
  return ids;
}
Ids dimStylesOf(const KvDbObject* user) { return styleOf(user, {L"AcDbDimension", L"AcDbLeader", L"AcDbFcf"}); }

struct Kind {
  KvDbObjectId table;
  const KvChar* recordClass;
  KvString firstName;
  Ids (*usedBy)(const KvDbObject* user);
};

// Extended data needs the applications, and a new layer its linetype.
std::vector<Kind> kindsIn(const KvDbDatabase* drawing) {
  return {{drawing->getRegAppTableId(), L"AcDbRegAppTableRecord", regAppAcadName, applicationsOf},
          {drawing->getLinetypeTableId(), L"AcDbLinetypeTableRecord", linetypeContinuousNameStr, linetypesOf},
          {drawing->getLayerTableId(), L"AcDbLayerTableRecord", layerZeroNameStr, layersOf},
          {drawing->getTextStyleTableId(), L"AcDbTextStyleTableRecord", standardStr, textStylesOf},
          {drawing->getDimStyleTableId(), L"AcDbDimStyleTableRecord", standardStr, dimStylesOf}};
}

} // namespace lostRecords
} // namespace

// If the object map is sound, a table record that it does not contain has been erased and is not lost.
bool KvDwgRecovery::isLost(const KvDbObjectId& id) const {
  if (id.isNull()) return false;
  return id.isValid() ? id.objectLeftOnDisk() && m_damaged.contains(id.getHandle()) : m_listed.isInGap(id.getHandle());
}

KvDbSymbolTableRecordImpl* KvDwgRecovery::replaceRecord(const KvDbObjectId& id, const KvChar* recordClass,
                                                        const KvString& name) {
  const KvDbSymbolTableRecordPtr record = kvdbCreateByClassName(recordClass);
  implOf<KvDbSymbolTableRecordImpl>(record)->setKeyName(name);
  if (const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(record); !layer.isNull())
    layer->setLinetypeObjectId(database()->getLinetypeContinuousId());
  putInPlace(record, id);
  m_loader.addReference(id.openObject()->extensionDictionary(), KvDb::kHardOwnershipRef);
  return implOf<KvDbSymbolTableRecordImpl>(record);
}

// Before any of their users is read, `newTables` get their records back, and the others replace what they have lost.
void KvDwgRecovery::recoverRecords(KvDbObjectIdArray& newTables) {
  const KvDbObjectId linetypes = database()->getLinetypeTableId();
  const bool areLinetypesNew = newTables.contains(linetypes);
  for (const lostRecords::Kind& kind : lostRecords::kindsIn(database())) {
    const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(kind.table.openObject());
    if (table.isNull()) continue;
    if (newTables.remove(kind.table)) {
      refillTable(kind.table);
      continue;
    }
    const auto replace = [&](const KvDbObjectId& id, const KvString& name) -> KvDbSymbolTableRecordImpl* {
      if (!isLost(id)) return nullptr;
      KvDbSymbolTableRecordImpl* record = replaceRecord(id, kind.recordClass, name);
      id->setOwnerId(kind.table);
      return record;
    };
    const KvDbSymbolTableImpl* impl = implOf<KvDbSymbolTableImpl>(table);
    for (size_t i = 0; i < impl->leadingRecords().size(); ++i)
      replace(impl->leadingRecords()[i], i == 0 ? byBlockNameStr : byLayerNameStr);
    KvDbSymbolTableRecordImpl* first = nullptr;
    for (size_t i = impl->items().size(); i-- > 0;)
      first = replace(impl->items()[i], kvDbGenerateName(impl->items()[i], database()->appServices()));
    weedTable(kind.table);
    if (first && !table->has(kind.firstName)) first->restoreName(kind.firstName);
  }
  // Entities refer to the standard linetypes by numbers. Other kinds can wait until all users are read.
  replaceUsedRecords({linetypes});
  if (areLinetypesNew)
    implOf<KvDbLinetypeTableImpl>(KvDbLinetypeTablePtr(linetypes.safeOpenObject()))->auditStandardLinetypes(nullptr);
}

// If a table is lost together with its records, these are only known from their users. Replaces those that are used by
// an object that has been read.
void KvDwgRecovery::replaceUsedRecords(const KvDbObjectIdArray& tables) {
  if (m_damaged.empty() && m_listed.gaps.empty()) return;
  const KvDbObjectIdArray ids = idsOf([](const KvRxClass*) { return true; });
  for (const lostRecords::Kind& kind : lostRecords::kindsIn(database())) {
    if (!tables.isEmpty() && !tables.contains(kind.table)) continue;
    std::set<KvUInt64> handles;
    for (const KvDbObjectId& id : ids)
      if (const KvDbObjectPtr user = id.objectLeftOnDisk() ? nullptr : id.openObject(); !user.isNull())
        for (const KvDbObjectId& used : kind.usedBy(user))
          if (!used.isNull() && (isLost(used) || used.openObject().isNull())) handles.insert(used.getHandle());
    for (const KvUInt64 handle : handles) {
      const KvDbObjectId id = idOf(handle);
      const bool isListed = KvDbSymbolTablePtr(kind.table.safeOpenObject())->has(id);
      replaceRecord(id, kind.recordClass, kvDbGenerateName(id, database()->appServices()));
      if (!isListed) {
        addRecord(kind.table, id);
        continue;
      }
      id->setOwnerId(kind.table);
      m_loader.addReference(id, KvDb::kSoftOwnershipRef);
    }
    if (!handles.empty()) nameFirstRecord(kind.table, kind.firstName);
  }
}

// Every drawing has a record of this name, and usually it is the oldest one.
void KvDwgRecovery::nameFirstRecord(const KvDbObjectId& tableId, const KvString& name) {
  const KvDbSymbolTablePtr table = tableId.safeOpenObject(KvDb::kForWrite);
  KvDbObjectId first;
  for (const KvDbObjectId& id : implOf<KvDbSymbolTableImpl>(table)->items())
    if (!id.isErased() && (first.isNull() || id.getHandle() < first.getHandle())) first = id;
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(first.openObject());
  if (record.isNull() || table->has(name) || record->getName() != kvDbGenerateName(first, database()->appServices()))
    return;
  implOf<KvDbSymbolTableRecordImpl>(record)->restoreName(name);
  KvDbSymbolTableImpl::moveToFront(table, first);
}
