// What happens when a viewport is switched on or off, closed or erased.
#include "DbDatabase.h"
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "Layouts/DbLayoutImpl.h"
#include "DbViewportImpl.h"
#include "Gs/KvGsView.h"

// Switching a viewport on or off changes only its flag and the visibility of its device view, and
// what follows for the layout, the clip entity and the drawing is done when it closes. If the
// layout has no number for a viewport being switched on, setOn notes this in m_layoutAddPending,
// and subClose then reports the viewport to the layout. Closing settles the clip entity first,
// then the lists of the layout, and applies the viewport to the drawing last, because its rank
// comes from those lists. Erasing refuses the overall viewport of the current layout and removes
// layer overrides at once, without waiting for the close.
KvInt16 KvDbViewport::number() const {
  const KvInt16 number = Impl::viewportNumber(this);
  return number > 1 && number > database()->getMAXACTVP() ? -1 : number;
}

bool KvDbViewport::isOn() const { return !reading<Impl>(this)->has(Impl::kOff); }

void KvDbViewport::setOn() {
  if (isOn()) return;
  Impl* impl = writing<Impl>(this);
  // The flag must be cleared before the number is asked for: viewportNumber returns -1 for listed
  // viewports that are off, and they would all seem to be missing from the layout.
  impl->set(Impl::kOff, false);
  if (Impl::viewportNumber(this) == -1) impl->m_layoutAddPending = true;
  if (gsView()) gsView()->show();
}

void KvDbViewport::setOff() {
  if (!isOn()) return;
  writing<Impl>(this)->set(Impl::kOff, true);
  if (gsView()) gsView()->hide();
}

namespace {

bool isInCurrentLayout(const KvDbViewport* viewport) {
  const KvDbDatabase* drawing = viewport->database();
  return !drawing->getTILEMODE() && viewport->ownerId() == drawing->getPaperSpaceId();
}

void applyViewportToDrawing(KvDbViewport* viewport, KvUcsParts newParts) {
  // Such a viewport may be active for the first time, so both parts of its saved UCS are applied.
  // Otherwise only the parts changed since the last close are.
  const bool mayHaveBecomeActive = viewport->isNewObject() || viewport->isEraseStatusToggled();
  if (KvDbViewportImpl::statusField(viewport) == 1)
    KvDbViewportImpl::updateFromViewport(
        viewport, mayHaveBecomeActive && viewport->isUcsSavedWithViewport() ? KvUcsParts{true, true} : newParts);
  else if (viewport->isNewObject())
    KvDbViewportImpl::ensureSun(viewport);
}

void eraseOrRestoreClipEntity(const KvDbViewport* viewport) {
  const KvDbObjectId id = viewport->nonRectClipEntityId();
  // If the entity was erased or restored together with the viewport, there is nothing left to do.
  if (id.isErased() == viewport->isErased()) return;
  const KvDbEntityPtr entity = KvDbEntity::cast(id.openObject(KvDb::kForWrite, true));
  if (!entity.isNull()) (void)entity->erase(viewport->isErased()); // an overrule may refuse this
}

} // namespace

bool KvDbViewportImpl::hasClipEntityOfAnother(const KvDbViewport* viewport) {
  const KvDbObjectId id = viewport->nonRectClipEntityId();
  if (viewport->isKvDbObjectIdsInFlux()) return false; // the copy of the clip entity is not known yet
  const KvDbObjectPtr entity = id.openObject(KvDb::kForRead, true);
  // A clip entity that has this viewport among its reactors is properly linked to it. Without
  // that, it belongs to another viewport only if one of its reactors is a viewport that refers
  // back to it.
  if (entity.isNull() || entity->hasPersistentReactor(viewport->objectId())) return false;
  for (const KvDbObjectId& reactor : entity->getPersistentReactors())
    if (const KvDbViewportPtr other = KvDbViewport::cast(reactor.openObject(KvDb::kForRead, true));
        !other.isNull() && other->nonRectClipEntityId() == id)
      return true;
  return false;
}

