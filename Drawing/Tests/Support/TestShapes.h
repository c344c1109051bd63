// A drawing with the entities module, and functions that create entities.
#pragma once

#include "Db2dPolyline.h"
#include "DbArc.h"
#include "DbAttribute.h"
#include "DbCircle.h"
#include "DbEntitiesModule.h"
#include "DbLine.h"
#include "DbPoint.h"
#include "DbPolyline.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"
#include "RoundTrip.h"
#include "TestDrawing.h"
#include <numbers>

// Creates entities with fixed, simple geometry and states the extents that each should have.
// make() is the common start: the other helpers set the geometry of what it returns, and samples()
// pairs them with boxes worked out by hand. With boxOf(), sameBox() and everyWay(), a test can
// send each sample through each kind of round trip and check that its shape has survived.
constexpr double kPi = std::numbers::pi;

class Shapes : public TestDrawing {
protected:
  Shapes() { kvdbEntitiesModule(); }

  // The entity is in the database, with its defaults, but not in a block. It is returned open for
  // further changes.
  template<class T> KvSmartPtr<T> make() {
    const KvSmartPtr<T> entity = T::createObject();
    entity->setDatabaseDefaults(database);
    database->addKvDbObject(entity);
    return entity;
  }
  KvDbLinePtr line() {
    const KvDbLinePtr line = make<KvDbLine>();
    line->setStartPoint({1, 2, 3});
    line->setEndPoint({4, -5, 6});
    return line;
  }
  KvDbPointPtr point() {
    const KvDbPointPtr point = make<KvDbPoint>();
    point->setPosition({1, 2, 3});
    point->setEcsRotation(1);
    return point;
  }
  // Also the basis of arc(), which therefore has the same centre and radius.
  template<class T = KvDbCircle> KvSmartPtr<T> circle() {
    const KvSmartPtr<T> circle = make<T>();
    circle->setCenter({1, 2, 3});
    circle->setRadius(2);
    return circle;
  }
  KvDbArcPtr arc() { // passes through the angle 0
    const KvDbArcPtr arc = circle<KvDbArc>();
    // Runs counterclockwise from 270 to 30 degrees, from (1, 0) through (3, 2) to about (2.73, 3).
    // The box thus reaches x = 3, which neither end does.
    arc->setStartAngle(1.5 * kPi);
    arc->setEndAngle(kPi / 6);
    return arc;
  }
  KvDbPolylinePtr polyline() {
    const KvDbPolylinePtr polyline = make<KvDbPolyline>();
    // The width tapers from 2 to 0. Half of it lies below the segment, so the box begins at y =
    // -1.
    polyline->addVertex({0, 0}, 0, 2, 0);
    // A bulge of 1 is a half circle: over the chord of 4 it has the radius 2 and reaches x = 12.
    polyline->addVertex({10, 0}, 1);
    polyline->addVertex({10, 4});
    // This arc belongs to the closing segment back to (0, 0), and exists only because the polyline
    // is closed. Being negative, the bulge of 0.5 curves 1 unit inwards, to x = 1, and does not
    // enlarge the box.
    polyline->addVertex({0, 4}, -0.5);
    polyline->setClosed(true);
    polyline->setElevation(3);
    polyline->setLinetypeGenerated(true);
    return polyline;
  }
  static KvDb2dVertexPtr vertex(const KvGePoint2d& position, double bulge = 0) {
    const KvDb2dVertexPtr vertex = KvDb2dVertex::createObject();
    vertex->setPosition(position);
    vertex->setBulge(bulge);
    return vertex;
  }
  KvDb2dPolylinePtr oldPolyline() { // with the same shape
    const KvDb2dPolylinePtr old = make<KvDb2dPolyline>();
    // The default width is 2 only while the first vertex is appended, which takes it over. It is
    // reset before the others follow, so that just the first segment tapers.
    old->setDefaultStartWidth(2);
    old->appendVertex(vertex({0, 0}));
    old->setDefaultStartWidth(0);
    for (const KvDb2dVertexPtr& next : {vertex({10, 0}, 1), vertex({10, 4}), vertex({0, 4}, -0.5)})
      old->appendVertex(next);
    old->setClosed(true);
    old->setElevation(3);
    return old;
  }
  template<class T = KvDbText> KvSmartPtr<T> text() { // 10 units wide in the built-in font
    const KvSmartPtr<T> text = make<T>();
    text->setTextString(L"HH");
    text->setHeight(6);
    text->setPosition({1, 2, 3});
    return text;
  }
  template<class T> KvSmartPtr<T> tagged() {
    const KvSmartPtr<T> tagged = text<T>();
    tagged->setTag(L"NE");
    tagged->setPreset(true);
    tagged->setFieldLength(7);
    return tagged;
  }

  // One entity of each class, with its expected extents.
  std::vector<std::pair<KvDbEntityPtr, KvGeExtents3d>> samples() {
    // From the position (1, 2, 3), 10 units to the right and 6, the text height, upwards.
    const KvGeExtents3d ofText({1, 2, 3}, {11, 8, 3});
    // The corners hold the smallest and largest value of each coordinate, so the line from (1, 2,
    // 3) to (4, -5, 6) starts its box at y = -5. The circle gives its centre plus and minus 2, and
    // flat shapes have no extent in z.
    return {{line(), {{1, -5, 3}, {4, 2, 6}}},
            {point(), {{1, 2, 3}, {1, 2, 3}}},
            {circle(), {{-1, 0, 3}, {3, 4, 3}}},
            {arc(), {{1, 0, 3}, {3, 3, 3}}},
            {polyline(), {{0, -1, 3}, {12, 4, 3}}},
            {oldPolyline(), {{0, -1, 3}, {12, 4, 3}}},
            {text(), ofText},
            {tagged<KvDbAttribute>(), ofText},
            {tagged<KvDbAttributeDefinition>(), ofText}};
  }
};

// A failure is reported but does not end the test, which then goes on with the box as the call
// left it.
inline KvGeExtents3d boxOf(const KvDbEntity* entity) {
  KvGeExtents3d box;
  EXPECT_EQ(entity->getGeomExtents(box), eOk);
  return box;
}

inline testing::AssertionResult sameBox(const KvGeExtents3d& a, const KvGeExtents3d& b, double tolerance = 1e-9) {
  if (a.minPoint().isEqualTo(b.minPoint(), tolerance) && a.maxPoint().isEqualTo(b.maxPoint(), tolerance))
    return testing::AssertionSuccess();
  testing::AssertionResult failure = testing::AssertionFailure();
  // Prints both corners of `a`, then both of `b`.
  for (const KvGePoint3d& p : {a.minPoint(), a.maxPoint(), b.minPoint(), b.maxPoint()})
    failure << '(' << p.x << ' ' << p.y << ' ' << p.z << ") ";
  return failure;
}

// The class of the object at run time, whatever the type of the pointer.
inline std::string nameOf(const KvRxObject* object) { return object->isA()->name().toUtf8(); }

// Sixteen ways: copying, undo, paging and DXF of vAC12, then DWG and DXF for each of six versions.
inline std::vector<Way> everyWay() {
  std::vector<Way> ways = {{Via::kCopy}, {Via::kUndo}, {Via::kPage}, {Via::kDxf, KvDb::vAC12}};
  for (const auto version : {KvDb::vAC14, KvDb::vAC15, KvDb::vAC18, KvDb::vAC21, KvDb::vAC24, KvDb::vAC32})
    ways.insert(ways.end(), {{Via::kDwg, version}, {Via::kDxf, version}});
  return ways;
}
