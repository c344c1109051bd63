/*
 * Gives access to the properties of a material, which are stored in its implementation object.
 * Getters reach it through reading() and setters through writing(). The maps are in one array with
 * the channel as index, while colors and numbers have fields of their own. Two groups need more
 * than a plain copy: the name, which is also the key of the material in its dictionary, and the
 * lighting, where each setter also marks the group as set. The DWG functions file the same fields,
 * so a new field must be added there as well.
 */
#include "DbMaterial.h"

#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbMaterialImpl.h"

KV_DB_DEFINE_OBJECT(KvDbMaterial, KvDbObject);

// --- general properties

KvString KvDbMaterial::name() const {
  // The key in the owning dictionary wins over the stored name. With the key "Oak" and the stored
  // name "Pine" the result is "Oak". The stored name is used if the owner is not a dictionary or
  // has no entry for this material.
  const KvDbDictionaryPtr owner = KvDbDictionary::cast(ownerId().openObject());
  const KvString key = owner.isNull() ? KvString() : owner->nameAt(objectId());
  return key.isEmpty() ? reading<Impl>(this)->m_name : key;
}

// Changes the dictionary key and the stored name together. The order matters: all tests come
// first, then the material is prepared for writing, then the entry is renamed, and the field is
// set last. If a step fails, the later ones are not reached, so the field does not get a name that
// the dictionary refused.
KvResult KvDbMaterial::setName(const KvString& name) {
  // Checks the access before anything is looked up. The material is prepared for the change only
  // by writing() below, when the name is known to be usable.
  assertWriteEnabled(false, false);
  const KvDbDictionaryPtr owner = KvDbDictionary::cast(ownerId().openObject());
  const KvString key = owner.isNull() ? KvString() : owner->nameAt(objectId());
  // False if the material has no entry in a dictionary, or if the entry already has this name.
  // Then only the stored name is set, and neither the test for an empty name nor the one for a
  // duplicate applies.
  const bool isRenamed = !key.isEmpty() && key != name;
  if (isRenamed) {
    const KvDbObjectId holder = owner->getAt(name);
    // The new name may lead to this same material, for example if only the case of letters
    // changes, from "Oak" to "OAK", and the lookup ignores case. That is no conflict. An entry of
    // another object is one.
    const bool isFree = !name.isEmpty() && (holder.isNull() || holder == objectId());
    // The dictionary was opened for read and must be upgraded to rename an entry. `||` skips the
    // upgrade if the name is refused. Both failures return the same code.
    if (!isFree || owner->upgradeOpen() != eOk) return eUnknownState;
  }
  Impl* impl = writing<Impl>(this); // any error of a reactor is thrown here, before the entry is renamed
  if (isRenamed && !owner->setName(key, name)) return eUnknownState;
  impl->m_name = name;
  return eOk;
}

KvString KvDbMaterial::description() const { return reading<Impl>(this)->m_description; }
void KvDbMaterial::setDescription(const KvString& description) { writing<Impl>(this)->m_description = description; }

KvResult KvDbMaterial::subErase(bool erasing) {
  // The current material of the drawing cannot be erased. isDBRO() is tested before database() is
  // used, because a material outside a drawing has no drawing to ask. Unerasing and undo are let
  // through.
  if (erasing && isDBRO() && !isUndoing() && objectId() == database()->getCMATERIAL()) return eCannotBeErased;
  return KvDbObject::subErase(erasing);
}

// --- channels

void KvDbMaterial::ambient(KvGiMaterialColor& color) const { color = reading<Impl>(this)->m_ambient; }
// This channel has a color but no map, so it has no index in `m_maps`.
void KvDbMaterial::setAmbient(const KvGiMaterialColor& color) { writing<Impl>(this)->m_ambient = color; }

void KvDbMaterial::diffuse(KvGiMaterialColor& color, KvGiMaterialMap& map) const {
  const Impl* impl = reading<Impl>(this);
  color = impl->m_diffuse;
  map = impl->m_maps[Impl::kDiffuse];
}
// Color and map are replaced together. To change one of them, get both with diffuse() first and
// pass the other one back.
void KvDbMaterial::setDiffuse(const KvGiMaterialColor& color, const KvGiMaterialMap& map) {
  Impl* impl = writing<Impl>(this);
  impl->m_diffuse = color;
  impl->m_maps[Impl::kDiffuse] = map;
}

