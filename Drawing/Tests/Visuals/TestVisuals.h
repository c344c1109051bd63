// A visual style and a material without any default value.
#pragma once

#include "CmColor.h"
#include "DbDictionary.h"
#include "DbMaterial.h"
#include "DbVisualStyle.h"
#include "DbXrecord.h"
#include "SaveAndLoad.h"
#include "TestDrawing.h"

using namespace KvGiVisualStyleProperties;
using Operation = KvGiVisualStyle::Operation;

// Fixture for the style and material tests. The add functions put their object into the drawing's
// dictionary under a new name and return it, so that tests can change it further or send it
// through a filer. The static helpers turn dictionaries, groups and records into plain text or
// lists that can be compared in one expectation.
class TestVisuals : public TestDrawing {
protected:
  KvDbDictionaryPtr styles() { return openAs<KvDbDictionary>(database->getVisualStyleDictionaryId(true)); }
  KvDbDictionaryPtr materials() { return openAs<KvDbDictionary>(database->getMaterialDictionaryId(true)); }
  // The counter belongs to the fixture object, so names start at "Mine 1" in each test and do not
  // repeat within it.
  KvString newName() { return KvString().format(L"Mine %d", ++m_numNames); }

  static std::string namesIn(const KvDbObjectId& dictionary) {
    std::string names;
    const KvDbDictionaryPtr entries = dictionary.openObject();
    // An id that opens nothing gives an empty string, the same as an empty dictionary.
    if (entries.isNull()) return names;
    for (KvDbDictionaryIterator& entry : *entries) names += (names.empty() ? "" : ",") + entry.name().toUtf8();
    return names;
  }

  // The groups of the object's own subclass.
  static std::string groupsOf(const KvDbObject* object, KvDb::DwgVersion version,
                              KvDbFiler::FilerType type = KvDbFiler::kFileFiler) {
    KvStaticRxObject<RecordingDxfFiler> filer;
    filer.tape.version = version;
    filer.tape.type = type;
    object->dxfOutFields(&filer);
    // Groups ahead of the first subclass marker are dropped. An object that writes no marker makes
    // substr() throw, as find() then returns npos.
    return filer.tape.text().substr(filer.tape.text().find("100:"));
  }

  using Items = std::vector<std::pair<int, std::any>>;
  static KvResult readGroups(KvDbObject* object, KvDb::DwgVersion version, const Items& items,
                             KvDbFiler::FilerType type = KvDbFiler::kFileFiler) {
    KvStaticRxObject<RecordingDxfFiler> filer;
    filer.tape.version = version;
    filer.tape.type = type;
    // The marker has to be the first item on the tape, ahead of the groups under test, since
    // dxfInFields() reads the same tape from its start.
    filer.wrSubclassMarker(object->isA()->name());
    for (const auto& [code, value] : items) filer.tape.put(code, value);
    return object->dxfInFields(&filer);
  }

  static KvDbXrecordPtr recordOf(KvDbObject* object, const KvChar* key) {
    return KvDbXrecord::open(object, key, KvDb::kForRead);
  }
  static std::vector<int> codesIn(KvDbObject* object, const KvChar* key) {
    std::vector<int> codes;
    // The record must exist, because it is iterated without a check.
    const KvDbXrecordPtr record = recordOf(object, key);
    for (KvDbXrecordIterator& item : *record) codes.push_back(item.curRestype());
    return codes;
  }

  KvDbVisualStylePtr addOddStyle() {
    const KvDbVisualStylePtr style = KvDbVisualStyle::createObject();
    style->setDescription(L"odd");
    style->setInternalUseOnly(true);
    // The type has to be set before the loop, since setting it configures traits and would
    // overwrite odd values.
    style->setType(KvGiVisualStyle::kSketchy);
    for (KvInt32 i = 0; i < kPropertyCount; ++i) {
      const KvSmartPtr<KvGiVariant> value = style->trait(Property(i));
      // Red holds the index, so that a color read into the wrong trait is noticed: trait 9 gets
      // (9, 2, 3). Trait 44 gets a color index, to cover the other form of color.
      KvCmEntityColor color(KvUInt8(i), 2, 3);
      if (i == kProperty44) color.setColorIndex(44);
      switch (value->type()) {
      // Each value is derived from the trait's own type, since setTrait() refuses any other. A
      // boolean is inverted, as it has just one value that is not the default.
      case KvGiVariant::kBoolean: value->set(!value->asBoolean()); break;
      case KvGiVariant::kInt: value->set(100 + i); break;
      case KvGiVariant::kDouble: value->set(i + 0.75); break;
      case KvGiVariant::kColor: value->set(color); break;
      default: value->set(KvString(L"pencil.tif"));
      }
      // The operations run from -2 for trait 0 to -59 for trait 57. They are all different and
      // stay clear of -1, which stands for an unknown trait, and of the defaults 0 and 1.
      style->setTrait(Property(i), value, Operation(-2 - i));
    }
    styles()->setAt(newName(), style);
    return style;
  }

