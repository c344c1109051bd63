// Where the stubs of a database come from. A host may set a factory of its own before it creates a database.
#pragma once

#include "DbStubExt.h"

// Stubs from pages: a drawing has millions of them. Whoever has a stub under a real handle keeps its factory as long. A
// stub under the null handle (a database's own) stands alone: it outlives its factory and any other may free it.
class KvDbStubExtFactory : public KvDbStubFactory {
public:
  KvDbStubExtFactory() = default;
  ~KvDbStubExtFactory() override;                                                // all stubs have been freed before
  KvDbStub* createStub(KvRxObject* database, const KvDbHandle& handle) override; // null when memory is out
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

void kvdbSetStubFactoryFunc(KvDbStubFactory* (*func)()); // null: the factory above
KvDbStubFactory* kvdbNewStubFactory();                   // made by that function; the caller deletes it
