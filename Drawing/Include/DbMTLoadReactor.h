// KvMTLoadReactor: derive from it to follow a load by several threads. The functions are called by the threads that
// read objects.
//
//   drawing->readFile(stream, true);   // partially
//   KvDbFilerController* loader = KvDbFilerController::of(drawing);
//   loader->setUseMTEngine(8);
//   loader->loadDrawingMT(nullptr, &reactor);
//   drawing->closeInput();
#pragma once

#include "DbObjectId.h"

class KvMutex;

class KvMTLoadReactor {
public:
  virtual ~KvMTLoadReactor() = default;
  // Called often. Return true to end the load, which then throws eVetoed.
  virtual bool shouldInterrupt() { return false; }
  // Called for each block reference that a thread has read. It cannot be opened yet.
  virtual void insertDetected(KvDbObjectId) {}
  // If this returns a mutex, it is locked while insertDetected is called.
  virtual KvMutex* accessMutex() { return nullptr; }
};
