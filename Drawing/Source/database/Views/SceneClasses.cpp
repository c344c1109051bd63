#include "SceneClasses.h"

#include "DbClassList.h"
#include "DbDatabaseState.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbViewportTableRecordImpl.h"
#include "KvRxDynamicLinker.h"

bool kvdbHasSceneClass(const KvString& className) {
  if (!kvdbClassByName(className)) kvrxDynamicLinker()->loadModule(L"SCENEOE", true);
  return kvdbClassByName(className) != nullptr;
}

KvDbObjectPtr kvdbNewSceneObject(const KvString& className) {
  const KvDbObjectPtr object = kvdbHasSceneClass(className) ? kvdbClassByName(className)->create() : nullptr;
  if (object.isNull()) throw KvError(className + L" class was not found");
  return object;
}

void kvdbSetupDefaultSun(KvDbObject* viewport) {
  const KvDbViewportTableRecordPtr tile(viewport);
  if (tile.isNull() || !tile->isDBRO() || !tile->sunId().isNull()) return;
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(tile->database());
  if (state->isPerformingDbUndo() || state->isDatabaseConverting()) return;
  const KvDbObjectPtr sun = kvdbNewSceneObject(kSunClassName);
  const bool wasWritable = tile->isWriteEnabled();
  if (const KvResult refused = tile->upgradeOpen(); refused != eOk) throw KvError_WithId(refused, tile->objectId());
  implOf<KvDbViewportTableRecordImpl>(tile)->replaceSun(tile, sun);
  if (!wasWritable) tile->downgradeOpen();
}
