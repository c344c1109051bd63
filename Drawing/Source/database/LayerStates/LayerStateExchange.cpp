// Layer states in files of their own, and from other drawings.
#include "Cloning/CloneSteps.h"
#include "Cloning/DbIdMappingImpl.h"
#include "DbDxfFiler.h"
#include "DbIOModule.h"
#include "DbLayerState.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"
#include "DbLayerStateManagerImpl.h"
#include "DbXrecord.h"
#include "LayerStateData.h"
#include "Undo/AllOrNothing.h"
#include "XRef/XrefSteps.h"

using State = KvDbLayerState;

// Throws instead of returning null, and importState() uses the filer it gets without testing for
// null.
KvSmartPtr<KvDbDxfFiler> KvDbIOModule::layerStateReader(KvDbDatabase*, KvStreamBuf*) { throw KvError(eNotImplemented); }
// Throws instead of returning null, in the same way as the reader. exportData() calls it before it
// writes anything to the stream.
KvSmartPtr<KvDbDxfFiler> KvDbIOModule::layerStateWriter(KvDbDatabase*, KvStreamBuf*) { throw KvError(eNotImplemented); }

namespace {

// These two texts open a file, in this order, before the name of the state. importState() compares
// them exactly.
constexpr KvChar kFileStart[] = L"LAYERSTATEDICTIONARY", kStateStart[] = L"LAYERSTATE";

// Makes several changes to the database, so both callers run it inside kvdbAllOrNothing().
void replaceState(KvDbDatabase* database, const KvString& name, const KvLayerStateData& data) {
  data.addMissingLayers(database);
  data.writeTo(kvdbCreateLayerState(database, name));
}

// Checks the start of the file and the name before it touches the drawing. `name` is filled as
// soon as it has been read, so it can be set although the call returns eInvalidInput. `result` is
// set only after the name has been accepted.
KvResult importState(KvDbDatabase* database, KvStreamBuf* stream, KvString& name, State::ImportResult& result) {
  if (!database) return eNoDatabase;
  const KvSmartPtr<KvDbIOModule> module = kvdbIOModule();
  const KvSmartPtr<KvDbDxfFiler> filer = module->layerStateReader(database, stream);
  // Looks at the type of the group before reading, so a number where a text belongs ends in
  // eBadTypedData. The code of the group itself is not compared.
  const auto nextText = [&](KvString& text) {
    if (filer->atEOF() || KvDxfCode::_getType(filer->nextItem()) != KvDxfCode::String) return false;
    text = filer->rdString();
    return true;
  };
  KvString start;
  if (!nextText(start) || start != kFileStart || !nextText(start) || start != kStateStart || !nextText(name))
    return eBadTypedData;
  if (!kvdbIsLayerStateName(name)) return eInvalidInput;
  // Set before the test, because an existing state is no error: the call returns eOk, the drawing
  // stays as it is, and the rest of the stream is not read.
  result = State::kImportSkippedExisting;
  if (State::has(database, name)) return eOk;
  KvLayerStateData data;
  // All data is read before the first change, so an error in the file cannot leave a half-imported
  // state.
  data.read(filer);
  kvdbAllOrNothing(database, [&] { replaceState(database, name, data); });
  result = State::kImportDone;
  return eOk;
}

// Linetypes of xrefs come with their xref.
void copyMissingStyles(KvDbDatabase* source, KvDbDatabase* destination) {
  // The counterparts of the standard objects and of the plot style dictionary enter the map before
  // anything is cloned. The ids are translated last, when the map also holds the objects that were
  // cloned later than the ones that refer to them.
  const KvDbIdMappingImplPtr idMap = KvDbIdMappingImpl::createObject(source, destination, KvDb::kDcInserting);
  kvdbAssignStandardIds(*idMap);
  const KvDbDictionaryGetter plotStyles = &KvDbDatabase::getPlotStyleNameDictionaryId;
  if (const KvDbObjectId original = (source->*plotStyles)(false); !original.isErased())
    kvdbAssignCounterpart(*idMap, original, (destination->*plotStyles)(true));
  const KvDbObjectPtr linetypes = destination->getLinetypeTableId().safeOpenObject();
  kvdbCloneInOrder(*idMap, [&] {
    for (const KvDbSymbolTableRecordPtr linetype :
         KvDbSymbolTablePtr(source->getLinetypeTableId().safeOpenObject())->records())
      if (!linetype.isNull() && !linetype->isDependent()) linetype->wblockClone(*idMap, linetypes, true);
    kvdbWblockCloneDictionaryEntries(*idMap, plotStyles);
  });
  kvdbTranslateClonedIds(*idMap);
}

} // namespace

