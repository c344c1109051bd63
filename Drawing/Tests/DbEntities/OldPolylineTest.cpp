// 2D polylines, whose vertices are entities.
#include "DbBlockBegin.h"
#include "DbBlockTableRecord.h"
#include "DxfTape.h"
#include "Objects/Conversion.h"
#include "RoundTrip.h"
#include "TestShapes.h"

namespace {

class OldPolylines : public Shapes {
protected:
  // Returns the id and not a pointer, so that a test can let go of its own pointer and open the
  // polyline again by id.
  KvDbObjectId place(const KvDbEntityPtr& entity) {
    return openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(entity);
  }
  static std::vector<KvDb2dVertexPtr> verticesOf(const KvDbObjectPtr& polyline) {
    std::vector<KvDb2dVertexPtr> vertices;
    for (const auto it = KvDb2dPolylinePtr(polyline)->vertexIterator(); !it->done(); it->step())
      vertices.push_back(it->entity());
    return vertices;
  }
  static KvGeExtents3d boxAt(const KvDbObjectId& id) { return boxOf(openAs<KvDbEntity>(id, KvDb::kForRead)); }
};

} // namespace

TEST_F(OldPolylines, takeTheirVerticesIntoTheDrawingAndThroughUndo) {
  KvDb2dPolylinePtr free = KvDb2dPolyline::createObject();
  free->setDefaultStartWidth(2);
  free->setDefaultEndWidth(2);
  EXPECT_EQ(free->setColorIndex(3), eOk);
  free->appendVertex(vertex({0, 0}));
  free->appendVertex(vertex({10, 0}));
  // std::exchange empties the local pointer and passes the last reference on as a temporary, which
  // dies at the end of this statement. The checks below then open the polyline anew by its id.
  const KvDbObjectId id = place(std::exchange(free, nullptr));
  // Width 2 reaches 1 to both sides of the line from x 0 to 10. With the third vertex and doubled,
  // the points are (0,0), (20,0) and (20,20) and the half width is 2, hence x up to 22 and y from
  // -2. The upper end stays at 20 because width adds nothing beyond the end of a segment.
  const KvGeExtents3d before({0, -1, 0}, {10, 1, 0}), after({0, -2, 0}, {22, 20, 0});
  EXPECT_TRUE(sameBox(boxAt(id), before));
  // The colour was set on the polyline alone, before it had vertices, so a vertex must have taken
  // it over.
  EXPECT_EQ(verticesOf(id.openObject())[1]->colorIndex(), 3);
  EXPECT_THROW(place(vertex({})), KvError);
  // The null vertex does not matter here: the missing right to write has to be reported first.
  const auto appendToReadOnly = [&] { KvDb2dPolylinePtr(id.safeOpenObject())->appendVertex(nullptr); };
  EXPECT_EQ(errorCodeOf(appendToReadOnly), eNotOpenForWrite);
  EXPECT_EQ(asserted("Invalid Execution."), 1);

  database->startUndoRecord();
  // Appending and scaling share one undo record, so a single undo must take back both and a single
  // redo must repeat both.
  openAs<KvDb2dPolyline>(id)->appendVertex(vertex({10, 10}));
  EXPECT_EQ(openAs<KvDbEntity>(id)->transformBy(KvGeMatrix3d::scaling(2)), eOk);
  EXPECT_TRUE(sameBox(boxAt(id), after));
  database->undo();
  EXPECT_TRUE(sameBox(boxAt(id), before));
  database->redo();
  EXPECT_TRUE(sameBox(boxAt(id), after));

  KvArray<KvRxObjectPtr> pieces;
  // After the redo there are three vertices. Without the first one, two remain, which make one
  // segment and so one piece.
  EXPECT_EQ(openAs(verticesOf(id.openObject())[0]->objectId())->erase(), eOk);
  EXPECT_EQ(openAs<KvDbEntity>(id)->explode(pieces), eOk);
  EXPECT_EQ(pieces.size(), 1u);
}

TEST_F(OldPolylines, copiedOverGetTheirOwnVerticesBackByUndo) {
  const KvDbObjectId id = oldPolyline()->objectId();
  const KvGeExtents3d before = boxAt(id);
  // This polyline belongs to no drawing, so copyFrom has to create vertices in the drawing for the
  // target, and undo has to bring back the former ones.
  const KvDb2dPolylinePtr dot = KvDb2dPolyline::createObject();
  dot->appendVertex(vertex({7, 7}));
  database->startUndoRecord();
  openAs(id)->copyFrom(dot);
  EXPECT_TRUE(sameBox(boxAt(id), boxOf(dot)));
  database->undo();
  EXPECT_TRUE(sameBox(boxAt(id), before));
}

