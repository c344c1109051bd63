/*
 * Saves, restores, renames and deletes the named layer states of a drawing, answers queries about
 * them and informs reactors. KvDbDrawingLayers creates the manager on first use; the manager
 * points back to a database that it does not own. States are found by name, and their content is
 * left to KvLayerStateData and KvDbLayerState. The four changing operations work inside
 * kvdbAllOrNothing and notify reactors of the outcome afterwards, holding back an exception from
 * that step until the end.
 */
#include "DbLayerStateManagerImpl.h"

#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDrawingLayers.h"
#include "DbLayerState.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"
#include "DbViewport.h"
#include "DbXrecord.h"
#include "Entities/DbEntityImpl.h"
#include "Host/HostReports.h"
#include "LayerStateData.h"
#include "LyLayerFilterManagerImpl.h"
#include "Module/ClassTable.h"
#include "ResBuf.h"
#include "Undo/AllOrNothing.h"
#include <set>

using Impl = KvDbLayerStateManagerImpl;
using Reactor = KvDbLayerStateManagerReactor;

KV_DEFINE_ABSTRACT_CLASS(KvDbLayerStateManagerReactor, KvRxObject);
using ManagerObject = KvObjectWithImpl<KvDbLayerStateManager, KvDbLayerStateManagerImpl>;
using ManagerMaker = KvRxObjectImpl<ManagerObject, KvDbLayerStateManager>;
KV_DEFINE_CLASS(KvDbLayerStateManager, KvRxObject, ManagerMaker);

KvDbLayerStateManager::~KvDbLayerStateManager() { delete m_pImpl; }

// --- the manager of a drawing

KvDbDrawingLayers::KvDbDrawingLayers() = default;
// Callers may still hold the manager, since it is reference-counted. Without a database it answers
// eNoDatabase to saving, restoring, renaming and deleting instead of following a dangling pointer.
KvDbDrawingLayers::~KvDbDrawingLayers() {
  if (!m_pStates.isNull()) Impl::getImpl(m_pStates)->database = nullptr;
  if (!filterManager.isNull()) filterManager->setDatabase(nullptr);
}

// m_pStates keeps the manager alive. The returned pointer adds no reference, so a caller that
// keeps it longer than the drawing needs a smart pointer.
KvDbLayerStateManager* KvDbDrawingLayers::layerStateManager() {
  if (m_pStates.isNull()) {
    m_pStates = KvDbLayerStateManager::createObject();
    Impl::getImpl(m_pStates)->database = drawing();
  }
  return m_pStates.get();
}

KvDbLayerStateManager* KvDbDatabase::getLayerStateManager() const {
  return KvDbDrawingLayers::of(this).layerStateManager();
}

KvDbDatabase* KvDbLayerStateManager::getDatabase() const { return m_pImpl->database; }

bool KvDbLayerStateManager::addReactor(Reactor* reactor) {
  // A second registration would make notify() call the reactor twice for one event.
  if (!reactor || m_pImpl->reactors.contains(reactor)) return false;
  m_pImpl->reactors.append(reactor);
  return true;
}
bool KvDbLayerStateManager::removeReactor(Reactor* reactor) { return m_pImpl->reactors.remove(reactor); }

// --- saving and restoring

KvResult KvDbLayerStateManager::saveLayerState(const KvString& name, LayerStateMask mask,
                                               const KvDbObjectId& viewport) {
  const KvDbDatabasePtr database(getDatabase()); // keeps the drawing, and this manager, if a reactor releases it
  if (database.isNull()) return eNoDatabase;
  if (!kvdbIsLayerStateName(name)) return eInvalidInput;
  KvDbObjectId record;
  KvFirstException late;
  const KvResult result = kvdbResultOf([&] {
    const KvDbViewportPtr shown = viewport.isNull() ? KvDbViewportPtr() : KvDbViewportPtr(viewport.safeOpenObject());
    KvLayerStateData data;
    // Reads the layers before the transaction starts. The data is new, with an empty description,
    // so saving over an existing state also discards its old description.
    data.capture(database, mask, shown.get());
    const auto store = [&] {
      const KvDbXrecordPtr xrecord = kvdbCreateLayerState(database, name);
      data.writeTo(xrecord);
      record = xrecord->objectId();
    };
    kvdbAllOrNothing(database, store, &late);
  });
  if (result != eOk) return result;
  // The state is stored by now, and a reactor that throws does not undo it. The exception leaves
  // this method as an exception, not as a result code.
  late.attempt([&] { m_pImpl->notify(&Reactor::layerStateCreated, name, record); });
  late.rethrow();
  return eOk;
}

