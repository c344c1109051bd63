// KvNamedId: caches the id of an object that has a fixed name. get() looks it up the first time, and again after the
// object has been erased. Several threads may call it at the same time.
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
