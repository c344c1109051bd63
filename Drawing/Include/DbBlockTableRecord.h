// KvDbBlockTableRecord: a block, which contains entities. Model space, the paper space of each layout, every block
// definition and every external reference (xref) is a block:
//
//   KvDbBlockTableRecordPtr space = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
//   KvDbObjectId id = space->appendKvDbEntity(line);
//   for (KvDbEntityPtr entity : space->entities()) ...
//
// Entities can be added before the block is added to the block table; they then get their ids together with the block.
// A block whose name consists of "*" and one letter is anonymous, and the block table appends a number to its name. For
// longer names that begin with "*", setName throws eBlockNotFound, except for the names of model and paper space.
#pragma once

#include "DbObjectIterator.h"
#include "DbSymbolTableRecord.h"

class KvDbBlockBegin;
class KvDbBlockEnd;
class KvDbSortentsTable;

namespace KvDb {
enum XrefStatus : int {
  kXrfNotAnXref = 0,
  kXrfResolved = 1,
  kXrfUnloaded = 2,
  kXrfUnreferenced = 3,
  kXrfFileNotFound = 4,
  kXrfUnresolved = 5
};
} // namespace KvDb

class KvDbBlockTableRecord : public KvDbSymbolTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbBlockTableRecord, KvDbBlockTableRecordImpl);

  // --- adding entities
  // Adds the entity at the end and returns its id, or null while the block is not in a database. An entity that the
  // block already contains keeps its position. The block is unchanged if one of these errors is thrown:
  //   eNullObject         `entity` is null
  //   eWrongObjectType    it is an attribute, a vertex or a block marker
  //   eWrongOwner         it belongs to another block
  //   eDifferentDatabase  it belongs to another database
  //   eAlreadyInDb        it is in a database, but the block is not
  KvDbObjectId appendKvDbEntity(KvDbEntity* entity);
  // Moves entities of other blocks to the end of this block, either all or none. If they had a draw order, they keep it
  // among themselves. Returns
  //   eNotResident        if the block is not in a database
  //   eNotAnEntity        if an id does not refer to an entity, or the entity cannot be opened for write
  //   eDifferentDatabase  if an entity is in another database
  //   eWrongObjectType    if an entity is a viewport or a block marker
  //   eOwnerNotBlock      if the owner of an entity is not a block
  KvResult assumeOwnershipOf(const KvDbObjectIdArray& ids);
  bool hasAttributeDefinitions() const; // stays true if they have been erased

  // --- iteration. If `sorted` is true, the entities are returned in draw order, as it is when the iteration starts.
  // For a loaded xref, this iterates over the model space of its drawing.
  KvDbObjectIteratorPtr newIterator(bool atBeginning = true, bool skipDeleted = true, bool sorted = false) const;
  KvDbEntityCollectionView entities(bool atBeginning = true, bool skipDeleted = true, bool sorted = false) const;
  KvDbIdCollectionView ids(bool atBeginning = true, bool skipDeleted = true, bool sorted = false) const;
  // The draw order, open for write; null if there is none and it is not to be created. Throws eNoDatabase if it must be
  // created but the block is not in a database.
  KvSmartPtr<KvDbSortentsTable> getSortentsTable(bool createIfNotFound = true);

  // --- extents, relative to the base point. Return eInvalidExtents if no entity has extents.
  KvResult getGeomExtents(KvGeExtents3d& extents) const override;
  // Of the entities after applying `transform`.
  KvResult geomExtentsBestFit(KvGeExtents3d& extents, const KvGeMatrix3d& transform) const;
  KvGiDrawable* drawable() { return this; }

  // --- properties
  KvGePoint3d origin() const; // the base point
  void setOrigin(const KvGePoint3d& origin);
  KvString comments() const;
  void setComments(const KvString& comments);
  bool isAnonymous() const;
  bool hasPreviewIcon() const;
  void getPreviewIcon(KvBinaryData& icon) const;
  void setPreviewIcon(const KvBinaryData& icon);
  enum BlockScaling : KvUInt8 { kAny = 0, kUniform = 1 };
  BlockScaling blockScaling() const;
  void setBlockScaling(BlockScaling scaling);
  bool explodable() const;
  void setExplodable(bool explodable);
  KvDb::UnitsValue blockInsertUnits() const;
  void setBlockInsertUnits(KvDb::UnitsValue units);

  // --- references to the block
  // Returns the block references that are not erased, also those in erased blocks, such as that of a deleted layout: to
  // count parts, leave out references whose blockId().isErased(). Unless directOnly is true, the references to the
  // blocks that contain them follow, recursively. In a partially loaded drawing the list may be incomplete;
  // forceValidity loads the rest of the drawing first. This requires the block to be open for write, and throws
  // eNoDatabase if it is not in a database.
  void getBlockReferenceIds(KvDbObjectIdArray& ids, bool directOnly = true, bool forceValidity = false);
  void getErasedBlockReferenceIds(KvDbObjectIdArray& ids) const;

  // --- annotative objects; see DbObjectContextPE.h
  // Makes the annotative entities of the block plain, and replaces references to annotative blocks by their entities.
  // `count` receives the number of both. With queryOnly, only counts them. If one refuses, throws its error, and
  // nothing has changed. The last argument is not used.
  void postProcessAnnotativeBTR(int& count, bool queryOnly = false, bool = false);
  // Adds the current annotation scale to all references to the block, and gives them the size 1 on paper, or with
  // scaleToCurrent the size 1 in the drawing. Does nothing if the block is not in a database.
  void addAnnoScalestoBlkRefs(bool scaleToCurrent = false);

  // --- for model space and paper spaces
  bool isLayout() const;
  KvDbObjectId getLayoutId() const;
  void setLayoutId(const KvDbObjectId& layout);

  // --- for external references
  bool isFromExternalReference() const;
  bool isFromOverlayReference() const;
  void setIsFromOverlayReference(bool isOverlay);
  KvString pathName() const;
  void setPathName(const KvString& path);
  bool isUnloaded() const;
  void setIsUnloaded(bool isUnloaded);
  KvDb::XrefStatus xrefStatus() const;
  KvDbDatabase* xrefDatabase(bool includeUnresolved = false) const; // null if the xref is not loaded

  // --- the markers that enclose the entities in files. They are created if they are missing; null if the block is not
  // in a database.
  KvSmartPtr<KvDbBlockBegin> openBlockBegin(KvDb::OpenMode mode = KvDb::kForRead);
  KvSmartPtr<KvDbBlockEnd> openBlockEnd(KvDb::OpenMode mode = KvDb::kForRead);

  void copyFrom(const KvRxObject* source) override; // also the entities; in a drawing, it keeps its name and layout
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
  bool subWorldDraw(KvGiWorldDraw* draw) const override; // in draw order; a block nested in itself is skipped
  void subClose() override;
  // Returns eCannotBeErased for model space and paper space. Unloads an xref first, or returns the error of that.
  KvResult subErase(bool erasing) override;
  // Before this is called, handOverTo throws eReservedSpace if this block is model or paper space or the new one has no
  // name or a reserved one, and KvError_DuplicateRecordName if the name of the new block is in use.
  void subHandOverTo(KvDbObject* newObject) override;
  void subSwapIdWith(const KvDbObjectId& otherId, bool swapXData, bool swapExtDict) override;
  // Returns null if a block of the destination is used instead, as for an equal name under kDrcIgnore.
  KvDbObjectPtr subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const override;
  KvResult subGetClassID(void* classId) const override;
};

using KvDbBlockTableRecordPtr = KvSmartPtr<KvDbBlockTableRecord>;

// Removes an entity from a block that is not in a database. Returns false if the block does not contain it or is in a
// database.
bool kvdbRemoveNDBROEntity(KvDbBlockTableRecord* block, KvDbEntity* entity);

// --- dynamic blocks: a definition, and anonymous blocks that contain its variants
bool kvdbIsBlockDynamic(const KvDbObject* block);
void kvdbGetAnonymousBlockIds(KvDbObjectId dynamicBlockId, KvDbObjectIdArray& ids); // appends to `ids`
