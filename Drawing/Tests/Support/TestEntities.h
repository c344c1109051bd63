// An entity class as an application would define it, and a drawing with all objects to which entities can refer.
#pragma once

#include "DbColor.h"
#include "DbDictionary.h"
#include "DbDwgFiler.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTableRecord.h"
#include "DbMaterial.h"
#include "DbPlaceHolder.h"
#include "DbVisualStyle.h"
#include "Entities/DbEntityImpl.h"
#include "Ge/KvGeExtents3d.h"
#include "Gi/KvGiMapper.h"
#include "Gi/KvGiWorldDraw.h"
#include "TestDrawing.h"
#include "Variables/DbDrawingSettings.h"

// Defines an entity made of two end points that are filed, drawn and transformed, and a fixture
// that registers this class for as long as its drawing exists. The fixture also creates the layer,
// linetype, styles and other objects that entity properties can refer to. Tests typically give one
// entity unusual values with setNonDefaultProperties(), copy or file it, and expect differences()
// between the two to be empty.
class Wire : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(Wire);
  KvGePoint3d ends[2] = {{0, 0, 0}, {4, 3, 0}};

  void dwgOutFields(KvDbDwgFiler* filer) const override {
    KvDbEntity::dwgOutFields(filer);
    for (const KvGePoint3d& end : ends) filer->wrPoint3d(end);
  }
  // Must read in the order in which dwgOutFields() writes: the data of the base class, then both
  // points. The result is that of the base class.
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    const KvResult result = KvDbEntity::dwgInFields(filer);
    for (KvGePoint3d& end : ends) end = filer->rdPoint3d();
    return result;
  }

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override {
    draw->geometry().polyline(2, ends);
    return true;
  }
  KvResult subTransformBy(const KvGeMatrix3d& matrix) override {
    // Comes before the points change, as in every method that modifies an object.
    assertWriteEnabled();
    for (KvGePoint3d& end : ends) end.transformBy(matrix);
    return eOk;
  }
};
using WirePtr = KvSmartPtr<Wire>;

class Entities : public TestDrawing {
protected:
  // The class must be registered before the first Wire is created.
  Entities() {
    Wire::rxInit();
    walls = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls");
    dashed = addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Dashed");
  }
  // The database may still contain wires, so it is released before their class is unregistered.
  // Left to the base class, the release would come after this body, and thus too late.
  ~Entities() override {
    database.release();
    Wire::rxUninit();
  }

  // The entity belongs to the database but is not appended to a block, and setDatabaseDefaults()
  // is not called for it. It is returned open, so that a test can set properties at once.
  template<class T = Wire> KvSmartPtr<T> add() {
    const KvSmartPtr<T> entity = T::createObject();
    database->addKvDbObject(entity);
    return entity;
  }
  // Supplies an id where a test needs a valid object to refer to. Each call creates another
  // object, so two results are never equal.
  template<class T = KvDbPlaceHolder> KvDbObjectId something() { return database->addKvDbObject(T::createObject()); }
  void useNamedPlotStyles() { KvDbDrawingSettings::of(database).setPSTYLEMODE(false); }
  static KvDbEntityImpl* record(const KvDbEntity* entity) { return implOf<KvDbEntityImpl>(entity); }

  static KvCmColor rgb(KvUInt8 red, KvUInt8 green, KvUInt8 blue, const KvChar* name = L"") {
    KvCmColor color;
    color.setRGB(red, green, blue);
    color.setNames(name, L"Paints");
    return color;
  }
  static KvCmTransparency alpha(KvUInt8 value) {
    KvCmTransparency transparency;
    transparency.setAlpha(value);
    return transparency;
  }
  static KvGiMapper mapper() {
    KvGiMapper made;
    made.setProjection(KvGiMapper::kSphere);
    made.setVTiling(KvGiMapper::kMirror);
    // The scaling is applied first, then the translation: (1, 1, 1) becomes (2, 2, 2) and then (3,
    // 4, 5). In the opposite order it would become (4, 6, 8).
    made.transform() = KvGeMatrix3d::translation({1, 2, 3}) * KvGeMatrix3d::scaling(2.0);
    return made;
  }

  // Sets every property to a value that differs from that of a new entity.
  void setNonDefaultProperties(KvDbEntity* entity) {
    // Has to precede setPlotStyleName() below, because entities can have a named plot style only
    // in this mode. Note that it changes the whole drawing, not just this entity.
    useNamedPlotStyles();
    EXPECT_EQ(entity->setLayer(walls), eOk);
    EXPECT_EQ(entity->setLinetype(dashed), eOk);
    EXPECT_EQ(entity->setLinetypeScale(2.5), eOk);
    EXPECT_EQ(entity->setLineWeight(KvDb::LineWeight(35)), eOk);
    EXPECT_EQ(entity->setColor(rgb(250, 10, 10, L"Brick")), eOk);
    EXPECT_EQ(entity->setTransparency(alpha(100)), eOk);
    EXPECT_EQ(entity->setPlotStyleName(L"Bold"), eOk);
    EXPECT_EQ(entity->setMaterial(something<KvDbMaterial>()), eOk);
    entity->setCastShadows(false);
    EXPECT_EQ(entity->setVisibility(KvDb::kInvisible), eOk);
    // Covers the full, face and edge styles. Each gets an object of its own, so that differences()
    // also notices if two of them are exchanged.
    for (int type = 0; type < 3; ++type)
      EXPECT_EQ(entity->setVisualStyle(something<KvDbVisualStyle>(), KvDbEntity::VisualStyleType(type)), eOk);
  }

  // Returns the names of the properties that differ.
  static std::string differences(const KvDbEntity* a, const KvDbEntity* b) {
    std::string names;
// The name must be a string literal, as it is joined with a space at compile time. Object ids are
// compared as such, so equally named layers of two drawings count as different.
#define COMPARE(name, getter) names += a->getter == b->getter ? "" : name " "
    COMPARE("layer", layerId());
    COMPARE("linetype", linetypeId());
    COMPARE("scale", linetypeScale());
    COMPARE("weight", lineWeight());
    COMPARE("color", color());
    COMPARE("index", colorIndex());
    COMPARE("transparency", transparency());
    COMPARE("plotstyle", plotStyleName());
    COMPARE("material", materialId());
    COMPARE("cast", castShadows());
    COMPARE("receive", receiveShadows());
    COMPARE("visibility", visibility());
    COMPARE("full", visualStyleId(KvDbEntity::kFullVisualStyle));
    COMPARE("face", visualStyleId(KvDbEntity::kFaceVisualStyle));
    COMPARE("edge", visualStyleId(KvDbEntity::kEdgeVisualStyle));
#undef COMPARE
    // Removes the last space: "layer color " becomes "layer color". Without differences, size() -
    // 1 wraps around to the largest value, and substr() of the empty string returns an empty
    // string.
    return names.substr(0, names.size() - 1);
  }

  KvDbObjectId walls, dashed;
};
