// What a program that draws receives: the lines of a drawable with their strokes.
//
//   DrawnLines lines(context);
//   lines.draw(block);
//   EXPECT_EQ(lines.all[0].stroke.color, 0xFF0000);
#pragma once

#include "DbLayerTableRecord.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiGeometrySimplifier.h"
#include <vector>

struct DrawnLine {
  std::vector<KvGePoint3d> points;
  KvGiStroke stroke;
  bool isArea = false;

  // Projects the point onto each side and limits the result to the side's ends. For a side from
  // (0, 0) to (10, 0) and the point (13, 4), `at` is 130 / 100 = 1.3, limited to 1, so the
  // distance is 5. A side without length counts as its start point. There must be at least one
  // point, and the closing side of an area isn't included.
  double distanceTo(const KvGePoint3d& point) const { // from the nearest point of the line
    double nearest = points[0].distanceTo(point);
    for (size_t i = 1; i < points.size(); ++i) {
      const KvGeVector3d side = points[i] - points[i - 1], offset = point - points[i - 1];
      const double length = side.lengthSqrd(), at = length > 0 ? offset.dotProduct(side) / length : 0;
      nearest = std::min(nearest, (offset - side * std::clamp(at, 0.0, 1.0)).length());
    }
    return nearest;
  }
  // Tests the points of each line against the other line, so curves divided differently can match.
  // Both directions are needed: a short piece lies on a long line, but not the reverse. Strokes
  // are not compared.
  bool isCloseTo(const DrawnLine& other, double tolerance) const {
    const auto lieOn = [&](const DrawnLine& a, const DrawnLine& b) {
      return std::all_of(a.points.begin(), a.points.end(),
                         [&](const KvGePoint3d& point) { return b.distanceTo(point) <= tolerance; });
    };
    return lieOn(*this, other) && lieOn(other, *this);
  }
  // Coordinates must be equal exactly and in the same order, so a reversed line differs.
  bool operator==(const DrawnLine& other) const {
    const auto key = [](const DrawnLine& line) {
      return std::tie(line.stroke.layer, line.stroke.color, line.stroke.alpha, line.stroke.lineWeight,
                      line.stroke.dashes, line.stroke.isFilled, line.isArea);
    };
    return key(*this) == key(other) &&
           std::equal(points.begin(), points.end(), other.points.begin(), other.points.end(),
                      [](auto& a, auto& b) { return a.x == b.x && a.y == b.y && a.z == b.z; });
  }
};

// Serves as the destination of its own vectorizer: draw() sends a drawable through it, and the
// simplified geometry comes back to polylineOut and polygonOut. The shared draw context lets add()
// read the stroke in force at that moment.
class DrawnLines : public KvGiGeometrySimplifier {
public:
  explicit DrawnLines(KvGiContext& context) {
    vectorizer.setContext(&context);
    vectorizer.setDestGeometry(*this);
    setDrawContext(&vectorizer);
  }
  void draw(const KvGiDrawable* drawable) { vectorizer.draw(drawable); }
  void polylineOut(KvInt32 count, const KvGePoint3d* points) override { add(count, points, false); }
  void polygonOut(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d&) override { add(count, points, true); }

  std::vector<DrawnLine> all;
  KvStaticRxObject<KvGiBaseVectorizer> vectorizer;

private:
  void add(KvInt32 count, const KvGePoint3d* points, bool isArea) {
    all.push_back({{points, points + count}, drawContext()->stroke(), isArea});
  }
};

// For tables of cases: "Walls #FF0000 50 [6 -3]", with the lineweight in 1/100 mm.
inline std::string describe(const KvGiStroke& stroke) {
  const KvDbLayerTableRecordPtr layer = KvDbObjectId(stroke.layer).openObject();
  char text[40];
  std::snprintf(text, sizeof text, " #%06X %d", stroke.color, stroke.lineWeight);
  std::string all = (layer.isNull() ? "none" : layer->getName().toUtf8()) + text;
  for (size_t i = 0; i < stroke.dashes.size(); ++i) {
    std::snprintf(text, sizeof text, "%s%g", i == 0 ? " [" : " ", stroke.dashes[i]);
    all += text;
  }
  return stroke.dashes.empty() ? all : all + "]";
}
