#include "DbDatabaseAccess.h"

#include "DbDatabaseState.h"
#include "Variables/DbDrawingSettings.h"

#define KV_SILENT_SETTER(N, T)                                                                                         \
  void kvDbSet##N(KvDbDatabase& database, const T& value) { KvDbDrawingSettings::of(&database).set##N(value); }
KV_SILENT_SETTER(TDUUPDATE, KvDbDate)
KV_SILENT_SETTER(TDINDWG, KvDbDate)
KV_SILENT_SETTER(TDUSRTIMER, KvDbDate)
KV_SILENT_SETTER(UCSXDIR, KvGeVector3d)
KV_SILENT_SETTER(UCSYDIR, KvGeVector3d)
KV_SILENT_SETTER(DWGCODEPAGE, KvCodePageId)
KV_SILENT_SETTER(PSTYLEMODE, bool)
KV_SILENT_SETTER(TDUCREATE, KvDbDate)
KV_SILENT_SETTER(UCSORG, KvGePoint3d)
KV_SILENT_SETTER(PUCSORG, KvGePoint3d)
KV_SILENT_SETTER(PUCSXDIR, KvGeVector3d)
KV_SILENT_SETTER(PUCSYDIR, KvGeVector3d)
#undef KV_SILENT_SETTER

KvHandleTree* kvdbGetHandleTree(KvDbDatabase* database) {
  return database ? &KvDbDatabaseState::getImpl(database)->handleTree() : nullptr;
}

void kvDbMakeDBR(KvDbDatabase* database, KvDbObject* object, KvDbHandle& handle) {
  if (!database) throw KvError(eNoDatabase);
  if (!object) throw KvError(eNullObject);
  if (handle.isNull()) handle = database->handseed();
  database->getKvDbObjectId(handle, true).bindObject(object);
}

KvDbAssocDependencyNotificationDisabler::KvDbAssocDependencyNotificationDisabler(KvDbDatabase* database, bool disabled)
    : m_pDatabase(database), m_wasDisabled(isDisabled(database)) {
  disable(database, disabled);
}

KvDbAssocDependencyNotificationDisabler::~KvDbAssocDependencyNotificationDisabler() {
  try {
    disable(m_pDatabase, m_wasDisabled);
  } catch (...) { // thrown by a reactor while changes were flushed
    KvDbDatabaseState::getImpl(m_pDatabase)->setAssocDependencyNotificationDisabled(m_wasDisabled);
  }
}

bool KvDbAssocDependencyNotificationDisabler::isDisabled(const KvDbDatabase* database) {
  if (!database) throw KvError(eNoDatabase);
  return KvDbDatabaseState::getImpl(database)->assocDependencyNotificationDisabled();
}

void KvDbAssocDependencyNotificationDisabler::disable(KvDbDatabase* database, bool disabled) {
  if (disabled == isDisabled(database)) return;
  const KvDbDatabasePtr kept(database);
  database->flushAllTransactedChanges();
  KvDbDatabaseState::getImpl(database)->setAssocDependencyNotificationDisabled(disabled);
}
