/*
 * Pairs objects of the source drawing with those that take their place in the destination, clones
 * records, dictionary entries and groups, and carries draw order over to the copies. The id map
 * links these steps: a pair may stand for a real copy or for an object that was there before, and
 * the later steps treat the two differently. Groups come after their members, since a group is
 * copied only if every member has a value in the map. Draw order comes after the translation of
 * ids, since it depends on which block owns each copy.
 */
#include "CloneSteps.h"

#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbClassList.h"
#include "DbDeepCloneFiler.h"
#include "DbDictionaryWithDefault.h"
#include "DbIdMappingImpl.h"
#include "DbNames.h"
#include "Blocks/DbSortentsTableImpl.h"
#include "Objects/ReferenceCheck.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "XRef/XrefSteps.h"
#include <algorithm>
#include <map>
#include <unordered_set>
#include <utility>

// --- pairing

void kvdbAssignCounterpart(KvDbIdMapping& idMap, const KvDbObjectId& original, const KvDbObjectId& counterpart) {
  // The order of the tests matters: the second one dereferences the id, which must not be erased
  // by then.
  const bool isThere = !counterpart.isErased() && !counterpart->isObjectEffectivelyErased();
  if (!original.isErased() && isThere) idMap.assign({original, counterpart, false, true, false});
}

namespace {

using Db = KvDbDatabase;

// These getters take no argument, unlike those in kMadeOnDemand. Paper space is not in the list
// because kvdbAssignStandardIds leaves it unpaired in one context.
constexpr KvDbObjectId (Db::*kStandardObjects[])() const = {&Db::getLayerTableId,
                                                            &Db::getLayerZeroId,
                                                            &Db::getBlockTableId,
                                                            &Db::getModelSpaceId,
                                                            &Db::getLinetypeTableId,
                                                            &Db::getLinetypeContinuousId,
                                                            &Db::getLinetypeByBlockId,
                                                            &Db::getLinetypeByLayerId,
                                                            &Db::getDimStyleTableId,
                                                            &Db::getRegAppTableId,
                                                            &Db::getRegAppAcadId,
                                                            &Db::getTextStyleTableId,
                                                            &Db::getViewTableId,
                                                            &Db::getViewportTableId,
                                                            &Db::getUCSTableId,
                                                            &Db::getVXTableId,
                                                            &Db::getNamedObjectsDictionaryId};
// The argument of these getters tells whether to create a missing object. The source is asked with
// false and the destination with true, so the destination gets such an object only if the source
// has one.
constexpr KvDbDictionaryGetter kMadeOnDemand[] = {&Db::getLayerDefpointsId,          &Db::getGroupDictionaryId,
                                                  &Db::getLayoutDictionaryId,        &Db::getPlotSettingsDictionaryId,
                                                  &Db::getPlotStyleNameDictionaryId, &Db::getMLStyleDictionaryId};
// Nothing is created for these keys. If only one of the drawings has the dictionary, it stays
// unpaired.
constexpr KvConstString kPairedWhereBothHaveThem[] = {ACAD_IMAGE_DICT,      ACAD_COLOR_DICT,        ACAD_MATERIAL_DICT,
                                                      ACAD_TABLESTYLE_DICT, ACAD_MLEADERSTYLE,      ACAD_SCALELIST,
                                                      ACAD_VISUALSTYLE,     ACAD_POINTCLOUD_EX_DICT};

KvDbObjectId namedObjectOf(const Db* database, const KvString& key) {
  return KvDbDictionaryPtr(database->getNamedObjectsDictionaryId().safeOpenObject())->getAt(key);
}

KvDbObjectId defaultPlotStyleOf(const Db* database) {
  const KvDbDictionaryWithDefaultPtr names = database->getPlotStyleNameDictionaryId(false).openObject();
  return names.isNull() ? KvDbObjectId() : names->defaultId();
}

} // namespace