TEST_F(OldPolylines, verticesComeBackThroughEveryFiler) {
  const KvDb2dVertexPtr corner = make<KvDb2dVertex>();
  corner->setPosition({1, 2});
  corner->setBulge(-1);
  // Equal widths and a zero on either side are tried separately, since a filer may store such
  // pairs in a shorter form.
  for (const auto& [start, end] : {std::pair{0, 0}, {2, 2}, {0, 3}, {3, 0}}) {
    corner->setStartWidth(start);
    corner->setEndWidth(end);
    for (const Way& way : everyWay()) {
      const KvDb2dVertexPtr read = roundTrip(corner, way);
      EXPECT_TRUE(read->position() == KvGePoint2d(1, 2) && read->bulge() == -1) << way;
      EXPECT_TRUE(read->startWidth() == start && read->endWidth() == end) << way;
    }
  }
}

TEST_F(OldPolylines, areFollowedByTheirVerticesInDxf) {
  KvDb2dPolylinePtr original = oldPolyline();
  original->setDefaultEndWidth(5); // no vertex has this width
  original->setNormal({1, 2, 3});
  original->setThickness(2);
  original->setCurveType(KvDb2dPolyline::kCubicSpline);
  // The pointer is given up here so that the polyline is closed before it is opened for writing to
  // the tape.
  const KvDbObjectId id = std::exchange(original, nullptr)->objectId();
  for (const auto version : {KvDb::vAC12, KvDb::kDHL_CURRENT}) {
    { const KvDbConversion forgetsWhatWasWritten(database, KvDb::kDxf); }
    DxfTape file(database);
    file.tape.version = version;
    id.openObject()->dxfOut(&file);
    const KvDb2dPolylinePtr read = file.readObject();
    // The tape is at its end only if reading the polyline also consumed its vertices and the
    // closing SEQEND.
    EXPECT_TRUE(file.tape.isAtEnd());
    EXPECT_TRUE(file.tape.text().find("0:SEQEND") != std::string::npos);
    EXPECT_TRUE(sameBox(boxOf(read), boxAt(id)));
    EXPECT_EQ(read->curveType(), KvDb2dPolyline::kCubicSpline);
    EXPECT_EQ(verticesOf(read).at(3)->ownerId(), read->objectId());
  }
}

TEST_F(OldPolylines, readDefaultWidthsAndControlPointsAndDoWithoutTheirEnd) {
  DxfTape file(database);
  file.tape.version = KvDb::vAC12;
  const KvString vertex = L"VERTEX";
  // The default widths 2 and 4 apply to vertices without their own: the half width is 1 at x 0 and
  // 2 at x 10, so y runs from -2 to 2. The vertex at (50, 50) has flag 16 and must not widen the
  // box. LINE follows directly, without a SEQEND.
  const std::pair<int, std::any> groups[] = {{0, KvString(L"POLYLINE")},
                                             {40, 2.0},
                                             {41, 4.0},
                                             {0, vertex},
                                             {10, KvGePoint3d()},
                                             {0, vertex},
                                             {10, KvGePoint3d(50, 50, 0)},
                                             {70, 16},
                                             {0, vertex},
                                             {10, KvGePoint3d(10, 0, 0)},
                                             {0, KvString(L"LINE")}};
  for (const auto& [code, value] : groups) file.tape.put(code, value);
  EXPECT_TRUE(sameBox(boxOf(KvDbEntityPtr(file.readObject())), {{0, -2, 0}, {10, 2, 0}}));
  // The group that ended the list of vertices must still be there for the next object.
  EXPECT_EQ(file.readObject()->isA(), KvDbLine::desc());
}

TEST_F(OldPolylines, standForLightOnesWhileTheOldestVersionIsSaved) {
  KvDbPolylinePtr light = polyline();
  light->setNormal({0, 1, 1});
  light->setThickness(2);
  const KvDbObjectId id = place(std::exchange(light, nullptr));
  const KvGeExtents3d box = boxAt(id);
  for (const auto version : {KvDb::vAC14, KvDb::vAC12}) {
    database->startTransaction();
    {
      // The inner block ends the conversion before the result is examined.
      const KvDbConversion pass(database, KvDb::kDxf);
      openAs(id)->convertForSave(version);
    }
    // Only vAC12 needs the exchange; for vAC14 the light polyline stays. Aborting the transaction
    // must restore the class under the same id.
    EXPECT_EQ(id.openObject()->isA(), version == KvDb::vAC12 ? KvDb2dPolyline::desc() : KvDbPolyline::desc());
    EXPECT_TRUE(sameBox(boxAt(id), box));
    database->abortTransaction();
    EXPECT_EQ(id.openObject()->isA(), KvDbPolyline::desc());
  }
}
