/*
 * Keeps layer states as xrecords in a dictionary below the extension dictionary of the layer
 * table. Saving, restoring, removing and renaming go through the manager of the database, whose
 * failures become exceptions, while the mask, the description and the list of layers are changed
 * directly in the items of the record. The code relies on header items standing before the first
 * layer item. A state that came from an xref is replaced by a copy before it is changed, so code
 * that writes must use the id from kvdbLayerStateIdForChange and not one that was looked up
 * earlier.
 */
#include "DbLayerState.h"

#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDrawingLayers.h"
#include "DbLayerStateManagerImpl.h"
#include "DbLayerTableRecord.h"
#include "DbViewTable.h"
#include "DbXrecDxfFiler.h"
#include "Dictionaries/ObjectXrecords.h"
#include "LayerStateData.h"
#include "Objects/ReferenceCheck.h"
#include "Undo/AllOrNothing.h"
#include <set>
#include <unordered_set>

namespace {

constexpr KvChar kDictionaryKey[] = L"ACAD_LAYERSTATES";
enum HeaderCode : int { kMaskCode = 91, kDescriptionCode = 301, kViewportCode = 290 };

KvDbLayerStateManager* managerOf(const KvDbDatabase* database) {
  return database ? database->getLayerStateManager() : throw KvError(eNoDatabase);
}

// Turns a name that was not found into an exception, so that the callers need not test the id.
KvDbObjectId checked(const KvDbObjectId& state) { return state.isNull() ? throw KvError_InvalidKey() : state; }

// DXF files contain a long description in pieces.
KvResBufPtr headerItem(const KvDbDatabase* database, const KvString& name, HeaderCode code) {
  const KvDbXrecordPtr state = checked(kvdbLayerStateId(database, name)).safeOpenObject();
  KvResBufPtr found;
  for (const KvDbXrecordIterator& item : *state) {
    // Behind the first layer the same codes could belong to the values of a layer.
    if (KvLayerStateData::isLayer(item.curRestype())) break;
    if (item.curRestype() != code) continue;
    if (found.isNull())
      found = item.getCurResbuf();
    else if (code == kDescriptionCode)
      found->setString(found->getString() + item.getCurResbuf()->getString());
  }
  // An item that is missing is an error here, not an empty value.
  return found.isNull() ? throw KvError(eInvalidResBuf) : found;
}

// The mask becomes the first item if it is missing; other items follow those that precede the layers.
void setHeaderItem(KvDbDatabase* database, const KvString& name, const KvResBufPtr& item) {
  kvdbCheckXrecordItems(item);
  const KvDbXrecordPtr state = checked(kvdbLayerStateIdForChange(database, name)).safeOpenObject(KvDb::kForWrite);
  // This has to come before the items are read, otherwise a change by a reactor would be
  // overwritten.
  KvDbObjectImpl::announceChange(state); // reactors may change the items
  KvResBufPtr first = state->rbChain(), last;
  KvResBufPtr next = first;
  // Stops at the item to be replaced, at the first layer or at the end. The last item that was
  // passed is remembered as the place to insert.
  while (!next.isNull() && !KvLayerStateData::isLayer(next->restype()) && next->restype() != item->restype()) {
    last = next;
    next = next->next();
  }
  if (!next.isNull() && next->restype() == item->restype()) {
    // The first item takes the new value and those with the same code right behind it are dropped.
    // Otherwise headerItem would append the remaining pieces of a former long description to the
    // new one.
    next->copyFrom(item);
    while (!next->next().isNull() && next->next()->restype() == item->restype()) next->setNext(next->next()->next());
  } else if (last.isNull() || item->restype() == kMaskCode) {
    if (!first.isNull()) item->setNext(first);
    first = item;
  } else {
    // The loop ended at the first layer or at the end, so the new item becomes the last one of the
    // header.
    last->insert(item);
  }
  kvThrowIfFailed(state->setFromRbChain(first));
}

} // namespace

// --- storage

