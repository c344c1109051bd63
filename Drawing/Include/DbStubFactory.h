// Allocation of the stubs (object ids) of a database. An application can set its own factory before it creates a
// database.
#pragma once

#include "DbStubExt.h"

// The default factory. It throws std::bad_alloc if it is out of memory.
class KvDbStubExtFactory : public KvDbStubFactory {
public:
  KvDbStub* createStub(KvRxObject* database, const KvDbHandle& handle) override;
  void releaseObject(KvDbStub* stub) override;
  void freeStub(KvDbStub* stub) override;
};

void kvdbSetStubFactoryFunc(KvDbStubFactory* (*func)()); // null restores the default factory
KvDbStubFactory* kvdbNewStubFactory();                   // calls that function; the caller owns the result