// Does nothing within one drawing or without a destination, whereas a missing source is an error.
void kvdbAssignStandardIds(KvDbIdMapping& idMap) {
  const Db *from = idMap.origDb(), *to = idMap.destDb();
  if (from == to || !to) return;
  if (!from) throw KvError(eNoDatabase);
  // If the database itself was copied, all of these have been paired already.
  if (kvdbPairOf(idMap, from->objectId()).isCloned()) return;
  for (const auto get : kStandardObjects) kvdbAssignCounterpart(idMap, (from->*get)(), (to->*get)());
  if (idMap.deepCloneContext() != KvDb::kDcIntoOtherDrawing)
    kvdbAssignCounterpart(idMap, from->getPaperSpaceId(), to->getPaperSpaceId());
  for (const auto get : kMadeOnDemand)
    if (const KvDbObjectId original = (from->*get)(false); !original.isErased())
      kvdbAssignCounterpart(idMap, original, (to->*get)(true));
  // This has to follow the loop above, which may just have created the plot style dictionary of
  // the destination. defaultPlotStyleOf does not create one, so it would find no default there if
  // it were called earlier.
  kvdbAssignCounterpart(idMap, defaultPlotStyleOf(from), defaultPlotStyleOf(to));
  for (const KvString key : kPairedWhereBothHaveThem)
    kvdbAssignCounterpart(idMap, namedObjectOf(from, key), namedObjectOf(to, key));
}

// --- cloning

void kvdbWblockCloneIntoOwner(const KvDbObjectId& id, KvDbIdMapping& idMap, const KvDbObjectId& ownerId) {
  if (const KvDbObjectPtr object = kvdbOpenUnlessErased(id); !object.isNull())
    object->wblockClone(idMap, ownerId.openObject(), true);
}

void kvdbWblockCloneSymbolTable(const KvDbObjectId& source, const KvDbObjectId& destination, KvDbIdMapping& idMap) {
  if (source.isErased() || destination.isErased()) return;
  for (const KvDbObjectId& id : KvDbSymbolTablePtr(source.safeOpenObject())->ids())
    if (id.database() == source.database())
      kvdbWblockCloneIntoOwner(id, idMap, destination); // the others belong to an xref
}

// The destination dictionary is requested only after the source is known to exist, so that none is
// created needlessly. A source without entries still causes one to be created.
void kvdbWblockCloneDictionaryEntries(KvDbIdMapping& idMap, KvDbDictionaryGetter getDictionaryId) {
  const KvDbDictionaryPtr source = kvdbOpenUnlessErased((idMap.origDb()->*getDictionaryId)(false));
  if (source.isNull()) return;
  const KvDbObjectId destination = (idMap.destDb()->*getDictionaryId)(true);
  for (const KvDbDictionaryIterator& entry : *source) kvdbWblockCloneIntoOwner(entry.objectId(), idMap, destination);
}

// If both drawings have a block, its entities are not copied, and may be in the same group already.
static bool isGrouped(const KvDbObjectId& entity, const KvDbObjectId& groups) {
  const KvDbObjectPtr object = entity.openObject();
  // A group is a persistent reactor of its members, so the entity itself tells whether it is in
  // one. Any group in that dictionary counts, whatever its name or other members.
  return !object.isNull() && std::ranges::any_of(object->getPersistentReactors(), [&](const KvDbObjectId& id) {
    return !id.isErased() && id->ownerId() == groups;
  });
}

// A group refers to its members by hard pointers. Erased members are left out, so a group of three
// entities, one of them erased, yields two ids.
static KvDbObjectIdArray membersOf(const KvDbObject* group) {
  return kvdbReferencedIds(group, [](KvDb::ReferenceType kind, const KvDbObjectId& id) {
    return kind == KvDb::kHardPointerRef && !id.isErased();
  });
}

namespace {

// Erasing entities leaves their groups, so that undo restores these too. Copies of groups take the places of those that
// are empty by now.
class GroupPlaces {
public:
  // `leaving`: entities that will be erased
  GroupPlaces(const KvDbIdMapping& idMap, const KvDbObjectId& groups, const KvDbObjectIdArray& leaving)
      : m_groups(groups.openObject()), m_leaving(leaving.begin(), leaving.end()) {
    if (idMap.deepCloneContext() == KvDb::kDcBinding)
      m_boundXref = KvDbSymUtil::getSymbolName(idMap.insertingXrefBlockId());
  }

