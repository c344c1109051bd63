// The overrules of one class, a list for each kind. Lists never change: a new one takes the old one's place, so that
// operations on other threads finish with what they began with.
#pragma once

#include "KvRxClassImpl.h"
#include "KvRxOverrule.h"
#include <array>
#include <memory>
#include <vector>

class KvRxOverruleLists {
public:
  static constexpr int kKinds = KvRx::kVisibilityOverrule + 1;
  using List = std::vector<KvSmartPtr<KvRxOverrule>>;
  std::array<std::atomic<std::shared_ptr<const List>>, kKinds> lists;

  static KvRxOverruleLists& of(KvRxClassImpl* impl) { // made when the class gets its first overrule
    if (!impl->m_pOverrules.load()) impl->m_pOverrules = new KvRxOverruleLists;
    return *impl->m_pOverrules;
  }
};
