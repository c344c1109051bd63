// The interface between the test program and the module libGearbox.so.
#pragma once

#include "KvRxModule.h"

class Gearbox : public KvRxModule {
public:
  virtual const void* emptyArrayBlock() = 0;
  virtual void fail(const KvString& fileName) = 0;    // throws KvError_FileNotFound
  virtual KvResult resultOf(void (*operation)()) = 0; // code of the KvError that it throws
};
