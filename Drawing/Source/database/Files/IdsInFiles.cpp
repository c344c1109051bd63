#include "IdsInFiles.h"

#include "DbDatabase.h"
#include "DbEntity.h"
#include "DbFiler.h"
#include "DbSymUtl.h"
#include "Tables/DbDrawingTables.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Tables/StandIns.h"
#include "XData/XDataIteratorImpl.h"
#include <functional>

namespace {

bool writesDrawing(const KvDbFiler* filer) { return filer->isFile() && filer->database(); }

// In AC1009 files, only entities have handles. Layers are written by their names.
bool canBeWritten(const KvDbObjectId& id, KvDxfCode::Type as, KvDb::DwgVersion version) {
  return version > KvDb::vAC12 || as == KvDxfCode::LayerName || id.objectClass()->isDerivedFrom(KvDbEntity::desc());
}

// Whether the item at `position` is a dimension override: 1000 "DSTYLE"  1002 "{"  for each override 1070 and its value
// 1002 "}"
bool isDimOverride(KvXDataIteratorImpl items, KvUInt32 position) {
  // The string "DSTYLE" switches this on, "{" and the values keep it on, and "}" switches it off.
  // A handle between the braces therefore gives true and one after them false.
  bool isWithin = false;
  KvXDataIteratorImpl::Entry entry;
  for (; items.position() < position && items.look(entry); items.next(entry))
    if (entry.restype == 1000 || entry.restype == 1002) {
      const KvString text = items.getString();
      isWithin = text == L"DSTYLE" || (isWithin && text != L"}");
    }
  return isWithin;
}

} // namespace

KvDbObjectId kvdbNeededInFile(const KvDbDatabase* drawing, const KvDbObjectId& id) {
  if (kvdbIsInFile(id)) return id;
  const KvDbObjectId other = kvdbStandInFor(id, drawing, std::not_fn(kvdbIsInFile));
  return kvdbIsInFile(other) ? other : KvDbObjectId();
}

std::map<KvDbObjectId, KvDbObjectId> kvdbStandInsInFile(const KvDbDatabase* drawing) {
  std::map<KvDbObjectId, KvDbObjectId> standIns;
  for (const KvDbDrawingTables::Slot& slot : KvDbDrawingTables::of(drawing).slots())
    if (const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(slot.id->openObject()); !table.isNull())
      for (const KvDbObjectId& id : implOf<KvDbSymbolTableImpl>(table)->items())
        if (!id.isNull() && id->flags(kReferencedOnDisk) && !kvdbIsInFile(id))
          standIns[id] = kvdbNeededInFile(drawing, id);
  return standIns;
}

KvDbObjectId kvdbIdInFile(const KvDbFiler* filer, KvDbObjectId id, bool isNeeded) {
  const KvDbDatabase* drawing = filer->database();
  if (id.isNull()) return id;
  if (id->baseDatabase() != drawing) {
    // An id from another database is acceptable only if its redirected form originates in this
    // drawing.
    id.convertToRedirectedId();
    if (id.originalDatabase() != drawing) return KvDbObjectId();
  }
  if (kvdbIsInFile(id)) return id;
  return isNeeded ? kvdbNeededInFile(drawing, id) : KvDbObjectId();
}

void kvdbReplaceHandlesForFile(const KvDbFiler* filer, KvXDataIteratorImpl items) {
  if (!writesDrawing(filer)) return;
  const KvXDataIteratorImpl first = items;
  for (KvXDataIteratorImpl::Entry entry; items.look(entry); items.next(entry)) {
    // The comparison relies on the numeric order of the codes: what lies outside this range is not
    // treated as a handle.
    if (entry.type < KvDxfCode::LayerName || entry.type > KvDxfCode::HardOwnershipId) continue;
    const bool isNeeded = entry.type == KvDxfCode::LayerName || entry.type == KvDxfCode::HardPointerId;
    const KvDbHandle handle = items.getHandle();
    const KvDbObjectId present = filer->database()->getKvDbObjectId(handle);
    KvDbObjectId id = kvdbIdInFile(filer, present, isNeeded);
    if (id.isNull() && entry.restype == 1005 && isDimOverride(first, items.position()))
      id = kvdbIdInFile(filer, present, true);
    const KvDbHandle other = canBeWritten(id, entry.type, filer->dwgVersion()) ? id.getHandle() : KvDbHandle();
    if (other != handle) items.setHandle(entry.restype, other);
  }
}

KvDbObjectId kvdbRecordForFiler(const KvDbFiler* filer, const KvDbObjectId& record) {
  return writesDrawing(filer) ? kvdbIdInFile(filer, record, true) : record;
}

// Replaces the record before asking for its name, so names and ids in the same file lead to the
// same record.
KvString kvdbNameForFiler(const KvDbFiler* filer, const KvDbObjectId& record) {
  return KvDbSymUtil::getSymbolName(kvdbRecordForFiler(filer, record));
}
