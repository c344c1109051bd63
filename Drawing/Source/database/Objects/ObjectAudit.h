// ObjectAudit: reports what is wrong with one object, and counts it when it goes. Without a context it is silent, and
// everything is to be repaired.
//
//   if (m_width < 0 && audit.report(audit.text(msgWidth, m_width), audit.text(msgMustBePositive), ...)) m_width = 1;
#pragma once

#include "DbHostAppServices.h"
#include "DbObject.h"
#include "DbRoot/KvAuditInfo.h"
#include "KvMessages.h"

class ObjectAudit {
public:
  ObjectAudit(const KvDbObjectId& id, KvDbAuditInfo* auditInfo); // opens the object, for write when it may repair
  ObjectAudit(KvDbObject* object, KvDbAuditInfo* auditInfo);     // that is open in that way
  ~ObjectAudit();
  ObjectAudit(const ObjectAudit&) = delete;
  ObjectAudit& operator=(const ObjectAudit&) = delete;

  bool fixes() const { return m_fixes; }
  KvDbObject* object() const { return m_pObject.get(); }
  template<class... Args> KvString text(KvMessage message, const Args&... args) const {
    return m_host.formatMessage(message, args...);
  }
  KvDbAuditInfo* info() const { return m_pInfo; } // may be null
  int numErrors() const { return m_errors; }

  // One error. True when it is to be repaired: the object's undo image has been taken then.
  bool report(const KvString& value, const KvString& validation, const KvString& repair);
  bool count(); // the same without a report
  bool reportInvalid(const KvString& value, KvMessage repair) {
    return report(value, text(msgIsInvalid), text(repair));
  }
  void checkPositive(double& value, KvMessage what, double repair); // above 1e-10

private:
  KvDbAuditInfo* m_pInfo;
  const bool m_fixes;
  KvDbObjectPtr m_pObject;
  KvDbBaseHostAppServices& m_host;
  int m_errors = 0;
};

void kvdbAuditControlChars(KvString& text, ObjectAudit& audit); // one error for all of them; they are removed

// No object stands behind the id. One that is erased, or refuses to open, is not missing.
bool kvdbIsMissing(const KvDbObjectId& id);
inline bool kvdbIsPlausible(double value) { return value >= -1e100 && value <= 1e100; } // as a coordinate or angle
