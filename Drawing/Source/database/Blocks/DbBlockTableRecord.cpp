// Blocks: properties, entities, markers, erasing and replacing.
#include "DbBlockTableRecord.h"

#include "DbBlockTableImpl.h"
#include "DbBlockTableRecordImpl.h"
#include "Database/DbDatabaseState.h"
#include "DbDrawingSpaces.h"
#include "DbDwgClassMap.h"
#include "DbDwgFiler.h"
#include "DbSortentsTableImpl.h"
#include "DbViewport.h"
#include "Layouts/DbLayoutImpl.h"
#include "Objects/ReferenceCheck.h"
#include "Undo/AllOrNothing.h"
#include "Undo/DbTransactImpl.h"
#include "XRef/XrefSteps.h"

using Impl = KvDbBlockTableRecordImpl;

KV_DB_DEFINE_OBJECT(KvDbBlockTableRecord, KvDbSymbolTableRecord);

// --- properties

KvGePoint3d KvDbBlockTableRecord::origin() const { return reading<Impl>(this)->m_origin; }
void KvDbBlockTableRecord::setOrigin(const KvGePoint3d& origin) { writing<Impl>(this)->m_origin = origin; }
KvString KvDbBlockTableRecord::comments() const { return reading<Impl>(this)->m_comments; }
void KvDbBlockTableRecord::setComments(const KvString& comments) { writing<Impl>(this)->m_comments = comments; }
// This answers from the stored flag and does not look at the name. copyFrom keeps the flag
// together with the name of the target, and auditFlags compares the two.
bool KvDbBlockTableRecord::isAnonymous() const { return reading<Impl>(this)->hasFlag(Impl::kAnonymous); }
bool KvDbBlockTableRecord::hasPreviewIcon() const { return !reading<Impl>(this)->m_previewIcon.isEmpty(); }
void KvDbBlockTableRecord::getPreviewIcon(KvBinaryData& icon) const { icon = reading<Impl>(this)->m_previewIcon; }
void KvDbBlockTableRecord::setPreviewIcon(const KvBinaryData& icon) { writing<Impl>(this)->m_previewIcon = icon; }
auto KvDbBlockTableRecord::blockScaling() const -> BlockScaling { return reading<Impl>(this)->m_blockScaling; }
void KvDbBlockTableRecord::setBlockScaling(BlockScaling scaling) { writing<Impl>(this)->m_blockScaling = scaling; }
bool KvDbBlockTableRecord::explodable() const { return reading<Impl>(this)->m_isExplodable; }
void KvDbBlockTableRecord::setExplodable(bool explodable) { writing<Impl>(this)->m_isExplodable = explodable; }
KvDb::UnitsValue KvDbBlockTableRecord::blockInsertUnits() const { return reading<Impl>(this)->m_insertUnits; }
void KvDbBlockTableRecord::setBlockInsertUnits(KvDb::UnitsValue units) { writing<Impl>(this)->m_insertUnits = units; }
// The answer comes from a flag, without a search of the entities. Appending can raise the flag but
// not lower it, so it may be true for a block that has no attribute definitions left.
bool KvDbBlockTableRecord::hasAttributeDefinitions() const {
  return reading<Impl>(this)->hasFlag(Impl::kHasAttributeDefinitions);
}

// --- layouts

bool KvDbBlockTableRecord::isLayout() const { return !getLayoutId().isNull(); }
// A null id means that the block does not belong to a layout; isLayout is nothing more than this
// test.
KvDbObjectId KvDbBlockTableRecord::getLayoutId() const { return reading<Impl>(this)->m_layoutId; }
void KvDbBlockTableRecord::setLayoutId(const KvDbObjectId& layout) {
  // The id is checked before the block is opened for the change, so a reference that is refused
  // with an exception leaves m_layoutId as it was.
  const KvDbObjectId own = kvdbCheckedReference(this, layout, KvDbLayout::desc());
  writing<Impl>(this)->m_layoutId = own;
}

