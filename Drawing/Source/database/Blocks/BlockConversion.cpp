// Conversion of blocks, their table and block references before a save in an older version, and after loading.
//
// Up to AC1018 the scaling of a block and whether it may be exploded are stored in the xrecord
// AcDbBlockTableRecordData/Edit of its extension dictionary (0, scaling, explodable), and its units in its extended
// data for "ACAD": "DesignCenter Data" { 1, units }. Up to AC1021 a dynamic block is anonymous, and its name is stored
// in extended data.
#include "DbBlockTableImpl.h"
#include "DbBlockTableRecordImpl.h"
#include "DbClassList.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "DbHostAppServices.h"
#include "DbIdBuffer.h"
#include "Annotation/OldAnnotations.h"
#include "DbLayout.h"
#include "DbSymUtl.h"
#include "DbXrecord.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Dictionaries/RoundTripRecord.h"
#include "Files/IdsInFiles.h"
#include "Host/HostReports.h"
#include "Objects/ObjectAudit.h"
#include "Objects/ReferenceCheck.h"
#include "DbBlockReferenceImpl.h"
#include "DbSortentsTableImpl.h"
#include <set>

namespace {

// The marker may be missing in a damaged file, or the id may refer to another object. A new marker is created when it
// is needed.
template<class Marker> void clearInvalidMarker(KvDbObjectId& id, KvObjectAudit& audit, KvMessage missing) {
  if (id.isNull() || !Marker::cast(id.openObject()).isNull()) return;
  // An erased marker has already been reported.
  if (id.isErased() || audit.reportInvalid(audit.text(missing), msgCreated)) id.setNull();
}

constexpr KvChar kBlockDataKey[] = L"AcDbBlockTableRecordData", kEditKey[] = L"Edit",
                 kUnitsKey[] = L"DesignCenter Data";

KvDbDictionaryPtr extensionOf(const KvDbObject* block, KvDb::OpenMode mode) {
  return KvDbDictionary::cast(block->extensionDictionary().openObject(mode));
}

KvResBufPtr chainOf(std::initializer_list<KvResBufPtr> items) {
  for (auto item = items.begin(); item + 1 != items.end(); ++item) (*item)->setNext(item[1]);
  return *items.begin();
}
KvResBufPtr shortItem(int value) { return KvResBuf::newRb(1070, static_cast<KvInt16>(value)); }

// Returns the items from this one on if they have these codes, else none.
std::vector<KvResBufPtr> itemsWithCodes(KvResBufPtr item, std::initializer_list<int> codes) {
  std::vector<KvResBufPtr> items;
  for (const int code : codes) {
    if (item.isNull() || item->restype() != code) return {};
    items.push_back(item);
    item = item->next();
  }
  return items;
}

// --- scaling and exploding

void writeBlockData(KvDbBlockTableRecord* block) {
  if (block->explodable() && block->blockScaling() == KvDbBlockTableRecord::kAny) return;
  block->createExtensionDictionary();
  const KvDbDictionaryPtr extension = block->extensionDictionary().safeOpenObject(KvDb::kForWrite);
  KvDbDictionaryPtr data = KvDbDictionary::cast(extension->getAt(kBlockDataKey, KvDb::kForWrite));
  if (data.isNull()) extension->setAt(kBlockDataKey, data = KvDbDictionary::createObject());
  const KvDbXrecordPtr edit = KvDbXrecord::createObject();
  data->setAt(kEditKey, edit);
  kvThrowIfFailed(
      edit->setFromRbChain(chainOf({shortItem(0), shortItem(block->blockScaling()), shortItem(block->explodable())})));
}

void readBlockData(KvDbBlockTableRecord* block) {
  const KvDbDictionaryPtr extension = extensionOf(block, KvDb::kForWrite);
  const KvDbDictionaryPtr data =
      extension.isNull() ? nullptr : KvDbDictionary::cast(extension->getAt(kBlockDataKey, KvDb::kForWrite));
  const KvDbXrecordPtr edit = data.isNull() ? nullptr : KvDbXrecord::cast(data->getAt(kEditKey, KvDb::kForRead));
  if (edit.isNull()) return;
  const std::vector<KvResBufPtr> values = itemsWithCodes(kvdbReadableItems(edit), {1070, 1070, 1070});
  if (values.empty()) return;
  block->setBlockScaling(static_cast<KvDbBlockTableRecord::BlockScaling>(values[1]->getInt16()));
  block->setExplodable(values[2]->getInt16() != 0);
  KvDbDictionaryImpl::eraseEntry(data, kEditKey);
  if (data->numEntries() == 0) KvDbDictionaryImpl::eraseEntry(extension, kBlockDataKey);
}

// --- units

KvResBufPtr unitsItem(const KvResBufPtr& xData) {
  KvResBufPtr key, before;
  if (xData.isNull() || !kvdbFindKeyedResBuf(xData, key, before, kUnitsKey, 1000)) return nullptr;
  const std::vector<KvResBufPtr> group = itemsWithCodes(key, {1000, 1002, 1070, 1070});
  return group.empty() ? nullptr : group.back();
}

void writeDesignCenterData(KvDbBlockTableRecord* block) {
  KvResBufPtr xData = block->xData(regAppAcadName);
  const int units = block->blockInsertUnits();
  // Overwrites the item even if there are no units, so that an old value is not restored.
  if (const KvResBufPtr item = unitsItem(xData); !item.isNull()) {
    item->setInt16(static_cast<KvInt16>(units));
  } else {
    if (units == KvDb::kUnitsNone) return;
    xData = chainOf({KvResBuf::newRb(1001, KvString(regAppAcadName)), KvResBuf::newRb(1000, KvString(kUnitsKey)),
                     KvResBuf::newRb(1002, KvString(L"{")), shortItem(1), shortItem(units),
                     KvResBuf::newRb(1002, KvString(L"}")), xData.isNull() ? nullptr : xData->next()});
  }
  block->setXData(xData);
}

// --- dynamic blocks

// Returns the item with the application name, followed by the item with the block name; null if there is none.
KvResBufPtr trueNameOf(const KvDbObject* block) {
  KvResBufPtr xData = block->xData(L"AcDbDynamicBlockTrueName");
  if (xData.isNull()) xData = block->xData(L"AcDbDynamicBlockTrueName2");
  return itemsWithCodes(xData, {1001, 1000}).empty() ? nullptr : xData;
}

// Returns false if the block is not a dynamic block with a true name.
bool renewTrueName(KvDbBlockTableRecord* block) {
  const KvDbDictionaryPtr extension = extensionOf(block, KvDb::kForRead);
  const KvResBufPtr trueName = extension.isNull() || !extension->has(ACAD_ENHANCEDBLOCK) ? nullptr : trueNameOf(block);
  if (trueName.isNull()) return false;
  if (trueName->next()->getString() == block->getName()) return true;
  trueName->next()->setString(block->getName());
  block->setXData(trueName);
  return true;
}

void warnOfOmittedLayout(const KvDbBlockTableRecord* block) {
  const KvDbLayoutPtr layout = KvDbLayout::cast(block->getLayoutId().openObject());
  KvDbBaseHostAppServices& host = kvdbHostOf(block->database());
  host.warning(host.formatMessage(msgLeftOutOfFile, layout.isNull() ? block->getName() : layout->getLayoutName()));
}

// The format has no field for it.
void markUnloaded(KvDbBlockTableRecord* xref) {
  xref->createExtensionDictionary();
  KvDbDictionaryPtr(xref->extensionDictionary().safeOpenObject(KvDb::kForWrite))
      ->setAt(L"ACAD_UNLOAD", KvDbIdBuffer::createObject());
}

void takeAc14Entries(KvDbBlockTableRecord* block) {
  const KvDbDictionaryPtr extension = extensionOf(block, KvDb::kForWrite);
  if (extension.isNull()) return;
  KvDbDictionaryImpl::eraseEntry(extension, L"ACAD_BLKREFS");
  if (!block->isFromExternalReference() || !extension->has(L"ACAD_UNLOAD")) return;
  block->setIsUnloaded(true);
  KvDbDictionaryImpl::eraseEntry(extension, L"ACAD_UNLOAD");
}

} // namespace

