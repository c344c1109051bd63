// KvDbBlockTableRecordImpl: the data of a block. The static functions take the block itself, check that it is open and
// write undo. The others do neither.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "EntityContainer.h"
#include "KvBinaryData.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include <memory>
#include <unordered_map>

class KvDbBlockTable;

class KvDbBlockTableRecordImpl : public KvDbSymbolTableRecordImpl, public KvEntityContainer {
public:
  // --- the low four bits of the record's flags, with their values in DXF files
  enum BlockFlags : KvUInt8 { kAnonymous = 1, kHasAttributeDefinitions = 2, kFromXref = 4, kFromOverlay = 8 };
  bool hasFlag(KvUInt8 mask) const { return (flags() & mask) != 0; }
  void setFlag(KvUInt8 mask, bool on) { setFlags(static_cast<KvUInt16>(on ? flags() | mask : flags() & ~mask)); }
  bool isXref() const { return hasFlag(kFromXref | kFromOverlay); }

  // --- state flags
  enum State : KvUInt16 {
    kXrefLoadFailed = 0x01,
    kXrefUnloaded = 0x02,
    kXrefFileNotFound = 0x04,
    kNeedsNumber = 0x08, // a number is appended to a name that begins with "*" when the block is added to the table
    kReferencesChanged = 0x10
  };
  bool hasState(KvUInt16 mask) const { return (m_state & mask) != 0; }
  void setState(KvUInt16 mask, bool on) { m_state = static_cast<KvUInt16>(on ? m_state | mask : m_state & ~mask); }

  // --- names. getName() returns the name in the table, such as "*U12"; the base name lacks the number.
  const KvString& baseName() const override { return m_baseName; }
  void restoreBaseName(const KvString& name) override { m_baseName = name; }
  bool hasDxfFlags() const override { return false; }
  void takeListedName(const KvString& name) override; // throws eReservedSpace for the names of spaces
  void checkNewName(const KvString& name) const override;
  void storeName(const KvString& name) override;
  void setKeyName(const KvString& name) override; // sets both names
  int verifyName(const KvString& name, bool) const override;
  void verifyName(KvObjectAudit& audit) override;
  bool mangleName(KvDb::DeepCloneType context, KvDb::DuplicateRecordCloning rule, const KvString& name, unsigned index,
                  const KvString& prefix) override;
  // Sets the names from a name in a file. Throws eEmptyName if it is empty, unless the drawing is being audited.
  void setNameFromDXF(KvString name, KvDb::DwgVersion version);
  // Removes the number from `name`; `nameWithIndex` receives the full name. Returns false if `name` begins with "*" but
  // has none of the usual forms.
  static bool splitName(KvString& name, KvString& nameWithIndex, KvDb::DwgVersion version);
  static void setNameWithIndex(KvDbBlockTableRecord* block, const KvString& name); // keeps the base name
  void updateAnonymousName(size_t position);                                       // the caller must re-sort the table
  // Called after loading: gives dynamic blocks that older files store as anonymous their names back, unless another
  // block has the name.
  static void restoreDynamicBlockNames(const KvDbBlockTable* table);
  static KvString nameToRestore(const KvDbBlockTableRecord* block, const KvDbBlockTable* table); // empty if none

  // --- entities
  const KvDbObjectImpl* dbObjectImpl() const override { return this; }
  KvEntityContainer* entContainer() override { return this; }
  bool isValidSubentityClass(const KvRxClass* cls) const override;
  // Returns the first entity if `id` is the begin marker of the block.
  KvDbObjectId entNext(const KvDbObjectId& id) const override;
  static void writeEntityListUndo(KvDbBlockTableRecord* block); // before any change of the list except appending
  static void clearEntities(KvDbBlockTableRecord* block);
  KvSmartPtr<KvDbSortentsTable> findSortentsTable(KvDb::OpenMode mode) const; // null if there is none

  // --- extents, without entities on frozen layers or layers that are off. Nested references of a block to itself are
  // ignored. With kInReference, attribute definitions count as a block reference displays them: the text of constant
  // ones, and nothing of the others.
  enum ExtentsFlags : int { kWithoutFrozen = 1, kWithoutOff = 2, kInReference = 4 };
  static KvResult getGeomExtents(const KvDbBlockTableRecord* block, KvGeExtents3d& extents, int flags);
  static KvResult geomExtentsBestFit(const KvDbBlockTableRecord* block, KvGeExtents3d& extents, int layerFlags,
                                     const KvGeMatrix3d& transform);

  // --- the list of references to the block. Block references add and remove themselves. A removed one leaves a null
  // id, an erased one stays in the list.
  // Returns false if one of them is null.
  static bool addReferenceId(KvDbBlockTableRecord* block, const KvDbObjectId& reference);
  static void removeReferenceId(KvDbBlockTableRecord* block, const KvDbObjectId& reference);
  static void removeReferenceIdFrom(const KvDbObjectId& blockId, const KvDbObjectId& reference);
  static void dropRemovedReferences(const KvDbObjectId& blockId); // the empty places at the end of the list
  // Adds the reference to the list unless it is there, without undo; for use after reading and in audits. Returns false
  // if `blockId` does not refer to a block, which may be erased. If `useSortedList` is true, the list is sorted by
  // handle from now on, which makes many calls fast.
  static bool verifyReferenceId(const KvDbObjectId& blockId, const KvDbObjectId& reference, bool useSortedList);
  // Counts null and erased ids too. Loads the rest of a partially loaded drawing if the list is empty.
  static bool hasReferenceIds(const KvDbBlockTableRecord* block);
  bool listsReferences() const { return !m_references.isEmpty(); } // the same, without loading anything

