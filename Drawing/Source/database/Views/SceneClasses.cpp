/*
 * Creates objects of classes that live in a loadable module, and gives viewports their sun.
 * Classes are looked up by name, and the module is loaded only when a lookup fails.
 * kvdbSetupDefaultSun finds the view data of the owner, gets a sun from newSunFor, as a copy or a
 * new object, and hands it to replaceSun with the owner open for write.
 */
#include "SceneClasses.h"

#include "DbClassList.h"
#include "Database/DbDatabaseState.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbViewportTableRecordImpl.h"
#include "KvRxDynamicLinker.h"
#include "KvScopedValue.h"
#include "Viewports/DbViewportImpl.h"

bool kvdbHasSceneClass(const KvString& className) {
  if (!kvdbClassByName(className)) kvrxDynamicLinker()->loadModule(L"SCENEOE", true);
  return kvdbClassByName(className) != nullptr;
}

KvDbObjectPtr kvdbNewSceneObject(const KvString& className) {
  kvdbHasSceneClass(className); // loads the module with the class if possible
  return kvdbCreateByClassName(className);
}

namespace {

// A floating viewport gets a copy of the sun of the active model-space viewport, so that both show the same light.
KvDbObjectPtr newSunFor(const KvDbViewport* viewport) {
  // The overall viewport of a layout skips the copy, and so do model-space viewports, for which
  // the pointer is null.
  if (viewport && !KvDbViewportImpl::isOverallVport(viewport)) {
    const KvDbViewportTablePtr tiles = viewport->database()->getViewportTableId().safeOpenObject();
    const KvDbViewportTableRecordPtr tile = KvDbViewportTableRecord::cast(tiles->getActiveViewportId().openObject());
    const KvDbObjectPtr sun = tile.isNull() ? KvDbObjectPtr() : tile->sunId().openObject();
    if (!sun.isNull() && sun->isKindOf(kvdbClassByName(kSunClassName))) return sun->clone();
  }
  return kvdbNewSceneObject(kSunClassName);
}

} // namespace

void kvdbSetupDefaultSun(KvDbObject* owner) {
  if (!owner || !owner->isDBRO()) return;
  const KvDbViewportPtr onSheet = KvDbViewport::cast(owner);
  KvViInfo& view = onSheet.isNull()
                       ? static_cast<KvViInfo&>(*implOf<KvDbViewportTableRecordImpl>(KvDbViewportTableRecordPtr(owner)))
                       : *implOf<KvDbViewportImpl>(onSheet);
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(owner->database());
  if (!view.m_sunId.isNull() || state->isPerformingDbUndo() || state->isDatabaseConverting()) return;
  // Made before the owner is opened for write, so a missing sun class throws while the owner is
  // still unchanged.
  const KvDbObjectPtr sun = newSunFor(onSheet);
  if (owner->isWriteEnabled()) return (void)view.replaceSun(owner, sun);
  // The flag is set back when the function is left, also by an exception.
  const KvScopedValue gettingSun(view.m_isGettingSun, true);
  if (!onSheet.isNull())
    KvDbEntityImpl::openDespiteLock(owner->objectId(), true);
  else if (const KvResult refused = owner->upgradeOpen(); refused != eOk)
    throw KvError_WithId(refused, owner->objectId());
  view.replaceSun(owner, sun);
  owner->downgradeOpen();
}