KvString KvDbBlockTableRecordImpl::nameToRestore(const KvDbBlockTableRecord* block, const KvDbBlockTable* table) {
  const KvResBufPtr trueName = trueNameOf(block);
  const KvString name = trueName.isNull() ? KvString() : trueName->next()->getString();
  return isStarName(name) || table->has(name) ? KvString() : name;
}

void KvDbBlockTableRecordImpl::restoreDynamicBlockNames(const KvDbBlockTable* table) {
  for (const KvDbObjectId& id : table->ids()) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
    const KvString name = block.isNull() ? KvString() : nameToRestore(block, table);
    if (name.isEmpty() || block->upgradeOpen() != eOk) continue;
    if (block->isAnonymous())
      writing<KvDbBlockTableRecordImpl>(block)->setName(name);
    else
      renewTrueName(block);
  }
}

// --- a block

void KvDbBlockTableRecordImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbSymbolTableRecordImpl::decomposeForSave(object, type, version);
  const KvDbBlockTableRecordPtr block(object);
  const bool isSpace = KvDbBlockTableImpl::spaceNamed(m_baseName) != KvDbBlockTableImpl::kNoSpace;
  if (version <= KvDb::vAC12 && type != KvDb::kDwg && isSpace) { // the paper space of a layout that is not current
    if (!block->newIterator()->done()) warnOfOmittedLayout(block);
    (void)block->erase(); // an overrule may refuse this
    return;
  }
  block->openBlockBegin();
  block->openBlockEnd();
  kvdbEraseDrawOrderSetAside(block);
  if (isSpace) return;
  if (version > KvDb::vAC12 && version <= KvDb::vAC14 && isXref() && hasState(kXrefUnloaded)) markUnloaded(block);
  if (version > KvDb::vAC12 && version <= KvDb::vAC18 && kvdbSavesRoundTrip(block)) {
    writeBlockData(block);
    writeDesignCenterData(block);
  }
  if (version <= KvDb::vAC21 && !hasFlag(kAnonymous) && m_layoutId.isNull() && renewTrueName(block))
    block->setName(L"*U");
}

void KvDbBlockTableRecordImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                              KvDbAuditInfo* auditInfo) {
  const KvDbBlockTableRecordPtr block(object);
  if (auditInfo) {
    KvObjectAudit audit(object, auditInfo);
    clearInvalidMarker<KvDbBlockBegin>(m_BlockBeginId, audit, msgBlockBeginMissing);
    clearInvalidMarker<KvDbBlockEnd>(m_BlockEndId, audit, msgBlockEndMissing);
  }
  if (type == KvDb::kDwg && isDBRO() && !database()->isPartiallyOpened()) dropNonEntities(auditInfo);
  // If one marker is missing and the other cannot be read, this throws before a new one is added.
  for (const KvDbObjectId& marker : {m_BlockBeginId, m_BlockEndId}) (void)marker.openObject();
  block->openBlockBegin();
  block->openBlockEnd();
  if (version <= KvDb::vAC12) {
    const KvDbBlockTableImpl::Space space = KvDbBlockTableImpl::spaceNamed(m_baseName, version);
    if (space != KvDbBlockTableImpl::kNoSpace)
      block->setName(space == KvDbBlockTableImpl::kModelSpace ? modelSpaceStr : paperSpaceStr);
    else if (KvString name = getName(), indexed; !splitName(name, indexed, KvDb::kDHL_CURRENT))
      writing<KvDbBlockTableRecordImpl>(block)->setName(L"*U");
  }
  if (version <= KvDb::vAC14) takeAc14Entries(block);
  if (version <= KvDb::vAC18) {
    readBlockData(block);
    if (const KvResBufPtr units = unitsItem(block->xData(regAppAcadName)); !units.isNull())
      m_insertUnits = static_cast<KvDb::UnitsValue>(units->getInt16());
  }
  KvDbSymbolTableRecordImpl::composeForLoad(object, type, version, auditInfo);
  if (!block->extensionDictionary().isNull()) block->releaseExtensionDictionary();
  if (!m_layoutId.isNull() && kvdbCastByClassName(m_layoutId.openObject(), L"AcDbLayout").isNull())
    block->setLayoutId(KvDbObjectId());
}

// --- the table

void KvDbBlockTableImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  if (type != KvDb::kDwg) // DXF files identify the spaces by their names, which the application may have changed
    for (const Space which : {kModelSpace, kPaperSpace}) {
      const KvString name =
          which == kModelSpace ? KvDbSymUtil::blockModelSpaceName(version) : KvDbSymUtil::blockPaperSpaceName(version);
      if (space(which).isNull() || KvDbSymUtil::getSymbolName(space(which)) == name) continue;
      if (const KvDbObjectPtr rival = getIdByName(name, false).openObject(KvDb::kForWrite); !rival.isNull())
        kvThrowIfFailed(rival->erase());
      KvDbBlockTableRecordPtr(space(which).safeOpenObject(KvDb::kForWrite))->setName(name);
    }
  KvDbSymbolTableImpl::decomposeForSave(object, type, version);
}

void KvDbBlockTableImpl::updateAnonymousBlocks(KvDbBlockTable* table, bool eraseUnreferenced) {
  KvDbBlockTableImpl* impl = implOf<KvDbBlockTableImpl>(table);
  impl->dropErasedItems();
  std::vector<KvDbObjectId> unreferenced;
  for (size_t position = 0; position < impl->items().size(); ++position) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(impl->items()[position].openObject());
    if (block.isNull() || !isStarName(block->getName())) continue;
    implOf<KvDbBlockTableRecordImpl>(block)->updateAnonymousName(position);
    if (block->isAnonymous() && !block->objectId()->flags(kReferencedMark)) unreferenced.push_back(block->objectId());
  }
  impl->needSorting();
  if (!eraseUnreferenced) return;
  for (const KvDbObjectId& id : unreferenced) {
    const KvDbBlockTableRecordPtr block = id.safeOpenObject();
    if (KvDbBlockTableRecordImpl::nameToRestore(block, table).isEmpty() && block->upgradeOpen() == eOk)
      (void)block->erase(); // an overrule may refuse this
  }
}

