// Audits: a plan loses a layer and a block that are still in use. The report says for each object what is wrong and how
// that is repaired: the walls move to another layer, and the block is restored, for both of its references at once. The
// repair can be undone.
#include "Chapters.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbSymUtl.h"

static void audit(KvDbDatabase* drawing, bool repairsErrors) {
  KvDbAuditInfo info;
  info.setFixErrors(repairsErrors);
  drawing->auditDatabase(&info);
  for (const KvAuditInfo::Report& report : info.reports())
    if (report.isError) // the object, what is wrong, and how it is repaired
      std::printf("  %s: %s - %s\n", report.name.toUtf8().c_str(), report.value.toUtf8().c_str(),
                  report.defaultValue.toUtf8().c_str());
    else
      std::printf("  %s\n", report.name.toUtf8().c_str());
}

void showAudits(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = createPlan(services);
  const auto erase = [](const KvDbObjectId& id) { kvThrowIfFailed(id.safeOpenObject(KvDb::kForWrite)->erase()); };
  erase(KvDbSymUtil::getLayerId(L"Walls", drawing));
  erase(KvDbSymUtil::getBlockId(L"Door", drawing));
  std::printf("What an audit finds:\n");
  audit(drawing, false);
  std::printf("Repaired:\n");
  audit(drawing, true);
  std::printf("Examined again:\n");
  audit(drawing, false);
  drawing->undo();
  std::printf("The repair undone:\n");
  audit(drawing, false);
}
