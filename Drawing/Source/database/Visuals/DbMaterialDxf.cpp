// Materials in DXF filers. Default values are omitted. Files get one tiling for both directions, and only the texture
// of the diffuse map. Other filers get both tilings, all textures, each after a marker with the name of its channel,
// and the lighting.
#include "DbDxfFiler.h"
#include "DbMaterialImpl.h"
#include "TextureFiling.h"

namespace {

using Material = KvDbMaterialImpl;
using KvTextureFiling::kInFields;
using KvTextureFiling::kKindGroup;
// Both codes mean something outside files only. 292 comes before a texture together with the
// number of its channel, and 291 starts the block of lighting values. In a file
// rdGroupOutsideFiles does not take them.
constexpr int kLightingGroup = 291, kChannelMarker = 292;

// Ties a color of the material to its group codes through a member pointer. wrColor and
// rdColorGroup share this table, so a code changed here changes for writing and reading alike. For
// example, 41 is the factor of m_diffuse.
constexpr struct ColorGroups {
  KvGiMaterialColor Material::*color;
  int method, factor, word;
} kAmbient = {&Material::m_ambient, 70, 40, 90}, kDiffuse = {&Material::m_diffuse, 71, 41, 91},
  kSpecular = {&Material::m_specular, 76, 45, 92};

// --- writing

void wrColor(KvDbDxfFiler* filer, const Material* material, const ColorGroups& groups) {
  const KvGiMaterialColor& color = material->*groups.color;
  // An omitted method reads back as kInherit only if the object being read still has that default.
  filer->wrInt16Opt(groups.method, static_cast<KvInt16>(color.method()), KvGiMaterialColor::kInherit);
  filer->wrDoubleOpt(groups.factor, color.factor(), 1, filer->kAllDigits);
  // The color value is written for an override only. With another method it is dropped, and the
  // reader keeps the value it has.
  if (color.method() == KvGiMaterialColor::kOverride) filer->wrUInt32(groups.word, color.color().color());
}

void wrMapper(KvDbDxfFiler* filer, const KvGiMapper& mapper, const Material::ChannelFacts& groups) {
  filer->wrInt16Opt(groups.projection, static_cast<KvInt16>(mapper.projection()), KvGiMapper::kPlanar);
  const auto u = static_cast<KvInt16>(mapper.uTiling()), v = static_cast<KvInt16>(mapper.vTiling());
  // A file gets the U tiling alone. If V differs, decomposeTiling stores both in an xrecord, and
  // composeTiling corrects V after the fields are read.
  if (filer->isFile()) {
    filer->wrInt16Opt(groups.tiling, u, KvGiMapper::kTile);
  } else if (u != v || u != KvGiMapper::kTile || filer->includesDefaultValues()) {
    // Both values go out or neither, since rdTiling takes the first as U and a second one with the
    // same code as V. If only V differs from kTile, U must still be written, or V would be read as
    // U.
    filer->wrInt16(groups.tiling, u);
    filer->wrInt16(groups.tiling, v);
  }
  filer->wrInt16Opt(groups.autoTransform, static_cast<KvInt16>(mapper.autoTransform()), KvGiMapper::kNone);
  // rdMatrix expects 16 entries in a row, so the matrix is written as a whole or left out as a
  // whole.
  if (mapper.transform().isEqualTo(KvGeMatrix3d::kIdentity)) return;
  for (const auto& row : mapper.transform().entry)
    for (double entry : row) filer->wrDouble(groups.transform, entry, filer->kAllDigits);
}

void wrTexture(KvDbDxfFiler* filer, const KvGiMaterialTexture* texture, Material::Channel channel) {
  const KvTextureFiling::TwoColorPtr twoColor = KvGiTwoColorTexture::cast(texture);
  const KvSmartPtr<KvGiGenericTexture> generic = KvGiGenericTexture::cast(texture);
  // An empty map or another kind of texture writes nothing, not even the marker, because
  // rdMarkedTexture expects a channel and a kind after it.
  if (twoColor.isNull() && generic.isNull()) return;
  if (!filer->isFile()) {
    // The order is marker, channel, kind. Channel and kind share one group code, so
    // rdMarkedTexture can tell them apart by their position alone.
    filer->wrBool(kChannelMarker, true);
    filer->wrInt16(kKindGroup, static_cast<KvInt16>(channel));
  }
  if (!twoColor.isNull()) return KvTextureFiling::dxfOut(filer, *twoColor, kInFields);
  // The kind must come before the definition: the readers decide by it how to go on.
  filer->wrInt16(kKindGroup, KvGiProceduralTexture::kGeneric);
  KvTextureFiling::dxfOutDefinition(filer, *generic);
}

void wrMap(KvDbDxfFiler* filer, const Material* material, Material::Channel channel) {
  // A copy that may differ from the material. In files a texture that the fields cannot hold is
  // already gone here, and its source is kFile.
  const KvGiMaterialMap map = material->filedMap(channel, filer);
  const Material::ChannelFacts& groups = Material::kChannels[channel];
  // Files up to AC18 have no place in the fields for a diffuse texture. The round-trip record
  // takes wood and marble there.
  const bool isNewerDiffuse = channel == Material::kDiffuse && filer->dwgVersion() > KvDb::vAC18;
  const auto source = static_cast<KvInt16>(map.source());
  filer->wrDoubleOpt(groups.blendFactor, map.blendFactor(), 1, filer->kAllDigits);
  // Newer versions get the diffuse source even if it is the default. Elsewhere the omitted default
  // must match the constructor of KvDbMaterialImpl, which sets kNoSource for refraction and leaves
  // the other channels alone.
  if (isNewerDiffuse)
    filer->wrInt16(groups.source, source);
  else
    filer->wrInt16Opt(groups.source, source,
                      channel == Material::kRefraction ? KvGiMaterialMap::kNoSource : KvGiMaterialMap::kFile);
  filer->wrStringOpt(groups.fileName, map.sourceFileName());
  wrMapper(filer, map.mapper(), groups);
  // For the diffuse map the version decides, whatever the filer. For the other five channels the
  // filer decides, whatever the version.
  if (channel == Material::kDiffuse ? isNewerDiffuse : !filer->isFile()) wrTexture(filer, map.texture(), channel);
}

// --- reading. Functions that return bool return whether they have read the current item.

bool rdColorGroup(KvDbDxfFiler* filer, int group, Material* material) {
  // Tries the three colors in turn. A group that belongs to none of them is left unread, so
  // dxfInFields can offer it to the next function.
  for (const ColorGroups& groups : {kAmbient, kDiffuse, kSpecular}) {
    KvGiMaterialColor& color = material->*groups.color;
    if (group == groups.method)
      color.setMethod(KvGiMaterialColor::Method(filer->rdInt16()));
    else if (group == groups.factor)
      color.setFactor(filer->rdDouble());
    else if (group == groups.word)
      color.color().setColor(filer->rdUInt32());
    else
      continue;
    return true;
  }
  return false;
}

KvGeMatrix3d rdMatrix(KvDbDxfFiler* filer, int group) { // the identity if entries are missing
  KvGeMatrix3d matrix;
  for (int i = 0; i < 16; ++i) {
    // The first entry is already the current item, because the caller has looked at its code. Just
    // the other 15 need a step forward.
    if (i > 0 && !filer->nextIs(group)) return KvGeMatrix3d::kIdentity;
    // Row by row, as wrMapper writes them: i = 6 goes to entry[1][2].
    matrix.entry[i / 4][i % 4] = filer->rdDouble();
  }
  return matrix;
}

void rdTiling(KvDbDxfFiler* filer, int group, KvGiMapper& mapper) {
  mapper.setUTiling(KvGiMapper::Tiling(filer->rdInt16()));
  // Outside files a second item with the same code is V. In a file V becomes equal to U. So 74
  // with 1 and then 74 with 2 gives U = 1 and V = 2 outside files, while in a file the first item
  // alone sets both to 1.
  mapper.setVTiling(!filer->isFile() && filer->nextIs(group) ? KvGiMapper::Tiling(filer->rdInt16()) : mapper.uTiling());
}

bool rdMapGroup(KvDbDxfFiler* filer, int group, Material* material) {
  // No code occurs twice in kChannels, so one channel at most can match, and the order of the
  // search does not matter. For example, 171 is found in the third round and sets the source of
  // the reflection map.
  for (size_t channel = 0; channel < Material::kNumChannels; ++channel) {
    const Material::ChannelFacts& groups = Material::kChannels[channel];
    KvGiMaterialMap& map = material->m_maps[channel];
    if (group == groups.blendFactor)
      map.setBlendFactor(filer->rdDouble());
    else if (group == groups.source)
      map.setSource(KvGiMaterialMap::Source(filer->rdInt16()));
    else if (group == groups.fileName)
      map.setSourceFileName(filer->rdString());
    else if (group == groups.projection)
      map.mapper().setProjection(KvGiMapper::Projection(filer->rdInt16()));
    else if (group == groups.tiling)
      rdTiling(filer, group, map.mapper());
    else if (group == groups.autoTransform)
      map.mapper().setAutoTransform(KvGiMapper::AutoTransform(filer->rdInt16()));
    else if (group == groups.transform)
      map.mapper().setTransform(rdMatrix(filer, group));
    else
      continue;
    return true;
  }
  return false;
}

// Throws if the map has no texture, or one of the other kind.
bool rdTextureGroup(KvDbDxfFiler* filer, int group, const KvGiMaterialMap& map) {
  // In files the values of a wood or marble texture stand among the other fields, without a
  // marker. They arrive here one at a time and go into the texture that rdDiffuseTextureKind has
  // created, so the kind must come first.
  const bool isWood = KvTextureFiling::isGroupOf(KvGiProceduralTexture::kWood, group, kInFields);
  if (!isWood && !KvTextureFiling::isGroupOf(KvGiProceduralTexture::kMarble, group, kInFields)) return false;
  if (map.texture().isNull()) throw KvError(eNullObject);
  const KvRxClass* expected = isWood ? KvGiWoodTexture::desc() : KvGiMarbleTexture::desc();
  // Checked before the cast below, so that marble values cannot end up in a wood texture or the
  // other way round.
  if (!map.texture()->isKindOf(expected)) throw KvError_NotThatKindOfClass(map.texture()->isA(), expected);
  KvTextureFiling::dxfInValue(filer, group, *KvTextureFiling::TwoColorPtr(map.texture()), kInFields);
  return true;
}

void rdDiffuseTextureKind(KvDbDxfFiler* filer, KvGiMaterialMap& map) {
  const KvInt16 kind = filer->rdInt16();
  // Replaces the texture that the map had. The values of wood or marble follow as separate groups,
  // which rdTextureGroup reads.
  map.setTexture(KvTextureFiling::create(kind));
  // nextIs has moved on to the item with code 300, but dxfInDefinition needs to see that item
  // itself, hence the step back. The definition it returns is dropped.
  if (kind != KvGiProceduralTexture::kGeneric || !filer->nextIs(300)) return;
  filer->pushBackItem(); // skipped as a whole, because the bump map uses some of the same codes
  KvTextureFiling::dxfInDefinition(filer);
}

void rdMarkedTexture(KvDbDxfFiler* filer, Material* material) {
  const auto rdNumber = [filer](const char* assertion) {
    if (filer->nextIs(kKindGroup)) return int{filer->rdInt16()};
    KvAssert(assertion, __FILE__, __LINE__);
    return -1;
  };
  // These two calls must stay in this order. They read the same group code, first for the channel,
  // then for the kind. If an item is missing, the lambda asserts and returns -1.
  const int channel = rdNumber("pFiler->nextItem() == 277");
  const int kind = rdNumber("grcode == 277");
  // Without a kind it is unknown which items follow, so the material stays as it is.
  if (kind == -1) return;
  KvTextureFiling::TexturePtr texture;
  if (kind == KvGiProceduralTexture::kGeneric) {
    // Here the definition is kept, unlike in rdDiffuseTextureKind, because this is the form in
    // which other filers carry a generic texture.
    texture = KvTextureFiling::dxfInDefinition(filer);
  } else if (const KvTextureFiling::TwoColorPtr twoColor = KvTextureFiling::create(kind); !twoColor.isNull()) {
    KvTextureFiling::dxfInValues(filer, *twoColor, kInFields);
    texture = twoColor;
  }
  // Tested only after the texture has been read, so that its items are used up even if the channel
  // number is out of range. If create did not know the kind, the texture is null here and the map
  // loses the one it had.
  if (channel >= 0 && channel < Material::kNumChannels)
    material->m_maps[static_cast<size_t>(channel)].setTexture(texture);
  else
    KV_FAIL();
}

bool rdGroupOutsideFiles(KvDbDxfFiler* filer, int group, Material* material) {
  // In a file both codes count as unknown, and dxfInFields reports them.
  if (filer->isFile() || (group != kChannelMarker && group != kLightingGroup)) return false;
  if (group == kChannelMarker) {
    rdMarkedTexture(filer, material);
    return true;
  }
  // The flag is the value of group 291 itself, and the ten items of KvMaterialLighting::dxfOut
  // come after it. Within them 270 is the luminance mode, while rdMapGroup would take it for the
  // projection of the bump map.
  material->m_lighting.isSet = filer->rdBool();
  // counted, because maps use the same codes
  for (int i = 0; i < KvMaterialLighting::kNumGroups && !filer->atEOF(); ++i)
    material->m_lighting.dxfInGroup(filer, filer->nextItem());
  return true;
}

} // namespace

