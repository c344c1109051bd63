#include "JoiningDrawings.h"

#include "DbDatabase.h"
#include "DbObjectImpl.h"
#include "ReferencedIds.h"
#include "Tables/DbDrawingTables.h"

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
