// Allocation of the stubs (object ids) of a database. An application can set its own factory before it creates a
// database.
#pragma once

#include "DbStubExt.h"

// The default factory. All factories of this class can free each other's stubs.
class KvDbStubExtFactory : public KvDbStubFactory {
public:
  KvDbStub* createStub(KvRxObject* database, const KvDbHandle& handle) override;
  void releaseObject(KvDbStub* stub) override;
  void freeStub(KvDbStub* stub) override;
};

void kvdbSetStubFactoryFunc(KvDbStubFactory* (*func)()); // null restores the default factory
KvDbStubFactory* kvdbNewStubFactory();                   // calls that function; the caller owns the result