void KvDbMaterial::dxfOutFields(KvDbDxfFiler* filer) const {
  const Impl* impl = reading<Impl>(this);
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  filer->wrString(1, name());
  // A default omitted here or below is not restored when reading. It has to equal the initial
  // value of the member, such as 0.5 for m_gloss.
  filer->wrStringOpt(2, impl->m_description);
  wrColor(filer, impl, kAmbient);
  wrColor(filer, impl, kDiffuse);
  wrMap(filer, impl, Impl::kDiffuse);
  filer->wrDoubleOpt(44, impl->m_gloss, 0.5, filer->kAllDigits);
  wrColor(filer, impl, kSpecular);
  wrMap(filer, impl, Impl::kSpecular);
  wrMap(filer, impl, Impl::kReflection);
  filer->wrDoubleOpt(140, impl->m_opacity, 1, filer->kAllDigits);
  wrMap(filer, impl, Impl::kOpacity);
  wrMap(filer, impl, Impl::kBump);
  filer->wrDoubleOpt(145, impl->m_refractionIndex, 1, filer->kAllDigits);
  wrMap(filer, impl, Impl::kRefraction);
  // Older versions get these properties from writeShading, in the round-trip record.
  if (filer->dwgVersion() > KvDb::vAC18) {
    filer->wrDoubleOpt(148, impl->m_translucence, 0, filer->kAllDigits);
    filer->wrDoubleOpt(149, impl->m_selfIllumination, 0, filer->kAllDigits);
    filer->wrDoubleOpt(468, impl->m_reflectivity, 0, filer->kAllDigits);
    filer->wrInt32Opt(93, impl->m_illuminationModel, 0);
    filer->wrInt32(94, impl->m_channelFlags); // also if 0, as a missing group means all channels
    filer->wrInt8Opt(282, static_cast<KvInt8>(impl->m_mode), 0);
  }
  // Files store the lighting in an xrecord instead, see decomposeAdvanced.
  if (filer->isFile()) return;
  filer->wrBool(kLightingGroup, impl->m_lighting.isSet);
  // Written even if isSet is false, because rdGroupOutsideFiles counts on ten items after the
  // flag.
  impl->m_lighting.dxfOut(filer);
}

