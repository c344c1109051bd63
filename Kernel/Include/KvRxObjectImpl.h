// How runtime objects are counted is decided where they are created:
//   KvRxObjectImpl<T>::createObject()  a heap object that goes with its last reference
//   KvStaticRxObject<T>                a variable, a member or a base; references do not govern its life
//   KvObjectWithImpl<T, TImpl>         T with its implementation object inside, counted by T or by one of the above
#pragma once

#include "KvAssert.h"
#include "KvRefCounter.h"
#include "KvRxObject.h"

template<class T, class TInterface = T> class KvRxObjectImpl : public T {
public:
  template<class... Args> // for T's constructor
  static KvSmartPtr<TInterface> createObject(Args&&... args) {
    return KvSmartPtr<TInterface>(new KvRxObjectImpl(std::forward<Args>(args)...), kKvRxAttach);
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
  template<class... Args> // without arguments: plain fields of a class that has no constructor start at zero
  explicit KvRxObjectImpl(Args&&... args) : T(std::forward<Args>(args)...) {}

private:
  KvRefCounter m_nRefCounter{1};
};

template<class T> class KvStaticRxObject : public T {
public:
  KvStaticRxObject() : T() {}
  using T::T;
  void addRef() override {}
  void release() override {}
};

// TInterface keeps a pointer m_pImpl, given to its protected constructor, and deletes what it still finds there.
template<class TInterface, class TImpl> class KvObjectWithImpl : public TInterface {
public:
  KvObjectWithImpl() : TInterface(&m_Impl) {}
  ~KvObjectWithImpl() override { this->m_pImpl = nullptr; }
  static KvSmartPtr<TInterface> createObject() { // for classes that count themselves, starting at one
    return KvSmartPtr<TInterface>(new KvObjectWithImpl, kKvRxAttach);
  }

protected:
  TImpl m_Impl;
};
