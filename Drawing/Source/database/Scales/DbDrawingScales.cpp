/*
 * Keeps the scales of one drawing in two indexes: m_knownScales by object id, where erased scales
 * remain, and m_listedScales by name, with only those in use. Each entry owns a plain and a view
 * context that are handed out again and again, plus the entities that use the scale. readScaleList
 * fills both indexes on demand, and enterScale, updateScale, dropScale and restoreScale keep them
 * in step with the scale objects. The current scale is looked up on top of this, with substitutes
 * if the stored one is missing or erased.
 */
#include "Classes/UnreadData.h"
#include "DbDrawingScales.h"

#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbDictionaryVar.h"
#include "DbScaleImpl.h"
#include "KvScopedValue.h"
#include "Objects/ObjectAudit.h"
#include "ProxyClass.h"
#include "Variables/DbDrawingSettings.h"
#include <limits>

namespace {

KvDbObjectId scaleIdOf(const KvDbAnnotationScale* context) { return KvDbAnnotationScaleImpl::of(context).scaleId(); }

// A context without an object counts as living, because there is nothing that could have been
// erased.
bool isLivingScale(const KvDbAnnotationScalePtr& context) {
  return !context.isNull() && (scaleIdOf(context).isNull() || !scaleIdOf(context).isErased());
}

// Old files store scales as proxies, which are converted here. Returns null for an entry that is not a scale. Throws
// eUnknownObjectType if a proxy cannot be converted; an audit reports and erases it instead.
KvDbScalePtr openListedScale(const KvDbObjectId& id) {
  KvDbObjectPtr entry = id.openObject();
  if (entry.isNull() || !KvDbSystemInternals::getImpl(entry)->isAProxy()) return KvDbScale::cast(entry);
  KvDbDatabase* database = id.database();
  const KvDbDerivedWrite derived(database);
  entry = id.safeOpenObject(KvDb::kForWrite);
  entry->composeForLoad(database->originalFileType(), database->version(), database->auditInfo());
  // Opens the id again because the conversion may have put a new object in the place of the proxy,
  // which entry still refers to.
  entry = id.openObject(KvDb::kForWrite);
  if (entry.isNull() || !KvDbSystemInternals::getImpl(entry)->isAProxy()) return KvDbScale::cast(entry);
  if (!database->auditInfo()) throw KvError(eUnknownObjectType);
  KvObjectAudit audit(entry.get(), database->auditInfo());
  KvRxClass* const represented = kvdbRepresentedClass(entry);
  KvRxClass* const original = represented ? represented : entry->isA();
  if (audit.report(audit.text(msgListedObject, original->name().c_str()), audit.text(msgRemoved), KvString())) {
    if (const KvSmartPtr<KvProxyClass> cls = KvProxyClass::cast(original); !cls.isNull()) cls->setEraseAllowed(true);
    (void)entry->erase(); // if an overrule refuses this, the next audit reports it again
  }
  return nullptr;
}

// The name saved in the drawing's dictionary variable; empty if there is none or if the named
// objects dictionary is erased.
KvString nameOfSavedScale(const KvDbDatabase* database) {
  if (database->getNamedObjectsDictionaryId().isErased()) return KvString();
  const KvDbDictionaryVarPtr saved = kvDbGetDictionaryVar(database, L"CANNOSCALE", KvDb::kForRead);
  return saved.isNull() ? KvString() : saved->value();
}

} // namespace

KvDbObjectContextManagerPtr KvDbDrawingScales::contextManager() {
  const KvMutexAutoLock lock(m_scalesLock);
  if (!m_pContextManager.isNull()) return m_pContextManager;
  const KvDbObjectContextManagerPtr manager = KvDbObjectContextManager::createObject();
  kvThrowIfFailed(manager->registerContextCollection(KVDB_ANNOTATIONSCALES_COLLECTION,
                                                     KvDbAnnotationScaleCollection::createObject(drawing())));
  kvThrowIfFailed(manager->registerContextCollection(KVDB_ANNOTATIONSCALE_VIEW_COLLECTION,
                                                     KvDbAnnotationScaleViewCollection::createObject(drawing())));
  // Stored only after both collections are registered, so a failure leaves no half-filled manager
  // behind and the next call starts over.
  return m_pContextManager = manager;
}

