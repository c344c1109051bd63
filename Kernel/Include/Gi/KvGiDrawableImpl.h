// KvGiDrawableImpl: the base of drawables that are not database objects.
#pragma once

#include "KvGiDrawable.h"
#include "Gs/KvGsCache.h"

// Supplies the identity and node functions that Base leaves open, keeping the node as a plain
// pointer without counting references.
template<class Base = KvGiDrawable> class KvGiDrawableImpl : public Base {
public:
  // Derived parts are already destroyed here, so virtual calls back from drawableGone() no longer
  // reach their overrides.
  ~KvGiDrawableImpl() override {
    if (m_pGsNode) m_pGsNode->drawableGone();
  }
  bool isPersistent() const override { return false; }
  KvDbStub* id() const override { return nullptr; }
  void setGsNode(KvGsCache* node) override { m_pGsNode = node; }
  KvGsCache* gsNode() const override { return m_pGsNode; }

private:
  KvGsCache* m_pGsNode = nullptr;
};
