// KvAuditInfo: what an audit reports to. It says whether errors are to be repaired, counts, and keeps every report in
// order. Reporting an error does not count it: the audit raises the counts itself. One thread at a time.
#pragma once

#include "KvString.h"
#include <vector>

class KvDbBaseHostAppServices;
class KvRxObject;

class KvAuditInfo {
public:
  KvAuditInfo() = default;
  KvAuditInfo(const KvAuditInfo&) = delete;
  KvAuditInfo& operator=(const KvAuditInfo&) = delete;
  virtual ~KvAuditInfo();

  bool fixErrors() const { return m_fixErrors; }
  void setFixErrors(bool fix) { m_fixErrors = fix; }

  // --- counts; they stop at the ends of their range
  virtual void errorsFound(int n);
  virtual void errorsFixed(int n);
  virtual void entitiesChecked(int n);
  int numErrors() const { return m_numErrors; }
  int numFixes() const { return m_numFixes; }
  int numEntities() const { return m_numEntities; }
  virtual void requestRegen() { m_regenRequested = true; } // what is displayed no longer holds
  bool isRegenRequested() const { return m_regenRequested; }

  // --- reports; the texts may be empty, the object may be null
  virtual void reportError(const KvString& name, const KvString& value, const KvString& validation,
                           const KvString& defaultValue);
  virtual void reportError(const KvRxObject* object, const KvString& value, const KvString& validation,
                           const KvString& defaultValue);
  virtual void reportInfo(const KvString& text);

  struct Report {
    KvString name, value, validation, defaultValue;
    bool isError;
  };
  const std::vector<Report>& reports() const { return m_reports; }
  void setHostAppServices(KvDbBaseHostAppServices* services) { m_pServices = services; } // prints each report as a line

  // How an object is called in reports. The drawing database sets it at its start. Without a function, and where it
  // answers an empty text, it is the class name.
  using ObjectNameFunc = KvString (*)(const KvRxObject*);
  static void setObjectNameFunc(ObjectNameFunc func);

private:
  void add(const Report& report);
  std::vector<Report> m_reports;
  KvDbBaseHostAppServices* m_pServices = nullptr;
  int m_numErrors = 0, m_numFixes = 0, m_numEntities = 0;
  bool m_fixErrors = false, m_regenRequested = false;
};

class KvDbAuditInfo : public KvAuditInfo {}; // the audit of a drawing
