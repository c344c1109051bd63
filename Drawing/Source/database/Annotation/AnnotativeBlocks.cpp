// Operations for all annotative objects of a block, and for all references to an annotative one.
#include "Blocks/DbBlockReferenceImpl.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Database/DbDatabaseState.h"
#include "DbBlockReference.h"
#include "DbDatabase.h"
#include "DbEntityExtensions.h"
#include "DbObjectContextPE.h"
#include "Paging/DbPager.h"
#include "ResBuf.h"
#include "Undo/AllOrNothing.h"
#include <vector>

// Carries annotative changes of a block over to the entities concerned. Extended data with the
// mark make the references to the block resident, postProcessAnnotativeBTR() counts or converts
// the annotative entities inside the block, and addAnnoScalestoBlkRefs() gives its references the
// current scale. The two methods that change entities gather the IDs first and then work inside
// kvdbAllOrNothing(), which a failure leaves as an exception.
static bool hasAnnotativeMark(const KvResBuf* data) {
  const KvString mark = L"AcadAnnotative"; // the names of both applications begin with it
  // Group 1001 begins the data of an application, and one chain can hold several, so the search
  // goes on to its end.
  for (; data; data = data->next())
    if (data->restype() == 1001 && data->getString().left(mark.getLength()).iCompare(mark) == 0) return true;
  return false;
}

void KvDbBlockTableRecordImpl::checkXData(const KvResBuf* chain, bool mayAddApp) const {
  KvDbSymbolTableRecordImpl::checkXData(chain, mayAddApp);
  if (!isDBRO() || !hasAnnotativeMark(chain) || KvDbDatabaseState::getImpl(database())->isDatabaseLoading()) return;
  // References may point to an anonymous block made from this one, so those blocks are covered
  // too.
  KvDbObjectIdArray blocks{objectId()};
  kvdbGetAnonymousBlockIds(objectId(), blocks);
  for (const KvDbObjectId& block : blocks)
    for (const KvDbObjectId& id :
         implOf<KvDbBlockTableRecordImpl>(KvDbBlockTableRecordPtr(block.safeOpenObject()))->unerasedReferences()) {
      (void)id.openObject(); // the list may contain remains of references that nobody can read
      KvDbDrawingPages::of(database()).detachUnloadingData(id); // else it could be read again
    }
}

static void makePlain(const KvDbObjectId& id) {
  const KvDbEntityPtr entity = KvDbEntityImpl::openDespiteLock(id);
  if (const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(entity); !reference.isNull()) {
    // The reference must still exist when it is exploded, so it is erased afterwards.
    kvThrowIfFailed(reference->explodeToOwnerSpace());
    kvThrowIfFailed(reference->erase());
  } else if (const KvSmartPtr<KvDbAnnotativeObjectPE> state = KvDbAnnotativeObjectPE::cast(entity); !state.isNull()) {
    kvThrowIfFailed(state->setAnnotativeState(entity, false));
  }
}

void KvDbBlockTableRecord::postProcessAnnotativeBTR(int& count, bool queryOnly, bool) {
  // The IDs are collected before anything changes, because makePlain() adds entities to this block
  // and erases others while an iterator would still be running.
  std::vector<KvDbObjectId> found;
  for (const KvDbObjectIteratorPtr it = reading<Impl>(this)->newIterator(); !it->done(); it->step())
    if (const KvDbEntityPtr entity = it->entity(); !entity.isNull() && implOf<KvDbEntityImpl>(entity)->isAnnotative())
      found.push_back(entity->objectId());
  count = static_cast<int>(found.size());
  if (queryOnly || found.empty()) return;
  // Checked this late so that a block outside a database can still be counted.
  if (!database()) throw KvError(eNotInDatabase);
  kvdbAllOrNothing(database(), [&] {
    for (const KvDbObjectId& id : found) makePlain(id);
  });
}

void KvDbBlockTableRecord::addAnnoScalestoBlkRefs(bool scaleToCurrent) {
  const KvDbAnnotationScalePtr current = database() ? database()->getCANNOSCALE() : nullptr;
  if (current.isNull()) return;
  // Without `scaleToCurrent` the references are set to 1 in all directions, not left as they are.
  // With it, a current scale of 0.5 gives 0.5 for X, Y and Z.
  double size = 1;
  if (scaleToCurrent) kvThrowIfFailed(current->getScale(size));
  KvDbObjectIdArray references;
  getBlockReferenceIds(references);
  const KvGeScale3d scale(size, size, size);
  // An invalid scale is refused before the first reference changes, but does not matter if there
  // are no references.
  if (!references.isEmpty() && !isValidScale(scale)) throw KvError(eInvalidInput);
  kvdbAllOrNothing(database(), [&] {
    for (const KvDbObjectId& id : references) {
      const KvDbBlockReferencePtr reference = KvDbEntityImpl::openDespiteLock(id);
      kvThrowIfFailed(kvdbContextsOf(reference)->addContext(reference, current));
      reference->setScaleFactors(scale);
    }
  });
}
