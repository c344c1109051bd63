// Smart pointers to runtime objects. KvRxObjectPtr holds any object, KvSmartPtr<T> one of class T. Converting a pointer
// to another class calls queryX() for T, and throws KvError_NotThatKindOfClass if the object is not a T and has no
// extension for it. T::cast() returns null instead of throwing.
#pragma once

#include "KvTypes.h"
#include <concepts>
#include <type_traits>
#include <utility>

class KvRxClass;
class KvRxObject;
template<class T> class KvSmartPtr;

enum KvRxObjMod { kKvRxAttach = 0 }; // take over a reference that the caller owns

// These functions need the complete class KvRxObject; the pointers do not.
inline void kvrxAddRef(KvRxObject* object);
inline void kvrxRelease(KvRxObject* object);
KvRxObject* kvrxQueryXOrThrow(const KvRxObject* object, const KvRxClass* cls); // returns null only for a null object

class KvSmartPtrBase {
public:
  bool isNull() const { return m_pObject == nullptr; }

protected:
  constexpr KvSmartPtrBase() = default;
  explicit KvSmartPtrBase(const KvRxObject* object) : m_pObject(const_cast<KvRxObject*>(object)) {}
  void internalAddRef() const {
    if (m_pObject) kvrxAddRef(m_pObject);
  }
  void assign(const KvRxObject* object) {
    if (object == m_pObject) return;
    KvRxObject* old = std::exchange(m_pObject, const_cast<KvRxObject*>(object));
    internalAddRef();
    if (old) kvrxRelease(old);
  }
  KvRxObject* m_pObject = nullptr;
};

class KvRxObjectPtr : public KvSmartPtrBase {
public:
  KvRxObjectPtr() = default;
  KvRxObjectPtr(std::nullptr_t) {}
  KvRxObjectPtr(const KvRxObject* object) : KvSmartPtrBase(object) { internalAddRef(); }
  KvRxObjectPtr(const KvRxObject* object, KvRxObjMod) : KvSmartPtrBase(object) {}
  KvRxObjectPtr(const KvRxObjectPtr& other) : KvSmartPtrBase(other.m_pObject) { internalAddRef(); }
  KvRxObjectPtr(KvRxObjectPtr&& other) noexcept : KvSmartPtrBase(other.detach()) {}
  template<class T> KvRxObjectPtr(const KvSmartPtr<T>& other) : KvSmartPtrBase(other.base()) { internalAddRef(); }
  ~KvRxObjectPtr() { release(); }
  KvRxObjectPtr& operator=(const KvRxObjectPtr& other) {
    assign(other.m_pObject);
    return *this;
  }
  KvRxObjectPtr& operator=(KvRxObjectPtr&& other) noexcept {
    KvRxObjectPtr taken(std::move(other));
    std::swap(m_pObject, taken.m_pObject);
    return *this;
  }
  KvRxObjectPtr& operator=(const KvRxObject* object) {
    assign(object);
    return *this;
  }
  template<class T> KvRxObjectPtr& operator=(const KvSmartPtr<T>& other) {
    assign(other.base());
    return *this;
  }
  KvRxObject* get() const { return m_pObject; }
  KvRxObject* operator->() const { return m_pObject; }
  operator KvRxObject*() const { return m_pObject; }
  void release() {
    if (KvRxObject* old = detach()) kvrxRelease(old);
  }
  KvRxObject* detach() { return std::exchange(m_pObject, nullptr); } // the reference passes to the caller
};

template<class T> class KvSmartPtr : public KvSmartPtrBase {
public:
  KvSmartPtr() = default;
  KvSmartPtr(std::nullptr_t) {}
  KvSmartPtr(const T* object) : KvSmartPtrBase(object) { internalAddRef(); }
  KvSmartPtr(const T* object, KvRxObjMod) : KvSmartPtrBase(object) {}
  KvSmartPtr(const KvSmartPtr& other) : KvSmartPtrBase(other.m_pObject) { internalAddRef(); }
  KvSmartPtr(KvSmartPtr&& other) noexcept : KvSmartPtrBase(other.detachBase()) {}
  // From a pointer to another class: checked at run time.
  KvSmartPtr(const KvRxObjectPtr& other) { internalQueryX(other.get()); }
  template<class U>
  requires(!std::same_as<U, T>) KvSmartPtr(const KvSmartPtr<U>& other) {
    if constexpr (std::is_base_of_v<T, U>) { // needs no check at run time
      m_pObject = other.base();
      internalAddRef();
    } else {
      internalQueryX(other.base());
    }
  }
  template<class U>
  requires(!std::same_as<U, T>) KvSmartPtr(KvSmartPtr<U>&& other) { // takes over the reference if possible
    if constexpr (!std::is_base_of_v<T, U>)
      if (!other.isNull() && !other->isKindOf(T::desc())) {
        internalQueryX(other.base());
        return;
      }
    m_pObject = other.detach();
  }
  template<class U>
  requires(!std::is_base_of_v<T, U> && std::is_base_of_v<KvRxObject, U>) explicit KvSmartPtr(const U* other) {
    internalQueryX(other);
  }
  ~KvSmartPtr() { release(); }

  KvSmartPtr& operator=(const KvSmartPtr& other) {
    assign(other.m_pObject);
    return *this;
  }
  KvSmartPtr& operator=(KvSmartPtr&& other) noexcept {
    KvSmartPtr taken(std::move(other));
    std::swap(m_pObject, taken.m_pObject);
    return *this;
  }
  KvSmartPtr& operator=(const T* object) {
    assign(object);
    return *this;
  }
  KvSmartPtr& operator=(std::nullptr_t) {
    release();
    return *this;
  }
  KvSmartPtr& operator=(const KvRxObjectPtr& other) { // null if this throws
    const KvRxObjectPtr source(other);                // `other` may be a member of the object that is released
    release();
    internalQueryX(source.get());
    return *this;
  }

  template<class U>
  requires(!std::same_as<U, T>) KvSmartPtr& operator=(const KvSmartPtr<U>& other) {
    if constexpr (std::is_base_of_v<T, U>)
      assign(other.base());
    else
      *this = KvRxObjectPtr(other);
    return *this;
  }

  template<class U>
  requires(!std::same_as<U, T>) KvSmartPtr& operator=(KvSmartPtr<U>&& other) {
    KvSmartPtr<U> source(std::move(other));
    if (!std::is_base_of_v<T, U>) release(); // null if this throws
    return *this = KvSmartPtr(std::move(source));
  }

  T* get() const { return static_cast<T*>(m_pObject); }
  T* operator->() const { return get(); }
  T& operator*() const { return *get(); }
  operator T*() const { return get(); }
  KvRxObject* base() const { return m_pObject; } // also works while T is incomplete
  void release() {
    if (KvRxObject* old = detachBase()) kvrxRelease(old);
  }
  T* detach() { return static_cast<T*>(detachBase()); } // the reference passes to the caller

private:
  KvRxObject* detachBase() { return std::exchange(m_pObject, nullptr); }
  void internalQueryX(const KvRxObject* object) {
    if (object) m_pObject = kvrxQueryXOrThrow(object, T::desc());
  }
};

#include "KvRxObject.h" // defines the inline functions declared above
