// KvRxClassList<...>: the runtime classes of a layer, parents first. They are registered in this order and unregistered
// in the reverse order.
#pragma once

#include <cstddef>

template<class... X> struct KvRxClassList {
  static void init() { (X::rxInit(), ...); }
  static void uninit() {
    void (*const steps[])() = {&X::rxUninit...};
    for (size_t i = sizeof...(X); i-- > 0;) steps[i]();
  }
};
