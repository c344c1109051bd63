/*
 * Passes on errors that were repaired while reading, and losses while saving. With an audit, a
 * repair goes into its report and its counts; without one, it becomes a warning to the services of
 * the drawing. The public functions find the audit and the drawing from a filer or an object and
 * leave the rest to report.
 */
#include "HostReports.h"

#include "DbDatabase.h"
#include "DbDxfLoader.h"
#include "DbFiler.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"

// The result is a valid reference even for a null drawing or one without services, so callers need
// no test.
KvDbBaseHostAppServices& kvdbHostOf(const KvDbDatabase* database) {
  static KvStaticRxObject<KvDbBaseHostAppServices> s_none;
  KvDbBaseHostAppServices* services = database ? database->appServices() : nullptr;
  return services ? *services : s_none;
}

void kvdbWarn(KvResult code, const KvDbObjectId& id) {
  if (KvDbHostAppServices* host = id.database() ? id.database()->appServices() : nullptr) host->warning(code, id);
}

void kvdbNoteRepaired(const KvDbObjectId& id) {
  if (!id.isNull()) id->setFlags(kObjectModified, kObjectModified);
}

namespace {

void report(KvDbAuditInfo* audit, const KvDbDatabase* database, const KvDbObject* object, const KvString& value,
            const KvString& validation, const KvString& repair) {
  if (object) kvdbNoteRepaired(object->objectId());
  // The warning has the form "name: value - repair"; the validation text appears only in an audit.
  if (!audit) return kvdbHostOf(database).warning(kvDbGetObjectName(object) + L": " + value + L" - " + repair);
  audit->reportError(object, value, validation, repair);
  // The error is already repaired when it is reported, so found and fixed rise together.
  audit->errorsFound(1);
  audit->errorsFixed(1);
}

} // namespace

void kvdbReportRepair(const KvDbFiler* filer, const KvDbObject* object, const KvString& value,
                      const KvString& validation, const KvString& repair) {
  report(filer->getAuditInfo(), filer->database(), object, value, validation, repair);
}

// Takes the drawing from the object, which therefore must not be null.
void kvdbReportRepair(KvDbAuditInfo* audit, const KvDbObject* object, const KvString& value, const KvString& validation,
                      const KvString& repair) {
  report(audit, object->database(), object, value, validation, repair);
}

void kvdbWarnOfLoss(const KvDbFiler* filer, KvMessage message) {
  KvDbFilerController* file = filer->isFile() ? filer->controller() : nullptr;
  KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
  // A stream buffer marks the controller as saving. The test also keeps file from being null in
  // the next line, and isFirstLoss is asked only during a save.
  const bool isSaving = file && file->getStreamBuf();
  if (isSaving && file->isFirstLoss(message)) host.warning(host.formatMessage(message));
}

void kvdbReportUndefined(const KvDbFiler* filer, const KvDbObject* object, const KvString& value,
                         const KvString& repair) {
  KvDbDxfLoader* loader = filer->controller() ? filer->controller()->castToDxfLoader() : nullptr;
  // An audit gets every occurrence. The loader compares value and repair together, so the same
  // name with another repair is reported again.
  if (filer->getAuditInfo() || (loader && loader->isFirstReport(value + repair)))
    kvdbReportRepair(filer, object, value, kvdbHostOf(filer->database()).formatMessage(msgIsInvalid), repair);
}
