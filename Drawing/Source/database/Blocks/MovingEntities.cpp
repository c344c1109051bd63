// Moving entities to another block. They keep their id and handle, leave a vacant entry, and are appended to the new
// list. If they had a draw order, they keep it among themselves.
#include "DbBlockTableRecordImpl.h"
#include "DbDrawingSpaces.h"
#include "DbDwgClassMap.h"
#include "DbDwgFiler.h"
#include "DbSortentsTableImpl.h"
#include "Gs/KvGsCache.h"
#include "Undo/AllOrNothing.h"
#include "Undo/DatabaseRecords.h"
#include <algorithm>
#include <map>
#include <unordered_map>
#include <unordered_set>

using Impl = KvDbBlockTableRecordImpl;

namespace {

struct Move {
  KvDbEntityPtr entity;
  KvDbBlockTableRecordPtr from;
  long index = -1; // in the list of `from`; -1 if it was not there
};

// Moves several entities into a block, or back. All objects that it changes are open for write.
class Moves {
public:
  explicit Moves(KvDbBlockTableRecord* target) : m_pTarget(target) {}
  KvResult add(const KvDbObjectId& id); // returns eOk, or why the entity cannot be moved
  void read(KvDbDwgFiler* filer);
  bool isEmpty() const { return m_moves.empty(); }
  bool bringsDefinitions() const;
  // The entities as they are drawn now; those of different blocks are in the order of the moves. Empty if the move will
  // not change their order.
  KvDbObjectIdArray orderToKeep() const;
  void announce();
  void make(bool hasDefinitions);
  void takeBack(bool hasDefinitions);

private:
  void findIndexes();
  void record(KvDatabaseUndoCode code, bool hasDefinitions);
  void tellGraphics(bool isBack) const;

  KvDbBlockTableRecordPtr m_pTarget;
  std::vector<Move> m_moves;
};

KvResult Moves::add(const KvDbObjectId& id) {
  const KvDbEntityPtr entity = KvDbEntity::cast(id.openObject(KvDb::kForWrite));
  if (entity.isNull()) return eNotAnEntity;
  if (entity->database() != m_pTarget->database()) return eDifferentDatabase;
  for (const KvUInt16 fixed : {kViewportClass, kBlockBeginClass, kBlockEndClass})
    if (kvdbIsOfDwgClass(entity->isA(), fixed)) return eWrongObjectType;
  const KvDbBlockTableRecordPtr from = KvDbBlockTableRecord::cast(entity->ownerId().openObject(KvDb::kForWrite));
  if (from.isNull()) return eOwnerNotBlock;
  if (from != m_pTarget) m_moves.push_back({entity, from});
  return eOk;
}

bool Moves::bringsDefinitions() const {
  return std::any_of(m_moves.begin(), m_moves.end(),
                     [](const Move& move) { return kvdbIsOfDwgClass(move.entity->isA(), kAttributeDefinitionClass); });
}

// Notifies reactors of all objects before the first one is recorded, so that a refused move is no undo step. A single
// undo record of the database covers the whole move.
void Moves::announce() {
  std::vector<KvDbObject*> changing{m_pTarget.get()};
  std::unordered_set<const KvDbObject*> blocks{m_pTarget.get()};
  implOf<Impl>(m_pTarget)->verifyContent();
  for (const Move& move : m_moves) {
    implOf<Impl>(move.from)->verifyContent();
    if (blocks.insert(move.from.get()).second) changing.push_back(move.from.get());
    changing.push_back(move.entity.get());
  }
  for (KvDbObject* object : changing) KvDbObjectImpl::announceChange(object);
  for (KvDbObject* object : changing) object->assertWriteEnabled(false, true);
}

void Moves::findIndexes() {
  constexpr size_t kFew = 8; // for more entities, each list is searched only once
  if (m_moves.size() <= kFew) {
    for (Move& move : m_moves) move.index = implOf<Impl>(move.from)->indexOf(move.entity->objectId());
    return;
  }
  std::unordered_map<KvDbStub*, Move*> moving;
  std::unordered_set<KvDbBlockTableRecord*> blocks;
  for (Move& move : m_moves) {
    move.index = -1;
    moving[move.entity->id()] = &move;
    blocks.insert(move.from.get());
  }
  for (const KvDbBlockTableRecord* block : blocks) {
    const KvObjectContainer::Entries& entries = implOf<Impl>(block)->entries();
    for (size_t i = 0; i < entries.size(); ++i)
      if (const auto found = moving.find(entries[i]); found != moving.end() && found->second->from.get() == block)
        found->second->index = static_cast<long>(i);
  }
}

void Moves::record(KvDatabaseUndoCode code, bool hasDefinitions) {
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(m_pTarget->database(), code)) {
    undo->wrHardPointerId(m_pTarget->objectId());
    undo->wrBool(m_pTarget->hasAttributeDefinitions());
    undo->wrInt32(static_cast<KvInt32>(m_moves.size()));
    for (const Move& move : m_moves) {
      undo->wrHardPointerId(move.from->objectId());
      undo->wrHardPointerId(move.entity->objectId());
      undo->wrInt32(static_cast<KvInt32>(move.index));
    }
  }
  implOf<Impl>(m_pTarget)->setFlag(Impl::kHasAttributeDefinitions, hasDefinitions);
  KvDbDrawingSpaces::of(m_pTarget->database()).lastEntity.setNull();
}

