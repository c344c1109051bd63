/*
 * Carries layer states from one drawing to another. When an xref is loaded, its own states are
 * copied to the host, with layers and linetypes translated through the id mapping, and each copy
 * is noted in `xrefStates` with the block it comes from. Renaming and erasing go by that map,
 * which also keeps such copies from being cloned into further drawings. For copied drawings and
 * bound xrefs the xrecords themselves are cloned; after binding, names in their items and in the
 * views are adjusted.
 */
#include "XrefLayerStates.h"

#include "Cloning/CloneSteps.h"
#include "Cloning/DbIdMappingImpl.h"
#include "DbDictionary.h"
#include "DbDrawingLayers.h"
#include "DbLayerState.h"
#include "DbLayerStateManagerImpl.h"
#include "DbSymUtl.h"
#include "DbSymbolTableRecord.h"
#include "DbXrecord.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Host/HostReports.h"
#include "LayerStateData.h"
#include "ResBuf.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "Variables/StoredVariables.h"

namespace {

KvDbDictionaryPtr statesOf(KvDbDatabase* database) {
  return KvDbDictionary::cast(KvDbLayerState::dictionaryId(database).openObject());
}

// Without the states that come from xrefs, since these come with their xref to other drawings, too.
template<class Visit> void forEachOwnState(KvDbDatabase* database, Visit visit) {
  const auto& xrefStates = KvDbDrawingLayers::of(database).xrefStates;
  if (const KvDbDictionaryPtr states = statesOf(database); !states.isNull())
    for (const KvDbDictionaryIterator& entry : *states)
      if (!KvDbXrecord::cast(entry.getObject()).isNull() && !xrefStates.contains(entry.objectId()))
        visit(entry.name(), entry.objectId());
}

// A damaged state must not prevent loading the xref.
bool isReadable(const KvDbObjectId& state, KvLayerStateData& data) {
  return kvdbResultOf([&] { data.readFrom(state); }) == eOk;
}

} // namespace

// --- loading

void kvdbCloneLinetypesOfLayerStates(KvDbIdMapping& idMap) {
  const KvDbObjectId linetypes = idMap.origDb()->getLinetypeTableId();
  forEachOwnState(idMap.origDb(), [&](const KvString&, const KvDbObjectId& id) {
    KvLayerStateData data;
    if (!isReadable(id, data)) return;
    for (const KvLayerStateEntry& entry : data.layers) {
      const KvDbSymbolTableRecordPtr linetype = entry.linetype.findIn(linetypes).openObject();
      if (!linetype.isNull() && !linetype->isDependent()) kvdbWblockCloneDependency(linetype->objectId(), idMap);
    }
  });
}

// With an empty state name the result is the bare prefix, such as "Site__", which
// kvdbRenameXrefLayerStates() compares with.
static KvString nameInHost(const KvString& xref, const KvString& state) { return xref + L"__" + state; }

void kvdbCopyXrefLayerStates(KvDbIdMapping& idMap) {
  KvDbDatabase *const reference = idMap.origDb(), *const host = idMap.destDb();
  const KvDbObjectId block = idMap.insertingXrefBlockId();
  forEachOwnState(reference, [&](const KvString& name, const KvDbObjectId& id) {
    const KvString copiedName = nameInHost(KvDbSymUtil::getSymbolName(block), name);
    KvLayerStateData data;
    if (KvDbLayerState::has(host, copiedName)) return;
    if (!isReadable(id, data)) return kvdbWarn(eBadTypedData, id);
    data.currentLayer.empty();
    // The predicate also rewrites each entry, from records of the reference to their counterparts
    // in the host. An entry is dropped if its layer has no counterpart, or one that does not
    // belong to this xref.
    std::erase_if(data.layers, [&](KvLayerStateEntry& entry) {
      const KvDbObjectId layer = kvdbPairOf(idMap, entry.layer.findIn(reference->getLayerTableId())).value();
      const KvDbObjectId linetype = kvdbPairOf(idMap, entry.linetype.findIn(reference->getLinetypeTableId())).value();
      const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(layer.openObject());
      entry.layer = {layer, KvString()};
      entry.linetype = {linetype, KvString()};
      // Without a counterpart there is no linetype to restore, so only this bit is cleared and the
      // other properties of the layer stay in the state.
      if (linetype.isNull()) entry.values &= ~KvUInt32(KvLayerStateEntry::kLinetype);
      // Layer "0", for example, is that of the host drawing.
      return record.isNull() || KvDbSymbolTableRecordImpl::xRefBlockId(record) != block;
    });
    const KvDbXrecordPtr copy = kvdbCreateLayerState(host, copiedName);
    data.writeTo(copy);
    // Without this note the copy would pass for a state of the host itself, and neither renaming
    // nor erasing would find it.
    KvDbDrawingLayers::of(host).xrefStates[copy->objectId()] = block;
  });
}

