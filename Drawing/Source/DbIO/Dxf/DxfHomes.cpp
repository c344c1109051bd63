/*
 * Tells the section of a record from its name. The names that structure a file and those of the
 * tables are fixed and are tested first. For others, the function of consults a map made from the
 * registered classes.
 */
#include "DxfHomes.h"

#include "DbEntity.h"
#include "DxfTables.h"
#include "KvRxDictionary.h"
#include "KvRxInit.h"
#include <algorithm>

bool KvDxfHomes::isSection(std::string_view name) {
  constexpr std::string_view kSections[] = {"HEADER",   "CLASSES", "TABLES",   "BLOCKS",
                                            "ENTITIES", "OBJECTS", "ACDSDATA", "THUMBNAILIMAGE"};
  return std::ranges::count(kSections, name) != 0;
}

bool KvDxfHomes::isTable(std::string_view name) {
  return std::ranges::any_of(kDxfTables, [&](const KvDxfTable& table) { return table.name == name; });
}

std::string_view KvDxfHomes::of(std::string_view record) const {
  if (record == "CLASS") return "CLASSES";
  if (record == "BLOCK" || record == "ENDBLK") return "BLOCKS";
  if (record == "TABLE" || record == "ENDTAB" || isTable(record)) return "TABLES";
  // Filled by the first call that gets this far. Entity classes belong to ENTITIES, other database
  // classes to OBJECTS. The views point to string literals, so they stay valid.
  if (m_byClass.empty())
    for (const auto it = kvrxClassDictionary()->newIterator(); !it->done(); it->next())
      if (const auto* cls = static_cast<const KvRxClass*>(it->object().get());
          cls && !cls->dxfName().isEmpty() && cls->isDerivedFrom(KvDbObject::desc()))
        m_byClass[cls->dxfName().toUtf8()] = cls->isDerivedFrom(KvDbEntity::desc()) ? "ENTITIES" : "OBJECTS";
  const auto found = m_byClass.find(std::string(record));
  return found == m_byClass.end() ? std::string_view() : found->second;
}