// Ignores objects that have been permanently erased meanwhile.
void Moves::read(KvDbDwgFiler* filer) {
  for (KvInt32 n = filer->rdInt32(); n > 0; --n) {
    const KvDbObjectId from = filer->rdHardPointerId(), entity = filer->rdHardPointerId();
    const long index = filer->rdInt32();
    if (from.isValid() && entity.isValid())
      m_moves.push_back(
          {KvDbEntityImpl::openDespiteLock(entity, true), from.safeOpenObject(KvDb::kForWrite, true), index});
  }
}

void Moves::make(bool hasDefinitions) {
  // a reactor may have removed an entity from the database, or moved it itself
  std::erase_if(m_moves, [](const Move& move) { return move.entity->ownerId() != move.from->objectId(); });
  findIndexes();
  record(kUndoEntitiesMoved, hasDefinitions);
  for (const Move& move : m_moves) {
    if (move.index >= 0) implOf<Impl>(move.from)->vacate(static_cast<size_t>(move.index));
    implOf<Impl>(m_pTarget)->appendId(move.entity->objectId());
    move.entity->objectId()->setOwnerId(m_pTarget->objectId());
  }
  tellGraphics(false);
}

void Moves::takeBack(bool hasDefinitions) {
  record(kUndoEntitiesMovedBack, hasDefinitions);
  for (auto move = m_moves.rbegin(); move != m_moves.rend(); ++move) {
    const KvDbObjectId id = move->entity->objectId();
    if (!implOf<Impl>(m_pTarget)->remove(id)) continue; // it has been moved again without undo
    if (move->index >= 0) implOf<Impl>(move->from)->refill(static_cast<size_t>(move->index), id);
    id->setOwnerId(move->from->objectId());
  }
  tellGraphics(true);
}

void Moves::tellGraphics(bool isBack) const {
  const auto modelOf = [](const KvDbObject* object) { return object->gsNode() ? object->gsNode()->model() : nullptr; };
  for (const Move& move : m_moves) {
    const KvDbObject *left = isBack ? m_pTarget : move.from, *entered = isBack ? move.from : m_pTarget;
    KvGsModel* before = left->gsNode() ? modelOf(left) : modelOf(move.entity);
    if (before) before->onErased(move.entity, left);
    if (KvGsModel* after = modelOf(entered) ? modelOf(entered) : before) after->onAdded(move.entity, entered);
  }
}

