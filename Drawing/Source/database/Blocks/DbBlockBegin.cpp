/*
 * Reads and writes the markers that open and close the contents of a block, and the one that ends
 * a sequence of subentities. The begin marker keeps hardly any data of its own: on output its
 * groups are taken from the block table record that owns it, and on input they are collected first
 * and handed to that block once the reading loop is done. In DWG files only the block's name
 * passes through the marker, and nameBlock decides whether the block needs it. When worker threads
 * load a drawing, the name waits in the marker until endMTLoading applies it.
 */
#include "DbBlockBeginImpl.h"

#include "DbBlockTable.h"
#include "DbBlockTableRecordImpl.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbSymUtl.h"
#include "Files/IdsInFiles.h"
#include "Host/HostReports.h"

using BlockImpl = KvDbBlockTableRecordImpl;

namespace {
// Shared by the markers, which have no geometry. The read check still runs, so a marker that is
// not open for reading is reported as for other entities.
KvResult noExtents(const KvDbEntity* marker) {
  marker->assertReadEnabled();
  return eInvalidExtents;
}
} // namespace

// --- BLOCK

KV_DB_DEFINE_OBJECT(KvDbBlockBegin, KvDbEntity);

KvResult KvDbBlockBegin::subGetGeomExtents(KvGeExtents3d&) const { return noExtents(this); }

void KvDbBlockBegin::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbEntity::dwgOutFields(filer);
  // Filers that are not files, such as those for copying, get no name, and dwgInFields makes the
  // same test. The two must agree, or the fields that follow would be read from the wrong
  // position.
  if (!filer->isFile()) return;
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(ownerId().openObject());
  // A string is written even if the owner is not a block, because the reader expects one in every
  // file.
  filer->wrString(block.isNull() ? KvString() : block->getName());
}

KvResult KvDbBlockBegin::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbEntity::dwgInFields(filer); failed != eOk || !filer->isFile()) return failed;
  const KvString name = filer->rdString();
  Impl* impl = implOf<Impl>(this);
  // nameBlock opens the owning block for writing, which a worker thread cannot do, so the name is
  // only stored here.
  if (filer->controller() && filer->controller()->isMTMode())
    impl->m_nameForBlock = name;
  else
    impl->nameBlock(name, filer->dwgVersion(), filer->getAuditInfo());
  return eOk;
}

// The block is opened only for a star name or during an audit. An ordinary name without an audit
// changes nothing, which spares opening the block of each marker that is loaded.
void KvDbBlockBeginImpl::nameBlock(const KvString& name, KvDb::DwgVersion version, const KvDbAuditInfo* audit) {
  const KvDbBlockTableRecordPtr block =
      isStarName(name) || audit ? KvDbBlockTableRecord::cast(ownerId().openObject(KvDb::kForWrite, true)) : nullptr;
  if (block.isNull()) return;
  BlockImpl* impl = implOf<BlockImpl>(block);
  // Only an audit may fill in an ordinary name, and only where the block has none. A name that the
  // block already has is not overwritten by an ordinary one from the marker.
  const bool hasLostItsName = audit && impl->baseName().isEmpty() && !name.isEmpty();
  if (hasLostItsName) {
    impl->setNameFromDXF(name, version);
  } else if (!isStarName(name)) {
    return;
  } else if (isStarName(impl->baseName())) {
    // Both names are star names, so the block merely gets back the form that the marker has
    // stored.
    impl->restoreName(name);
  } else {
    // The marker has a star name but the block an ordinary one. The marker wins, after a warning.
    kvdbWarn(eReservedSpace, objectId());
    impl->setNameFromDXF(name, version);
  }
}

void KvDbBlockBeginImpl::endMTLoading(KvDbObject*, KvDb::SaveType, KvDb::DwgVersion version) {
  // The stored name is emptied as it is used, so a second call has nothing left to apply. Without
  // audit information, only star names have an effect here.
  nameBlock(std::exchange(m_nameForBlock, KvString()), version, nullptr);
}

