#include "ReferenceCheck.h"

#include "Database/DbDatabaseState.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbSymbolTableRecord.h"
#include "JoiningDrawings.h"
#include "Tables/DbDrawingTables.h"
#include "Tables/StandIns.h"

namespace {

// Also true for a loaded xref of the drawing: before that is unloaded, references to its objects are replaced.
bool isWithin(const KvDbDatabase* drawing, const KvDbObjectId& id) {
  const KvDbDatabase* theirs = id.originalDatabase();
  return theirs && (theirs == drawing || theirs->xrefBlockId().originalDatabase() == drawing);
}

// Records of a loaded xref that have no copy in the drawing cannot be saved with it. Returns the drawing's own
// "ByLayer" for that of the xref, and null for any other such record.
KvDbObjectId ownRecord(const KvDbDatabase* drawing, const KvDbObjectId& id) {
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
  if (record.isNull() || id.originalDatabase() == drawing) return id;
  return kvdbHasFixedName(record) ? kvdbStandInFor(id, drawing, [](const KvDbObjectId&) { return false; })
                                  : KvDbObjectId();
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
    KvDbObjectId own = id;
    own.convertToRedirectedId();
    if (isWithin(drawing, own))
      own = ownRecord(drawing, own);
    else if (!kvdbCanJoin(user, own.database()))
      return eDifferentDatabase;
    if (own.isNull()) return eDifferentDatabase;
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
