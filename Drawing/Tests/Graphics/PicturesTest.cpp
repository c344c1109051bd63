// Pictures: what a drawing looks like on a device. Equal drawings give equal pictures, byte for byte.
#include "../../../Kernel/Tests/root/HostLocale.h"
#include "DrawingWithEverything.h"
#include "Gi/KvAbstractViewPE.h"
#include "GiContextForDbDatabase.h"
#include "RealDrawings.h"
#include "SvgDevice.h"
#include "TestReferences.h"

namespace {

// Model space, zoomed to its extents.
std::string pictureOf(KvDbDatabase* drawing) {
  // Declared before the device that gets its address, so it is destroyed after the device.
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  // The corners are given as min x, min y, max x, max y. A min y of 600 above a max y of 0 means
  // that y grows downwards, as in SVG.
  const auto device = SvgDevice::createObject(KvGsDCRect(0, 600, 800, 0));
  device->setUserGiContext(&context);
  const KvGsViewPtr view = device->createView();
  device->addView(view);
  view->setLineweightToDcScale(0.05);
  view->add(KvDbObjectPtr(drawing->getModelSpaceId().safeOpenObject()), nullptr);
  // The zoom needs the model in the view to have something to measure, so it follows add(), and
  // update() draws after both.
  KvAbstractViewPEPtr(view)->zoomExtents(view);
  device->update();
  return device->picture();
}

// Failures show the first different line only.
testing::AssertionResult sameText(const std::string& a, const std::string& b) {
  if (a == b) return testing::AssertionSuccess();
  // Both texts are equal before `at`, so the line start found in `a` holds for `b` too. On the
  // first line rfind() finds nothing, and npos + 1 wraps to 0. For "ab\ncd\n" and "ab\nce\n", `at`
  // is 4 and `start` is 3, which shows "cd" and "ce".
  const size_t at = std::ranges::mismatch(a, b).in1 - a.begin(), start = a.rfind('\n', at) + 1;
  return testing::AssertionFailure() << "at " << at << " of " << a.size() << " and " << b.size() << " bytes:\n"
                                     << a.substr(start, a.find('\n', at) - start) << '\n'
                                     << b.substr(start, b.find('\n', at) - start);
}

class Pictures : public References {
protected:
  // Six newlines are taken off as the part that is there whatever is drawn: a picture of one line
  // has seven. The result is unsigned, so the picture must have at least six.
  static size_t numLines(const std::string& picture) { return std::ranges::count(picture, '\n') - 6; }
};

TEST_F(Pictures, areTheSameAfterSavingAndReading) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  const std::string picture = pictureOf(drawing);
  // Two pictures with next to nothing in them would be equal as well, so the comparisons below
  // need a drawing that really shows something.
  EXPECT_GT(numLines(picture), 20u);
  for (const KvDb::DwgVersion version : kDxfVersions) {
    if (version >= KvDb::vAC18) { // older ones have no RGB colours
      EXPECT_TRUE(sameText(picture, pictureOf(throughFile(drawing, {KvDb::kDxf, version})))) << "DXF " << version;
    }
    if (version != KvDb::vAC12 && version != KvDb::vAC21) { // these cannot be written
      EXPECT_TRUE(sameText(picture, pictureOf(throughFile(drawing, {KvDb::kDwg, version})))) << "DWG " << version;
    }
  }
}

TEST_F(Pictures, areTheSameAfterUndo) {
  place(door);
  const std::string before = pictureOf(database);
  // The first door is placed before the record starts, so undo() must leave it alone and take back
  // what follows.
  database->startUndoRecord();
  place(door, {5, 5, 0});
  // This changes the block itself, so undo() has to restore the contents of the door as well as
  // remove the second insertion.
  kvThrowIfFailed(openAs<KvDbEntity>(addLine(door, {}, {9, 9, 0}))->setColorIndex(1));
  // Without a visible change, the comparison after undo() would prove nothing.
  EXPECT_NE(pictureOf(database), before);
  database->undo();
  EXPECT_TRUE(sameText(before, pictureOf(database)));
}

