/*
 * Holds what a named view has beyond the abstract view record, namely its space, camera and live
 * section, and declares how they are filed and converted. The space is not a member but a bit of
 * the record's flags, so setPaperSpace, isModelSpaceView and hasWrongLens all depend on flags().
 */
#pragma once

#include "DbAbstractViewTableRecordImpl.h"
#include "DbViewTable.h"

class KvDbViewTableRecordImpl : public KvDbAbstractViewTableRecordImpl {
public:
  static constexpr KvUInt16 kPaperSpace = 1; // of the record's flags
  // The other bits survive: flags of 64 become 65 when on and 64 again when off.
  void setPaperSpace(bool on) { setFlags(static_cast<KvUInt16>(on ? flags() | kPaperSpace : flags() & ~kPaperSpace)); }
  bool isModelSpaceView() const override { return !(flags() & kPaperSpace); }
  bool isUcsOptional() const override { return true; }
  // views of paper space always have the normal lens
  bool hasWrongLens() const { return !isModelSpaceView() && m_lensLength != kNormalLens; }

  void audit(KvObjectAudit& audit) override;
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  void dxfOutOldGroups(const KvDbObject* view, KvDbDxfFiler* filer) const; // those that AC1009 also has
  bool dxfInOldGroup(KvDbDxfFiler* filer, int code);                       // returns false for other groups
  void dxfOutUcs(KvDbDxfFiler* filer) const;

  bool m_isCameraPlottable = false;
  KvDbSoftPointerId m_liveSectionId;
  KvDbObjectId m_cameraId;

private:
  bool roundTripInOwnUcs(KvRoundTripReader& in);
};