  // --- nested xrefs of this xref
  static void getNestedXrefIds(const KvDbBlockTableRecord* block, KvDbObjectIdArray& ids);
  static void addNestedXrefId(KvDbBlockTableRecord* block, const KvDbObjectId& id);
  static void removeNestedXrefId(KvDbBlockTableRecord* block, const KvDbObjectId& id);
  static void clearNestedXrefIds(KvDbBlockTableRecord* block);

  // Sets the owner, and reports it if the file names another one. Writes no undo.
  void correctOwner(const KvDbBlockTableRecord* block, const KvDbObjectId& owner, KvDbAuditInfo* audit);
  void audit(KvObjectAudit& audit) override;
  void recordListForUndo() override { writeEntityListUndo(static_cast<KvDbBlockTableRecord*>(getObject())); }
  bool listsReference(const KvDbObjectId& reference) { return findReference(reference) >= 0; }

  void setModified(bool modified) override;
  void decomposeForSave(KvDbObject* block, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* block, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;
  void endMTLoading(KvDbObject* block, KvDb::SaveType type, KvDb::DwgVersion version) override;
  bool isAnnotative() const override; // for a variant of a dynamic block: as its definition
  // Also reads the references from the file if the block may become annotative, or cease to be: they are placed for the
  // block as it is then.
  void checkXData(const KvResBuf* chain, bool mayAddApp) const override;
  void forgetOwned() override;
  void beforeHandOver(KvDbObject* successor) override;

  KvDbHardOwnershipId m_BlockBeginId, m_BlockEndId;
  KvDbHardPointerId m_layoutId;
  KvGePoint3d m_origin;
  KvString m_comments, m_path;
  KvBinaryData m_previewIcon;
  KvDbDatabasePtr m_pXrefDatabase;
  KvDb::UnitsValue m_insertUnits = KvDb::kUnitsNone;
  KvDbBlockTableRecord::BlockScaling m_blockScaling = KvDbBlockTableRecord::kAny;
  bool m_isExplodable = true;

protected:
  void loadAc15Content(KvDbDwgFiler* filer) override; // delays loading the list until it is used or the file is read

private:
  enum UndoCode : KvInt16 {
    kUndoName = 0,
    kUndoAppended = 1,
    kUndoUnappended = 2,
    kUndoEntityList = 3,
    kUndoReferenceAdded = 4,
    kUndoReferenceDropped = 5,
    kUndoReferenceRemoved = 6,
    kUndoReferenceRestored = 7
  };
  friend class KvBlockDwgFields;
  void claimBlockBegin(const KvDbBlockTableRecord* block, KvDbAuditInfo* audit); // reads it if necessary
  static KvDbDwgFiler* beginUndo(KvDbBlockTableRecord* block, UndoCode code);
  static void recordAppend(KvDbBlockTableRecord* block, UndoCode code, const KvDbObjectId& id, bool hasDefinitions);
  static void replayReference(KvDbBlockTableRecord* block, UndoCode code, KvDbDwgFiler* filer);
  KvSmartPtr<KvDbBlockTable> numberingTable() const;
  KvString numberedName(const KvString& name) const; // as the table will contain it
  void nameSuccessor(KvDbBlockTableRecordImpl* successor, const KvDbBlockTable* table) const;
  long findReference(const KvDbObjectId& reference); // -1 if it is not in the list
  void insertReference(KvUInt32 place, const KvDbObjectId& reference);
  void swapReferences(KvDbBlockTableRecordImpl* other);
  KvDbObjectIdArray unerasedReferences() const;
  void auditFlags(KvObjectAudit& audit);
  void auditReferences(KvObjectAudit& audit);
  template<class Marker> KvSmartPtr<Marker> openMarker(KvDbObjectId& id, KvDb::OpenMode mode);

  KvString m_baseName;
  KvDbObjectIdArray m_references, m_nestedXrefIds;
  KvUInt32 m_lastReference = 0; // index of the reference that was last found
  // Of a long list. Contains all references in it, but they may have moved or been removed.
  std::unique_ptr<std::unordered_map<KvDbStub*, KvUInt32>> m_pReferencePlaces;
  KvUInt16 m_state = kNeedsNumber;
  bool m_areReferencesSorted = false;

  friend class KvDbBlockTableRecord;
  friend class KvBlockDwgFields;
};

// True for spaces and anonymous blocks.
inline bool isStarName(const KvString& name) { return !name.isEmpty() && name[0] == L'*'; }
// True if the name begins like the names of paper spaces in that version.
bool kvdbIsPaperSpaceName(const KvString& name, KvDb::DwgVersion version = KvDb::kDHL_CURRENT);
bool kvdbIsAnonymousName(const KvString& name); // begins with a star and is not the name of a space
