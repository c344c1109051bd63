// The GUIDs by which the outside world knows the kinds of objects. Those of classes stand in Classes.def.
#include "ClassTable.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "KvGuid.h"
#include <cstring>

static KvResult answer(const KvChar* id, void* classId) {
  std::memcpy(classId, KvGUID(id).bytes().data(), sizeof(KvGUID::Bytes));
  return eOk;
}

KvResult KvDbObject::subGetClassID(void* classId) const {
  const KvChar* id = kvdbClassGuid(isA());
  return id ? answer(id, classId) : eNotApplicable; // its class is not registered
}

KvResult KvDbDictionary::subGetClassID(void* classId) const {
  static const struct {
    KvDbObjectId (KvDbDatabase::*getter)(bool createIfNotFound) const;
    const KvChar* id;
  } kStandardDictionaries[] = {
      {&KvDbDatabase::getGroupDictionaryId, L"B50BFEBD-7B5A-4F67-AFA6-AB9705CDEE08"},
      {&KvDbDatabase::getLayoutDictionaryId, L"D3F642E6-E8A2-492D-973D-1D9178B9E6DA"},
      {&KvDbDatabase::getPlotSettingsDictionaryId, L"EE99D209-7EB4-4CEB-82CB-2753C535A576"},
  };
  const KvDbObjectId id = objectId(), root = id.isNull() ? id : database()->getNamedObjectsDictionaryId();
  if (root.isErased()) return KvDbObject::subGetClassID(classId);
  if (id == root) return answer(L"0196CD6D-7C63-4695-8DEC-6BDB48BBF54B", classId);
  for (const auto& row : kStandardDictionaries)
    if ((database()->*row.getter)(false) == id) return answer(row.id, classId);
  return KvDbObject::subGetClassID(classId);
}