  static KvSmartPtr<KvGiVariant> variant(const KvGiVariant::Value& value) {
    const KvSmartPtr<KvGiVariant> made = KvGiVariant::createObject();
    made->setValue(value);
    return made;
  }
  // Builds a table that holds an integer, a double, a string and a nested table with a boolean and
  // a color, so a filer has to handle nesting as well as the value types.
  static KvSmartPtr<KvGiGenericTexture> generic(KvInt32 number) {
    const KvSmartPtr<KvGiVariant> table = variant({}), inner = variant({});
    inner->setElem(L"on", variant(true));
    inner->setElem(L"tint", variant(KvCmEntityColor(1, 2, 3)));
    table->setElem(L"number", variant(number));
    table->setElem(L"inner", inner);
    table->setElem(L"size", variant(2.5));
    table->setElem(L"kind", variant(KvString(L"checks")));
    const KvSmartPtr<KvGiGenericTexture> texture = KvGiGenericTexture::createObject();
    texture->setDefinition(table);
    return texture;
  }
  template<class Texture> static KvSmartPtr<KvGiMaterialTexture> twoColor(double seed) { // some values are 0
    const KvSmartPtr<Texture> texture = Texture::createObject();
    texture->setColor(0, {KvGiMaterialColor::kOverride, 0, {9, 8, 7}});
    texture->setColor(1, {KvGiMaterialColor::kInherit, seed, {}});
    // Real 0 is skipped and keeps its initial value. The others follow the seed: with seed 2, real
    // 1 becomes 3 and real 2 becomes 4.
    for (int i = 1; i < texture->numReals(); ++i) texture->setReal(i, seed + i);
    return texture;
  }
  // The seed makes the maps of one material differ, so that swapped channels show. Seed 1 gives
  // blend factor 0.125, projection 2, U tiling 1 and V tiling 2; dividing by 8 keeps the fractions
  // exact in binary.
  static KvGiMaterialMap mapOf(const KvSmartPtr<KvGiMaterialTexture>& texture, int seed = 1) {
    KvGiMaterialMap map;
    map.setSource(KvGiMaterialMap::kProcedural);
    map.setTexture(texture);
    map.setBlendFactor(seed / 8.);
    map.mapper().setProjection(KvGiMapper::Projection(seed + 1));
    map.mapper().setUTiling(KvGiMapper::Tiling(seed));
    map.mapper().setVTiling(KvGiMapper::Tiling(seed + 1));
    map.mapper().setAutoTransform(KvGiMapper::kModel);
    map.mapper().setTransform(KvGeMatrix3d::translation({1, 2, double(seed)}));
    return map;
  }

  KvDbMaterialPtr addMaterial() {
    const KvDbMaterialPtr material = KvDbMaterial::createObject();
    // The name must be set first, because it also serves as the key in the dictionary.
    EXPECT_EQ(material->setName(newName()), eOk);
    materials()->setAt(material->name(), material);
    return material;
  }
  KvDbMaterialPtr addOddMaterial() {
    using Traits = KvGiMaterialTraits;
    const KvDbMaterialPtr material = addMaterial();
    KvGiMaterialMap image = mapOf(nullptr, 6);
    // mapOf() has made the source procedural, so it is changed here to cover a map that comes from
    // a file and has no texture.
    image.setSource(KvGiMaterialMap::kFile);
    image.setSourceFileName(L"water.png");
    material->setDescription(L"odd");
    material->setAmbient({KvGiMaterialColor::kOverride, 0.1, {1, 1, 1}});
    material->setDiffuse({KvGiMaterialColor::kOverride, 0.2, {2, 2, 2}}, mapOf(twoColor<KvGiMarbleTexture>(1), 1));
    material->setSpecular({KvGiMaterialColor::kOverride, 0.3, {3, 3, 3}}, mapOf(twoColor<KvGiWoodTexture>(2), 2), 0.9);
    material->setReflection(mapOf(generic(-5), 3));
    material->setOpacity(0.4, mapOf(twoColor<KvGiMarbleTexture>(4), 4));
    material->setBump(mapOf(generic(7), 5));
    material->setRefraction(1.33, image);
    material->setTranslucence(11);
    material->setSelfIllumination(12);
    material->setReflectivity(13);
    // The enumerations get running numbers by cast, different from one another, so that two fields
    // read in the wrong order cannot go unnoticed.
    material->setIlluminationModel(Traits::IlluminationModel(14));
    material->setChannelFlags(Traits::kNoChannels);
    material->setMode(Traits::Mode(15));
    material->setColorBleedScale(21);
    material->setIndirectBumpScale(22);
    material->setReflectanceScale(23);
    material->setTransmittanceScale(24);
    material->setTwoSided(false);
    material->setLuminanceMode(Traits::LuminanceMode(25));
    material->setLuminance(26);
    material->setAnonymous(true);
    material->setGlobalIllumination(Traits::GlobalIlluminationMode(27));
    material->setFinalGather(Traits::FinalGatherMode(28));
    return material;
  }

private:
  int m_numNames = 0;
};
