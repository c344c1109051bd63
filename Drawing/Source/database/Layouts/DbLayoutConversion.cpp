// The data of a layout that files store outside its fields, and its audit.
#include "Database/DbMutexPool.h"
#include "DbBlockTableRecord.h"
#include "DbDxfFiler.h"
#include "DbLayoutImpl.h"
#include "DbObjectName.h"
#include "DbSymUtl.h"
#include "DbViewport.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Gi/KvGiRasterImage.h"
#include "Objects/ObjectAudit.h"
#include "ResBuf.h"
#include <algorithm>

namespace {

// Moves layout data that has no field of its own into xrecords on save and takes it back on load:
// the thumbnail goes on the layout, and for old versions a reference to the block goes on the
// block itself. decomposeForSave writes these records. composeForLoad removes them again, then
// links the block and decides whether the viewport lists can be kept or must be marked stale for a
// later rebuild. The audit checks the same lists, the plot flags and the name of the block, and
// changes them only after the audit object has agreed.
constexpr KvConstString kSelfReferenceKey = L"ACAD_LAYOUTSELFREF";

void writeThumbnailRecord(KvDbObject* layout, const KvThumbnailImage& thumbnail) {
  if (!thumbnail.hasBmp()) return;
  kvdbWriteRecord(layout, ADSK_XREC_LAYOUTTHUMBNAIL, [&](KvDbDxfFiler* filer) {
    constexpr KvUInt32 kChunk = 127;
    const KvBinaryData& bmp = thumbnail.bmp;
    // The last chunk takes what is left: 300 bytes are written as 127, 127 and 46. The reader
    // appends the chunks in the same order.
    for (KvUInt32 done = 0; done < bmp.size(); done += kChunk)
      filer->wrBinaryChunk(310, bmp.getPtr() + done, std::min<KvUInt32>(kChunk, bmp.size() - done));
  });
}

// An image that cannot be read stays in its xrecord, so that other programs can read it.
void takeThumbnailRecord(KvDbObject* layout, KvThumbnailImage& thumbnail) {
  KvResBufPtr item = kvdbXrecordItems(layout, ADSK_XREC_LAYOUTTHUMBNAIL);
  // Collected in a local image, so that the layout keeps its present thumbnail if the record turns
  // out to be unreadable.
  KvThumbnailImage read;
  for (; !item.isNull() && item->restype() == 310; item = item->next()) read.bmp.append(item->getBinaryChunk());
  if (read.getRasterImage().isNull()) return;
  thumbnail.setImageData(read.bmp.getPtr(), read.bmp.size());
  kvdbRemoveRecord(layout, ADSK_XREC_LAYOUTTHUMBNAIL);
}

// Also returns true for an erased viewport, and for one that refuses to be opened.
bool isViewportEntity(const KvDbObjectId& id) {
  return !kvdbIsMissing(id) && id.objectClass()->isDerivedFrom(KvDbViewport::desc());
}

// The entity test must come first, because a missing id cannot be asked for its owner.
bool isViewportOf(const KvDbObjectId& id, const KvDbObjectId& block) {
  return isViewportEntity(id) && id->ownerId() == block;
}

} // namespace

void KvDbLayoutImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  // Programs of these versions do not support layouts, and would purge a block that nothing refers to.
  if (const KvDbObjectPtr block = version <= KvDb::vAC14 ? m_PaperSpaceId.openObject(KvDb::kForWrite) : nullptr;
      !block.isNull())
    kvdbWriteRecord(block, kSelfReferenceKey, [&](KvDbDxfFiler* filer) { filer->wrObjectId(340, m_PaperSpaceId); });
  writeThumbnailRecord(object, m_thumbnail);
  KvDbPlotSettingsImpl::decomposeForSave(object, type, version);
}

void KvDbLayoutImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                    KvDbAuditInfo* auditInfo) {
  KvDbPlotSettingsImpl::composeForLoad(object, type, version, auditInfo);
  takeThumbnailRecord(object, m_thumbnail);
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(m_PaperSpaceId.openObject(KvDb::kForRead, true));
  // Without a block there is nothing to link or compare. The thumbnail has been taken by then.
  if (block.isNull()) return;
  m_PaperSpaceId->setFlags(kReferencedMark, kReferencedMark);
  // The block is open for read and is upgraded only when there is something to change.
  if (!kvdbXrecordItems(block, kSelfReferenceKey).isNull() && block->upgradeOpen() == eOk)
    kvdbRemoveRecord(block, kSelfReferenceKey);
  if (version <= KvDb::vAC14 && block->upgradeOpen() == eOk) block->setLayoutId(objectId());
  // Up to this version dwgInFields returns before the viewport list, so the lists come from the
  // viewport table. This must precede the ownership test below, which then checks the new lists.
  // An empty list passes that test.
  if (version <= KvDb::vAC15 && type == KvDb::kDwg && holdsPaperSpace()) buildListsFromVXTAB();
  // What a recovery has found of the layout may be older than the block, and lack newer viewports.
  if (auditInfo || !std::all_of(m_viewports.begin(), m_viewports.end(),
                                [&](const KvDbObjectId& id) { return isViewportOf(id, m_PaperSpaceId); }))
    setListsStale(lastActiveViewport());
}

// --- audit

void KvDbLayoutImpl::auditViewports(KvObjectAudit& audit) {
  const KvDbMTMutexAutoLock lock(&m_viewports, database()); // see validateLists
  const KvDbObjectIdArray &viewports = m_viewports, &stack = m_viewportStack;
  // Loops over a copy, since the body removes ids from the list itself.
  for (const KvDbObjectId& id : KvDbObjectIdArray(viewports)) {
    if (isViewportEntity(id)) continue;
    if (!audit.reportInvalid(audit.text(msgViewportMissing, kvDbGetObjectIdName(id)), msgRemoved)) continue;
    // Both lists lose the id together, because lists of different lengths count as stale.
    m_viewports.remove(id);
    m_viewportStack.remove(id);
  }
  // Null is let through, as the stack of stale lists may hold a single null.
  const auto isWrong = [](const KvDbObjectId& id) { return !id.isNull() && !isViewportEntity(id); };
  // Handles a wrong id that only the stack contains. If the list of viewports still has wrong ids,
  // their removal was declined above, and no rebuild is offered.
  if (const auto wrong = std::ranges::find_if(stack, isWrong);
      wrong != stack.end() && std::ranges::none_of(viewports, isWrong) &&
      audit.reportInvalid(audit.text(msgViewportMissing, kvDbGetObjectIdName(*wrong)), msgRebuilt))
    setListsStale();
  // the missing viewports have been reported already
  const auto first = std::ranges::find_if(viewports, isViewportEntity);
  // Only the first usable entry is tested for its block, since the first place is that of the
  // overall viewport.
  if (first != viewports.end() && !isViewportOf(*first, m_PaperSpaceId) &&
      audit.reportInvalid(audit.text(msgNotOverallViewport, kvDbGetObjectIdName(*first)), msgRebuilt))
    setListsStale();
}

void KvDbLayoutImpl::auditBlockName(KvObjectAudit& audit) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(m_PaperSpaceId.openObject());
  if (block.isNull()) return;
  const KvString expected = isModelLayout() ? KvDbSymUtil::blockModelSpaceName() : KvDbSymUtil::blockPaperSpaceName();
  const KvString name = block->getName();
  // Case is ignored, and for a paper layout only the beginning counts: if "*Paper_Space" is
  // expected, "*PAPER_SPACE3" is cut to 12 characters and passes. The name for model space must
  // match in full.
  if ((isModelLayout() ? name : name.left(expected.getLength())).iCompare(expected) == 0) return;
  audit.repairInvalid(audit.text(msgNameIs, expected, name), msgCorrected, [&] {
    KvDbBlockTableRecordPtr(m_PaperSpaceId.safeOpenObject(KvDb::kForWrite))->setName(expected);
  });
}

void KvDbLayoutImpl::audit(KvObjectAudit& audit) {
  KvDbPlotSettingsImpl::audit(audit);
  KvUCSInfo::audit(audit);
  audit.checkFinite({&m_limMin.x, &m_limMin.y, &m_limMax.x, &m_limMax.y, &m_insBase.x, &m_insBase.y, &m_insBase.z});
  audit.checkFinite({&m_extMin.x, &m_extMin.y, &m_extMin.z, &m_extMax.x, &m_extMax.y, &m_extMax.z});
  auditViewports(audit);
  if (m_plotLayoutFlags != effectivePlotFlags() &&
      audit.reportInvalid(audit.text(msgLayoutModelFlag), isModelLayout() ? msgSetToYes : msgSetToNo))
    m_plotLayoutFlags = effectivePlotFlags();
  auditBlockName(audit);
}
