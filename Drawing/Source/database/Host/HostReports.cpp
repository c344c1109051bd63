#include "HostReports.h"

#include "DbDatabase.h"
#include "DbDxfLoader.h"
#include "DbFiler.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"

KvDbBaseHostAppServices& kvdbHostOf(const KvDbDatabase* database) {
  static KvStaticRxObject<KvDbBaseHostAppServices> s_none;
  KvDbBaseHostAppServices* services = database ? database->appServices() : nullptr;
  return services ? *services : s_none;
}

void kvdbWarn(KvResult code, const KvDbObjectId& id) {
  if (KvDbHostAppServices* host = id.database() ? id.database()->appServices() : nullptr) host->warning(code, id);
}

void kvdbReportRepair(const KvDbFiler* filer, const KvDbObject* object, const KvString& value,
                      const KvString& validation, const KvString& repair) {
  if (KvDbAuditInfo* audit = filer->getAuditInfo()) {
    audit->reportError(object, value, validation, repair);
    audit->errorsFound(1);
    audit->errorsFixed(1);
  } else {
    kvdbHostOf(filer->database()).warning(kvDbGetObjectName(object) + L": " + value + L" - " + repair);
  }
}

void kvdbReportUndefined(const KvDbFiler* filer, const KvDbObject* object, const KvString& value,
                         const KvString& repair) {
  KvDbDxfLoader* loader = filer->controller() ? filer->controller()->castToDxfLoader() : nullptr;
  if (filer->getAuditInfo() || (loader && loader->isNewComplaint(value + repair)))
    kvdbReportRepair(filer, object, value, kvdbHostOf(filer->database()).formatMessage(msgIsInvalid), repair);
}
