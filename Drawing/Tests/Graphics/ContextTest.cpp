// What the graphics system learns about a drawing, its settings and its layouts.
#include "DbDictionary.h"
#include "DbMaterial.h"
#include "DbNames.h"
#include "DbRasterVariables.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DrawnLines.h"
#include "Gi/KvGiContextualColors.h"
#include "Gi/KvGiSelectionStyle.h"
#include "Gi/KvPsPlotStyleData.h"
#include "Gi/KvGiWorldDraw.h"
#include "GiContextForDbDatabase.h"
#include "Growth.h"
#include "Gs/KvGsViewImpl.h"
#include "ResBuf.h"
#include "TestLayouts.h"
#include "TestReferences.h"
#include <map>

namespace {

using Context = KvGiContextForDbDatabase;

// Checks what a KvGiContextForDbDatabase tells the graphics system. The fixture attaches a context
// to the drawing of References; tests then change settings of the drawing or of the services and
// ask again, draw through the context into DrawnLines, or hand it to a view. Several tests release
// a drawing while a context or a view still refers to it, and expect that they let go of it. The
// last test uses the fixture for layouts and a context of its own.
class Contexts : public References {
protected:
  Contexts() { context.setDatabase(database); }
  KvStaticRxObject<Context> context;
};

TEST_F(Contexts, returnTheSettingsOfDrawingAndApplication) {
  // Never gets a database and so shows what a context answers without one.
  const KvStaticRxObject<Context> defaults;
  services.setXFADECTL(70);
  // A negative percentage has to come out as 0, not as a huge number in the unsigned result.
  services.setLAYLOCKFADECTL(-5);
  services.setLINESMOOTHING(1);
  services.setTEXTFILL(false);
  services.setLTGAPSELECTION(true);
  database->setXREFOVERRIDE(1);
  EXPECT_EQ(context.fadingIntensityPercentage(Context::kReferenceEditingFading), 70u);
  EXPECT_EQ(context.fadingIntensityPercentage(Context::kLockedLayerFading), 0u);
  EXPECT_EQ(context.fadingIntensityPercentage(Context::FadingType(3)), 0u);
  EXPECT_EQ(context.antiAliasingMode(), 1u);
  EXPECT_TRUE(context.linetypeGapsSelection() && context.xrefPropertiesOverride() && !context.fillTtf());

  database->setDISPSILH(true);
  EXPECT_EQ(context.displaySilhouettes(), Context::kSilhouettesWanted);
  // The answer is a set of flags: forcing adds one and must keep the one that comes from DISPSILH.
  context.setForceDisplaySilhouettes(true);
  EXPECT_EQ(context.displaySilhouettes(), Context::kSilhouettesWanted | Context::kModelerSilhouettes);

  // The context must not keep the drawing alive. From here on it answers as if it had never had
  // one, although the services still hold 70 for the fading and true for the gaps.
  database.release();
  EXPECT_EQ(context.getDatabase(), nullptr);
  EXPECT_EQ(context.fadingIntensityPercentage(Context::kReferenceEditingFading), 0u);
  EXPECT_FALSE(context.linetypeGapsSelection() || context.xrefPropertiesOverride());
  EXPECT_EQ(context.fillTtf(), defaults.fillTtf());
}

TEST_F(Contexts, giveSelectedObjectsAGlowInTheColourOfTheUser) {
  KvGiSelectionStyle style;
  EXPECT_EQ(context.selectionStyle(0, style), 1u);
  EXPECT_EQ(style.entries[1].edge.color, KvCmEntityColor(48, 115, 250));
  services.setSELECTIONEFFECTCOLOR(3);
  // The same style is filled again on each call, so every value checked below must be written anew
  // and not remain from an earlier call.
  context.selectionStyle(0, style);
  EXPECT_EQ(style.entries[3].face.color.colorIndex(), 3);
  EXPECT_FALSE(style.entries[0].edge.color.isByACI()) << "not selected";
  services.setSELECTIONEFFECT(0);
  context.selectionStyle(0, style);
  EXPECT_EQ(style.entries[3].edge.mode, 0x13u);
  EXPECT_EQ(style.entries[1].edge.width, 0);
}

TEST_F(Contexts, changeNothingWhenTheyAreAsked) {
  // Joins the names in the dictionary of named objects, so that an entry created by a mere
  // question shows up as a difference.
  const auto names = [&] {
    std::string all;
    const auto named = openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId(), KvDb::kForRead);
    for (KvDbDictionaryIterator& entry : *named) all += entry.name().toUtf8() + ";";
    return all;
  };
  const std::string before = names();
  KvPsPlotStyleData style;
  EXPECT_EQ(context.imageQuality(), Context::kImageQualityHigh);
  context.plotStyle(database->getModelSpaceId(), style);
  EXPECT_EQ(names(), before);
  // Opened for writing only after the names have been compared, so that whatever this adds to the
  // drawing does not count.
  openRasterVariables(database, KvDb::kForWrite)->setImageQuality(KvDbRasterVariables::kDraft);
  EXPECT_EQ(context.imageQuality(), Context::kImageQualityDraft);
}

