// KvDxfClassNames: which class a record of a DXF file has. Several classes may share a name; then the subclass marks of
// the record decide, or its flags.
#pragma once

#include "DxfTextFiler.h"
#include <unordered_map>

class KvDxfClassNames {
public:
  void collect(KvDbDatabase* database); // those that are registered, and those of the drawing's list
  // Of the record whose name the filer has just read; null when nobody knows it.
  KvRxClass* classOf(const KvDxfTextFiler& filer, const KvDxfLines& lines) const;
  KvRxClass* anyNamed(std::string_view name) const;

private:
  const std::vector<KvRxClass*>* candidates(std::string_view name) const;
  std::unordered_map<std::string, std::vector<KvRxClass*>> m_classes;
};
