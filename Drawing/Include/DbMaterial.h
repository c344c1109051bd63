// KvDbMaterial: the appearance of a surface. Layers, entities and the variable CMATERIAL refer to materials. Materials
// are stored in the drawing's material dictionary, with their names as keys. Every drawing has "ByLayer", "ByBlock" and
// "Global".
//
//   KvGiMaterialMap image;
//   image.setSourceFileName(L"bricks.png");
//   KvDbMaterialPtr brick = KvDbMaterial::createObject();
//   brick->setDiffuse(KvGiMaterialColor(), image);
//   KvDbDictionaryPtr materials = drawing->getMaterialDictionaryId(true).safeOpenObject(KvDb::kForWrite);
//   layer->setMaterialId(materials->setAt(L"Brick", brick));
//
// The setters do not check the range of values. The current material cannot be erased (eCannotBeErased).
#pragma once

#include "DbObject.h"
#include "Gi/KvGiMaterial.h"
#include "Gi/KvGiMaterialTraits.h"
#include "KvSharedPtr.h"

class KvMaterialFBXAssetXData;

class KvDbMaterial : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbMaterial, KvDbMaterialImpl);

  // --- name and description
  KvString name() const; // its key in the dictionary, or the stored name if it is in none
  // Returns eUnknownState and keeps the old name if the dictionary does not accept the new one.
  KvResult setName(const KvString& name);
  KvString description() const;
  void setDescription(const KvString& description);

  // --- the ambient colour and six channels, each with a map. Copies of a map share one texture object, and undo does
  // not record changes of it. To change a texture, set a map with a new one.
  void ambient(KvGiMaterialColor& color) const;
  void setAmbient(const KvGiMaterialColor& color);
  void diffuse(KvGiMaterialColor& color, KvGiMaterialMap& map) const;
  void setDiffuse(const KvGiMaterialColor& color, const KvGiMaterialMap& map);
  void specular(KvGiMaterialColor& color, KvGiMaterialMap& map, double& gloss) const;
  void setSpecular(const KvGiMaterialColor& color, const KvGiMaterialMap& map, double gloss);
  double shininess() const; // the gloss of the specular channel
  void setShininess(double gloss);
  void reflection(KvGiMaterialMap& map) const;
  void setReflection(const KvGiMaterialMap& map);
  void opacity(double& percentage, KvGiMaterialMap& map) const;
  void setOpacity(double percentage, const KvGiMaterialMap& map);
  void bump(KvGiMaterialMap& map) const;
  void setBump(const KvGiMaterialMap& map);
  void refraction(double& index, KvGiMaterialMap& map) const;
  void setRefraction(double index, const KvGiMaterialMap& map);
  // Always returns the defaults. The setter has no effect, as files cannot store a normal map.
  void normalMap(KvGiMaterialMap& map, KvGiMaterialTraits::NormalMapMethod& method, double& strength) const;
  void setNormalMap(const KvGiMaterialMap& map, KvGiMaterialTraits::NormalMapMethod method, double strength);

  // --- shading
  double translucence() const;
  void setTranslucence(double value);
  double selfIllumination() const;
  void setSelfIllumination(double value);
  double reflectivity() const;
  void setReflectivity(double value);
  KvGiMaterialTraits::Mode mode() const;
  void setMode(KvGiMaterialTraits::Mode value);
  KvGiMaterialTraits::ChannelFlags channelFlags() const;
  void setChannelFlags(KvGiMaterialTraits::ChannelFlags value);
  KvGiMaterialTraits::IlluminationModel illuminationModel() const;
  void setIlluminationModel(KvGiMaterialTraits::IlluminationModel value);

  // --- lighting; saved in files only after one of these was set
  double colorBleedScale() const;
  void setColorBleedScale(double value);
  double indirectBumpScale() const;
  void setIndirectBumpScale(double value);
  double reflectanceScale() const;
  void setReflectanceScale(double value);
  double transmittanceScale() const;
  void setTransmittanceScale(double value);
  bool twoSided() const;
  void setTwoSided(bool value);
  KvGiMaterialTraits::LuminanceMode luminanceMode() const;
  void setLuminanceMode(KvGiMaterialTraits::LuminanceMode value);
  double luminance() const;
  void setLuminance(double value);
  bool isAnonymous() const;
  void setAnonymous(bool value);
  KvGiMaterialTraits::GlobalIlluminationMode globalIllumination() const;
  void setGlobalIllumination(KvGiMaterialTraits::GlobalIlluminationMode value);
  KvGiMaterialTraits::FinalGatherMode finalGather() const;
  void setFinalGather(KvGiMaterialTraits::FinalGatherMode value);

  // Gets the asset data from the extension dictionary (see KvGiAsset). `data` changes only if the result is eOk.
  // Returns:
  //   eInvalidXrefId        there is no extension dictionary
  //   eNotThatKindOfClass   the extension dictionary is not a dictionary
  //   eNullObjectId         there are no asset data
  //   eWrongType            the asset data are not in an xrecord
  //   eBadAssetData         the xrecord has invalid items
  //   eIncompleteAssetData  the xrecord does not name an asset
  KvResult getFbx(KvSharedPtr<KvMaterialFBXAssetXData>& data) const;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  KvResult subErase(bool erasing) override;
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
};
using KvDbMaterialPtr = KvSmartPtr<KvDbMaterial>;

// Create the default materials that are missing, and their dictionary if necessary. "ByLayer" becomes the current
// material if there is none.
void kvdbCreateDefMaterials(KvDbDatabase* database); // in grey
void kvdbVerifyDefMaterials(KvDbDatabase* database); // in black
