// Values that the database stores without a setter. Only audits change them.
#include "Database/DbDatabaseImpl.h"
#include "DatabaseRecords.h"
#include "Variables/StoredVariables.h"

namespace {

// Gives the place in the database where the id itself is kept, so that store() can assign through
// it. Null means that the name belongs to no table id, and callers then look for a stored
// variable.
KvDbHardOwnershipId* ownIdNamed(KvDbDatabase* database, const KvString& name) {
  if (name == L"KvDbDictionary") return &KvDbDrawingDictionaries::of(database).namedObjectsDictionaryId();
  return KvDbDrawingTables::of(database).tableId(name);
}

const KvStoredVariable& variableNamed(const KvString& name) {
  const KvStoredVariable* variable = kvdbFindStoredVariable(name);
  if (!variable) throw KvError(eKeyNotFound);
  return *variable;
}

// The alternative that the result holds, an object id or a number, tells change() which form to
// write.
KvStoredValue stored(KvDbDatabase* database, const KvString& name) {
  if (const KvDbHardOwnershipId* id = ownIdNamed(database, name))
    return KvStoredValue(std::in_place_type<KvDbObjectId>, *id);
  return variableNamed(name).get(KvDbDrawingSettings::of(database));
}

void store(KvDbDatabase* database, const KvString& name, const KvStoredValue& value) {
  KvDbHardOwnershipId* const id = ownIdNamed(database, name);
  if (!id) return variableNamed(name).set(KvDbDrawingSettings::of(database), value);
  *id = std::get<KvDbObjectId>(value);
  // What was remembered under the old id must be dropped once the id has changed, or lookups could
  // still give the earlier standard objects.
  KvDbDrawingTables::of(database).forgetStandardRecords();
  KvDbDrawingDictionaries::of(database).forgetStandardDictionaries();
}

void change(KvDbDatabase* database, const KvString& name, const KvStoredValue& value) {
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(database, kUndoPlainValue)) {
    // The old value must be read before store() replaces it. The record holds the name, a flag for
    // an id, and the value, in the order in which kvdbReplayPlainValue reads them.
    const KvStoredValue old = stored(database, name);
    const KvDbObjectId* id = std::get_if<KvDbObjectId>(&old);
    undo->wrString(name);
    undo->wrBool(id != nullptr);
    id ? undo->wrHardPointerId(*id) : undo->wrInt64(std::get<KvInt64>(old));
  }
  store(database, name, value);
}

} // namespace

void kvdbSetPlainValue(KvDbDatabase* database, const KvString& name, const KvDbObjectId& id) {
  change(database, name, KvStoredValue(std::in_place_type<KvDbObjectId>, id));
}
void kvdbSetPlainValue(KvDbDatabase* database, const KvString& name, KvInt64 number) { change(database, name, number); }

// Replay sets the value through change(), so it records the value that it replaces if a record is
// due. After a change from 3 to 5, replay sets 3 and records 5.
void kvdbReplayPlainValue(KvDbDatabase* database, int, KvDbDwgFiler* filer) {
  const KvString name = filer->rdString();
  if (filer->rdBool()) return kvdbSetPlainValue(database, name, filer->rdHardPointerId());
  kvdbSetPlainValue(database, name, filer->rdInt64());
}
