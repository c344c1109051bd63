/*
 * Finds render settings objects in the named objects dictionary of a drawing and creates them on
 * request. The macro at the end generates two functions for each entry: one returns the id, the
 * other passes that id to openOfClass.
 */
#include "DbRenderSettings.h"

#include "DbClassList.h"
#include "DbDatabase.h"
#include "DbNames.h"
#include "DbRoot/KvErrorWithId.h"
#include "SceneClasses.h"

namespace {

KvDbObjectId entryId(KvDbDatabase* database, const KvString& key, const KvString& className, bool createIfNotFound) {
  // Without a drawing, or without a dictionary when nothing may be created, the answer is a null
  // id and not an exception.
  if (!database || (!createIfNotFound && database->getNamedObjectsDictionaryId().isNull())) return KvDbObjectId();
  const KvDbDictionaryPtr named = database->getNamedObjectsDictionaryId().safeOpenObject();
  const KvDbObjectId id = named->getAt(key);
  if (!id.isNull() || !createIfNotFound) return id;
  // Made before the dictionary is opened for writing, so a failure here leaves the dictionary
  // alone.
  const KvDbObjectPtr object = kvdbNewSceneObject(className);
  if (const KvResult refused = named->upgradeOpen(); refused != eOk) throw KvError_WithId(refused, named->objectId());
  return named->setAt(key, object);
}

// The key may lead to an object of another class, or the class may not be registered. Both give
// null, so the caller never gets a pointer of the wrong type.
KvDbObjectPtr openOfClass(const KvDbObjectId& id, KvDb::OpenMode mode, const KvString& className) {
  const KvDbObjectPtr object = id.openObject(mode);
  const KvRxClass* cls = kvdbClassByName(className);
  return !object.isNull() && cls && object->isKindOf(cls) ? object : nullptr;
}

} // namespace

// madeClass is what a new entry becomes, while baseClass is what an existing one must be derived
// from.
#define KV_DEFINE_RENDER_ENTRY(Name, Result, key, madeClass, baseClass)                                                \
  KvDbObjectId kvdbGet##Name##Id(KvDbDatabase* database, bool createIfNotFound) {                                      \
    return entryId(database, key, madeClass, createIfNotFound);                                                        \
  }                                                                                                                    \
  KvSmartPtr<Result> kvdbGet##Name(KvDbDatabase* database, KvDb::OpenMode mode, bool createIfNotFound) {               \
    return openOfClass(kvdbGet##Name##Id(database, createIfNotFound), mode, baseClass);                                \
  }
KV_RENDER_ENTRIES(KV_DEFINE_RENDER_ENTRY)
