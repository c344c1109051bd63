// DWG files that other programs wrote.
#include "RealDrawings.h"

TEST_F(RealDrawings, openWholeAndPartially) {
  for (const RealDrawing& drawing : all(".dwg"))
    for (const bool partial : {false, true}) {
      SCOPED_TRACE(drawing.name + (partial ? ", partially" : ""));
      try {
        const KvDbDatabasePtr database = services.readFile(streamOf(drawing.bytes()).get(), false, partial);
        EXPECT_EQ(database->isPartiallyOpened(), partial);
        database->closeInput();
      } catch (const KvError& error) {
        ADD_FAILURE() << error.description().toUtf8();
      }
    }
}
