// KvGsDefaultRedirectionBase: the common part of the wrappers of graphics views and devices. They call another view or
// device, their target. Without a target, they do nothing and return fixed values.
#pragma once

#include "KvRxDefs.h"
#include <type_traits>

template<class TInterface, class TBase = TInterface> class KvGsDefaultRedirectionBase : public TBase {
public:
  explicit KvGsDefaultRedirectionBase(TInterface* target = nullptr) : m_pTarget(target) {}

  // The target must exist as long as the wrapper uses it.
  TInterface* redirection() const { return m_pTarget; }
  void setRedirection(TInterface* target) { m_pTarget = target; }

protected:
  template<class Call> void tell(Call call) const {
    if (m_pTarget) call(*m_pTarget);
  }
  template<class Call, class Result = std::invoke_result_t<Call, TInterface&>>
  Result ask(Call call, std::type_identity_t<Result> ifNoTarget = {}) const {
    return m_pTarget ? call(*m_pTarget) : ifNoTarget;
  }

private:
  TInterface* m_pTarget;
};