  // Takes the name of the original group and must be called before that group is cloned. If the
  // name can be freed or is free already, nothing else happens. If it has a star or is held by a
  // group that still has members, all empty groups with star names are erased instead. That sweep
  // runs once per object, as later calls find the flag set.
  void makeRoomFor(const KvString& key) {
    if (m_groups.isNull() || m_groups->isKvDbObjectIdsInFlux()) return; // a new drawing has no groups yet
    const bool hasRoom = !isStarName(key) && (m_boundXref.isEmpty() ? makeRoomAt(key) : makeRoomForBound(key));
    if (hasRoom || std::exchange(m_areNumberedChecked, true)) return;
    for (const KvDbDictionaryIterator& entry : *m_groups)
      if (isStarName(entry.name())) eraseIfEmpty(entry.objectId());
  }

private:
  // Asking the dictionary after the attempt to erase covers each case: the name was never used,
  // its group has just been erased, or the group still has members and keeps the name.
  bool makeRoomAt(const KvString& key) const {
    eraseIfEmpty(m_groups->getAt(key));
    return !m_groups->has(key);
  }
  // Empty groups met on the way are erased. If the name for index 0 belongs to a group with
  // members and that for index 1 to an empty group, the latter is erased and the search ends at 1.
  // The result is never false, so an ordinary name does not lead to the sweep of star names while
  // an xref is being bound.
  bool makeRoomForBound(const KvString& key) const { // the copy will get the first free name
    for (unsigned index = 0;; ++index)
      if (makeRoomAt(kvdbBoundName(m_boundXref, index, key))) return true;
  }
  void eraseIfEmpty(const KvDbObjectId& id) const {
    const KvDbObjectPtr group = id.openObject(KvDb::kForWrite);
    const auto isGone = [this](const KvDbObjectId& member) {
      return m_leaving.contains(member) || member.isEffectivelyErased(); // its block may have been purged
    };
    // A group without members passes this test too. The result of erase is ignored because
    // makeRoomAt looks at the dictionary afterwards.
    if (!group.isNull() && std::ranges::all_of(membersOf(group), isGone)) (void)group->erase();
  }

  const KvDbDictionaryPtr m_groups;
  // Entities that still exist now but count as gone already, so that a group consisting only of
  // them gives up its name.
  const std::unordered_set<KvDbStub*> m_leaving;
  KvString m_boundXref; // empty unless an xref is being bound
  bool m_areNumberedChecked = false;
};

} // namespace

// The members must have been cloned or paired before, and the group dictionary of the source must
// have its pair in the map, since the destination is taken from there.
void kvdbCloneGroups(KvDbIdMapping& idMap, const KvDbObjectIdArray& leaving) {
  const KvDbDictionaryPtr groups = idMap.origDb()->getGroupDictionaryId(false).openObject();
  if (groups.isNull()) return;
  const KvDbObjectId destination = kvdbPairOf(idMap, groups->objectId()).value();
  GroupPlaces places(idMap, destination, leaving);
  for (const KvDbDictionaryIterator& entry : *groups) {
    const KvDbObjectPtr group = entry.getObject();
    if (group.isNull()) continue;
    const KvDbObjectIdArray members = membersOf(group);
    const auto isThere = [&](const KvDbObjectId& id) { return !kvdbPairOf(idMap, id).value().isNull(); };
    const auto isCopied = [&](const KvDbObjectId& id) { return kvdbPairOf(idMap, id).isCloned(); };
    // A group is copied whole or not at all: if two of three members have a value in the map, it
    // is skipped.
    if (members.isEmpty() || !std::ranges::all_of(members, isThere)) continue;
    // If no member is a new copy, the group may exist in the destination already, and cloning it
    // again would duplicate it. Only the first member is examined. A single copied member is
    // enough to have the group cloned.
    if (std::ranges::none_of(members, isCopied) && isGrouped(kvdbPairOf(idMap, members[0]).value(), destination))
      continue;
    places.makeRoomFor(entry.name());
    kvdbWblockCloneDependency(entry.objectId(), idMap);
    const KvDbObjectId copy = kvdbPairOf(idMap, entry.objectId()).value();
    for (const KvDbObjectId& id : members) // entities of existing blocks are not copied, but join the group
      if (!isCopied(id)) kvdbOpenDespiteLock(kvdbPairOf(idMap, id).value())->addPersistentReactor(copy);
  }
}

