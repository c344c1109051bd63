// KvNamedId: the id of an object that has a fixed name. It is looked up when it is asked for, and again when the object
// is erased. Threads may ask at once.
#pragma once

#include "DbObjectId.h"
#include <atomic>

class KvNamedId {
public:
  template<class Find> KvDbObjectId get(Find find) {
    KvDbObjectId id = m_pStub.load(std::memory_order_acquire);
    if (id.isErased()) m_pStub.store(id = find(), std::memory_order_release);
    return id;
  }
  void forget() { m_pStub = nullptr; }
  void set(const KvDbObjectId& id) { m_pStub.store(id, std::memory_order_release); }

private:
  std::atomic<KvDbStub*> m_pStub{nullptr};
};