// --- finding scales

void KvDbDrawingScales::readScaleList() {
  const KvMutexAutoLock lock(m_scalesLock);
  // Opening an entry can lead back here in the same thread; m_isReadingList ends that recursion,
  // which the lock alone would let through.
  if (m_hasReadList || m_isReadingList || drawing()->getNamedObjectsDictionaryId().isErased()) return;
  const KvScopedValue reading(m_isReadingList, true);
  // During loading the list may still be incomplete. What is found is entered, but m_hasReadList
  // stays false, so a later call reads it again.
  const bool isWhole = !KvDbDatabaseState::getImpl(drawing())->isDatabaseLoading();
  if (const KvDbDictionaryPtr list = KvDbDictionary::cast(drawing()->getScaleListDictionaryId(isWhole).openObject());
      !list.isNull())
    for (KvDbDictionaryIterator& entry : *list)
      if (const KvDbScalePtr scale = openListedScale(entry.objectId()); !scale.isNull())
        enterScale(scale->objectId(), implOf<KvDbScaleImpl>(scale)->m_values);
  // creates the standard scales again if recovery has removed all
  if (isWhole && m_listedScales.empty()) drawing()->getScaleListDictionaryId(true);
  m_hasReadList = isWhole;
}

KvDbAnnotationScalePtr KvDbDrawingScales::findScale(ScaleKind kind, const KvString& name) {
  readScaleList();
  // Names can occur twice, so the key also has a running number. With 1:2 entered under the
  // numbers 3 and 7, the search from 0 finds number 3, the one entered first.
  const auto found = m_listedScales.lower_bound({name, 0});
  return found != m_listedScales.end() && found->first.first == name ? found->second->contexts[kind] : nullptr;
}

// Does not read the list, so an id not entered yet gives null. An erased scale is still found,
// which restoring it by id relies on.
KvDbAnnotationScalePtr KvDbDrawingScales::findScale(ScaleKind kind, const KvDbObjectId& id) {
  const auto found = m_knownScales.find(id);
  return found == m_knownScales.end() ? nullptr : found->second.contexts[kind];
}

// While the drawing is loaded, readScaleList reads the whole list each time.
KvDbAnnotationScalePtr KvDbDrawingScales::scaleOfObject(const KvDbObjectId& id) {
  KvDbObjectId scale = id;
  scale.convertToRedirectedId();
  // A scale that is already known spares the repeated reading during loading.
  if (!KvDbDatabaseState::getImpl(drawing())->isDatabaseLoading() || !m_knownScales.contains(scale)) readScaleList();
  return findScale(kPlainScale, scale);
}

KvDbAnnotationScalePtr KvDbDrawingScales::scaleAfter(ScaleKind kind, const std::optional<KvString>& name) {
  readScaleList();
  // The highest possible number skips all scales of the same name: after 1:2 with the numbers 3
  // and 7 comes the next name. Without a name the walk begins at the first scale.
  const auto found =
      name ? m_listedScales.upper_bound({*name, std::numeric_limits<size_t>::max()}) : m_listedScales.begin();
  return found == m_listedScales.end() ? nullptr : found->second->contexts[kind];
}

