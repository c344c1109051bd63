// A metric drawing with its three layouts, and a reactor that logs layout events.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbLayoutManager.h"
#include "DbPlotSettingsValidator.h"
#include "DbSetPlotSettingsPE.h"
#include "DbViewTable.h"
#include "Layouts/DbLayoutImpl.h"
#include "Viewports/DbViewportImpl.h"
#include "TestDrawing.h"
#include <functional>

using Page = KvDbPlotSettings;
using Ids = std::vector<KvDbObjectId>;
// GoogleTest finds this function by the type of its argument and uses it in failure messages, also
// for the elements of Ids. The handle is printed in decimal: 1F appears as #31.
inline void PrintTo(const KvDbObjectId& id, std::ostream* out) { *out << '#' << KvUInt64(id.getHandle()); }

// Turns layout events into text, one entry per event with the name it concerns. A rename from A to
// B that is announced and completed reads "renaming A;renamed B;", and one that is given up reads
// "renaming A;still A;".
struct Tabs : KvStaticRxObject<KvDbLayoutManagerReactor> {
  std::string heard;
  // Called during each event, so that a test can act in the middle of an operation. The default
  // does nothing, but it must exist: calling an empty std::function would throw.
  std::function<void(const std::string&)> onNotice = [](const std::string&) {};
  std::string take() { return std::exchange(heard, ""); }
  // The entry is logged before onNotice is called. If that causes further events, they follow the
  // one that led to them. onNotice receives the text without the semicolon.
  void note(const char* what, Name name) {
    heard += what + name.toUtf8() + ";";
    onNotice(what + name.toUtf8());
  }
  void layoutCreated(Name name, Layout) override { note("created ", name); }
  void layoutToBeRemoved(Name name, Layout) override { note("removing ", name); }
  void layoutRemoved(Name name, Layout) override { note("removed ", name); }
  void abortLayoutRemoved(Name name, Layout) override { note("kept ", name); }
  void layoutToBeRenamed(Name from, Name, Layout) override { note("renaming ", from); }
  void layoutRenamed(Name, Name to, Layout) override { note("renamed ", to); }
  void abortLayoutRename(Name from, Name, Layout) override { note("still ", from); }
  void layoutToBeDeactivated(Name name, Layout) override { note("leaving ", name); }
  void layoutSwitched(Name name, Layout) override { note("at ", name); }
  void layoutsReordered() override { note("reordered", L""); }
};

// Looks up the layouts and creates a view before the constructor body registers `tabs`, so the log
// starts empty, without events from setting up the drawing. Helpers take and return ids where
// possible, and open objects only for as long as they need them.
class Layouts : public TestDrawing {
protected:
  explicit Layouts(KvDb::MeasurementValue measurement = KvDb::kMetric) : TestDrawing(measurement) {
    services.layoutManager()->addReactor(&tabs);
  }
  // The layout manager refers to `tabs`, which is destroyed right after this body, while the
  // services live on in the base class.
  ~Layouts() override { services.layoutManager()->removeReactor(&tabs); }

  static KvDbLayoutPtr look(const KvDbObjectId& id) { return id.safeOpenObject(); }
  static KvDbLayoutPtr edit(const KvDbObjectId& id) { return openAs<KvDbLayout>(id); }
  static Ids all(const KvDbObjectIdArray& ids) { return Ids(ids.begin(), ids.end()); }
  // Keeps the order of the activity iterator, so that a test can compare the whole stack with an
  // expected list.
  static Ids stackOf(const KvDbObjectId& layout) {
    Ids ids;
    for (const auto it = kvdbNewViewportsActivityIterator(look(layout)); !it->done(); it->step())
      ids.push_back(it->objectId());
    return ids;
  }
  // Appends to the block of the given layout, whichever layout is current. A height of 20 shows
  // 1000 units, which is a scale of 1:50, and the width of 40 shows 2000 units.
  static KvDbObjectId addViewport(const KvDbObjectId& layout, const KvGePoint3d& center = {100, 100, 0}) {
    const KvDbViewportPtr viewport = KvDbViewport::createObject();
    viewport->setDatabaseDefaults(layout.database());
    viewport->setCenterPoint(center);
    viewport->setWidth(40);
    viewport->setHeight(20);
    viewport->setViewHeight(1000);
    return openAs<KvDbBlockTableRecord>(look(layout)->getBlockTableRecordId())->appendKvDbEntity(viewport);
  }
  KvDbPlotSettingsPtr addSetup(const KvChar* name = L"Setup") {
    const KvDbPlotSettingsPtr setup = Page::createObject();
    // The name comes first, because the setup is entered in the dictionary under it.
    setup->setPlotSettingsName(name);
    setup->addToPlotSettingsDict(database);
    return setup;
  }

