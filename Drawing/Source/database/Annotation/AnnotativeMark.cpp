/*
 * Writes the annotative mark and implements the extensions that read and change the annotative
 * state. For a record the mark is all that changes, an entity also gains the current scale or
 * loses its scales, and a block reference hands the change on to its block. All of them write the
 * mark through kvdbSetAnnotativeMark().
 */
#include "AnnotativeMark.h"

#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbObjectContextPE.h"
#include "Objects/DbObjectImpl.h"
#include "ResBuf.h"
#include "Undo/AllOrNothing.h"

static constexpr KvChar kApplication[] = L"AcadAnnotative";

KvResBufPtr kvdbAnnotativeData(const KvString& application, bool isAnnotative) {
  constexpr int kVersion = 1;
  const KvResBufPtr data = KvResBuf::newRb(1001, application);
  // Each group goes behind the present end of the chain, so the order of these lines is the order
  // of the data. For an annotative object the two 1070 groups hold 1 and 1, for a plain one 1 and
  // 0.
  data->last()->setNext(KvResBuf::newRb(1000, KvString(L"AnnotativeData")));
  data->last()->setNext(KvResBuf::newRb(1002, KvString(L"{")));
  data->last()->setNext(KvResBuf::newRb(1070, KvInt16(kVersion)));
  data->last()->setNext(KvResBuf::newRb(1070, KvInt16(isAnnotative)));
  data->last()->setNext(KvResBuf::newRb(1002, KvString(L"}")));
  return data;
}

void kvdbSetAnnotativeMark(KvDbObject* object, bool isAnnotative) {
  // An object without the mark is plain already and gets no data. An existing mark is set to 0,
  // not removed.
  if (!isAnnotative && !object->hasXData(kApplication)) return;
  KvDbObjectImpl::setXDataAddingApp(object, kvdbAnnotativeData(kApplication, isAnnotative));
}

bool KvDbAnnotativeRecordPE::annotativeState(const KvDbObject* object) const {
  return KvDbSystemInternals::getImpl(object)->isAnnotative();
}

KvResult KvDbAnnotativeRecordPE::setAnnotativeState(KvDbObject* object, bool isAnnotative) {
  // Without a change the object need not be open for write.
  if (annotativeState(object) == isAnnotative) return eOk;
  object->assertWriteEnabled(false, false); // the mark is recorded when the application has been registered
  kvdbSetAnnotativeMark(object, isAnnotative);
  return eOk;
}

KvResult KvDbAnnotativeEntityPE::setAnnotativeState(KvDbObject* object, bool isAnnotative) {
  // There is no early return for an unchanged state, so an entity that has the mark but no scale
  // still gets one.
  object->assertWriteEnabled(false, false);
  const KvDbObjectContextPEPtr contexts = kvdbContextsOf(object);
  const bool needsScale = isAnnotative && !contexts.isNull() &&
                          contexts->getDefaultContextData(object, KVDB_ANNOTATIONSCALES_COLLECTION).isNull();
  const KvDbAnnotationScalePtr scale = needsScale && object->database() ? object->database()->getCANNOSCALE() : nullptr;
  // Decided before any change, so the entity stays as it was.
  if (needsScale && scale.isNull()) return eNoDatabase;
  KvResult failed = eOk;
  kvdbUnlessRefused(object->isDBRO() ? object->database() : nullptr, [&] {
    object->assertWriteEnabled();
    if (needsScale) failed = contexts->addContext(object, scale);
    if (!isAnnotative && !contexts.isNull()) contexts->removeAllContexts(object, KVDB_ANNOTATIONSCALES_COLLECTION);
    // If the scale could not be added, the mark stays unchanged; otherwise the entity would be
    // marked without having a scale.
    if (failed == eOk) kvdbSetAnnotativeMark(object, isAnnotative);
  });
  return failed;
}

// --- blocks, and their references, which are annotative if the block is

namespace {

class BlockReferenceState : public KvDbAnnotativeRecordPE {
  KvResult setAnnotativeState(KvDbObject* object, bool isAnnotative) override {
    const KvDbObjectId block = KvDbBlockReferencePtr(object)->blockTableRecord();
    // The state is that of the block, so a reference whose block cannot be opened counts as plain:
    // making it plain succeeds, and making it annotative returns eNullObject.
    if (annotativeState(object) == isAnnotative) return eOk;
    const KvDbObjectPtr open = block.openObject(KvDb::kForWrite);
    // This changes the state of every reference to the block, not just of this one.
    return open.isNull() ? eNullObject : KvDbAnnotativeRecordPE::setAnnotativeState(open, isAnnotative);
  }
};

} // namespace

KV_DEFINE_EXTENSION(AnnotativeBlocks, KvDbBlockTableRecord, KvDbAnnotativeObjectPE, KvDbAnnotativeRecordPE);
KV_DEFINE_EXTENSION(AnnotativeReferences, KvDbBlockReference, KvDbAnnotativeObjectPE, BlockReferenceState);
