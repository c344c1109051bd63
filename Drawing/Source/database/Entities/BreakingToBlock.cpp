// Breaking up entities that a file version does not have.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbDictionary.h"
#include "DbEntitiesModule.h"
#include "DbEntityExtensions.h"
#include "DbEntityImpl.h"
#include "DbNames.h"
#include "Undo/AllOrNothing.h"

namespace {

// The data for other annotation scales describe the entity that was broken up.
void dropScales(KvDbEntity* piece) {
  const KvDbDictionaryPtr extension = KvDbDictionary::cast(piece->extensionDictionary().openObject(KvDb::kForWrite));
  if (extension.isNull()) return;
  if (const KvSmartPtr<KvDbAnnotativeObjectPE> annotative = KvDbAnnotativeObjectPE::cast(piece); !annotative.isNull())
    kvThrowIfFailed(annotative->setAnnotativeState(piece, false));
  extension->remove(ACDBCONTEXTDATAMANAGER);
}

// Puts the pieces into a new anonymous block and returns a reference that is not yet in the
// database. The block is added to the table first, because the reference needs its id.
KvDbBlockReferencePtr referenceToPieces(const KvDbEntity* entity, KvDbDatabase* database,
                                        const KvArray<KvRxObjectPtr>& pieces) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  block->setName(L"*X");
  KvDbBlockTablePtr(database->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(block);
  for (const KvRxObjectPtr& piece : pieces) block->appendKvDbEntity(KvDbEntityPtr(piece));
  const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
  reference->setPropertiesFrom(entity, true);
  reference->setBlockTableRecord(block->objectId());
  return reference;
}

} // namespace

// Returns null if nothing could be broken up, but also if the result has taken the place of the
// entity. A single piece of an entity in the database does so even without `replace`. Several
// pieces without `replace` give a block reference that the caller must place.
KvDbObjectPtr KvDbEntityImpl::BreakToBlock(KvDbEntityPtr entity, KvDb::DwgVersion version, bool replace) {
  KvDbDatabase* const database = KvDbSystemInternals::getImpl(entity)->database();
  if (!database && version <= KvDb::vAC12) throw KvError(eNoDatabase);
  KvArray<KvRxObjectPtr> pieces;
  const KvResult failed =
      version <= KvDb::vAC12 ? kvdbEntitiesModule().explodeForR12(entity, pieces) : entity->explodeGeometry(pieces);
  // Counting down keeps the places still to be visited valid after a removal.
  for (KvUInt32 i = pieces.size(); i-- > 0;)
    if (pieces[i].isNull()) pieces.removeAt(i); // see explodeForR12
  if (failed != eOk || pieces.isEmpty()) return nullptr;

  const bool isResident = KvDbSystemInternals::getImpl(entity)->isDBRO();
  if (pieces.size() == 1 && !replace && !isResident) return KvDbObjectPtr(pieces[0]);
  // Whatever remains needs a database, for the new block or for the exchange of ids.
  if (!database) throw KvError(eNoDatabase);
  KvDbObjectPtr standing;
  kvdbAllOrNothing(database, [&] {
    if (const KvDbEntityPtr piece = pieces[0]; pieces.size() > 1) {
      standing = referenceToPieces(entity, database, pieces);
      if (replace) entity->handOverTo(standing, false, false);
    } else if (KvDbSystemInternals::getImpl(piece)->isDBRO()) {
      // This piece already has an id of its own. After the swap, references to the entity's id
      // lead to the piece.
      entity->swapIdWith(piece->objectId());
    } else {
      entity->handOverTo(piece);
      // Must follow the handover, which by default also passes on the extension dictionary with
      // the scale data.
      dropScales(piece);
    }
  });
  return pieces.size() > 1 && !replace ? standing : nullptr;
}