namespace {

// Flags that are written for every block, whatever the version. The others pass through dxfFlags
// only if its caller or the xref state admits them.
constexpr KvUInt8 kOwnFlags = BlockImpl::kAnonymous | BlockImpl::kHasAttributeDefinitions | BlockImpl::kFromXref;
// Both limits are inclusive. Version 11 still gets a 2D origin, versions 12 and 13 get a 3D origin
// but no xref data, and later ones get both.
constexpr KvDb::DwgVersion kLastWith2dOrigin = KvDb::DwgVersion(11), kLastWithoutXrefs = KvDb::DwgVersion(13);

// Masks the block's flags for output. ofAll is let through for every block, while ofXrefs and the
// two resolution flags need kFromXref. A block with kReferenced but without kFromXref is therefore
// written without kReferenced.
KvInt16 dxfFlags(const BlockImpl* block, int ofAll, int ofXrefs) {
  const int resolution = BlockImpl::kResolved | BlockImpl::kReferenced;
  return static_cast<KvInt16>(block->flags() &
                              (kOwnFlags | ofAll | (block->hasFlag(BlockImpl::kFromXref) ? resolution | ofXrefs : 0)));
}

bool isSpace(const KvDbObjectId& block) {
  return block == block.database()->getModelSpaceId() || block == block.database()->getPaperSpaceId();
}

// Writes group 1 in the form that the version expects. After vAC14 the path is written as it is.
// Up to vAC14, model and paper space get an empty string whatever their path, and another block
// without a path gets an empty name instead of an empty string.
void dxfOutPath(KvDbDxfFiler* filer, const BlockImpl* block) {
  if (filer->dwgVersion() > KvDb::vAC14) return filer->wrString(1, block->m_path);
  if (isSpace(block->objectId())) return filer->wrString(1, KvString());
  block->m_path.isEmpty() ? filer->wrName(1, KvString()) : filer->wrString(1, block->m_path);
}

// The properties of a block that are stored with its begin marker.
struct BlockGroups {
  // Starts from the present state of the block, so that groups missing from a list leave its name,
  // path, origin and flags as they are.
  void takeFrom(const KvDbBlockTableRecord* block) {
    name = block->getName();
    path = block->pathName();
    origin = block->origin();
    flags = implOf<BlockImpl>(block)->flags();
  }
  // Returns false for a code that is not handled here, without reading its value, so the caller
  // can still pass the group on or report it. Group 10 is left to the callers.
  bool read(KvDbDxfFiler* filer, int code) {
    switch (code) {
    case 1: path = filer->rdString(); return true;
    case 2: name = filer->rdName(); return true;
    case 3: return true; // repeats the name
    case 70: flags = filer->rdInt16(); return true;
    default: return false;
    }
  }
  // Used for files, where the marker defines the block. Each of the listed flags is set or cleared
  // to match the file, so nothing remains from an earlier state. The name must be set before the
  // last step, which tests the name the block ends up with.
  void giveTo(BlockImpl* block, KvDb::DwgVersion version) const {
    for (const int flag :
         {+BlockImpl::kAnonymous, +BlockImpl::kFromXref, +BlockImpl::kFromOverlay, +BlockImpl::kDependent})
      block->setFlag(static_cast<KvUInt8>(flag), (flags & flag) != 0);
    block->setXrefResolved(false);
    block->m_path = path;
    block->m_origin = origin;
    block->setNameFromDXF(name, version);
    // a space or an anonymous block with a wrong flag would be saved without its entities
    if (isStarName(block->getName())) block->setFlag(BlockImpl::kFromXref | BlockImpl::kFromOverlay, false);
  }
  // For a list of values, which changes the block of the marker. What makes a block an xref, or an ordinary one again,
  // is more than a flag; only an empty block can become one.
  void changeOwnBlock(KvDbBlockTableRecord* block) const {
    BlockImpl* impl = implOf<BlockImpl>(block);
    const bool isXref = (flags & (BlockImpl::kFromXref | BlockImpl::kFromOverlay)) != 0;
    // An overlay flag alone also counts as an xref. Going from ordinary to xref needs an empty
    // block without a star name, and going back is refused. The exception comes before this method
    // has changed anything.
    if (isXref != impl->isXref()) {
      if (!isXref || isStarName(block->getName()) || !block->newIterator()->done()) throw KvError(eInvalidInput);
      impl->setFlag(BlockImpl::kFromXref, true);
    }
    // Comes after the block has become an xref, since the overlay setting applies to xrefs only.
    if (isXref) block->setIsFromOverlayReference((flags & BlockImpl::kFromOverlay) != 0);
    block->setPathName(path);
    block->setOrigin(origin);
    impl->takeListedName(name);
  }
  KvDbObjectId addBlock(KvDbDatabase* database, KvDb::DwgVersion version) const {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
    // The name is set before the record is added, because the table files its records by name. A
    // name already in use makes add throw, which dxfInFields_R12 relies on.
    implOf<BlockImpl>(block)->setNameFromDXF(name, version);
    return KvDbBlockTablePtr(database->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(block);
  }

  KvString name, path;
  KvGePoint3d origin;
  int flags = 0;
};

} // namespace

void KvDbBlockBegin::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbEntity::dxfOutFields(filer);
  const bool isBag = filer->filerType() == KvDbFiler::kBagFiler;
  // A bag filer may also list the marker of an erased block, so the owner is then opened even if
  // erased. For files an erased owner is an error.
  const KvDbBlockTableRecordPtr block = ownerId().safeOpenObject(KvDb::kForRead, isBag);
  const BlockImpl* impl = implOf<BlockImpl>(block);
  filer->wrSubclassMarker(desc()->name());
  filer->wrName(2, block->getName());
  filer->wrInt16(70, dxfFlags(impl, BlockImpl::kDependent, BlockImpl::kFromOverlay));
  filer->wrInt16Opt(71, block->isUnloaded() ? 1 : 0, 0);
  filer->wrPoint3d(10, impl->m_origin);
  filer->wrString(3, block->getName());
  dxfOutPath(filer, impl);
  // Files always get to this group, lists only if there are comments. dxfInFields starts with
  // empty comments, so leaving the group out of a list loses nothing.
  if (!isBag || !impl->m_comments.isEmpty()) filer->wrStringOpt(4, impl->m_comments);
}

