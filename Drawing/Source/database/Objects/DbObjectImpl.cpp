/*
 * Keeps state that a database object has beside its fields, and ties the object to the stub behind
 * its id. Binding stores the object in the stub and gives the implementation object its id and
 * drawing. Detaching goes through leaveDatabase, so callers that still hold the object keep it as
 * a new one without an id. Open mode and change marks are bits in the object itself; the erased
 * mark and the owner are in the stub, so setting them needs an id.
 */
#include "DbObjectImpl.h"

#include "Database/DbDatabaseState.h"
#include "Gs/KvGsCache.h"
#include "XData/XDataBase.h"
#include "ObjectContainer.h"

std::atomic<int> KvDbObjectImpl::s_numSpecialStates{0};

KvDbObjectImpl::KvDbObjectImpl() = default;

KvDbObjectImpl::~KvDbObjectImpl() {
  if (m_pGsNode) m_pGsNode->drawableGone();
  if (m_pObject) KV_ASSERT(getOpenMode() == KvDb::kNotOpen || objectId() == KvDbObjectId::kNull);
  delete m_pExtras.exchange(nullptr);
}

const KvDbObjectImpl::Extras& KvDbObjectImpl::noExtras() {
  static const Extras none;
  return none;
}

KvDbObjectImpl::Extras& KvDbObjectImpl::ownExtras() {
  Extras* present = m_pExtras.load(std::memory_order_acquire);
  if (present) return *present;
  auto made = std::make_unique<Extras>();
  // Two threads can both arrive with null. The exchange that fails loads the winner's pointer into
  // `present`, and `made` frees the spare block.
  return m_pExtras.compare_exchange_strong(present, made.get()) ? *made.release() : *present;
}

KvDb::OpenMode KvDbObjectImpl::getOpenMode() const {
  // Write is tested before read because opening for write sets both bits: 0x5000 gives kForWrite,
  // where the reverse order would give kForRead.
  if (isWriteEnabled()) return KvDb::kForWrite;
  if (isReadEnabled()) return KvDb::kForRead;
  return isNotifyEnabled() ? KvDb::kForNotify : KvDb::kNotOpen;
}

void KvDbObjectImpl::setDatabase(KvDbDatabase* drawing) {
  if (drawing && drawing == database()) return;
  // Fields may still contain ids of the drawing being left, so its holder is kept. canLeaveMemory
  // refuses the object while this list has entries.
  if (m_pIds) ownExtras().formerDrawings.append(m_pIds);
  m_pIds = drawing ? drawing->m_pImpl->m_pIds : KvDrawingIds::Holder();
}

KvDbObjectId KvDbObjectImpl::ownerId() const { return isDBRO() ? m_id->ownerId() : KvDbObjectId(); }

void KvDbObjectImpl::setOwnerId(const KvDbObjectId& owner) {
  if (m_id.isNull()) {
    KV_ASSERT(!objectId().isNull());
    throw KvError(eNotInDatabase);
  }
  m_id->setOwnerId(owner);
}

KvDbObject* KvDbObjectImpl::getObject() const {
  KV_ASSERT(m_id.isNull() || getOpenMode() != KvDb::kNotOpen);
  return m_id.isNull() ? nullptr : m_pObject;
}

bool KvDbObjectImpl::isLoading() const { return isDBRO() && m_id->flags(kObjectLoading); }
bool KvDbObjectImpl::isEraseStatusToggled() const { return m_id.isErased() != isErasedAtOpening(); }
void KvDbObjectImpl::setErased(bool erased) {
  m_id->setFlags(erased ? KvUInt32(kErased) : 0u, kErased);
  if (!erased) KvErasedRow::noteUnerased(database());
}

// Clearing also resets the extended data mark, but not the graphics mark, so isModified() can stay
// true.
void KvDbObjectImpl::setModified(bool modified) {
  setModifiedItself(modified);
  if (!modified) setModifiedXData(false);
}

void KvDbObjectImpl::becomeNew() {
  // Replaces every bit except kAnnouncing: a notification in progress keeps its mark, and the
  // object ends up open for write whatever its mode was.
  setFlags(~KvUInt32(kAnnouncing), kInitialFlags);
  m_transSavedIn = m_transModifiedIn = m_undoStep = 0;
  m_undoRecordingDisabled = 0;
  m_id.setNull();
  takeExtra(&Extras::extDictionary);
  takeExtra(&Extras::persistentReactors); // their ids belong to the old database
  if (KvObjectContainer* list = kvdbContainerOf(this)) list->forgetOwned();
}

void KvDbObjectImpl::leaveDatabase() {
  becomeNew();
  setDatabase(nullptr);
  m_pXData = nullptr; // the applications that it refers to may have been deleted
  forgetIds();
}

// --- the connection between a stub and its object

void KvDbStubExt::bindObject(KvDbObject* object) {
  setObject(object);
  // Must precede the clearing of these bits, which would make the test fail for an erased stub.
  if (flags(kErasedMask)) KvErasedRow::noteUnerased(static_cast<KvDbDatabase*>(baseDatabase()));
  setFlags(0, kErasedMask);
  prepareObject(object);
}

void KvDbStubExt::prepareObject(KvDbObject* object) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  auto* database = static_cast<KvDbDatabase*>(baseDatabase());
  impl->objectId() = KvDbObjectId(this);
  impl->setDatabase(database);
  if (impl->isUndoRecordingDisabled()) setFlags(kUnrecorded, kUnrecorded);
  const bool isPaging = database && KvDbDatabaseState::getImpl(database)->isPaging();
  if (isPaging) impl->setFlags(KvDbObjectImpl::kQueuedOnClose, KvDbObjectImpl::kQueuedOnClose);
}

bool KvDbObjectImpl::canLeaveMemory(const KvDbStubExt* id) {
  const auto* object = static_cast<const KvDbObject*>(id->getObjectPtr());
  const KvDbObjectImpl* impl = object->m_pImpl;
  // The one reference allowed is the stub's own; a second means that somebody still holds the
  // object.
  return object->m_nRefCounter == 1 && impl->getOpenMode() == KvDb::kNotOpen && !id->flags(kHoldsReference) &&
         !impl->isKvDbObjectIdsInFlux() && impl->extras().waitingFields.isEmpty() &&
         impl->extras().formerDrawings.isEmpty();
}

void KvDbStubExt::dismissObject(KvDbObject* object) { KvDbSystemInternals::getImpl(object)->leaveDatabase(); }

void KvDbStubExt::detachObject() {
  KvRxObject* held = getObjectPtr();
  if (!held || held->numRefs() <= 1 || flags(kResolverMask)) return;
  if (const KvDbObjectPtr object = KvDbObject::cast(held); !object.isNull()) {
    KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
    // If the object carries another id by now, resetting it would cut it off from that id's stub.
    if (impl->objectId() == KvDbObjectId(this)) impl->leaveDatabase();
  }
  setObject(nullptr);
}

void KvDbStubExt::erasePermanently() {
  setFlags(kErasedPermanently, kErasedPermanently);
  detachObject();
}

void forseErasing(KvDbObjectId id) {
  if (!id.isNull()) id->erasePermanently();
}

void KvDbStubExt::holdObjectRef() {
  getObjectPtr()->addRef();
  // This is a single bit, not a count: after two holds, the first release already clears it.
  setFlags(kHoldsReference, kHoldsReference);
}

void KvDbStubExt::releaseObjectRef() {
  setFlags(0, kHoldsReference); // clear it first: closing checks whether the object is pinned
  getObjectPtr()->release();
}
