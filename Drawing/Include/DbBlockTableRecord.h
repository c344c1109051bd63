// KvDbBlockTableRecord: a block, the place where entities live. Model space, the paper space of each sheet, every
// symbol that references place and every external reference is one:
//
//   KvDbBlockTableRecordPtr space = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
//   KvDbObjectId id = space->appendKvDbEntity(line);
//   for (KvDbEntityPtr entity : space->entities()) ...
//
// A block may be filled before it is added to the block table; its entities get their ids with it. One named "*" and a
// letter is anonymous: the table puts a number behind the name. With more behind the "*", setName throws
// eBlockNotFound, but for the names of the spaces.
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

  // --- filling
  // The entity's id, null while the block is in no drawing. One that is here already keeps its place. Nothing has
  // changed when it throws: eNullObject; eWrongObjectType for attributes, vertices and markers; eWrongOwner for an
  // entity of another block, eDifferentDatabase of another drawing; eAlreadyInDb when the block is in none.
  KvDbObjectId appendKvDbEntity(KvDbEntity* entity);
  // Moves entities of other blocks to the end of this one, all or none: eNotResident for a block outside a drawing,
  // eNotAnEntity for an id that opens none for write, eDifferentDatabase, eWrongObjectType for viewports and markers,
  // eOwnerNotBlock.
  KvResult assumeOwnershipOf(const KvDbObjectIdArray& ids);
  bool hasAttributeDefinitions() const; // or once had

  // --- walking; sorted: in the order of drawing, as that is when the walk starts. A loaded external reference shows
  // the model space of its drawing.
  KvDbObjectIteratorPtr newIterator(bool atBeginning = true, bool skipDeleted = true, bool sorted = false) const;
  KvDbEntityCollectionView entities(bool atBeginning = true, bool skipDeleted = true, bool sorted = false) const;
  KvDbIdCollectionView ids(bool atBeginning = true, bool skipDeleted = true, bool sorted = false) const;
  // The order of drawing, open for write. Making it throws eNoDatabase outside a drawing.
  KvSmartPtr<KvDbSortentsTable> getSortentsTable(bool createIfNotFound = true);

  // --- measuring, from the base point; eInvalidExtents when no entity has any
  KvResult getGeomExtents(KvGeExtents3d& extents) const override;
  KvResult geomExtentsBestFit(KvGeExtents3d& extents, const KvGeMatrix3d& transform) const; // of transformed entities
  KvGiDrawable* drawable() { return this; }

  // --- as a symbol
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

  // --- who places it
  // Living references; unless directOnly, then those of the blocks in which they lie, and so on. forceValidity reads
  // all of the drawing that is still in its file, and needs the block open for write; eNoDatabase outside a drawing.
  void getBlockReferenceIds(KvDbObjectIdArray& ids, bool directOnly = true, bool forceValidity = false);
  void getErasedBlockReferenceIds(KvDbObjectIdArray& ids) const;

  // --- as the space of a layout
  bool isLayout() const;
  KvDbObjectId getLayoutId() const;
  void setLayoutId(const KvDbObjectId& layout);

  // --- as an external reference
  bool isFromExternalReference() const;
  bool isFromOverlayReference() const;
  void setIsFromOverlayReference(bool isOverlay);
  KvString pathName() const;
  void setPathName(const KvString& path);
  bool isUnloaded() const;
  void setIsUnloaded(bool isUnloaded);
  KvDb::XrefStatus xrefStatus() const;
  KvDbDatabase* xrefDatabase(bool includeUnresolved = false) const; // null unless it is loaded

  // --- the markers between which files have its entities; made when there are none, null outside a drawing
  KvSmartPtr<KvDbBlockBegin> openBlockBegin(KvDb::OpenMode mode = KvDb::kForRead);
  KvSmartPtr<KvDbBlockEnd> openBlockEnd(KvDb::OpenMode mode = KvDb::kForRead);

  void copyFrom(const KvRxObject* source) override; // with copies of its entities
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
  bool subWorldDraw(KvGiWorldDraw* draw) const override; // in the order of drawing; nothing inside itself
  void subClose() override;
  // An external reference is unloaded before it is erased or gives up its id.
  KvResult subErase(bool erasing) override;
  // eReservedSpace for a space and for a name that no other block may have; KvError_DuplicateRecordName
  void subHandOverTo(KvDbObject* newObject) override;
  void subSwapIdWith(const KvDbObjectId& otherId, bool swapXData, bool swapExtDict) override;
  // Null for one whose name the destination has, where names that are taken are ignored.
  KvDbObjectPtr subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const override;
  KvResult subGetClassID(void* classId) const override;
};

using KvDbBlockTableRecordPtr = KvSmartPtr<KvDbBlockTableRecord>;

// Takes an entity out of a block that is in no drawing yet; false when it is not there, or the block is in one.
bool kvdbRemoveNDBROEntity(KvDbBlockTableRecord* block, KvDbEntity* entity);

// --- dynamic blocks: a definition, and the anonymous blocks that show its variants
bool kvdbIsBlockDynamic(const KvDbObject* block);
void kvdbGetAnonymousBlockIds(KvDbObjectId dynamicBlockId, KvDbObjectIdArray& ids); // appends to them