// Returns the copies in the order of the given entities and leaves them without an owner, so that
// the caller can add them to a block. Entities that were not cloned are skipped, so the result may
// be shorter than the input.
KvDbObjectIdArray kvdbDetachCopiesFromOwner(KvDbIdMapping& idMap, const KvDbObjectIdArray& entities) {
  KvDbObjectIdArray copies(entities.size());
  for (const KvDbObjectId& id : entities) {
    KvDbIdPair pair = kvdbPairOf(idMap, id);
    if (!pair.isCloned()) continue;
    pair.setOwnerXlated(true);
    // The pair is a local copy, so the changed flag reaches the map only through this call.
    idMap.assign(pair);
    pair.value()->setOwnerId(KvDbObjectId());
    copies.append(pair.value());
  }
  return copies;
}

// --- after the translation of ids

void KvDbClone::updateSortentsTable(KvDbIdMapping& idMap, const KvDbObjectId& sourceBlock,
                                    const KvDbObjectId& destinationBlock) {
  const KvDbBlockTableRecordPtr source = sourceBlock.safeOpenObject();
  // This does not depend on a draw order table in the source, so it has to come before the return
  // below.
  if (const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(source->extensionDictionary().openObject());
      !dictionary.isNull() && dictionary->has(ACAD_REFEDIT) &&
      kvdbPairOf(idMap, dictionary->getAt(ACAD_REFEDIT)).isCloned())
    kvdbEraseDrawOrderSetAside(KvDbBlockTableRecordPtr(destinationBlock.safeOpenObject()));
  const KvDbSortentsTablePtr table = implOf<KvDbBlockTableRecordImpl>(source)->findSortentsTable(KvDb::kForRead);
  if (table.isNull()) return;
  KvDbObjectIdArray originals, copies;
  table->getFullDrawOrder(originals);
  // Only copies that are in the destination block take part. If the source draws C, A, B and B was
  // not copied, the result is the copy of C followed by that of A.
  for (const KvDbObjectId& id : std::as_const(originals))
    if (const KvDbIdPair pair = kvdbPairOf(idMap, id);
        pair.isCloned() && !pair.value().isErased() && pair.value()->ownerId() == destinationBlock)
      copies.append(pair.value());
  kvdbSetDrawOrder(KvDbBlockTableRecordPtr(destinationBlock.safeOpenObject()), copies);
}

// The table is requested only if the present order differs, so a block that draws the entities
// correctly gets none. All entities should be in the block, each given once: kvdbInDrawOrder drops
// strangers and repetitions, and the comparison would then fail.
void kvdbSetDrawOrder(KvDbBlockTableRecord* block, const KvDbObjectIdArray& entities) {
  if (entities.size() < 2 || kvdbInDrawOrder(block, entities) == entities) return;
  block->getSortentsTable()->setRelativeDrawOrder(entities);
}

// Whether a block without a draw order table draws these entities in this order. New ones are at the end of its list.
static bool isListedInOrder(const KvDbBlockTableRecord* block, const KvDbObjectIdArray& entities) {
  // Walks back from the end of the list and counts down the entities not yet found. With the list
  // X, A, B and the entities A, B, it meets B, then A, and stops before X. With the entities B, A
  // it passes B while looking for A, never finds B after that, and returns false. Other entities
  // may lie in between.
  const KvObjectContainer::Entries& entries = implOf<KvDbBlockTableRecordImpl>(block)->entries();
  KvUInt32 left = entities.size();
  for (auto entry = entries.rbegin(); left > 0 && entry != entries.rend(); ++entry)
    if (*entry == static_cast<KvDbStub*>(entities[left - 1])) --left;
  return left == 0;
}

void kvdbOrderNewEntities(KvDbBlockTableRecord* block, const KvDbObjectIdArray& entities) {
  if (entities.size() < 2) return;
  const bool hasTable = !implOf<KvDbBlockTableRecordImpl>(block)->findSortentsTable(KvDb::kForRead).isNull();
  // Without a table, the order of the list decides, so a table is created only if that order is
  // wrong.
  if (!hasTable && isListedInOrder(block, entities)) return;
  const KvDbSortentsTablePtr table = block->getSortentsTable();
  KvDbObjectIdArray drawn = entities;
  // Sorts the array in place, so the copy in drawn can be compared with the wanted order.
  table->getRelativeDrawOrder(drawn);
  if (drawn == entities) return;
  const KvDbUndoRecordingOff off(table); // undo removes the entities, and sort handles of missing ones are ignored
  // The guard above has to exist by now, so that this change of the table falls under it.
  table->assertWriteEnabled();
  implOf<KvDbSortentsTableImpl>(table)->arrange(entities);
}

