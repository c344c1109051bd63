#include "DbRoot/KvAuditInfo.h"

#include "DbRoot/KvDbBaseHostAppServices.h"
#include <algorithm>
#include <atomic>
#include <limits>

namespace {

std::atomic<KvAuditInfo::ObjectNameFunc> g_objectName{nullptr};

KvString nameOf(const KvRxObject* object) {
  const KvAuditInfo::ObjectNameFunc objectName = g_objectName;
  const KvString name = objectName ? objectName(object) : KvString();
  const KvRxClass* cls = name.isEmpty() && object ? object->isA() : nullptr;
  return cls ? cls->name() : name;
}

void raise(int& count, int n) {
  using Limits = std::numeric_limits<int>;
  count = static_cast<int>(std::clamp<KvInt64>(KvInt64(count) + n, Limits::min(), Limits::max()));
}

} // namespace

void KvAuditInfo::setObjectNameFunc(ObjectNameFunc func) { g_objectName = func; }

KvAuditInfo::~KvAuditInfo() = default;
void KvAuditInfo::errorsFound(int n) { raise(m_numErrors, n); }
void KvAuditInfo::errorsFixed(int n) { raise(m_numFixes, n); }
void KvAuditInfo::entitiesChecked(int n) { raise(m_numEntities, n); }

void KvAuditInfo::reportError(const KvString& name, const KvString& value, const KvString& validation,
                              const KvString& defaultValue) {
  add({name, value, validation, defaultValue, true});
}

void KvAuditInfo::reportError(const KvRxObject* object, const KvString& value, const KvString& validation,
                              const KvString& defaultValue) {
  reportError(nameOf(object), value, validation, defaultValue);
}

void KvAuditInfo::reportInfo(const KvString& text) { add({text, KvString(), KvString(), KvString(), false}); }

void KvAuditInfo::add(const Report& report) {
  m_reports.push_back(report);
  if (!m_pServices) return;
  KvString line = report.name;
  for (const KvString* text : {&report.value, &report.validation, &report.defaultValue}) {
    if (text->isEmpty()) continue;
    if (!line.isEmpty()) line += L' ';
    line += *text;
  }
  m_pServices->auditPrintReport(this, line, 0);
}
