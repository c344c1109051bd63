// Two drawings, an entity with all kinds of references, and a reactor that logs copy events and may throw.
#pragma once

#include "DbBlockBegin.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbDictionary.h"
#include "DbIdMapping.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbRoot/KvHandleTree.h"
#include "Database/DbDatabaseState.h"
#include "DbSymUtl.h"
#include "DbXrecord.h"
#include "Ge/KvGeMatrix3d.h"
#include "ResBuf.h"
#include "RxEvent.h"
#include "SameDrawings.h"
#include "TestDrawing.h"
#include "UndoSteps.h"
#include <set>

using Ids = std::vector<KvDbObjectId>;

// An entity without geometry whose links can be of all four kinds of reference. It can refuse to
// be transformed, and its explosion fails, so that copying can be tested with such entities.
class Knot : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(Knot);
  KvInt32 number = 0;
  // Each id is kept with its kind, which decides how it is filed and so how a copy treats it.
  std::vector<KvDbTypedId> links;
  bool canMove = true;

  // assertWriteEnabled() must come before the change, because it lets the database record the
  // former state for undo.
  void link(KvDb::ReferenceType kind, const KvDbObjectId& id) {
    assertWriteEnabled();
    links.emplace_back(id, kind);
  }
  // dwgInFields() must read exactly this sequence. The kind goes before the id, since the reader
  // needs it to choose the matching read function.
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    KvDbEntity::dwgOutFields(filer);
    filer->wrInt32(number);
    filer->wrBool(canMove);
    filer->wrInt32(static_cast<KvInt32>(links.size()));
    for (const KvDbTypedId& each : links) {
      filer->wrInt32(each.kind);
      (filer->*kWrite[each.kind])(each.id);
    }
  }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    if (const KvResult failed = KvDbEntity::dwgInFields(filer); failed != eOk) return failed;
    number = filer->rdInt32();
    canMove = filer->rdBool();
    // Resizing drops surplus links when an existing knot is read again, and the loop then
    // overwrites the rest.
    links.resize(static_cast<size_t>(filer->rdInt32()));
    for (KvDbTypedId& each : links) {
      each.kind = KvDb::ReferenceType(filer->rdInt32());
      each.id = (filer->*kRead[each.kind])();
    }
    return eOk;
  }

protected:
  // There is nothing to move, so success leaves the knot as it is. With canMove off, the caller
  // gets the error that an entity gives for a transformation it cannot take.
  KvResult subTransformBy(const KvGeMatrix3d&) override { return canMove ? eOk : eNotUniform; }
  KvResult subExplode(KvArray<KvRxObjectPtr>& pieces) const override { // fails halfway
    // The caller gets an error together with an array that is not empty.
    pieces.append(Knot::createObject());
    return eNotImplemented;
  }

private:
  using F = KvDbDwgFiler;
  // Both tables are indexed by KvDb::ReferenceType, so their entries must stay in the order of its
  // values: soft pointer, hard pointer, soft ownership, hard ownership.
  static constexpr void (F::*kWrite[])(const KvDbObjectId&) = {&F::wrSoftPointerId, &F::wrHardPointerId,
                                                               &F::wrSoftOwnershipId, &F::wrHardOwnershipId};
  static constexpr KvDbObjectId (F::*kRead[])() = {&F::rdSoftPointerId, &F::rdHardPointerId, &F::rdSoftOwnershipId,
                                                   &F::rdHardOwnershipId};
};
using KnotPtr = KvSmartPtr<Knot>;