KvDbObjectId KvDbLayerState::dictionaryId(KvDbDatabase* database, bool create) {
  if (!database) return KvDbObjectId();
  const KvDbObjectPtr table = database->getLayerTableId().safeOpenObject();
  KvDbDictionaryPtr extension = KvDbDictionary::cast(table->extensionDictionary().openObject());
  const KvDbObjectId existing = extension.isNull() ? KvDbObjectId() : extension->getAt(kDictionaryKey);
  // Without create the result may be null or the id of an erased dictionary. With create an erased
  // dictionary is replaced by a new one.
  if (!create || !existing.isErased()) return existing;
  // Ends the read access, because the extension dictionary is opened for writing below.
  extension.release();
  kvThrowIfFailed(table->upgradeOpen());
  table->createExtensionDictionary();
  return KvDbDictionaryPtr(table->extensionDictionary().safeOpenObject(KvDb::kForWrite))
      ->setAt(kDictionaryKey, KvDbDictionary::createObject());
}

KvDbObjectId kvdbLayerStateId(const KvDbDatabase* database, const KvString& name) {
  // The cast is harmless because nothing is created without the second argument.
  const KvDbDictionaryPtr states =
      KvDbDictionary::cast(KvDbLayerState::dictionaryId(const_cast<KvDbDatabase*>(database)).openObject());
  const KvDbObjectId id = states.isNull() ? KvDbObjectId() : states->getAt(name);
  // An entry that is not an xrecord, or cannot be opened, counts as missing.
  return KvDbXrecord::cast(id.openObject()).isNull() ? KvDbObjectId() : id;
}

// Returns the id of a state that may be changed, or null if there is none. The copy made for the
// state of an xref has a new id that is not in xrefStates, so a second call returns it as it is.
KvDbObjectId kvdbLayerStateIdForChange(KvDbDatabase* database, const KvString& name) {
  const KvDbObjectId id = kvdbLayerStateId(database, name);
  if (id.isNull() || !KvDbDrawingLayers::of(database).xrefStates.contains(id)) return id;
  // The items must be fetched before the entry is replaced, since that erases the record they come
  // from.
  const KvResBufPtr items = KvDbXrecordPtr(id.safeOpenObject())->rbChain();
  const KvDbXrecordPtr own = KvDbXrecord::createObject();
  KvDbDictionaryPtr(KvDbLayerState::dictionaryId(database).safeOpenObject(KvDb::kForWrite))
      ->setAt(name, own); // erases the former state
  own->setMergeStyle(KvDb::kDrcIgnore);
  kvThrowIfFailed(own->setFromRbChain(items));
  return own->objectId();
}

KvDbXrecordPtr kvdbCreateLayerState(KvDbDatabase* database, const KvString& name) {
  // Called for its effect alone: if the name belongs to the state of an xref, the drawing's own
  // copy takes its place before the record is opened for writing.
  kvdbLayerStateIdForChange(database, name);
  KvDbLayerState::dictionaryId(database, true); // copies of drawings choose its entries themselves
  const KvDbObjectPtr table = database->getLayerTableId().safeOpenObject(KvDb::kForWrite);
  KvArray<KvString> path;
  path.append(kDictionaryKey);
  path.append(name);
  return KvDbXrecord::open(table, path, KvDb::kForWrite);
}

KvResult kvdbEraseLayerState(const KvDbObjectId& state) {
  const KvDbObjectId states = KvDbLayerState::dictionaryId(state.database());
  const KvResult result = kvdbEraseOwned(states, state);
  // The entry is removed only after the state was erased, so a state that cannot be erased keeps
  // its name.
  if (result == eOk) KvDbDictionaryPtr(states.safeOpenObject(KvDb::kForWrite))->remove(state);
  return result;
}

