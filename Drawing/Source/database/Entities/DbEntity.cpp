// Entities: the implementation object, default properties, opening and replacing.
#include "Annotation/DbObjectContextDataManager.h"
#include "Database/DbDatabaseState.h"
#include "DbEntityImpl.h"
#include "Entities/EntityChecks.h"
#include "DbHostAppServices.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbViewport.h"
#include "Gi/KvGiMapper.h"
#include "Gi/KvGiSubEntityTraits.h"
#include "KvScopedValue.h"
#include "Objects/JoiningDrawings.h"
#include "DbBlockTableRecord.h"
#include "Blocks/DbBlockReferenceImpl.h"
#include "Undo/AllOrNothing.h"
#include <algorithm>

using Impl = KvDbEntityImpl;

KV_DB_DEFINE_OBJECT(KvDbEntity, KvDbObject);

// --- the implementation object

KvDbEntityImpl::KvDbEntityImpl() = default;
// The entity owns its rare data. Relaxed order is enough, as no other thread may still use an
// object that is being destroyed.
KvDbEntityImpl::~KvDbEntityImpl() { delete m_pRare.load(std::memory_order_relaxed); }

// Returns null for a null object and for objects that are not entities, so callers can pass any
// database object and test the result.
KvDbEntityImpl* kvdbEntityImplOf(const KvDbObject* object) {
  KvDbObjectImpl* const impl = object ? KvDbSystemInternals::getImpl(object) : nullptr;
  return impl && impl->isEntity() ? static_cast<Impl*>(impl) : nullptr;
}

const Impl::Rare Impl::kNoRareData{};
Impl::Rare::~Rare() = default;

// trimRare deletes the record when this returns true, so a value that is not tested here would be
// lost. A new member of Rare needs a test in this expression.
bool Impl::Rare::isEmpty() const {
  const bool hasNoStyles = std::ranges::all_of(visualStyleIds, &KvDbObjectId::isNull);
  return colorId.isNull() && colorKey.isEmpty() && hasNoStyles && stub.isEmpty() && grData.isEmpty() && !mapper &&
         !contexts;
}

// Allocates the record on first use, which is why the setters below first check that there is
// something to store. The release order makes the constructed record visible to a thread that
// loads the pointer with acquire order.
Impl::Rare& KvDbEntityImpl::ownRare() const {
  if (!m_pRare.load(std::memory_order_relaxed)) m_pRare.store(new Rare, std::memory_order_release);
  return *m_pRare.load(std::memory_order_relaxed);
}

// References obtained from rare() or ownRare() may dangle after this call. Deleting a null pointer
// does nothing, so an entity without a record needs no extra test.
void KvDbEntityImpl::trimRare() {
  if (rare().isEmpty()) delete m_pRare.exchange(nullptr, std::memory_order_relaxed);
}

void KvDbEntityImpl::setColorId(const KvDbObjectId& id) {
  // Clearing a colour that is already clear must not allocate a record, since most calls with a
  // null id come from entities with plain colours.
  if (id.isNull() && colorId().isNull() && rare().colorKey.isEmpty()) return;
  ownRare().colorId = id;
  // The key stands in for an id while there is no database. Once an id is set or cleared the key
  // is outdated, so whoever still needs it has to copy it before this call.
  ownRare().colorKey.empty();
}

void KvDbEntityImpl::setVisualStyle(const KvDbObjectId& id, KvDbEntity::VisualStyleType type) {
  // A null id is stored just to overwrite an existing style; otherwise it would allocate a record
  // for nothing.
  if (!id.isNull() || !visualStyleId(type).isNull()) ownRare().visualStyleIds[type] = id;
}

void KvDbEntityImpl::setGrData(const KvBinaryData& data) {
  if (!data.isEmpty() || !grData().isEmpty()) ownRare().grData = data;
}

void KvDbEntityImpl::attachEntityStub(const KvEntityStub& stub) {
  if (stub.isEmpty() && entityStub().isEmpty()) return;
  ownRare().stub = stub;
  trimRare(); // while an old file is read, every entity has neighbours for a short time
}

