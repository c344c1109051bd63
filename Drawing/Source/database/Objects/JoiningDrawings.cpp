#include "JoiningDrawings.h"

#include "DbDatabase.h"
#include "DbObjectImpl.h"
#include "DbSymbolTableRecord.h"
#include "ReferencedIds.h"
#include "Tables/DbDrawingTables.h"
#include "Tables/StandIns.h"

bool kvdbCanJoin(const KvDbObject* object, const KvDbDatabase* drawing) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const KvDbDatabase* own = impl->database();
  if (!own || own == drawing) return true;
  if (impl->isDBRO() || own->xrefBlockId().originalDatabase() != drawing) return false;
  const auto leadsElsewhere = [&](KvDb::ReferenceType, const KvDbObjectId& id) {
    if (id.isNull() || id.database() == drawing) return false;
    const KvDbObjectPtr object = id.openObject();
    return object.isNull() || !kvdbHasFixedName(object); // each drawing has its own "ByLayer"
  };
  return kvdbReferencedIds(object, leadsElsewhere).isEmpty();
}

void kvdbJoinDrawingOf(KvDbObject* object, const KvDbObjectId& id) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (id.isNull() || impl->database() == id.originalDatabase()) return;
  if (!kvdbCanJoin(object, id.database())) throw KvError(eDifferentDatabase);
  impl->setDatabase(impl->database() ? id.database() : id.originalDatabase());
}

KvDbObjectId kvdbIdWithin(const KvDbDatabase* drawing, KvDbObjectId id) {
  if (!drawing || id.isNull() || id.originalDatabase() == drawing) return id;
  id.convertToRedirectedId();
  const KvDbDatabase* theirs = id.originalDatabase();
  if (!theirs || theirs == drawing || theirs->xrefBlockId().originalDatabase() != drawing) return id;
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
  if (record.isNull()) return id;
  return kvdbHasFixedName(record) ? kvdbStandInFor(id, drawing, [](const KvDbObjectId&) { return false; })
                                  : KvDbObjectId();
}
