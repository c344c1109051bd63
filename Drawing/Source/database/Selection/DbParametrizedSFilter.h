// KvDbParametrizedSFilter: the only class of filters with a specification.
#pragma once

#include "DbSelectionFilter.h"
#include <vector>

class KvDbParametrizedSFilter : public KvDbParametrizedSF {
public:
  bool accept(const KvDbObjectId& entity) const override;
  void setSpecification(const KvResBuf* specification, const KvDbDatabase* database) override;
  KvResBufPtr specification() const override;
  const KvDbDatabase* database() const override { return m_pDatabase; }
  const std::vector<KvResBufPtr>& items() const { return m_items; } // not linked

private:
  std::vector<KvResBufPtr> m_items;
  const KvDbDatabase* m_pDatabase = nullptr;
};
