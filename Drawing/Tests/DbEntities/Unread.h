// The fixture for tests of data that is kept without interpreting it.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbProxyObject.h"
#include "Files.h"
#include "Objects/DbObjectImpl.h"
#include "TestDrawing.h"
#include <algorithm>

// In these tests, a file is written in one line: "/" means a line end, and codes are not padded.
inline std::string dxfText(std::string line) {
  std::replace(line.begin(), line.end(), '/', '\n');
  return line;
}
inline std::string asLine(const std::string& file) {
  std::string line;
  for (const char c : file)
    if (c != '\r' && (c != ' ' || (!line.empty() && line.back() != '/'))) line += c == '\n' ? '/' : c;
  return line;
}

class UnreadTest : public TestDrawing {
protected:
  KvDbDatabasePtr read(const std::string& file) { return services.readFile(streamOf(file).get()); }
  static std::vector<KvDbObjectId> entitiesOf(const KvDbDatabase* drawing) {
    const KvDbBlockTableRecordPtr space = drawing->getModelSpaceId().safeOpenObject();
    std::vector<KvDbObjectId> ids;
    for (const KvDbObjectId& id : space->ids()) ids.push_back(id);
    return ids;
  }
  static KvDbObjectId named(const KvDbDatabase* drawing, const KvChar* key) {
    return openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId(), KvDb::kForRead)->getAt(key);
  }
  static KvProxyStuff& stuffOf(const KvDbObject* object) {
    return *KvDbSystemInternals::getImpl(object)->getProxyStuff();
  }
  KvDbObjectId addNamed(const KvChar* key, KvDbObject* object) {
    return openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(key, object);
  }
  KvDbObjectId addEntity(KvDbEntity* entity) {
    return openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(entity);
  }
  int warningsOf(const KvChar* name) { // since the last call
    return static_cast<int>(
        std::erase_if(services.warnings, [&](const auto& warning) { return warning.second.find(name) >= 0; }));
  }
};
