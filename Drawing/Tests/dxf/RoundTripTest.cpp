/*
 * Writes a new drawing as DXF, reads it back and requires the same drawing without warnings.
 */
#include "Files.h"
#include "SameDrawings.h"
#include "TestDrawing.h"

using DxfRoundTrip = TestDrawing;

TEST_F(DxfRoundTrip, aNewDrawingComesBack) {
  database->getPlotSettingsDictionaryId(true);
  EXPECT_TRUE(sameDrawings(database, throughFile(database, {KvDb::kDxf})));
  EXPECT_TRUE(services.warnings.empty());
}