// The gloss returned here is the same field that shininess() returns.
void KvDbMaterial::specular(KvGiMaterialColor& color, KvGiMaterialMap& map, double& gloss) const {
  const Impl* impl = reading<Impl>(this);
  color = impl->m_specular;
  map = impl->m_maps[Impl::kSpecular];
  gloss = impl->m_gloss;
}
void KvDbMaterial::setSpecular(const KvGiMaterialColor& color, const KvGiMaterialMap& map, double gloss) {
  Impl* impl = writing<Impl>(this);
  impl->m_specular = color;
  impl->m_maps[Impl::kSpecular] = map;
  impl->m_gloss = gloss;
}
double KvDbMaterial::shininess() const { return reading<Impl>(this)->m_gloss; }
// Shares its field with the specular channel: after setShininess(0.8), specular() returns a gloss
// of 0.8, and a later setSpecular() overwrites it.
void KvDbMaterial::setShininess(double gloss) { writing<Impl>(this)->m_gloss = gloss; }

// The channel consists of the map alone. The reflectivity is a separate number with its own
// functions below.
void KvDbMaterial::reflection(KvGiMaterialMap& map) const { map = reading<Impl>(this)->m_maps[Impl::kReflection]; }
void KvDbMaterial::setReflection(const KvGiMaterialMap& map) { writing<Impl>(this)->m_maps[Impl::kReflection] = map; }

void KvDbMaterial::opacity(double& percentage, KvGiMaterialMap& map) const {
  const Impl* impl = reading<Impl>(this);
  percentage = impl->m_opacity;
  map = impl->m_maps[Impl::kOpacity];
}
// The number is stored as it is passed, without a change of scale or range, and opacity() returns
// it unchanged.
void KvDbMaterial::setOpacity(double percentage, const KvGiMaterialMap& map) {
  Impl* impl = writing<Impl>(this);
  impl->m_opacity = percentage;
  impl->m_maps[Impl::kOpacity] = map;
}

void KvDbMaterial::bump(KvGiMaterialMap& map) const { map = reading<Impl>(this)->m_maps[Impl::kBump]; }
void KvDbMaterial::setBump(const KvGiMaterialMap& map) { writing<Impl>(this)->m_maps[Impl::kBump] = map; }

void KvDbMaterial::refraction(double& index, KvGiMaterialMap& map) const {
  const Impl* impl = reading<Impl>(this);
  index = impl->m_refractionIndex;
  map = impl->m_maps[Impl::kRefraction];
}
void KvDbMaterial::setRefraction(double index, const KvGiMaterialMap& map) {
  Impl* impl = writing<Impl>(this);
  impl->m_refractionIndex = index;
  impl->m_maps[Impl::kRefraction] = map;
}

void KvDbMaterial::normalMap(KvGiMaterialMap& map, KvGiMaterialTraits::NormalMapMethod& method,
                             double& strength) const {
  // A material stores no normal map. After the usual check of access the caller gets fixed values:
  // an empty map, the default method and strength 1.
  assertReadEnabled();
  map = KvGiMaterialMap();
  method = KvGiMaterialTraits::kDefaultNormalMap;
  strength = 1;
}
void KvDbMaterial::setNormalMap(const KvGiMaterialMap&, KvGiMaterialTraits::NormalMapMethod, double) {
  assertWriteEnabled();
}

// --- shading

