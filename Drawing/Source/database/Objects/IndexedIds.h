// KvIndexedIds: a list of ids that gets an index when it grows long, so that asking before each addition stays cheap.
// Only changes make the index: threads may ask at once.
#pragma once

#include "DbObjectId.h"
#include <memory>

class KvIndexedIds {
public:
  KvIndexedIds(KvDbObjectIdArray ids = {});
  KvIndexedIds(KvIndexedIds&&) noexcept;
  KvIndexedIds& operator=(KvIndexedIds&&) noexcept;
  ~KvIndexedIds();

  const KvDbObjectIdArray& ids() const { return m_ids; }
  bool isEmpty() const { return m_ids.isEmpty(); }
  bool contains(const KvDbObjectId& id) const;
  void append(const KvDbObjectId& id);
  void remove(const KvDbObjectId& id); // the last one, where undo looks first

private:
  struct Index;
  KvDbObjectIdArray m_ids;
  std::unique_ptr<Index> m_pIndex;
};
