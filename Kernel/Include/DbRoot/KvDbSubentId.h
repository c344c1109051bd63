// KvDbSubentId identifies a part of an entity, such as an edge or a face. KvDbBaseFullSubentPath also has the ids of
// the entity and of the nested block references that contain it.
#pragma once

#include "KvArray.h"
#include "KvString.h"

class KvDbStub;

namespace KvDb {
enum SubentType : int { kNullSubentType = 0, kFaceSubentType = 1, kEdgeSubentType = 2, kClassSubentType = 5 };
}

class KvDbSubentId {
public:
  KvDbSubentId() = default;
  KvDbSubentId(KvDb::SubentType type, KvInt64 index) : m_index(index), m_type(type) {}

  KvDb::SubentType type() const { return m_type; }
  void setType(KvDb::SubentType type) {
    m_type = type;
    if (type != KvDb::kClassSubentType) m_typeClass.empty();
  }
  KvInt64 index() const { return m_index; }                 // a graphics marker, which may hold a pointer
  const KvString& typeClass() const { return m_typeClass; } // class name, for kClassSubentType only
  void setTypeClass(const KvString& name) {
    if (m_type == KvDb::kClassSubentType) m_typeClass = name;
  }
  bool operator==(const KvDbSubentId&) const = default;

private:
  KvInt64 m_index = 0;
  KvString m_typeClass;
  KvDb::SubentType m_type = KvDb::kNullSubentType;
};

class KvDbBaseFullSubentPath {
public:
  KvDbBaseFullSubentPath() = default;
  KvDbBaseFullSubentPath(const KvArray<KvDbStub*>& path, const KvDbSubentId& id) : m_path(path), m_subentId(id) {}

  const KvArray<KvDbStub*>& objectIds() const; // the outermost block reference first, the entity last
  KvArray<KvDbStub*>& objectIds();
  KvDbSubentId subentId() const { return m_subentId; }
  KvDbSubentId& subentId() { return m_subentId; }
  bool operator==(const KvDbBaseFullSubentPath& other) const; // compares the ids without following redirections

protected:
  KvArray<KvDbStub*> m_path;
  KvDbSubentId m_subentId;
};
