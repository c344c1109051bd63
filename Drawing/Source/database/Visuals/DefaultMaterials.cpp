#include "DefaultMaterials.h"

#include "DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbMaterialImpl.h"
#include "DbNames.h"
#include "Variables/DbDrawingSettings.h"

namespace {
constexpr const KvConstString* kNames[] = {&byLayerNameStr, &byBlockNameStr, &materialGlobalNameStr};

KvDbMaterialPtr newMaterial(const KvString& name, const KvGiMaterialColor& color) {
  KvDbMaterialPtr material = KvDbMaterial::createObject();
  material->setName(name);
  material->setAmbient(color);
  material->setDiffuse(color, KvGiMaterialMap());
  material->setSpecular(color, KvGiMaterialMap(), material->shininess());
  return material;
}
} // namespace

KvDbObjectId KvDbDefaultMaterials::find(Which which) {
  return m_ids[which].get([&] {
    if (drawing()->getNamedObjectsDictionaryId().isErased()) return KvDbObjectId();
    const KvDbDictionaryPtr materials = KvDbDictionary::cast(drawing()->getMaterialDictionaryId(false).openObject());
    const KvDbObjectId id = materials.isNull() ? KvDbObjectId() : materials->getAt(*kNames[which]);
    return id.isErased() ? KvDbObjectId() : id;
  });
}

KvDbObjectId KvDbDefaultMaterials::get(Which which) {
  const KvDbObjectId id = find(which);
  if (!id.isNull() || drawing()->getNamedObjectsDictionaryId().isErased() ||
      KvDbDatabaseState::getImpl(drawing())->isDatabaseLoading())
    return id;
  // One that is erased but still listed may come back by an abort, and must find its entry then.
  const KvDbDictionaryPtr materials = KvDbDictionary::cast(drawing()->getMaterialDictionaryId(false).openObject());
  const KvDbDerivedWrite derived(!materials.isNull() && materials->has(*kNames[which]) ? nullptr : drawing());
  kvdbVerifyDefMaterials(drawing());
  return find(which);
}

void KvDbDefaultMaterials::forget() {
  for (KvNamedId& id : m_ids) id.forget();
}

// It may take its place back from one that was made while it was gone.
void KvDbMaterialImpl::setErased(bool erased) {
  KvDbObjectImpl::setErased(erased);
  if (!erased && database()) KvDbDefaultMaterials::of(database()).forget();
}

void KvDbDefaultMaterials::addMissing(const KvGiMaterialColor& color) {
  KvDbObjectId dictionaryId = drawing()->getMaterialDictionaryId(false);
  if (dictionaryId.isErased()) {
    const KvDbDictionaryPtr root = drawing()->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite);
    dictionaryId = root->setAt(ACAD_MATERIAL_DICT, KvDbDictionary::createObject());
  }
  const KvDbDictionaryPtr materials = dictionaryId.safeOpenObject(KvDb::kForWrite);
  for (int which = 0; which < kCount; ++which) {
    const KvString name = *kNames[which];
    const KvDbObjectId id = materials->getAt(name);
    m_ids[which].set(id.isErased() ? materials->setAt(name, newMaterial(name, color)) : id);
  }
}

void kvdbCreateDefMaterials(KvDbDatabase* database) {
  KvDbDefaultMaterials& defaults = KvDbDefaultMaterials::of(database);
  defaults.addMissing(KvGiMaterialColor(KvGiMaterialColor::kInherit, 1, KvCmEntityColor(128, 128, 128)));
  KvDbDrawingSettings::of(database).setCMATERIAL(defaults.find(KvDbDefaultMaterials::kByLayer));
}

void kvdbVerifyDefMaterials(KvDbDatabase* database) {
  KvDbDefaultMaterials& defaults = KvDbDefaultMaterials::of(database);
  defaults.addMissing(KvGiMaterialColor());
  if (database->getCMATERIAL().isErased())
    KvDbDrawingSettings::of(database).setCMATERIAL(defaults.find(KvDbDefaultMaterials::kByLayer));
}

KvDbObjectId KvDbDatabase::byLayerMaterialId() const {
  return KvDbDefaultMaterials::of(this).get(KvDbDefaultMaterials::kByLayer);
}
KvDbObjectId KvDbDatabase::byBlockMaterialId() const {
  return KvDbDefaultMaterials::of(this).get(KvDbDefaultMaterials::kByBlock);
}
KvDbObjectId KvDbDatabase::globalMaterialId() const {
  return KvDbDefaultMaterials::of(this).get(KvDbDefaultMaterials::kGlobal);
}
