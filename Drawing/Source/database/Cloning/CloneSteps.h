// The steps of which copies are made: pairing what both drawings have, cloning, settling owners, and what follows the
// translation.
#pragma once

#include "DbDatabase.h"
#include "DbIdMapping.h"
#include <functional>
#include <vector>

class KvDbBlockTableRecord;
class KvDbSymbolTable;
class KvDbSymbolTableRecord;

// --- pairing

// References to the first will lead to the second, and nothing is copied. Nothing when either is missing.
void kvdbAssignCounterpart(KvDbIdMapping& idMap, const KvDbObjectId& original, const KvDbObjectId& counterpart);
// Tables, standard records and dictionaries; a few are made where the destination lacks them. eNoDatabase.
void kvdbAssignStandardIds(KvDbIdMapping& idMap);

// --- cloning

// Runs `work`, which clones. Entities that its objects only point to are cloned after it, so that those which it clones
// itself get their handles, and their places, in its order.
void kvdbCloneInOrder(KvDbIdMapping& idMap, const std::function<void()>& work);
// As a primary object of that owner, which may be null. Nothing for one that does not open.
void kvdbWblockCloneIntoOwner(const KvDbObjectId& id, KvDbIdMapping& idMap, const KvDbObjectId& ownerId);
void kvdbWblockCloneAlong(const KvDbObjectId& id, KvDbIdMapping& idMap); // as if something needed it
void kvdbWblockCloneSymbolTable(const KvDbObjectId& source, const KvDbObjectId& destination, KvDbIdMapping& idMap);
using KvDbDictionaryGetter = KvDbObjectId (KvDbDatabase::*)(bool createIfNotFound) const;
// Into the destination's dictionary of the kind, which is made if need be.
void kvdbWblockCloneDictionaryEntries(KvDbIdMapping& idMap, KvDbDictionaryGetter getDictionaryId);

// --- owners

// Each copy that came without its owner joins that one's counterpart, in the order in which they were made. `dropped`
// gets the copies without a place, with all that they own.
struct KvDbReplaced {
  KvDbObjectPtr former; // under the id that the copy had
  KvDbObjectId id;      // which the copy has taken
};
void kvdbFixClonedOwnerIds(KvDbIdMapping& idMap, std::vector<KvDbObjectPtr>& dropped,
                           std::vector<KvDbReplaced>& replaced);
// What appendToOwner does when the name is taken:
void kvdbLeavePlaceTo(const KvDbObjectId& existing, KvDbIdPair& pair, KvDbIdMapping& idMap); // null: to nobody
void kvdbTakePlaceOf(const KvDbObjectId& existing, KvDbObject* copy, KvDbIdPair& pair, KvDbIdMapping& idMap);
// True when the table has taken it. A name that is taken is settled by the rule; under the two that mangle names
// nothing has happened, and the caller tries another. A record that no table of the kind takes is left out.
bool kvdbAddClonedRecord(KvDbIdPair& pair, KvDbSymbolTable* table, KvDbIdMapping& idMap, KvDbSymbolTableRecord* copy,
                         KvDb::DuplicateRecordCloning rule);
KvDbObjectIdArray kvdbOwnedIds(const KvDbObject* object); // living ones
void kvdbDiscardCopy(const KvDbObjectId& id);             // for good; of one that the open transaction has made
void kvdbEraseReplaced(const KvDbObjectIdArray& ids);     // whatever their layers; throws a refusal

// --- blocks

KvDbObjectIdArray kvdbEntityIds(const KvDbObjectId& block); // living ones, in the order of the list
// The block has other entities in place of these. Its references, and what they own, now name the new one at the same
// place, as far as the classes agree.
void kvdbRemapReferences(KvDbBlockTableRecord* block, const KvDbObjectIdArray& formerEntities);
void kvdbUpdateClonedBlocksDrawOrder(KvDbIdMapping& idMap, bool skipLayouts = false);
// Moves translated copies that are in no block, and appends them, or their pieces, to the target; those that cannot
// follow go into a block "*E" that a reference places. False when none could. normal: of an exploded reference.
bool placeTransformedClones(const KvDbObjectIdArray& copies, KvDbBlockTableRecord* target,
                            const KvGeMatrix3d& transform, KvDbObjectIdArray* placed = nullptr,
                            const KvGeVector3d* normal = nullptr);
// The copies of these entities are to be placed by hand. Answers them.
KvDbObjectIdArray kvdbWithholdFromOwner(KvDbIdMapping& idMap, const KvDbObjectIdArray& entities);
void kvdbTransformAssocNetCloneCtx(KvDbDatabase* database, const KvGeMatrix3d& transform);

// An insert of a block under a name, for who has more to copy before the ids are translated.
using KvDbInsertHook = std::function<void(KvDbIdMapping&)>;
KvDbObjectId kvdbInsertAsNamedBlock(KvDbDatabase* destination, const KvString& blockName, KvDbObjectId sourceBlock,
                                    const KvDbInsertHook& beforeTranslation = {});
