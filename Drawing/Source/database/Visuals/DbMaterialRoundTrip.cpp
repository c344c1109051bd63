// The properties of a material that files after AC1009 store in xrecords of its extension dictionary, because the
// fields do not include them:
//
//   "DIFFUSE" ... "REFRACTION"   300 "Container", then a definition, or the channel's source and wood or marble
//   "DIFFUSETILE" ...            270 and 271, the tilings if they differ
//   "ADVMATERIAL"                the lighting, if it was set
//   the round-trip record        up to AC1018: 102 "MATERIAL", the shading, the six sources, diffuse wood or marble
//
// The conversion does not change the material itself; see KvDbMaterialImpl::filedMap.
#include "DbDxfFiler.h"
#include "Dictionaries/ObjectXrecords.h"
#include "DbMaterialImpl.h"
#include "Dictionaries/RoundTripRecord.h"
#include "TextureFiling.h"
#include <algorithm>

namespace {

using Material = KvDbMaterialImpl;
using KvTextureFiling::kInRecord;
using KvTextureFiling::TwoColorPtr;
// "ADVMATERIAL" is the key of an xrecord. The other two are markers inside a record, where the
// readers start.
constexpr KvConstString kLightingKey = L"ADVMATERIAL", kContainer = L"Container", kShadingKey = L"MATERIAL";

// For example, the bump map gets "BUMPTILE".
KvString tilingKey(Material::Channel channel) { return KvString(Material::kChannels[channel].recordKey) + L"TILE"; }

// Goes from kDiffuse to kRefraction. writeShading and readShading depend on having the same order.
template<class Step> void forEachChannel(Step step) {
  for (int channel = 0; channel < Material::kNumChannels; ++channel) step(Material::Channel(channel));
}

TwoColorPtr readTwoColor(KvDbDxfFiler* filer) { // null if there is none
  // A missing kind is no error: writeShading writes none if the map has no wood or marble, and the
  // next item is then the source of the next channel.
  if (!filer->nextIs(KvTextureFiling::kKindGroup)) return nullptr;
  const TwoColorPtr texture = KvTextureFiling::create(filer->rdInt16());
  if (!texture.isNull()) KvTextureFiling::dxfInValues(filer, *texture, kInRecord);
  return texture;
}

// --- textures

void decomposeMap(KvDbObject* object, const Material& material, Material::Channel channel) {
  const Material::ChannelFacts& facts = Material::kChannels[channel];
  // Removes the record of an earlier save first. Otherwise a texture that the material no longer
  // has would come back with the next loading.
  kvdbRemoveRecord(object, facts.recordKey);
  if (!material.isTextureInRecord(channel)) return;
  const TwoColorPtr twoColor = KvGiTwoColorTexture::cast(material.m_maps[channel].texture());
  const KvSmartPtr<KvGiGenericTexture> generic = KvGiGenericTexture::cast(material.m_maps[channel].texture());
  if (twoColor.isNull() && generic.isNull()) return;
  kvdbWriteRecord(object, facts.recordKey, [&](KvDbDxfFiler* filer) {
    filer->wrString(300, kContainer);
    // A definition follows the marker directly. Wood and marble have the source in between, and by
    // this readContainer tells the two forms apart.
    if (twoColor.isNull()) return KvTextureFiling::dxfOutDefinition(filer, *generic);
    filer->wrInt16(facts.source, KvGiMaterialMap::kProcedural);
    KvTextureFiling::dxfOut(filer, *twoColor, kInRecord);
  });
}

KvTextureFiling::TexturePtr readContainer(KvDbDxfFiler* filer) {
  while (!filer->atEOF() && !(filer->nextItem() == 300 && filer->rdString() == kContainer)) KV_FAIL_ONCE();
  if (filer->atEOF()) return nullptr;
  const int group = filer->nextItem();
  // The source code of any channel will do. A reflection map has 171 here, for instance, and the
  // function need not know which channel it reads for.
  if (std::ranges::none_of(Material::kChannels, [group](const auto& facts) { return facts.source == group; })) {
    // The item already belongs to the definition, so it has to be read again from there.
    filer->pushBackItem();
    return KvTextureFiling::dxfInDefinition(filer);
  }
  // Stays null until a kind has been read. Values that come before it have no texture to go into
  // and are reported.
  TwoColorPtr texture;
  while (!filer->atEOF()) {
    const int next = filer->nextItem();
    if (next == KvTextureFiling::kKindGroup)
      texture = KvTextureFiling::create(filer->rdInt16());
    else if (!texture.isNull() && KvTextureFiling::isGroupOf(texture->type(), next, kInRecord))
      KvTextureFiling::dxfInValue(filer, next, *texture, kInRecord);
    else
      KV_FAIL();
  }
  return texture;
}

void composeMap(KvDbObject* object, KvGiMaterialMap& map, Material::Channel channel) {
  kvdbTakeRecord(object, Material::kChannels[channel].recordKey, [&](KvDbDxfFiler* filer) {
    const KvTextureFiling::TexturePtr texture = readContainer(filer);
    // The map then stays as the fields have left it.
    if (texture.isNull()) return false;
    map.setTexture(texture);
    // The fields contain kFile for this map, because filedMap has replaced the source. Without
    // this line the restored texture would not count.
    map.setSource(KvGiMaterialMap::kProcedural);
    return true;
  });
}

// --- tilings and lighting

void decomposeTiling(KvDbObject* object, const KvGiMapper& mapper, Material::Channel channel) {
  kvdbRemoveRecord(object, tilingKey(channel));
  // With equal tilings the single value in the fields is enough. The old record is gone by now, so
  // it cannot bring back an earlier difference.
  if (mapper.uTiling() == mapper.vTiling()) return;
  kvdbWriteRecord(object, tilingKey(channel), [&](KvDbDxfFiler* filer) {
    filer->wrInt16(270, static_cast<KvInt16>(mapper.uTiling()));
    filer->wrInt16(271, static_cast<KvInt16>(mapper.vTiling()));
  });
}

void composeTiling(KvDbObject* object, KvGiMapper& mapper, Material::Channel channel) {
  kvdbTakeRecord(object, tilingKey(channel), [&](KvDbDxfFiler* filer) {
    // Replaces what rdTiling made of the single value in the fields. With U = 1 and V = 2 the
    // fields give 1 for both, and 271 then sets V to 2.
    while (!filer->atEOF()) {
      switch (filer->nextItem()) {
      case 270: mapper.setUTiling(KvGiMapper::Tiling(filer->rdInt16())); break;
      case 271: mapper.setVTiling(KvGiMapper::Tiling(filer->rdInt16())); break;
      default: KV_FAIL_ONCE();
      }
    }
    return true;
  });
}

void decomposeAdvanced(KvDbObject* object, const KvMaterialLighting& lighting) {
  kvdbRemoveRecord(object, kLightingKey);
  // No record means that the lighting was not set. Values that were set to their defaults do get
  // one.
  if (lighting.isSet) kvdbWriteRecord(object, kLightingKey, [&](KvDbDxfFiler* filer) { lighting.dxfOut(filer); });
}

void composeAdvanced(KvDbObject* object, KvMaterialLighting& lighting) {
  kvdbTakeRecord(object, kLightingKey, [&](KvDbDxfFiler* filer) {
    // The record does not contain the flag. That it exists says enough.
    lighting.isSet = true;
    while (!filer->atEOF()) lighting.dxfInGroup(filer, filer->nextItem());
    return true;
  });
}

// --- shading and sources

void writeShading(KvDbDxfFiler* filer, const Material& material) {
  filer->wrString(102, kShadingKey);
  filer->wrDouble(148, material.m_translucence);
  filer->wrDouble(149, material.m_selfIllumination);
  // The code 149 is used twice. readShading knows the reflectivity by its place after the
  // self-illumination.
  filer->wrDouble(149, material.m_reflectivity);
  filer->wrInt32(93, material.m_illuminationModel);
  filer->wrInt32(94, material.m_channelFlags);
  filer->wrInt8(282, static_cast<KvInt8>(material.m_mode));
  forEachChannel([&](Material::Channel channel) {
    const KvGiMaterialMap& map = material.m_maps[channel];
    // A texture with a record of its own is announced as kFile here, as in the fields. composeMap
    // sets the source back to kProcedural.
    const auto source = material.isTextureInRecord(channel) ? KvGiMaterialMap::kFile : map.source();
    filer->wrInt16(Material::kChannels[channel].source, static_cast<KvInt16>(source));
    const TwoColorPtr texture = KvGiTwoColorTexture::cast(map.texture());
    // This can be true for the diffuse channel alone, since in the others wood and marble have
    // their own records.
    if (source == KvGiMaterialMap::kProcedural && !texture.isNull())
      KvTextureFiling::dxfOut(filer, *texture, kInRecord);
  });
}

bool readShading(KvDbDxfFiler* filer, Material& material) {
  // From the marker on, the order is fixed. An item with another code ends the reading with an
  // exception, and properties read up to then keep their new values.
  const auto expect = [filer](int group) {
    if (!filer->nextIs(group)) throw KvError(eBadDxfSequence);
    return filer;
  };
  while (!filer->atEOF() && !(filer->nextItem() == 102 && filer->rdString() == kShadingKey)) KV_FAIL_ONCE();
  material.m_translucence = expect(148)->rdDouble();
  material.m_selfIllumination = expect(149)->rdDouble();
  material.m_reflectivity = expect(149)->rdDouble();
  material.m_illuminationModel = KvGiMaterialTraits::IlluminationModel(expect(93)->rdInt32());
  material.m_channelFlags = KvGiMaterialTraits::ChannelFlags(expect(94)->rdInt32());
  material.m_mode = KvGiMaterialTraits::Mode(expect(282)->rdInt8());
  forEachChannel([&](Material::Channel channel) {
    KvGiMaterialMap& map = material.m_maps[channel];
    map.setSource(KvGiMaterialMap::Source(expect(Material::kChannels[channel].source)->rdInt16()));
    // A procedural source without wood or marble behind it clears the texture of the map.
    if (map.source() == KvGiMaterialMap::kProcedural) map.setTexture(readTwoColor(filer));
  });
  if (!filer->atEOF()) KvAssert("pRb.isNull()", __FILE__, __LINE__);
  return true;
}

} // namespace

void KvDbMaterialImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  // For versions up to AC12 no records are written, and what the fields cannot hold is not saved.
  if (version > KvDb::vAC12) {
    forEachChannel([&](Channel channel) { decomposeMap(object, *this, channel); });
    forEachChannel([&](Channel channel) { decomposeTiling(object, m_maps[channel].mapper(), channel); });
    decomposeAdvanced(object, m_lighting);
    // Later versions have fields for the shading and the diffuse texture, so they need no such
    // record.
    if (version <= KvDb::vAC18 && kvdbSavesRoundTrip(object))
      kvdbWriteRecord(object, kRoundTripRecordName, [this](KvDbDxfFiler* filer) { writeShading(filer, *this); });
  }
  KvDbObjectImpl::decomposeForSave(object, type, version);
}

void KvDbMaterialImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                      KvDbAuditInfo* auditInfo) {
  // The base class comes first here and last in decomposeForSave, so loading undoes the steps of
  // saving from the outside in.
  KvDbObjectImpl::composeForLoad(object, type, version, auditInfo);
  // Must come before composeMap, because it sets the sources of all six channels. For marble in
  // the bump map it sets kFile, and the "BUMP" record then makes it kProcedural. The other way
  // round, the map would end up as kFile.
  if (version <= KvDb::vAC18)
    kvdbTakeRecord(object, kRoundTripRecordName, [this](KvDbDxfFiler* filer) { return readShading(filer, *this); });
  composeAdvanced(object, m_lighting);
  forEachChannel([&](Channel channel) {
    composeTiling(object, m_maps[channel].mapper(), channel);
    composeMap(object, m_maps[channel], channel);
  });
}
