#include "ObjectAudit.h"

#include "Host/HostReports.h"
#include <string>

namespace {
bool repairs(const KvDbAuditInfo* auditInfo) { return !auditInfo || auditInfo->fixErrors(); }
} // namespace

ObjectAudit::ObjectAudit(const KvDbObjectId& id, KvDbAuditInfo* auditInfo)
    : ObjectAudit(id.safeOpenObject(repairs(auditInfo) ? KvDb::kForWrite : KvDb::kForRead).get(), auditInfo) {}

ObjectAudit::ObjectAudit(KvDbObject* object, KvDbAuditInfo* auditInfo)
    : m_pInfo(auditInfo), m_fixes(repairs(auditInfo)), m_pObject(object), m_host(kvdbHostOf(object->database())) {}

ObjectAudit::~ObjectAudit() {
  if (!m_pInfo || m_errors == 0) return;
  m_pInfo->errorsFound(m_errors);
  if (m_fixes) m_pInfo->errorsFixed(m_errors);
}

bool ObjectAudit::count() {
  if (m_fixes) m_pObject->assertWriteEnabled();
  ++m_errors;
  return m_fixes;
}

bool ObjectAudit::report(const KvString& value, const KvString& validation, const KvString& repair) {
  count();
  if (m_pInfo) m_pInfo->reportError(m_pObject, value, validation, repair);
  return m_fixes;
}

void ObjectAudit::checkPositive(double& value, KvMessage what, double repair) {
  if (!(value > 1e-10) && report(text(what, value), text(msgMustBePositive), text(msgSetToReal, repair)))
    value = repair;
}

bool kvdbIsMissing(const KvDbObjectId& id) {
  KvDbObjectPtr object;
  return !id.isValid() || id.openObject(object, KvDb::kForRead, true) == ePermanentlyErased;
}

void kvdbAuditControlChars(KvString& text, ObjectAudit& audit) {
  std::wstring plain = text.c_str();
  if (std::erase_if(plain, [](KvChar ch) { return ch > 0 && ch < L' '; }) == 0) return;
  const KvString shown = audit.fixes() ? KvString(plain.c_str()) : text;
  if (audit.report(audit.text(msgControlCharacters), shown, KvString())) text = shown;
}
