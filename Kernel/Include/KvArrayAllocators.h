// How arrays and lists construct, move and destroy their elements: with constructors (KvObjectsAllocator), bytewise
// (KvMemoryAllocator), or bytewise with new elements set to zero (KvClrMemAllocator).
#pragma once

#include "KvTypes.h"
#include <algorithm>
#include <cstring>
#include <limits>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

// Returns the new capacity of an array that needs room for n elements. A positive growLength is the minimum step, and
// the capacity is a multiple of it. The array also grows by at least half its length, since a fixed step alone would
// make a long series of appends quadratic. With a growLength of 0 or less it grows by that percentage of its length.
inline KvUInt32 kvGrownLength(KvUInt32 length, KvUInt32 n, KvInt32 growLength) {
  const KvInt64 grow = growLength;
  KvUInt64 capacity = n;
  if (grow > 0) {
    if (n > length) capacity = std::max<KvUInt64>(n, KvUInt64(length) + length / 2);
    capacity = (capacity + grow - 1) / grow * grow;
  } else {
    capacity = std::max<KvUInt64>(n, length + KvUInt64(-grow) * length / 100);
  }
  return static_cast<KvUInt32>(std::min<KvUInt64>(capacity, std::numeric_limits<KvUInt32>::max()));
}

template<class T> struct KvIsTriviallyCopyablePair : std::false_type {};
template<class A, class B>
struct KvIsTriviallyCopyablePair<std::pair<A, B>>
    : std::bool_constant<std::is_trivially_copyable_v<A> && std::is_trivially_copyable_v<B>> {};

template<class T> struct KvObjectsAllocator {
  static constexpr bool useRealloc() { return false; }
  template<class V> static void construct(T* place, V&& value) {
    new (static_cast<void*>(place)) T(std::forward<V>(value));
  }
  static void constructDefault(T* place, size_t n) { std::uninitialized_value_construct_n(place, n); }
  static void copyConstructRange(T* to, const T* from, size_t n) { std::uninitialized_copy_n(from, n, to); }
  static void relocateRange(T* to, T* from, size_t n) { // moves to raw memory and destroys the originals
    if constexpr (std::is_nothrow_move_constructible_v<T> && !std::is_trivially_copyable_v<T>) {
      for (size_t i = 0; i < n; ++i) {
        new (static_cast<void*>(to + i)) T(std::move(from[i]));
        from[i].~T();
      }
    } else {
      std::uninitialized_move_n(from, n, to);
      destroy(from, n);
    }
  }
  static void copyRange(T* to, const T* from, size_t n) { std::copy_n(from, n, to); }
  static void moveRange(T* to, T* from, size_t n) { // the ranges may overlap
    if (to <= from)
      std::move(from, from + n, to);
    else
      std::move_backward(from, from + n, to + n);
  }
  static void destroy(T* first, size_t n) {
    while (n--) first[n].~T();
  }
};

template<class T> struct KvMemoryAllocator {
  static constexpr bool useRealloc() { return true; }
  static void construct(T* place, const T& value) {
    static_assert(std::is_trivially_copyable_v<T> || KvIsTriviallyCopyablePair<T>::value);
    std::memcpy(static_cast<void*>(place), &value, sizeof(T));
  }
  static void constructDefault(T*, size_t) {}
  static void copyConstructRange(T* to, const T* from, size_t n) { copyRange(to, from, n); }
  static void relocateRange(T* to, T* from, size_t n) { copyRange(to, from, n); }
  static void copyRange(T* to, const T* from, size_t n) {
    if (n) std::memmove(static_cast<void*>(to), from, n * sizeof(T));
  }
  static void moveRange(T* to, T* from, size_t n) { copyRange(to, from, n); }
  static void destroy(T*, size_t) {}
};

template<class T> struct KvClrMemAllocator : KvMemoryAllocator<T> {
  static void constructDefault(T* place, size_t n) {
    if (n) std::memset(static_cast<void*>(place), 0, n * sizeof(T));
  }
};
