// DXF texts as the tests write them: "0 SECTION|2 ENTITIES|", a bar behind each group.
#pragma once

#include "DbBlockTable.h"
#include "Files.h"
#include "TestDrawing.h"
#include <sstream>

// Turns a short notation into DXF texts, and gives the tests a fixture to load them and look at
// the result. A group is split at its first blank only, so "2 My Name" becomes the lines "2" and
// "My Name"; without a blank it stays one line. What section() returns is still in the short
// notation and has to pass through dxf() before read() can take it.
inline std::string dxf(const std::string& groups, const std::string& lineEnd = "\r\n") {
  std::string text;
  std::istringstream all(groups);
  for (std::string group; std::getline(all, group, '|');) {
    const size_t blank = group.find(' ');
    text +=
        blank == group.npos ? group + lineEnd : group.substr(0, blank) + lineEnd + group.substr(blank + 1) + lineEnd;
  }
  return text;
}

inline std::string section(const std::string& name, const std::string& groups) {
  return "0 SECTION|2 " + name + "|" + groups + "0 ENDSEC|";
}

class DxfFiles : public TestDrawing {
protected:
  KvDbDatabasePtr read(const std::string& text) { return services.readFile(streamOf(text).get()); }
  static std::vector<KvDbEntityPtr> entitiesOf(const KvDbObjectId& block, bool inDrawOrder = false) {
    std::vector<KvDbEntityPtr> all;
    for (const KvDbEntityPtr entity :
         KvDbBlockTableRecordPtr(block.safeOpenObject())->entities(true, true, inDrawOrder))
      all.push_back(entity);
    return all;
  }
  static std::string kindsIn(const KvDbObjectId& block) { // "LINE CIRCLE"
    std::string kinds;
    for (const KvDbEntityPtr& entity : entitiesOf(block))
      kinds += (kinds.empty() ? "" : " ") + entity->isA()->dxfName().toUtf8();
    return kinds;
  }
  // Takes the messages out of the services, one line for each, so the next call returns only what
  // came since.
  std::string warnings() {
    std::string all;
    for (const auto& [group, text] : std::exchange(services.warnings, {})) all += text.toUtf8() + "\n";
    return all;
  }
};
