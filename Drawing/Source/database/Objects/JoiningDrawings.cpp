#include "JoiningDrawings.h"

#include "DbDatabase.h"
#include "DbLinetypeTableRecord.h"
#include "DbObjectImpl.h"
#include "ReferencedIds.h"

bool kvdbCanJoin(const KvDbObject* object, const KvDbDatabase* drawing) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const KvDbDatabase* own = impl->database();
  if (!own || own == drawing) return true;
  if (impl->isDBRO() || own->xrefBlockId().originalDatabase() != drawing) return false;
  const auto leadsElsewhere = [&](KvDb::ReferenceType, const KvDbObjectId& id) {
    // each drawing has its own "ByLayer"
    return !id.isNull() && id.database() != drawing &&
           !id.objectClass()->isDerivedFrom(KvDbLinetypeTableRecord::desc());
  };
  return kvdbReferencedIds(object, leadsElsewhere).isEmpty();
}

void kvdbJoinDrawingOf(KvDbObject* object, const KvDbObjectId& id) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (id.isNull() || impl->database() == id.originalDatabase()) return;
  if (!kvdbCanJoin(object, id.database())) throw KvError(eDifferentDatabase);
  impl->setDatabase(impl->database() ? id.database() : id.originalDatabase());
}
