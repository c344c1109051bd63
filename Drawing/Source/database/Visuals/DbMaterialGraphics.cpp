// Passing a material to the graphics system, with its asset data if it has any.
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbHostAppServices.h"
#include "DbMaterialImpl.h"
#include "DbXrecord.h"
#include "DefaultMaterials.h"
#include "Gi/KvGiAsset.h"
#include "KvRxDictionary.h"
#include "KvRxDynamicLinker.h"
#include "MaterialProperties.h"
#include "ResBuf.h"
#include <atomic>

namespace {

KvSmartPtr<KvMemoryStream> readChunks(KvDbXrecordIterator& item) { // consecutive items with the same code
  const KvSmartPtr<KvMemoryStream> stream = KvMemoryStream::createNew();
  // The code of the first item decides. Afterwards the iterator stands on the first item with
  // another code, or at the end.
  for (const int group = item.curRestype(); !item.done() && item.curRestype() == group; item.next()) {
    const KvBinaryData chunk = item.getCurResbuf()->getBinaryChunk();
    stream->putBytes(chunk.getPtr(), chunk.size());
  }
  // The bytes were just written, so the position is at the end. The user of the stream has to
  // start at the beginning.
  stream->rewind();
  // Chunks without a single byte count as no stream at all.
  return stream->length() > 0 ? stream : nullptr;
}

// Gives up at the first unknown code. The data may be half filled by then, so getFbx throws them
// away.
bool readAssetData(KvDbXrecordIterator& item, KvMaterialFBXAssetXDataImpl& data) {
  while (!item.done()) {
    switch (item.curRestype()) {
    case 70: data.m_value70 = item.getCurResbuf()->getInt16(); break;
    case 71: data.m_value71 = item.getCurResbuf()->getInt16(); break;
    case 90: data.m_value90 = item.getCurResbuf()->getInt32(); break;
    case 1: data.m_text = item.getCurResbuf()->getString(); break;
    // Goes on without the step at the end of the loop, since readChunks has already moved past its
    // chunks. A further step would lose the item after them.
    case 310: data.m_stream310 = readChunks(item); continue;
    case 311: data.m_stream311 = readChunks(item); continue;
    default: return false;
    }
    item.next();
  }
  return true;
}

// Checks first whether there are data. Most materials have none, and searching for a missing module is slow.
void applyAssetData(const KvDbMaterial* material, const KvSmartPtr<KvGiMaterialTraits>& traits) {
  KvSharedPtr<KvMaterialFBXAssetXData> data;
  if (material->getFbx(data) != eOk) return;
  // Both modules are needed. If one cannot be loaded, the traits keep the plain properties that
  // subSetAttributes has copied before.
  for (const KvChar* module : {L"QX_AssetXMLParser", L"QX_MaterialReader"})
    if (kvrxDynamicLinker()->loadModule(module, true).isNull()) return;
  const KvSmartPtr<KvGiAsset> service = KvGiAsset::cast(kvrxServiceDictionary()->getAt(KvGiAsset::m_serviceDictionary));
  KvRxObjectPtr result;
  if (!service.isNull())
    service->apply(material->database()->appServices(), material->database(), data.get(), traits, result);
}

} // namespace

// Follows the path from the extension dictionary through "FBXASSET" to the xrecord, with a
// separate error for each step that can fail. The argument is assigned at the very end, so after
// an error the caller still has the old pointer.
KvResult KvDbMaterial::getFbx(KvSharedPtr<KvMaterialFBXAssetXData>& data) const {
  if (extensionDictionary().isNull()) return eInvalidXrefId;
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(extensionDictionary().openObject());
  if (dictionary.isNull()) return eNotThatKindOfClass;
  const KvDbObjectId id = dictionary->getAt(L"FBXASSET");
  if (id.isNull()) return eNullObjectId;
  const KvDbXrecordPtr record = KvDbXrecord::cast(id.openObject());
  if (record.isNull()) return eWrongType;

  auto found = std::make_unique<KvMaterialFBXAssetXDataImpl>();
  try {
    if (!readAssetData(*record->newIterator(), *found)) return eBadAssetData;
  } catch (const KvError&) { // the xrecord is damaged
    return eBadAssetData;
  }
  // The items were readable, but with -1 here the data are refused all the same.
  if (found->m_value71 == -1) return eIncompleteAssetData;
  data = KvSharedPtr<KvMaterialFBXAssetXData>(found.release());
  return eOk;
}

KvUInt32 KvDbMaterial::subSetAttributes(KvGiDrawableTraits* traits) const {
  // A material outside a database has no defaults to be compared with, so it counts as none of
  // them.
  const auto is = [this](KvDbDefaultMaterials::Which which) {
    return isDBRO() && KvDbDefaultMaterials::of(database()).find(which) == objectId();
  };
  assertReadEnabled();
  KvUInt32 flags = KvDbObject::subSetAttributes(traits);
  if (is(KvDbDefaultMaterials::kByBlock)) flags |= KvGiMaterialTraits::kByBlock;
  if (is(KvDbDefaultMaterials::kByLayer)) flags |= KvGiMaterialTraits::kByLayer;

  const KvSmartPtr<KvGiMaterialTraits> taker = KvGiMaterialTraits::cast(traits);
  if (taker.isNull()) return flags;
  // The plain properties come first, then the factor. The asset data come last, so that the
  // service finds the traits already filled.
  kvdbCopyMaterial(*this, *taker);
  // Anything but the global default gets 0.96, also a material without a database.
  taker->setMaterialFactor(is(KvDbDefaultMaterials::kGlobal) ? -0.1 : 0.96);
  if (isDBRO() && database()->getMATERIALFBX()) applyAssetData(this, taker);
  return flags;
}

KvDbObjectId kvdbAddMaterial(KvDbDatabase* drawing, const KvGiMaterialTraits& traits) {
  const KvDbDictionaryPtr materials = drawing->getMaterialDictionaryId(true).safeOpenObject(KvDb::kForWrite);
  // Two threads cannot get the same number. As the drawings share the counter, the names in one
  // drawing can have gaps.
  static std::atomic<KvUInt32> s_number{0}; // for all drawings
  KvString name;
  // Counts on until the name is free. If the counter is at 4 and "Material_5" exists, the material
  // becomes "Material_6".
  do name.format(L"Material_%u", ++s_number);
  while (materials->has(name));
  const KvDbMaterialPtr material = KvDbMaterial::createObject();
  kvThrowIfFailed(material->setName(name));
  // Filled before it is added, so the dictionary gets a complete material.
  kvdbCopyMaterial(traits, *material);
  return materials->setAt(name, material);
}
