// KvIndexedIds: a list of ids that gets an index when it grows long, so that each search and removal stays fast. Only
// changes create the index: several threads may read the list at the same time.
#pragma once

#include "DbObjectId.h"
#include <memory>

class KvIndexedIds {
public:
  KvIndexedIds(KvDbObjectIdArray ids = {});
  KvIndexedIds(KvIndexedIds&&) noexcept;
  KvIndexedIds& operator=(KvIndexedIds&&) noexcept;
  ~KvIndexedIds();

  KvDbObjectIdArray ids() const; // shares its elements with the list, unless ids have been removed from a long one
  bool isEmpty() const { return m_ids.isEmpty(); }
  bool contains(const KvDbObjectId& id) const;
  void append(const KvDbObjectId& id);
  void remove(const KvDbObjectId& id); // removes the last one that is equal

private:
  struct Index;
  void compact(); // removes the gaps

  // Removing an id from a long list leaves a null id, but never at the end.
  KvDbObjectIdArray m_ids;
  std::unique_ptr<Index> m_pIndex;
};
