// How the value of a result buffer is stored in its eight bytes.
#pragma once

#include "KvTypes.h"
#include <cstring>
#include <new>

class KvTypeFactory {
public:
  virtual void construct(void* slot) const = 0; // the default value
  virtual void destroy(void* slot) const = 0;
  virtual void copy(void* slot, const void* source) const = 0; // both slots contain a value

protected:
  ~KvTypeFactory() = default;
};

class KvMemFactory final : public KvTypeFactory { // numbers and handles
public:
  void construct(void* slot) const override { std::memset(slot, 0, 8); }
  void destroy(void*) const override {}
  void copy(void* slot, const void* source) const override { std::memmove(slot, source, 8); }
};

template<class T> class KvFactoryFor final : public KvTypeFactory { // stores the value itself
  static_assert(sizeof(T) <= 8 && alignof(T) <= 8);

public:
  void construct(void* slot) const override { new (slot) T(); }
  void destroy(void* slot) const override { static_cast<T*>(slot)->~T(); }
  void copy(void* slot, const void* source) const override { *static_cast<T*>(slot) = *static_cast<const T*>(source); }
};

template<class T> class KvPtrFactoryFor final : public KvTypeFactory { // stores a pointer to the value, and owns that
public:
  void construct(void* slot) const override { new (slot) T*(new T()); }
  void destroy(void* slot) const override { delete *static_cast<T**>(slot); }
  void copy(void* slot, const void* source) const override {
    **static_cast<T**>(slot) = **static_cast<T* const*>(source);
  }
};
