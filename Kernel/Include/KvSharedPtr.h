// KvSharedPtr<T>: shared ownership of objects without a reference count of their own. The count is not atomic: only one
// thread at a time may use the copies that share an object.
#pragma once

#include "KvAlloc.h"
#include "KvAssert.h"
#include <new>
#include <utility>

template<class T> class KvSharedPtr {
public:
  KvSharedPtr() = default;
  KvSharedPtr(T* object) : m_pObject(object) {
    if (object) _refCount = new (kvrxAllocOrThrow(sizeof(int))) int(1);
  }
  KvSharedPtr(const KvSharedPtr& other) : m_pObject(other.m_pObject), _refCount(other._refCount) {
    if (_refCount) ++*_refCount;
  }
  KvSharedPtr(KvSharedPtr&& other) noexcept
      : m_pObject(std::exchange(other.m_pObject, nullptr)), _refCount(std::exchange(other._refCount, nullptr)) {}
  ~KvSharedPtr() { drop(); }
  KvSharedPtr& operator=(const KvSharedPtr& other) {
    if (m_pObject == other.m_pObject) {
      KV_ASSERT_ONCE(_refCount == other._refCount);
      return *this;
    }
    KvSharedPtr copy(other);
    std::swap(m_pObject, copy.m_pObject);
    std::swap(_refCount, copy._refCount);
    return *this;
  }
  bool isNull() const { return !m_pObject; }
  T* get() const { return m_pObject; }
  T* operator->() const { return m_pObject; }
  T& operator*() const { return *m_pObject; }

private:
  void drop() {
    if (!_refCount || --*_refCount) return;
    delete m_pObject;
    kvrxFree(_refCount);
  }
  T* m_pObject = nullptr;
  int* _refCount = nullptr;
};