namespace {

// Closing must not throw: a clip entity that cannot be linked is removed.
void linkClipEntity(KvDbViewport* viewport) {
  KvDbViewportImpl* impl = writing<KvDbViewportImpl>(viewport);
  // Remembered because setting the entity may change the flag. At the end, clipping is on again
  // only if it was on before and the link succeeded.
  const bool isOn = viewport->isNonRectClipOn();
  // The field is emptied so that the setter sees a new entity, not the id it already has. If it
  // throws, the viewport is left without a clip entity.
  const KvDbObjectId id = std::exchange(impl->m_nonRectClipEntityId, KvDbObjectId());
  try {
    viewport->setNonRectClipEntityId(id);
  } catch (const KvError&) {
  }
  impl->set(KvDbViewportImpl::kNonRectClip, isOn && !impl->m_nonRectClipEntityId.isNull());
}

void removeLayerOverrides(const KvDbViewport* viewport) {
  const KvDbLayerTablePtr layers = viewport->database()->getLayerTableId().openObject();
  if (layers.isNull()) return;
  for (const KvDbSymbolTableIteratorPtr it = layers->newIterator(); !it->done(); it->step()) {
    const KvDbObjectId id = it->getRecordId();
    // Layers are opened for writing only if they have overrides for this viewport, so the others
    // do not count as changed.
    if (!KvDbLayerTableRecordPtr(id.safeOpenObject())->hasOverrides(viewport->objectId())) continue;
    const KvDbLayerTableRecordPtr layer = id.safeOpenObject(KvDb::kForWrite);
    layer->removeViewportOverrides(viewport->objectId());
    layer->releaseExtensionDictionary();
  }
}

} // namespace

// A viewport follows its clip entity even on a locked layer.
KvResult KvDbViewport::subOpen(KvDb::OpenMode mode) {
  return mode == KvDb::kForNotify ? eOk : KvDbEntity::subOpen(mode);
}

void KvDbViewport::subClose() {
  KvDbEntity::subClose();
  Impl* impl = implOf<Impl>(this);
  // Taken before the early returns, so that parts from an ignored close do not turn up at the next
  // one.
  const KvUcsParts newParts = std::exchange(impl->m_newParts, {});
  if (!isWriteEnabled() || impl->m_isGettingSun || !kvdbIsOrdinaryChange(this)) return;
  if (ownerId() == database()->getModelSpaceId()) return;
  if (std::exchange(impl->m_clipLinkPending, false)) linkClipEntity(this);
  // This has to come before the erasing below. A copy that still refers to the clip entity of its
  // original would otherwise erase that entity along with itself.
  if (Impl::hasClipEntityOfAnother(this)) setNonRectClipEntityId(KvDbObjectId());
  if (isEraseStatusToggled()) eraseOrRestoreClipEntity(this);
  if (isErased()) {
    if (isEraseStatusToggled() && isInCurrentLayout(this)) KvDbLayoutImpl::viewportErased(this);
    return;
  }
  // The exchange stands first so that the note is cleared for new objects too; the second operand
  // would otherwise cut it off.
  if (std::exchange(impl->m_layoutAddPending, false) || isNewObject()) KvDbLayoutImpl::onViewportAdded(this);
  if (isNewObject()) impl->setDefaultVisualStyle(this);
  if (isInCurrentLayout(this)) applyViewportToDrawing(this, newParts);
}

KvResult KvDbViewport::subErase(bool erasing) {
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(database());
  // Undoing and restoring bring back an earlier state, so they are neither refused nor allowed to
  // touch the layers.
  const bool isAsked = erasing && !isUndoing() && !state->isRestoring();
  if (isAsked && isInCurrentLayout(this) && Impl::isOverallVport(this)) return eCannotBeErased;
  if (const KvResult refused = KvDbEntity::subErase(erasing); refused != eOk || !isAsked) return refused;
  Impl::announceChange(this); // any error is thrown here, before layers are changed
  if (isDBRO()) removeLayerOverrides(this);
  return eOk;
}