KvEntityStub KvDbEntityImpl::detachEntityStub() {
  // The copy must be made first, because attaching an empty stub overwrites the stored one and may
  // free the record that holds it.
  const KvEntityStub stub = entityStub();
  attachEntityStub({});
  return stub;
}

void KvDbEntityImpl::setModified(bool modified) {
  KvDbObjectImpl::setModified(modified);
  setModifiedGraphics(modified);
  // Clearing the flag changes no data, so the caches stay valid in that case.
  if (modified) dropCaches();
}

// Announces the change of a container and collects its subentities before anything is altered. The
// property setters therefore create this object ahead of their first write. It does nothing for
// entities without a list or when subentities are not to change.
KvDbAnnouncedParts::KvDbAnnouncedParts(KvDbEntity* owner, bool doSubents) {
  Impl* impl = implOf<Impl>(owner);
  if (!doSubents || !impl->entContainer()) return;
  KvDbObjectImpl::announceChange(owner);
  impl->forEachSubent([this](KvDbEntity* part) { add(part); });
}

// --- all properties at once

void KvDbEntity::setDatabaseDefaults(KvDbDatabase* database, bool doSubents) {
  assertWriteEnabled(false, false);
  // A null argument means the database of the entity itself. These checks throw before anything
  // has changed.
  if (!database) database = m_pImpl->database();
  if (!database) throw KvError(eNoDatabase);
  if (!kvdbCanJoin(this, database)) throw KvError(eDifferentDatabase);
  const KvDbAnnouncedParts parts(this, doSubents);
  Impl* impl = writing<Impl>(this);
  impl->joinDrawing(database);
  // The subentities are left out here, because each of them gets its defaults below and keeps the
  // colour that it was given itself.
  if (!impl->isGiven(Impl::kColorGiven)) kvThrowIfFailed(setColor(database->getCECOLOR(), false));
  impl->applyCurrentSettings(*database);
  impl->applyToSubents(doSubents, [=](KvDbEntity* subent) { subent->setDatabaseDefaults(database, true); });
  subSetDatabaseDefaults(database, doSubents);
}

// Fills in what the entity does not have yet. For ids, null means unset; for numbers any value
// could be intended, so a flag records whether one was given. If the caller set a linetype scale
// of 1, it stays 1 even when CELTSCALE is 2. Shadows and visibility have no such test and are
// overwritten each time.
void KvDbEntityImpl::applyCurrentSettings(const KvDbDatabase& database) {
  if (m_layerId.isNull()) m_layerId = database.getCLAYER();
  if (m_linetypeId.isNull()) m_linetypeId = database.getCELTYPE();
  if (m_materialId.isNull()) setMaterial(database.getCMATERIAL(), false);
  if (m_plotStyleId.isNull()) m_plotStyleId = database.getCEPSNID();
  if (!isGiven(kPlotStyleNameTypeGiven)) setPlotStyleNameType(database.getCEPSNTYPE());
  if (!isGiven(kLinetypeScaleGiven)) m_linetypeScale = database.getCELTSCALE();
  if (!isGiven(kLineWeightGiven)) setLineWeight(database.getCELWEIGHT());
  if (!isGiven(kThicknessGiven)) setThickness(database.getTHICKNESS());
  if (!isGiven(kTransparencyGiven)) m_transparency = database.getCETRANSPARENCY();
  setShadowsFlags(database.getCSHADOW());
  setInvisible(false);
}

