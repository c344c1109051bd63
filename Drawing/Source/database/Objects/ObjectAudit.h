// ObjectAudit: reports the errors of one object, and adds their number to the audit when it is destroyed. Without a
// KvDbAuditInfo it reports nothing, and all errors are repaired.
//
//   if (m_width < 0 && audit.report(audit.text(msgWidth, m_width), audit.text(msgMustBePositive), ...)) m_width = 1;
#pragma once

#include "DbHostAppServices.h"
#include "DbObject.h"
#include "DbRoot/KvAuditInfo.h"
#include "KvMessages.h"

class ObjectAudit {
public:
  ObjectAudit(const KvDbObjectId& id, KvDbAuditInfo* auditInfo); // opens the object; for write if it may repair it
  ObjectAudit(KvDbObject* object, KvDbAuditInfo* auditInfo);     // `object` must be open in the same way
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

  // Reports one error. Returns whether the caller is to repair it; the object is ready to be changed then.
  bool report(const KvString& value, const KvString& validation, const KvString& repair);
  bool count(); // counts an error without reporting it; returns the same as report()
  bool reportInvalid(const KvString& value, KvMessage repair) {
    return report(value, text(msgIsInvalid), text(repair));
  }
  void checkPositive(double& value, KvMessage what, double repair); // an error unless above 1e-10

private:
  KvDbAuditInfo* m_pInfo;
  const bool m_fixes;
  KvDbObjectPtr m_pObject;
  KvDbBaseHostAppServices& m_host;
  int m_errors = 0;
};

void kvdbAuditControlChars(KvString& text, ObjectAudit& audit); // removes them; reports one error for all

// Whether the id has no object. An object that is erased, or that cannot be opened, is not missing.
bool kvdbIsMissing(const KvDbObjectId& id);
inline bool kvdbIsPlausible(double value) { return value >= -1e100 && value <= 1e100; } // as a coordinate or angle
