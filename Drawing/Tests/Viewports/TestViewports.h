// A drawing with viewports in its paper space.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbCircle.h"
#include "DbEntitiesModule.h"
#include "DbLayerTableRecord.h"
#include "DbPlaceHolder.h"
#include "DbSun.h"
#include "DbUCSTable.h"
#include "Viewports/DbViewportImpl.h"
#include "TestDrawing.h"

using Viewport = KvDbViewport;
inline constexpr KvGeVector3d kX = KvGeVector3d::kXAxis, kY = KvGeVector3d::kYAxis, kZ = KvGeVector3d::kZAxis;

// Keeps the order and the duplicates of the list, so a test can hand in the same layer twice on
// purpose.
inline KvDbObjectIdArray idsOf(std::initializer_list<KvDbObjectId> ids) {
  KvDbObjectIdArray all;
  for (const KvDbObjectId& id : ids) all.append(id);
  return all;
}

inline KvDbObjectIdArray frozenIn(const Viewport* viewport) {
  KvDbObjectIdArray frozen;
  viewport->getFrozenLayerList(frozen);
  return frozen;
}

// The layers and the UCS at the end of the class are made by member initializers, which run after
// TestDrawing is built but before the constructor's body. They use the database, so the base class
// must have set it up by then.
class Viewports : public TestDrawing {
protected:
  explicit Viewports(KvDb::MeasurementValue measurement = KvDb::kEnglish) : TestDrawing(measurement) {
    kvdbEntitiesModule();
  }

  // Returns the id and not the pointer. The paper space is held open for this one statement only.
  KvDbObjectId append(KvDbEntity* entity) {
    return openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(entity);
  }
  // The scale is the height divided by the view height, 2 / 100, so the viewport shows 200 by 100
  // units of the model.
  KvDbObjectId addViewport() { // 4 by 2 around the origin, scale 1:50
    const KvDbViewportPtr viewport = Viewport::createObject();
    viewport->setDatabaseDefaults(database);
    viewport->setWidth(4);
    viewport->setHeight(2);
    viewport->setViewHeight(100);
    return append(viewport);
  }
  KvDbObjectId addCircle(const KvGePoint3d& center = {10, 20, 0}, double radius = 5) {
    const KvDbCirclePtr circle = KvDbCircle::createObject();
    circle->setCenter(center);
    circle->setRadius(radius);
    return append(circle);
  }
  KvDbObjectId addLayer(const KvChar* name) {
    return addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), name);
  }
  KvDbObjectId addAnything() { return database->addKvDbObject(KvDbPlaceHolder::createObject()); }
  static KvDbViewportPtr edit(const KvDbObjectId& id) { return openAs<Viewport>(id); }
  // The second argument opens erased viewports as well. The result is for reading, so a call to
  // erase through it fails with eNotOpenForWrite.
  static KvDbViewportPtr look(const KvDbObjectId& id) { return id.safeOpenObject(KvDb::kForRead, true); }

  // All values differ from the defaults. The first function sets those that the oldest files support, the second one
  // sets all.
  void fillView(Viewport* viewport) {
    viewport->setCenterPoint({1, 2, 3});
    viewport->setViewTarget({4, 5, 6});
    viewport->setViewDirection({1, -1, 2});
    viewport->setViewCenter({7, 8});
    viewport->setTwistAngle(0.25);
    viewport->setLensLength(35);
    viewport->setFrontClipDistance(11);
    viewport->setBackClipDistance(-12);
    // Greater than 32767, so a value squeezed through a signed 16-bit integer on its way would
    // come back changed.
    viewport->setCircleSides(40000);
    viewport->setSnapAngle(0.5);
    viewport->setSnapBasePoint({13, 14});
    viewport->setSnapIncrement({15, 16});
    viewport->setGridIncrement({17, 18});
    viewport->setPerspectiveOn();
    viewport->setBackClipOn();
    viewport->setFrontClipAtEyeOff();
    viewport->setUcsIconInvisible();
    viewport->setFastZoomOn();
    viewport->setGridOn();
    viewport->removeHiddenLines();
    viewport->freezeLayersInViewport(idsOf({walls, doors}));
  }
  void fillAll(Viewport* viewport) {
    // Comes before fillView because linking the circle moves the viewport onto it. In the other
    // order the circle's center {10, 20, 0} would replace the {1, 2, 3} that fillView sets.
    viewport->setNonRectClipEntityId(addCircle());
    fillView(viewport);
    viewport->setUcs(ucs);
    viewport->setElevation(19);
    viewport->setUcsPerViewport(false);
    viewport->setRenderMode(KvDb::RenderMode(3));
    viewport->setLocked();
    viewport->setOpaque();
    viewport->setOff();
    // A placeholder gives this reference, and the background below, an object in the database to
    // point to.
    viewport->setShadePlot(Viewport::kHidden, addAnything());
    viewport->setBackground(addAnything());
    viewport->setGridBoundToLimits(false);
    viewport->setGridAdaptive(false);
    viewport->setGridFollow(true);
    viewport->setGridMajor(7);
    viewport->setDefaultLightingOn(false);
    viewport->setDefaultLightingType(KvGiViewportTraits::DefaultLightingType(0));
    viewport->setBrightness(0.125);
    viewport->setContrast(0.375);
    viewport->setSun(KvDbSun::createObject());
  }

  const KvDbObjectId walls = addLayer(L"Walls"), doors = addLayer(L"Doors");
  const KvDbObjectId ucs = addRecord<KvDbUCSTableRecord>(database->getUCSTableId(), L"Site");
};