TEST_F(Pictures, doNotDependOnTheLocale) {
  place(door);
  const std::string picture = pictureOf(database);
  // Constructed after the first picture, so that just the second one is drawn while it exists.
  const TurkishHost host;
  EXPECT_TRUE(sameText(picture, pictureOf(database)));
}

// The paper of a new metric layout in a window, as a view with a size of its own and with a clip region.
TEST_F(Pictures, showEachViewInItsPlace) {
  addLine(database->getModelSpaceId(), {15, 60, 0}, {155, 160, 0});
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(database, false);
  // One window given with y down and with y up must yield the same polyline. The scale is the
  // smaller of 840 / 314.226 = 2.673 and 600 / 222.18 = 2.701. So x = 15 lands at 420 + (15 -
  // 128.5) * 2.673 = 116.59, and y = 60 at 300 - (60 - 97.5) * 2.673 = 400.25.
  const struct {
    KvGsDCRect paper;
    const char* line;
  } cases[] = {{{0, 600, 840, 0}, "<polyline points=\"116.59,400.25 490.84,132.92\""},
               {{0, 0, 840, 600}, "<polyline points=\"116.59,400.25 490.84,132.92\""}};
  for (const auto& c : cases) {
    const auto device = SvgDevice::createObject(c.paper);
    device->setUserGiContext(&context);
    const KvGsViewPtr view = device->createView(), hidden = device->createView();
    for (KvGsView* each : {view.get(), hidden.get()}) {
      device->addView(each);
      each->setView({128.5, 97.5, 1}, {128.5, 97.5, 0}, {0, 1, 0}, 314.226, 222.18, KvGsView::kParallel);
      each->add(KvDbObjectPtr(database->getModelSpaceId().safeOpenObject()), nullptr);
    }
    // Both views have the same camera and contents, so a hidden view that was still drawn would
    // make the count below 2.
    hidden->hide();
    const int triangle = 3;
    const KvGsDCPoint points[] = {{0, 0}, {10, 0}, {0, 10}};
    // One polygon of three corners, in device coordinates. The line lies outside this triangle and
    // is still expected in the text: clipping is written as a path and does not remove lines.
    view->setViewportClipRegion(1, &triangle, points);
    device->update();
    const std::string& picture = device->picture();
    EXPECT_EQ(numLines(picture), 1u) << picture;
    EXPECT_NE(picture.find(c.line), std::string::npos) << picture;
    // SVG has y down, so the corners stay as they are in that case. With y up they are mirrored in
    // the height of 600: y = 0 becomes 600 and y = 10 becomes 590.
    const bool isDown = c.paper.min.y > 0;
    EXPECT_NE(picture.find(isDown ? "M0.00,0.00L10.00,0.00L0.00,10.00Z" : "M0.00,600.00L10.00,600.00L0.00,590.00Z"),
              std::string::npos)
        << picture;
    // An update leaves nothing to do until a view is invalidated.
    EXPECT_FALSE(device->needsUpdate());
    view->invalidate();
    EXPECT_TRUE(device->needsUpdate());
  }
}

TEST_F(RealDrawings, lookTheSameAfterSavingAndReading) {
  // getenv() gives null for an unset variable, from which no path can be made. The empty path
  // stands for not writing the pictures to disk.
  const std::filesystem::path folder = std::getenv("KV_PICTURES") ? std::getenv("KV_PICTURES") : "";
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& file : all(extension)) {
      SCOPED_TRACE(file.name);
      const KvDbDatabasePtr drawing = services.readFile(streamOf(file.bytes()).get());
      const std::string picture = pictureOf(drawing);
      // Comes before the check of the version, so drawings that cannot be written back get their
      // picture too.
      if (!folder.empty()) std::ofstream(folder / (file.name + ".svg")) << picture;
      // One side has to be a std::string, since comparing two char pointers would compare
      // addresses.
      const KvDb::SaveType type = extension == std::string(".dwg") ? KvDb::kDwg : KvDb::kDxf;
      const KvDb::DwgVersion version = drawing->originalFileVersion();
      if (version == KvDb::vAC14 || (type == KvDb::kDwg && version == KvDb::vAC21)) continue; // cannot be written
      EXPECT_TRUE(sameText(picture, pictureOf(throughFile(drawing, {type, version}))));
    }
}

} // namespace
