// Lets GDAL read our files, and compares what it finds with what was drawn. cmake/scripts/check-dxf-with-gdal runs
// this.
#include "Db2dPolyline.h"
#include "DbAttribute.h"
#include "DbBlockReference.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbPolyline.h"
#include "DbText.h"
#include "DbUtils.h"
#include "DbVersions.h"
#include "TestDxf.h"
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace {

// Draws a few entities, writes them as DXF in several versions and compares what ogr2ogr makes of
// each file with a list of expected shapes. The helper draw appends an entity to its block, sets
// its layer and only then lets the caller fill it in. The files pass through a temporary folder:
// shapesReadByGdal writes the drawing there, runs the program and takes the CSV list apart.
// Without the environment variable KV_OGR2OGR the test is skipped.
template<class Entity, class Fill> KvDbObjectId draw(const KvDbObjectId& block, const KvChar* layer, Fill fill) {
  const KvSmartPtr<Entity> entity = Entity::createObject();
  const KvDbObjectId id = KvDbBlockTableRecordPtr(block.safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(entity);
  EXPECT_EQ(entity->setLayer(layer), eOk);
  fill(*entity);
  return id;
}

struct Shape { // as GDAL describes it
  std::string geometry, layer, text;
  bool operator==(const Shape&) const = default;
};
// GoogleTest prints shapes with this when a comparison fails.
std::ostream& operator<<(std::ostream& out, const Shape& shape) {
  return out << shape.geometry << " on " << shape.layer << " \"" << shape.text << "\"";
}

// Runs ogr2ogr, whose output has a heading and then a line "geometry",layer,text for each entity.
// From AC1021 on GDAL does not know the encoding by itself.
std::vector<Shape> shapesReadByGdal(const std::string& program, const std::string& file, bool isUtf8) {
  const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "kv-gdal";
  std::filesystem::create_directories(folder);
  const std::string drawing = (folder / "drawing.dxf").string(), list = (folder / "list.csv").string();
  // The stream is a temporary, so the file is closed and complete before the program starts.
  std::ofstream(drawing, std::ios::binary) << file;
  const std::string command = "\"" + program + "\"" + (isUtf8 ? " --config DXF_ENCODING UTF-8" : "") +
                              " -f CSV -lco GEOMETRY=AS_WKT -select Layer,Text \"" + list + "\" \"" + drawing + "\"";
  EXPECT_EQ(std::system(command.c_str()), 0) << command;
  std::vector<Shape> shapes;
  std::ifstream lines(list);
  for (std::string line; std::getline(lines, line);) {
    // Geometries are quoted because they can contain commas. In "POINT Z (10 20 1)",NOTES,D1 the
    // last comma is at 25 and the quote before it at 18, so the layer starts at 20 and the text at
    // 26. This works as long as layers and texts have no commas or quotes themselves.
    const size_t end = line.rfind('"', line.rfind(',')), comma = line.find(',', end + 2);
    // Leaves out the heading, which does not begin with a quote.
    if (line.starts_with('"'))
      shapes.push_back({line.substr(1, end - 1), line.substr(end + 2, comma - end - 2), line.substr(comma + 1)});
  }
  // With the folder gone, the list of one version cannot be taken for that of the next if the
  // program fails.
  std::filesystem::remove_all(folder);
  return shapes;
}

} // namespace

TEST_F(DxfFiles, areReadByGdalAsTheyWereDrawn) {
  const char* const program = std::getenv("KV_OGR2OGR");
  if (!program) GTEST_SKIP() << "KV_OGR2OGR has to be the path of GDAL's program ogr2ogr";
  // The layers must exist before entities are put on them. The Ä in one name makes the comparison
  // depend on the encoding too.
  for (const KvChar* layer : {L"W\u00C4NDE", L"NOTES"})
    addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), layer);
  const KvDbObjectId model = database->getModelSpaceId();
  draw<KvDbLine>(model, L"W\u00C4NDE", [](KvDbLine& line) {
    // The end point's x needs nine significant digits, so a file that rounds to fewer does not
    // pass.
    line.setStartPoint({0.5, -2.5, 3});
    line.setEndPoint({1000000.25, 7.5, 3});
  });
  draw<KvDbPolyline>(model, L"W\u00C4NDE", [](KvDbPolyline& polyline) {
    // Gives the points (1, 1), (2, 4) and (4, 16). They are flat, and the elevation has to come
    // back as the z of each.
    for (const double x : {1, 2, 4}) polyline.addVertex({x, x * x});
    polyline.setElevation(3);
  });
  draw<KvDb2dPolyline>(model, L"NOTES", [](KvDb2dPolyline& polyline) {
    for (const double x : {5, 6}) {
      const KvDb2dVertexPtr vertex = KvDb2dVertex::createObject();
      vertex->setPosition({x, 0});
      polyline.appendVertex(vertex);
    }
    polyline.setElevation(2.5);
  });
  draw<KvDbText>(model, L"NOTES", [](KvDbText& text) {
    text.setPosition({8, 9, 1});
    // A caret begins an escape in DXF strings, so this one must survive both writing and reading.
    text.setTextString(L"T\u00FCr 2^3");
  });
  const KvDbObjectId door = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"DOOR");
  // The line starts at the origin, so the reference at (10, 20, 1) moves it to run from there to
  // (11, 20, 1). Being on layer 0 in the block, it is expected on the layer of the reference.
  draw<KvDbLine>(door, L"0", [](KvDbLine& line) { line.setEndPoint({1, 0, 0}); });
  draw<KvDbAttributeDefinition>(door, L"NOTES", [](KvDbAttributeDefinition& definition) {
    definition.setTag(L"NUMBER");
    definition.setTextString(L"D1");
  });
  draw<KvDbBlockReference>(model, L"W\u00C4NDE", [&](KvDbBlockReference& reference) {
    reference.setBlockTableRecord(door);
    reference.setPosition({10, 20, 1});
    // Comes last, when block and position are set: the attribute is expected at the reference's
    // position, with the definition's text D1 and layer NOTES.
    KvDbUtils::appendAttributeToBlockRef(&reference, door);
  });
  // The order counts, as whole lists are compared. The block reference has no shape of its own
  // here but yields the last two, its line and its attribute.
  const std::vector<Shape> drawn = {{"LINESTRING Z (0.5 -2.5 3,1000000.25 7.5 3)", "W\u00C4NDE", ""},
                                    {"LINESTRING Z (1 1 3,2 4 3,4 16 3)", "W\u00C4NDE", ""},
                                    {"LINESTRING Z (5 0 2.5,6 0 2.5)", "NOTES", ""},
                                    {"POINT Z (8 9 1)", "NOTES", "T\u00FCr 2^3"},
                                    {"LINESTRING Z (10 20 1,11 20 1)", "W\u00C4NDE", ""},
                                    {"POINT Z (10 20 1)", "NOTES", "D1"}};
  // The same list holds for each version, so older formats may not lose heights or letters either.
  for (const KvDb::DwgVersion version : kDxfVersions)
    EXPECT_EQ(shapesReadByGdal(program, fileOf(database, {KvDb::kDxf, version}), version > KvDb::vAC18), drawn)
        << KvDb::DwgVersionToStr(version);
}
