#include "ReferenceCheck.h"

#include "Database/DbDatabaseState.h"
#include "DbRoot/KvErrorWithId.h"
#include "JoiningDrawings.h"

namespace {

// Also true for a loaded xref of the drawing: before that is unloaded, references to its objects are replaced.
bool isWithin(const KvDbDatabase* drawing, const KvDbObjectId& id) {
  const KvDbDatabase* theirs = id.originalDatabase();
  return theirs && (theirs == drawing || theirs->xrefBlockId().originalDatabase() == drawing);
}

} // namespace

bool kvdbKeepsReferences(const KvDbObject* user) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(user);
  const KvDbDatabaseState* drawing = KvDbDatabaseState::getImpl(impl->database());
  return user->isUndoing() || impl->isBeingRead() || impl->isKvDbObjectIdsInFlux() ||
         (drawing && (drawing->isDatabaseLoading() || drawing->isPerformingDbUndo()));
}

bool kvdbRefersTo(KvDbObjectId id, const KvRxClass* cls) {
  id.convertToRedirectedId();
  return !id.isErased() && id.objectClass()->isDerivedFrom(cls);
}

KvResult kvdbCheckReference(const KvDbObject* user, KvDbObjectId& id, const KvRxClass* cls) {
  if (id.isNull() || kvdbKeepsReferences(user)) return eOk;
  if (const KvDbDatabase* drawing = user->database(); drawing && id.originalDatabase() != drawing) {
    const KvDbObjectId own = kvdbIdWithin(drawing, id);
    if (own.isNull() || (!isWithin(drawing, own) && !kvdbCanJoin(user, own.database()))) return eDifferentDatabase;
    id = own;
  }
  if (id.isErased()) return eWasErased;
  return kvdbRefersTo(id, cls) ? eOk : eWrongClass;
}

KvDbObjectId kvdbCheckedReference(const KvDbObject* user, KvDbObjectId id, const KvRxClass* cls) {
  if (const KvResult refused = kvdbCheckReference(user, id, cls); refused != eOk)
    throw KvError_WithId(refused, id, KvString());
  return id;
}
