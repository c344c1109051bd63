// wblock moves the model so that its UCS becomes that of the world.
#include "DbGeoData.h"
#include "DbLayout.h"
#include "DbUCSTable.h"
#include "DbViewport.h"
#include "DbViewportTable.h"
#include "Ge/KvGeExtents3d.h"
#include "Gi/KvAbstractViewPE.h"
#include "TestCopies.h"

namespace {

// Builds a source drawing in which the model's view, a paper space window and the geographic data
// are oblique or off the origin, so that a move which forgets one of them changes a number in
// placesOf.
class MovedModel : public Copies {
protected:
  MovedModel() {
    addLine(sourceModel(), 5);
    source->updateExt();
    source->setCurrentLayout(L"Layout1");
    const KvDbViewportPtr window = KvDbViewport::createObject();
    window->setWidth(40);
    window->setHeight(20);
    append(source->getPaperSpaceId(), window);
    source->setCurrentLayout(L"Model");
    for (const KvDbObjectId& id : {source->activeViewportId(), window->objectId()}) {
      const KvDbObjectPtr view = openAs(id);
      KvAbstractViewPEPtr(view)->setView(view, {3, 4, 5}, {1, 2, 3}, {0, 1, 2}, 30, 20, false, {1, 2});
    }
    const KvDbGeoDataPtr location = KvDbGeoData::createObject();
    EXPECT_EQ(location->setBlockTableRecordId(sourceModel()), eOk);
    EXPECT_EQ(location->setDesignPoint({4, 7, 1}), eOk);
    EXPECT_EQ(location->setReferencePoint({11.5, 48.1, 0}), eOk);
    EXPECT_EQ(location->setNorthDirectionVector({1, 2}), eOk);
    EXPECT_EQ(location->addMeshPointMap(0, {6, 1}, {11.5, 48.1}), eOk);
    EXPECT_EQ(location->updateTransformationMatrix(), eOk);
    KvDbObjectId id;
    EXPECT_EQ(location->postToDb(id), eOk);
    // placesOf expects this variable to equal the angle in the geographic data, before the copy as
    // well as after it.
    source->setNORTHDIRECTION(location->northDirection());
  }

  void setUcs(const KvGePoint3d& origin, const KvGeVector3d& x, const KvGeVector3d& y) {
    const KvDbObjectId ucs = addRecord<KvDbUCSTableRecord>(source->getUCSTableId(), L"Site");
    openAs<KvDbUCSTableRecord>(ucs)->setOrigin(origin);
    openAs<KvDbUCSTableRecord>(ucs)->setXAxis(x);
    openAs<KvDbUCSTableRecord>(ucs)->setYAxis(y);
    openAs<KvDbViewport>(windowOf(source))->setUcs(ucs);
    openAs<KvDbViewportTableRecord>(source->activeViewportId())->setUcs(ucs);
  }

  static KvDbObjectId windowOf(const KvDbDatabase* drawing) { // null if it was not copied
    // Number 1 is the viewport of the sheet itself, so the first other one is the window from the
    // constructor.
    for (const KvDbObjectId& id : entitiesOf(drawing->getPaperSpaceId()))
      if (look<KvDbViewport>(id)->number() != 1) return id;
    return {};
  }

  // Where the line begins: in each view and its UCS, on the earth, and relative to the mesh.
  static std::vector<KvGePoint3d> placesOf(const KvDbDatabase* drawing) {
    const KvGePoint3d start = look<KvDbLine>(entitiesOf(drawing->getModelSpaceId()).at(0))->startPoint();
    EXPECT_TRUE(KvGeExtents3d(drawing->getEXTMIN(), drawing->getEXTMAX()).contains(start));
    EXPECT_EQ(look<KvDbLayout>(drawing->findLayoutNamed(L"Model"))->getEXTMIN(), drawing->getEXTMIN());
    std::vector<KvGePoint3d> places;
    for (const KvDbObjectId& id : {drawing->activeViewportId(), windowOf(drawing)}) {
      const KvDbObjectPtr view = id.openObject();
      // windowOf gives null for a partial copy; the two places of the window are then missing from
      // the result.
      if (view.isNull()) continue;
      const KvAbstractViewPEPtr camera(view);
      KvGePoint3d origin;
      KvGeVector3d x, y;
      camera->getUcs(view, origin, x, y);
      places.push_back(camera->worldToEye(view) * start);
      places.emplace_back((start - origin).dotProduct(x), (start - origin).dotProduct(y), 0);
      if (const KvDbUCSTableRecordPtr named = KvDbObjectId(camera->ucsName(view)).openObject(); !named.isNull()) {
        EXPECT_TRUE(named->origin().isEqualTo(origin) && named->xAxis().isEqualTo(x));
      }
    }
    KvDbObjectId id;
    if (kvdbGetGeoDataObjId(drawing, id) != eOk) return places;
    const KvDbGeoDataPtr location = look<KvDbGeoData>(id);
    EXPECT_NEAR(drawing->getNORTHDIRECTION(), location->northDirection(), 1e-9);
    // The offset from the design point is turned by the north angle before the matrix takes it to
    // a place on the earth, so the result stays the same when the drawing's own axes turn.
    KvGeVector3d distance = start - location->designPoint();
    distance.rotateBy(location->northDirection(), KvGeVector3d::kZAxis);
    places.push_back(location->getMatrixToLLA() * distance.asPoint());
    KvGePoint2d inDrawing, onEarth;
    EXPECT_EQ(location->getMeshPointMap(0, inDrawing, onEarth), eOk);
    // A length does not depend on the direction of the axes. For a line that begins at (5, 0) and
    // the mesh point (6, 1) it is the square root of 2.
    places.emplace_back((inDrawing - start.convert2d()).length(), 0, 0);
    return places;
  }

  static void expectSame(const std::vector<KvGePoint3d>& a, const std::vector<KvGePoint3d>& b) {
    ASSERT_EQ(a.size(), b.size());
    for (size_t i = 0; i < a.size(); ++i) EXPECT_LT(a[i].distanceTo(b[i]), 1e-9) << i;
  }
};

} // namespace

TEST_F(MovedModel, isSeenAndLocatedAsBefore) {
  setUcs({1, 2, 3}, KvGeVector3d::kYAxis, -KvGeVector3d::kXAxis);
  const std::vector<KvGePoint3d> before = placesOf(source);
  // Two places for each of the two views and two from the geographic data; with fewer, the indexes
  // below would be out of range.
  ASSERT_EQ(before.size(), 6u);
  const KvDbDatabasePtr whole = source->wblock(), part = source->wblock({entitiesOf(sourceModel())[0]}, {});
  // From the UCS origin (1, 2, 3) the start (5, 0, 0) is (4, -2, -3) away, and along the UCS X
  // axis, the world's Y, that is -2.
  EXPECT_EQ(linesOf(whole->getModelSpaceId()), std::vector<double>{-2});
  expectSame(placesOf(whole), before);
  // A copy of the line alone has no window, so places 2 and 3 are missing.
  expectSame(placesOf(part), {before[0], before[1], before[4], before[5]});
  EXPECT_EQ(whole->getUCSORG(), KvGePoint3d::kOrigin);
}

TEST_F(MovedModel, hasNoPlaceOnTheEarthIfItLies) {
  setUcs({1, 2, 3}, KvGeVector3d::kXAxis, KvGeVector3d::kZAxis);
  std::vector<KvGePoint3d> before = placesOf(source);
  // The UCS plane contains the world's Z axis, so after the move the ground would stand upright
  // and the geographic data is not carried over. The four places from the views remain.
  before.resize(4);
  expectSame(placesOf(source->wblock()), before);
}