// Unlike KvDbEntity::dxfIn, does not make model space the owner.
KvResult KvDbBlockBegin::dxfIn(KvDbDxfFiler* filer) { return KvDbObject::dxfIn(filer); }

// Finds the block that the marker in a file names, or creates it.
static KvDbObjectId blockInFile(KvDbBlockBegin* marker, BlockGroups& groups, KvDbDxfFiler* filer) {
  KvDbDatabase* drawing = marker->database();
  KvDbBaseHostAppServices& host = kvdbHostOf(drawing);
  // Without a name in the file, the marker takes that of its present owner. If the owner is no
  // block, or is model or paper space, a generated name is used, so that the marker does not take
  // over a space. The name is put into groups because giveTo applies it to the block later.
  if (groups.name.isEmpty()) {
    const KvDbObjectId ownerId = marker->ownerId();
    const KvDbBlockTableRecordPtr owner = KvDbBlockTableRecord::cast(ownerId.openObject());
    groups.name = owner.isNull() || isSpace(ownerId) ? kvDbGenerateName(marker->objectId(), &host) : owner->getName();
    kvdbReportRepair(filer, marker, host.formatMessage(msgNameEmpty), host.formatMessage(msgIsInvalid), groups.name);
  }
  // A block of this name is normally in the table already. Only if it is missing is one created
  // and the repair reported.
  const KvDbObjectId id = KvDbSymUtil::getBlockId(groups.name, drawing);
  if (!id.isNull()) return id;
  const KvDbObjectId added = groups.addBlock(drawing, filer->dwgVersion());
  kvdbReportRepair(filer, marker, host.formatMessage(msgIsMissing, groups.name), host.formatMessage(msgIsInvalid),
                   host.formatMessage(msgCreated));
  return added;
}

KvResult KvDbBlockBegin::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbEntity::dxfInFields(filer); failed != eOk) return failed;
  // Without the subclass marker there are no block groups to read, and the block is left
  // untouched.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  BlockGroups groups;
  if (!filer->isFile() && isDBRO()) groups.takeFrom(KvDbBlockTableRecordPtr(ownerId().safeOpenObject()));
  // Unlike the values in groups, these two do not start from the block. A list without group 4 or
  // 71 therefore clears the comments or the unloaded state.
  KvString comments;
  bool isUnloaded = false;
  while (!filer->atEOF()) {
    switch (const int code = filer->nextItem()) {
    case 4: comments = filer->rdString(); break;
    case 10: filer->rdPoint3d(groups.origin); break;
    case 71: isUnloaded = (filer->rdInt16() & 1) != 0; break;
    default:
      if (!groups.read(filer, code)) filer->reportUnknownGroup();
    }
  }
  // Tested only after all groups have been consumed, so the filer stands at the end of the object
  // even when there is no database.
  if (!isDBRO()) return eNoDatabase;
  // In a file the name decides which block owns the marker, so the owner must be set before it is
  // opened below. A list changes the block that the marker already belongs to.
  if (filer->isFile()) setOwnerId(blockInFile(this, groups, filer));
  const KvDbBlockTableRecordPtr block = ownerId().safeOpenObject(KvDb::kForWrite);
  block->setComments(comments);
  block->setIsUnloaded(isUnloaded);
  filer->isFile() ? groups.giveTo(implOf<BlockImpl>(block), filer->dwgVersion()) : groups.changeOwnBlock(block);
  return eOk;
}

