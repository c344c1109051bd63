// Drawing the drawings that other programs wrote.
#include "Changes.h"
#include "RealDrawings.h"
#include "DbLayout.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DrawnLines.h"
#include "Ge/KvGeExtents3d.h"
#include "GiContextForDbDatabase.h"

namespace {

// Texts that arrive at textProc() end there and add no points to the extents.
struct LinesWithoutTexts : DrawnLines { // the extents in files can be those of another font
  using DrawnLines::DrawnLines;
  void textProc(const KvGeMatrix3d&, const KvGeVector3d&, const KvGiTextStyle&, const KvChar*, int, KvUInt32) override {
  }
};

// A view of everything that a layout shows.
KvGeExtents3d drawLayout(const KvDbLayout* layout, KvGiContext& context) {
  const KvGiViewport camera;
  LinesWithoutTexts lines(context);
  // Layers can look different in one viewport, so the view gets the id of the layout's own overall
  // viewport before anything is drawn.
  lines.vectorizer.setView(camera, layout->overallVportId());
  lines.draw(layout);
  // Drawing the layout itself is still exercised, but its lines must not count towards the extents
  // of the block's contents.
  lines.all.clear(); // the paper
  lines.draw(KvDbObjectPtr(layout->getBlockTableRecordId().safeOpenObject()));
  // Stays invalid if nothing was drawn, which callers have to check.
  KvGeExtents3d extents;
  for (const DrawnLine& line : lines.all)
    for (const KvGePoint3d& point : line.points) extents.addPoint(point);
  return extents;
}

// Returns the extents of model space.
KvGeExtents3d drawAllLayouts(KvDbDatabase* drawing) {
  // Counts changes to the drawing, since drawing must not modify it. The reactor is a local object
  // and therefore has to be removed before this function returns.
  Changes changes;
  drawing->addReactor(&changes);
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  KvGeExtents3d model;
  for (const auto it = KvDbBaseDatabasePE::cast(drawing)->layouts(drawing); !it->done(); it->next()) {
    const KvDbLayoutPtr layout = it->object();
    const KvGeExtents3d drawn = drawLayout(layout, context);
    // Paper layouts are drawn as well, but their extents are dropped.
    if (layout->modelType()) model = drawn;
  }
  drawing->removeReactor(&changes);
  EXPECT_EQ(changes.count, 0);
  return model;
}

TEST_F(RealDrawings, areDrawnWithinTheirExtents) {
  int compared = 0;
  for (const RealDrawing& file : all(".dwg")) {
    SCOPED_TRACE(file.name);
    const KvDbDatabasePtr drawing = services.readFile(streamOf(file.bytes()).get());
    const KvGeExtents3d drawn = drawAllLayouts(drawing), stored(drawing->getEXTMIN(), drawing->getEXTMAX());
    // Empty drawings and files without stored extents cannot be compared. The count at the end
    // makes sure that not all files were passed over here.
    if (!drawn.isValidExtents() || !stored.isValidExtents()) continue;
    const KvGeVector3d size = stored.maxPoint() - stored.minPoint();
    // Allows one percent of the size on either side: for a width of 200, offsets from -2 to 202
    // pass. The z coordinate is not looked at.
    const auto isInside = [&](const KvGePoint3d& point) {
      const KvGeVector3d offset = point - stored.minPoint();
      return offset.x >= -size.x / 100 && offset.x <= size.x * 1.01 && offset.y >= -size.y / 100 &&
             offset.y <= size.y * 1.01;
    };
    EXPECT_TRUE(isInside(drawn.minPoint()) && isInside(drawn.maxPoint()));
    ++compared;
  }
  EXPECT_GT(compared, 0);
}

TEST_F(RealDrawings, areDrawnFromDxfFiles) {
  for (const RealDrawing& file : all(".dxf")) {
    SCOPED_TRACE(file.name);
    // The extents are ignored here: the test is that reading and drawing do not throw and that
    // drawing changes nothing.
    drawAllLayouts(services.readFile(streamOf(file.bytes()).get()));
  }
}

} // namespace
