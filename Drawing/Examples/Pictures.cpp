// Pictures: a plan is drawn on a device, which writes the file plan.svg.
#include "Chapters.h"
#include "DbArc.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbLinetypeTable.h"
#include "DbLinetypeTableRecord.h"
#include "DbPolyline.h"
#include "DbText.h"
#include "DbTextStyleTableRecord.h"
#include "Gi/KvAbstractViewPE.h"
#include "GiContextForDbDatabase.h"
#include "SvgDevice.h"
#include <fstream>
#include <numbers>

namespace {

// Builds a floor plan in a new drawing and turns it into an SVG picture. The constructor of Plan
// opens the model space for writing, keeps it in model, and then adds the walls, doors, axes and
// title; model has to be set first, because add() appends to it. createPlan() hands the finished
// drawing on. showPictures() shows its model space in a view of an SvgDevice and writes the result
// to disk. Lengths are in centimetres, line weights in hundredths of a millimetre.
class Plan {
public:
  explicit Plan(KvDbHostAppServices& services) : drawing(services.createDatabase(true, KvDb::kMetric)) {
    drawing->setLWDISPLAY(true);
    model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
    addWalls();
    addDoors();
    addAxes();
    addTitle();
  }
  const KvDbDatabasePtr drawing;

private:
  // The record is named before it joins the table, where records are found by name. It stays open
  // for writing, so callers can go on filling it and ask for its objectId().
  template<class Record> static KvSmartPtr<Record> addRecord(const KvDbObjectId& table, const KvChar* name) {
    const KvSmartPtr<Record> record = Record::createObject();
    record->setName(name);
    KvDbSymbolTablePtr(table.safeOpenObject(KvDb::kForWrite))->add(record);
    return record;
  }
  KvDbObjectId addLayer(const KvChar* name, KvUInt16 color, int lineWeight) {
    const auto layer = addRecord<KvDbLayerTableRecord>(drawing->getLayerTableId(), name);
    layer->setColorIndex(color);
    layer->setLineWeight(KvDb::LineWeight(lineWeight));
    return layer->objectId();
  }
  template<class Entity> KvSmartPtr<Entity> add(const KvDbObjectId& layer) {
    const KvSmartPtr<Entity> entity = Entity::createObject();
    model->appendKvDbEntity(entity);
    kvThrowIfFailed(entity->setLayer(layer));
    return entity;
  }

  void addWalls() { // 24 cm thick, with an opening for each door
    const KvDbObjectId layer = addLayer(L"Walls", 8, 25);
    // These are centre lines; the width of 24 extends 12 to each side. The first one starts at x =
    // 300 and runs round the house to x = 390, which leaves 90 cm for the front door. The inner
    // wall is open from y = 210 to y = 300.
    const std::initializer_list<KvGePoint2d> walls[] = {
        {{300, 0}, {0, 0}, {0, 500}, {800, 500}, {800, 0}, {390, 0}}, {{500, 500}, {500, 300}}, {{500, 210}, {500, 0}}};
    for (const auto& points : walls) {
      const KvDbPolylinePtr wall = add<KvDbPolyline>(layer);
      for (const KvGePoint2d& point : points) wall->addVertex(point, 0, 24, 24);
    }
  }
  void addDoors() {
    const KvDbObjectId layer = addLayer(L"Doors", 5, 50);
    const auto block = addRecord<KvDbBlockTableRecord>(drawing->getBlockTableId(), L"Door");
    const KvDbLinePtr leaf = KvDbLine::createObject();
    leaf->setEndPoint({0, 90, 0});
    block->appendKvDbEntity(leaf);
    // The centre stays at the origin and the start angle at 0, so the arc runs from (90, 0) to (0,
    // 90), the free end of the leaf.
    const KvDbArcPtr swing = KvDbArc::createObject();
    swing->setRadius(90);
    swing->setEndAngle(std::numbers::pi / 2);
    kvThrowIfFailed(swing->setLineWeight(KvDb::LineWeight(13)));
    block->appendKvDbEntity(swing);
    for (const bool isInside : {false, true}) {
      const KvDbBlockReferencePtr door = add<KvDbBlockReference>(layer);
      door->setBlockTableRecord(block->objectId());
      // The position is the hinge. Unturned, the door fills the opening from x = 300 to 390.
      // Turned by 90 degrees, it fills the one from y = 210 to 300, and its open leaf points to
      // (410, 210).
      door->setPosition(isInside ? KvGePoint3d(500, 210, 0) : KvGePoint3d(300, 0, 0));
      door->setRotation(isInside ? std::numbers::pi / 2 : 0);
    }
  }
  void addAxes() {
    const auto dashed = addRecord<KvDbLinetypeTableRecord>(drawing->getLinetypeTableId(), L"Axis");
    dashed->setNumDashes(4);
    int i = 0;
    // A positive length is a dash, a negative one a gap, and 0 a dot.
    for (const double length : {40, -10, 0, -10}) dashed->setDashLengthAt(i++, length);
    const KvDbObjectId layer = addLayer(L"Axes", 1, 13);
    KvDbLayerTableRecordPtr(layer.safeOpenObject(KvDb::kForWrite))->setLinetypeObjectId(dashed->objectId());
    for (const double x : {0, 500, 800}) {
      const KvDbLinePtr axis = add<KvDbLine>(layer);
      axis->setStartPoint({x, -60, 0});
      axis->setEndPoint({x, 560, 0});
    }
  }
  void addTitle() {
    const auto style = addRecord<KvDbTextStyleTableRecord>(drawing->getTextStyleTableId(), L"Titles");
    style->setFileName(L"DejaVuSans.ttf"); // another installed font is used if it is missing
    const KvDbTextPtr title = add<KvDbText>(drawing->getLayerZeroId());
    title->setTextStyle(style->objectId());
    title->setTextString(L"Ground floor, 40 m\u00B2");
    title->setHeight(35);
    title->setPosition({0, -120, 0});
  }
  KvDbBlockTableRecordPtr model;
};

} // namespace

// The temporary Plan ends with this statement and lets go of the model space, while the returned
// pointer keeps the drawing alive.
KvDbDatabasePtr createPlan(KvDbHostAppServices& services) { return Plan(services).drawing; }

void showPictures(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = createPlan(services);
  constexpr KvUInt32 kWhite = 0xFFFFFF;
  // Declared before the device, so that it outlives the device, which gets its address.
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  context.setPaletteBackground(kWhite);

  const auto device = SvgDevice::createObject(KvGsDCRect(0, 600, 800, 0)); // a window of 800 x 600 pixels
  // This must come before createView(), which passes the context of the device on to the view.
  device->setUserGiContext(&context);
  device->setBackgroundColor(kWhite);
  const KvGsViewPtr view = device->createView();
  device->addView(view);
  view->add(KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject()), nullptr);
  // The walls, with weight 25, become 1.25 pixels wide. The swing of a door, with 13, would get
  // 0.65 and is raised to the 0.7 pixels that SvgWriter uses at least.
  view->setLineweightToDcScale(0.05); // 5 pixels for 1 mm
  KvAbstractViewPEPtr(view)->zoomExtents(view, nullptr, 1.05);
  device->update();
  std::ofstream("plan.svg") << device->picture();
  std::printf("plan.svg is written. Open it in a web browser.\n");
}
