// Materials in DWG filers. Files get less data than filers in memory: one tiling for both directions, either the file
// name or the texture of a map, depending on its source, and no lighting.
#include "DbDwgFiler.h"
#include "DbMaterialImpl.h"
#include "TextureFiling.h"

namespace {

// The data has no tags, so rdMap() must read the same values in the same order and with the same
// conditions. A change here needs the same change there.
void wrMap(KvDbDwgFiler* filer, const KvGiMaterialMap& map) {
  const KvGiMapper& mapper = map.mapper();
  const bool isFile = filer->isFile();
  filer->wrDouble(map.blendFactor());
  filer->wrUInt8(static_cast<KvUInt8>(mapper.projection()));
  filer->wrUInt8(static_cast<KvUInt8>(mapper.uTiling()));
  // A file holds only the tiling for u. A map with different tilings for u and v therefore comes
  // back from a file with the one for u in both directions.
  if (!isFile) filer->wrUInt8(static_cast<KvUInt8>(mapper.vTiling()));
  filer->wrUInt8(static_cast<KvUInt8>(mapper.autoTransform()));
  for (const auto& row : mapper.transform().entry)
    for (double entry : row) filer->wrDouble(entry);
  const auto source = static_cast<KvUInt8>(map.source());
  filer->wrUInt8(source);
  // In a file, kFile is followed by the name alone and kProcedural by the texture alone; another
  // source has neither. In memory both are written, so a file name is kept even while the source
  // is procedural.
  if (!isFile || source == KvGiMaterialMap::kFile) filer->wrString(map.sourceFileName());
  if (!isFile || source == KvGiMaterialMap::kProcedural) KvTextureFiling::dwgOut(filer, map.texture());
}

KvGiMaterialMap rdMap(KvDbDwgFiler* filer) {
  KvGiMaterialMap map;
  KvGiMapper& mapper = map.mapper();
  const bool isFile = filer->isFile();
  map.setBlendFactor(filer->rdDouble());
  mapper.setProjection(KvGiMapper::Projection(filer->rdUInt8()));
  mapper.setUTiling(KvGiMapper::Tiling(filer->rdUInt8()));
  // For a file the u tiling, set just before, serves for v too, and no byte is read.
  mapper.setVTiling(isFile ? mapper.uTiling() : KvGiMapper::Tiling(filer->rdUInt8()));
  mapper.setAutoTransform(KvGiMapper::AutoTransform(filer->rdUInt8()));
  for (auto& row : mapper.transform().entry)
    for (double& entry : row) entry = filer->rdDouble();
  map.setSource(KvGiMaterialMap::Source(filer->rdUInt8()));
  // The source decides what follows in a file. A value above kProcedural would match neither of
  // the two conditions below.
  if (map.source() > KvGiMaterialMap::kProcedural) KV_FAIL();
  if (!isFile || map.source() == KvGiMaterialMap::kFile) map.setSourceFileName(filer->rdString());
  if (!isFile || map.source() == KvGiMaterialMap::kProcedural) map.setTexture(KvTextureFiling::dwgIn(filer));
  return map;
}

} // namespace

void KvDbMaterial::dwgOutFields(KvDbDwgFiler* filer) const {
  const Impl* impl = reading<Impl>(this);
  // The map is chosen by filedMap(), which knows the filer, so what is written can differ from
  // `m_maps`.
  const auto wrChannel = [&](Impl::Channel channel) { wrMap(filer, impl->filedMap(channel, filer)); };
  KvDbObject::dwgOutFields(filer);
  // A filer that restores the object needs the field itself; others get the name that users of
  // name() see. With the key "Oak" and the stored name "Pine", the first gets "Pine" and the
  // others "Oak".
  filer->wrString(filer->restoresObject() ? impl->m_name : name());
  filer->wrString(impl->m_description);
  KvTextureFiling::dwgOut(filer, impl->m_ambient);
  KvTextureFiling::dwgOut(filer, impl->m_diffuse);
  wrChannel(Impl::kDiffuse);
  KvTextureFiling::dwgOut(filer, impl->m_specular);
  wrChannel(Impl::kSpecular);
  filer->wrDouble(impl->m_gloss);
  wrChannel(Impl::kReflection);
  filer->wrDouble(impl->m_opacity);
  wrChannel(Impl::kOpacity);
  wrChannel(Impl::kBump);
  filer->wrDouble(impl->m_refractionIndex);
  wrChannel(Impl::kRefraction);
  // dwgInFields() tests the same version. If the two conditions differed, everything read after
  // this point would be shifted.
  if (filer->dwgVersion() > KvDb::vAC18) {
    filer->wrDouble(impl->m_translucence);
    filer->wrDouble(impl->m_selfIllumination);
    filer->wrDouble(impl->m_reflectivity);
    filer->wrInt32(impl->m_illuminationModel);
    filer->wrInt32(impl->m_channelFlags);
    filer->wrInt32(impl->m_mode);
  }
  if (!filer->isFile()) impl->m_lighting.dwgOut(filer);
}

KvResult KvDbMaterial::dwgInFields(KvDbDwgFiler* filer) {
  Impl* impl = writing<Impl>(this);
  // If the base fails, its result is returned before any field of the material is replaced.
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  // Sets only the field. If the material has an entry in a dictionary, name() still returns the
  // key.
  impl->m_name = filer->rdString();
  impl->m_description = filer->rdString();
  KvTextureFiling::dwgIn(filer, impl->m_ambient);
  KvTextureFiling::dwgIn(filer, impl->m_diffuse);
  impl->m_maps[Impl::kDiffuse] = rdMap(filer);
  KvTextureFiling::dwgIn(filer, impl->m_specular);
  impl->m_maps[Impl::kSpecular] = rdMap(filer);
  impl->m_gloss = filer->rdDouble();
  impl->m_maps[Impl::kReflection] = rdMap(filer);
  impl->m_opacity = filer->rdDouble();
  impl->m_maps[Impl::kOpacity] = rdMap(filer);
  impl->m_maps[Impl::kBump] = rdMap(filer);
  impl->m_refractionIndex = filer->rdDouble();
  impl->m_maps[Impl::kRefraction] = rdMap(filer);
  // For older versions nothing is read and these fields keep their previous values.
  if (filer->dwgVersion() > KvDb::vAC18) {
    impl->m_translucence = filer->rdDouble();
    impl->m_selfIllumination = filer->rdDouble();
    impl->m_reflectivity = filer->rdDouble();
    impl->m_illuminationModel = KvGiMaterialTraits::IlluminationModel(filer->rdInt32());
    impl->m_channelFlags = KvGiMaterialTraits::ChannelFlags(filer->rdInt32());
    impl->m_mode = KvGiMaterialTraits::Mode(filer->rdInt32());
  }
  // Must stay last and have the same condition as in dwgOutFields(). When reading a file, the
  // lighting is left unchanged.
  if (!filer->isFile()) impl->m_lighting.dwgIn(filer);
  return eOk;
}