// Blocks that are not in a database or have no layout report the class id of the base class. The
// isDBRO test comes first because the comparison below needs a database and an object id.
KvResult KvDbBlockTableRecord::subGetClassID(void* classId) const {
  if (!isDBRO() || !isLayout()) return KvDbSymbolTableRecord::subGetClassID(classId);
  // Only model space is told apart. The block of any other layout gets the second id, whether or
  // not it is the current paper space.
  const bool isModel = objectId() == database()->getModelSpaceId();
  return kvdbCopyClassId(isModel ? L"3DC35EA8-ADA6-48A0-B67E-810EFCE12E69" : L"6E0C5AC6-5729-41AE-B132-1E834CB2B3ED",
                         classId);
}

// --- xrefs

bool KvDbBlockTableRecord::isFromExternalReference() const { return reading<Impl>(this)->hasFlag(Impl::kFromXref); }
bool KvDbBlockTableRecord::isFromOverlayReference() const { return reading<Impl>(this)->hasFlag(Impl::kFromOverlay); }
void KvDbBlockTableRecord::setIsFromOverlayReference(bool isOverlay) {
  writing<Impl>(this)->setFlag(Impl::kFromOverlay, isOverlay);
}
// This is a state and not one of the four flags: the flags are filed for all versions, this value
// only for versions after vAC14.
bool KvDbBlockTableRecord::isUnloaded() const { return reading<Impl>(this)->hasState(Impl::kXrefUnloaded); }
void KvDbBlockTableRecord::setIsUnloaded(bool isUnloaded) {
  writing<Impl>(this)->setState(Impl::kXrefUnloaded, isUnloaded);
}
// The argument is ignored. A null result means that no drawing is attached, and newIterator then
// lists the block's own entities.
KvDbDatabase* KvDbBlockTableRecord::xrefDatabase(bool) const { return reading<Impl>(this)->m_pXrefDatabase.get(); }
KvString KvDbBlockTableRecord::pathName() const { return reading<Impl>(this)->m_path; }

void KvDbBlockTableRecord::setPathName(const KvString& path) {
  Impl* impl = writing<Impl>(this);
  // A failed search says nothing about a different path, so the mark is dropped when the path
  // changes and xrefStatus stops answering kXrfFileNotFound. Setting the same path again keeps it.
  // The comparison has to come before the assignment.
  if (path != impl->m_path) impl->setState(Impl::kXrefFileNotFound, false);
  impl->m_path = path;
}

// The order of the tests decides, since several of the states can be set together. For example, an
// xref marked both unloaded and not found is reported as kXrfUnloaded, and a resolved one is
// reported as resolved even if the mark for a missing file is still set. Only when none of these
// applies do the references count: with at least one the xref is unresolved, without any it is
// unreferenced.
KvDb::XrefStatus KvDbBlockTableRecord::xrefStatus() const {
  const Impl* impl = reading<Impl>(this);
  if (!impl->hasFlag(Impl::kFromXref)) return KvDb::kXrfNotAnXref;
  if (impl->hasState(Impl::kXrefUnloaded)) return KvDb::kXrfUnloaded;
  if (impl->isXrefResolved()) return KvDb::kXrfResolved;
  if (impl->hasState(Impl::kXrefFileNotFound)) return KvDb::kXrfFileNotFound;
  return impl->isReferenced() || !impl->unerasedReferences().isEmpty() ? KvDb::kXrfUnresolved : KvDb::kXrfUnreferenced;
}

// --- entities

bool KvDbBlockTableRecordImpl::isValidSubentityClass(const KvRxClass* cls) const {
  // The walk goes from the class up through its parents, so a class derived from one of the six
  // listed classes is refused as well. It stops at KvDbEntity, which is itself accepted.
  for (; cls && cls != KvDbEntity::desc(); cls = cls->myParent())
    for (const KvUInt16 part :
         {kBlockBeginClass, kBlockEndClass, kSequenceEndClass, kVertexClass, kFaceRecordClass, kAttributeClass})
      if (cls == g_kvDbRegistredDwgClasses[part]) return false;
  // Null means that the chain of parents ended without reaching KvDbEntity, so the class is not an
  // entity class. A null argument ends here too and is refused.
  return cls != nullptr;
}