void KvDbEntity::setPropertiesFrom(const KvDbEntity* source, bool doSubents) {
  assertWriteEnabled(false, false);
  const Impl* from = reading<Impl>(source);
  const KvDbDatabase *own = database(), *theirs = from->database();
  const bool isForeign = own && theirs && own != theirs;
  // A source in another database is accepted only if that database is an xref whose block belongs
  // to the database of this entity.
  if (isForeign && theirs->xrefBlockId().originalDatabase() != own) throw KvError(eDifferentDatabase);
  constexpr KvDbObjectId Impl::*kIds[] = {&Impl::m_layerId, &Impl::m_linetypeId, &Impl::m_plotStyleId,
                                          &Impl::m_materialId};
  // All ids are checked before the first change, so an object that has no counterpart in this
  // drawing leaves the entity as it was.
  if (isForeign) // the source is in a loaded xref
    for (const auto id : kIds)
      if (!(from->*id).isNull() && kvdbIdWithin(own, from->*id).isNull()) throw KvError(eDifferentDatabase);
  const KvDbAnnouncedParts parts(this, doSubents);
  Impl::announceChange(this);
  // Creates the entry in the colour dictionary before the entity is written, so that
  // linkColorToBook finds it later.
  implOf<Impl>(this)->addToColorBook(from->color());
  Impl* impl = writing<Impl>(this);
  impl->setPropertiesFrom(from);
  if (isForeign) {
    // The copied ids still point into the xref, so each is replaced by its counterpart in this
    // drawing.
    for (const auto id : kIds) impl->*id = kvdbIdWithin(own, impl->*id);
    // The copied colour id belongs to the xref too. It is replaced through the key, which leads to
    // the entry in this drawing's own dictionary.
    if (!from->colorId().isNull()) impl->linkColorToBook(from->color().getDictionaryKey());
  }
  impl->applyToSubents(doSubents, [=](KvDbEntity* subent) { subent->setPropertiesFrom(source, false); });
}

void KvDbEntityImpl::setPropertiesFrom(const KvDbEntityImpl* source) {
  // Without a database, linkColorToBook could do no more than keep the key, so the entity takes
  // over that of the source first.
  if (!database()) setDatabase(source->database());
  copyCommonValues(*source);
  // This is a copy, not a reference: setColorId empties the key, which would also empty the
  // source's key if the source is this entity.
  const KvString colorKey = source->rare().colorKey;
  setColorId(source->colorId());
  if (!colorKey.isEmpty()) linkColorToBook(colorKey);
  // Replaces the stored id from copyCommonValues, which may be null, by the linetype that the
  // source really uses.
  m_linetypeId = source->linetypeId();
}

// Copies the values as stored, so unset ids stay null and the flags still tell which values were
// given. The colour object and the key are left to the caller.
void KvDbEntityImpl::copyCommonValues(const KvDbEntityImpl& source) {
  m_givenFlags = source.m_givenFlags;
  m_entFlags = source.m_entFlags;
  m_layerId = source.m_layerId;
  m_entityColor = source.m_entityColor;
  m_transparency = source.m_transparency;
  m_linetypeId = source.m_linetypeId;
  m_linetypeScale = source.m_linetypeScale;
  m_lineWeightIndex = source.m_lineWeightIndex;
  m_plotStyleId = source.m_plotStyleId;
  m_plotStyleNameType = source.m_plotStyleNameType;
  m_materialId = source.m_materialId;
  setThickness(source.thickness());
}

// --- owner, opening and replacing

KvDbObjectId KvDbEntity::blockId() const {
  // `behind` advances at half the speed, so `id` meets it if ownership is cyclic.
  KvDbObjectId id = m_pImpl->ownerId(), behind = id;
  // With owners A and B that own each other, id goes A, B, A, B while `behind` goes A, A, B, B.
  // They meet after the third step and the result is null. An entity that no block owns ends the
  // loop with an invalid id, which is returned.
  for (bool movesBehind = false; id.isValid(); movesBehind = !movesBehind) {
    if (id.objectClass()->isDerivedFrom(KvDbBlockTableRecord::desc())) break;
    id = id->ownerId();
    if (movesBehind) behind = behind->ownerId();
    if (id == behind) return KvDbObjectId();
  }
  return id;
}

namespace {
// Each thread has its own exemption, so opening an entity here does not lift the lock for other
// threads.
thread_local KvDbStub* t_openedDespiteLock = nullptr;
}

KvDbEntityPtr KvDbEntityImpl::openDespiteLock(const KvDbObjectId& id, bool openErased) {
  // The exemption covers just this one id and ends when the function returns; later openings are
  // checked again.
  const KvScopedValue<KvDbStub*> exemption(t_openedDespiteLock, id);
  return id.safeOpenObject(KvDb::kForWrite, openErased);
}

