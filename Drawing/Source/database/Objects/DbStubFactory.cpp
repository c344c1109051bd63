#include "DbStubFactory.h"

#include "KvBlocks.h"

namespace {

KvDbStubFactory* newDefaultFactory() { return new KvDbStubExtFactory; }
std::atomic<KvDbStubFactory* (*)()> g_factoryFunc{&newDefaultFactory};

} // namespace

void kvdbSetStubFactoryFunc(KvDbStubFactory* (*func)()) { g_factoryFunc = func ? func : &newDefaultFactory; }
KvDbStubFactory* kvdbNewStubFactory() { return g_factoryFunc.load()(); }

// Stubs lie side by side: a drawing can have millions. The flags and the object pointer of each share a cache line.
KvDbStub* KvDbStubExtFactory::createStub(KvRxObject* database, const KvDbHandle& handle) {
  return new (kvrxAllocBlock(sizeof(KvDbStubExt))) KvDbStubExt(database, handle);
}

void KvDbStubExtFactory::releaseObject(KvDbStub* stub) {
  if (!stub) return;
  static_cast<KvDbStubExt*>(stub)->detachObject(); // other users keep the object, without an id
  static_cast<KvDbStubExt*>(stub)->setObject(nullptr);
}

void KvDbStubExtFactory::freeStub(KvDbStub* stub) {
  if (!stub) return;
  releaseObject(stub);
  static_cast<KvDbStubExt*>(stub)->~KvDbStubExt();
  kvrxFreeBlock(stub, sizeof(KvDbStubExt));
}