double KvDbMaterial::translucence() const { return reading<Impl>(this)->m_translucence; }
// The values of this group are filed only for versions after vAC18. In older ones they are left
// out, and reading leaves them as they were in the object.
void KvDbMaterial::setTranslucence(double value) { writing<Impl>(this)->m_translucence = value; }
double KvDbMaterial::selfIllumination() const { return reading<Impl>(this)->m_selfIllumination; }
void KvDbMaterial::setSelfIllumination(double value) { writing<Impl>(this)->m_selfIllumination = value; }
double KvDbMaterial::reflectivity() const { return reading<Impl>(this)->m_reflectivity; }
void KvDbMaterial::setReflectivity(double value) { writing<Impl>(this)->m_reflectivity = value; }
KvGiMaterialTraits::Mode KvDbMaterial::mode() const { return reading<Impl>(this)->m_mode; }
void KvDbMaterial::setMode(KvGiMaterialTraits::Mode value) { writing<Impl>(this)->m_mode = value; }
// The setters of the channels do not touch these flags, so setting a map and setting its flag are
// separate calls.
KvGiMaterialTraits::ChannelFlags KvDbMaterial::channelFlags() const { return reading<Impl>(this)->m_channelFlags; }
void KvDbMaterial::setChannelFlags(KvGiMaterialTraits::ChannelFlags value) {
  writing<Impl>(this)->m_channelFlags = value;
}
KvGiMaterialTraits::IlluminationModel KvDbMaterial::illuminationModel() const {
  return reading<Impl>(this)->m_illuminationModel;
}
void KvDbMaterial::setIlluminationModel(KvGiMaterialTraits::IlluminationModel value) {
  writing<Impl>(this)->m_illuminationModel = value;
}

// --- lighting

namespace {
// Does not look at `isSet`, so the getters below return what the structure holds even if no
// lighting was ever set.
const KvMaterialLighting& lightingOf(const KvDbMaterial* material) {
  return reading<KvDbMaterialImpl>(material)->m_lighting;
}
// For setters only: any call marks the lighting as set, even if the value assigned next equals the
// old one. The reference points into the implementation object, so use it at once and do not keep
// it.
KvMaterialLighting& relighting(KvDbMaterial* material) {
  KvMaterialLighting& lighting = writing<KvDbMaterialImpl>(material)->m_lighting;
  lighting.isSet = true;
  return lighting;
}
} // namespace

double KvDbMaterial::colorBleedScale() const { return lightingOf(this).colorBleedScale; }
void KvDbMaterial::setColorBleedScale(double value) { relighting(this).colorBleedScale = value; }
double KvDbMaterial::indirectBumpScale() const { return lightingOf(this).indirectBumpScale; }
void KvDbMaterial::setIndirectBumpScale(double value) { relighting(this).indirectBumpScale = value; }
double KvDbMaterial::reflectanceScale() const { return lightingOf(this).reflectanceScale; }
void KvDbMaterial::setReflectanceScale(double value) { relighting(this).reflectanceScale = value; }
double KvDbMaterial::transmittanceScale() const { return lightingOf(this).transmittanceScale; }
void KvDbMaterial::setTransmittanceScale(double value) { relighting(this).transmittanceScale = value; }
bool KvDbMaterial::twoSided() const { return lightingOf(this).twoSided; }
void KvDbMaterial::setTwoSided(bool value) { relighting(this).twoSided = value; }
// The mode and the luminance are independent here: changing one does not convert or reset the
// other.
KvGiMaterialTraits::LuminanceMode KvDbMaterial::luminanceMode() const { return lightingOf(this).luminanceMode; }
void KvDbMaterial::setLuminanceMode(KvGiMaterialTraits::LuminanceMode value) { relighting(this).luminanceMode = value; }
double KvDbMaterial::luminance() const { return lightingOf(this).luminance; }
void KvDbMaterial::setLuminance(double value) { relighting(this).luminance = value; }
bool KvDbMaterial::isAnonymous() const { return lightingOf(this).isAnonymous; }
// This flag is part of the lighting too, so setting it to either value marks the whole group as
// set.
void KvDbMaterial::setAnonymous(bool value) { relighting(this).isAnonymous = value; }
KvGiMaterialTraits::GlobalIlluminationMode KvDbMaterial::globalIllumination() const {
  return lightingOf(this).globalIllumination;
}
void KvDbMaterial::setGlobalIllumination(KvGiMaterialTraits::GlobalIlluminationMode value) {
  relighting(this).globalIllumination = value;
}
KvGiMaterialTraits::FinalGatherMode KvDbMaterial::finalGather() const { return lightingOf(this).finalGather; }
// Like the rest of the group, this value is passed by dwgOutFields() only to filers that are not
// files.
void KvDbMaterial::setFinalGather(KvGiMaterialTraits::FinalGatherMode value) { relighting(this).finalGather = value; }