static void warnOfMissingLinetypes(const KvDbDatabase* database, const KvString& state,
                                   const std::set<KvString>& missing) {
  KvString names;
  // A linetype id that is no table record has an empty name, which is left out. For example, "",
  // "DASHED" and "HIDDEN" give "DASHED, HIDDEN"; the empty name alone gives no warning.
  for (const KvString& name : missing)
    if (!name.isEmpty()) names += (names.isEmpty() ? L"" : L", ") + name;
  if (names.isEmpty()) return;
  KvDbBaseHostAppServices& host = kvdbHostOf(database);
  host.warning(host.formatMessage(msgLinetypesOfStateMissing, state, names));
}

KvResult KvDbLayerStateManager::restoreLayerState(const KvString& name) {
  return restoreLayerState(name, KvDbObjectId());
}

// Once the state is found, reactors get layerStateToBeRestored and then either layerStateRestored
// or abortLayerStateRestore. A null `mask` stands for the one stored in the state.
KvResult KvDbLayerStateManager::restoreLayerState(const KvString& name, const KvDbObjectId& viewport, int restoreFlags,
                                                  const LayerStateMask* mask) {
  const KvDbDatabasePtr database(getDatabase());
  if (database.isNull()) return eNoDatabase;
  if (name.isEmpty()) return eInvalidInput;
  const KvDbObjectId record = kvdbLayerStateId(database, name);
  if (record.isNull()) return eKeyNotFound;
  KvFirstException late;
  std::set<KvString> missingLinetypes;
  const KvResult result = kvdbResultOf([&] {
    try {
      // A reactor that throws here stops the restore before the state is applied. The xrecord is
      // read only afterwards, so what a reactor changes in it still counts.
      m_pImpl->notify(&Reactor::layerStateToBeRestored, name, record);
      KvLayerStateData data;
      data.readFrom(record);
      const auto apply = [&] {
        // A null id, or that of another kind of object, leaves `shown` null. The state then
        // changes the layers themselves and not their look in one viewport.
        const KvDbViewportPtr shown = KvDbViewport::cast(viewport.openObject()).isNull()
                                          ? KvDbViewportPtr()
                                          : KvDbViewportPtr(KvDbEntityImpl::openDespiteLock(viewport));
        missingLinetypes = data.apply(database, mask ? *mask : -1, shown.get(), restoreFlags);
      };
      kvdbAllOrNothing(database, apply, &late);
    } catch (...) {
      KvFirstException ignored; // the failure itself is passed on
      ignored.attempt([&] { m_pImpl->notify(&Reactor::abortLayerStateRestore, name, record); });
      throw;
    }
  });
  if (result != eOk) return result;
  m_pImpl->lastRestored = name;
  // Separate attempts, so that a host that fails to show the warning does not keep the reactors
  // from being told.
  late.attempt([&] { warnOfMissingLinetypes(database, name, missingLinetypes); });
  late.attempt([&] { m_pImpl->notify(&Reactor::layerStateRestored, name, record); });
  late.rethrow();
  return eOk;
}

KvResult KvDbLayerStateManager::deleteLayerState(const KvString& name) {
  // Views that used the state must not refer to a name that is gone, so the name is mapped to an
  // empty one, in the same transaction as the erasure.
  return m_pImpl->deleteState(name, [&] { kvdbRenameLayerStatesInViews(getDatabase(), {{name, KvString()}}); });
}

