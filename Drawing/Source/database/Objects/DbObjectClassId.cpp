// The GUIDs by which the outside world knows the kinds of objects. A class without a row has that of its nearest base.
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "KvGuid.h"
#include <cstring>

static const struct {
  const KvChar* className;
  const KvChar* id;
} kClassIds[] = {
    {L"ZuZuDuviru", L"F314B503-293F-491F-8E38-0F95BDEAC18B"}, // KvDbObject
    {L"KvDbDatabase", L"8C7C54F3-F5D3-4574-A10A-71D7D4C02E97"},
    {L"AcDbEntity", L"618325DD-B801-4154-A5AC-3D116FBC44DB"},
    {L"AcDbPlotSettings", L"6586CCC4-631E-4701-BD07-C3352C4BF7CC"},
    {L"AcDbLayout", L"BE5059A2-7C82-4635-90C7-B22B2C0418B3"},
    {L"AcDbXrecord", L"4C0D1886-559E-45A3-9D66-E06BC3F5E14F"},
    {L"AcDbMaterial", L"F178B625-9B2B-4828-A56C-5FCBCB97423B"},
    {L"AcDbSortentsTable", L"5C17AAC0-E6FD-4FB1-B943-29F7F23B4E0A"},
    {L"AcDbViewport", L"F5650D9D-862F-428A-8420-3CAB6367DAE2"},
    {L"AcDbBlockTable", L"EEA86D4A-EB9F-4070-B051-9BB3C7025CFB"},
    {L"AcDbLayerTable", L"884A9B4C-C7CE-4459-A960-58A93E6F6838"},
    {L"AcDbLayerTableRecord", L"E5C8989B-0009-4FF7-9466-C7EE675C17A3"},
    {L"AcDbLinetypeTable", L"41231B4C-F80F-4DB5-A44F-7CF468E6AB1F"},
    {L"AcDbLinetypeTableRecord", L"7372E107-B71E-466D-A468-B68D0D3920EE"},
    {L"AcDbTextStyleTable", L"844D7FF0-FA2E-40DD-A2D5-A1DA76B73E2C"},
    {L"AcDbTextStyleTableRecord", L"6FBCD728-4D1A-4280-A901-4C0105EFD6A8"},
    {L"AcDbRegAppTable", L"78B231D7-352E-4456-8B24-C332C263D784"},
    {L"AcDbRegAppTableRecord", L"B568A571-8D2C-4F84-8F72-6BCD7EDC3A44"},
    {L"AcDbUCSTable", L"55EC5765-85D2-489C-8BE6-C8424FE61D6F"},
    {L"AcDbUCSTableRecord", L"8112CE50-0770-487C-806A-03D0EC8BD951"},
    {L"AcDbViewTable", L"F4018344-31E8-4034-B18F-892AADA04582"},
    {L"AcDbViewTableRecord", L"8C817B9E-748E-424F-BC7D-634F88B32C20"},
    {L"AcDbViewportTable", L"393B5D2D-4820-4E17-86F8-BA6372E0EB9B"},
    {L"AcDbViewportTableRecord", L"04614AEE-7E1D-4E57-91B2-FBE98D07BAFE"},
    {L"AcDbDictionary", L"90747EBC-6452-44AC-95CE-21E3E126414C"},
    {L"AcDbBlockTableRecord", L"3D9E2E7A-D1D8-4F99-85D0-1B8928442D04"},
    {L"AcDbBlockReference", L"7F410E56-A097-4C94-B999-00FBB702D9F5"},
};

static KvResult answer(const KvChar* id, void* classId) {
  std::memcpy(classId, KvGUID(id).bytes().data(), sizeof(KvGUID::Bytes));
  return eOk;
}

KvResult KvDbObject::subGetClassID(void* classId) const {
  for (const KvRxClass* cls = isA(); cls; cls = cls->myParent())
    for (const auto& row : kClassIds)
      if (cls->name() == row.className) return answer(row.id, classId);
  return eNotApplicable; // its class is not registered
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
