#include "DbSubentId.h"

#include <new>

// An id is its stub pointer and nothing else, so the same array serves as one of ids. The two views are handed out only
// from functions of their own in source files: inlined side by side, the compiler might take them for different memory.
static_assert(sizeof(KvDbObjectId) == sizeof(KvDbStub*) && std::is_trivially_copyable_v<KvDbObjectId>);

const KvDbObjectIdArray& KvDbFullSubentPath::objectIds() const {
  return const_cast<KvDbFullSubentPath*>(this)->objectIds();
}
KvDbObjectIdArray& KvDbFullSubentPath::objectIds() {
  return *std::launder(reinterpret_cast<KvDbObjectIdArray*>(&m_path));
}

KvDbFullSubentPath::KvDbFullSubentPath(const KvDbObjectIdArray& path, const KvDbSubentId& id) {
  m_path.reserve(path.length());
  for (const KvDbObjectId& object : path) m_path.append(static_cast<KvDbStub*>(object));
  m_subentId = id;
}
