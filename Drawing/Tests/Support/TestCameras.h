// A drawing with a few lines in model space, and one view of each kind.
#pragma once

#include "TestViews.h"
#include "DbAbstractViewportData.h"
#include "DbBlockTableRecord.h"
#include "DbEntitiesModule.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbViewport.h"

using Data = KvDbAbstractViewportDataPtr;

// Used by near() to print the difference when it fails.
inline std::ostream& operator<<(std::ostream& out, const KvGeVector3d& v) {
  return out << '(' << v.x << ", " << v.y << ", " << v.z << ')';
}
// For points as well as vectors, since the difference of two points is a vector. The tolerance is
// an absolute distance, not a relative one.
template<class T> testing::AssertionResult near(const T& a, const T& b) {
  const KvGeVector3d difference = a - b;
  if (difference.length() < 1e-9) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "they differ by " << difference;
}

// Lines go to model space and viewports to paper space, both of the same database. A test adds a
// house, lets the code under test fit a view to it, and passes that view to expectHouseFills().
// The functions that return a view give it out open, and those that add a layer return its id for
// use in addLine().
class Cameras : public Views {
protected:
  Cameras() { kvdbEntitiesModule(); }

  KvDbViewportTableRecordPtr tile(KvDb::OpenMode mode = KvDb::kForWrite) {
    return openAs<Tile>(database->activeViewportId(), mode);
  }
  KvDbLayoutPtr layoutOf(const KvDbObjectId& block) {
    return openAs<KvDbLayout>(openAs<KvDbBlockTableRecord>(block)->getLayoutId());
  }
  KvDbViewportPtr overallViewport() { return openAs<KvDbViewport>(overallViewportId()); }
  // The overall viewport is fetched first, which creates it if the layout has none. Otherwise the
  // new window would be the first viewport in the block, where the overall one belongs.
  KvDbViewportPtr addWindow(const KvGePoint3d& center = {}) { // size 4 x 2 in paper space, scale 1:2
    overallViewportId();
    return openAs<KvDbViewport>(appendViewport(center));
  }
  KvDbObjectId addLayer(const KvChar* name) {
    return addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), name);
  }
  void addLine(const KvGePoint3d& start, const KvGePoint3d& end, const KvDbObjectId& layer = KvDbObjectId()) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setDatabaseDefaults(database);
    line->setStartPoint(start);
    line->setEndPoint(end);
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
    // A null id leaves the line on the layer it got from the database defaults. A failure throws,
    // so a test does not go on with a line on the wrong layer.
    if (!layer.isNull()) kvThrowIfFailed(line->setLayer(layer));
  }

  // The heights differ, so that a tilted view sees other extents than a plan view. From above, the
  // house spans 80 x 90 units.
  static constexpr KvGePoint3d kHouse[] = {{100, 50, 0}, {180, 50, 0}, {180, 90, 30}, {120, 140, -5}};
  void addHouse() {
    addLine(kHouse[0], kHouse[1]);
    addLine(kHouse[2], kHouse[3]);
  }
  // Checks that the house is centred in the view, and fills its width or height except for the margin.
  static void expectHouseFills(const KvDbObject* view) {
    const KvAbstractViewPEPtr camera(view);
    KvGeExtents3d seen;
    for (const KvGePoint3d& point : kHouse) seen.addPoint(camera->worldToEye(view) * point);
    // The origin of eye coordinates is the centre of the view. The depth is replaced by 0 because
    // it has no influence on centring.
    EXPECT_TRUE(near(KvGePoint3d(seen.center().x, seen.center().y, 0), KvGePoint3d()));
    const KvGeVector3d size = seen.maxPoint() - seen.minPoint();
    // The tighter direction decides, and the other may have more room. From above in a square
    // field, the height of 90 needs a field of 91.8, and 90 / 91.8 is 1 / 1.02.
    EXPECT_NEAR(std::max(size.x / camera->fieldWidth(view), size.y / camera->fieldHeight(view)), 1 / 1.02, 1e-9);
  }

private:
  KvDbObjectId appendViewport(const KvGePoint3d& center) {
    const KvDbViewportPtr viewport = KvDbViewport::createObject();
    viewport->setDatabaseDefaults(database);
    viewport->setCenterPoint(center);
    viewport->setWidth(4);
    viewport->setHeight(2);
    // A paper height of 2 shows 4 units, hence the scale 1:2, and the width of 4 shows 8 units.
    viewport->setViewHeight(4);
    return openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(viewport);
  }
  KvDbObjectId overallViewportId() {
    const KvDbObjectId id = layoutOf(database->getPaperSpaceId())->overallVportId();
    return id.isNull() ? appendViewport({}) : id;
  }
};