// The undo image of a block does not contain its entity list, so these records are written even if there is an image.
KvDbDwgFiler* KvDbBlockTableRecordImpl::beginUndo(KvDbBlockTableRecord* block, UndoCode code) {
  // applyPartialUndo reads this code first and picks the matching case by it, so a new code needs
  // a case there.
  return beginForcedUndoRecord(block, KvDbBlockTableRecord::desc(), code);
}

// Called after an entity has been added to the list or removed from it.
void KvDbBlockTableRecordImpl::recordAppend(KvDbBlockTableRecord* block, UndoCode code, const KvDbObjectId& id,
                                            bool hasDefinitions) {
  Impl* impl = implOf<Impl>(block);
  // The record holds the flag as it was before the change, then the id; applyPartialUndo reads
  // them in this order. It has to be written before setFlag below, or undo would restore the new
  // value. If there is no record to write, the flag and the last entity are still updated.
  if (const KvPartialRecord undo = beginUndo(block, code)) {
    undo->wrBool(impl->hasFlag(kHasAttributeDefinitions));
    undo->wrHardPointerId(id);
  }
  impl->setFlag(kHasAttributeDefinitions, hasDefinitions);
  // A block outside a database has no drawing spaces to update, and entities that arrive while a
  // drawing is loading do not count as the last one added.
  if (!impl->isDBRO() || KvDbDatabaseState::getImpl(impl->database())->isDatabaseLoading()) return;
  KvDbDrawingSpaces& spaces = KvDbDrawingSpaces::of(impl->database());
  if (code == kUndoUnappended) {
    // No earlier entity is looked up. If A and then B are added to model space, the last entity is
    // B; after B is taken back it is null, not A.
    if (spaces.lastEntity == id) spaces.lastEntity.setNull();
  } else if (block->isLayout() || impl->objectId() == spaces.modelSpaceId || impl->objectId() == spaces.paperSpaceId) {
    // Entities of ordinary block definitions leave the last entity alone. The two space ids are
    // compared as well as isLayout, which covers a space whose layout id is null.
    spaces.lastEntity = id;
  }
}

// The checks come first, then the notice to reactors, then the change, and last the undo record,
// which needs the id that append returns. An entity that is already in this block is returned as
// it is, without a notice or a record.
KvDbObjectId KvDbBlockTableRecord::appendKvDbEntity(KvDbEntity* entity) {
  Impl* impl = implOf<Impl>(this);
  assertWriteEnabled(false, false);
  impl->verifyContent();
  impl->checkEntity(entity);
  // Both conditions are needed: an entity may name this block as its owner and still be absent
  // from the list, and then it has to be appended.
  if (entity->ownerId() == objectId() && impl->isListed(entity->objectId())) return entity->objectId();
  // This holds a reference to the database until the function returns, since the reactors called
  // below can run other code.
  const KvDbDatabasePtr kept(database());
  Impl::announceChange(this); // so that a reactor can refuse the change before it is made
  const KvDbObjectId id = impl->append(entity);
  // The old flag is combined with the class of the new entity, so appending a line to a block with
  // attribute definitions leaves the flag set.
  Impl::recordAppend(this, Impl::kUndoAppended, id,
                     hasAttributeDefinitions() || kvdbIsOfDwgClass(entity->isA(), kAttributeDefinitionClass));
  // Not only when the block is closed, which a transaction delays. After a load, kvAdjustLayouts lists all viewports.
  if (isLayout() && !id.isNull() && entity->isKindOf(KvDbViewport::desc()) &&
      !KvDbDatabaseState::getImpl(database())->isDatabaseLoading())
    KvDbLayoutImpl::onViewportAdded(static_cast<KvDbViewport*>(entity));
  // For a new entity this is the id that append returned, the same one that the undo record holds.
  return id;
}

