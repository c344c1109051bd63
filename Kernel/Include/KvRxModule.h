// KvRxModule: the object that a loadable part of the library makes of itself. Its counter says whether it is in use;
// the module loader decides about its life.
#pragma once

#include "KvRxDefs.h"

class KvRxModule : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvRxModule);
  virtual void* moduleHandle() = 0;
  virtual void destroyModuleObject() = 0;
  virtual void initModule() = 0;
  virtual void uninitModule() = 0;
  virtual KvString moduleFileName() = 0; // full path of the shared object; empty when unknown
};
