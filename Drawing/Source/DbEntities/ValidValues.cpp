#include "ValidValues.h"

#include "DbFiler.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "Host/HostReports.h"

void kvdbRepairSize(double& size, double substitute, KvMessage what, const KvDbFiler* filer, const KvDbObject* object) {
  if (size > 0 && std::isfinite(size)) return;
  KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
  const KvString found = host.formatMessage(what, size);
  size = size < 0 && std::isfinite(size) ? -size : substitute;
  kvdbReportRepair(filer, object, found, host.formatMessage(msgIsInvalid), host.formatMessage(msgReplaced));
}
