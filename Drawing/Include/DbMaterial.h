// KvDbMaterial: the look of a surface, which layers, entities and CMATERIAL name. A material is an entry of the
// drawing's dictionary of materials, whose key is its name; every drawing has "ByLayer", "ByBlock" and "Global".
//
//   KvGiMaterialMap image;
//   image.setSourceFileName(L"bricks.png");
//   KvDbMaterialPtr brick = KvDbMaterial::createObject();
//   brick->setDiffuse(KvGiMaterialColor(), image);
//   KvDbDictionaryPtr materials = drawing->getMaterialDictionaryId(true).safeOpenObject(KvDb::kForWrite);
//   layer->setMaterialId(materials->setAt(L"Brick", brick));
//
// No setter checks the range of a value. The current material cannot be erased (eCannotBeErased).
#pragma once

#include "DbObject.h"
#include "Gi/KvGiMaterial.h"
#include "Gi/KvGiMaterialTraits.h"
#include "KvSharedPtr.h"

class KvMaterialFBXAssetXData;

class KvDbMaterial : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbMaterial, KvDbMaterialImpl);

  // --- what it is
  KvString name() const;                  // its key; outside a dictionary the name that it was given
  KvResult setName(const KvString& name); // eUnknownState, and the name stays, when its dictionary refuses
  KvString description() const;
  void setDescription(const KvString& description);

  // --- the ambient colour and six channels, each with a map. Copies of a map share its texture, and undo does not see
  // a change of that: set a map with a new one.
  void ambient(KvGiMaterialColor& color) const;
  void setAmbient(const KvGiMaterialColor& color);
  void diffuse(KvGiMaterialColor& color, KvGiMaterialMap& map) const;
  void setDiffuse(const KvGiMaterialColor& color, const KvGiMaterialMap& map);
  void specular(KvGiMaterialColor& color, KvGiMaterialMap& map, double& gloss) const;
  void setSpecular(const KvGiMaterialColor& color, const KvGiMaterialMap& map, double gloss);
  double shininess() const; // the gloss alone
  void setShininess(double gloss);
  void reflection(KvGiMaterialMap& map) const;
  void setReflection(const KvGiMaterialMap& map);
  void opacity(double& percentage, KvGiMaterialMap& map) const;
  void setOpacity(double percentage, const KvGiMaterialMap& map);
  void bump(KvGiMaterialMap& map) const;
  void setBump(const KvGiMaterialMap& map);
  void refraction(double& index, KvGiMaterialMap& map) const;
  void setRefraction(double index, const KvGiMaterialMap& map);
  // Always the defaults: no file has a place for a normal map, so the setter stores nothing.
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

  // --- lighting; files hold these only once one of them was set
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

  // The asset data in its extension dictionary (see KvGiAsset). The argument changes only on eOk. eInvalidXrefId: there
  // is no such dictionary; eNotThatKindOfClass: it is none; eNullObjectId: it has no data; eWrongType: they are no
  // xrecord; eBadAssetData: they have a foreign item; eIncompleteAssetData: they name no asset.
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

// Both add the default materials that the drawing lacks, and their dictionary if need be.
void kvdbCreateDefMaterials(KvDbDatabase* database); // grey ones; "ByLayer" becomes the current material
void kvdbVerifyDefMaterials(KvDbDatabase* database); // black ones; "ByLayer" becomes current only where none is
