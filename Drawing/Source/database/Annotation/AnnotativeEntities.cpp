// The contexts of entities.
#include "Database/DbDatabaseState.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbObjectContextDataManager.h"
#include "DbObjectContextPE.h"
#include "Entities/DbEntityImpl.h"
#include "XrefScales.h"
#include <cmath>

// Keeps the context data of an entity in a manager that is created on demand, finds the data and
// the size that apply at the current scale, and matches the manager with the extension dictionary.
// Queries pass through annotationScales(), which returns null if there are no data, so it must be
// tested before use. If the current scale has no data, the default or first ones take their place.
KvDbObjectContextDataManager& KvDbEntityImpl::ensureContextDataManager() {
  if (!contextDataManager()) createContextDataManager();
  return *contextDataManager();
}

// Replaces an existing manager by an empty one, so its data are lost. Use
// ensureContextDataManager() to keep them.
void KvDbEntityImpl::createContextDataManager() {
  ownRare().contexts = std::make_unique<KvDbObjectContextDataManager>();
}

// References returned earlier by ensureContextDataManager() are invalid after this.
void KvDbEntityImpl::dropContextDataManager() {
  if (!contextDataManager()) return;
  ownRare().contexts.reset();
  trimRare();
}

void kvdbCreateContextDataManagerForEntity(KvDbEntity* entity) {
  if (!entity) throw KvError(eNullObject);
  writing<KvDbEntityImpl>(entity)->createContextDataManager();
}

// --- annotation scales

KvDbContextDataSubManager* KvDbEntityImpl::annotationScales() const {
  const KvDbObjectContextDataManager* contexts = contextDataManager();
  KvDbContextDataSubManager* scales = contexts ? contexts->getSubManager(KVDB_ANNOTATIONSCALES_COLLECTION) : nullptr;
  // A collection without data counts as none, so callers with a non-null result can rely on
  // defaultOrFirst().
  return scales && !scales->defaultOrFirst().isNull() ? scales : nullptr;
}

// Needs both the data and the mark, whereas rendering is content with the data.
bool KvDbEntityImpl::isAnnotative() const { return annotationScales() && isAnnotativeByXdata(); }
bool KvDbEntityImpl::isAnnotativeForRendering() const { return annotationScales() != nullptr; }

// While the drawing is loaded, its layouts may be incomplete.
static KvDbObjectContextPtr currentScaleOf(const KvDbDatabase* drawing) {
  if (!drawing->getTILEMODE())
    return KvDbDatabaseState::getImpl(drawing)->isDatabaseLoading() ? nullptr : drawing->getCANNOSCALE();
  return drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->currentContext(nullptr);
}

KvDbObjectContextDataPtr KvDbEntityImpl::getCurrentContextData() const {
  const KvDbContextDataSubManager* scales = isDBRO() ? annotationScales() : nullptr;
  if (!scales) return nullptr;
  // The displaying drawing may be another one than that of the entity, so its scale may be unknown
  // here; kvdbDataInXref() is tried before the default.
  const KvDbObjectContextPtr current = currentScaleOf(kvdbDisplayingDrawing(database()));
  KvDbObjectContextDataPtr data = current.isNull() ? nullptr : scales->getContextData(*current);
  if (data.isNull() && !current.isNull()) data = kvdbDataInXref(this, *current);
  return data.isNull() ? scales->defaultOrFirst() : data;
}

// Returns 1 if there are no data, or if they refer to no scale or to one of 0.
static double scaleOf(const KvDbObjectContextData* data) {
  double scale = 1;
  const KvDbAnnotScaleObjectContextDataPtr known = KvDbAnnotScaleObjectContextData::cast(data);
  // Returns the literal 1 in the other cases, since getScale() may have set `scale` to 0. This
  // also keeps relativeSize() from dividing by 0.
  return !known.isNull() && known->getScale(scale) == eOk && std::abs(scale) > 1e-10 ? scale : 1;
}

double KvDbEntityImpl::relativeSize(const KvDbObjectContextData* data, const KvDbObjectContextData* base) {
  // Without a base, data with a scale of 0.02 give 1 / 0.02 = 50.
  return scaleOf(base) / scaleOf(data);
}

double KvDbEntityImpl::currentSize() const {
  const KvDbObjectContextDataPtr data = getCurrentContextData();
  // Data exist only if annotationScales() is not null, so it can be dereferenced here.
  return data.isNull() ? 1 : relativeSize(data, annotationScales()->defaultOrFirst());
}

// --- the extension dictionary

void KvDbEntityImpl::updateExtensionDictionary(KvDbObject* entity) {
  // The manager must exist already.
  contextDataManager()->updateExtensionDictionary(entity);
}

void KvDbEntityImpl::extensionAttached(KvDbObject* entity) {
  if (isKvDbObjectIdsInFlux()) return;
  if (const KvString key = rare().colorKey; !key.isEmpty()) linkColorToBook(key);
  const KvDbDictionaryPtr extension =
      hasRefs() ? KvDbDictionary::cast(entity->extensionDictionary().openObject()) : nullptr;
  // An entry in the dictionary takes precedence over the data in memory, which are saved only if
  // there is no such entry.
  if (!extension.isNull() && extension->has(ACDBCONTEXTDATAMANAGER)) {
    if (!kvdbContextsOf(entity).isNull()) ensureContextDataManager().updateFromExtensionDictionary(entity);
  } else if (annotationScales()) {
    // A manager that has been given away is dropped instead of saved.
    if (contextDataManager()->isGivenAway()) return dropContextDataManager();
    kvThrowIfFailed(contextDataManager()->saveToExtensionDictionary(entity));
  }
}
