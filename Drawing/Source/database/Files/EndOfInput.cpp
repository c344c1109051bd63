// The steps that complete a drawing when its file has been read.
#include "Annotation/OldAnnotations.h"
#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "Objects/ReferenceCheck.h"
#include "Paging/DbPager.h"
#include "Tables/DbDrawingTables.h"
#include <optional>

void KvDbDatabase::closeInput() {
  if (const KvSmartPtr<KvDbFilerController> controller = KvDbDatabaseState::getImpl(this)->filerController();
      controller.get())
    controller->closeInput();
}

bool KvDbDatabase::isPartiallyOpened() const {
  const KvDbFilerController* controller = KvDbDatabaseState::getImpl(this)->filerController();
  return controller && controller->isPartiallyOpened();
}

namespace {

void completeBlocks(KvDbBlockTable* table, KvDb::DwgVersion version, KvDbAuditInfo* audit) {
  for (const KvDbObjectId& id : implOf<KvDbBlockTableImpl>(table)->items()) // the iterator passes over other objects
    if (!audit && !id.isErased() && !kvdbRefersTo(id, KvDbBlockTableRecord::desc())) throw KvError(eUnknownObjectType);
  for (const KvDbObjectId& id : table->ids()) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
    if (block.isNull() && !audit) throw KvError(eUnknownObjectType);
    if (block.isNull()) continue;
    if (version <= KvDb::vAC15) implOf<KvDbBlockTableRecordImpl>(block)->verifyContent(audit);
  }
  KvDbBlockTableRecordImpl::restoreDynamicBlockNames(table);
  KvDbBlockTableImpl::separateBlocks(table, audit);
}

} // namespace

void KvDbFilerController::closeInput() {
  const KvDbDatabasePtr drawing(database());
  KvDbDatabaseState* state = KvDbDatabaseState::getImpl(drawing);
  if (!state || !state->filerController()) return;
  const KvSmartPtr<KvDbFilerController> kept(this);
  const KvDbPassage passage(drawing);
  std::optional<KvDbDerivedWrite> derived(drawing);
  KvDbDrawingPages::of(drawing).readFromFile();
  endDbLoading();
  const KvDbBlockTablePtr table = drawing->getBlockTableId().safeOpenObject();
  // In a partially loaded drawing the user has already seen the names, and new blocks have no kReferencedMark.
  if (!isPartiallyOpened() && !m_keepsBlockNumbers)
    KvDbBlockTableImpl::updateAnonymousBlocks(table,
                                              drawing->originalFileType() == KvDb::kDwg && getDwgVer() > KvDb::vAC12);
  state->setFilerController(nullptr);
  completeBlocks(table, getDwgVer(), getAuditInfo());
  kvdbShortenRecomposeList(drawing);
  derived.reset();
  kvdbEraseScaleLayers(drawing);
}

// Names are Unicode in memory, so nothing has to be converted. The tables are still opened for write, which notifies
// reactors.
void KvDbFilerController::convertToSysCodePage() {
  if (database()->getDWGCODEPAGE() == kvSystemCodePage()) return;
  for (const KvDbDrawingTables::Slot& slot : KvDbDrawingTables::of(database()).slots())
    if (*slot.id != database()->getVXTableId()) slot.id->openObject(KvDb::kForWrite);
}
