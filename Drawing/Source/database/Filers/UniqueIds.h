// Adds ids to an array without duplicates. Short arrays are searched directly, longer ones through a hash table,
// because files determine their length.
#pragma once

#include "DbObjectId.h"
#include <unordered_set>

class KvUniqueIds {
public:
  explicit KvUniqueIds(KvDbObjectIdArray& ids) : m_ids(ids) {}
  void add(const KvDbObjectId& id) {
    if (!isKnown(id)) m_ids.push_back(id);
  }

private:
  bool isKnown(const KvDbObjectId& id) {
    const KvDbObjectIdArray& ids = m_ids;
    if (ids.length() < 32) return ids.contains(id);
    if (m_known.empty()) m_known.insert(ids.begin(), ids.end());
    return !m_known.insert(id).second;
  }
  KvDbObjectIdArray& m_ids;
  std::unordered_set<KvDbStub*> m_known;
};
