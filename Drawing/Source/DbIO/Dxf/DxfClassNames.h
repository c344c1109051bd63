// KvDxfClassNames: which class a record of a DXF file has. Several classes may share a name; then the subclass marks of
// the record decide, or its flags.
#pragma once

#include "DxfTextFiler.h"
#include <unordered_map>
#include <unordered_set>

class KvDxfClassNames {
public:
  void collect(KvDbDatabase* database); // those that are registered, and those of the drawing's list
  // Of the record whose name the filer has just read; null when nobody knows it.
  KvRxClass* classOf(const KvDxfTextFiler& filer, const KvDxfLines& lines) const;
  KvRxClass* anyNamed(std::string_view name) const;
  // For a record that nobody knows and no CLASS describes: a class is added to the drawing, so that the record can be
  // kept unread. Null for one that looks like damage.
  KvRxClass* addUndeclared(const KvDxfTextFiler& filer, bool isEntity);
  bool isUndeclared(const KvRxClass* cls) const { return m_undeclared.contains(cls); }

private:
  const std::vector<KvRxClass*>* candidates(std::string_view name) const;
  std::unordered_map<std::string, std::vector<KvRxClass*>> m_classes;
  std::unordered_set<const KvRxClass*> m_undeclared;
  mutable std::string m_lastName; // most records are of the kind of the one before
  mutable const std::vector<KvRxClass*>* m_pLast = nullptr;
};