// Writes the groups directly, without subclass markers. Up to kLastWithoutXrefs the output ends
// with the origin, and the dependent flag is dropped. The overlay flag is not written for any
// version.
void KvDbBlockBegin::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  const KvDbBlockTableRecordPtr block = ownerId().safeOpenObject();
  const BlockImpl* impl = implOf<BlockImpl>(block);
  const bool knowsXrefs = filer->dwgVersion() > kLastWithoutXrefs;
  if (ownerId() == database()->getPaperSpaceId()) filer->wrInt16(67, 1);
  filer->wrName(8, kvdbNameForFiler(filer, layerId()));
  filer->wrName(2, block->getName());
  filer->wrInt16(70, dxfFlags(impl, knowsXrefs ? BlockImpl::kDependent : 0, 0));
  if (filer->dwgVersion() > kLastWith2dOrigin)
    filer->wrPoint3d(10, impl->m_origin);
  else
    filer->wrPoint2d(10, KvGePoint2d(impl->m_origin.x, impl->m_origin.y));
  if (!knowsXrefs) return;
  filer->wrString(3, block->getName());
  dxfOutPath(filer, impl);
}

// Files of these versions have no block table. The marker creates the block, unless the reader has already done so.
KvResult KvDbBlockBegin::dxfInFields_R12(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  BlockGroups groups;
  while (!filer->atEndOfObject() && !filer->atExtendedData()) {
    const int code = filer->nextItem();
    if (code == 10)
      filer->rdPoint3d(groups.origin);
    else if (code != 67 && !groups.read(filer, code))
      (void)impl->dxfReadData(filer, code, nullptr);
  }
  if (!isDBRO()) return eNoDatabase;
  // A name that is already taken means that a second marker would define the same block. The
  // marker is then erased and the block of that name stays as it is.
  if (ownerId().isNull()) try {
      setOwnerId(groups.addBlock(database(), filer->dwgVersion()));
    } catch (const KvError_DuplicateRecordName&) {
      KvDbBaseHostAppServices& host = kvdbHostOf(database());
      kvdbReportRepair(filer, this, host.formatMessage(msgBlockBeginMissing), host.formatMessage(msgIsInvalid),
                       host.formatMessage(msgRemoved));
      (void)erase();
      return eWasErased;
    }
  const KvDbBlockTableRecordPtr block = ownerId().safeOpenObject(KvDb::kForWrite);
  // giveTo does not transfer this flag, so it is set separately from group 70.
  writing<BlockImpl>(block)->setReferenced((groups.flags & BlockImpl::kReferenced) != 0);
  groups.giveTo(implOf<BlockImpl>(block), filer->dwgVersion());
  return eOk;
}

// --- ENDBLK

KV_DB_DEFINE_OBJECT(KvDbBlockEnd, KvDbEntity);

KvResult KvDbBlockEnd::subGetGeomExtents(KvGeExtents3d&) const { return noExtents(this); }

void KvDbBlockEnd::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbEntity::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
}

KvResult KvDbBlockEnd::dxfInFields(KvDbDxfFiler* filer) {
  const KvResult result = KvDbEntity::dxfInFields(filer);
  // Moves past the subclass marker if there is one. Its absence is no error, since no data follow
  // it.
  if (result == eOk) filer->atSubclassData(desc()->name());
  return result;
}

// --- SEQEND

constexpr int kSequenceOwner = -2; // a group that only bag filers use

// Adds the owner to what is read for a sequence end from a list.
class KvDbSequenceEndImpl : public KvDbEntityImpl {
public:
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override {
    if (groupCode != kSequenceOwner) return KvDbEntityImpl::dxfReadData(filer, groupCode, graphics);
    if (isDBRO() && ownerId().isNull()) setOwnerId(filer->rdObjectId()); // the list may be that of another one
    return eOk;
  }
};

KV_DB_DEFINE_OBJECT(KvDbSequenceEnd, KvDbEntity);

KvResult KvDbSequenceEnd::subGetGeomExtents(KvGeExtents3d&) const { return noExtents(this); }

// A sequence end with an owner cannot be erased on its own, as the owner's list would lose its
// end. Undo and unerasing pass through.
KvResult KvDbSequenceEnd::subErase(bool erasing) { // only when its owner has been replaced
  return erasing && !isUndoing() && !ownerId().isNull() ? eCannotBeErased : KvDbEntity::subErase(erasing);
}

void KvDbSequenceEnd::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbEntity::dxfOutFields(filer);
  if (filer->filerType() == KvDbFiler::kBagFiler) filer->wrObjectId(kSequenceOwner, ownerId());
}

// After reading from a list, tells the owner that its sequence is complete. An owner of another
// kind is ignored.
KvResult KvDbSequenceEnd::dxfIn(KvDbDxfFiler* filer) {
  const KvResult result = KvDbEntity::dxfIn(filer);
  if (result != eOk || filer->filerType() != KvDbFiler::kBagFiler) return result;
  const KvDbObjectPtr owner = ownerId().openObject();
  if (auto* list = owner.isNull() ? nullptr : dynamic_cast<KvEntitySeqEndContainer*>(implOf<KvDbObjectImpl>(owner)))
    list->sequenceEndRead();
  return eOk;
}