namespace {

// Where the marker is missing or belongs to another block, a new one is created when it is needed.
template<class Marker> void claimMarker(KvDbObjectId& marker, const KvDbObjectId& block, std::set<KvDbStub*>& claimed) {
  if (marker.isNull()) return;
  if (Marker::cast(marker.openObject()).isNull() || !claimed.insert(marker).second) return marker.setNull();
  if (marker->ownerId() != block) marker->setOwnerId(block);
}

} // namespace

void KvDbBlockTableImpl::separateBlocks(KvDbBlockTable* table, KvDbAuditInfo* audit) {
  KvDbBlockTableImpl* impl = implOf<KvDbBlockTableImpl>(table);
  std::set<KvDbStub*> met{impl->space(kModelSpace), impl->space(kPaperSpace)};
  for (size_t position = 0; position < impl->items().size(); ++position)
    if (const KvDbObjectId id = impl->items()[position]; !id.isNull() && !met.insert(id).second)
      impl->replaceItem(position, KvDbObjectId());

  std::set<KvDbStub*> markers;
  for (const KvDbObjectId& id : table->ids())
    if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject()); !block.isNull()) {
      auto* blockImpl = implOf<KvDbBlockTableRecordImpl>(block);
      if (!block->isKvDbObjectIdsInFlux()) { // a copy still lists the markers of its original
        claimMarker<KvDbBlockBegin>(blockImpl->m_BlockBeginId, id, markers);
        claimMarker<KvDbBlockEnd>(blockImpl->m_BlockEndId, id, markers);
      }
      for (const auto& [which, name] : {std::pair(kModelSpace, modelSpaceStr), {kPaperSpace, paperSpaceStr}})
        if (id == impl->space(which) && spaceNamed(block->getName()) != which) blockImpl->restoreName(name);
    }

  KvDbBaseHostAppServices& host = kvdbHostOf(table->database());
  for (size_t position = 0; position < impl->items().size(); ++position) {
    const KvDbObjectId id = impl->items()[position];
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
    if (block.isNull()) continue;
    const KvString name = block->getName();
    if (table->getAt(name) == id) continue;
    auto* blockImpl = implOf<KvDbBlockTableRecordImpl>(block);
    const KvString unique = impl->numberedName(blockImpl->baseName(), position, id);
    kvdbReportRepair(audit, block, host.formatMessage(msgNameInUse, name), host.formatMessage(msgIsInvalid), unique);
    isStarName(name) ? blockImpl->restoreName(unique) : blockImpl->setKeyName(unique);
    impl->nameRestored(name, unique, id);
    id->setFlags(0, kObjectSameOnDisk);
  }
}

void KvDbBlockTableRecordImpl::updateAnonymousName(size_t position) {
  if (!isStarName(m_baseName)) return;
  if (KvString indexed; !splitName(m_baseName, indexed, KvDb::kDHL_CURRENT) && hasState(kNeedsNumber))
    m_baseName = m_baseName.left(2);
  const KvString name = m_baseName + KvString().format(L"%d", static_cast<int>(position));
  if (name != getName()) objectId()->setFlags(0, kObjectSameOnDisk);
  restoreName(name);
}

// --- block references. Their attributes are converted as separate objects.

bool KvDbBlockReferenceImpl::fitsFile(KvDb::SaveType type, KvDb::DwgVersion) const {
  const KvDbObjectId block = kvdbNeededInFile(database(), m_blockRecordId);
  if (type != KvDb::kDwg) return kvdbRefersTo(block, KvDbBlockTableRecord::desc()); // DXF files need its name
  return m_blockRecordId.isNull() || !block.isNull();
}

void KvDbBlockReferenceImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  if (annotationScales() && !kvdbIsAnnotationCompositionDisabled()) decomposeAnnotationScales();
  KvDbComplexEntityImpl::decomposeForSave(object, type, version);
  if (seqendShouldPresent()) addSeqEndIfNotPresent(); // the file may have contained none
}

void KvDbBlockReferenceImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                            KvDbAuditInfo* auditInfo) {
  KvDbComplexEntityImpl::composeForLoad(object, type, version, auditInfo);
  if (annotationScales() && !kvdbIsAnnotationCompositionDisabled()) composeAnnotationScales(object, type);
  // In a partially loaded drawing the reference may already be in the list.
  database() && database()->isPartiallyOpened() ? ensureInBlockReferences() : addToBlockReferences();
}
