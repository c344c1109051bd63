/*
 * Decides whether an object may refer to another, and opens or erases what an id leads to. Setters
 * enter through kvdbCheckReference, which looks for the id's counterpart in the user's drawing,
 * tests for erasure, then for the class through kvdbRefersTo, and joins drawings last. Objects
 * still in the file are read through kvdbOpenUnlessErased, so a failed reading is thrown and does
 * not pass for a missing object.
 */
#include "ReferenceCheck.h"

#include "Database/DbDatabaseState.h"
#include "DbDwgClassMap.h"
#include "DbFiler.h"
#include "DbPlaceHolder.h"
#include "DbRoot/KvErrorWithId.h"
#include "JoiningDrawings.h"
#include "Module/LibraryClasses.h"

namespace {

// Also true for a loaded xref of the drawing: before that is unloaded, references to its objects are replaced.
bool isWithin(const KvDbDatabase* drawing, const KvDbObjectId& id) {
  const KvDbDatabase* theirs = id.originalDatabase();
  return theirs && (theirs == drawing || theirs->xrefBlockId().originalDatabase() == drawing);
}

bool mayBeOfOtherModule(const KvRxClass* cls) {
  // A proxy stands for an object whose class is not loaded, so it passes even if the library knows
  // the proxy class itself.
  const bool isProxy = kvdbIsOfDwgClass(cls, kProxyObjectClass) || kvdbIsOfDwgClass(cls, kProxyEntityClass);
  return cls->isDerivedFrom(KvDbObject::desc()) &&
         (!kvdbIsLibraryClass(cls) || isProxy || cls == KvDbPlaceHolder::desc());
}

} // namespace

bool kvdbKeepsReferences(const KvDbObject* user) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(user);
  const KvDbDatabaseState* drawing = KvDbDatabaseState::getImpl(impl->database());
  return user->isUndoing() || impl->isBeingRead() || impl->isKvDbObjectIdsInFlux() ||
         (drawing && (drawing->isDatabaseLoading() || drawing->isPerformingDbUndo()));
}

KvDbObjectPtr kvdbOpenUnlessErased(KvDbObjectId id, KvDb::OpenMode mode, bool openErased) {
  KvDbObjectPtr object = id.openObject(mode, openErased);
  if (!object.isNull() || id.isErased()) return object;
  id.convertToRedirectedId();
  return id.objectLeftOnDisk() ? id.safeOpenObject(mode, openErased) : nullptr;
}

bool kvdbRefersTo(KvDbObjectId id, const KvRxClass* cls) {
  id.convertToRedirectedId();
  // Only the reading matters, so the opened object is dropped. It must come before the id is asked
  // whether it is erased and for its class.
  if (id.objectLeftOnDisk()) (void)kvdbOpenUnlessErased(id);
  if (id.isErased()) return false;
  const KvRxClass* own = id.objectClass();
  // kClassOfOtherModule is null, so it must be told apart before isDerivedFrom would get it.
  return cls == kClassOfOtherModule ? mayBeOfOtherModule(own) : own->isDerivedFrom(cls);
}

bool kvdbFitsReference(const KvDbFiler* filer, const KvDbObjectId& id, const KvRxClass* cls) {
  return filer->filerType() != KvDbFiler::kBagFiler || id.isNull() || kvdbRefersTo(id, cls);
}

KvResult kvdbCheckReference(KvDbObject* user, KvDbObjectId& id, const KvRxClass* cls) {
  if (id.isNull() || kvdbKeepsReferences(user)) return eOk;
  KvDbObjectId own = id;
  if (const KvDbDatabase* drawing = user->database(); drawing && id.originalDatabase() != drawing) {
    own = kvdbIdWithin(drawing, id);
    if (own.isNull() || (!isWithin(drawing, own) && !kvdbCanJoin(user, own.database()))) return eDifferentDatabase;
  }
  if (own.isErased()) return eWasErased;
  if (!kvdbRefersTo(own, cls)) return eWrongClass;
  // Joining comes after all tests, and `id` is assigned only then: a refusal leaves the caller's
  // id as it was.
  if (!user->isDBRO() && !(user->database() && isWithin(user->database(), own))) kvdbJoinDrawingOf(user, own);
  id = own;
  return eOk;
}

KvDbObjectId kvdbCheckedReference(KvDbObject* user, KvDbObjectId id, const KvRxClass* cls) {
  if (const KvResult refused = kvdbCheckReference(user, id, cls); refused != eOk)
    throw KvError_WithId(refused, id, KvString());
  return id;
}

KvResult kvdbEraseOwned(const KvDbObjectId& owner, const KvDbObjectId& id) {
  const KvDbObjectPtr object = id.openObject();
  // Ownership is compared while the object is open for reading, so one with another owner is never
  // upgraded for writing.
  if (object.isNull() || object->ownerId() != owner) return eOk;
  const KvResult refused = object->upgradeOpen();
  return refused == eOk ? object->erase() : refused;
}
