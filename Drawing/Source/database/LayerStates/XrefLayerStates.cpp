#include "XrefLayerStates.h"

#include "Cloning/CloneSteps.h"
#include "DbDictionary.h"
#include "DbDrawingLayers.h"
#include "DbLayerState.h"
#include "DbLayerStateManagerImpl.h"
#include "DbSymUtl.h"
#include "DbSymbolTableRecord.h"
#include "DbXrecord.h"
#include "LayerStateData.h"
#include "ResBuf.h"
#include "Tables/DbSymbolTableRecordImpl.h"

namespace {

KvDbDictionaryPtr statesOf(KvDbDatabase* database) {
  return KvDbDictionary::cast(KvDbLayerState::dictionaryId(database).openObject());
}

template<class Visit> void forEachState(KvDbDatabase* database, Visit visit) {
  if (const KvDbDictionaryPtr states = statesOf(database); !states.isNull())
    for (const KvDbDictionaryIterator& entry : *states)
      if (!KvDbXrecord::cast(entry.getObject()).isNull()) visit(entry.name(), entry.objectId());
}

KvDbObjectId copyOf(KvDbIdMapping& idMap, const KvDbObjectId& id) {
  KvDbIdPair pair(id);
  return !id.isNull() && idMap.lookup(pair) ? pair.value() : KvDbObjectId();
}

} // namespace

// --- loading

void kvdbCloneLinetypesOfLayerStates(KvDbIdMapping& idMap) {
  const KvDbObjectId linetypes = idMap.origDb()->getLinetypeTableId();
  forEachState(idMap.origDb(), [&](const KvString&, const KvDbObjectId& id) {
    KvLayerStateData data;
    data.readFrom(id);
    for (const KvLayerStateEntry& entry : data.layers)
      if (const KvDbObjectId linetype = entry.linetype.findIn(linetypes); copyOf(idMap, linetype).isNull())
        kvdbWblockCloneDependency(linetype, idMap);
  });
}

void kvdbCopyXrefLayerStates(KvDbIdMapping& idMap) {
  KvDbDatabase *const reference = idMap.origDb(), *const host = idMap.destDb();
  const KvDbObjectId block = idMap.insertingXrefBlockId();
  forEachState(reference, [&](const KvString& name, const KvDbObjectId& id) {
    const KvString copiedName = KvDbSymUtil::getSymbolName(block) + L"__" + name;
    if (KvDbLayerState::has(host, copiedName)) return;
    KvLayerStateData data;
    data.readFrom(id);
    data.currentLayer.empty();
    std::erase_if(data.layers, [&](KvLayerStateEntry& entry) {
      const KvDbObjectId layer = copyOf(idMap, entry.layer.findIn(reference->getLayerTableId()));
      const KvDbObjectId linetype = copyOf(idMap, entry.linetype.findIn(reference->getLinetypeTableId()));
      const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(layer.openObject());
      entry.layer = {layer, KvString()};
      entry.linetype = {linetype, KvString()};
      if (linetype.isNull()) entry.values &= ~KvUInt32(KvLayerStateEntry::kLinetype);
      // Layer "0", for example, is that of the host drawing.
      return record.isNull() || KvDbSymbolTableRecordImpl::xRefBlockId(record) != block;
    });
    const KvDbXrecordPtr copy = kvdbCreateLayerState(host, copiedName);
    data.writeTo(copy);
    KvDbDrawingLayers::of(host).xrefStates[copy->objectId()] = block;
  });
}

// --- removing

void kvdbEraseXrefLayerStates(KvDbDatabase* host, const KvDbObjectId& block) {
  for (const auto& [state, itsBlock] : KvDbDrawingLayers::of(host).xrefStates)
    if (!state.isErased() && (block.isNull() || itsBlock == block))
      kvThrowIfFailed(state.safeOpenObject(KvDb::kForWrite)->erase());
}

// --- binding

void kvdbCloneLayerStates(KvDbIdMapping& idMap) {
  KvDbDatabase *const source = idMap.origDb(), *const destination = idMap.destDb();
  const KvDbDictionaryPtr states = statesOf(source);
  if (states.isNull()) return;
  const KvDbObjectId counterpart = KvDbLayerState::dictionaryId(destination, true);
  kvdbAssignCounterpart(idMap, states->ownerId(), counterpart->ownerId());
  kvdbAssignCounterpart(idMap, states->objectId(), counterpart);
  for (const KvDbDictionaryIterator& entry : *states) kvdbWblockCloneDependency(entry.objectId(), idMap);
}

void kvdbRenameLayersOfClonedStates(KvDbIdMapping& idMap) {
  const KvDbDatabase* const source = idMap.origDb();
  const auto rename = [&](KvResBuf* item, const KvDbObjectId& table) {
    const KvDbObjectId copy = copyOf(idMap, KvRecordRef{KvDbObjectId(), item->getString()}.findIn(table));
    if (!copy.isNull()) item->setString(KvDbSymUtil::getSymbolName(copy));
  };
  forEachState(idMap.origDb(), [&](const KvString&, const KvDbObjectId& id) {
    KvDbIdPair pair(id);
    if (!idMap.lookup(pair) || !pair.isCloned()) return; // the host drawing has a state of that name
    const KvDbXrecordPtr copy = pair.value().safeOpenObject(KvDb::kForWrite);
    const KvResBufPtr items = copy->rbChain();
    for (KvResBuf* item = items; item; item = item->next())
      if (item->restype() == 8 || item->restype() == 302)
        rename(item, source->getLayerTableId());
      else if (item->restype() == 6)
        rename(item, source->getLinetypeTableId());
    kvThrowIfFailed(copy->setFromRbChain(items));
  });
}