// Notes the name of each event it hears, separated by spaces. It is a static object because it
// lives as a member of the fixture and must not be deleted by reference counting.
class CopyDiary : public KvStaticRxObject<KvRxEventReactor> {
public:
  std::string text, throwsAt;
  // Also empties the diary, so the next call returns later events alone.
  std::string taken() { return std::exchange(text, {}); }

private:
  // The event is noted before the exception is thrown, so the text ends with the one that failed.
  // With throwsAt set to "otherInsert", "beginInsert" becomes "beginInsert otherInsert" and then
  // the error is raised.
  void write(const std::string& event) {
    text += (text.empty() ? "" : " ") + event;
    if (event == throwsAt) throw KvError(eWriteFailed);
  }
  using Db = KvDbDatabase*;
  using Map = KvDbIdMapping&;
// The text is the bare name of the method, so the three overloads of beginWblock cannot be told
// apart in the diary.
#define HEARS(name, ...)                                                                                               \
  void name(__VA_ARGS__) override { write(#name); }
  HEARS(beginDeepClone, Db, Map)
  HEARS(beginDeepCloneXlation, Map)
  HEARS(endDeepClone, Map)
  HEARS(abortDeepClone, Map)
  HEARS(beginWblockObjects, Db, Map)
  HEARS(wblockNotice, Db)
  HEARS(beginWblock, Db, Db)
  HEARS(beginWblock, Db, Db, KvDbObjectId)
  HEARS(beginWblock, Db, Db, const KvGePoint3d&)
  HEARS(otherWblock, Db, Map, Db)
  HEARS(endWblock, Db)
  HEARS(abortWblock, Db)
  HEARS(beginInsert, Db, const KvString&, Db)
  HEARS(beginInsert, Db, const KvGeMatrix3d&, Db)
  HEARS(otherInsert, Db, Map, Db)
  HEARS(endInsert, Db)
  HEARS(abortInsert, Db)
#undef HEARS
};

// Checks that no object, erased or not, refers to another database, and that the owner of each object refers to it. Ids
// of other databases are not dereferenced, because the database may be gone.
inline testing::AssertionResult isSelfContained(KvDbDatabase* drawing) {
  struct Filer : KvStaticRxObject<KvIdFiler> {
    KvDbDatabase* database() const override { return drawing; }
    void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
      // The set starts with a null entry, so null references do not count as foreign.
      hasForeign |= !own.contains(id);
      // Relies on both kinds of ownership having greater values than the pointers. While the
      // header is written, current is null, which gives the pairs for objects that have no owner
      // but belong to the header.
      if (kind >= KvDb::kSoftOwnershipRef) owned.emplace(current, id);
    }
    KvDbDatabase* drawing = nullptr;
    std::set<KvDbStub*> own{nullptr};
    std::set<std::pair<KvDbStub*, KvDbStub*>> owned;
    KvDbStub* current = nullptr;
    bool hasForeign = false;
  } filer;
  filer.drawing = drawing;
  // All ids must be gathered before anything is written to the filer, because an object may refer
  // to one that comes later in the tree.
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
    filer.own.insert(it.getCurrentObjectId());
  drawing->dwgOutFields(&filer);
  if (filer.hasForeign) return testing::AssertionFailure() << "the header leads outside";
  for (const KvDbObjectId id : filer.own) {
    // Erased objects are opened too, since undo can bring them back with their references.
    const KvDbObjectPtr object = id.openObject(KvDb::kForRead, true);
    if (object.isNull()) continue;
    filer.current = id;
    object->dwgOut(&filer);
    // An object in flux is still in the middle of being cloned, with ids that have not been
    // translated.
    if (filer.hasForeign || object->isKvDbObjectIdsInFlux())
      return testing::AssertionFailure() << kvDbGetObjectName(object).toUtf8() << " leads outside";
  }
  // Needs the finished set of pairs, since an owner may be written after what it owns. The begin
  // and end of a block are exempt from this check.
  for (const KvDbObjectId id : filer.own)
    if (!id.isEffectivelyErased() && !filer.owned.contains({id->ownerId(), id}) &&
        !id.objectClass()->isDerivedFrom(KvDbBlockBegin::desc()) &&
        !id.objectClass()->isDerivedFrom(KvDbBlockEnd::desc()))
      return testing::AssertionFailure() << kvDbGetObjectName(id.openObject()).toUtf8() << " has no place";
  return testing::AssertionSuccess();
}

class Copies : public TestDrawing {
protected:
  Copies() : TestDrawing(KvDb::kMetric) {
    Knot::rxInit();
    source = services.createDatabase(true, KvDb::kMetric);
    // Added last, so the diary does not hear the creation of the two drawings.
    kvrxEvent()->addReactor(&diary);
  }
  // The reactor goes first, or the event source would keep a pointer to a destroyed diary. Both
  // drawings must be gone before the class is unregistered, because they may contain knots.
  ~Copies() override {
    kvrxEvent()->removeReactor(&diary);
    source.release();
    database.release();
    Knot::rxUninit();
  }