// This stores the whole list in one record, for changes that replace the list. For single entities
// recordAppend writes a smaller record.
void KvDbBlockTableRecordImpl::writeEntityListUndo(KvDbBlockTableRecord* block) {
  implOf<Impl>(block)->verifyContent();
  if (const KvPartialRecord undo = beginUndo(block, kUndoEntityList)) implOf<Impl>(block)->writePartialUndo(undo);
}

void KvDbBlockTableRecordImpl::clearEntities(KvDbBlockTableRecord* block) {
  // The record must come first; written after the list is cleared, it would store an empty list
  // and undo could not bring the entities back.
  writeEntityListUndo(block);
  implOf<Impl>(block)->clearEntityList();
}

// The assertion only reports the misuse. The test in the return statement is what keeps a block in
// a database unchanged, and the caller gets false. No undo record is written here.
bool kvdbRemoveNDBROEntity(KvDbBlockTableRecord* block, KvDbEntity* entity) {
  KV_ASSERT_TEXT_ONCE(!block->isDBRO(), "Trying to remove entities from a DBRO block");
  return !block->isDBRO() && implOf<Impl>(block)->remove(entity);
}

namespace {

// The new entities are listed in the order in which the others are drawn, since a new block has no draw order.
void replaceByCopiesOf(const KvDbBlockTableRecord* source, Impl* impl) {
  // Without a sort table the list order is the order of drawing, so the container can copy its
  // list directly.
  if (implOf<Impl>(source)->findSortentsTable(KvDb::kForRead).isNull())
    return impl->replaceByCopiesOf(implOf<Impl>(source));
  // All copies are made before the target is emptied. If a clone throws, the target still has its
  // old entities.
  std::vector<KvDbEntityPtr> copies;
  for (const KvDbObjectId& id : source->ids(true, true, true))
    if (const KvDbObjectPtr entity = implOf<Impl>(source)->isValidEntry(id) ? id.openObject() : nullptr;
        !entity.isNull())
      if (const KvDbEntityPtr copy = KvDbEntity::cast(entity->clone()); !copy.isNull()) copies.push_back(copy);
  // Entities of a block in a database are objects of that database and have to be erased. A block
  // outside a database just clears its list.
  impl->isDBRO() ? impl->eraseEntities() : impl->clearEntityList();
  for (const KvDbEntityPtr& copy : copies) impl->append(copy);
}

} // namespace

// Copies properties and entities, while a block in a database keeps its identity. If B in a
// drawing is filled from A, then B has the contents of A but its own name, base name, anonymous
// flag and layout. A block outside a database takes these from the source too.
void KvDbBlockTableRecord::copyFrom(const KvRxObject* source) {
  const KvDbBlockTableRecordPtr block(source);
  Impl* impl = implOf<Impl>(this);
  // These values are saved now because the copyFrom of the base class, called below, overwrites
  // them.
  const KvString name = impl->getName(), baseName = impl->baseName();
  const bool isAnonymous = impl->hasFlag(Impl::kAnonymous);
  const KvDbObjectId layout = impl->m_layoutId;
  kvdbUnlessRefused(isDBRO() ? database() : nullptr, [&] {
    // The old xref of this block is dealt with before its data are overwritten: it is unloaded if
    // the source is an xref as well and removed otherwise. A block copied onto itself keeps its
    // xref.
    if (block.get() != this)
      (block->isFromExternalReference() ? kvdbUnloadBeforeBlockIsReplaced : kvdbRemoveXrefOfBlock)(this);
    KvDbSymbolTableRecord::copyFrom(source);
    // Source and target share one list here, and replacing the entities would empty the list that
    // is being copied.
    if (block.get() == this) return;
    if (isDBRO()) { // names and layouts belong to one block each
      impl->m_baseName = baseName;
      impl->restoreName(name);
      impl->setFlag(Impl::kAnonymous, isAnonymous);
      impl->m_layoutId = layout;
    }
    // This comes directly before the entities are replaced, while the list is still the old one.
    // The image written for the other properties does not contain it.
    Impl::writeEntityListUndo(this);
    replaceByCopiesOf(block, impl);
  });
}

