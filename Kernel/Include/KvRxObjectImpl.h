// How runtime objects are counted is decided where they are created:
//   KvRxObjectImpl<T>::createObject()  a heap object that goes with its last reference
//   KvStaticRxObject<T>                a variable, a member or a base; references do not govern its life
//   KvObjectWithImpl<T, TImpl>         T with its implementation object inside, counted by T or by one of the above
#pragma once

#include "KvAssert.h"
#include "KvRefCounter.h"
#include "KvRxObject.h"

template<class T, class TInterface = T>
class KvRxObjectImpl : public T {
public:
  static KvSmartPtr<TInterface> createObject() {
    return KvSmartPtr<TInterface>(static_cast<TInterface*>(new KvRxObjectImpl), kKvRxAttach);
  }
  void addRef() override { ++m_nRefCounter; }
  void release() override {
    const KvInt32 left = --m_nRefCounter;
    if (left == 0)
      delete this;
    else if (left < 0) [[unlikely]]
      KvAssert("(m_nRefCounter > 0)", __FILE__, __LINE__);
  }
  long numRefs() const override { return m_nRefCounter; }

protected:
  KV_HEAP_OPERATORS();
  KvRxObjectImpl() : T() {} // value-initialised: plain fields of a class without constructor start at zero

private:
  KvRefCounter m_nRefCounter{1};
};

template<class T>
class KvStaticRxObject : public T {
public:
  KvStaticRxObject() : T() {}
  void addRef() override {}
  void release() override {}
};

// TInterface keeps a pointer m_pImpl, given to its protected constructor, and deletes what it still finds there.
template<class TInterface, class TImpl>
class KvObjectWithImpl : public TInterface {
public:
  KvObjectWithImpl() : TInterface(&m_Impl) {}
  ~KvObjectWithImpl() override { this->m_pImpl = nullptr; }

protected:
  TImpl m_Impl;
};
