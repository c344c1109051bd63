// KvDbBlockTableImpl: the blocks by name, and the two spaces outside that list.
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
  void setSpace(Space which, const KvDbObjectId& id); // the drawing hears of it
  bool isSpace(const KvDbObjectId& id) const;
  std::span<const KvDbHardOwnershipId> leadingRecords() const override { return m_spaces; }

  // The base name with the position of a block behind it, or the next number with which no other block has it.
  KvString numberedName(const KvString& baseName, size_t position, const KvDbObjectId& block) const;
  void idsTranslated() override; // a block whose copy is a space leaves the list
  void forgetIds() override {
    KvDbSymbolTableImpl::forgetIds();
    m_spaces[kModelSpace] = m_spaces[kPaperSpace] = KvDbObjectId();
  }

  // --- files
  void decomposeForSave(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version) override;
  // After a load, without undo: erased blocks leave the list, and anonymous ones get the numbers of their places.
  // eraseUnreferenced: those without kReferencedMark are erased.
  static void updateAnonymousBlocks(KvDbBlockTable* table, bool eraseUnreferenced);

private:
  KvDbHardOwnershipId m_spaces[kNoSpace];
};

// The block becomes the paper space, and the one that was takes its place among the others, with a number. Who calls
// it writes the undo, which is to call it again. eNotAvailable for a block that is not among these.
void kvdbSetPaperSpaceBlock(KvDbBlockTable* table, const KvDbObjectId& block);
