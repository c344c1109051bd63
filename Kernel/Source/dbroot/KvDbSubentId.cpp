#include "DbRoot/KvDbSubentId.h"

#include <algorithm>

const KvArray<KvDbStub*>& KvDbBaseFullSubentPath::objectIds() const { return m_path; }
KvArray<KvDbStub*>& KvDbBaseFullSubentPath::objectIds() { return m_path; }

bool KvDbBaseFullSubentPath::operator==(const KvDbBaseFullSubentPath& other) const {
  return std::equal(m_path.begin(), m_path.end(), other.m_path.begin(), other.m_path.end()) &&
         m_subentId == other.m_subentId;
}