TEST_F(Contexts, findMaterialsAndObjectsOfOtherDrawings) {
  const KvDbObjectId global = database->globalMaterialId();
  // Without a database, the name is looked up in the drawing of the context.
  EXPECT_EQ(context.getStubByMatName(nullptr, L"Global"), global);
  EXPECT_EQ(context.getStubByMatName(KvDbObjectPtr(global.safeOpenObject()), L"Global"), nullptr) << "not a database";
  EXPECT_EQ(context.getStubByMaterialId(database, global.getHandle()), global);
  // The handle does exist in this drawing, but it belongs to a block.
  EXPECT_EQ(context.getStubByMaterialId(database, door.getHandle()), nullptr) << "not a material";

  const KvDbDatabasePtr other = services.createDatabase();
  // An id leads to its own drawing, so the context can open objects of a drawing it is not
  // attached to.
  const KvSmartPtr<KvGiDrawable> theirs = context.openDrawable(other->getModelSpaceId());
  EXPECT_EQ(theirs->id(), other->getModelSpaceId());
  EXPECT_EQ(context.openDrawable(nullptr).get(), nullptr);
}

// Draws exactly one line, so that leaving it out lowers the number of drawn lines by one.
class SectionMark : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(SectionMark);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override {
    const KvGePoint3d ends[] = {{0, 0, 0}, {1, 1, 0}};
    draw->geometry().polyline(2, ends);
    // Says that the drawing is complete and does not depend on the viewport.
    return true;
  }
};
KvRxObjectPtr SectionMark::pseudoConstructor() { return KvDbNewObject<SectionMark>::createObject(); }
KV_DEFINE_MEMBERS(SectionMark, KvDbEntity, SectionMark::pseudoConstructor, 0, 0, 0, L"SectionMark", L"SECTIONMARK",
                  L"AcModelDocObj", 0);

TEST_F(Contexts, leaveOutModelDocumentationInMarkedBlocks) {
  // The class has to be registered before an object of it can be created.
  SectionMark::rxInit();
  block(door)->appendKvDbEntity(SectionMark::createObject());
  const auto drawn = [&] {
    // A new collection for each call, or the lines of the earlier drawing would be counted again.
    DrawnLines lines(context);
    lines.draw(block(door));
    return lines.all.size();
  };
  EXPECT_EQ(drawn(), 2u);
  // Extended data can only be stored under the name of a registered application.
  database->newRegApp(L"AcSynergy");
  // Group code 1001 starts the data of an application, and 1070 holds a 16-bit integer.
  const KvResBufPtr mark = KvResBuf::newRb(1001, L"AcSynergy");
  mark->setNext(KvResBuf::newRb(1070, KvInt16(1)));
  block(door)->setXData(mark);
  // The line of the door itself remains; only the mark is left out.
  EXPECT_EQ(drawn(), 1u);
  // The drawing still owns a mark, so it must go before the class of the mark does.
  database.release();
  SectionMark::rxUninit();
}

