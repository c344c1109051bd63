// KvDbUndoFiler: the filer to which objects write their undo records. A partial undo record (see
// KvDbObject::beginUndoRecord) consists of the class that makes the change (wrClass), a 16-bit code and the old values.
// The class reads them in applyPartialUndo.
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

// Difference undo: undo records contain only the changed bytes of an object instead of the whole object. The setting
// applies to all drawings of the process and can be changed at any time.
bool kvdbIsDiffUndoEnabled();
void kvdbSetDiffUndoEnabled(bool enable);
// Restores an open object to the state that it had before it was changed. Does nothing unless difference undo is
// enabled, and for an object outside drawings. Throws eNotApplicable if the object was closed at least twice in this
// undo step after changes: its later states are not kept. An object that was created in the same undo step or
// transaction keeps its changes, because it has no former state: erase it instead.
void kvdbDiscardChanges(KvDbObject* object);

// Returns the controller that stores the completed undo steps of the drawing. Returns null before the first step is
// completed, while undo recording is disabled, and if the application provides no controller.
const KvDbUndoController* kvdbGetUndoController(KvDbDatabase* database);
