// Copying a material to the graphics system and back.
#pragma once

#include "DbMaterial.h"
#include "Gi/KvGiMaterial.h"

class KvDbDatabase;

// KvDbMaterial and KvGiMaterialTraits have the same getters and setters.
template<class From, class To> void kvdbCopyMaterial(const From& from, To& to) {
  KvGiMaterialColor color;
  KvGiMaterialMap map;
  double value = 0;
  from.ambient(color);
  to.setAmbient(color);
  from.diffuse(color, map);
  to.setDiffuse(color, map);
  from.specular(color, map, value);
  to.setSpecular(color, map, value);
  from.reflection(map);
  to.setReflection(map);
  from.opacity(value, map);
  to.setOpacity(value, map);
  from.bump(map);
  to.setBump(map);
  from.refraction(value, map);
  to.setRefraction(value, map);
  to.setTranslucence(from.translucence());
  to.setSelfIllumination(from.selfIllumination());
  to.setReflectivity(from.reflectivity());
  to.setIlluminationModel(from.illuminationModel());
  to.setChannelFlags(from.channelFlags());
  to.setMode(from.mode());
  to.setColorBleedScale(from.colorBleedScale());
  to.setIndirectBumpScale(from.indirectBumpScale());
  to.setReflectanceScale(from.reflectanceScale());
  to.setTransmittanceScale(from.transmittanceScale());
  to.setTwoSided(from.twoSided());
  to.setLuminanceMode(from.luminanceMode());
  to.setLuminance(from.luminance());
  KvGiMaterialTraits::NormalMapMethod method{};
  from.normalMap(map, method, value);
  to.setNormalMap(map, method, value);
  to.setGlobalIllumination(from.globalIllumination());
  to.setFinalGather(from.finalGather());
}

// Adds a material with these properties to the drawing, with a new name.
KvDbObjectId kvdbAddMaterial(KvDbDatabase* drawing, const KvGiMaterialTraits& traits);