void kvdbRenameLayerStatesInViews(KvDbDatabase* database, const KvLayerStateNames& newNames) {
  if (newNames.empty()) return;
  const KvDbSymbolTablePtr table = database->getViewTableId().safeOpenObject();
  for (const KvDbViewTableRecordPtr view : table->records()) {
    // Each view is looked up once by its former name, so that exchanging two names works: A
    // becomes B and B becomes A. Only views that are affected are opened for writing.
    const auto renamed = view.isNull() ? newNames.end() : newNames.find(view->getLayerState());
    if (renamed == newNames.end()) continue;
    kvThrowIfFailed(view->upgradeOpen());
    view->setLayerState(renamed->second);
  }
}

// Tests just the name. Unlike kvdbLayerStateId it does not check that the entry is an xrecord.
bool KvDbLayerState::has(KvDbDatabase* database, const KvString& name) {
  const KvDbDictionaryPtr states = KvDbDictionary::cast(dictionaryId(database).openObject());
  return !states.isNull() && states->has(name);
}

// --- through the manager

void KvDbLayerState::save(KvDbDatabase* database, const KvString& name, int mask, const KvDbObjectId& viewport) {
  kvThrowIfFailed(
      managerOf(database)->saveLayerState(name, static_cast<KvDbLayerStateManager::LayerStateMask>(mask), viewport));
}
void KvDbLayerState::restore(KvDbDatabase* database, const KvString& name, int restoreFlags, int mask,
                             const KvDbObjectId& viewport) {
  const auto wanted = static_cast<KvDbLayerStateManager::LayerStateMask>(mask);
  kvThrowIfFailed(managerOf(database)->restoreLayerState(name, viewport, restoreFlags, &wanted));
}
void KvDbLayerState::remove(KvDbDatabase* database, const KvString& name) {
  kvThrowIfFailed(managerOf(database)->deleteLayerState(name));
}
void KvDbLayerState::rename(KvDbDatabase* database, const KvString& oldName, const KvString& newName) {
  kvThrowIfFailed(managerOf(database)->renameLayerState(oldName, newName));
}

// --- mask and description

void KvDbLayerState::setMask(KvDbDatabase* database, const KvString& name, int mask) {
  setHeaderItem(database, name, KvResBuf::newRb(kMaskCode, KvInt32(mask)));
}
int KvDbLayerState::mask(KvDbDatabase* database, const KvString& name) {
  return headerItem(database, name, kMaskCode)->getInt32();
}
void KvDbLayerState::setDescription(KvDbDatabase* database, const KvString& name, const KvString& description) {
  setHeaderItem(database, name, KvResBuf::newRb(kDescriptionCode, description));
}
KvString KvDbLayerState::description(KvDbDatabase* database, const KvString& name) {
  return headerItem(database, name, kDescriptionCode)->getString();
}
// A state without this item causes an exception, as for the mask, and does not count as false.
bool KvDbLayerState::hasViewportData(KvDbDatabase* database, const KvString& name) {
  return headerItem(database, name, kViewportCode)->getBool();
}

// --- the layers of a state

KvResult KvDbLayerState::addLayerStateLayers(const KvString& name, const KvDbObjectIdArray& ids) {
  if (ids.isEmpty()) return eOk;
  // The first id decides which drawing is meant, and layers from any other one are refused.
  KvDbDatabase* const database = ids[0].database();
  const KvDbObjectId record = kvdbLayerStateId(database, name);
  if (record.isNull()) return eUnknownState;
  KvLayerStateData data;
  data.readFrom(record);
  // Only the names of the present layers are needed. The list is emptied below so that it holds
  // just the new entries and the present ones are not written twice.
  std::set<KvString> listed;
  for (const KvLayerStateEntry& entry : data.layers) listed.insert(entry.layer.name());
  data.layers.clear();
  for (const KvDbObjectId& id : ids) {
    const KvDbObjectPtr object = id.openObject();
    if (object.isNull()) continue;
    const KvDbLayerTableRecordPtr layer(object);
    // Nothing has been written up to here, so the state is unchanged after this error.
    if (layer->database() != database) return eDifferentDatabase;
    // The set also catches layers that are given twice. If the state has Walls and the ids stand
    // for Walls, Doors and Doors, one entry for Doors is added.
    if (listed.insert(layer->getName()).second) data.layers.emplace_back(layer.get(), nullptr);
  }
  // The id is determined again, because the state of an xref is replaced here and the former
  // record is then erased.
  const KvDbXrecordPtr state = kvdbLayerStateIdForChange(database, name).safeOpenObject(KvDb::kForWrite);
  KvDbXrecDxfFiler filer(state, database);
  for (const KvLayerStateEntry& entry : data.layers) entry.write(&filer);
  return filer.push();
}