KvDbObjectIdArray Moves::orderToKeep() const {
  struct Drawn {
    KvDbObjectIdArray ids;
    KvUInt32 next = 0;
  };
  std::map<KvDbBlockTableRecord*, Drawn> blocks;
  KvDbObjectIdArray appended, drawn;
  if (m_moves.size() < 2) return drawn;
  for (const Move& move : m_moves) {
    appended.append(move.entity->objectId());
    blocks[move.from].ids.append(move.entity->objectId());
  }
  bool hasOrder = false;
  for (auto& [block, own] : blocks)
    if (const auto table = implOf<Impl>(block)->findSortentsTable(KvDb::kForRead); !table.isNull()) {
      table->getRelativeDrawOrder(own.ids);
      hasOrder = true;
    }
  if (!hasOrder) return drawn;
  for (const Move& move : m_moves) drawn.append(blocks[move.from].ids[blocks[move.from].next++]);
  if (const auto table = implOf<Impl>(m_pTarget)->findSortentsTable(KvDb::kForRead); !table.isNull())
    table->getRelativeDrawOrder(appended);
  return drawn == appended ? KvDbObjectIdArray() : drawn;
}

void arrange(KvDbBlockTableRecord* block, const KvDbObjectIdArray& moved) {
  const bool isNew = block->getSortentsTable(false).isNull();
  const KvDbSortentsTablePtr table = block->getSortentsTable();
  table->assertWriteEnabled();
  implOf<KvDbSortentsTableImpl>(table)->arrange(moved);
  if (isNew) table->moveToTop(moved); // where they have been without a table
}

} // namespace

KvResult KvDbBlockTableRecord::assumeOwnershipOf(const KvDbObjectIdArray& ids) {
  if (!isDBRO()) return eNotResident;
  const KvDbDatabasePtr kept(database()); // a reactor may release the database
  Moves moves(this);
  std::unordered_set<KvDbStub*> named;
  for (const KvDbObjectId& id : ids) {
    if ((!id.isNull() && id->ownerId() == objectId()) || !named.insert(id).second) continue;
    if (const KvResult refused = moves.add(id); refused != eOk) return refused;
  }
  if (moves.isEmpty()) return eOk;
  const KvDbObjectIdArray order = moves.orderToKeep();
  kvdbUnlessRefused(order.isEmpty() ? nullptr : kept.get(), [&] {
    if (const auto table = order.isEmpty() ? nullptr : getSortentsTable(false); !table.isNull())
      Impl::announceChange(table);
    moves.announce();
    moves.make(hasAttributeDefinitions() || moves.bringsDefinitions());
    if (!order.isEmpty()) arrange(this, order);
  });
  return eOk;
}

void kvdbReplayMovedEntities(KvDbDatabase*, int code, KvDbDwgFiler* filer) {
  const KvDbObjectId target = filer->rdHardPointerId();
  if (!target.isValid()) return;
  Moves moves(KvDbBlockTableRecordPtr(target.safeOpenObject(KvDb::kForWrite, true)));
  const bool hadDefinitions = filer->rdBool();
  moves.read(filer);
  moves.announce();
  code == kUndoEntitiesMoved ? moves.takeBack(hadDefinitions) : moves.make(hadDefinitions);
}

// --- for modules that remove an entity from its list when they erase it

void KvDbObjectImpl::wrEraseUndoHistory(const KvDbObjectId& id, const KvDbObjectId& ownerId, bool erasing) {
  const KvDbBlockTableRecordPtr block = erasing ? KvDbBlockTableRecord::cast(ownerId.openObject()) : nullptr;
  const long position = block.isNull() ? -1 : implOf<Impl>(block)->getEntityPosition(id);
  const KvDbObjectPtr object = id.safeOpenObject(KvDb::kForWrite, true);
  const KvPartialRecord undo = beginForcedUndoRecord(object, KvDbObject::desc(), erasing ? kUndoErased : kUndoUnerased);
  if (!undo) return;
  undo->wrInt32(static_cast<KvInt32>(position));
  if (position >= 0) undo->wrHardPointerId(ownerId);
}