// The scale must not be null. It is replaced only if it does not belong to this drawing, and stays
// untouched if an error is returned.
KvResult KvDbDrawingScales::replaceByOwn(KvDbAnnotationScalePtr& scale) {
  readScaleList();
  const KvDbObjectId id = scaleIdOf(scale);
  if (id.database() == drawing()) return id.isErased() ? eWasErased : eOk;
  const ScaleKind kind = scale->isKindOf(KvDbAnnotationScaleView::desc()) ? kViewScale : kPlainScale;
  // Only the name and the kind have to agree; the units of the two scales are not compared.
  const KvDbAnnotationScalePtr own = findScale(kind, scale->getName());
  if (own.isNull()) return id.isNull() ? eKeyNotFound : eDifferentDatabase;
  scale = own;
  return eOk;
}

// --- current scales. An erased scale stays stored, so that it becomes current again if undo restores it.

KvDbAnnotationScalePtr KvDbDrawingScales::scaleInPlaceOf(const KvString& name) {
  // Tries the wanted name, then 1:1, then the first scale in the list. The result is null only if
  // the list is empty.
  for (const KvString& candidate : {name, KvString(L"1:1")})
    if (KvDbAnnotationScalePtr scale = findScale(kPlainScale, candidate); !scale.isNull()) return scale;
  return scaleAfter(kPlainScale, std::nullopt);
}

KvDbAnnotationScalePtr KvDbDrawingScales::drawingScale() {
  const KvMutexAutoLock lock(m_scalesLock);
  const KvDbDrawingSettings& settings = KvDbDrawingSettings::of(drawing());
  if (settings.getCANNOSCALE().isNull()) readScaleList();
  const KvDbAnnotationScalePtr stored = settings.getCANNOSCALE();
  if (isLivingScale(stored)) return stored;
  if (!stored.isNull()) return scaleInPlaceOf(KvDbAnnotationScaleImpl::of(stored).values.name);
  const KvDbAnnotationScalePtr scale = scaleInPlaceOf(nameOfSavedScale(drawing()));
  // A choice made before the whole list has been read is provisional. Storing it could fix a
  // substitute although the saved scale is still to come.
  if (m_hasReadList) KvDbDrawingSettings::of(drawing()).setCANNOSCALE(scale);
  return scale;
}

void KvDbDrawingScales::storeDrawingScale(const KvDbAnnotationScalePtr& scale) {
  KvDbDrawingSettings::of(drawing()).setCANNOSCALE(scale);
  // Makes currentScale determine the plain scale from the new setting; a remembered view scale is
  // kept.
  m_currentScales[kPlainScale].release();
}

KvDbAnnotationScalePtr KvDbDrawingScales::currentScale(ScaleKind kind) {
  const KvMutexAutoLock lock(m_scalesLock);
  if (isLivingScale(m_currentScales[kind])) return m_currentScales[kind];
  const KvDbAnnotationScalePtr ofDrawing = drawingScale();
  if (ofDrawing.isNull()) return nullptr;
  const KvDbAnnotationScalePtr own = findScale(kind, ofDrawing->getName());
  // A temporary scale is not in the list, so the drawing's own context serves as the plain one.
  // For views there is no such fallback.
  if (kind == kPlainScale) return own.isNull() ? ofDrawing : own;
  if (m_currentScales[kind].isNull() && m_hasReadList) m_currentScales[kind] = own;
  return own;
}

// --- the scale objects

void KvDbDrawingScales::enterScale(const KvDbObjectId& id, const KvScaleValues& values,
                                   const KvDbAnnotationScale* context) {
  // A scale entered again keeps its entry, so contexts handed out earlier stay valid and its users
  // are not lost.
  if (!m_knownScales.contains(id)) {
    ScaleEntry entry{{values.name, m_knownScales.size()},
                     {KvDbAnnotationScale::createObject(), KvDbAnnotationScaleView::createObject()},
                     {}};
    // A context that has no object yet is adopted into the entry and bound below, so whoever holds
    // it now holds the drawing's own context. One that is already bound is left alone.
    if (context && scaleIdOf(context).isNull())
      entry.contexts[context->isKindOf(KvDbAnnotationScaleView::desc()) ? kViewScale : kPlainScale] =
          const_cast<KvDbAnnotationScale*>(context);
    for (const KvDbAnnotationScalePtr& own : entry.contexts) KvDbAnnotationScaleImpl::of(own).bind(id);
    m_knownScales.emplace(id, std::move(entry));
  }
  const ScaleEntry& entry = m_knownScales.at(id);
  // The name index points into m_knownScales, so that container must not move its elements when
  // others are added.
  m_listedScales.emplace(entry.key, &entry);
  updateScale(id, values);
}

