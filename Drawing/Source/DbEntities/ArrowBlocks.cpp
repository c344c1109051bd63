/*
 * Builds the block of a built-in arrowhead from a table of strokes when it is asked for by name.
 * The lookup in the table comes first, then a search for an existing block, and only then is a new
 * block filled with one polyline per stroke. The shapes have their origin at the point of the
 * arrow and extend towards negative x, where the dimension line joins them at -1.
 */
#include "ArrowBlocks.h"

#include "DbBlockTable.h"
#include "DbDatabase.h"
#include "DbPolyline.h"
#include "DbPolylineImpl.h"
#include <algorithm>

namespace {

// Each stroke becomes a light polyline. Filled shapes are strokes with the width of the shape.
struct Stroke {
  std::vector<KvGiPolyline::Vertex> vertices;
  bool isClosed = false;
};

// The widths belong to the first vertex, since a vertex describes the segment that starts there.
// The second vertex only ends the line.
Stroke line(KvGePoint2d from, KvGePoint2d to, double startWidth = 0, double endWidth = 0) {
  return {{{from, 0, startWidth, endWidth}, {to}}};
}
Stroke tailFrom(double x) { return line({x, 0}, {-1, 0}); } // to the end of the dimension line
// A bulge is the tangent of a quarter of the arc's angle, so 1 means a half circle. Two of them,
// closed, make the full circle.
Stroke ring(double radius, double width = 0) {
  return {{{{-radius, 0}, 1, width, width}, {{radius, 0}, 1, width, width}}, true};
}
// The width is centred on the ring, so disc(0.5) is a ring of radius 0.25 and width 0.5, which
// covers everything from the centre to 0.5.
Stroke disc(double radius) { return ring(radius / 2, radius); }
Stroke head(double length, double halfWidth, bool isClosed) {
  return {{{{-length, halfWidth}}, {{0, 0}}, {{-length, -halfWidth}}}, isClosed};
}

struct Arrow {
  const KvChar* name;
  std::vector<Stroke> strokes;
};

std::vector<Arrow> arrows() {
  // These are half widths at length 1. kTan15 on both sides of the axis gives an opening of 30
  // degrees, and kTan30 gives the datum triangle three equal sides of about 1.155.
  constexpr double kSlim = 1.0 / 6, kTan15 = 0.2679491924311227, kTan30 = 0.5773502691896257;
  return {{L"_None", {}},
          {L"_Closed", {head(1, kSlim, true), tailFrom(0)}},
          {L"_Dot", {disc(0.5), tailFrom(-0.5)}},
          {L"_ClosedBlank", {head(1, kSlim, true)}},
          {L"_Oblique", {line({-0.5, -0.5}, {0.5, 0.5})}},
          {L"_ArchTick", {line({-0.5, -0.5}, {0.5, 0.5}, 0.15, 0.15)}},
          {L"_Open", {head(1, kSlim, false), tailFrom(0)}},
          {L"_Origin", {ring(0.5), tailFrom(0)}},
          {L"_Origin2", {ring(0.5), ring(0.25), tailFrom(-0.5)}},
          {L"_Open90", {head(0.5, 0.5, false), tailFrom(0)}},
          {L"_Open30", {head(1, kTan15, false), tailFrom(0)}},
          {L"_DotBlank", {ring(0.5), tailFrom(-0.5)}},
          {L"_DotSmall", {disc(0.125)}},
          {L"_BoxFilled", {line({-0.5, 0}, {0.5, 0}, 1, 1), tailFrom(-0.5)}},
          {L"_BoxBlank", {{{{{-0.5, -0.5}}, {{0.5, -0.5}}, {{0.5, 0.5}}, {{-0.5, 0.5}}}, true}, tailFrom(-0.5)}},
          {L"_DatumFilled", {line({0, 0}, {-1, 0}, 2 * kTan30, 0)}},
          {L"_DatumBlank", {{{{{0, kTan30}}, {{-1, 0}}, {{0, -kTan30}}}, true}}},
          {L"_Integral", {{{{{-0.45, -0.45}, 0.35}, {{0, 0}, -0.35}, {{0.45, 0.45}}}}}},
          {L"_Small", {ring(0.25)}}};
}

// Does not use the current settings of the drawing.
KvDbPolylinePtr polylineOf(const Stroke& stroke, KvDbDatabase* database) {
  const KvDbPolylinePtr polyline = KvDbPolyline::createObject();
  KvDbPolylineImpl* impl = implOf<KvDbPolylineImpl>(polyline);
  impl->m_vertices = stroke.vertices;
  impl->m_isClosed = stroke.isClosed;
  impl->setPlotStyleNameType(KvDb::kPlotStyleByBlock);
  impl->markGiven(KvDbEntityImpl::kAllGiven);
  // Entities on layer zero with properties by block take their look from the reference, so one
  // block serves arrows of different colours and line weights.
  impl->setLayer(database->getLayerZeroId(), false);
  impl->setLinetype(database->getLinetypeByBlockId());
  kvThrowIfFailed(polyline->setColorIndex(KvCmEntityColor::kACIbyBlock));
  impl->setLineWeight(KvDb::kLineWeightByBlock);
  kvThrowIfFailed(polyline->setTransparency(KvCmTransparency(KvCmTransparency::kByBlock)));
  return polyline;
}

} // namespace

KvDbObjectId kvdbCreateArrowBlock(KvDbDatabase* database, const KvString& name) {
  const std::vector<Arrow> all = arrows();
  // The comparison ignores case and accepts names without the underscore: for "dot", find() does
  // not return 0, so 1 is added to the pointer and the comparison is with "Dot". This relies on
  // the underscore at the start of each name in the table.
  const auto isNamed = [&](const Arrow& arrow) { return name.iCompare(arrow.name + (name.find(L'_') != 0)) == 0; };
  const auto arrow = std::find_if(all.begin(), all.end(), isNamed);
  if (arrow == all.end()) return KvDbObjectId();
  // An existing block is returned as it is, without comparing its contents with the table.
  if (const KvDbObjectId known = KvDbSymUtil::getBlockId(arrow->name, database); !known.isNull()) return known;

  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  block->setName(arrow->name);
  for (const Stroke& stroke : arrow->strokes) block->appendKvDbEntity(polylineOf(stroke, database));
  return KvDbBlockTablePtr(database->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(block);
}
