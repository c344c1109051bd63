// KvDbParametrizedSFilter: the only class of filters with conditions.
#pragma once

#include "DbSelectionFilter.h"
#include <vector>

class KvDbParametrizedSFilter : public KvDbParametrizedSF {
public:
  bool accept(const KvDbObjectId& entity) const override;
  void setConditions(const KvResBuf* conditions, const KvDbDatabase* database) override;
  KvResBufPtr conditions() const override;
  const KvDbDatabase* database() const override { return m_pDatabase; }
  // setConditions replaces the contents of this list, so references to its items do not outlast
  // that call.
  const std::vector<KvResBufPtr>& items() const { return m_items; } // not linked

private:
  std::vector<KvResBufPtr> m_items;
  // Not owned: the drawing must exist as long as accept uses it. Null until setConditions is
  // called.
  const KvDbDatabase* m_pDatabase = nullptr;
};