// The block must already have its new name, because `present` is read from it. If "Site" has
// become "Plan", the prefix "Site__" is cut from "Site__Night" and the state becomes
// "Plan__Night".
void kvdbRenameXrefLayerStates(const KvDbObjectId& block, const KvString& formerName) {
  const KvString former = nameInHost(formerName, KvString()), present = KvDbSymUtil::getSymbolName(block);
  KvLayerStateNames newNames;
  for (const auto& [state, itsBlock] : KvDbDrawingLayers::of(block.database()).xrefStates) {
    if (state.isErased() || itsBlock != block) continue;
    const KvDbDictionaryPtr states = state->ownerId().safeOpenObject(KvDb::kForWrite);
    const KvString name = states->nameAt(state);
    if (name.left(former.getLength()).iCompare(former) != 0) continue;
    const KvString renamed = nameInHost(present, name.mid(former.getLength()));
    // Only names that were really changed are collected, so that views do not get the name of a
    // state that does not exist.
    if (states->setName(name, renamed)) newNames[name] = renamed;
  }
  kvdbRenameLayerStatesInViews(block.database(), newNames);
}

// --- removing

void kvdbEraseXrefLayerStates(KvDbDatabase* host, const KvDbObjectId& block) {
  for (const auto& [state, itsBlock] : KvDbDrawingLayers::of(host).xrefStates)
    if (!state.isErased() && (block.isNull() || itsBlock == block)) kvThrowIfFailed(kvdbEraseLayerState(state));
}

// --- copying drawings

void kvdbPairLayerStates(KvDbIdMapping& idMap) {
  const KvDbDictionaryPtr states = statesOf(idMap.origDb());
  if (states.isNull()) return;
  const KvDbObjectId counterpart = KvDbLayerState::dictionaryId(idMap.destDb(), true);
  // The owner and the dictionary are both paired, so that references to them in cloned objects
  // lead to those of the destination.
  kvdbAssignCounterpart(idMap, states->ownerId(), counterpart->ownerId());
  kvdbAssignCounterpart(idMap, states->objectId(), counterpart);
}

void kvdbCloneLayerStates(KvDbIdMapping& idMap) {
  forEachOwnState(idMap.origDb(),
                  [&](const KvString&, const KvDbObjectId& id) { kvdbWblockCloneDependency(id, idMap); });
}

void kvdbRenameBoundLayerStates(KvDbIdMapping& idMap, const KvString& xref) {
  const KvDbDatabase* const source = idMap.origDb();
  KvLayerStateNames newNames;
  const auto rename = [&](KvResBuf* item, const KvDbObjectId& table) {
    // The text is looked up as a name in the table of the source; a name without a copy stays as
    // it is.
    const KvDbObjectId copy = kvdbPairOf(idMap, KvRecordRef{KvDbObjectId(), item->getString()}.findIn(table)).value();
    if (!copy.isNull()) item->setString(KvDbSymUtil::getSymbolName(copy));
  };
  forEachOwnState(idMap.origDb(), [&](const KvString& name, const KvDbObjectId& id) {
    const KvDbIdPair pair = kvdbPairOf(idMap, id);
    const KvString former = nameInHost(xref, name);
    // If the host still has a state under the former name, views go on using that one.
    if (!pair.value().isNull() && !KvDbLayerState::has(idMap.destDb(), former)) // the user may have changed it
      newNames[former] = kvdbNameOfNamedObject(pair.value());
    if (!pair.isCloned()) return; // the host drawing has a state of that name
    const KvDbXrecordPtr copy = pair.value().safeOpenObject(KvDb::kForWrite);
    const KvResBufPtr items = kvdbReadableItems(copy);
    // The items are changed within the chain, which is then written back as a whole, so the others
    // keep their value and place.
    for (KvResBuf* item = items; item; item = item->next())
      if (item->restype() == 8 || item->restype() == 302)
        rename(item, source->getLayerTableId());
      else if (item->restype() == 6)
        rename(item, source->getLinetypeTableId());
    kvThrowIfFailed(copy->setFromRbChain(items));
  });
  kvdbRenameLayerStatesInViews(idMap.destDb(), newNames);
}