void KvDbDrawingScales::updateScale(const KvDbObjectId& id, const KvScaleValues& values) {
  const auto found = m_knownScales.find(id);
  if (found == m_knownScales.end()) return;
  ScaleEntry& entry = found->second;
  // The entry has to leave the index under its old key before the name changes, or it could not be
  // found there any more. A rename from 1:2 to 1:5 turns the key (1:2, 3) into (1:5, 3).
  const bool isListed = m_listedScales.erase(entry.key) > 0;
  entry.key.first = values.name;
  // An erased scale takes the new values too, but stays out of the name index.
  if (isListed) m_listedScales.emplace(entry.key, &entry);
  // The stored CANNOSCALE can be a separate context of the same object, so it is updated along
  // with the two of the entry.
  for (const KvDbAnnotationScalePtr& context :
       {entry.contexts[kPlainScale], entry.contexts[kViewScale], KvDbDrawingSettings::of(drawing()).getCANNOSCALE()})
    if (!context.isNull() && scaleIdOf(context) == id) KvDbAnnotationScaleImpl::of(context).values = values;
}

// Removes only the name. Entry, contexts and users stay, so that restoreScale can list the scale
// again.
void KvDbDrawingScales::dropScale(const KvDbObjectId& id) {
  if (const auto found = m_knownScales.find(id); found != m_knownScales.end()) m_listedScales.erase(found->second.key);
}

// A scale that was erased before the list was read has no entry yet.
void KvDbDrawingScales::restoreScale(const KvDbObjectId& id, const KvScaleValues& values) {
  const KvDbObjectId owner = id->ownerId();
  // An unknown scale is entered only if it belongs to this drawing's list and that list has been
  // read; otherwise readScaleList will come across it later.
  if (m_knownScales.contains(id) ||
      (m_hasReadList && !owner.isNull() && owner == drawing()->getScaleListDictionaryId(false)))
    enterScale(id, values);
}

// --- users

void KvDbDrawingScales::noteUser(const KvDbObjectId& scale, const KvDbObjectId& entity) {
  const KvMutexAutoLock lock(m_scalesLock); // drawings can be loaded by several threads
  const auto found = m_knownScales.find(scale);
  // Keyed by handle, so noting an entity twice has no effect. A scale that is not known is
  // ignored.
  if (found != m_knownScales.end()) found->second.users.emplace(entity.getHandle(), entity);
}

// Returns a copy, which the caller can go through without the lock while other threads note more
// users.
std::vector<KvDbObjectId> KvDbDrawingScales::usersOf(const KvDbObjectId& scale) {
  const KvMutexAutoLock lock(m_scalesLock);
  std::vector<KvDbObjectId> users;
  if (const auto found = m_knownScales.find(scale); found != m_knownScales.end())
    for (const auto& [handle, user] : found->second.users) users.push_back(user);
  return users;
}

std::vector<KvDbObjectId> KvDbDrawingScales::allUsers() {
  const KvMutexAutoLock lock(m_scalesLock);
  // Merging by handle lists an entity once even if it uses several scales, in ascending order of
  // handles: users 5 and 9 of one scale and 5 of another give 5, 9.
  std::map<KvUInt64, KvDbObjectId> all;
  for (const auto& [id, scale] : m_knownScales) all.insert(scale.users.begin(), scale.users.end());
  std::vector<KvDbObjectId> sorted;
  for (const auto& [handle, user] : all) sorted.push_back(user);
  return sorted;
}
