// For modules that keep a drawing's books themselves. Nothing here is checked, announced or undone.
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
// Binds the object to the handle, and does no more: it gets no owner. A null handle becomes the next free one.
void kvDbMakeDBR(KvDbDatabase* database, KvDbObject* object, KvDbHandle& handle);

// While it lives, associations are told nothing of changes, or are told again. What a transaction has changed before is
// flushed first. eNoDatabase for null.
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