// A list of values renames the material, and its entry in the dictionary.
static void takeName(KvDbMaterial* material, const KvString& name, const KvDbDxfFiler* filer) {
  // In a file the name goes straight into the data and the dictionary is left alone. Otherwise a
  // failed renaming leaves dxfInFields as an exception, not as a result code.
  if (filer->isFile())
    implOf<KvDbMaterialImpl>(material)->m_name = name;
  else if (name != material->name())
    kvThrowIfFailed(material->setName(name));
}

KvResult KvDbMaterial::dxfInFields(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // Without the subclass marker there is nothing to read, and the material keeps its values.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  // The groups may come in almost any order, and a missing one leaves its property unchanged. A
  // list of values can therefore change a few properties of an existing material.
  while (!filer->atEOF()) {
    switch (const int group = filer->nextItem()) {
    case 1: takeName(this, filer->rdString(), filer); break;
    case 2: impl->m_description = filer->rdString(); break;
    case 44: impl->m_gloss = filer->rdDouble(); break;
    case 140: impl->m_opacity = filer->rdDouble(); break;
    case 145: impl->m_refractionIndex = filer->rdDouble(); break;
    case 148: impl->m_translucence = filer->rdDouble(); break;
    case 149: impl->m_selfIllumination = filer->rdDouble(); break;
    case 468: impl->m_reflectivity = filer->rdDouble(); break;
    case 93: impl->m_illuminationModel = KvGiMaterialTraits::IlluminationModel(filer->rdInt32()); break;
    case 94: impl->m_channelFlags = KvGiMaterialTraits::ChannelFlags(filer->rdInt32()); break;
    case 282: impl->m_mode = KvGiMaterialTraits::Mode(filer->rdInt8()); break;
    // Only the diffuse texture of a file comes this way. Behind a channel marker, rdMarkedTexture
    // has already used up the items with this code.
    case kKindGroup: rdDiffuseTextureKind(filer, impl->m_maps[Impl::kDiffuse]); break;
    default:
      // Each function reads the item only if the group is its own, so the first that returns true
      // ends the chain.
      if (!rdColorGroup(filer, group, impl) && !rdMapGroup(filer, group, impl) &&
          !rdTextureGroup(filer, group, impl->m_maps[Impl::kDiffuse]) && !rdGroupOutsideFiles(filer, group, impl))
        KV_FAIL();
    }
  }
  return eOk;
}