// Each record for the entity list first writes its opposite and then makes the change, so redo
// works through the same code. Records of other classes go to the base class.
void KvDbBlockTableRecord::applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) {
  if (cls != desc()) return KvDbSymbolTableRecord::applyPartialUndo(filer, cls);
  Impl* impl = implOf<Impl>(this);
  switch (const auto code = static_cast<Impl::UndoCode>(filer->rdInt16())) {
  case Impl::kUndoName: return Impl::setNameWithIndex(this, filer->rdString());
  case Impl::kUndoAppended:
  case Impl::kUndoUnappended: {
    // Suppose the first attribute definition was appended, so the record holds false and the id.
    // Undo reads false, recordAppend writes an unappended record with the current value true and
    // sets the flag to false, and then the id is removed. Redo reads true, sets the flag again and
    // puts the id back.
    const bool hadDefinitions = filer->rdBool(), isBack = code == Impl::kUndoUnappended;
    const KvDbObjectId id = filer->rdHardPointerId();
    Impl::recordAppend(this, isBack ? Impl::kUndoAppended : Impl::kUndoUnappended, id, hadDefinitions);
    // The id is put back only if it is not listed yet, so that replaying a record cannot list an
    // entity twice.
    if (!isBack)
      impl->remove(id);
    else if (!impl->isListed(id))
      impl->appendId(id);
    return;
  }
  // The current list is written for redo before the filed one replaces it.
  case Impl::kUndoEntityList: Impl::writeEntityListUndo(this); return impl->readPartialUndo(filer);
  // The remaining codes concern the list of references and are replayed by the function that knows
  // their format.
  default: return Impl::replayReference(this, code, filer);
  }
}

// --- iteration

namespace {
KvDbBlockTableRecordPtr modelSpaceOf(const KvDbDatabase* database) {
  return database->getModelSpaceId().safeOpenObject();
}
} // namespace

KvDbObjectIteratorPtr KvDbBlockTableRecord::newIterator(bool atBeginning, bool skipDeleted, bool sorted) const {
  const Impl* impl = reading<Impl>(this);
  // A block with an attached xref drawing shows the model space of that drawing in place of its
  // own entities. The call passes all arguments on, so the sort table used is the one of that
  // model space.
  if (xrefDatabase()) return modelSpaceOf(xrefDatabase())->newIterator(atBeginning, skipDeleted, sorted);
  // Sorting is a request, not a guarantee: without a sort table the entities come in list order.
  const KvDbSortentsTablePtr table = sorted ? impl->findSortentsTable(KvDb::kForRead) : nullptr;
  return table.isNull() ? impl->newIterator(atBeginning, skipDeleted)
                        : newSortedEntitiesIterator(this, table, atBeginning, skipDeleted);
}

KvDbEntityCollectionView KvDbBlockTableRecord::entities(bool atBeginning, bool skipDeleted, bool sorted) const {
  return {newIterator(atBeginning, skipDeleted, sorted), atBeginning, skipDeleted};
}
KvDbIdCollectionView KvDbBlockTableRecord::ids(bool atBeginning, bool skipDeleted, bool sorted) const {
  return {newIterator(atBeginning, skipDeleted, sorted), atBeginning, skipDeleted};
}

KvDbObjectId KvDbBlockTableRecordImpl::entNext(const KvDbObjectId& id) const {
  // The begin marker stands before the first entity, so the successor of its id is the start of
  // the list. The null test is needed because a block without a marker has a null m_BlockBeginId,
  // which a null id would match.
  if (id.isNull() || id != m_BlockBeginId) return KvEntityContainer::entNext(id);
  // A null id asks the container for its first entity.
  if (m_pXrefDatabase.isNull()) return KvEntityContainer::entNext(KvDbObjectId());
  return modelSpaceOf(m_pXrefDatabase)->newIterator()->objectId();
}

