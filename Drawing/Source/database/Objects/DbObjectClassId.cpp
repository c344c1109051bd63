// The GUIDs that identify kinds of objects to other programs. Those of classes are in Classes.def.
#include "Module/ClassTable.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbNames.h"
#include "KvGuid.h"
#include <cstring>

KvResult kvdbCopyClassId(const KvChar* id, void* classId) {
  std::memcpy(classId, KvGUID(id).bytes().data(), sizeof(KvGUID::Bytes));
  return eOk;
}

KvResult KvDbObject::subGetClassID(void* classId) const {
  const KvChar* id = kvdbClassGuid(isA());
  return id ? kvdbCopyClassId(id, classId) : eNotApplicable; // its class is not registered
}

KvResult KvDbDictionary::subGetClassID(void* classId) const {
  static const struct {
    const KvConstString* key;
    const KvChar* id;
  } kStandardDictionaries[] = {
      {&ACAD_GROUP, L"B50BFEBD-7B5A-4F67-AFA6-AB9705CDEE08"},
      {&ACAD_LAYOUT, L"D3F642E6-E8A2-492D-973D-1D9178B9E6DA"},
      {&ACAD_PLOTSETTINGS, L"EE99D209-7EB4-4CEB-82CB-2753C535A576"},
      {&ACAD_MLINESTYLE, L"5FAB5B9F-4AEB-4CB0-B178-5FB1ECAC2C18"},
      {&ACAD_MATERIAL_DICT, L"DAC30993-341D-4584-99B7-EDB25B5F4D28"},
  };
  const KvDbObjectId id = objectId(), root = id.isNull() ? id : database()->getNamedObjectsDictionaryId();
  if (root.isErased()) return KvDbObject::subGetClassID(classId);
  if (id == root) return kvdbCopyClassId(L"0196CD6D-7C63-4695-8DEC-6BDB48BBF54B", classId);
  const KvDbDictionaryPtr named = KvDbObjectPtr(root.safeOpenObject());
  for (const auto& row : kStandardDictionaries)
    if (named->getAt(*row.key) == id) return kvdbCopyClassId(row.id, classId);
  return KvDbObject::subGetClassID(classId);
}
