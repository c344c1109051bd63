/*
 * Counts and reports the faults of one object and decides whether they may be corrected. A fault
 * is recorded first and a repair tried afterwards, so it stays counted as found when the repair is
 * refused. Simple corrections go through report(), after which the caller changes the object
 * itself. Corrections made of steps go through attempt(), which runs them so that a KvError turns
 * into a failed repair. The functions at the end answer questions about ids and strip text.
 */
#include "ObjectAudit.h"

#include "DbDictionary.h"
#include "Host/HostReports.h"
#include "Undo/AllOrNothing.h"
#include <algorithm>
#include <cmath>
#include <string>

namespace {

bool repairs(const KvDbAuditInfo* auditInfo) { return !auditInfo || auditInfo->fixErrors(); }

KvDbObjectPtr openedFor(const KvDbObjectId& id, const KvDbAuditInfo* auditInfo) {
  KvDbObjectPtr object;
  if (repairs(auditInfo) && id.openObject(object, KvDb::kForWrite) == eOk) return object;
  return id.safeOpenObject();
}

} // namespace

// The pointer from openedFor() lives until the delegated constructor has finished, and by then
// m_pObject holds its own reference.
KvObjectAudit::KvObjectAudit(const KvDbObjectId& id, KvDbAuditInfo* auditInfo)
    : KvObjectAudit(openedFor(id, auditInfo).get(), auditInfo) {}

KvObjectAudit::KvObjectAudit(KvDbObject* object, KvDbAuditInfo* auditInfo)
    : m_pInfo(auditInfo), m_fixes(repairs(auditInfo) && object->isWriteEnabled()), m_pObject(object),
      m_host(kvdbHostOf(object->database())) {}

void KvObjectAudit::found(const Fault& fault) {
  ++m_errors;
  if (!m_pInfo) return;
  m_pInfo->errorsFound(1);
  m_pInfo->reportError(m_pObject, fault.value, fault.validation, fault.repair);
}

bool KvObjectAudit::fixed() {
  if (m_pInfo) m_pInfo->errorsFixed(1);
  return true;
}

// A reactor may refuse the first change of the object. Then it keeps its other errors too.
bool KvObjectAudit::startRepair() {
  if (!m_fixes) return false;
  try {
    m_pObject->assertWriteEnabled();
  } catch (const KvError&) {
    // One refusal clears m_fixes for the rest of this audit, so later faults are reported without
    // another attempt.
    return m_fixes = false;
  }
  return fixed();
}

bool KvObjectAudit::report(const KvString& value, const KvString& validation, const KvString& repair) {
  found({value, validation, repair});
  return startRepair();
}

bool KvObjectAudit::repair(const KvString& value, const KvString& validation, const KvString& repair,
                           const Steps& steps) {
  return this->repair({Fault{value, validation, repair}}, steps);
}

bool KvObjectAudit::repair(const std::vector<Fault>& faults, const Steps& steps) {
  for (const Fault& fault : faults) found(fault);
  return attempt(static_cast<int>(faults.size()), [&] {
    // Asserted within the steps, so that a refusal by a reactor counts as a failed repair like any
    // other KvError.
    m_pObject->assertWriteEnabled();
    steps();
  });
}

bool KvObjectAudit::repairEntry(const KvString& value, KvMessage repairText, const Steps& steps) {
  found({value, text(msgIsInvalid), text(repairText)});
  return attempt(1, steps);
}

bool KvObjectAudit::attempt(int faults, const Steps& steps) {
  // Unlike in startRepair(), a failure leaves m_fixes set, so later repairs are still tried.
  const bool isRepaired = m_fixes && kvdbTryRepair(m_pObject->database(), steps);
  if (isRepaired && m_pInfo) m_pInfo->errorsFixed(faults);
  return isRepaired;
}

void KvObjectAudit::checkPositive(double& value, KvMessage what, double repair) {
  // The test is negated so that NaN, which is not greater than anything, counts as an error too.
  if (!(value > 1e-10 && std::isfinite(value)) &&
      report(text(what, value), text(msgMustBePositive), text(msgSetToReal, repair)))
    value = repair;
}

bool KvObjectAudit::checkFinite(std::initializer_list<double*> numbers) {
  const auto isFinite = [](const double* number) { return std::isfinite(*number); };
  if (std::ranges::all_of(numbers, isFinite) || !reportInvalid(text(msgNotFinite), msgSetToZero)) return false;
  for (double* number : numbers)
    if (!isFinite(number)) *number = 0;
  return true;
}

// While a file is read, the application is not asked, and nothing is taken back.
bool kvdbTryRepair(KvDbDatabase* database, const KvObjectAudit::Steps& steps) {
  if (!database || database->isDatabaseLoading()) {
    // A KvError thrown here reaches the caller instead of becoming false.
    steps();
    return true;
  }
  try {
    kvdbAllOrNothing(database, steps);
    return true;
  } catch (const KvError&) {
    return false;
  }
}

bool kvdbIsMissing(const KvDbObjectId& id) {
  KvDbObjectPtr object;
  return !id.isValid() || id.openObject(object, KvDb::kForRead, true) == ePermanentlyErased;
}

bool kvdbIsEntryOf(const KvDbObjectId& dictionaryId, const KvDbObjectId& object) {
  if (object.isErased() || !kvdbRefersTo(dictionaryId, KvDbDictionary::desc())) return false;
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(dictionaryId.openObject());
  return dictionary.isNull() || dictionary->has(object);
}

void kvdbAuditControlChars(KvString& text, KvObjectAudit& audit) {
  std::wstring plain = text.c_str();
  // Drops the codes 1 to 31: "A", a tab (9) and "B" become "AB".
  if (std::erase_if(plain, [](KvChar ch) { return ch > 0 && ch < L' '; }) == 0) return;
  const KvString shown = audit.fixes() ? KvString(plain.c_str()) : text;
  // If a reactor refuses the change, report() returns false and the text keeps its characters.
  if (audit.report(audit.text(msgControlCharacters), shown, KvString())) text = shown;
}
