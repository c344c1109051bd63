// Allocation of the stubs (object ids) of a database. An application can set its own factory before it creates a
// database.
#pragma once

#include "DbStubExt.h"

// The default factory. It allocates stubs in pages, since a drawing can have millions of them. The factory must exist
// as long as its stubs. The exception are stubs with a null handle, which databases use for themselves: these are
// allocated individually, can outlive the factory and can be freed by another one.
class KvDbStubExtFactory : public KvDbStubFactory {
public:
  KvDbStubExtFactory() = default;
  ~KvDbStubExtFactory() override; // all stubs in its pages must have been freed
  KvDbStub* createStub(KvRxObject* database, const KvDbHandle& handle) override; // returns null if out of memory
  void releaseObject(KvDbStub* stub) override;
  void freeStub(KvDbStub* stub) override;

private:
  struct Page;
  struct FreeSlot {
    FreeSlot* next;
  };
  bool addPage();
  Page* m_pPages = nullptr;
  FreeSlot* m_pFree = nullptr;
};

void kvdbSetStubFactoryFunc(KvDbStubFactory* (*func)()); // null restores the default factory
KvDbStubFactory* kvdbNewStubFactory();                   // calls that function; the caller owns the result
