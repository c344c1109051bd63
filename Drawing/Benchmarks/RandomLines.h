// A drawing with many lines, whose coordinates are the same in each run.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbLine.h"
#include <random>
#include <vector>

// Appends the given number of lines to model space and returns their ids in the order of creation;
// the fixed seed makes the coordinates repeatable.
inline std::vector<KvDbObjectId> drawRandomLines(KvDbDatabase* drawing, int count) {
  std::mt19937 random(1);
  const auto coordinate = [&] { return static_cast<double>(random() % 1000000); };
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  std::vector<KvDbObjectId> ids;
  for (int i = 0; i < count; ++i) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setDatabaseDefaults(drawing);
    // Braces evaluate from left to right, so x takes the earlier random number.
    line->setStartPoint({coordinate(), coordinate(), 0});
    line->setEndPoint({coordinate(), coordinate(), 0});
    ids.push_back(model->appendKvDbEntity(line));
  }
  return ids;
}
