// KvDxfHomes: knows in which section of a DXF file a record stands, by its name. With it, the contents of a section are
// recognised if its name is damaged or lost.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

class KvDxfHomes {
public:
  static bool isSection(std::string_view name);
  static bool isTable(std::string_view name); // the records of a table have the same name
  // The section of a record; empty if the name is unknown.
  std::string_view of(std::string_view record) const;

private:
  mutable std::unordered_map<std::string, std::string_view> m_byClass; // filled when it is first needed
};
