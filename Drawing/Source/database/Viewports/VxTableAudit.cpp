// Files up to AC1015 list the viewports of paper space in the VX table. This is checked when such a file is recovered;
// later the table is out of date until the drawing is saved.
#include "Database/DbDatabaseImpl.h"
#include "DbBlockTableRecord.h"
#include "DbObjectName.h"
#include "DbViewportImpl.h"
#include "Host/HostReports.h"
#include "Objects/ObjectAudit.h"
#include "Views/DbVXTableImpl.h"

namespace {

// A link holds only if both ends agree: the id kept by the viewport opens as a VX record, and that
// record names this same viewport. Of two viewports with the same record id, at most one passes.
bool isLinked(const KvDbViewport* viewport) {
  const KvDbVXTableRecordPtr record =
      KvDbVXTableRecord::cast(KvDbObjectId(reading<KvDbViewportImpl>(viewport)->m_vxRecordId).openObject());
  return !record.isNull() && record->viewportEntityId() == viewport->objectId();
}

// One unlinked viewport is enough, because the repair takes the whole drawing and not a single
// viewport. A null id means that all are linked.
KvDbObjectId findUnlinkedViewport(const KvDbObjectId& space) {
  for (const KvDbEntityPtr entity : KvDbBlockTableRecordPtr(space.safeOpenObject())->entities())
    if (const KvDbViewportPtr viewport = KvDbViewport::cast(entity); !viewport.isNull() && !isLinked(viewport))
      return viewport->objectId();
  return KvDbObjectId();
}

} // namespace

void KvDbDatabaseImpl::auditFinal(KvDbAuditInfo* auditInfo) {
  KvDbDatabase* drawing = database();
  KvDbBaseHostAppServices& host = kvdbHostOf(drawing);
  const KvString invalid = host.formatMessage(msgIsInvalid), rebuilt = host.formatMessage(msgRebuilt);
  const KvDbVXTablePtr table = KvDbVXTable::cast(vxTableId().openObject());
  // Searched before auditRecords can erase anything, so the result shows the links as they were
  // loaded.
  const KvDbObjectId unlinked = findUnlinkedViewport(drawing->getPaperSpaceId());
  // The error counts even when nothing may be changed; it counts as fixed only once updateVxTable
  // has returned.
  const auto report = [&](const auto& subject, const KvString& value) {
    auditInfo->errorsFound(1);
    auditInfo->reportError(subject, value, invalid, rebuilt);
    if (!auditInfo->fixErrors()) return;
    KvDbVXTable::updateVxTable(drawing);
    auditInfo->errorsFixed(1);
  };
  // Faulty records are already reported by auditRecords, so the second branch rebuilds the table
  // without another report. With fixing off, that branch is passed over and an unlinked viewport
  // is still reported.
  if (table.isNull())
    report(host.formatMessage(msgDefaultTables), host.formatMessage(msgTable, KvString(L"VX")));
  else if (!implOf<KvDbVXTableImpl>(table)->auditRecords(auditInfo) && auditInfo->fixErrors())
    KvDbVXTable::updateVxTable(drawing);
  else if (!unlinked.isNull())
    report(unlinked.openObject().get(), host.formatMessage(msgBadViewportRecordLink));
}