TEST_F(Contexts, keepTheColoursOfAViewInStepWithItsKind) {
  context.enableContextualColorsManagement(true);
  KvGsClientViewInfo info;
  context.fillGsClientViewInfo(door, info);
  EXPECT_EQ(info.viewportObjectId, door);
  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  view->init(nullptr, &info, false);
  // The update is given only the view, yet its effect is read from info. That works because both
  // refer to the same object for the colours.
  const auto typeAfter = [&] {
    context.updateContextualColors(view);
    return info.contextualColors->visualType();
  };
  EXPECT_EQ(typeAfter(), KvGiContextualColorsImpl::k2dModel);
  view->setMode(KvDb::kWireframe);
  EXPECT_EQ(typeAfter(), KvGiContextualColorsImpl::k3dParallel);
  view->setView({0, 0, 1}, {}, KvGeVector3d::kYAxis, 1, 1, KvGsView::kPerspective);
  EXPECT_EQ(typeAfter(), KvGiContextualColorsImpl::k3dPerspective);
  // The view learns of changed flags through another init(). The kind of the layout then takes
  // precedence over wireframe and perspective.
  info.viewFlags = KvGsClientViewInfo::kWholeLayout;
  view->init(nullptr, &info, false);
  EXPECT_EQ(typeAfter(), KvGiContextualColorsImpl::kLayout);
}

TEST_F(Contexts, letViewsShowObjectsWithoutKeepingThemOpen) {
  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  view->init(nullptr, nullptr, false);
  view->setUserGiContext(&context);
  view->add(block(door), nullptr);
  KvGeBoundBlock3d extents;
  EXPECT_TRUE(view->viewExtents(extents));
  // getObjectPtr() looks at the object without opening it; opening it here would make the check
  // meaningless.
  EXPECT_FALSE(static_cast<const KvDbObject*>(door->getObjectPtr())->isReadEnabled());
  // Reaches beyond the earlier contents, so extents remembered from the first call would be wrong.
  addLine(door, {}, {100, 0, 0});
  view->viewExtents(extents);
  EXPECT_EQ(extents.maxPoint().x, 100);
  EXPECT_EQ(block(door)->erase(), eOk);
  EXPECT_FALSE(view->viewExtents(extents));
}

TEST_F(Contexts, letViewsReadEachLayerOnce) {
  struct Counting : KvStaticRxObject<KvGiContextForDbDatabase> {
    KvSmartPtr<KvGiDrawable> openDrawable(KvDbStub* id) override {
      // Counts before forwarding, so attempts that open nothing count as well.
      ++numOpened[id];
      return KvGiContextForDbDatabase::openDrawable(id);
    }
    std::map<KvDbStub*, int> numOpened;
  } counting;
  counting.setDatabase(database, false);
  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  view->setUserGiContext(&counting);
  // Three lines on the same layer: a view that looked up the layer for each line would open it
  // three times.
  for (double x = 0; x < 3; ++x)
    view->add(KvDbObjectPtr(addLine(database->getModelSpaceId(), {x, 0, 0}, {x, 1, 0}).safeOpenObject()), nullptr);
  KvGeBoundBlock3d extents;
  EXPECT_TRUE(view->viewExtents(extents));
  // An id that was never opened would give 0 here, so the check also fails if the view ignores the
  // layer.
  EXPECT_EQ(counting.numOpened[database->getLayerZeroId()], 1);
}

TEST_F(Contexts, letViewsOutliveTheirDrawing) {
  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  const KvGiContextForDbDatabasePtr own = KvGiContextForDbDatabase::createObject();
  KvDbDatabasePtr other = database->appServices()->createDatabase();
  own->setDatabase(other);
  KvGsClientViewInfo info;
  own->fillGsClientViewInfo(other->activeViewportId(), info);
  view->init(nullptr, &info, false);
  view->setUserGiContext(own);
  view->setFrozenLayers({other->getLayerZeroId()});
  view->add(KvDbObjectPtr(other->getModelSpaceId().safeOpenObject()), nullptr);
  // The view now shows blocks of two drawings, of which only the other one is about to close.
  view->add(block(door), nullptr);
  // The view still has an id of a viewport, an id of a layer, a drawable and a context that all
  // came from this drawing.
  other.release();
  KvGeBoundBlock3d extents;
  // The result does not matter; the call must merely not touch anything of the closed drawing.
  view->viewExtents(extents);
  view->clientViewInfo(info);
  EXPECT_EQ(info.viewportObjectId, nullptr);
  KvArray<KvDbStub*> frozen;
  view->frozenLayers(frozen);
  EXPECT_TRUE(frozen.isEmpty());
  own->setDatabase(database);
  EXPECT_TRUE(view->viewExtents(extents)) << "what belongs to another drawing stays";
  own->setDatabase(nullptr);
}

