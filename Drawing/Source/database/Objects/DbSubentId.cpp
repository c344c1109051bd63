#include "DbSubentId.h"

#include <new>

// An id contains only its stub pointer, so the same array can be used as an array of ids. The two views are returned by
// separate functions in a source file: if they were inlined, the compiler might assume that they are different memory.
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
