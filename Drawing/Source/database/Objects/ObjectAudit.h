// ObjectAudit: reports what is wrong with one object, and counts it when it goes. Without a context it is silent, and
// everything is to be repaired.
#pragma once

#include "DbHostAppServices.h"
#include "DbObject.h"
#include "DbRoot/KvAuditInfo.h"
#include "KvMessages.h"

class ObjectAudit {
public:
  ObjectAudit(const KvDbObjectId& id, KvDbAuditInfo* auditInfo); // opens the object, for write when it may repair
  ~ObjectAudit();
  ObjectAudit(const ObjectAudit&) = delete;
  ObjectAudit& operator=(const ObjectAudit&) = delete;

  bool fixes() const { return m_fixes; }
  KvDbObject* object() const { return m_pObject.get(); }
  template<class... Args> KvString text(KvMessage message, const Args&... args) const {
    return m_host.formatMessage(message, args...);
  }
  void report(const KvString& value, const KvString& validation, const KvString& repair);

private:
  KvDbAuditInfo* m_pInfo;
  const bool m_fixes;
  KvDbObjectPtr m_pObject;
  KvDbBaseHostAppServices& m_host;
  int m_errors = 0;
};
