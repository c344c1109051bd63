// Direct access to the data of a database, for modules that maintain it themselves. The setters do not check the
// values, do not notify reactors and do not record undo.
#pragma once

#include "DbDatabase.h"

class KvHandleTree;

void kvDbSetTDUUPDATE(KvDbDatabase& database, const KvDbDate& date);
void kvDbSetTDINDWG(KvDbDatabase& database, const KvDbDate& date);
void kvDbSetTDUSRTIMER(KvDbDatabase& database, const KvDbDate& date);
void kvDbSetUCSXDIR(KvDbDatabase& database, const KvGeVector3d& axis);
void kvDbSetUCSYDIR(KvDbDatabase& database, const KvGeVector3d& axis);
void kvDbSetDWGCODEPAGE(KvDbDatabase& database, const KvCodePageId& page);
void kvDbSetPSTYLEMODE(KvDbDatabase& database, const bool& isColorDependent);
void kvDbSetTDUCREATE(KvDbDatabase& database, const KvDbDate& date);
void kvDbSetUCSORG(KvDbDatabase& database, const KvGePoint3d& origin);
void kvDbSetPUCSORG(KvDbDatabase& database, const KvGePoint3d& origin);
void kvDbSetPUCSXDIR(KvDbDatabase& database, const KvGeVector3d& axis);
void kvDbSetPUCSYDIR(KvDbDatabase& database, const KvGeVector3d& axis);

KvHandleTree* kvdbGetHandleTree(KvDbDatabase* database);
// Assigns the handle to the object and gives it an id, but no owner. A null handle is replaced by the next free one. An
// object that has the handle already is replaced.
// Throws eNoDatabase and eNullObject if `database` or `object` is null.
void kvDbMakeDBR(KvDbDatabase* database, KvDbObject* object, KvDbHandle& handle);

// Suppresses the notification of associations during its lifetime, or enables it if `disabled` is false; the destructor
// restores the previous state. Pending changes of a transaction are sent first. Throws eNoDatabase if `database` is
// null.
class KvDbAssocDependencyNotificationDisabler {
public:
  explicit KvDbAssocDependencyNotificationDisabler(KvDbDatabase* database, bool disabled = true);
  ~KvDbAssocDependencyNotificationDisabler();
  KvDbAssocDependencyNotificationDisabler(const KvDbAssocDependencyNotificationDisabler&) = delete;
  KvDbAssocDependencyNotificationDisabler& operator=(const KvDbAssocDependencyNotificationDisabler&) = delete;

  static bool isDisabled(const KvDbDatabase* database);
  static void disable(KvDbDatabase* database, bool disabled);

private:
  KvDbDatabasePtr m_pDatabase;
  bool m_wasDisabled;
};