KvResult Impl::deleteState(const KvString& name, const std::function<void()>& whenErased) {
  const KvDbDatabasePtr drawing(database);
  if (drawing.isNull()) return eNoDatabase;
  if (name.isEmpty()) return eInvalidInput;
  const KvDbObjectId record = kvdbLayerStateId(drawing, name);
  if (record.isNull()) return eKeyNotFound;
  notify(&Reactor::layerStateToBeDeleted, name, record);
  KvResult result = eOk;
  KvFirstException late;
  const auto remove = [&] {
    // A failed erasure is a code here, not an exception. `whenErased` is then skipped, so views
    // keep the name of the state, and reactors get abortLayerStateDelete.
    result = kvdbEraseLayerState(record);
    if (result == eOk && whenErased) whenErased();
  };
  kvdbAllOrNothing(drawing, remove, &late);
  late.attempt([&] {
    if (result == eOk)
      notify(&Reactor::layerStateDeleted, name);
    else
      notify(&Reactor::abortLayerStateDelete, name, record);
  });
  late.rethrow();
  return result;
}

// The result eKeyNotFound covers three causes: there is no dictionary, the new name is empty or
// begins with an asterisk, or setName() refuses.
KvResult KvDbLayerStateManager::renameLayerState(const KvString& oldName, const KvString& newName) {
  const KvDbDatabasePtr database(getDatabase());
  if (database.isNull()) return eNoDatabase;
  m_pImpl->notify(&Reactor::layerStateToBeRenamed, oldName, newName);
  bool isRenamed = false;
  KvFirstException late;
  const auto rename = [&] {
    KvDbDictionaryPtr states = KvDbDictionary::cast(layerStatesDictionaryId().openObject(KvDb::kForWrite));
    isRenamed = !states.isNull() && kvdbIsLayerStateName(newName) && states->setName(oldName, newName);
    // Lets go of the dictionary, open for write, before the calls below look for the state by its
    // name.
    states.release();
    if (!isRenamed) return;
    // Called for its effect, so the returned id is dropped: a state from an xref becomes the
    // drawing's own. It has to be looked up by the new name, as setName() has already run.
    kvdbLayerStateIdForChange(database, newName);
    kvdbRenameLayerStatesInViews(database, {{oldName, newName}});
  };
  kvdbAllOrNothing(database, rename, &late);
  late.attempt([&] {
    m_pImpl->notify(isRenamed ? &Reactor::layerStateRenamed : &Reactor::abortLayerStateRename, oldName, newName);
  });
  late.rethrow();
  return isRenamed ? eOk : eKeyNotFound;
}

// --- queries

KvDbObjectId KvDbLayerStateManager::layerStatesDictionaryId(bool create) const {
  return KvDbLayerState::dictionaryId(getDatabase(), create);
}
bool KvDbLayerStateManager::hasLayerState(const KvString& name) const {
  return KvDbLayerState::has(getDatabase(), name);
}

KvResult KvDbLayerStateManager::getLayerStateNames(KvArray<KvString>& names, bool withHidden,
                                                   bool withDependent) const {
  const KvDbDictionaryPtr states = KvDbDictionary::cast(layerStatesDictionaryId().openObject());
  if (states.isNull()) return eNotInitialized;
  // A state whose mask cannot be read counts as visible.
  const auto isHidden = [&](const KvString& name) {
    LayerStateMask mask{};
    return getLayerStateMask(name, mask) == eOk && mask & kMaskHidden;
  };
  const auto& dependent = KvDbDrawingLayers::of(getDatabase()).xrefStates;
  for (const KvDbDictionaryIterator& entry : *states)
    if ((withHidden || !isHidden(entry.name())) && (withDependent || !dependent.contains(entry.objectId())))
      names.append(entry.name());
  return eOk;
}

KvResult KvDbLayerStateManager::getLastRestoredLayerState(KvString& name, KvDbObjectId& record) const {
  if (m_pImpl->lastRestored.isEmpty()) return eKeyNotFound;
  if (layerStatesDictionaryId().isErased()) return eNotInitialized;
  name = m_pImpl->lastRestored;
  // The state may have been deleted since it was restored. Then `name` is set all the same,
  // `record` is null and the result is eKeyNotFound.
  record = kvdbLayerStateId(getDatabase(), name);
  return record.isNull() ? eKeyNotFound : eOk;
}

