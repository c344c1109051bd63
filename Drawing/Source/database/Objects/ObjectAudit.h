// KvObjectAudit: reports and counts the errors of one object. Without a KvDbAuditInfo it reports nothing, and all
// errors are repaired.
//
//   if (m_width < 0 && audit.report(audit.text(msgWidth, m_width), audit.text(msgMustBePositive), ...)) m_width = 1;
//
// A repair that changes other objects too consists of steps, which an application may refuse:
//
//   audit.repair(audit.text(msgRecordMissing, name), audit.text(msgIsInvalid), audit.text(msgCreated), [&] {
//     table->add(record);
//   });
#pragma once

#include "DbHostAppServices.h"
#include "DbObject.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvErrorWithId.h"
#include "KvMessages.h"
#include "ReferenceCheck.h"
#include <functional>
#include <initializer_list>
#include <vector>

class KvObjectAudit {
public:
  // Opens the object, for write if errors are to be repaired. If that is refused, errors are only reported. Throws the
  // error if the object cannot be opened for read either.
  KvObjectAudit(const KvDbObjectId& id, KvDbAuditInfo* auditInfo);
  KvObjectAudit(KvDbObject* object, KvDbAuditInfo* auditInfo); // `object` must be open in the same way
  KvObjectAudit(const KvObjectAudit&) = delete;
  KvObjectAudit& operator=(const KvObjectAudit&) = delete;

  bool fixes() const { return m_fixes; }
  KvDbObject* object() const { return m_pObject.get(); }
  template<class... Args> KvString text(KvMessage message, const Args&... args) const {
    return m_host.formatMessage(message, args...);
  }
  KvDbAuditInfo* info() const { return m_pInfo; } // may be null
  int numErrors() const { return m_errors; }

  // Reports one error. Returns whether the caller is to repair it; the object is ready to be changed then.
  bool report(const KvString& value, const KvString& validation, const KvString& repair);
  bool reportInvalid(const KvString& value, KvMessage repair) {
    return report(value, text(msgIsInvalid), text(repair));
  }
  void checkPositive(double& value, KvMessage what, double repair); // an error unless finite and above 1e-10
  // Reports numbers that are infinite or undefined, all as one error, and sets them to 0. Returns whether it did so.
  bool checkFinite(std::initializer_list<double*> numbers);

  // Reports one error and, if errors are repaired, runs `steps`, with the object ready to be changed. If they throw a
  // KvError, their changes are taken back, and the error counts as found but not as fixed. Returns whether it is fixed.
  using Steps = std::function<void()>;
  bool repair(const KvString& value, const KvString& validation, const KvString& repair, const Steps& steps);
  bool repairInvalid(const KvString& value, KvMessage repairText, const Steps& steps) {
    return repair(value, text(msgIsInvalid), text(repairText), steps);
  }
  // The same, but `steps` must record their changes for undo, since the object is not stored as a whole. Use it for the
  // entries of lists: if thousands are wrong, storing the list each time would take too long.
  bool repairEntry(const KvString& value, KvMessage repairText, const Steps& steps);
  // The same for several errors that are repaired together.
  struct Fault {
    KvString value, validation, repair;
  };
  bool repair(const std::vector<Fault>& faults, const Steps& steps);

private:
  void found(const Fault& fault);
  bool attempt(int faults, const Steps& steps);
  bool startRepair();
  bool fixed(); // returns true

  KvDbAuditInfo* m_pInfo;
  bool m_fixes;
  KvDbObjectPtr m_pObject;
  KvDbBaseHostAppServices& m_host;
  int m_errors = 0;
};

// Runs the steps of a repair. If they throw a KvError, takes their changes back and returns false.
bool kvdbTryRepair(KvDbDatabase* database, const KvObjectAudit::Steps& steps);

void kvdbAuditControlChars(KvString& text, KvObjectAudit& audit); // removes them; reports one error for all

// Runs a part of an audit, which ends early if it needs an object that refuses to be opened.
template<class Part> void kvdbPassOverRefusals(Part part) {
  try {
    part();
  } catch (const KvError_WithId& error) {
    if (KvDbObjectId(error.id()).isErased()) throw;
  }
}

// Whether the id has no object. An object that is erased, or that cannot be opened, is not missing.
bool kvdbIsMissing(const KvDbObjectId& id);
// Whether the object is an entry of the dictionary and not erased. Returns true if the dictionary refuses to be opened.
bool kvdbIsEntryOf(const KvDbObjectId& dictionary, const KvDbObjectId& object);
inline bool kvdbIsPlausible(double value) { return value >= -1e100 && value <= 1e100; } // as a coordinate or angle
