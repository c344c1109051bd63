/*
 * Adapts a map to the filer that gets it, and files the lighting of a material. filedMap works on
 * a copy and asks isTextureInRecord which textures are stored outside the fields, so saving leaves
 * the material unchanged. The lighting goes through DWG filers by position alone and through DXF
 * filers by group code. In DWG its isSet flag is part of the data, while in DXF the callers have
 * to take care of it.
 */
#include "DbMaterialImpl.h"

#include "DbDwgFiler.h"
#include "DbDxfFiler.h"

bool KvDbMaterialImpl::isTextureInRecord(Channel channel) const {
  const KvGiMaterialMap& map = m_maps[channel];
  // A texture left behind in a map with another source is not stored.
  if (map.source() != KvGiMaterialMap::kProcedural || map.texture().isNull()) return false;
  return channel != kDiffuse || map.texture()->isKindOf(KvGiGenericTexture::desc());
}

KvGiMaterialMap KvDbMaterialImpl::filedMap(Channel channel, const KvDbFiler* filer) const {
  KvGiMaterialMap map = m_maps[channel];
  // Filers other than files get the map as it is, with its texture.
  if (!filer->isFile()) return map;
  const bool isProcedural = map.source() == KvGiMaterialMap::kProcedural;
  const bool isTooNew = isProcedural && channel == kDiffuse && filer->dwgVersion() <= KvDb::vAC18;
  // A marble bump map, for example, goes into a file as kFile without a texture, and composeMap
  // restores both when loading.
  if (isTooNew || isTextureInRecord(channel)) map.setSource(KvGiMaterialMap::kFile);
  // Must follow the change of the source above, or the replaced map would keep its texture.
  if (map.source() != KvGiMaterialMap::kProcedural) map.setTexture(nullptr);
  return map;
}

// --- lighting

void KvMaterialLighting::dwgOut(KvDbDwgFiler* filer) const {
  // The data carry no codes, so dwgIn has to read the same types in the same order.
  filer->wrBool(isSet);
  for (double scale : {colorBleedScale, indirectBumpScale, reflectanceScale, transmittanceScale})
    filer->wrDouble(scale);
  filer->wrBool(twoSided);
  filer->wrInt16(static_cast<KvInt16>(luminanceMode));
  filer->wrDouble(luminance);
  filer->wrBool(isAnonymous);
  filer->wrInt16(static_cast<KvInt16>(globalIllumination));
  filer->wrInt16(static_cast<KvInt16>(finalGather));
}

void KvMaterialLighting::dwgIn(KvDbDwgFiler* filer) {
  isSet = filer->rdBool();
  for (double* scale : {&colorBleedScale, &indirectBumpScale, &reflectanceScale, &transmittanceScale})
    *scale = filer->rdDouble();
  twoSided = filer->rdBool();
  luminanceMode = KvGiMaterialTraits::LuminanceMode(filer->rdInt16());
  luminance = filer->rdDouble();
  isAnonymous = filer->rdBool();
  globalIllumination = KvGiMaterialTraits::GlobalIlluminationMode(filer->rdInt16());
  finalGather = KvGiMaterialTraits::FinalGatherMode(filer->rdInt16());
}

void KvMaterialLighting::dxfOut(KvDbDxfFiler* filer) const {
  // Exactly kNumGroups items, which rdGroupOutsideFiles counts when reading. A new property needs
  // a higher number and a case in dxfInGroup.
  filer->wrDouble(460, colorBleedScale, filer->kAllDigits);
  filer->wrDouble(461, indirectBumpScale, filer->kAllDigits);
  filer->wrDouble(462, reflectanceScale, filer->kAllDigits);
  filer->wrDouble(463, transmittanceScale, filer->kAllDigits);
  filer->wrBool(290, twoSided);
  filer->wrInt16(270, static_cast<KvInt16>(luminanceMode));
  filer->wrDouble(464, luminance, filer->kAllDigits);
  filer->wrBool(293, isAnonymous);
  filer->wrInt16(272, static_cast<KvInt16>(globalIllumination));
  filer->wrInt16(273, static_cast<KvInt16>(finalGather));
}

void KvMaterialLighting::dxfInGroup(KvDbDxfFiler* filer, int group) {
  switch (group) {
  case 460: colorBleedScale = filer->rdDouble(); break;
  case 461: indirectBumpScale = filer->rdDouble(); break;
  case 462: reflectanceScale = filer->rdDouble(); break;
  case 463: transmittanceScale = filer->rdDouble(); break;
  case 290: twoSided = filer->rdBool(); break;
  case 270: luminanceMode = KvGiMaterialTraits::LuminanceMode(filer->rdInt16()); break;
  case 464: luminance = filer->rdDouble(); break;
  case 293: isAnonymous = filer->rdBool(); break;
  case 272: globalIllumination = KvGiMaterialTraits::GlobalIlluminationMode(filer->rdInt16()); break;
  case 273: finalGather = KvGiMaterialTraits::FinalGatherMode(filer->rdInt16()); break;
  default: KV_FAIL_ONCE();
  }
}
