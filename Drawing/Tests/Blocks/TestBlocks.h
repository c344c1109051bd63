// A drawing with entities for blocks: wires, and cables that own wires like a block reference owns attributes.
#pragma once

#include "TestEntities.h"
#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbSortentsTable.h"
#include "DbSymUtl.h"
#include "DbUndoFiler.h"
#include <vector>

// Only Wire itself is accepted as a part of a cable. The comparison is with the descriptor and
// does not ask isDerivedFrom, so a class derived from Wire gets false.
struct CableImpl : KvDbComplexEntityImpl {
  bool isValidSubentityClass(const KvRxClass* cls) const override { return cls == Wire::desc(); }
};

class Cable : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(Cable);
  using Impl = CableImpl;
  Cable() : KvDbEntity(new CableImpl) {}
  CableImpl* wires() const { return implOf<CableImpl>(this); }
  KvDbObjectId shown; // the block whose extents the entity uses, like a block reference

  // The entity's own fields go first and the wires after them. dwgInFields reads in the same
  // order, so a change to one needs the same change in the other. Neither shown nor pieces is
  // written, so they do not travel through a filer.
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    KvDbEntity::dwgOutFields(filer);
    wires()->KvEntitySeqEndContainer::dwgOutFields(filer);
  }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    const KvResult result = KvDbEntity::dwgInFields(filer);
    wires()->KvEntitySeqEndContainer::dwgInFields(filer);
    return result;
  }
  KvArray<KvRxObjectPtr> pieces;

protected:
  // The answer is entirely that of the object behind shown, without any transformation, so a test
  // has to set shown before it asks for extents.
  KvResult subGetGeomExtents(KvGeExtents3d& extents) const override {
    return shown.safeOpenObject()->getGeomExtents(extents);
  }
  // Appends the pointers themselves, not copies, behind whatever the array already holds.
  // Exploding twice therefore hands out the same objects twice.
  KvResult subExplode(KvArray<KvRxObjectPtr>& all) const override {
    all.append(pieces);
    return eOk;
  }
};
using CablePtr = KvSmartPtr<Cable>;

using Ids = std::vector<KvDbObjectId>;
using BlockImpl = KvDbBlockTableRecordImpl;
// GoogleTest finds this overload by the argument's type, so a failed comparison of ids or of Ids
// prints handles instead of raw bytes.
inline void PrintTo(const KvDbObjectId& id, std::ostream* out) { *out << '#' << KvUInt64(id.getHandle()); }

class Blocks : public Entities {
protected:
  Blocks() { Cable::rxInit(); }
  // The drawing goes first, because it may still hold cables that need their class. Undo by
  // differences is a global setting and is switched off here so that a test that enabled it does
  // not change the next one.
  ~Blocks() override {
    database.release();
    Cable::rxUninit();
    kvdbSetDiffUndoEnabled(false);
  }

  static KvDbBlockTableRecordPtr block(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForWrite) {
    return id.safeOpenObject(mode);
  }
  static KvDbBlockTableRecordPtr newBlock(const KvChar* name) {
    const KvDbBlockTableRecordPtr made = KvDbBlockTableRecord::createObject();
    made->setName(name);
    return made;
  }
  KvDbBlockTablePtr table() const { return database->getBlockTableId().safeOpenObject(KvDb::kForWrite); }
  KvDbObjectId addBlock(const KvChar* name) { return table()->add(newBlock(name)); }
  static KvDbObjectId append(const KvDbObjectId& to) { return block(to)->appendKvDbEntity(Wire::createObject()); }
  static Ids fill(const KvDbObjectId& to, int n) {
    Ids ids;
    while (n-- > 0) ids.push_back(append(to));
    return ids;
  }
  // The wires are put in while the cable is still outside the drawing. The sequence end follows
  // once the cable has its place in the block.
  KvDbObjectId addCable(const KvDbObjectId& to, int n) {
    const CablePtr cable = Cable::createObject();
    while (n-- > 0) cable->wires()->append(Wire::createObject());
    const KvDbObjectId id = block(to)->appendKvDbEntity(cable);
    cable->wires()->addSeqEndIfNotPresent();
    return id;
  }

  template<class Range> static Ids all(const Range& range) {
    Ids ids;
    for (const KvDbObjectId& id : range) ids.push_back(id);
    return ids;
  }
  // The opened record is a temporary that lives until the whole return expression is done, so it
  // is still open while all() walks its range.
  static Ids listed(const KvDbObjectId& id) { return all(block(id, KvDb::kForRead)->ids()); }
  static Ids drawn(const KvDbObjectId& id) { return all(block(id, KvDb::kForRead)->ids(true, true, true)); }
  static KvDbObjectIdArray array(const Ids& ids) {
    KvDbObjectIdArray made;
    for (const KvDbObjectId& id : ids) made.append(id);
    return made;
  }
  static KvString nameOf(const KvDbObjectId& id) { return block(id, KvDb::kForRead)->getName(); }

  // These initialisers run after the constructor of Entities and before the body of Blocks(), so
  // they need the database to be there already but cannot rely on Cable being registered.
  const KvDbObjectId model = database->getModelSpaceId(), paper = database->getPaperSpaceId();
  const KvDbObjectId secondSheet = KvDbSymUtil::getBlockId(L"*Paper_Space0", database);
};
