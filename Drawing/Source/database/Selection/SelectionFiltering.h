// KvSelectionFiltering: applies a filter to all candidates of one selection.
#pragma once

#include "DbEntity.h"
#include "DbSelectionFilter.h"
#include <unordered_map>
#include <vector>

class KvDbIOModule;
class KvDbParametrizedSFilter;

class KvSelectionFiltering {
public:
  // `filter` is a KvDbSelectionFilter, the conditions of one, or null. Throws KvError_NotThatKindOfClass for any
  // other object. The filter must not change meanwhile.
  KvSelectionFiltering(const KvRxObject* filter, const KvDbDatabase* database);
  bool accepts(const KvDbObjectId& entity);
  bool mayAcceptIn(bool modelSpace) const { return modelSpace ? !m_isPaperOnly : !m_isModelOnly; }

private:
  bool acceptsSimply(const KvDbEntity& entity);
  bool acceptsByDxfData(const KvDbEntity& entity);

  KvDbSelectionFilterPtr m_pFilter; // null: everything is accepted
  const KvDbParametrizedSFilter* m_pParametrized;
  bool m_isSimple = true; // the properties of the entities are sufficient
  bool m_isModelOnly = false, m_isPaperOnly = false;
  // What is known about each class, linetype and layer, by the place of the item in the conditions.
  std::vector<std::unordered_map<const void*, bool>> m_known;
  KvSmartPtr<KvDbIOModule> m_pFiles;
};