  // Sets all values to non-default ones.
  void fillSetup(Page* setup) {
    // This extension sets the fields one by one, and they need not agree with each other: the
    // scale type below is 1:50, the print scale 13:14 and the scale factor 15. The numbers from 1
    // to 17 are each used once for margins, sizes, origins, window and scales, so that two
    // exchanged fields show up in a comparison.
    const KvSmartPtr<KvDbSetPlotSettingsPE> raw = KvDbSetPlotSettingsPE::cast(setup);
    setup->setPlotSettingsName(L"Full");
    EXPECT_EQ(raw->setPlotCfgName(setup, L"Plotter.pc3"), eOk);
    EXPECT_EQ(raw->setPlotLayoutFlags(setup, 0x214B), eOk);
    EXPECT_EQ(raw->setMargins(setup, 1, 2, 3, 4), eOk);
    EXPECT_EQ(raw->setPlotPaperSize(setup, 5, 6), eOk);
    EXPECT_EQ(raw->setMediaName(setup, L"Roll"), eOk);
    EXPECT_EQ(raw->setOrigin(setup, {7, 8}), eOk);
    EXPECT_EQ(raw->setPlotPaperUnits(setup, Page::kPixels), eOk);
    EXPECT_EQ(raw->setPlotRotation(setup, Page::k270degrees), eOk);
    EXPECT_EQ(raw->setPlotType(setup, Page::kView), eOk);
    EXPECT_EQ(raw->setPlotWindowArea(setup, 9, 10, 11, 12), eOk);
    // `view` is the record "Entrance" created with the fixture, which fits the plot type kView set
    // above.
    EXPECT_EQ(raw->setPlotView(setup, view), eOk);
    EXPECT_EQ(raw->setPrintScale(setup, 13, 14), eOk);
    EXPECT_EQ(raw->setStyleSheet(setup, L"Gray.ctb"), eOk);
    EXPECT_EQ(raw->setScaleType(setup, Page::k1_50), eOk);
    EXPECT_EQ(raw->setScaleFactor(setup, 15), eOk);
    setup->setPaperImageOrigin({16, 17});
    EXPECT_EQ(setup->setShadePlot(Page::kVisualStyle, styleNamed(L"Shaded")), eOk);
    setup->setShadePlotResLevel(Page::kCustom);
    setup->setShadePlotCustomDPI(1200);
    setup->setPlotTransparency(true);
  }
  KvDbObjectId styleNamed(const KvChar* name) const {
    return openAs<KvDbDictionary>(database->getVisualStyleDictionaryId(true), KvDb::kForRead)->getAt(name);
  }

  Tabs tabs;
  KvDbPlotSettingsValidator* const validator = services.plotSettingsValidator();
  // The base class has already initialized the drawing when these members are set. They remain
  // valid if a test renames a layout, since an id does not depend on the name.
  const KvDbObjectId model = database->findLayoutNamed(L"Model"), first = database->findLayoutNamed(L"Layout1"),
                     second = database->findLayoutNamed(L"Layout2");
  const KvDbObjectId view = addRecord<KvDbViewTableRecord>(database->getViewTableId(), L"Entrance");
};