  static KvDbObjectId append(const KvDbObjectId& block, KvDbEntity* entity) {
    return openAs<KvDbBlockTableRecord>(block)->appendKvDbEntity(entity);
  }
  static KvDbObjectId addLine(const KvDbObjectId& block, double x,
                              // A line from (x, 0) to (x, 1).
                              const KvDbObjectId& layer = {}) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setStartPoint({x, 0, 0});
    line->setEndPoint({x, 1, 0});
    if (!layer.isNull()) kvThrowIfFailed(line->setLayer(layer));
    return append(block, line);
  }
  // In a block the knot is appended as an entity, and the kind of ownership is ignored. Under
  // another knot both sides are needed: the new object gets its owner, and the owner gets a link
  // to it, without which isSelfContained() would say that it "has no place".
  static KvDbObjectId addKnot(const KvDbObjectId& owner, int number,
                              KvDb::ReferenceType owned = KvDb::kHardOwnershipRef) {
    const KnotPtr knot = Knot::createObject();
    knot->number = number;
    if (owner.objectClass() != Knot::desc()) return append(owner, knot);
    openAs<Knot>(owner)->link(owned, owner.database()->addKvDbObject(knot, owner));
    return knot->objectId();
  }
  static KvDbObjectId addReference(const KvDbObjectId& block, const KvDbObjectId& shown) {
    const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
    reference->setBlockTableRecord(shown);
    return append(block, reference);
  }
  static KvDbObjectId addBlock(const KvDbDatabase* drawing, const KvChar* name) {
    return addRecord<KvDbBlockTableRecord>(drawing->getBlockTableId(), name);
  }
  static KvDbObjectId addLayer(const KvDbDatabase* drawing, const KvChar* name, KvInt16 colour) {
    const KvDbObjectId id = addRecord<KvDbLayerTableRecord>(drawing->getLayerTableId(), name);
    openAs<KvDbLayerTableRecord>(id)->setColorIndex(colour);
    return id;
  }
  KvDbObjectId addGroup(const KvChar* name, const Ids& members) const { // what it has in common with an xrecord
    const KvDbXrecordPtr group = KvDbXrecord::createObject();
    const KvDbObjectId id = openAs<KvDbDictionary>(source->getGroupDictionaryId(true))->setAt(name, group);
    // A chain for two members has the groups 300, 340, 340, where 340 is a hard pointer. Each
    // member also gets the group as a persistent reactor, so the references go both ways.
    const KvResBufPtr items = KvResBuf::newRb(300, L"");
    for (const KvDbObjectId& member : members) {
      items->last()->setNext(KvResBuf::newRb(340, member));
      openAs(member)->addPersistentReactor(id);
    }
    EXPECT_EQ(group->setFromRbChain(items), eOk);
    return id;
  }

  template<class T = KvDbObject> static KvSmartPtr<T> look(const KvDbObjectId& id) { return id.safeOpenObject(); }
  static Ids entitiesOf(const KvDbObjectId& block, bool asDrawn = false) {
    Ids ids;
    for (const KvDbObjectId& id : look<KvDbBlockTableRecord>(block)->ids(true, true, asDrawn)) ids.push_back(id);
    return ids;
  }
  // Places are rounded to six decimals so that tests can compare them exactly after a
  // transformation: 2.9999999998 becomes 3. Other entities are skipped.
  static std::vector<double> linesOf(const KvDbObjectId& block, bool asDrawn = false) { // their X coordinates
    std::vector<double> places;
    for (const KvDbObjectId& id : entitiesOf(block, asDrawn))
      if (const KvDbLinePtr line = KvDbLine::cast(look(id)); !line.isNull())
        places.push_back(std::round(line->startPoint().x * 1e6) / 1e6);
    return places;
  }
  static Ids usersOf(const KvDbObjectId& block) {
    KvDbObjectIdArray ids;
    look<KvDbBlockTableRecord>(block)->getBlockReferenceIds(ids);
    return {ids.begin(), ids.end()};
  }
  // The pair starts with the key alone and lookup() fills in the value. For an object that was not
  // copied, the value stays null.
  KvDbObjectId copyOf(const KvDbObjectId& id) const {
    KvDbIdPair pair(id);
    idMap->lookup(pair);
    return pair.value();
  }
  KvDbObjectId model() const { return database->getModelSpaceId(); }
  KvDbObjectId sourceModel() const { return source->getModelSpaceId(); }

  // Copies in one undo step, and checks that the drawing does not depend on the source afterwards.
  template<class Copy> void expectUndoableCopy(Copy copy) {
    const DrawingImage before(database), sourceBefore(source);
    // Begins the step after the first images are taken, so the single undo() below takes back the
    // whole copy.
    startChangedStep(database);
    copy();
    EXPECT_TRUE(sameDrawings(sourceBefore, DrawingImage(source)));
    EXPECT_TRUE(isSelfContained(database));
    const DrawingImage after(database);
    database->undo();
    // Undo may leave differences in the variables that isChangedByQueries() lists. After redo no
    // difference is allowed, not even there.
    EXPECT_TRUE(sameDrawings(before, DrawingImage(database), isChangedByQueries));
    EXPECT_TRUE(isSelfContained(database));
    database->redo();
    EXPECT_TRUE(sameDrawings(after, DrawingImage(database)));
    EXPECT_TRUE(isSelfContained(database));
  }
  static bool isChangedByQueries(const DrawingImage::Difference& d) {
    return d.name == "$HANDSEED" || d.name == "$USERR5"; // see UndoSteps.h
  }

  KvDbDatabasePtr source;
  KvDbIdMappingPtr idMap = KvDbIdMapping::createObject();
  CopyDiary diary;
};
