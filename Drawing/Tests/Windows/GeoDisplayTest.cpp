// The marker and the maps that windows show if their drawing has a geographic location.
#include "DbDictionary.h"
#include "DbDictionaryVar.h"
#include "DbEntitiesModule.h"
#include "DbGeoData.h"
#include "DbGeoDataMarker.h"
#include "DbRoot/KvDbBaseGeoDataExportPE.h"
#include "Gi/KvGiViewportDraw.h"
#include "Gs/KvGsViewImpl.h"
#include "OpenWindow.h"
#include "TestLayouts.h"

namespace {

// Adds a geographic location to the layouts of the base fixture. The entities module is loaded in
// the constructor, before a test creates location data.
class GeoDisplay : public Layouts {
protected:
  GeoDisplay() { kvdbEntitiesModule(); }
  KvDbGeoDataPtr locate() {
    const KvDbGeoDataPtr location = KvDbGeoData::createObject();
    KvDbObjectId id;
    // The location is tied to model space before it is posted to the database, which is why the
    // marker is looked for in model views and not on the sheet.
    EXPECT_EQ(location->setBlockTableRecordId(database->getModelSpaceId()), eOk);
    EXPECT_EQ(location->postToDb(id), eOk);
    return location;
  }
};

// Counts the requests to draw maps and their provider text. It registers itself with the location
// class for as long as it lives and unregisters in the destructor, so the class is not left
// pointing to a destroyed object.
struct Maps : KvStaticRxObject<KvDbGeoDataChunksPE> {
  Maps() { KvDbGeoData::desc()->addX(KvDbGeoDataChunksPE::desc(), this); }
  ~Maps() { KvDbGeoData::desc()->delX(KvDbGeoDataChunksPE::desc()); }
  void drawChunks(KvGiViewportDraw* draw) override {
    // A real triangle is drawn, so the window gets geometry to handle and not just a call to
    // count.
    const KvGePoint3d corners[] = {{}, {1, 0, 0}, {1, 1, 0}};
    draw->geometry().polygon(3, corners);
    ++numMaps;
  }
  void drawProvidersString(KvGiViewportDraw*) override { ++numTexts; }
  bool isEnabled() override { return true; }
  int numMaps = 0, numTexts = 0;
};

} // namespace

TEST_F(GeoDisplay, marksTheLocationWhileItIsThere) {
  OpenWindow open(model);
  // The window is updated first, so each picture shows the drawing as it is at the time of the
  // call.
  const auto picture = [&open] {
    open.update();
    return open.views().begin()->second;
  };
  const std::string empty = picture();
  const KvDbGeoDataPtr location = locate();
  const std::string marked = picture();
  EXPECT_NE(marked, empty);
  // Hiding the marker must give exactly the picture from before the location existed, and showing
  // it again the same marked one.
  database->setGEOMARKERVISIBILITY(0);
  EXPECT_EQ(picture(), empty);
  database->setGEOMARKERVISIBILITY(1);
  EXPECT_EQ(picture(), marked);
  EXPECT_EQ(location->erase(), eOk);
  EXPECT_EQ(picture(), empty);
}

TEST_F(GeoDisplay, marksNothingOnPaper) {
  database->setCurrentLayout(first);
  const KvDbObjectId viewport = addViewport(first);
  OpenWindow open(first);
  open.update();
  // The pictures are copied before the location is added, to be compared view by view later.
  const auto before = open.views();
  locate();
  for (const KvDbObjectId& active : {look(first)->overallVportId(), viewport}) {
    EXPECT_TRUE(open.window->setActiveViewport(active));
    open.update();
    // With the overall viewport active no picture may change. With the inner viewport active its
    // own view alone gets the marker, since it looks into model space.
    for (const auto& [view, picture] : open.views())
      EXPECT_EQ(picture != before.at(view), view.first == viewport && active == viewport);
  }
}

TEST_F(GeoDisplay, leavesTheMarkerOutOfExtents) {
  OpenWindow open(model);
  const KvGsViewImplPtr view = KvGsViewImpl::cast(open.window->viewAt(0));
  KvGeBoundBlock3d extents;
  const KvDbGeoDataPtr location = locate();
  open.update();
  // The location is the sole thing shown, so a marker that counted would give extents where none
  // are expected.
  EXPECT_FALSE(view->viewExtents(extents));
}

TEST_F(GeoDisplay, showsMapsInTheViewportsThatWantThem) {
  // Declared ahead of the window and so destroyed after it: the window can still reach the maps
  // while it closes.
  Maps maps;
  locate();
  OpenWindow open(model);
  open.update();
  // A location alone is not enough; the viewport has to ask for maps.
  EXPECT_EQ(maps.numMaps, 0);
  const KvDbObjectPtr viewport = look(model)->activeViewportId().safeOpenObject(KvDb::kForWrite);
  viewport->createExtensionDictionary();
  const KvDbDictionaryPtr variables = KvDbDictionary::createObject();
  // The mode is looked up on the viewport itself, through its extension dictionary, the variable
  // dictionary in it, and the entry GEOMAPMODE.
  KvDbDictionaryPtr(viewport->extensionDictionary().safeOpenObject(KvDb::kForWrite))
      ->setAt(L"AcDbVariableDictionary", variables);
  const KvDbDictionaryVarPtr mode = KvDbDictionaryVar::createObject();
  variables->setAt(L"GEOMAPMODE", mode);
  mode->setValue(2);
  open.update();
  EXPECT_EQ(maps.numMaps, 1);
  EXPECT_EQ(maps.numTexts, 1);
  mode->setValue(0);
  open.update();
  // The count stays at 1 after another update, so mode 0 stops the drawing of maps.
  EXPECT_EQ(maps.numMaps, 1);
  mode->setValue(1);
  open.update();
  database.release(); // the window lives longer
}

TEST_F(GeoDisplay, exportsOnlyViewsFromAbove) {
  KvStaticRxObject<KvDbBaseGeoDataExportPE> exports;
  KvDbDatabase::desc()->addX(KvDbBaseGeoDataExportPE::desc(), &exports);
  const KvSmartPtr<KvDbBaseDatabasePE> access = KvDbBaseDatabasePE::cast(database);
  // Null without a location, even though the export extension is registered.
  EXPECT_TRUE(access->getGeoData(database, nullptr, nullptr).isNull());
  locate();
  EXPECT_FALSE(access->getGeoData(database, nullptr, nullptr).isNull());
  OpenWindow open(model);
  const KvGsViewPtr view = open.window->viewAt(0);
  EXPECT_FALSE(access->getGeoData(database, open.window, view).isNull());
  // The camera now looks from (1, 1, 1) to the origin, so it is no longer straight above and the
  // same call must return null.
  view->setView({1, 1, 1}, {}, KvGeVector3d::kYAxis, 1, 1, KvGsView::kParallel);
  EXPECT_TRUE(access->getGeoData(database, open.window, view).isNull());
  // The extension lives on the stack and has to be removed before the test returns.
  KvDbDatabase::desc()->delX(KvDbBaseGeoDataExportPE::desc());
}
