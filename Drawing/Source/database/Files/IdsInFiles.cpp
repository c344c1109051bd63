#include "IdsInFiles.h"

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbEntity.h"
#include "DbFiler.h"
#include "DbSymUtl.h"
#include "Tables/StandIns.h"
#include "XData/XDataIteratorImpl.h"
#include <functional>

namespace {

bool writesDrawing(const KvDbFiler* filer) { return filer->isFile() && filer->database(); }

// AC1009 files contain only entities and records, and no handles of blocks.
bool hasHandleIn(KvDb::DwgVersion version, const KvDbObjectId& id) {
  if (version > KvDb::vAC12) return true;
  const KvRxClass* cls = id.objectClass();
  return cls->isDerivedFrom(KvDbEntity::desc()) ||
         (cls->isDerivedFrom(KvDbSymbolTableRecord::desc()) && !cls->isDerivedFrom(KvDbBlockTableRecord::desc()));
}

} // namespace

KvDbObjectId kvdbNeededInFile(const KvDbDatabase* drawing, const KvDbObjectId& id) {
  if (kvdbIsInFile(id)) return id;
  const KvDbObjectId other = kvdbStandInFor(id, drawing, std::not_fn(kvdbIsInFile));
  return kvdbIsInFile(other) ? other : KvDbObjectId();
}

KvDbObjectId kvdbIdInFile(const KvDbFiler* filer, KvDbObjectId id, bool isNeeded) {
  const KvDbDatabase* drawing = filer->database();
  if (id.isNull()) return id;
  if (id.originalDatabase() != drawing) id.convertToRedirectedId();
  if (id.originalDatabase() != drawing) return KvDbObjectId();
  if (isNeeded) id = kvdbNeededInFile(drawing, id);
  return kvdbIsInFile(id) ? id : KvDbObjectId();
}

void kvdbReplaceHandlesForFile(const KvDbFiler* filer, KvXDataIteratorImpl items) {
  if (!writesDrawing(filer)) return;
  for (KvXDataIteratorImpl::Entry entry; items.look(entry); items.next(entry)) {
    if (entry.type < KvDxfCode::LayerName || entry.type > KvDxfCode::HardOwnershipId) continue;
    const bool isNeeded = entry.type == KvDxfCode::LayerName || entry.type == KvDxfCode::HardPointerId;
    const KvDbHandle handle = items.getHandle();
    const KvDbObjectId id = kvdbIdInFile(filer, filer->database()->getKvDbObjectId(handle), isNeeded);
    const KvDbHandle other = hasHandleIn(filer->dwgVersion(), id) ? id.getHandle() : KvDbHandle();
    if (other != handle) items.setHandle(entry.restype, other);
  }
}

KvString kvdbNameForFiler(const KvDbFiler* filer, const KvDbObjectId& record) {
  return KvDbSymUtil::getSymbolName(writesDrawing(filer) ? kvdbIdInFile(filer, record, true) : record);
}
