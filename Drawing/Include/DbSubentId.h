// KvDbFullSubentPath: identifies a part of an entity, such as an edge or a face, and the nested block references that
// contain the entity.
#pragma once

#include "DbObjectId.h"
#include "DbRoot/KvDbSubentId.h"

class KvDbFullSubentPath : public KvDbBaseFullSubentPath {
public:
  KvDbFullSubentPath() = default;
  KvDbFullSubentPath(const KvDbBaseFullSubentPath& path) : KvDbBaseFullSubentPath(path) {}
  KvDbFullSubentPath(KvDb::SubentType type, KvInt64 index) { m_subentId = KvDbSubentId(type, index); }
  KvDbFullSubentPath(KvDbObjectId entity, KvDb::SubentType type, KvInt64 index)
      : KvDbFullSubentPath(entity, KvDbSubentId(type, index)) {}
  KvDbFullSubentPath(KvDbObjectId entity, const KvDbSubentId& id) : KvDbBaseFullSubentPath({entity}, id) {}
  KvDbFullSubentPath(const KvArray<KvDbStub*>& path, const KvDbSubentId& id) : KvDbBaseFullSubentPath(path, id) {}
  KvDbFullSubentPath(const KvDbObjectIdArray& path, const KvDbSubentId& id);

  const KvDbObjectIdArray& objectIds() const; // from the outermost block reference to the entity
  KvDbObjectIdArray& objectIds();
  void objectIds(KvDbObjectIdArray& path) const { path = objectIds(); }
};
