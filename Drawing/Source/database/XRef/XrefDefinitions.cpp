// Creating xrefs and dependent records without loading a file.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbClassList.h"
#include "DbHostAppServices.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTableRecord.h"
#include "DbNames.h"
#include "DbSecurity.h"
#include "DbSymbolTable.h"
#include "DbTextStyleTableRecord.h"
#include "XRefMan.h"
#include "XrefSubCommand.h"

namespace {

bool isTracing(const KvDbObject* object) {
  return object && kvdbCheckXrefPreconditions(object->database(), nullptr, kNeedsNoTrace) != eOk;
}

void refuseNames(const KvString& name, std::initializer_list<KvString> reserved, KvResult refusal) {
  for (const KvString& each : reserved)
    if (name.iCompare(each) == 0) throw KvError(refusal);
}

// Creates an object of the class that is registered under the name, as an application may have replaced it.
template<class Record> KvSmartPtr<Record> newXrefDependentRecord(const KvDbBlockTableRecord* block) {
  if (!block) throw KvError(eNullObject);
  kvdbRequireForXref(block->database(), block, kNeedsXref | kNeedsDatabase);
  const KvRxClass* registered = kvdbClassByName(Record::desc()->name());
  const KvSmartPtr<Record> record = (registered ? registered : Record::desc())->create();
  KvDbSymbolTableRecordImpl::setXrefBlockId(record, block->objectId());
  return record;
}

void addNamed(const KvDbObjectId& table, KvDbSymbolTableRecord* record, const KvString& name) {
  record->setName(name);
  KvDbSymbolTablePtr(table.safeOpenObject(KvDb::kForWrite))->add(record);
}

} // namespace

KvDbBlockTableRecordPtr KvDbXRefManExt::addNewXRefDefBlock(KvDbDatabase* host, const KvString& path,
                                                           const KvString& blockName, bool overlaid,
                                                           const KvString& password, KvDbHandle handle) {
  kvdbRequireForXref(host, nullptr, kNeedsDatabase);
  if (isTracing(host)) return nullptr;
  if (blockName.isEmpty()) throw KvError(eEmptyName);
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  block->setPathName(path);
  block->setName(blockName);
  implOf<KvDbBlockTableRecordImpl>(block)->setFlag(KvDbBlockTableRecordImpl::kFromXref, true);
  block->setIsFromOverlayReference(overlaid);
  if (!password.isEmpty() && host->appServices()) host->appServices()->getPasswordCache()->add(password);

  const KvDbSymbolTablePtr table = host->getBlockTableId().safeOpenObject(KvDb::kForWrite);
  if (const KvDbObjectId id = table->getAt(block->getName()); !id.isNull()) {
    if (!KvDbBlockTableRecordPtr(id.safeOpenObject())->isFromExternalReference()) throw KvError_DuplicateRecordName(id);
    const KvDbBlockTableRecordPtr existing = id.safeOpenObject(KvDb::kForWrite);
    if (existing->xrefDatabase()) return existing;
    existing->handOverTo(block, true, true);
    return block;
  }
  KvDbObjectImpl::announceChange(table); // reactors may refuse the change before the block is added
  host->addKvDbObject(block, table->objectId(), handle);
  table->add(block);
  return block;
}

// --- dependent records

KvDbLayerTableRecordPtr KvDbXRefManExt::addNewXRefDependentLayer(const KvDbBlockTableRecord* block,
                                                                 const KvString& name) {
  if (isTracing(block)) return nullptr;
  refuseNames(name, {layerDefpointsNameStr, layerZeroNameStr}, eReservedLayer);
  const auto layer = newXrefDependentRecord<KvDbLayerTableRecord>(block);
  addNamed(block->database()->getLayerTableId(), layer, block->getName() + L"|" + name);
  return layer;
}

KvDbLinetypeTableRecordPtr KvDbXRefManExt::addNewXRefDependentLinetype(const KvDbBlockTableRecord* block,
                                                                       const KvString& name) {
  if (isTracing(block)) return nullptr;
  refuseNames(name, {linetypeContinuousNameStr, byBlockNameStr, byLayerNameStr}, eReservedLinetype);
  const auto linetype = newXrefDependentRecord<KvDbLinetypeTableRecord>(block);
  addNamed(block->database()->getLinetypeTableId(), linetype, block->getName() + L"|" + name);
  return linetype;
}

KvDbTextStyleTableRecordPtr KvDbXRefManExt::addNewXRefDependentTextStyle(const KvDbBlockTableRecord* block,
                                                                         const KvString& name) {
  if (isTracing(block)) return nullptr;
  const auto style = newXrefDependentRecord<KvDbTextStyleTableRecord>(block);
  style->setIsShapeFile(name.isEmpty());
  addNamed(block->database()->getTextStyleTableId(), style,
           name.isEmpty() ? KvString(L"SHAPE|REF") : block->getName() + L"|" + name);
  return style;
}

KvDbLayerTableRecordPtr KvDbXRefManExt::addNewXRefDependentLayer(KvDbObjectId block, const KvString& name) {
  return addNewXRefDependentLayer(KvDbBlockTableRecordPtr(block.safeOpenObject()).get(), name);
}
KvDbLinetypeTableRecordPtr KvDbXRefManExt::addNewXRefDependentLinetype(KvDbObjectId block, const KvString& name) {
  return addNewXRefDependentLinetype(KvDbBlockTableRecordPtr(block.safeOpenObject()).get(), name);
}
KvDbTextStyleTableRecordPtr KvDbXRefManExt::addNewXRefDependentTextStyle(KvDbObjectId block, const KvString& name) {
  return addNewXRefDependentTextStyle(KvDbBlockTableRecordPtr(block.safeOpenObject()).get(), name);
}

KvDbObjectId KvDbXRefManExt::getSymbolTableRecordXrefBlockId(const KvDbSymbolTableRecord* record) {
  return isTracing(record) ? KvDbObjectId() : KvDbSymbolTableRecordImpl::xRefBlockId(record);
}

// --- nested xrefs

void KvDbXRefManExt::addNestedXRefId(KvDbBlockTableRecord* block, KvDbObjectId nested) {
  kvdbRequireForXref(block->database(), block, kNeedsXref | kNeedsNoTrace);
  KvDbBlockTableRecordImpl::addNestedXrefId(block, nested);
}

void KvDbXRefManExt::getNestedXRefIds(const KvDbBlockTableRecord* block, KvDbObjectIdArray& ids) {
  kvdbRequireForXref(block->database(), block, kNeedsXref | kNeedsNoTrace);
  KvDbObjectIdArray listed;
  KvDbBlockTableRecordImpl::getNestedXrefIds(block, listed);
  for (const KvDbObjectId& id : listed)
    if (!id.isErased()) ids.append(id);
}

void KvDbXRefMan::setOverlaid(KvDbBlockTableRecord* block, bool overlaid) {
  kvdbRequireForXref(block->database(), block, kNeedsXref | kNeedsNoTrace);
  if (block->isFromOverlayReference() != overlaid) block->setIsFromOverlayReference(overlaid);
}
