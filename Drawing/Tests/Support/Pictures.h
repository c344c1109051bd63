// What a drawing looks like: its lines with their colours, dashes and lineweights, but without the names of layers,
// which change when an xref is bound.
//
//   const Picture before = pictureOf(drawing, viewportId);
//   EXPECT_TRUE(samePictures(before, pictureOf(drawing, viewportId)));
#pragma once

#include "DbDatabase.h"
#include "DbViewport.h"
#include "DrawnLines.h"
#include "GiContextForDbDatabase.h"
#include <gtest/gtest.h>

using Picture = std::vector<DrawnLine>;

// Model space as the viewport shows it; without one, as any other would.
inline Picture pictureOf(KvDbDatabase* drawing, const KvDbObjectId& viewport = {}) {
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  DrawnLines lines(context);
  KvDbObjectIdArray frozen;
  if (const KvDbViewportPtr opened = viewport.openObject(); !opened.isNull()) opened->getFrozenLayerList(frozen);
  const KvGiViewport camera;
  lines.vectorizer.setView(camera, viewport, std::vector<KvDbStub*>(frozen.begin(), frozen.end()));
  lines.draw(KvDbObjectPtr(drawing->getModelSpaceId().safeOpenObject()));
  for (DrawnLine& line : lines.all) line.stroke.layer = nullptr;
  return std::move(lines.all);
}

inline bool looksLike(const DrawnLine& line, const DrawnLine& other) { // files can round the last digit
  DrawnLine sameStroke = other;
  sameStroke.points = line.points;
  const auto isClose = [](const KvGePoint3d& a, const KvGePoint3d& b) {
    return a.distanceTo(b) <= 1e-12 * (1 + a.asVector().length());
  };
  return line == sameStroke &&
         std::equal(line.points.begin(), line.points.end(), other.points.begin(), other.points.end(), isClose);
}

inline testing::AssertionResult samePictures(const Picture& first, const Picture& second) {
  if (first.size() != second.size())
    return testing::AssertionFailure() << first.size() << " and " << second.size() << " lines";
  const auto [a, b] = std::mismatch(first.begin(), first.end(), second.begin(), looksLike);
  if (a == first.end()) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "line " << a - first.begin() << " of " << first.size() << ": "
                                     << describe(a->stroke) << " and " << describe(b->stroke);
}