TEST_F(Contexts, letViewsForgetSettingsOfAClosedDrawingThatTheyDoNotShow) {
  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  KvDbDatabasePtr other = database->appServices()->createDatabase();
  // The frozen layer is the only link to the drawing: there is no context and no drawable through
  // which the view could hear of its end.
  view->setFrozenLayers({other->getLayerZeroId()});
  other.release();
  KvArray<KvDbStub*> frozen;
  view->frozenLayers(frozen);
  EXPECT_TRUE(frozen.isEmpty());
}

TEST_F(Contexts, letViewsShowManyObjectsInLinearTime) {
  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  std::vector<KvDbLinePtr> lines(16000);
  for (KvDbLinePtr& line : lines) line = KvDbLine::createObject();
  EXPECT_TRUE(isNotQuadratic(static_cast<int>(lines.size()), [&](int n) {
    for (int i = 0; i < n; ++i) view->add(lines[i], nullptr);
    // Erases from last to first. A search from the front would pass all remaining lines each time,
    // about 16000 * 16000 / 2 = 128 million steps in all.
    for (int i = n; i-- > 0;) view->erase(lines[i]);
  }));
}

// --- the paper of a layout

struct OwnPaper : KvStaticRxObject<KvDbLayoutPaperPE> {
  // Returning true without drawing replaces the usual paper by nothing, whereas the two functions
  // below return false and leave border and margins to the layout.
  bool drawPaper(const KvDbLayout*, KvGiWorldDraw*, const KvGePoint3d* corners) override {
    lowerLeft = corners[0];
    return true;
  }
  bool drawBorder(const KvDbLayout*, KvGiWorldDraw*, const KvGePoint3d*) override { return false; }
  bool drawMargins(const KvDbLayout*, KvGiWorldDraw*, const KvGePoint3d*) override { return false; }
  KvGePoint3d lowerLeft;
};

TEST_F(Layouts, showTheirPaperUnlessTheyArePlotted) {
  database->setCurrentLayout(L"Layout1");
  const KvDbLayoutPtr layout = look(database->currentLayoutId());
  KvStaticRxObject<Context> context;
  context.setDatabase(database, false);
  context.setPaletteBackground(0xF0E0D0);
  const auto drawn = [&] {
    DrawnLines lines(context);
    lines.draw(layout);
    return lines.all;
  };
  const std::vector<DrawnLine> all = drawn();
  ASSERT_EQ(all.size(), 3u);
  EXPECT_TRUE(all[0].isArea && all[0].stroke.isFilled);
  // The palette colour has blue in its highest byte, while the drawn colour has red there, so
  // 0xF0E0D0 becomes 0xD0E0F0.
  EXPECT_EQ(all[0].stroke.color, 0xD0E0F0u);
  EXPECT_FALSE(all[1].isArea || all[2].isArea);
  EXPECT_EQ(all[1].stroke.color, 0u) << "contrasts with the paper";
  EXPECT_EQ(all[1].stroke.lineWeight, 0);
  KvGeExtents3d paper, margins;
  for (const KvGePoint3d& point : all[0].points) paper.addPoint(point);
  for (const KvGePoint3d& point : all[2].points) margins.addPoint(point);
  EXPECT_NEAR((paper.maxPoint() - paper.minPoint()).x, 297, 1e-6);
  EXPECT_NEAR(margins.minPoint().x, 0, 1e-6); // the origin is the corner of the printable area

  OwnPaper own;
  KvDbLayout::desc()->addX(KvDbLayoutPaperPE::desc(), &own);
  // Border and margins are left.
  EXPECT_EQ(drawn().size(), 2u);
  EXPECT_EQ(own.lowerLeft, paper.minPoint());
  // The extension is a local variable, so the class must forget it before the test ends.
  KvDbLayout::desc()->delX(KvDbLayoutPaperPE::desc());
  context.setPlotGeneration(true);
  EXPECT_TRUE(drawn().empty());
}

} // namespace
