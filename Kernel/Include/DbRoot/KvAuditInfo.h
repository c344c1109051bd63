// KvAuditInfo: collects the results of an audit: the numbers of errors and fixes, and all reports in order. fixErrors()
// tells the audit whether to repair errors. reportError() does not change the counts: the audit calls errorsFound() and
// errorsFixed() itself. Only one thread at a time may use it.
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

  // --- counts, limited to the range of int
  virtual void errorsFound(int n);
  virtual void errorsFixed(int n);
  virtual void entitiesChecked(int n);
  int numErrors() const { return m_numErrors; }
  int numFixes() const { return m_numFixes; }
  int numEntities() const { return m_numEntities; }
  virtual void requestRegen() { m_regenRequested = true; } // the display is out of date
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

  // Sets the function that names objects in reports; the database module does so when it starts. The class name is used
  // without such a function, and if it returns an empty text.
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
