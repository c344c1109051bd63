/*
 * Saves the contents of anonymous blocks that have lost their user. A pass over all handles first
 * collects the blocks in use, then a pass over the block table renames or erases the other
 * anonymous ones.
 */
#include "LostPictures.h"

#include "Blocks/DbBlockTableRecordImpl.h"
#include "Database/DbDatabaseState.h"
#include "DbBlockTable.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbRoot/KvHandleTree.h"
#include "Objects/ReferencedIds.h"
#include <set>

static std::set<KvDbStub*> blocksInUse(KvDbDatabase* drawing) {
  std::set<KvDbStub*> blocks;
  // Only hard pointers count. Being owned by the block table does not make a block used.
  const auto isUse = [](KvDb::ReferenceType kind, const KvDbObjectId& id) {
    return kind == KvDb::kHardPointerRef && !id.isErased() && id.objectClass() == KvDbBlockTableRecord::desc();
  };
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
    if (const KvDbObjectId user = it.getCurrentObjectId(); !user->isObjectEffectivelyErased())
      for (const KvDbObjectId& id : kvdbReferencedIds(user.safeOpenObject(), isUse)) blocks.insert(id);
  return blocks;
}

void kvdbKeepLostPictures(KvDbDatabase* drawing, const std::function<void(const KvDbObjectId&)>& report) {
  const KvDbDerivedWrite derived(drawing);
  const KvDbBlockTablePtr table = drawing->getBlockTableId().safeOpenObject();
  const std::set<KvDbStub*> inUse = blocksInUse(drawing);
  for (const KvDbObjectId& id : table->ids()) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
    // upgradeOpen() comes last, so that only blocks about to be changed are opened for writing. A
    // block that has a name to restore is left alone.
    if (block.isNull() || !block->isAnonymous() || inUse.contains(id) ||
        !KvDbBlockTableRecordImpl::nameToRestore(block, table).isEmpty() || block->upgradeOpen() != eOk)
      continue;
    if (block->newIterator()->done())
      (void)block->erase(); // an overrule may refuse this
    else
      block->setName(kvDbGenerateName(id, drawing->appServices()));
    // Also reached if the erasing was refused.
    report(id);
  }
}
