// KvScopedValue: sets a variable, and restores its previous value at the end of the scope.
#pragma once

#include <type_traits>
#include <utility>

template<class T> class KvScopedValue {
public:
  KvScopedValue(T& variable, std::type_identity_t<T> value)
      : m_variable(variable), m_before(std::exchange(variable, std::move(value))) {}
  ~KvScopedValue() { m_variable = std::move(m_before); }
  KvScopedValue(const KvScopedValue&) = delete;
  KvScopedValue& operator=(const KvScopedValue&) = delete;

private:
  T& m_variable;
  T m_before;
};
