// The audit of the block table: the two spaces and their layouts.
#include "DbBlockTableImpl.h"
#include "DbBlockTableRecordImpl.h"
#include "DbDrawingSpaces.h"
#include "DbObjectName.h"
#include "Layouts/DbLayoutImpl.h"
#include "Objects/ObjectAudit.h"

void KvDbBlockTableImpl::audit(KvObjectAudit& audit) {
  KvDbSymbolTableImpl::audit(audit);
  const KvString names[] = {modelSpaceStr, paperSpaceStr};
  // The loop runs over a copy of the list, because removeId changes the list itself. A space
  // belongs in its slot alone, so its entry here is a duplicate.
  for (const KvDbObjectId& id : std::vector(items()))
    if (!id.isErased() && isSpace(id) &&
        audit.reportInvalid(
            audit.text(msgRecordListedTwice, names[id == space(kModelSpace) ? kModelSpace : kPaperSpace]), msgRemoved))
      removeId(static_cast<KvDbSymbolTable*>(audit.object()), id);

  for (const Space which : {kModelSpace, kPaperSpace}) {
    // Also true for a slot whose id refers to something other than a block.
    if (!kvdbRefersTo(space(which), KvDbBlockTableRecord::desc())) {
      audit.repairInvalid(audit.text(msgIsMissing, names[which]), msgCreated, [&] {
        // A bad id left in the slot would make KvDbBlockTable::add treat the space as taken, so
        // the slot is cleared before the new block is created.
        setSpace(which, KvDbObjectId());
        const KvDbObjectId block = KvDbDrawingSpaces::of(database()).addSpace(names[which]);
        which == kModelSpace ? kvdbCreateModelLayout(database(), block)
                             : kvdbCreatePaperLayout(database(), block, database()->countLayouts());
      });
    } else if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(space(which).openObject());
               which == kModelSpace && !block.isNull() && block->getName().iCompare(modelSpaceStr) != 0) {
      // Reached for model space alone, when its name differs by more than case. The error is
      // recorded against the block, not the table.
      KvObjectAudit blockAudit(block->objectId(), audit.info());
      if (blockAudit.reportInvalid(audit.text(msgNameIs, names[which], block->getName()), msgCorrected))
        implOf<KvDbBlockTableRecordImpl>(block)->setKeyName(names[which]);
    }
  }
}
