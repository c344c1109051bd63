// KvDbUndoFiler: where objects write what undo needs. A partial record (KvDbObject::beginUndoRecord) is wrClass(the
// changing class), a 16-bit code and the old values, which the class reads back in applyPartialUndo.
#pragma once

#include "DbDwgFiler.h"

class KvDbUndoController;

class KvDbUndoFiler : public KvDbDwgFiler {
public:
  virtual void wrPointer(KvRxObject* object) { wrAddress(object); }
  virtual KvRxObject* rdPointer() { return static_cast<KvRxObject*>(rdAddress()); }
  virtual void wrClass(KvRxClass* cls) { wrAddress(cls); }
  virtual KvRxClass* rdClass() { return static_cast<KvRxClass*>(rdAddress()); }
};

// Difference undo, for the whole process: an object's record holds what changed instead of the whole object. It can be
// switched at any time.
bool kvdbIsDiffUndoEnabled();
void kvdbSetDiffUndoEnabled(bool enable);
void kvdbDiscardChanges(
    KvDbObject* object); // of an open object, since its first recorded change; nothing without difference undo

// The keeper of the drawing's finished undo steps; null before the first one, and with a host that has none.
const KvDbUndoController* kvdbGetUndoController(KvDbDatabase* database);
