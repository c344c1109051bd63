// KvGiMaterialTraits: the properties of a material. A material passes them to a renderer by calling the set functions
// in this order. The enumerations can have values that are not named here, since files may contain them.
#pragma once

#include "KvGiDrawableTraits.h"

// Declares an interface with no data of its own: a concrete class stores the properties and
// implements every function. Each set function has a const getter that returns the same values.
// Values that belong together travel in one call, such as the specular colour, its map and the
// gloss, and getters for more than one value or for a class object write into variables of the
// caller. Since the order of the declarations is also the order of the calls, moving or inserting
// a function changes what a receiver sees.
class KvGiMaterialColor;
class KvGiMaterialMap;

class KvGiMaterialTraits : public KvGiDrawableTraits {
public:
  KV_DECLARE_MEMBERS(KvGiMaterialTraits);

  // The properties of a material, returned by its setAttributes.
  enum SetAttributesFlags : KvUInt32 { kByBlock = 0x20000, kByLayer = 0x40000 };

  // The fixed underlying type lets any KvInt32 be cast to the enumeration and back without loss,
  // so a number with no name here survives. A switch over such a value needs a default case.
  enum Mode : KvInt32 { kDefaultMode };
  // 0x7F has seven bits, as many as there are maps below: diffuse, specular, reflection, opacity,
  // bump, refraction and normal map.
  enum ChannelFlags : KvInt32 { kNoChannels = 0, kAllChannels = 0x7F }; // a bit for each map in use
  enum IlluminationModel : KvInt32 { kDefaultIllumination };
  enum LuminanceMode : KvInt32 { kDefaultLuminance };
  enum NormalMapMethod : KvInt32 { kDefaultNormalMap };
  enum GlobalIlluminationMode : KvInt32 { kNoGlobalIllumination = 0, kFullGlobalIllumination = 3 };
  enum FinalGatherMode : KvInt32 { kNoFinalGather = 0, kFullFinalGather = 3 };

  virtual void setAmbient(const KvGiMaterialColor& color) = 0;
  virtual void ambient(KvGiMaterialColor& color) const = 0;
  virtual void setDiffuse(const KvGiMaterialColor& color, const KvGiMaterialMap& map) = 0;
  virtual void diffuse(KvGiMaterialColor& color, KvGiMaterialMap& map) const = 0;
  virtual void setSpecular(const KvGiMaterialColor& color, const KvGiMaterialMap& map, double gloss) = 0;
  virtual void specular(KvGiMaterialColor& color, KvGiMaterialMap& map, double& gloss) const = 0;
  virtual void setReflection(const KvGiMaterialMap& map) = 0;
  virtual void reflection(KvGiMaterialMap& map) const = 0;
  virtual void setOpacity(double percentage, const KvGiMaterialMap& map) = 0;
  virtual void opacity(double& percentage, KvGiMaterialMap& map) const = 0;
  virtual void setBump(const KvGiMaterialMap& map) = 0;
  virtual void bump(KvGiMaterialMap& map) const = 0;
  virtual void setRefraction(double index, const KvGiMaterialMap& map) = 0;
  virtual void refraction(double& index, KvGiMaterialMap& map) const = 0;
  virtual void setTranslucence(double value) = 0;
  virtual double translucence() const = 0;
  virtual void setSelfIllumination(double value) = 0;
  virtual double selfIllumination() const = 0;
  virtual void setReflectivity(double value) = 0;
  virtual double reflectivity() const = 0;
  virtual void setIlluminationModel(IlluminationModel value) = 0;
  virtual IlluminationModel illuminationModel() const = 0;
  // The flags come after the maps from diffuse to refraction, but before the normal map. A
  // receiver that wants to skip unused maps must therefore keep those it has been given until this
  // call.
  virtual void setChannelFlags(ChannelFlags value) = 0;
  virtual ChannelFlags channelFlags() const = 0;
  virtual void setMode(Mode value) = 0;
  virtual Mode mode() const = 0;
  virtual void setColorBleedScale(double value) = 0;
  virtual double colorBleedScale() const = 0;
  virtual void setIndirectBumpScale(double value) = 0;
  virtual double indirectBumpScale() const = 0;
  virtual void setReflectanceScale(double value) = 0;
  virtual double reflectanceScale() const = 0;
  virtual void setTransmittanceScale(double value) = 0;
  virtual double transmittanceScale() const = 0;
  virtual void setTwoSided(bool value) = 0;
  virtual bool twoSided() const = 0;
  virtual void setLuminanceMode(LuminanceMode value) = 0;
  virtual LuminanceMode luminanceMode() const = 0;
  virtual void setLuminance(double value) = 0;
  virtual double luminance() const = 0;
  virtual void setNormalMap(const KvGiMaterialMap& map, NormalMapMethod method, double strength) = 0;
  virtual void normalMap(KvGiMaterialMap& map, NormalMapMethod& method, double& strength) const = 0;
  virtual void setGlobalIllumination(GlobalIlluminationMode value) = 0;
  virtual GlobalIlluminationMode globalIllumination() const = 0;
  virtual void setFinalGather(FinalGatherMode value) = 0;
  virtual FinalGatherMode finalGather() const = 0;
  virtual void setMaterialFactor(double value) = 0;
  virtual double materialFactor() const = 0;
};
