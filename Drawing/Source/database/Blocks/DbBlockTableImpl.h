// KvDbBlockTableImpl: the blocks by name, and model space and the current paper space, which are not in that list.
#pragma once

#include "DbBlockTable.h"
#include "Tables/DbSymbolTableImpl.h"

class KvDbBlockTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"BLOCK_RECORD"; }
  bool isValidRecordClass(const KvRxClass* cls) const override;

  enum Space : int { kModelSpace, kPaperSpace, kNoSpace };
  static Space spaceNamed(const KvString& name, KvDb::DwgVersion version = KvDb::kDHL_CURRENT);
  const KvDbObjectId& space(Space which) const { return m_spaces[which]; }
  void setSpace(Space which, const KvDbObjectId& id); // also updates KvDbDrawingSpaces of the database
  bool isSpace(const KvDbObjectId& id) const;
  std::span<const KvDbHardOwnershipId> leadingRecords() const override { return m_spaces; }
  void clearLeadingRecord(const KvDbObjectId& id) override {
    for (const Space which : {kModelSpace, kPaperSpace})
      if (space(which) == id) setSpace(which, {});
  }

  // Returns the base name followed by `position`, or by the next number that gives a name no other block has.
  KvString numberedName(const KvString& baseName, size_t position, const KvDbObjectId& block) const;
  void idsTranslated() override; // removes a block from the list if it has become one of the spaces
  void forgetIds() override {
    KvDbSymbolTableImpl::forgetIds();
    m_spaces[kModelSpace] = m_spaces[kPaperSpace] = KvDbObjectId();
  }

  void audit(KvObjectAudit& audit) override;

  // --- files
  void decomposeForSave(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version) override;
  // Called while a DWG file is read. Blocks belong to the table that lists them, whatever owners their records name: if
  // those were left out of the next file, the blocks would be, too. Writes no undo.
  void claimBlocks(KvDbAuditInfo* audit);
  // Called after loading; writes no undo. Removes erased blocks from the list, and renumbers anonymous blocks by their
  // positions in it. If `eraseUnreferenced` is true, anonymous blocks without kReferencedMark are erased.
  static void updateAnonymousBlocks(KvDbBlockTable* table, bool eraseUnreferenced);
  // Called after loading; writes no undo. In a damaged file, several blocks may have the same name or markers, or a
  // block may be listed twice. DXF files identify blocks by name, so each block after the first gets another one.
  static void separateBlocks(KvDbBlockTable* table, KvDbAuditInfo* audit);

private:
  KvDbHardOwnershipId m_spaces[kNoSpace];
};

// Makes the block the paper space. The previous paper space takes its position in the list, and a number is appended to
// its name. The caller writes the undo record; undo calls this function with the previous block. Throws eNotAvailable
// if the block is not in the list.
void kvdbSetPaperSpaceBlock(KvDbBlockTable* table, const KvDbObjectId& block);
