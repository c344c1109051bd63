// KvDbMaterialImpl: the data of a material. The fields in files do not include all of it. The rest is stored in
// xrecords of the extension dictionary (DbMaterialRoundTrip.cpp).
#pragma once

#include "DbMaterial.h"
#include "Objects/DbObjectImpl.h"
#include <array>

// The newer properties of a material.
struct KvMaterialLighting {
  static constexpr int kNumGroups = 10;
  void dwgOut(KvDbDwgFiler* filer) const;
  void dwgIn(KvDbDwgFiler* filer);
  void dxfOut(KvDbDxfFiler* filer) const;          // everything except isSet
  void dxfInGroup(KvDbDxfFiler* filer, int group); // reads the current item; asserts if the group is unknown

  bool isSet = false; // whether any of the others was set, even to its default
  double colorBleedScale = 100, indirectBumpScale = 100, reflectanceScale = 100, transmittanceScale = 100;
  bool twoSided = true;
  KvGiMaterialTraits::LuminanceMode luminanceMode = KvGiMaterialTraits::kDefaultLuminance;
  double luminance = 0;
  bool isAnonymous = false;
  KvGiMaterialTraits::GlobalIlluminationMode globalIllumination = KvGiMaterialTraits::kFullGlobalIllumination;
  KvGiMaterialTraits::FinalGatherMode finalGather = KvGiMaterialTraits::kFullFinalGather;
};

class KvDbMaterialImpl : public KvDbObjectImpl {
public:
  enum Channel : int { kDiffuse, kSpecular, kReflection, kOpacity, kBump, kRefraction, kNumChannels };
  struct ChannelFacts {
    const KvChar* recordKey;
    int blendFactor, source, fileName, projection, tiling, autoTransform, transform; // group codes
  };
  static constexpr ChannelFacts kChannels[kNumChannels] = {
      {L"DIFFUSE", 42, 72, 3, 73, 74, 75, 43},        {L"SPECULAR", 46, 77, 4, 78, 79, 170, 47},
      {L"REFLECTION", 48, 171, 6, 172, 173, 174, 49}, {L"OPACITY", 141, 175, 7, 176, 177, 178, 142},
      {L"BUMP", 143, 179, 8, 270, 271, 272, 144},     {L"REFRACTION", 146, 273, 9, 274, 275, 276, 147},
  };

  KvDbMaterialImpl() { m_maps[kRefraction].setSource(KvGiMaterialMap::kNoSource); }

  // Whether files store the texture of the channel in an xrecord. This is the case for all textures, except wood and
  // marble in the diffuse channel.
  bool isTextureInRecord(Channel channel) const;
  // Returns the map that the filer gets. In files, a texture that the fields cannot store is replaced by an image map.
  KvGiMaterialMap filedMap(Channel channel, const KvDbFiler* filer) const;

  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  KvString m_name, m_description;
  KvGiMaterialColor m_ambient, m_diffuse, m_specular;
  std::array<KvGiMaterialMap, kNumChannels> m_maps;
  double m_gloss = 0.5, m_opacity = 1, m_refractionIndex = 1;
  double m_translucence = 0, m_selfIllumination = 0, m_reflectivity = 0;
  KvGiMaterialTraits::Mode m_mode = KvGiMaterialTraits::kDefaultMode;
  KvGiMaterialTraits::ChannelFlags m_channelFlags = KvGiMaterialTraits::kAllChannels;
  KvGiMaterialTraits::IlluminationModel m_illuminationModel = KvGiMaterialTraits::kDefaultIllumination;
  KvMaterialLighting m_lighting;
};