// --- files

void State::exportData(KvDbDatabase* database, const KvString& name, KvStreamBuf* stream) {
  // Finding and reading the state comes before the writer is created, so an unknown name throws
  // while the stream is still untouched.
  const KvDbObjectId record = kvdbLayerStateId(database, name);
  if (record.isNull()) throw KvError_InvalidKey();
  KvLayerStateData data;
  data.readFrom(record);
  const KvSmartPtr<KvDbIOModule> module = kvdbIOModule();
  const KvSmartPtr<KvDbDxfFiler> filer = module->layerStateWriter(database, stream);
  filer->wrString(0, kFileStart);
  filer->wrString(0, kStateStart);
  filer->wrString(1, name);
  data.write(filer);
  filer->seek(0, KvDb::kSeekFromStart); // reports errors of the stream
}

State::ImportResult State::importData(KvDbDatabase* database, KvStreamBuf* stream, KvString* name) {
  KvString found;
  ImportResult result = kImportDone;
  kvThrowIfFailed(importState(database, stream, found, result));
  // Reached only without an error, but also when an existing state was skipped. The result tells
  // the two cases apart.
  if (name) *name = found;
  return result;
}

KvResult KvDbLayerStateManager::exportLayerState(const KvString& name, KvStreamBuf* stream) const {
  return kvdbResultOf([&] { State::exportData(getDatabase(), name, stream); });
}
KvResult KvDbLayerStateManager::importLayerState(KvStreamBuf* stream) {
  KvString name;
  return importLayerState(stream, name);
}
KvResult KvDbLayerStateManager::importLayerState(KvStreamBuf* stream, KvString& name) {
  State::ImportResult result;
  return importState(getDatabase(), stream, name, result);
}

// --- other drawings

KvResult KvDbLayerStateManager::importLayerStateFromDb(const KvString& name, KvDbDatabase* source) {
  const KvDbDatabasePtr database(getDatabase()), keptSource(source); // reactors may release them
  if (database.isNull() || !source) return eNoDatabase;
  if (!kvdbIsLayerStateName(name)) return eInvalidInput;
  const auto copy = [&] {
    const KvDbObjectId record = kvdbLayerStateId(source, name);
    if (record.isNull()) throw KvError_InvalidKey();
    // Tested after the lookup, so copying a state that does not exist fails within one drawing
    // too.
    if (source == database) return;
    KvLayerStateData data;
    data.readFrom(record);
    // The ids belong to the source drawing and mean nothing in the destination. Only the names are
    // kept.
    for (KvLayerStateEntry& entry : data.layers)
      for (KvRecordRef* reference : {&entry.layer, &entry.linetype}) *reference = {KvDbObjectId(), reference->name()};
    // Unlike an import from a stream, this replaces a state with the same name. The deletion is in
    // the same step as the writing, so a failure afterwards also brings back the former state.
    kvdbAllOrNothing(database, [&] {
      copyMissingStyles(source, database);
      if (State::has(database, name)) kvThrowIfFailed(m_pImpl->deleteState(name));
      replaceState(database, name, data);
    });
  };
  return kvdbResultOf([&] { kvdbWithOwnXrefSymbols(source, database, copy); });
}
