// Values whose type is known at run time. A class T becomes a value type by defining its name:
//
//   static const KvChar* T::valueTypeName();
//
// KvRxValue(t) then holds a copy of t, and rxvalue_cast<T>(&value) gives it back.
#pragma once

#include "KvError.h"
#include "KvRxClassImpl.h"
#include "KvRxObjectImpl.h"
#include <mutex>

class KvRxValue;

// Describes how values of one type are stored. `value` and `source` point to a value, `place` to storage of valueSize()
// bytes.
class KvRxValueType : public KvRxClass {
public:
  virtual size_t valueSize() const = 0;
  virtual void copyTo(void* place, const void* source) const = 0;
  virtual void destroy(void* value) const = 0;
  virtual bool equal(const void* a, const void* b) const = 0;
  virtual KvString toString(const void* value) const = 0; // empty if the type has no text form; throws for null
  virtual KvRxValue createValue() const = 0;              // a default value

  template<class T> struct Desc {
    static KvRxValueType* value(); // created and registered as a class by the first call
    static void del();             // unregisters the type; existing values keep it

  private:
    static inline std::mutex s_mutex;
    static inline std::atomic<KvRxValueType*> s_pType{nullptr};
  };

protected:
  using KvRxClass::KvRxClass;
  void enter(const KvChar* name);
  void remove();
};

class KvRxValue {
public:
  KvRxValue() = default;
  template<class T> explicit KvRxValue(const T& value) : KvRxValue(KvRxValueType::Desc<T>::value(), &value) {}
  KvRxValue(const KvRxValue& other) : KvRxValue(other.type(), other.data()) {}
  KvRxValue& operator=(const KvRxValue& other);
  ~KvRxValue() { clear(); }

  KvRxValueType* type() const { return m_type.get(); } // null when empty
  const void* data() const { return isInline() ? m_inline : m_pHeap; }
  bool operator==(const KvRxValue& other) const; // false for different types

private:
  KvRxValue(KvRxValueType* type, const void* source);
  bool isInline() const { return m_type.isNull() || m_type->valueSize() <= sizeof m_inline; }
  void clear();

  KvSmartPtr<KvRxValueType> m_type;
  union {
    alignas(void*) unsigned char m_inline[24];
    void* m_pHeap;
  };
};

template<class T> class KvRxNonBlittableType : public KvRxValueType {
  static_assert(alignof(T) <= alignof(void*));

public:
  size_t valueSize() const override { return sizeof(T); }
  void copyTo(void* place, const void* source) const override { ::new (place) T(*static_cast<const T*>(source)); }
  void destroy(void* value) const override { static_cast<T*>(value)->~T(); }
  bool equal(const void* a, const void* b) const override {
    return *static_cast<const T*>(a) == *static_cast<const T*>(b);
  }
  KvString toString(const void* value) const override {
    if (!value) throw KvError(L"Value instance is null");
    if constexpr (requires(const T& t) { KvString(t.toString()); })
      return static_cast<const T*>(value)->toString();
    else
      return KvString();
  }
  KvRxValue createValue() const override { return KvRxValue(T()); }

protected:
  using KvRxValueType::KvRxValueType;
};

template<class T> KvRxValueType* KvRxValueType::Desc<T>::value() {
  if (KvRxValueType* type = s_pType.load(std::memory_order_acquire)) return type;
  std::lock_guard lock(s_mutex);
  if (!s_pType.load()) {
    KvSmartPtr<KvRxValueType> type =
        KvRxObjectImpl<KvObjectWithImpl<KvRxNonBlittableType<T>, KvRxClassImpl>, KvRxValueType>::createObject();
    type->enter(T::valueTypeName());
    s_pType = type.detach();
  }
  return s_pType;
}

template<class T> void KvRxValueType::Desc<T>::del() {
  std::lock_guard lock(s_mutex);
  KvSmartPtr<KvRxValueType> type(s_pType.exchange(nullptr), kKvRxAttach);
  if (!type.isNull()) type->remove();
}

template<class T> const T* rxvalue_cast(const KvRxValue* value) { // null for a value of another type
  return value && dynamic_cast<const KvRxNonBlittableType<T>*>(value->type()) ? static_cast<const T*>(value->data())
                                                                              : nullptr;
}
