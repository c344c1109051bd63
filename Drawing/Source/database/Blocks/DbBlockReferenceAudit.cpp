// The audit of block references: their placement, their block, and its list of references.
#include "Annotation/OldAnnotations.h"
#include "DbBlockReferenceImpl.h"
#include "DbBlockTableImpl.h"
#include "DbBlockTableRecordImpl.h"
#include "DbObjectName.h"
#include "Objects/ObjectAudit.h"

// Checks a block reference in three steps after the audit of its base class: placement, block, and
// the layer left by a split annotative reference. A usable block leads on to a check of its list
// of references; an erased one is restored, and a missing one is replaced by an empty block under
// a generated name. Repairs of the block, its list and the layer are handed to the audit as
// lambdas, while a bad scale is replaced only if the report returns true.
void KvDbBlockReferenceImpl::audit(KvObjectAudit& audit) {
  KvDbComplexEntityImpl::audit(audit);
  auditPlacement(audit);
  auditBlock(audit);
  auditScaleLayer(audit);
}

// One of several references into which an older program has split an annotative one.
void KvDbBlockReferenceImpl::auditScaleLayer(KvObjectAudit& audit) {
  // Filled in by the layer lookup in the condition below, so it has a meaning only after that
  // condition has let the audit go on.
  KvDbObjectId former;
  if (kvdbGetDecompositionXdata(this).isNull() || kvdbIsAnnotationCompositionDisabled() ||
      kvdbGetAnnotationScaleFromLayer(layerId(), &former).isNull())
    return;
  // This layer only goes into the message; the repair gets nothing but the id of the reference.
  if (former.isErased()) former = database()->getLayerZeroId();
  audit.repair(audit.text(msgLayer, kvDbGetObjectIdName(layerId())), audit.text(msgIsInvalid),
               audit.text(msgSetToLayer, kvDbGetObjectIdName(former)), [&] { kvdbComposeSplitReference(objectId()); });
}

void KvDbBlockReferenceImpl::auditPlacement(KvObjectAudit& audit) {
  KvGeScale3d& scale = m_placement.scale;
  // The report must come first, because the replacement overwrites the factors that the message
  // shows.
  if (!isValidScale(scale) &&
      audit.report(audit.text(msgScale, scale.sx, scale.sy, scale.sz), audit.text(msgScaleMustNotBeZero), L"1.0"))
    kvdbReplaceInvalidFactors(scale);
  kvdbAuditNormal(audit, m_normal);
  KvGePoint3d& at = m_placement.position;
  audit.checkFinite({&at.x, &at.y, &at.z, &m_placement.rotation});
}

namespace {

// Returns the block that takes the place of a missing one: the one that was generated for another reference to it, or a
// new one, with the old handle if that is unused.
KvDbObjectId replaceMissingBlock(const KvDbObjectId& missing, KvDbDatabase* database) {
  // The name is derived from the missing id, so a second reference to the same block arrives at
  // the same name and finds the block created for the first.
  const KvString name = kvDbGenerateName(missing, database->appServices());
  const KvDbBlockTablePtr table = database->getBlockTableId().safeOpenObject(KvDb::kForWrite);
  if (const KvDbObjectId existing = table->getAt(name); !existing.isNull()) return existing;
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  block->setName(name);
  // The handle can be reused only if the id belongs to this database and has no object behind it.
  if (!missing.isNull() && !missing.isValid() && missing.originalDatabase() == database)
    database->addKvDbObject(block, table->objectId(), missing.getHandle());
  // A table that already lists the old id must not get the block twice. It only has to be sorted
  // again, since the name under that id is new.
  if (!block->isDBRO() || !table->has(block->objectId())) return table->add(block);
  implOf<KvDbSymbolTableImpl>(table)->needSorting();
  return block->objectId();
}

} // namespace

void KvDbBlockReferenceImpl::auditBlock(KvObjectAudit& audit) {
  const KvDbObjectId id = m_blockRecordId;
  if (kvdbRefersTo(id, KvDbBlockTableRecord::desc())) return auditListing(audit);
  // An id whose object is of another class also goes to the second branch and is replaced.
  if (!kvdbIsMissing(id) && id.objectClass()->isDerivedFrom(KvDbBlockTableRecord::desc())) {
    const KvDbObjectPtr block = id.openObject(KvDb::kForRead, true);
    audit.repairInvalid(audit.text(msgBlockErased, kvDbGetObjectName(block)), msgRestored,
                        [&] { kvThrowIfFailed(id.safeOpenObject(KvDb::kForWrite, true)->erase(false)); });
  } else {
    // Setting the id also enters the reference in the new block's list, so that list needs no
    // check here.
    audit.repairInvalid(audit.text(msgBlockMissing, kvDbGetObjectIdName(id)), msgCreated,
                        [&] { setBlockRecordId(replaceMissingBlock(id, database())); });
  }
}

void KvDbBlockReferenceImpl::auditListing(KvObjectAudit& audit) {
  if (m_blockRecordId.database() != database()) return; // the block of an xref's drawing
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(m_blockRecordId.openObject());
  if (block.isNull() || implOf<KvDbBlockTableRecordImpl>(block)->listsReference(objectId())) return;
  // The faulty entry is in the block, so it is reported under the block's id, but counted in the
  // same audit.
  KvObjectAudit blockAudit(block->objectId(), audit.info());
  blockAudit.repairEntry(audit.text(msgIsMissing, kvDbGetObjectName(audit.object())), msgCorrected,
                         [&] { m_bInBlockRefList = KvDbBlockTableRecordImpl::addReferenceId(block, objectId()); });
}
