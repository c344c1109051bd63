// What happens before an object changes.
//
// Three words that the rules below use:
//
//   image    The whole state of an object, as dwgOut writes it. Undo reads it back. A partial record has only the data
//            that reverses a single change.
//   step     What one undo() takes back: the changes since startUndoRecord(), or one outermost transaction if the
//            application never calls startUndoRecord().
//   forced   A partial record that is written although there is an image already, because reading the image back would
//            not reverse the change: for example, when the object's id is given to another object.
//
// What always holds; ContractTest.cpp and ReactorsTest.cpp in Tests/Undo check each number.
//
// 1. A record belongs to the open step. Outside transactions, nothing is recorded before the first step.
// 2. Reactors are notified of an object's first change before it is recorded, so that what they change themselves lies
//    before it in the step.
// 3. An image is written at the first change of an object in each step and each transaction level, however often the
//    object is opened and closed. After that, neither further images nor partial records are, except forced ones. An
//    object that was created in the step needs none: undo removes it.
// 4. A partial record is no image: until there is an image, each change has its own record.
// 5. Records are replayed newest first, so each finds its object in the state after the change that it reverses.
//    Replaying makes ordinary changes, which are recorded for redo.
// 6. An abort finds all changes of its level in the records written since the level started. Nobody can refuse it, and
//    exceptions of application code are kept until it has finished. If a change was not recorded, it throws.
// 7. Reactors are notified of what an abort is about to restore before anything is restored, and what they change in
//    response is taken back too. They are notified again when all is restored. What they change then belongs to the
//    surrounding level or step, and so do the notifications of changes that were made there.
// 8. Every change ends redo, whether it is recorded or not, except those of replay and of KvDbDerivedWrite.
// 9. Reactors are notified that an object was erased within the same step, even if the application keeps it open.
#include "DbRoot/KvErrorWithId.h"
#include "DbTransactImpl.h"

namespace {

enum class KvUndoRecord {
  kNone,    // the caller only checks that the object is open for write
  kPartial, // the caller writes what undo needs to reverse the change
  kImage    // the gate writes the object as it is before the change
};

// Throws eNotOpenForWrite unless the object is being read.
[[gnu::noinline]] void checkBeingRead(const KvDbObject* object, const KvDbObjectImpl* impl) {
  if (impl->isBeingRead()) return;
  KV_REFUSE();
  throw KvError_WithId(eNotOpenForWrite, impl->objectId(), object->isA() ? object->isA()->name() : KvString());
}

// Returns false if the object is being read from a file or a page, or is not in a database: that is no change of the
// drawing. Throws eNotOpenForWrite if the object is not open for write.
inline bool isChange(const KvDbObject* object, const KvDbObjectImpl* impl) {
  if (impl->isOpenForChanges()) [[likely]]
    return impl->isDBRO();
  checkBeingRead(object, impl);
  return false;
}

// Asks all who have to act before an object changes; nothing has been recorded yet. A further subject belongs here.
// Returns false if the object has left its database: then there is nothing to record.
inline bool askBeforeChange(KvDbObject* object, KvDbObjectImpl* impl) {
  if (!impl->isModifiedItself())
    KvDbObjectImpl::announceFirstChange(object);
  else if (!impl->isModifiedGraphics()) // reset by flushGraphics, or not set by a change that did not affect them
    impl->setModified(true);
  return impl->isDBRO();
}

inline bool isRecordDue(const KvDbObjectImpl* impl, int level, bool isForced) {
  return isForced || (!impl->isUndoRecordingDisabled() && impl->transSavedIn() < level);
}

// Inlined into its callers, since nearly every change of a changed object ends after a few tests.
[[gnu::always_inline]] inline bool passGate(KvDbObject* object, KvUndoRecord record, bool isForced) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  KvDbTransactImpl* databaseImpl = KvDbTransactImpl::getImpl(impl->database());
  const bool changes = record != KvUndoRecord::kNone;
  const bool hasUnsentNotifications = impl->isModified();
  if (changes && !askBeforeChange(object, impl)) return false;
  databaseImpl->noteFilesMayDiffer(); // after the reactors, which may ask for the list of files

  const int level = databaseImpl->numActiveTransactions();
  impl->enterUndoStep(databaseImpl->undoStep());
  if (changes && impl->transModifiedIn() < level) databaseImpl->join(object, hasUnsentNotifications);

  KvDbUndoFilerImpl* undo = databaseImpl->dueUndoFiler();
  if (changes && (!undo || impl->isUndoRecordingDisabled())) databaseImpl->noteUnrecorded(impl);
  const bool isDue = undo && isRecordDue(impl, level, isForced);
  if (impl->isDiffSaved()) databaseImpl->keepDiffBases(object, isDue && changes);
  if (!isDue || !changes) return isDue;

  const bool isImage = record == KvUndoRecord::kImage;
  undo->writeObjectRecord(object, isImage);
  if (isImage && object != impl->database()) // whose settings are no part of its image
    impl->setTransSavedIn(level);
  else
    undo->keepDiffBase(object);
  return !isImage;
}

// For callers that ask for the result with undoFiler().
inline bool passGateForFiler(KvDbObject* object, KvUndoRecord record) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (!isChange(object, impl)) return false;
  const bool isDue = passGate(object, record, false);
  if (!impl->isDBRO()) return false;
  KvDbDatabaseState::getImpl(impl->database())->setUndoFilerEnabled(isDue);
  return isDue;
}

KvDbDwgFiler* beginPartialRecord(const KvDbObject* object, KvRxClass* cls, int code) {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  KvDbUndoFiler* undo =
      impl->isUndoRecordingDisabled() ? nullptr : KvDbTransactImpl::getDbUndoFiler(impl->database(), false);
  if (!undo) return nullptr;
  undo->wrClass(cls);
  undo->wrInt16(static_cast<KvInt16>(code));
  return undo;
}

} // namespace

void KvDbObject::assertWriteEnabled(bool fullImage, bool recordChange) {
  passGateForFiler(this, !recordChange ? KvUndoRecord::kNone
                         : fullImage   ? KvUndoRecord::kImage
                                       : KvUndoRecord::kPartial);
}

KvDbDwgFiler* KvDbObject::undoFiler() {
  if (!isChange(this, m_pImpl) || m_pImpl->isUndoRecordingDisabled()) return nullptr;
  return m_pImpl->database()->undoFiler();
}

KvDbDwgFiler* KvDbObject::beginUndoRecord(KvRxClass* cls, int code) {
  return passGateForFiler(this, KvUndoRecord::kPartial) ? beginPartialRecord(this, cls, code) : nullptr;
}

KvDbDwgFiler* KvDbObjectImpl::beginForcedUndoRecord(KvDbObject* object, KvRxClass* cls, int code) {
  if (!isChange(object, KvDbSystemInternals::getImpl(object))) return nullptr;
  return passGate(object, KvUndoRecord::kPartial, true) ? beginPartialRecord(object, cls, code) : nullptr;
}
