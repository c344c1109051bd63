// KvFirstException: runs steps that must all be tried, whatever one of them throws, and keeps the first exception.
//
//   KvFirstException thrown;
//   thrown.attempt([&] { closeObjects(); });
//   thrown.attempt([&] { notifyReactors(); }); // runs even if the first step has thrown
//   thrown.rethrow();
#pragma once

#include <exception>
#include <utility>

class KvFirstException {
public:
  template<class Step> void attempt(Step step) {
    try {
      step();
    } catch (...) {
      keep(std::current_exception());
    }
  }
  void keep(std::exception_ptr thrown) { // ignored if it is null or not the first
    if (!m_thrown) m_thrown = std::move(thrown);
  }
  explicit operator bool() const { return m_thrown != nullptr; }
  const std::exception_ptr& get() const { return m_thrown; }
  void rethrow() const { // does nothing if no step has thrown
    if (m_thrown) std::rethrow_exception(m_thrown);
  }

private:
  std::exception_ptr m_thrown;
};
