// The visual styles that users can select, a visual style of the application, and a material for a layer.
#include "Chapters.h"
#include "DbDictionary.h"
#include "DbLayerTableRecord.h"
#include "DbMaterial.h"
#include "DbVisualStyle.h"

namespace {

void showStyles(KvDbDatabase* drawing) {
  // Opened for writing because a style is added below, while the same pointer also serves the
  // listing.
  const KvDbDictionaryPtr styles = drawing->getVisualStyleDictionaryId(true).safeOpenObject(KvDb::kForWrite);
  std::printf("Styles to choose from:");
  for (KvDbDictionaryIterator& entry : *styles)
    if (!KvDbVisualStylePtr(entry.getObject())->isInternalUseOnly())
      std::printf(" \"%s\"", entry.name().toUtf8().c_str());

  // Works on a copy, so that the X-Ray style in the dictionary keeps its own opacity. The copy
  // becomes part of the drawing with setAt(), whose returned id is what DRAGVS needs.
  const KvDbVisualStylePtr glass = styles->getAt(L"X-Ray", KvDb::kForRead)->clone();
  glass->setTrait(KvGiVisualStyleProperties::kFaceOpacityLevel, 0.2);
  drawing->setDRAGVS(styles->setAt(L"Glass", glass));
  std::printf("\nWhat is dragged now has faces of opacity %g.\n", glass->faceStyle().opacityLevel());
}

void showMaterials(KvDbDatabase* drawing) {
  const KvSmartPtr<KvGiWoodTexture> grain = KvGiWoodTexture::createObject();
  // Overrides the first of the wood's colours with a brown of red 160, green 110 and blue 60, at
  // the full factor of 1.
  grain->setColor(0, {KvGiMaterialColor::kOverride, 1, {160, 110, 60}});
  KvGiMaterialMap map;
  // The map takes its pattern from a computed texture, not from an image file, so the source and
  // the texture have to be set together.
  map.setSource(KvGiMaterialMap::kProcedural);
  map.setTexture(grain);
  const KvDbMaterialPtr oak = KvDbMaterial::createObject();
  oak->setDiffuse(KvGiMaterialColor(), map);

  const KvDbDictionaryPtr materials = drawing->getMaterialDictionaryId(true).safeOpenObject(KvDb::kForWrite);
  const KvDbLayerTableRecordPtr layer = drawing->getLayerZeroId().safeOpenObject(KvDb::kForWrite);
  // The layer refers to the material by id, which exists once the dictionary has stored it.
  // nameAt() below goes the other way, from the id back to the key.
  layer->setMaterialId(materials->setAt(L"Oak", oak));
  std::printf("Materials:");
  for (KvDbDictionaryIterator& entry : *materials) std::printf(" \"%s\"", entry.name().toUtf8().c_str());
  std::printf("\nLayer 0 is made of %s.\n", materials->nameAt(layer->materialId()).toUtf8().c_str());
}

} // namespace

void showVisuals(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  showStyles(drawing);
  showMaterials(drawing);
}
