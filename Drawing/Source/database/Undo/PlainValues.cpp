// Values that the database stores without a setter. Only audits change them.
#include "Database/DbDatabaseImpl.h"
#include "DatabaseRecords.h"
#include "Variables/StoredVariables.h"

namespace {

KvDbHardOwnershipId* ownIdNamed(KvDbDatabase* database, const KvString& name) {
  if (name == L"KvDbDictionary") return &KvDbDrawingDictionaries::of(database).namedObjectsDictionaryId();
  return KvDbDrawingTables::of(database).tableId(name);
}

KvStoredValue exchange(KvDbDatabase* database, const KvString& name, const KvStoredValue& value) {
  if (KvDbHardOwnershipId* id = ownIdNamed(database, name)) {
    const KvDbObjectId old = *id;
    *id = std::get<KvDbObjectId>(value);
    KvDbDrawingTables::of(database).forgetStandardRecords();
    KvDbDrawingDictionaries::of(database).forgetStandardDictionaries();
    return KvStoredValue(std::in_place_type<KvDbObjectId>, old);
  }
  const KvStoredVariable* variable = kvdbFindStoredVariable(name);
  if (!variable) throw KvError(eKeyNotFound);
  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database);
  const KvStoredValue old = variable->get(settings);
  variable->set(settings, value);
  return old;
}

void change(KvDbDatabase* database, const KvString& name, const KvStoredValue& value) {
  KvDbDwgFiler* undo = kvdbBeginUndoRecord(database, kUndoPlainValue);
  const KvStoredValue old = exchange(database, name, value);
  if (!undo) return;
  undo->wrString(name);
  const KvDbObjectId* id = std::get_if<KvDbObjectId>(&old);
  undo->wrBool(id != nullptr);
  id ? undo->wrHardPointerId(*id) : undo->wrInt64(std::get<KvInt64>(old));
}

} // namespace

void kvdbSetPlainValue(KvDbDatabase* database, const KvString& name, const KvDbObjectId& id) {
  change(database, name, KvStoredValue(std::in_place_type<KvDbObjectId>, id));
}
void kvdbSetPlainValue(KvDbDatabase* database, const KvString& name, KvInt64 number) { change(database, name, number); }

void kvdbReplayPlainValue(KvDbDatabase* database, int, KvDbDwgFiler* filer) {
  const KvString name = filer->rdString();
  if (filer->rdBool()) return kvdbSetPlainValue(database, name, filer->rdHardPointerId());
  kvdbSetPlainValue(database, name, filer->rdInt64());
}
