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
  virtual KvString name() const; // its key in the dictionary, or the stored name if it is in none
  // Returns eUnknownState and keeps the old name if the dictionary does not accept the new one.
  virtual KvResult setName(const KvString& name);
  virtual KvString description() const;
  virtual void setDescription(const KvString& description);

  // --- the ambient colour and six channels, each with a map. Copies of a map share one texture object, and undo does
  // not record changes of it. To change a texture, set a map with a new one.
  virtual void ambient(KvGiMaterialColor& color) const;
  virtual void setAmbient(const KvGiMaterialColor& color);
  virtual void diffuse(KvGiMaterialColor& color, KvGiMaterialMap& map) const;
  virtual void setDiffuse(const KvGiMaterialColor& color, const KvGiMaterialMap& map);
  virtual void specular(KvGiMaterialColor& color, KvGiMaterialMap& map, double& gloss) const;
  virtual void setSpecular(const KvGiMaterialColor& color, const KvGiMaterialMap& map, double gloss);
  virtual double shininess() const; // the gloss of the specular channel
  virtual void setShininess(double gloss);
  virtual void reflection(KvGiMaterialMap& map) const;
  virtual void setReflection(const KvGiMaterialMap& map);
  virtual void opacity(double& percentage, KvGiMaterialMap& map) const;
  virtual void setOpacity(double percentage, const KvGiMaterialMap& map);
  virtual void bump(KvGiMaterialMap& map) const;
  virtual void setBump(const KvGiMaterialMap& map);
  virtual void refraction(double& index, KvGiMaterialMap& map) const;
  virtual void setRefraction(double index, const KvGiMaterialMap& map);
  // Always returns the defaults. The setter has no effect, as files cannot store a normal map.
  virtual void normalMap(KvGiMaterialMap& map, KvGiMaterialTraits::NormalMapMethod& method, double& strength) const;
  virtual void setNormalMap(const KvGiMaterialMap& map, KvGiMaterialTraits::NormalMapMethod method, double strength);

  // --- shading
  virtual double translucence() const;
  virtual void setTranslucence(double value);
  virtual double selfIllumination() const;
  virtual void setSelfIllumination(double value);
  virtual double reflectivity() const;
  virtual void setReflectivity(double value);
  virtual KvGiMaterialTraits::Mode mode() const;
  virtual void setMode(KvGiMaterialTraits::Mode value);
  virtual KvGiMaterialTraits::ChannelFlags channelFlags() const;
  virtual void setChannelFlags(KvGiMaterialTraits::ChannelFlags value);
  virtual KvGiMaterialTraits::IlluminationModel illuminationModel() const;
  virtual void setIlluminationModel(KvGiMaterialTraits::IlluminationModel value);

  // --- lighting; saved in files only after one of these was set
  virtual double colorBleedScale() const;
  virtual void setColorBleedScale(double value);
  virtual double indirectBumpScale() const;
  virtual void setIndirectBumpScale(double value);
  virtual double reflectanceScale() const;
  virtual void setReflectanceScale(double value);
  virtual double transmittanceScale() const;
  virtual void setTransmittanceScale(double value);
  virtual bool twoSided() const;
  virtual void setTwoSided(bool value);
  virtual KvGiMaterialTraits::LuminanceMode luminanceMode() const;
  virtual void setLuminanceMode(KvGiMaterialTraits::LuminanceMode value);
  virtual double luminance() const;
  virtual void setLuminance(double value);
  virtual bool isAnonymous() const;
  virtual void setAnonymous(bool value);
  virtual KvGiMaterialTraits::GlobalIlluminationMode globalIllumination() const;
  virtual void setGlobalIllumination(KvGiMaterialTraits::GlobalIlluminationMode value);
  virtual KvGiMaterialTraits::FinalGatherMode finalGather() const;
  virtual void setFinalGather(KvGiMaterialTraits::FinalGatherMode value);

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
