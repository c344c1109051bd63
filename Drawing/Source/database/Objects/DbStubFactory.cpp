#include "DbStubFactory.h"

#include "KvAlloc.h"

namespace {

KvDbStubFactory* newDefaultFactory() { return new KvDbStubExtFactory; }
std::atomic<KvDbStubFactory* (*)()> g_factoryFunc{&newDefaultFactory};

} // namespace

void kvdbSetStubFactoryFunc(KvDbStubFactory* (*func)()) { g_factoryFunc = func ? func : &newDefaultFactory; }
KvDbStubFactory* kvdbNewStubFactory() { return g_factoryFunc.load()(); }

struct KvDbStubExtFactory::Page {
  struct alignas(KvDbStubExt) {
    char bytes[sizeof(KvDbStubExt)];
  } slots[256]; // the first member, so that the flags and the object pointer of a stub share a cache line
  Page* next;
};

KvDbStubExtFactory::~KvDbStubExtFactory() {
  while (m_pPages) kvrxFree(std::exchange(m_pPages, m_pPages->next));
}

bool KvDbStubExtFactory::addPage() {
  void* place = kvrxAlloc(sizeof(Page));
  if (!place) return false;
  Page* page = new (place) Page;
  page->next = std::exchange(m_pPages, page);
  for (size_t i = std::size(page->slots); i-- > 0;) m_pFree = new (&page->slots[i]) FreeSlot{m_pFree};
  return true;
}

KvDbStub* KvDbStubExtFactory::createStub(KvRxObject* database, const KvDbHandle& handle) {
  void* place;
  if (handle.isNull()) {
    place = kvrxAlloc(sizeof(KvDbStubExt));
    if (!place) return nullptr;
  } else {
    if (!m_pFree && !addPage()) return nullptr;
    place = std::exchange(m_pFree, m_pFree->next);
  }
  return new (place) KvDbStubExt(database, handle);
}

void KvDbStubExtFactory::releaseObject(KvDbStub* stub) {
  if (!stub) return;
  static_cast<KvDbStubExt*>(stub)->detachObject(); // other users keep the object, without an id
  static_cast<KvDbStubExt*>(stub)->setObject(nullptr);
}

void KvDbStubExtFactory::freeStub(KvDbStub* stub) {
  if (!stub) return;
  releaseObject(stub);
  const bool alone = stub->handle().isNull();
  static_cast<KvDbStubExt*>(stub)->~KvDbStubExt();
  if (alone)
    kvrxFree(stub);
  else
    m_pFree = new (stub) FreeSlot{m_pFree};
}
