// A drawing with a house of two walls that is placed in model space, and what is drawn of it.
#pragma once

#include "DbIndexFilterManager.h"
#include "DbSpatialFilter.h"
#include "DrawnLines.h"
#include "Files.h"
#include "GiContextForDbDatabase.h"
#include "TestReferences.h"
#include <algorithm>

// Returns the lines that are drawn, such as "(0 0)-(1 0) (5 4)-(5 10)", in a fixed order and direction.
inline std::string linesOf(const KvGiDrawable* drawable, const KvDbDatabase* drawing, bool forPlot = false) {
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(const_cast<KvDbDatabase*>(drawing), false);
  context.setPlotGeneration(forPlot);
  DrawnLines lines(context);
  lines.draw(drawable);
  const auto textOf = [](const KvGePoint3d& point) {
    // Adding 0.0 turns a negative zero into a plain one, so -0.00001 is written as 0 and not as
    // -0.
    const auto rounded = [](double value) { return std::round(value * 1e4) / 1e4 + 0.0; };
    std::ostringstream text;
    text << '(' << rounded(point.x) << ' ' << rounded(point.y);
    if (rounded(point.z) != 0) text << ' ' << rounded(point.z);
    text << ')';
    return text.str();
  };
  std::vector<std::string> all;
  // A line with n points gives n - 1 segments, and one with fewer than two points gives none.
  for (const DrawnLine& line : lines.all)
    for (size_t i = 1; i < line.points.size(); ++i) {
      // The ends are sorted as text, not as numbers, so (10 0) comes before (6 0). Expected texts
      // must follow that order.
      std::string ends[] = {textOf(line.points[i - 1]), textOf(line.points[i])};
      std::ranges::sort(ends);
      all.push_back(ends[0] + '-' + ends[1]);
    }
  std::ranges::sort(all);
  std::string text;
  for (const std::string& line : all) text += (text.empty() ? "" : " ") + line;
  return text;
}

// Fixture whose block has one line along x and one along y. The members below are set before the
// constructor body runs, so the house exists when its lines are added.
class Clips : public References {
protected:
  Clips() {
    // A visible clip frame would add its own lines to those that seen() returns.
    database->setXCLIPFRAME(0);
    addLine(house, {0, 0, 0}, {10, 0, 0});
    addLine(house, {5, 0, 0}, {5, 10, 0});
  }
  // Attaches the filter to the reference first and defines its outline afterwards. The returned
  // filter can be changed further.
  KvDbSpatialFilterPtr addClip(const KvDbSpatialFilter::Outline& outline) {
    const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
    KvDbIndexFilterManager::addFilter(openAs<KvDbBlockReference>(reference), clip);
    clip->setDefinition(outline, KvGeVector3d::kZAxis);
    return clip;
  }
  KvDbSpatialFilterPtr clip(KvDb::OpenMode mode = KvDb::kForWrite) const {
    return KvDbSpatialFilter::getFilter(openAs<KvDbBlockReference>(reference, KvDb::kForRead), mode);
  }
  std::string seen(const KvDbObjectId& id) const {
    return linesOf(openAs<KvDbBlockReference>(id, KvDb::kForRead), id.database());
  }
  std::string seen() const { return seen(reference); }
  KvDbDatabasePtr savedAndRead(const KvDbWriteOptions& options) {
    return services.readFile(streamOf(fileOf(database, options)).get());
  }
  // The first entity of model space.
  static KvDbObjectId firstOf(const KvDbDatabase* drawing) {
    // Expects that model space is not empty, as the iterator is not checked.
    return openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId(), KvDb::kForRead)->newIterator()->objectId();
  }

  // The order of these two members matters, as placing the reference needs the house.
  const KvDbObjectId house = addBlock(L"House");
  const KvDbObjectId reference = place(house)->objectId();
  // Opposite corners of a rectangle. It cuts the line on y = 0 at x = 1 and x = 6 and the line on
  // x = 5 at y = 4, and it starts at y = -1 so that no line runs along its edge.
  const KvDbSpatialFilter::Outline room{{1, -1}, {6, 4}};
  const std::string inside = "(1 0)-(6 0) (5 0)-(5 4)", outside = "(0 0)-(1 0) (10 0)-(6 0) (5 10)-(5 4)";
};
