// How a runtime object is counted is chosen where it is created:
//   KvRxObjectImpl<T>::createObject()  a heap object, deleted with its last reference
//   KvStaticRxObject<T>                a variable, a member or a base class; references do not affect its lifetime
//   KvObjectWithImpl<T, TImpl>         T together with its implementation object, counted by T or by one of the above
#pragma once

#include "KvAssert.h"
#include "KvRefCounter.h"
#include "KvRxObject.h"

template<class T, class TInterface = T> class KvRxObjectImpl : public T {
public:
  template<class... Args> // the arguments are passed to the constructor of T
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
  template<class... Args> // without arguments, members of a class that has no constructor are set to zero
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

// TInterface stores the pointer passed to its protected constructor in m_pImpl, and its destructor deletes m_pImpl. It
// is set to null here before that happens.
template<class TInterface, class TImpl> class KvObjectWithImpl : public TInterface {
public:
  KvObjectWithImpl() : TInterface(&m_Impl) {}
  ~KvObjectWithImpl() override { this->m_pImpl = nullptr; }
  static KvSmartPtr<TInterface> createObject() { // for classes with a reference count of their own that starts at 1
    return KvSmartPtr<TInterface>(new KvObjectWithImpl, kKvRxAttach);
  }

protected:
  TImpl m_Impl;
};
