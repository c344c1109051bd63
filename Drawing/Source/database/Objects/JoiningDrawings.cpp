/*
 * Governs references between a drawing and its xrefs. kvdbCanJoin tests whether an object outside
 * any database list may change to another drawing, and kvdbJoinDrawingOf makes that change or
 * throws. kvdbIdWithin translates an id of an xref into its counterpart in the drawing, and
 * kvdbIdTakenOver applies this when an object receives an id.
 */
#include "JoiningDrawings.h"

#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbObjectImpl.h"
#include "DbSymbolTableRecord.h"
#include "ReferencedIds.h"
#include "Tables/DbDrawingTables.h"
#include "Tables/StandIns.h"

bool kvdbCanJoin(const KvDbObject* object, const KvDbDatabase* drawing) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const KvDbDatabase* own = impl->database();
  if (!own || own == drawing) return true;
  // A database-resident object cannot change its drawing, and others can do so only from an xref
  // to the drawing that contains its block.
  if (impl->isDBRO() || own->xrefBlockId().originalDatabase() != drawing) return false;
  const auto leadsElsewhere = [&](KvDb::ReferenceType, const KvDbObjectId& id) {
    if (id.isNull() || id.database() == drawing) return false;
    // An id whose object cannot be opened counts as leading elsewhere and so prevents joining.
    const KvDbObjectPtr object = id.openObject();
    return object.isNull() || !kvdbHasFixedName(object); // each drawing has its own "ByLayer"
  };
  return kvdbReferencedIds(object, leadsElsewhere).isEmpty();
}

void kvdbJoinDrawingOf(KvDbObject* object, const KvDbObjectId& id) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (id.isNull() || impl->database() == id.originalDatabase()) return;
  if (!kvdbCanJoin(object, id.database())) throw KvError(eDifferentDatabase);
  impl->joinDrawing(impl->database() ? id.database() : id.originalDatabase());
}

// For the entry of a dictionary among the named objects of an xref: the entry with the same name in the drawing, or
// null. Other ids are returned as they are.
static KvDbObjectId namedObjectWithin(const KvDbDatabase* drawing, const KvDbObjectId& id) {
  const KvDbObjectPtr object = id.openObject();
  const auto entries = KvDbDictionary::cast(object.isNull() ? nullptr : object->ownerId().openObject());
  const auto roots = KvDbDictionary::cast(entries.isNull() ? nullptr : entries->ownerId().openObject());
  if (roots.isNull() || roots->objectId() != id.originalDatabase()->getNamedObjectsDictionaryId()) return id;
  const KvDbDictionaryPtr ownRoots = drawing->getNamedObjectsDictionaryId().openObject();
  if (ownRoots.isNull()) return KvDbObjectId();
  const auto own = KvDbDictionary::cast(ownRoots->getAt(roots->nameAt(entries->objectId())).openObject());
  return own.isNull() ? KvDbObjectId() : own->getAt(entries->nameAt(id));
}

KvDbObjectId kvdbIdWithin(const KvDbDatabase* drawing, KvDbObjectId id) {
  if (!drawing || id.isNull() || id.originalDatabase() == drawing) return id;
  // Redirection comes first, because the id may then already belong to the drawing and need no
  // translation.
  id.convertToRedirectedId();
  const KvDbDatabase* theirs = id.originalDatabase();
  if (!theirs || theirs == drawing || theirs->xrefBlockId().originalDatabase() != drawing) return id;
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
  if (record.isNull()) return namedObjectWithin(drawing, id);
  return kvdbHasFixedName(record) ? kvdbStandInFor(id, drawing, [](const KvDbObjectId&) { return false; })
                                  : KvDbObjectId();
}

KvDbObjectId kvdbIdTakenOver(KvDbObject* object, const KvDbObjectId& id, const KvDbObjectId& present) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const KvDbObjectId own = kvdbIdWithin(impl->database(), id);
  // A database-resident object accepts null or an id of its own drawing. If the translation gives
  // anything else, it keeps the present id.
  if (impl->isDBRO()) return id.isNull() || own.originalDatabase() == impl->database() ? own : present;
  // An object outside the database holds on to the stubs of the id's drawing, so the id stays
  // valid memory even after that drawing is destroyed.
  if (const KvDbDatabase* drawing = own.originalDatabase())
    impl->keepIds(KvDbSystemInternals::getImpl(drawing)->drawingIds());
  return own;
}
