// Windows and plots: a layout with three viewports is shown in a window, which follows every change. Then all layouts
// are plotted.
#include "Chapters.h"
#include "DbBlockTableRecord.h"
#include "DbCircle.h"
#include "DbDictionary.h"
#include "DbGsManager.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbViewport.h"
#include "Ge/KvGeBoundBlock3d.h"
#include "SvgDevice.h"
#include <cmath>
#include <fstream>

namespace {

// A viewport with its centre and size on the paper, in mm, that shows the model around a point.
KvDbViewportPtr addViewport(KvDbBlockTableRecord* paper, const KvGePoint3d& center, double width, double height,
                            const KvGePoint2d& shown, double scale) {
  const KvDbViewportPtr viewport = KvDbViewport::createObject();
  viewport->setDatabaseDefaults(paper->database());
  viewport->setCenterPoint(center);
  viewport->setWidth(width);
  viewport->setHeight(height);
  viewport->setViewCenter(shown);
  viewport->setCustomScale(scale);
  paper->appendKvDbEntity(viewport);
  viewport->setOn();
  return viewport;
}

// The edges of the house above the plan, which is flat: 2.5 m to the eaves, and 4 m to the ridge.
KvDbObjectId addRoof(KvDbDatabase* drawing) { // returns its layer
  const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
  layer->setName(L"Roof");
  KvDbLayerTablePtr(drawing->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(layer);
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  const KvGePoint3d edges[][2] = {{{0, 0, 0}, {0, 0, 250}},         {{800, 0, 0}, {800, 0, 250}},
                                  {{0, 0, 250}, {800, 0, 250}},     {{0, 0, 250}, {150, 250, 400}},
                                  {{800, 0, 250}, {650, 250, 400}}, {{150, 250, 400}, {650, 250, 400}}};
  for (const auto& edge : edges) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setStartPoint(edge[0]);
    line->setEndPoint(edge[1]);
    model->appendKvDbEntity(line);
    kvThrowIfFailed(line->setLayer(layer->objectId()));
  }
  return layer->objectId();
}

// On A4: the plan at 1:50, since it is drawn in cm, a door in a circle at 1:20, and the house from the front
// at 1:100. The roof is hidden in the first two.
void fillSheet(KvDbDatabase* drawing) {
  KvDbObjectIdArray hidden;
  hidden.append(addRoof(drawing));
  const KvDbBlockTableRecordPtr paper = drawing->getPaperSpaceId().safeOpenObject(KvDb::kForWrite);
  addViewport(paper, {85, 121, 0}, 170, 146, {400, 210}, 10.0 / 50)->freezeLayersInViewport(hidden);

  const KvDbCirclePtr edge = KvDbCircle::createObject();
  edge->setCenter({220, 140, 0});
  edge->setRadius(32);
  paper->appendKvDbEntity(edge);
  const KvDbViewportPtr detail = addViewport(paper, {220, 140, 0}, 64, 64, {345, 45}, 10.0 / 20);
  detail->setNonRectClipEntityId(edge->objectId());
  detail->setNonRectClipOn();
  detail->freezeLayersInViewport(hidden);

  const KvDbViewportPtr front = addViewport(paper, {85, 22, 0}, 170, 44, {400, 200}, 10.0 / 100);
  front->setViewDirection(-KvGeVector3d::kYAxis);
}

void write(const std::string& name, const SvgDevice& device) {
  std::ofstream(name) << device.picture();
  std::printf("%s is written.\n", name.c_str());
}

KvGiContextForDbDatabasePtr contextFor(KvDbDatabase* drawing, bool isPlot) {
  const KvGiContextForDbDatabasePtr context = KvGiContextForDbDatabase::createObject();
  context->setDatabase(drawing);
  context->setPlotGeneration(isPlot);
  return context;
}

void showOnScreen(KvDbDatabase* drawing) {
  const auto device = SvgDevice::createObject(KvGsDCRect(0, 600, 840, 0));
  const KvGiContextForDbDatabasePtr context = contextFor(drawing, false);
  KvDbGsManager::setupPalette(device, context);
  const KvGsLayoutHelperPtr window = KvDbGsManager::setupActiveLayoutViews(device, context);
  window->update();
  std::printf("The window has %d views.", window->numViews());
  fillSheet(drawing); // the window follows
  std::printf(" Now it %s to be drawn again", device->needsUpdate() ? "needs" : "does not need");
  window->update();
  std::printf(", and has %d.\n", window->numViews());
  write("sheet.svg", *device);
}

// Plots a layout on the paper of its page setup. Without a paper, everything in the layout is shown on A4.
KvSmartPtr<SvgDevice> plot(KvDbDatabase* drawing, const KvDbObjectId& layoutId) {
  constexpr KvUInt32 kWhite = 0xFFFFFFFF;
  drawing->setCurrentLayout(layoutId); // the first time, this gives the layout its paper
  const KvDbLayoutPtr layout = layoutId.safeOpenObject();
  double width, height;
  layout->getPlotPaperSize(width, height);
  const bool hasPaper = width > 0 && height > 0;
  if (!hasPaper) width = 297, height = 210;
  const KvDbLayout::PlotRotation rotation = layout->plotRotation();
  if (rotation == KvDbLayout::k90degrees || rotation == KvDbLayout::k270degrees) std::swap(width, height);
  // 5 dots for each mm, or about one for each pixel of a paper that is measured in pixels, as if these were mm
  const int dotsPerInch = layout->plotPaperUnits() == KvDbLayout::kPixels ? 25 : 127;
  const KvGsDCRect paper(0, 0, std::lround(width * dotsPerInch / 25.4), std::lround(height * dotsPerInch / 25.4));

  const auto device = SvgDevice::createObject(paper);
  const KvGiContextForDbDatabasePtr context = contextFor(drawing, true);
  KvDbGsManager::setupPalette(device, context, nullptr, kWhite); // model space would be black
  device->setBackgroundColor(context->paletteBackground());      // there is only paper
  const KvGsLayoutHelperPtr window = KvDbGsManager::setupActiveLayoutViews(device, context);
  const KvSmartPtr<KvDbBaseDatabasePE> access = KvDbBaseDatabasePE::cast(drawing);
  KvGsDCRect printable;
  KvGeBoundBlock3d extents;
  if (hasPaper)
    access->applyLayoutSettings(printable, window, drawing, 0, dotsPerInch);
  else
    access->zoomToExtents(paper, window, drawing, extents);
  window->update();
  return device;
}

} // namespace

void showWindows(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = createPlan(services);
  drawing->setCurrentLayout(L"Layout1");
  showOnScreen(drawing);
  const KvDbDictionaryPtr layouts = drawing->getLayoutDictionaryId(false).safeOpenObject();
  for (const KvDbDictionaryIterator& layout : *layouts)
    write("plot-" + layout.name().toUtf8() + ".svg", *plot(drawing, layout.objectId()));
}
