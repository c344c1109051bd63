/*
 * Finds the three default materials of a drawing and creates those that are missing. The three
 * database functions at the end go through get, which first calls find and, if that fails, lets
 * addMissing complete the material dictionary. The ids are kept in m_ids, so addMissing must set
 * them and forget must drop them when they no longer hold.
 */
#include "DefaultMaterials.h"

#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbMaterial.h"
#include "DbNames.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "Dictionaries/DbDrawingDictionaries.h"

namespace {
// Indexed by Which, so the order must match that enumeration.
constexpr const KvConstString* kNames[] = {&byLayerNameStr, &byBlockNameStr, &materialGlobalNameStr};

KvDbMaterialPtr newMaterial(const KvString& name, const KvGiMaterialColor& color) {
  KvDbMaterialPtr material = KvDbMaterial::createObject();
  kvThrowIfFailed(material->setName(name));
  material->setAmbient(color);
  material->setDiffuse(color, KvGiMaterialMap());
  // Passing the current shininess changes the colour alone and keeps the default of the new
  // material.
  material->setSpecular(color, KvGiMaterialMap(), material->shininess());
  return material;
}
} // namespace

// Only searches and does not create anything. A null id means that the material, its dictionary or
// the root dictionary is missing or erased.
KvDbObjectId KvDbDefaultMaterials::find(Which which) {
  const auto lookUp = [&] {
    if (drawing()->getNamedObjectsDictionaryId().isErased()) return KvDbObjectId();
    KvDbObjectPtr own; // if the drawing is a loaded xref, the id leads to the dictionary of the host drawing
    (void)drawing()->getMaterialDictionaryId(false).openOwnObject(own);
    const KvDbDictionaryPtr materials = KvDbDictionary::cast(own);
    const KvDbObjectId id = materials.isNull() ? KvDbObjectId() : materials->getAt(*kNames[which]);
    return id.isErased() ? KvDbObjectId() : id;
  };
  const KvDbObjectId known = m_ids[which].get(lookUp);
  // A remembered id can outlive its dictionary. In that case it is dropped and looked up once
  // more.
  if (known.isNull() || !KvDbDrawingDictionaries::isGone(known)) return known;
  m_ids[which].forget(); // its dictionary has been erased
  return m_ids[which].get(lookUp);
}

KvDbObjectId KvDbDefaultMaterials::get(Which which) {
  const KvDbObjectId id = find(which);
  // While the drawing is loading, the material may still arrive from the file, so none is created
  // and the null id is returned.
  if (!id.isNull() || drawing()->getNamedObjectsDictionaryId().isErased() ||
      KvDbDatabaseState::getImpl(drawing())->isDatabaseLoading())
    return id;
  // If an erased material is still listed, aborting a transaction may restore it, and the dictionary entry must be
  // restored with it. Therefore the change is recorded for undo in this case.
  const KvDbObjectId dictionaryId = drawing()->getMaterialDictionaryId(false);
  const KvDbDictionaryPtr materials = KvDbDictionary::cast(dictionaryId.openObject());
  // If the dictionary cannot be opened although it has an id, its entries cannot be checked, and
  // the material counts as listed.
  const bool isListed =
      materials.isNull() ? !dictionaryId.isNull() : !KvDbDictionaryImpl::listedAt(materials, *kNames[which]).isNull();
  // Must live until the materials have been made, because it covers the changes in this scope.
  const KvDbDerivedWrite derived(isListed ? nullptr : drawing());
  kvdbVerifyDefMaterials(drawing());
  return find(which);
}

void KvDbDefaultMaterials::forget() {
  for (KvNamedId& id : m_ids) id.forget();
}

void KvDbDefaultMaterials::addMissing(const KvGiMaterialColor& color) {
  KvDbObjectId dictionaryId = drawing()->getMaterialDictionaryId(false);
  // An erased dictionary is replaced by a new one under the root before materials are added.
  if (dictionaryId.isErased()) {
    const KvDbDictionaryPtr root = drawing()->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite);
    dictionaryId = root->setAt(ACAD_MATERIAL_DICT, KvDbDictionary::createObject());
  }
  const KvDbDictionaryPtr materials = dictionaryId.safeOpenObject(KvDb::kForWrite);
  for (int which = 0; which < kCount; ++which) {
    const KvString name = *kNames[which];
    const KvDbObjectId id = materials->getAt(name);
    // Existing materials keep their colours; only missing or erased ones are made with the given
    // colour.
    m_ids[which].set(id.isErased() ? materials->setAt(name, newMaterial(name, color)) : id);
  }
  // Has to follow the loop, as find returns the ByLayer material that was set there.
  KvDbDrawingDictionaries::of(drawing()).useStandardIfErased(KvDbDrawingDictionaries::kCurrentMaterial, find(kByLayer));
}

void kvdbCreateDefMaterials(KvDbDatabase* database) {
  KvDbDefaultMaterials::of(database).addMissing(
      KvGiMaterialColor(KvGiMaterialColor::kInherit, 1, KvCmEntityColor(128, 128, 128)));
}

// Differs from kvdbCreateDefMaterials only in the colour given to new materials.
void kvdbVerifyDefMaterials(KvDbDatabase* database) {
  KvDbDefaultMaterials::of(database).addMissing(KvGiMaterialColor());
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