// Handles entities that were copied without their whole block, as between two model spaces. Copies
// are collected by pairs of blocks, the originals are sorted by the table of their block, and the
// copies are then arranged alike.
void kvdbOrderCopiedEntities(KvDbIdMapping& idMap) {
  struct Copied {
    KvDbSortentsTablePtr order; // null if the originals have none, or if their whole block was copied
    KvDbObjectIdArray originals;
  };
  // Both blocks are in the key because entities of one block may go to several, and one block may
  // receive entities from several. Each combination has its own order.
  std::map<std::pair<KvDbStub*, KvDbStub*>, Copied> copied; // by the blocks of the original and of the copy
  kvdbForEachPair(idMap, [&](const KvDbIdPair& pair) {
    if (!pair.isCloned() || pair.value().isErased()) return;
    const KvDbObjectId from = pair.key()->ownerId(), to = pair.value()->ownerId();
    if (from.isNull() || !from.objectClass()->isDerivedFrom(KvDbBlockTableRecord::desc())) return;
    const auto [found, isNew] = copied.try_emplace({from, to});
    // The table is looked up once, for the first entity of each combination. If the block itself
    // was cloned into this destination, the order stays null, since
    // kvdbUpdateClonedBlocksDrawOrder deals with such blocks.
    if (const KvDbIdPair blocks = kvdbPairOf(idMap, from); isNew && !(blocks.isCloned() && blocks.value() == to))
      if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(from.openObject()); !block.isNull())
        found->second.order = implOf<KvDbBlockTableRecordImpl>(block)->findSortentsTable(KvDb::kForRead);
    if (!found->second.order.isNull()) found->second.originals.append(pair.key());
  });
  for (auto& [blocks, entities] : copied) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(KvDbObjectId(blocks.second).openObject());
    if (entities.order.isNull() || block.isNull()) continue;
    // Sorts the originals in place. If the map lists A, B, C but the table draws C first, they
    // become C, A, B, and their copies follow in that order.
    entities.order->getRelativeDrawOrder(entities.originals);
    KvDbObjectIdArray copies;
    for (const KvDbObjectId& id : std::as_const(entities.originals)) copies.append(kvdbPairOf(idMap, id).value());
    kvdbOrderNewEntities(block, copies);
  }
}

// Goes through the whole block and picks the wanted entities, so the result follows the block and
// not the argument. Ids that the block does not list are dropped.
KvDbObjectIdArray kvdbInDrawOrder(const KvDbBlockTableRecord* block, const KvDbObjectIdArray& entities) {
  KvDbObjectIdArray sorted;
  const std::unordered_set<KvDbStub*> wanted(entities.begin(), entities.end());
  for (const KvDbObjectId& id : block->ids(true, true, true))
    if (wanted.contains(id)) sorted.append(id);
  return sorted;
}

KvDbObjectIdArray kvdbEntitiesInDrawOrder(const KvDbObjectId& block) {
  KvDbObjectIdArray ids;
  for (const KvDbObjectId& id : KvDbBlockTableRecordPtr(block.safeOpenObject())->ids(true, true, true)) ids.append(id);
  return ids;
}

void kvdbUpdateClonedBlocksDrawOrder(KvDbIdMapping& idMap, bool skipLayouts) {
  const KvDbObjectId blocks = idMap.origDb()->getBlockTableId();
  kvdbForEachPair(idMap, [&](const KvDbIdPair& pair) {
    // Comparing owners first avoids opening the many pairs that are not block records of the
    // source drawing.
    if (!pair.isCloned() || pair.key()->ownerId() != blocks) return;
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(pair.key().openObject());
    if (!block.isNull() && !(skipLayouts && block->isLayout()))
      KvDbClone::updateSortentsTable(idMap, pair.key(), pair.value());
  });
}

// The context is found among the reactors of the database by the name of its class. If there is
// none, or it does not implement the listener, the cast yields null and nothing happens.
void kvdbTransformAssocNetCloneCtx(KvDbDatabase* database, const KvGeMatrix3d& transform) {
  KvDbObjectReactor* context = KvDbObjectReactor::findReactor(database, kvdbClassByName(L"KvDbAssocNetCloneCtx"));
  if (auto* listener = dynamic_cast<KvDbCloneTransformListener*>(context)) listener->clonesTransformed(transform);
}
