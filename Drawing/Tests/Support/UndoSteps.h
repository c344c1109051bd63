// For tests that count steps: undo passes over steps without changes.
#pragma once

#include "DbDatabase.h"

inline void startChangedStep(KvDbDatabase* drawing) {
  drawing->startUndoRecord();
  drawing->setUSERR5(drawing->getUSERR5() == 1 ? 2 : 1);
}
