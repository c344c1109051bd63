#pragma once

#include "LyFilterExpression.h"
#include <vector>

struct KvLyLayerFilterImpl {
  static KvLyLayerFilterImpl* getImpl(const KvLyLayerFilter* filter) { return filter->m_pImpl.get(); }

  KvString name, expression;
  KvLyLayerFilter* parent = nullptr; // not owned
  KvArray<KvLyLayerFilterPtr> nested;
  std::unique_ptr<KvLyFilterExpression> tree;
  // Xrecords of nested filters that could not be read, for example because the module with their class is not loaded.
  // Saving keeps them as they are. They belong to the drawing of `reader`, and exist only as long as that.
  std::vector<KvDbObjectId> unread;
  KvRxObjectPtr reader; // the reactor of the manager that has read this filter
};