// With `invert`, gives the layers that the drawing has and the state lacks: for the layers 0,
// Walls and Doors and a state with 0 and Walls, that is Doors.
KvResult KvDbLayerStateManager::getLayerStateLayers(KvArray<KvString>& names, const KvString& state,
                                                    bool invert) const {
  const KvDbObjectId record = kvdbLayerStateId(getDatabase(), state);
  if (record.isNull()) return eKeyNotFound;
  KvLayerStateData data;
  data.readFrom(record);
  if (!invert) {
    names.clear();
    for (const KvLayerStateEntry& entry : data.layers) names.append(entry.layer.name());
    return eOk;
  }
  // Ignores case, as layer names do: a state that lists "walls" covers the layer "Walls".
  std::set<KvString, KvString::lessnocase> listed;
  for (const KvLayerStateEntry& entry : data.layers) listed.insert(entry.layer.name());
  const KvDbSymbolTablePtr table = getDatabase()->getLayerTableId().safeOpenObject();
  for (const KvDbSymbolTableRecordPtr layer : table->records())
    if (!layer.isNull() && !listed.contains(layer->getName())) names.append(layer->getName());
  return eOk;
}

bool KvDbLayerStateManager::compareLayerStateToDb(const KvString& name, const KvDbObjectId& viewport) {
  const KvDbDatabasePtr database(getDatabase());
  const KvDbObjectId record = kvdbLayerStateId(database, name);
  if (!record.isNull()) {
    KvLayerStateData data;
    data.readFrom(record);
    const KvDbViewportPtr shown = viewport.isNull() ? KvDbViewportPtr() : KvDbViewportPtr(viewport.safeOpenObject());
    if (data.matchesDrawing(database, shown.get())) return true;
  }
  // Reached in two cases: the state does not exist, and `record` is null, or something differs
  // from the drawing.
  m_pImpl->notify(&Reactor::layerStateCompareFailed, name, record);
  return false;
}

bool KvDbLayerStateManager::isDependentLayerState(const KvString& name) const {
  return getDatabase() &&
         KvDbDrawingLayers::of(getDatabase()).xrefStates.contains(kvdbLayerStateId(getDatabase(), name));
}
bool KvDbLayerStateManager::layerStateHasViewportData(const KvString& name) const {
  return KvDbLayerState::hasViewportData(getDatabase(), name);
}

// --- editing

KvResult KvDbLayerStateManager::setLayerStateMask(const KvString& name, LayerStateMask mask) {
  // KvDbLayerState reports failures by exceptions; this turns a KvError into a code, as the next
  // three methods do.
  return kvdbResultOf([&] { KvDbLayerState::setMask(getDatabase(), name, mask); });
}
KvResult KvDbLayerStateManager::getLayerStateMask(const KvString& name, LayerStateMask& mask) const {
  return kvdbResultOf([&] { mask = static_cast<LayerStateMask>(KvDbLayerState::mask(getDatabase(), name)); });
}
KvResult KvDbLayerStateManager::setLayerStateDescription(const KvString& name, const KvString& description) {
  return kvdbResultOf([&] { KvDbLayerState::setDescription(getDatabase(), name, description); });
}
KvResult KvDbLayerStateManager::getLayerStateDescription(const KvString& name, KvString& description) const {
  return kvdbResultOf([&] { description = KvDbLayerState::description(getDatabase(), name); });
}
KvResult KvDbLayerStateManager::addLayerStateLayers(const KvString& name, const KvDbObjectIdArray& layers) {
  // The call below gets ids but no database, so an array that starts with an id of another drawing
  // is refused. An empty one is passed on.
  if (!layers.isEmpty() && layers[0].database() != getDatabase()) return eDifferentDatabase;
  return KvDbLayerState::addLayerStateLayers(name, layers);
}
KvResult KvDbLayerStateManager::removeLayerStateLayers(const KvString& name, const KvArray<KvString>& layers) {
  return KvDbLayerState::removeLayerStateLayers(getDatabase(), name, layers);
}