// --- markers. They are permanent parts of the block, so undo does not remove them. But a save takes back the blocks
// that were created meanwhile, with their markers.

template<class Marker> KvSmartPtr<Marker> KvDbBlockTableRecordImpl::openMarker(KvDbObjectId& id, KvDb::OpenMode mode) {
  // The id is a reference to the member of the block, so a marker created here is stored in the
  // block at once. Outside a database no marker can be added, and the result is null.
  if (!isDBRO()) return nullptr;
  // A null id counts as erased here; subClose relies on this to get markers created.
  if (id.isErased()) {
    const bool isConverting = KvDbDatabaseState::getImpl(database())->isDatabaseConverting();
    const KvDbDerivedWrite derived(isConverting ? nullptr : database());
    // The caller may have opened the block only for reading, but a new marker changes it. It is
    // therefore opened again for writing through its id, even if it is erased.
    objectId().safeOpenObject(KvDb::kForWrite, true)->assertWriteEnabled();
    // A reactor may have created it in the meantime.
    if (id.isErased()) id = database()->addKvDbObject(Marker::createObject(), objectId());
  }
  return id.openObject(mode);
}

KvDbBlockBeginPtr KvDbBlockTableRecord::openBlockBegin(KvDb::OpenMode mode) {
  // Read access is enough for the caller, although the call can create the marker; openMarker gets
  // write access itself when it needs it.
  assertReadEnabled();
  return implOf<Impl>(this)->openMarker<KvDbBlockBegin>(implOf<Impl>(this)->m_BlockBeginId, mode);
}

KvDbBlockEndPtr KvDbBlockTableRecord::openBlockEnd(KvDb::OpenMode mode) {
  assertReadEnabled();
  return implOf<Impl>(this)->openMarker<KvDbBlockEnd>(implOf<Impl>(this)->m_BlockEndId, mode);
}

// --- closing, erasing and replacing

void KvDbBlockTableRecord::subClose() {
  KvDbSymbolTableRecord::subClose();
  const Impl* impl = implOf<Impl>(this);
  // Erased blocks get no new markers, and neither do blocks that kvdbMayComplete turns down.
  if (isErased() || !kvdbMayComplete(this)) return;
  // Only a null id is filled here. An erased marker stays as it is until someone opens it or an
  // audit restores it.
  if (impl->m_BlockBeginId.isNull()) openBlockBegin();
  if (impl->m_BlockEndId.isNull()) openBlockEnd();
}

void KvDbBlockTableRecordImpl::setModified(bool modified) {
  // The mark for changed references lasts as long as the block counts as modified. Setting
  // modified to true does not touch it.
  if (!modified) setState(kReferencesChanged, false);
  KvDbSymbolTableRecordImpl::setModified(modified);
}

void KvDbBlockTableRecordImpl::forgetOwned() {
  // These steps only drop ids and erase none of the objects behind them.
  m_BlockBeginId = m_BlockEndId = KvDbObjectId();
  m_layoutId.setNull();
  m_references.clear();
  m_nestedXrefIds.clear();
  KvEntityContainer::forgetOwned();
}

KvResult KvDbBlockTableRecord::subErase(bool erasing) {
  const KvDbDatabase* drawing = database();
  // Model space and the current paper space cannot be erased, but undo may do it, for example when
  // it takes back their creation. Restoring an erased block is not restricted here.
  if (erasing && drawing && !isUndoing() &&
      (objectId() == drawing->getModelSpaceId() || objectId() == drawing->getPaperSpaceId()))
    return eCannotBeErased;
  try {
    // The xref goes first. If that is refused, the error code is returned and the block itself has
    // not been erased.
    if (erasing) kvdbRemoveXrefOfBlock(this);
  } catch (const KvError& refusal) {
    return refusal.code();
  }
  return KvDbSymbolTableRecord::subErase(erasing);
}