KvResult KvDbEntity::subOpen(KvDb::OpenMode mode) {
  if (mode == KvDb::kForRead) return eOk;
  const Impl* impl = implOf<Impl>(this);
  const KvDbDatabase* database = impl->database();
  const KvDbHostAppServices* host = database ? database->appServices() : nullptr;
  // An entity without a database or host has no lock setting to follow and can be opened.
  if (!host || !host->getHonourLockedLayer()) return eOk;
  if (impl->objectId() == t_openedDespiteLock || impl->isKvDbObjectIdsInFlux()) return eOk;
  // Layer locks apply only to changes by the user.
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(database);
  if (state->isDatabaseLoading() || state->isPerformingDbUndo() || state->isDatabaseConverting()) return eOk;
  // A layer that cannot be opened counts as unlocked.
  const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(impl->layerId().openObject());
  return !layer.isNull() && layer->isLocked() ? eOnLockedLayer : eOk;
}

void KvDbEntity::copyFrom(const KvRxObject* source) {
  KvEntityContainer* const list = m_pImpl->entContainer();
  kvdbUnlessRefused(isDBRO() && list ? database() : nullptr, [&] {
    KvDbObject::copyFrom(source);
    if (KvDbObjectContextDataManager* contexts = m_pImpl->contextDataManager(); contexts && isDBRO())
      kvThrowIfFailed(contexts->saveToExtensionDictionary(this));
    if (list && source != this)
      list->replaceByCopiesOf(implOf<Impl>(static_cast<const KvDbEntity*>(source))->entContainer());
  });
}

// Layouts list the viewports of their blocks by their ids.
static void noteExchange(const KvDbEntity* a, const KvDbEntity* b) {
  // If both or neither are viewports, the exchange leaves the same ids referring to viewports, so
  // the lists in the layouts remain right.
  if (a->isKindOf(KvDbViewport::desc()) == b->isKindOf(KvDbViewport::desc())) return;
  // Both owners are visited, because the entities may lie in different blocks. Blocks without a
  // layout need nothing.
  for (const KvDbEntity* each : {a, b}) {
    const KvDbBlockTableRecordPtr block =
        each->isDBRO() ? KvDbBlockTableRecord::cast(each->ownerId().openObject()) : nullptr;
    if (block.isNull()) continue;
    if (const KvDbLayoutPtr layout = KvDbLayout::cast(block->getLayoutId().openObject()); !layout.isNull())
      kvdbInvalidateLayoutViewports(layout);
  }
}

// The neighbours in a list belong to the id, not to the object.

void KvDbEntity::subHandOverTo(KvDbObject* newObject) {
  const KvDbEntityPtr newEntity{KvDbObjectPtr(newObject)};
  noteExchange(this, newEntity);
  Impl* successor = implOf<Impl>(newEntity);
  // The old object gives up its neighbours before the new one gets them, so the two never hold the
  // same place in the list.
  successor->attachEntityStub(implOf<Impl>(this)->detachEntityStub());
  successor->dropCaches(); // its extended data may change
  if (const KvEntityContainer* list = successor->entContainer()) list->verifyContent();
  if (gsNode()) highlight(false);
}

void KvDbEntity::subSwapIdWith(const KvDbObjectId& otherId, bool, bool) {
  const KvDbEntityPtr other = otherId.safeOpenObject(KvDb::kForWrite, true);
  Impl *own = writing<Impl>(this), *theirs = implOf<Impl>(other);
  // This stub has to be saved first, as the next line overwrites it. If this entity has neighbours
  // (a, b) and the other (c, d), they end with (c, d) and (a, b).
  const KvEntityStub ownStub = own->detachEntityStub();
  own->attachEntityStub(theirs->detachEntityStub());
  theirs->attachEntityStub(ownStub);
  KvDbBlockReferenceImpl::exchangeListedIds(this, other);
  noteExchange(this, other);
  own->dropCaches();
}
