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
  // Saving keeps them as they are.
  std::vector<KvDbObjectId> unread;
};
