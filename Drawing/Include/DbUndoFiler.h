// KvDbUndoFiler: where objects write what undo needs. A partial record is opened by assertWriteEnabled; the changing class then
// writes wrClass(its class), a 16-bit code and its old values, and reads them back in applyPartialUndo.
#pragma once

#include "DbDwgFiler.h"

class KvDbUndoFiler : public KvDbDwgFiler {
public:
  virtual void wrPointer(KvRxObject* object) { wrAddress(object); }
  virtual KvRxObject* rdPointer() { return static_cast<KvRxObject*>(rdAddress()); }
  virtual void wrClass(KvRxClass* cls) { wrAddress(cls); }
  virtual KvRxClass* rdClass() { return static_cast<KvRxClass*>(rdAddress()); }

  // --- used by the gate of changes and by transactions
  virtual void writeObjectRecord(KvDbObject* object, bool full) = 0; // a full image, or the head of a partial record
  virtual void beginStep(int level) = 0;
  virtual bool undoStep(int level) = 0; // false when it could not be rolled back whole
  virtual bool hasData() const = 0;
  virtual void flushObjectDiff(int level, KvDbObject* object) = 0; // a change that is not recorded must not spoil a pending difference
  virtual void commitDiff(KvDbObject* object, bool discard) = 0;
  virtual void swapDiffs(const KvDbObjectId& a, const KvDbObjectId& b) = 0;
};

bool kvdbIsDiffUndoEnabled();
void kvdbSetDiffUndoEnabled(bool enable); // difference undo for the whole process
