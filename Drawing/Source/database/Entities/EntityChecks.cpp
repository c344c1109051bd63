#include "EntityChecks.h"

#include "CmColor.h"
#include "DbFiler.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "Host/HostReports.h"
#include "Objects/ObjectAudit.h"
#include <algorithm>
#include <cmath>

namespace {

struct CorrectedNormal {
  KvGeVector3d normal;
  KvUInt32 repair; // the message about the correction; 0 if the normal was valid
};

CorrectedNormal corrected(const KvGeVector3d& normal) {
  constexpr double kTolerance = 1e-8;
  if (normal.x == 0 && normal.y == 0 && normal.z == 1) return {normal, 0};
  // Scales the vector first, because the square of a large value would overflow. NaN fails both tests.
  const double scale = std::max({1.0, std::abs(normal.x), std::abs(normal.y), std::abs(normal.z)});
  const KvGeVector3d scaled = normal / scale;
  const double square = scaled.dotProduct(scaled);
  if (scale - 1 <= kTolerance && std::abs(square - 1) <= 2 * kTolerance) return {normal, 0};
  if (std::sqrt(square) >= 2 * kTolerance) return {scaled / std::sqrt(square), msgNormalized};
  return {KvGeVector3d::kZAxis, msgSetToZAxis};
}

void reportNormal(KvDbAuditInfo* audit, const KvDbObjectId& id, KvUInt32 repair) {
  if (id.isNull()) return;
  kvdbNoteRepaired(id);
  KvDbBaseHostAppServices& host = kvdbHostOf(id.database());
  const KvString found = host.formatMessage(msgNormalNotUnit);
  if (!audit) return host.warning(kvDbGetObjectIdName(id) + L":\n" + found);
  audit->errorsFound(1);
  if (audit->fixErrors()) audit->errorsFixed(1);
  audit->reportError(kvDbGetObjectIdName(id), found, host.formatMessage(msgIsInvalid), host.formatMessage(repair));
}

} // namespace

KvGeVector3d checkNormal(const KvGeVector3d& normal, KvDbAuditInfo* audit, KvDbObjectId id) {
  const CorrectedNormal result = corrected(normal);
  if (result.repair) reportNormal(audit, id, result.repair);
  return result.normal;
}

void kvdbAuditNormal(KvObjectAudit& audit, KvGeVector3d& normal) {
  const CorrectedNormal result = corrected(normal);
  if (result.repair && audit.reportInvalid(audit.text(msgNormalNotUnit), KvMessage(result.repair)))
    normal = result.normal;
}

void kvdbRepairNormal(KvGeVector3d& normal, const KvDbFiler* filer, const KvDbObjectId& id) {
  normal = checkNormal(normal, filer->getAuditInfo(), id);
}

bool kvDbAuditColorIndex(KvInt16& index, KvDbAuditInfo* audit, KvDbBaseHostAppServices* host, const KvDbObject* object,
                         KvUInt32 message, KvUInt32 argument) {
  if (index >= 0 && index <= KvCmEntityColor::kACIbyLayer) return true;
  audit->errorsFound(1);
  if (host) {
    KvString name = object ? kvDbGetObjectName(object) : KvString();
    if (message) name += L": " + host->formatMessage(message, argument);
    audit->reportError(name, host->formatMessage(msgColorIndex, index), host->formatMessage(msgNotAColor),
                       host->formatMessage(msgReplaced));
  }
  if (audit->fixErrors()) {
    index = KvCmEntityColor::kACIbyLayer;
    audit->errorsFixed(1);
  }
  return false;
}

bool kvDbAuditColor(KvCmColor& color, KvDbAuditInfo* audit, KvDbBaseHostAppServices* host, const KvDbObject* object,
                    KvUInt32 message, KvUInt32 argument) {
  if (!color.isByACI()) return true;
  KvInt16 index = static_cast<KvInt16>(color.colorIndex());
  if (kvDbAuditColorIndex(index, audit, host, object, message, argument)) return true;
  if (audit->fixErrors()) color.setColorMethod(KvCmEntityColor::kByLayer);
  return false;
}
