// The steps of a copy operation: pairing objects that both databases have, cloning, finding the owners of the copies,
// and the work after the translation of ids.
#pragma once

#include "DbDatabase.h"
#include "DbIdMapping.h"
#include "Objects/ReferencedIds.h"
#include <functional>
#include <vector>

class KvDbBlockTableRecord;
class KvDbSymbolTable;
class KvDbSymbolTableRecord;

// --- pairing: references to the first object will refer to the second one, without copying it

// Does nothing if one of the two is null or erased, or if the owner of the second one is erased.
void kvdbAssignCounterpart(KvDbIdMapping& idMap, const KvDbObjectId& original, const KvDbObjectId& counterpart);
// Pairs tables, standard records and dictionaries. A few are created if the destination lacks them. Throws eNoDatabase
// if the mapping has no source database.
void kvdbAssignStandardIds(KvDbIdMapping& idMap);

// --- cloning

// Runs `work`, which clones objects. Entities to which these objects only point are cloned after it, so that the
// entities that `work` clones itself get handles and positions in the order of its calls.
void kvdbCloneInOrder(KvDbIdMapping& idMap, const std::function<void()>& work);
// Clones the object as a primary object of the given owner, which may be null. Does nothing if the object cannot be
// opened.
void kvdbWblockCloneIntoOwner(const KvDbObjectId& id, KvDbIdMapping& idMap, const KvDbObjectId& ownerId);
// Clones the object as if another copied object needed it.
void kvdbWblockCloneDependency(const KvDbObjectId& id, KvDbIdMapping& idMap);
void kvdbWblockCloneSymbolTable(const KvDbObjectId& source, const KvDbObjectId& destination, KvDbIdMapping& idMap);
using KvDbDictionaryGetter = KvDbObjectId (KvDbDatabase::*)(bool createIfNotFound) const;
// Clones the entries into the corresponding dictionary of the destination, which is created if necessary.
void kvdbWblockCloneDictionaryEntries(KvDbIdMapping& idMap, KvDbDictionaryGetter getDictionaryId);
// Clones the groups whose entities all have a counterpart by now. Call it when everything else has been cloned. Groups
// of the destination that have no entities any more, or only those that are `leaving`, give way to copies.
void kvdbCloneGroups(KvDbIdMapping& idMap, const KvDbObjectIdArray& leaving = {});

// --- owners

// Adds each copy whose owner was not copied with it to the counterpart of that owner, in order of creation. `dropped`
// receives the copies that found no owner, and all that they own.
struct KvDbReplaced {
  KvDbObjectPtr former; // has the id now that the copy had
  KvDbObjectId id;      // the id that the copy has taken over
};
void kvdbFixClonedOwnerIds(KvDbIdMapping& idMap, std::vector<KvDbObjectPtr>& dropped,
                           std::vector<KvDbReplaced>& replaced);
// Used by appendToOwner if the name exists already. The first maps the original to the existing object instead of the
// copy (to nothing if `existing` is null), the second replaces the existing object by the copy.
void kvdbUseExistingInstead(const KvDbObjectId& existing, KvDbIdPair& pair, KvDbIdMapping& idMap);
void kvdbReplaceExisting(const KvDbObjectId& existing, KvDbObject* copy, KvDbIdPair& pair, KvDbIdMapping& idMap);
// Returns true if the record was added to the table. If the name exists, `rule` decides; if it is a rule that changes
// names, nothing is done, and the caller tries another name. A record that does not belong into such a table is
// dropped.
bool kvdbAddClonedRecord(KvDbIdPair& pair, KvDbSymbolTable* table, KvDbIdMapping& idMap, KvDbSymbolTableRecord* copy,
                         KvDb::DuplicateRecordCloning rule);
// A name for a record that has none, or for its copy, with the handle of `id`. No record of the table has it: records
// without a name have nothing in common, so none may take the place of another.
KvString kvdbNameForNameless(const KvDbObjectId& id, const KvDbSymbolTable* table);
void kvdbDiscardCopy(const KvDbObjectId& id); // permanently; for objects that were created in the open transaction
KvDbObjectPtr kvdbOpenDespiteLock(const KvDbObjectId& id); // for write, also an entity on a locked layer
// Erases objects, even on locked layers. Throws the error code if an object cannot be erased.
void kvdbEraseReplaced(const KvDbObjectIdArray& ids);

// --- blocks

KvDbObjectIdArray kvdbEntityIds(const KvDbObjectId& block); // not erased, in the order of the list
// Those of the drawing for a model space without units, since most drawings have them only in INSUNITS.
KvDb::UnitsValue kvdbUnitsOf(const KvDbBlockTableRecord* block);
// Called after the entities of the block have been replaced. Changes the references to the block, and the objects that
// they own, from the former entities to the new ones at the same positions, up to the first difference in class.
void kvdbRemapReferences(KvDbBlockTableRecord* block, const KvDbObjectIdArray& formerEntities);
void kvdbUpdateClonedBlocksDrawOrder(KvDbIdMapping& idMap, bool skipLayouts = false);
// Changes the draw order of these entities of the block among themselves. Does nothing if they are drawn in this order.
void kvdbSetDrawOrder(KvDbBlockTableRecord* block, const KvDbObjectIdArray& entities);
// The same for entities that are new in the block: however many others there are, only these are looked at.
void kvdbOrderNewEntities(KvDbBlockTableRecord* block, const KvDbObjectIdArray& entities);
// Draws copies of single entities in the order of their originals, if the block of these has a draw order table.
void kvdbOrderCopiedEntities(KvDbIdMapping& idMap);
// Transforms translated copies, which are in no block or in the target already, and appends them or their pieces to the
// target. Consecutive copies that cannot be transformed are put into an anonymous block "*E", to which a reference is
// added, so that the copies are drawn in the given order. Returns false if nothing could be placed directly. `normal`
// is that of an exploded block reference.
bool placeTransformedClones(const KvDbObjectIdArray& copies, KvDbBlockTableRecord* target,
                            const KvGeMatrix3d& transform, KvDbObjectIdArray* placed = nullptr,
                            const KvGeVector3d* normal = nullptr);
// The entities of the block that are not erased, in the order in which they are drawn.
KvDbObjectIdArray kvdbEntitiesInDrawOrder(const KvDbObjectId& block);
KvDbObjectIdArray kvdbInDrawOrder(const KvDbBlockTableRecord* block, const KvDbObjectIdArray& entities); // only these
// Prevents the copies of these entities from being added to an owner, because the caller places them. Returns the
// copies.
KvDbObjectIdArray kvdbDetachCopiesFromOwner(KvDbIdMapping& idMap, const KvDbObjectIdArray& entities);
void kvdbTransformAssocNetCloneCtx(KvDbDatabase* database, const KvGeMatrix3d& transform);
// Moves everything in the model space of a copied drawing. The views and the location on the earth follow.
void kvdbMoveModel(KvDbDatabase* drawing, const KvGeMatrix3d& move);

// The drawing that an xref shows; null for all other blocks. Throws eNoDatabase if the xref is not loaded.
KvDbDatabase* kvdbShownDrawing(const KvDbBlockTableRecord* block);
// Inserts a block under the given name. `beforeTranslation` may copy more objects before the ids are translated.
using KvDbInsertHook = std::function<void(KvDbIdMapping&)>;
KvDbObjectId kvdbInsertAsNamedBlock(KvDbDatabase* destination, const KvString& blockName, KvDbObjectId sourceBlock,
                                    const KvDbInsertHook& beforeTranslation = {});
