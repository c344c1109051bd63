// KvDbBlockTableRecordImpl: the data of a block. The static operations take the block itself: they check how it is open
// and write its undo. All others store without a word.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "EntityContainer.h"
#include "KvBinaryData.h"
#include "Tables/DbSymbolTableRecordImpl.h"

class KvDbBlockTable;

class KvDbBlockTableRecordImpl : public KvDbSymbolTableRecordImpl, public KvEntityContainer {
public:
  // --- the low four of the record's flags, as DXF files count them
  enum BlockFlags : KvUInt8 { kAnonymous = 1, kHasAttributeDefinitions = 2, kFromXref = 4, kFromOverlay = 8 };
  bool hasFlag(KvUInt8 mask) const { return (flags() & mask) != 0; }
  void setFlag(KvUInt8 mask, bool on) { setFlags(static_cast<KvUInt16>(on ? flags() | mask : flags() & ~mask)); }
  bool isXref() const { return hasFlag(kFromXref | kFromOverlay); }

  // --- the state word
  enum State : KvUInt16 {
    kXrefLoadFailed = 0x01,
    kXrefUnloaded = 0x02,
    kXrefFileNotFound = 0x04,
    kNeedsNumber = 0x08, // a name that begins with "*" gets one when it is added to the table
    kReferencesChanged = 0x10
  };
  bool hasState(KvUInt16 mask) const { return (m_state & mask) != 0; }
  void setState(KvUInt16 mask, bool on) { m_state = static_cast<KvUInt16>(on ? m_state | mask : m_state & ~mask); }

  // --- names. getName() is the one that the table knows, such as "*U12"; the base name lacks the number.
  const KvString& baseName() const override { return m_baseName; }
  void restoreBaseName(const KvString& name) override { m_baseName = name; }
  bool hasDxfFlags() const override { return false; }
  void setName(const KvString& name) override;
  void setKeyName(const KvString& name) override; // both
  int verifyName(const KvString& name, bool) const override;
  bool mangleName(KvDb::DeepCloneType context, KvDb::DuplicateRecordCloning rule, const KvString& name, unsigned index,
                  const KvString& prefix) override;
  // As a file has it. eEmptyName, unless the drawing is being recovered.
  void setNameFromDXF(KvString name, KvDb::DwgVersion version);
  // Cuts the number off `name`; false for one that begins with "*" and has none of the usual forms.
  static bool splitName(KvString& name, KvString& nameWithIndex, KvDb::DwgVersion version);
  static void setNameWithIndex(KvDbBlockTableRecord* block, const KvString& name); // the base name stays
  void updateAnonymousName(size_t position); // in its table, whose index has to follow
  // After a load: a dynamic block that older files have as an anonymous one gets its name back, if that is free.
  static void restoreDynamicBlockName(KvDbBlockTableRecord* block, const KvDbBlockTable* table);

  // --- entities
  const KvDbObjectImpl* dbObjectImpl() const override { return this; }
  KvEntityContainer* entContainer() override { return this; }
  bool isValidSubentityClass(const KvRxClass* cls) const override;
  KvDbObjectId entNext(const KvDbObjectId& id) const override;  // also after the block's begin marker
  static void writeEntityListUndo(KvDbBlockTableRecord* block); // before any change of the list but appending
  static void clearEntities(KvDbBlockTableRecord* block);
  KvSmartPtr<KvDbSortentsTable> findSortentsTable(KvDb::OpenMode mode) const; // null when there is none

  // --- extents without the entities on some layers. A block adds nothing to itself where it contains itself.
  enum LayerFlags : int { kWithoutFrozen = 1, kWithoutOff = 2 };
  static KvResult getGeomExtents(const KvDbBlockTableRecord* block, KvGeExtents3d& extents, int layerFlags);
  static KvResult geomExtentsBestFit(const KvDbBlockTableRecord* block, KvGeExtents3d& extents, int layerFlags,
                                     const KvGeMatrix3d& transform);

  // --- references to the block enter themselves. One that leaves leaves a null id; erased ones stay.
  static bool addReferenceId(KvDbBlockTableRecord* block, const KvDbObjectId& reference); // false for null
  static void removeReferenceId(KvDbBlockTableRecord* block, const KvDbObjectId& reference);
  static void removeReferenceIdFrom(const KvDbObjectId& blockId, const KvDbObjectId& reference);
  // After reading and in audits: it is in the list, and undo knows nothing of that. False when the id is no living
  // block. useSortedList: the list is kept in the order of handles from now on, for who asks often.
  static bool verifyReferenceId(const KvDbObjectId& blockId, const KvDbObjectId& reference, bool useSortedList);
  static bool hasReferenceIds(const KvDbBlockTableRecord* block);  // null and erased ones count
  bool listsReferences() const { return !m_references.isEmpty(); } // the same, of those that have been read

  // --- external references within this one
  static void getNestedXrefIds(const KvDbBlockTableRecord* block, KvDbObjectIdArray& ids);
  static void addNestedXrefId(KvDbBlockTableRecord* block, const KvDbObjectId& id);
  static void removeNestedXrefId(KvDbBlockTableRecord* block, const KvDbObjectId& id);
  static void clearNestedXrefIds(KvDbBlockTableRecord* block);

  void setModified(bool modified) override;
  void decomposeForSave(KvDbObject* block, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* block, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;
  bool isAnnotative() const override; // a variant of a dynamic block: as its definition
  void forgetIds() override;
  void beforeHandOver() override;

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
  void loadAc15Content(KvDbDwgFiler* filer) override; // the list waits for its first use, or the end of the load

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
  static KvDbDwgFiler* beginUndo(KvDbBlockTableRecord* block, UndoCode code);
  static void recordAppend(KvDbBlockTableRecord* block, UndoCode code, const KvDbObjectId& id, bool hasDefinitions);
  static void replayReference(KvDbBlockTableRecord* block, UndoCode code, KvDbDwgFiler* filer);
  void nameSuccessor(KvDbBlockTableRecordImpl* successor, const KvDbBlockTable* table) const;
  long findReference(const KvDbObjectId& reference); // -1 when it is not in the list
  void swapReferences(KvDbBlockTableRecordImpl* other);
  KvDbObjectIdArray livingReferences() const;
  template<class Marker> KvSmartPtr<Marker> openMarker(KvDbObjectId& id, KvDb::OpenMode mode);

  KvString m_baseName;
  KvDbObjectIdArray m_references, m_nestedXrefIds;
  KvUInt32 m_lastReference = 0; // that was looked for
  KvUInt16 m_state = kNeedsNumber;
  bool m_areReferencesSorted = false;

  friend class KvDbBlockTableRecord;
  friend class BlockDwgFields;
};

// of spaces and anonymous blocks
inline bool isStarName(const KvString& name) { return !name.isEmpty() && name[0] == L'*'; }
// The name begins as those of paper spaces do in that version.
bool isPaperSpaceName(const KvString& name, KvDb::DwgVersion version = KvDb::kDHL_CURRENT);