void KvDbBlockTableRecordImpl::beforeHandOver(KvDbObject* newObject) {
  verifyContent(); // undo stores the list
  if (!isUndoing()) {
    // The spaces are found by their names, so a block with such a name cannot be replaced. The
    // exception comes before the successor is named or the xref touched.
    if (KvDbBlockTableImpl::spaceNamed(m_baseName) != KvDbBlockTableImpl::kNoSpace) throw KvError(eReservedSpace);
    const KvDbBlockTableRecordPtr successor = KvDbBlockTableRecord::cast(newObject);
    const KvDbBlockTablePtr table = KvDbBlockTable::cast(ownerId().openObject());
    if (!successor.isNull() && !table.isNull()) nameSuccessor(implOf<Impl>(successor), table);
  }
  // If the new block is an xref of the same name, ignoring case, the old xref is only unloaded. In
  // all other cases, such as an ordinary block as successor, it is removed. The comparison has to
  // follow nameSuccessor, which may have named the new block.
  const KvDbBlockTableRecordPtr next = KvDbBlockTableRecord::cast(newObject);
  const bool isSameXref = !next.isNull() && next->isFromExternalReference() && next->getName().iCompare(getName()) == 0;
  (isSameXref ? kvdbUnloadBeforeBlockIsReplaced
              : kvdbRemoveXrefOfBlock)(static_cast<KvDbBlockTableRecord*>(getObject()));
}

// The list of references and the markers belong to the id, so the new object takes them over.
void KvDbBlockTableRecord::subHandOverTo(KvDbObject* newObject) {
  Impl* impl = implOf<Impl>(this);
  if (!isUndoing()) impl->eraseEntities();
  if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(newObject); !block.isNull()) {
    Impl* successor = implOf<Impl>(block);
    // The swap gives the new object the references to this id, and the old object is left with
    // those of the new one.
    impl->swapReferences(successor);
    // The exchange leaves null ids in the old block, so a marker is not held by two blocks at a
    // time.
    successor->m_BlockBeginId = std::exchange(impl->m_BlockBeginId, KvDbObjectId());
    successor->m_BlockEndId = std::exchange(impl->m_BlockEndId, KvDbObjectId());
  }
  KvDbSymbolTableRecord::subHandOverTo(newObject);
}

// Undo swaps the lists again, so no undo images are needed.
void KvDbBlockTableRecord::subSwapIdWith(const KvDbObjectId& otherId, bool swapXData, bool swapExtDict) {
  KvDbSymbolTableRecord::subSwapIdWith(otherId, swapXData, swapExtDict);
  // The base class has already swapped the ids, so otherId now leads to the other of the two
  // objects. It is opened even if it is erased.
  const KvDbBlockTableRecordPtr other = KvDbBlockTableRecord::cast(otherId.openObject(KvDb::kForWrite, true));
  if (other.isNull()) return KV_FAIL();
  for (KvDbBlockTableRecord* block : {this, other.get()})
    if (!block->isKvDbObjectIdsInFlux()) kvdbRemoveXrefOfBlock(block); // its records belong to the id
  KvDbTransactImpl* databaseImpl = KvDbTransactImpl::getImpl(database());
  for (KvDbBlockTableRecord* block : {this, other.get()}) { // differences start from the lists before the swap
    if (KvDbUndoFilerImpl* undo = databaseImpl->existingUndoFiler()) undo->commitDiff(block);
    databaseImpl->keepDiffBases(block, false);
  }
  other->assertWriteEnabled(false, true);
  // The sort table is kept in the extension dictionary. Swapping the dictionaries has moved the
  // draw orders away from their entities, and this brings them back.
  if (swapExtDict && !isUndoing()) kvdbExchangeDrawOrders(this, other); // they belong to the entities
  // Suppose id 1 led to block A with the references r1 and r2. After the base class has swapped
  // the ids it leads to block B, and this swap gives B the list with r1 and r2, which still refer
  // to id 1.
  implOf<Impl>(this)->swapReferences(implOf<Impl>(other));
}