// Removes only the items of these layers, so that values that this library does not use remain.
KvResult KvDbLayerState::removeLayerStateLayers(KvDbDatabase* database, const KvString& name,
                                                const KvArray<KvString>& layers) {
  if (layers.isEmpty()) return eOk;
  const KvDbObjectId record = kvdbLayerStateIdForChange(database, name);
  if (record.isNull()) return eUnknownState;
  const std::set<KvString> removed(layers.begin(), layers.end());
  const KvDbXrecordPtr state = record.safeOpenObject(KvDb::kForWrite);
  // An extra item in front of the chain lets the first real item be removed like the others. It is
  // not stored.
  const KvResBufPtr start = KvResBuf::newRb(0);
  if (const KvResBufPtr items = state->rbChain(); !items.isNull()) start->setNext(items);
  KvResBufPtr kept = start; // the last item that remains
  while (!kept->next().isNull()) {
    KvResBufPtr end = kept->next();
    // Items before the first layer are kept as they are.
    if (!KvLayerStateData::isLayer(end->restype())) {
      kept = end;
      continue;
    }
    // Several layer items in a row belong to the same layer, and the last of them decides the
    // name. It is given either as text with code 8 or by the id of the layer.
    KvString layer;
    for (; !end.isNull() && KvLayerStateData::isLayer(end->restype()); end = end->next())
      layer = end->restype() == 8 ? end->getString() : KvRecordRef{end->getObjectId(database), {}}.name();
    // Moves to the last of the layer items. The loop after it goes on over the values of the
    // layer, so that at its end `last` is the final item of the group and `end` the next layer or
    // null.
    KvResBufPtr last = kept;
    while (last->next() != end) last = last->next();
    while (!end.isNull() && !KvLayerStateData::isLayer(end->restype())) {
      last = end;
      end = end->next();
    }
    // To remove the group, the item before it is linked to the next layer. In H, L1, v1, L2, v2
    // without L1, H is followed by L2, and `kept` stays at H so that L2 is examined next.
    if (removed.contains(layer))
      kept->setNext(end);
    else
      kept = last;
  }
  return state->setFromRbChain(start->next());
}

// Stores the current layers under the name, but with the properties in the mask set to one value
// for the given layers and to another for the rest. The layers in the drawing are not changed by
// this.
KvResult KvDbLayerState::saveGroup(KvDbDatabase* database, const KvString& name, const KvDbObjectIdArray& layers,
                                   int mask, int listed, int others) {
  if (!database) return eNoDatabase;
  if (!kvdbIsLayerStateName(name)) return eInvalidInput;
  const std::unordered_set<KvDbStub*> isListed(layers.begin(), layers.end());
  KvLayerStateData data;
  data.capture(database, mask, nullptr);
  for (KvLayerStateEntry& entry : data.layers) {
    const int wanted = isListed.contains(entry.layer.id) ? listed : others;
    // Bits outside the mask keep the captured value. With mask 3, flags 5 and wanted 2 the result
    // is 4 + 2 = 6.
    entry.flags = (entry.flags & ~static_cast<KvUInt32>(mask)) | static_cast<KvUInt32>(mask & wanted);
  }
  // Creating the record may already replace a former state, so it belongs in the same step as
  // writing the data.
  kvdbAllOrNothing(database, [&] { data.writeTo(kvdbCreateLayerState(database, name)); });
  return eOk;
}
