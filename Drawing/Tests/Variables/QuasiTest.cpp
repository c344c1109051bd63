// Variables whose values are stored in views, layouts, styles and other objects.
#include "CoreOnlyDrawing.h"
#include "DbAbstractViewportData.h"
#include "DbBlockTableRecord.h"
#include "DbDictionaryVar.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbObjectReactor.h"
#include "DbRasterVariables.h"
#include "DbViewport.h"
#include "DbViewportTable.h"
#include "DbVisualStyle.h"
#include "DbWipeoutVariables.h"
#include "Files.h"
#include "TestNames.h"
#include "Variables/DbDrawingSettings.h"
#include <functional>

namespace {

using namespace KvGiVisualStyleProperties;

// Adds further views to the drawing and gives them visual styles. Tiles and floating viewports are
// reached through the same view interface, so expectEachItsOwn can serve for both.
class Quasi : public ByName {
protected:
  // Tiles shown together are records of the same name, so a second *Active adds a tile and does
  // not replace the first.
  KvDbObjectId addTile() { return addRecord<KvDbViewportTableRecord>(database->getViewportTableId(), L"*Active"); }
  KvDbObjectId addFloating() {
    const KvDbViewportPtr viewport = KvDbViewport::createObject();
    viewport->setDatabaseDefaults(database);
    // The viewport has its size and its place in the paper space block before it is turned on. The
    // test of a refused perspective omits the size.
    viewport->setWidth(4);
    viewport->setHeight(2);
    const KvDbObjectId id = openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(viewport);
    viewport->setOn();
    return id;
  }
  KvDbObjectId styleNamed(const KvChar* name) {
    return openAs<KvDbDictionary>(database->getVisualStyleDictionaryId(true))->getAt(name);
  }
  static KvDbObjectId styleOf(const KvDbObjectId& id) {
    const KvDbObjectPtr view = id.safeOpenObject();
    // The interface is asked of the view but keeps no reference to it, which is why the view is
    // passed once more.
    return KvDbAbstractViewportDataPtr(view)->visualStyle(view);
  }
  static void giveStyle(const KvDbObjectId& id, const KvDbObjectId& style) {
    const KvDbObjectPtr view = openAs(id);
    KvDbAbstractViewportDataPtr(view)->setVisualStyle(view, style);
  }
  // Looks up the active view on each call, so the result follows CVPORT and a replaced style.
  KvDbVisualStylePtr style() { return styleOf(database->activeViewportId()).safeOpenObject(); }
  KvDbViewportTableRecordPtr tile() { return openAs<KvDbViewportTableRecord>(database->activeViewportId()); }

  // `first` is the active view, and its number precedes that of `second`.
  void expectEachItsOwn(const KvDbObjectId& first, const KvDbObjectId& second) {
    // Both views start with one shared style. A change written into the shared object instead of a
    // copy would show up in the second view.
    const KvDbObjectId realistic = styleNamed(L"Realistic");
    for (const KvDbObjectId& view : {first, second}) giveStyle(view, realistic);
    // Two of these lie in the view, two concern its snap, and the last lies in the visual style.
    // The values must differ from those that a new view has, as the second view is checked for not
    // having them.
    const std::vector<std::pair<const KvChar*, int>> changes = {
        {L"GRIDMAJOR", 7}, {L"GRIDDISPLAY", 13}, {L"SNAPMODE", 1}, {L"SNAPISOPAIR", 2}, {L"VSSILHWIDTH", 19}};
    const int firstNumber = number(L"CVPORT");
    for (const auto& [name, value] : changes) set(name, value);
    for (const auto& [name, value] : changes) EXPECT_EQ(number(name), value) << KvString(name).toUtf8();
    // Taken after the first change to the style, so this is the copy made for the view. The next
    // change must write to the same object.
    const KvDbObjectId own = styleOf(first);
    set(L"VSSHADOWS", 2);
    EXPECT_EQ(styleOf(first), own) << "one copy serves all changes";
    EXPECT_EQ(style()->type(), KvGiVisualStyle::kCustom);

    set(L"CVPORT", firstNumber + 1);
    EXPECT_EQ(database->activeViewportId(), second);
    EXPECT_EQ(number(L"CVPORT"), firstNumber + 1);
    EXPECT_EQ(styleOf(second), realistic);
    for (const auto& [name, value] : changes) EXPECT_NE(number(name), value) << KvString(name).toUtf8();

    // Now both views use the copy, so neither may write into it alone.
    giveStyle(second, own); // as when a view is split
    set(L"VSSILHWIDTH", 20);
    set(L"CVPORT", firstNumber);
    // Setting 20 in the second view had to make another copy. The first view still holds the 19
    // from the list of changes.
    EXPECT_EQ(number(L"VSSILHWIDTH"), 19);
  }
};

} // namespace

TEST_F(Quasi, aChangeIsAnnouncedAlsoByUndoAndRedo) {
  // Everything up to the loop belongs to this one undo step, including the setting that changes
  // nothing and is not announced.
  database->startUndoRecord();
  set(L"GRIDMAJOR", number(L"GRIDMAJOR"));
  EXPECT_EQ(takeHeard(), "");
  set(L"GRIDMAJOR", 9);
  // Setting a variable gives two pairs of notices, one in round and one in square brackets. Undo
  // and redo give only the square pair.
  EXPECT_EQ(takeHeard(), "(GRIDMAJOR[GRIDMAJOR GRIDMAJOR)GRIDMAJOR]");
  for (int round = 0; round < 4; ++round) {
    // Even rounds undo and odd ones redo, so the value alternates between the initial 5 and 9. Two
    // full turns show that neither direction uses up the step.
    round % 2 ? database->redo() : database->undo();
    EXPECT_EQ(takeHeard(), "[GRIDMAJOR GRIDMAJOR]") << round;
    EXPECT_EQ(number(L"GRIDMAJOR"), round % 2 ? 9 : 5);
  }
}

TEST_F(Quasi, aRefusedChangeIsNoStep) {
  struct Refuser : KvStaticRxObject<KvDbDatabaseReactor> {
    // Throws while the object is being opened for the change, thus before a new value can be
    // written.
    void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) override { throw KvError(eVetoed); }
  } refuser;
  services.stepsKept = 10;
  const KvDbDatabasePtr drawing = services.createDatabase();
  const auto get = [&] { return drawing->getSysVar(L"GRIDMAJOR")->getInt16(); };
  const auto set = [&](KvInt16 value) { drawing->setSysVar(L"GRIDMAJOR", KvResBuf::newRb(KvResBuf::kRtInt16, value)); };
  // The reactor is attached for the one attempt only, because it would also refuse the objects
  // that undo and redo have to open.
  const auto expectRefusal = [&] {
    drawing->addReactor(&refuser);
    EXPECT_EQ(errorCodeOf([&] { set(7); }), eVetoed);
    drawing->removeReactor(&refuser);
  };
  // Leaves two steps: from 5 to 8 and from 8 to 9.
  for (const KvInt16 value : {8, 9}) {
    drawing->startUndoRecord();
    set(value);
  }
  // The drawing goes from 9 back to 8, and the refused 7 must leave the redo to 9 in place. Later,
  // after another refusal at 8, one undo must reach 5. A recorded refusal would lose the redo or
  // need an extra undo.
  drawing->undo();
  expectRefusal();
  drawing->redo();
  EXPECT_EQ(get(), 9);
  drawing->undo();
  expectRefusal();
  drawing->undo();
  EXPECT_EQ(get(), 5);
}

TEST_F(Quasi, onlyTheActiveTileChanges) {
  const KvDbObjectId first = database->activeViewportId();
  // The added tile gets the number after that of the first, as expectEachItsOwn requires.
  expectEachItsOwn(first, addTile());
}

TEST_F(Quasi, onlyTheActiveViewportChanges) {
  type(L"CTAB", L"Layout1");
  const KvDbObjectId first = addFloating(), second = addFloating();
  // The second viewport has the next number. If the first is 2, the second is 3, and 4 belongs to
  // no viewport and is refused as an invalid index.
  const int last = openAs<KvDbViewport>(first)->number();
  set(L"CVPORT", last);
  expectEachItsOwn(first, second);
  EXPECT_EQ(trySet(L"CVPORT", whole(last + 2)), eInvalidIndex);
  // A floating viewport is an entity on a layer. Locking the layer must not keep a variable from
  // being written to it.
  openAs<KvDbLayerTableRecord>(database->getLayerZeroId())->setIsLocked(true);
  set(L"GRIDMAJOR", 11);
  EXPECT_EQ(number(L"GRIDMAJOR"), 11);
}

TEST_F(Quasi, aidsLieWhereTheTileHasThem) {
  for (const KvChar* name : {L"GRIDMODE", L"SNAPSTYL", L"UCSICON"}) set(name, 1);
  set(L"GRIDDISPLAY", 5);
  set(L"GRIDUNIT", point(1, 2));
  set(L"SNAPUNIT", point(3, 4));
  set(L"SNAPBASE", point(5, 6));
  set(L"SNAPANG", real(0.5));
  set(L"ELEVATION", real(7));
  const KvDbViewportTableRecordPtr view = tile();
  EXPECT_TRUE(view->gridEnabled() && view->isometricSnapEnabled() && view->iconEnabled() && !view->iconAtOrigin());
  // GRIDDISPLAY is 5, that is 1 + 4. These two bits are the reverse of the flags in the tile: bit
  // 1 lifts the bound to the limits and bit 4 the restriction of subdivisions. The bits 2 and 8
  // are unset, so the grid is neither adaptive nor following.
  EXPECT_FALSE(view->isGridBoundToLimits() || view->isGridAdaptive() || view->isGridSubdivisionRestricted() ||
               view->isGridFollow());
  EXPECT_EQ(view->gridIncrements(), KvGePoint2d(1, 2));
  EXPECT_EQ(view->snapIncrements(), KvGePoint2d(3, 4));
  EXPECT_EQ(view->snapBase(), KvGePoint2d(5, 6));
  EXPECT_EQ(view->snapAngle(), 0.5);
  // Unlike the values above, the elevation is read from the database and not from the tile.
  EXPECT_EQ(database->getELEVATION(), 7);
}

TEST_F(Quasi, limitsAreThoseOfTheCurrentSpace) {
  // Asks by name, so the answer depends on which space is current at the time of the call.
  const auto limits = [&] { return get(L"LIMMAX")->getPoint2d(); };
  set(L"LIMMAX", point(1, 2));
  type(L"CTAB", L"Layout1");
  set(L"LIMMAX", point(3, 4));
  set(L"ANNOALLVISIBLE", !number(L"ANNOALLVISIBLE"));
  // On a layout the same name leads to the limits of paper space.
  EXPECT_EQ(database->getPLIMMAX(), KvGePoint2d(3, 4));
  EXPECT_EQ(number(L"ANNOALLVISIBLE"), openAs<KvDbLayout>(database->currentLayoutId())->annoAllVisible());
  // On a layout the change went to the layout object, and the variable of the database is still
  // true.
  EXPECT_TRUE(database->getANNOALLVISIBLE());
  const KvDbObjectId floating = addFloating();
  set(L"CVPORT", openAs<KvDbViewport>(floating)->number());
  // Within a floating viewport the current space is model space again, although the layout has not
  // changed. So the first point returns.
  EXPECT_EQ(limits(), KvGePoint2d(1, 2));
}

TEST_F(Quasi, aSheetWithoutViewportsIsPaperSpace) {
  // Writing the setting directly activates no layout, which leaves the drawing on a sheet without
  // an active viewport.
  KvDbDrawingSettings::of(database).setTILEMODE(false); // as it may be read from a file
  ASSERT_TRUE(database->activeViewportId().isNull());
  set(L"LIMMAX", point(3, 4));
  EXPECT_EQ(database->getPLIMMAX(), KvGePoint2d(3, 4));
  EXPECT_EQ(number(L"CVPORT"), 1);
  // The limits have a place in the database, but the grid is stored in a view, and here is none to
  // take it.
  EXPECT_EQ(trySet(L"GRIDMODE", whole(1)), eNullObjectId);
}

TEST_F(Quasi, theViewIsToldInTheUsersCoordinates) {
  {
    // The braces close the view before variables are read from it.
    const KvDbViewportTableRecordPtr view = tile();
    view->setCenterPoint({0, 0});
    view->setTarget({10, 20, 30});
  }
  EXPECT_EQ(get(L"TARGET")->getPoint3d(), KvGePoint3d(10, 20, 30));
  // The centre is told on the ground plane: the target has a height of 30, but the answer has 0.
  EXPECT_EQ(get(L"VIEWCTR")->getPoint3d(), KvGePoint3d(10, 20, 0));
  EXPECT_EQ(number(L"WORLDUCS"), 1);
  EXPECT_EQ(shown(L"UCSNAME"), L"");
  tile()->setUcs(KvDb::kFrontView); // seen from the side
  // The x axis of the front system is that of the world, its y axis is the world's z, and its z
  // axis runs against the world's y. The centre, (10, 20, 0) in the world, therefore reads (10, 0,
  // -20), and the view from above looks along y.
  EXPECT_EQ(get(L"VIEWCTR")->getPoint3d(), KvGePoint3d(10, 0, -20));
  EXPECT_EQ(get(L"VIEWDIR")->getVector3d(), KvGeVector3d::kYAxis);
  EXPECT_EQ(number(L"WORLDUCS"), 0);
  EXPECT_EQ(shown(L"UCSNAME"), L"*FRONT*");
}

TEST_F(Quasi, perspectiveLeavesTheFlatStyleButNotThePaper) {
  set(L"PERSPECTIVE", 1);
  // The lowest bit of VIEWMODE repeats PERSPECTIVE.
  EXPECT_EQ(number(L"VIEWMODE") & 1, 1);
  EXPECT_EQ(style()->objectId(), styleNamed(L"Wireframe"));
  EXPECT_EQ(tile()->renderMode(), KvDb::kWireframe);
  type(L"CTAB", L"Layout1");
  set(L"CVPORT", 1);
  set(L"PERSPECTIVE", 1);
  // In paper space, which is viewport 1, the setting is accepted without effect instead of being
  // refused.
  EXPECT_EQ(number(L"PERSPECTIVE"), 0);
}

// Some files have an empty dictionary.
TEST_F(Quasi, visualStylesThatAreMissingAreCreated) {
  // The view lets go of its style before the styles are erased below.
  tile()->setVisualStyle(KvDbObjectId());
  const auto styles = openAs<KvDbDictionary>(database->getVisualStyleDictionaryId(true));
  while (styles->numEntries() > 0) EXPECT_EQ(openAs(styles->newIterator()->objectId())->erase(), eOk);
  // Reading a variable is enough to fill the dictionary again. It was empty a moment ago and now
  // has 24 entries.
  EXPECT_EQ(number(L"VSEDGES"), 1);
  EXPECT_EQ(styles->numEntries(), 24u);
  // Perspective needs the Wireframe style, so it must also work in a copy of the drawing, which
  // has a dictionary of its own.
  const KvDbDatabasePtr copy = database->wblock();
  copy->setSysVar(L"PERSPECTIVE", KvResBuf::newRb(5003, KvInt16(1)));
  EXPECT_EQ(copy->getSysVar(L"PERSPECTIVE")->getInt16(), 1);
}

TEST_F(Quasi, perspectiveIsRefusedUnannouncedWhereAViewportShowsNothing) {
  database->setCurrentLayout(L"Layout1");
  // This viewport receives neither defaults nor a size, unlike those of addFloating. It is made
  // the active one by hand.
  const KvDbObjectId window =
      openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(KvDbViewport::createObject());
  openAs<KvDbViewport>(window)->setOn();
  openAs<KvDbLayout>(database->currentLayoutId())->setActiveViewportId(window);
  // Discards what the preparation caused, so that the last check hears only the refused attempt.
  takeHeard();
  EXPECT_EQ(trySet(L"PERSPECTIVE", whole(1)), eInvalidInput);
  EXPECT_EQ(takeHeard(), "");
}

TEST_F(Quasi, everyNumberOfAVisualStyleReadsAsItWasSet) {
  giveStyle(database->activeViewportId(), styleNamed(L"Conceptual"));
  // Name, least value and greatest value. The loop sets each value in between and then tries the
  // one above the greatest.
  const std::tuple<const KvChar*, int, int> ranges[] = {
      {L"VSEDGES", 1, 2},         {L"VSFACESTYLE", 1, 2},          {L"VSBACKGROUNDS", 0, 1},
      {L"VSEDGEJITTER", -3, 3},   {L"VSEDGELEX", -100, 100},       {L"VSEDGESMOOTH", 0, 180},
      {L"VSFACECOLORMODE", 0, 3}, {L"VSFACEHIGHLIGHT", -100, 100}, {L"VSFACEOPACITY", -100, 100},
      {L"VSHALOGAP", 0, 100},     {L"VSINTERSECTIONEDGES", 0, 1},  {L"VSINTERSECTIONLTYPE", 1, 11},
      {L"VSISOONTOP", 0, 1},      {L"VSLIGHTINGQUALITY", 0, 2},    {L"VSMATERIALMODE", 0, 2},
      {L"VSOBSCUREDEDGES", 0, 1}, {L"VSOCCLUDEDLTYPE", 1, 11},     {L"VSSHADOWS", 0, 2},
      {L"VSSILHEDGES", 0, 1},     {L"VSSILHWIDTH", 1, 25}};
  for (const auto& [name, min, max] : ranges) {
    for (int value = min; value <= max; ++value) {
      set(name, value);
      EXPECT_EQ(number(name), value) << KvString(name).toUtf8();
    }
    EXPECT_EQ(trySet(name, whole(max + 1)), eInvalidInput) << KvString(name).toUtf8();
  }
  // A second pass after all were set. Some variables may share a trait of the style, and each must
  // still hold its own maximum.
  for (const auto& [name, min, max] : ranges)
    EXPECT_EQ(number(name), max) << "overwritten: " << KvString(name).toUtf8();
  set(L"VSFACEOPACITY", -40);
  // The amount and the sign are stored apart: -40 becomes the level 0.4 (40 / 100) with the
  // opacity modifier switched off.
  EXPECT_EQ(style()->trait(kFaceOpacityLevel)->asDouble(), 0.4);
  EXPECT_FALSE(style()->traitFlag(kFaceModifiers, KvGiFaceStyle::kOpacity));
}

TEST_F(Quasi, coloursOfAVisualStyleAreTexts) {
  // What is typed and what is read back. Names and numbers lead to the same form, so 257 reads
  // like the quoted byentity, and three numbers gain the prefix RGB.
  const std::pair<const KvChar*, const KvChar*> cases[] = {{L"red", L"1"},
                                                           {L"\"byentity\"", L"BYENTITY"},
                                                           {L"256", L"BYLAYER"},
                                                           {L"257", L"BYENTITY"},
                                                           {L"1,2,3", L"RGB:1,2,3"}};
  for (const KvChar* name : {L"VSEDGECOLOR", L"VSMONOCOLOR", L"VSINTERSECTIONCOLOR", L"VSOCCLUDEDCOLOR"})
    for (const auto& [typed, read] : cases) {
      set(name, text(typed));
      EXPECT_EQ(get(name)->getString(), read) << KvString(name).toUtf8();
    }
  EXPECT_EQ(number(L"VSFACESTYLE"), 1) << "the copy of the flat style has faces";
}

TEST_F(Quasi, aVisualStyleThatAnotherVariableUsesIsNotChanged) {
  set(L"VSHALOGAP", 1); // gives the view its own copy
  // As long as this view is the only user, further changes are written to the same copy.
  const KvDbObjectId own = style()->objectId();
  set(L"VSHALOGAP", 2);
  EXPECT_EQ(style()->objectId(), own);
  // Makes the dragging variable a second user, so the next change must give the view another copy.
  database->setDRAGVS(own);
  set(L"VSHALOGAP", 3);
  EXPECT_NE(style()->objectId(), own);
}

TEST_F(Quasi, hiddenEdgesGetFacesThatHideThem) {
  // This style starts without visible faces, and lines can be hidden only by faces.
  giveStyle(database->activeViewportId(), styleNamed(L"Wireframe"));
  const auto faces = [&] { return style()->trait(kFaceLightingModel)->asInt(); };
  set(L"VSOBSCUREDLTYPE", 2);
  // Linetype 2 for obscured edges gives the faces constant lighting; going back to 1 makes them
  // invisible again.
  EXPECT_EQ(faces(), KvGiFaceStyle::kConstant);
  set(L"VSOBSCUREDLTYPE", 1);
  EXPECT_EQ(faces(), KvGiFaceStyle::kInvisible);
}

TEST_F(Quasi, frameSetsAllButOleFrames) {
  const KvChar* frames[] = {L"IMAGEFRAME", L"DWFFRAME",     L"DGNFRAME",           L"PDFFRAME",
                            L"XCLIPFRAME", L"WIPEOUTFRAME", L"POINTCLOUDCLIPFRAME"};
  // Each round sets all frames to 2 first, so that the single 0 is the only difference.
  for (const KvChar* single : frames) {
    set(L"FRAME", 2);
    for (const KvChar* name : frames) EXPECT_EQ(number(name), 2) << KvString(name).toUtf8();
    EXPECT_TRUE(openWipeoutVariables(database, KvDb::kForRead)->showFrame());
    set(single, 0);
    EXPECT_EQ(number(single), 0);
    // The answer 3 means that the frames differ. It is derived from the single variables.
    EXPECT_EQ(number(L"FRAME"), 3) << KvString(single).toUtf8();
  }
  set(L"OLEFRAME", 1);
  set(L"FRAME", 0);
  // OLEFRAME keeps its own value when FRAME is set to 0.
  EXPECT_EQ(number(L"OLEFRAME"), 1);
  set(L"OLEFRAME", 2);
  // A value of 2 leaves no entry in the dictionary, so a missing entry stands for 2.
  EXPECT_TRUE(kvDbGetDictionaryVar(database, L"OLEFRAME", KvDb::kForRead).isNull());
  EXPECT_EQ(number(L"FRAME"), 0);

  // A frame below the image also counts as shown. Setting FRAME to 1 must not replace it with
  // another kind of frame.
  openRasterVariables(database, KvDb::kForWrite)->setImageFrame(KvDbRasterVariables::kFrameBelow);
  set(L"FRAME", 1);
  EXPECT_EQ(openRasterVariables(database, KvDb::kForRead)->imageFrame(), KvDbRasterVariables::kFrameBelow);
  // With the frame off, the second argument makes no difference to the answer 0.
  openWipeoutVariables(database, KvDb::kForWrite)->setShowFrame(false, true);
  EXPECT_EQ(number(L"WIPEOUTFRAME"), 0);
}

TEST_F(Quasi, framesTravelThroughFiles) {
  database->setINSUNITS(KvDb::kUnitsMeters);
  set(L"FRAME", 2);
  set(L"OLEFRAME", 0);
  openRasterVariables(database, KvDb::kForWrite)->setImageQuality(KvDbRasterVariables::kDraft);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32}) {
      SCOPED_TRACE(testing::Message() << type << " " << version);
      const KvDbDatabasePtr loaded = throughFile(database, {type, version});
      for (const KvChar* name : {L"FRAME", L"IMAGEFRAME", L"WIPEOUTFRAME", L"PDFFRAME", L"OLEFRAME"})
        EXPECT_TRUE(*loaded->getSysVar(name) == *get(name)) << KvString(name).toUtf8();
      const KvDbRasterVariablesPtr images = openRasterVariables(loaded, KvDb::kForRead);
      const KvDbWipeoutVariablesPtr wipeouts = openWipeoutVariables(loaded, KvDb::kForRead);
      ASSERT_FALSE(images.isNull() || wipeouts.isNull());
      EXPECT_EQ(images->imageQuality(), KvDbRasterVariables::kDraft);
      // No image units were set directly; 3 goes with the metres chosen in INSUNITS.
      EXPECT_EQ(images->imageUnits(), 3);
      EXPECT_TRUE(wipeouts->showFrame());
    }
  // A DXF file of this old version does not carry the frame, so the 2 is lost and the default 1 is
  // read.
  EXPECT_EQ(throughFile(database, {KvDb::kDxf, KvDb::vAC12})->getSysVar(L"IMAGEFRAME")->getInt16(), 1);
}

TEST_F(Quasi, wipeoutVariablesThatAreBusyStay) {
  struct Meddler : KvStaticRxObject<KvDbObjectReactor> {
    void modified(const KvDbObject*) override {
      // Puts an empty function in place of the work before running it, so the work runs once even
      // if it causes another notice.
      std::exchange(work, [] {})();
    }
    std::function<void()> work;
  } meddler;
  set(L"FRAME", 1);
  const KvDbObjectId id = namedObjects()->getAt(L"ACAD_WIPEOUT_VARS");
  KvResult answer = eOk;
  // Runs while the object is still reporting its own change, when it cannot be opened for another.
  meddler.work = [&] { answer = trySet(L"FRAME", whole(0)); };
  openAs(id)->addReactor(&meddler);
  takeHeard();
  // The temporary pointer closes the object at the end of this statement, and this sets off the
  // work above.
  openWipeoutVariables(database, KvDb::kForWrite)->setShowFrame(true, false);
  openAs(id)->removeReactor(&meddler);
  EXPECT_NE(answer, eOk);
  EXPECT_EQ(takeHeard(), "");
  // The refused attempt must not have put a new object in place of the busy one.
  EXPECT_EQ(namedObjects()->getAt(L"ACAD_WIPEOUT_VARS"), id);
}

TEST_F(KvTestHost, framesNeedTheEntityModule) {
  const KvDbDatabasePtr drawing = newCoreOnlyDrawing();
  // The opposite of this value is set below, so a partial change would be noticed even though the
  // call throws.
  const KvInt16 before = drawing->getWIPEOUTFRAME();
  EXPECT_THROW(drawing->getSysVar(L"IMAGEFRAME"), KvError);
  EXPECT_THROW(drawing->setSysVar(L"WIPEOUTFRAME", whole(!before)), KvError);
  EXPECT_EQ(drawing->getWIPEOUTFRAME(), before);
}

TEST_F(Quasi, namedPlotStylesAreAddedInCapitals) {
  EXPECT_EQ(get(L"CPLOTSTYLE")->getString(), L"ByColor");
  // Switches the drawing to named plot styles. Before that, the variable can only answer ByColor.
  KvDbDrawingSettings::of(database).setPSTYLEMODE(false);
  // What is typed, what is read back and the resulting type. An unknown name is added in capitals
  // and gets type 3, a reference by id, while a known one is found in any case and keeps its own
  // spelling.
  const std::tuple<const KvChar*, const KvChar*, int> cases[] = {
      {L"grey", L"GREY", 3}, {L"normal", L"Normal", 2}, {L"byblock", L"ByBlock", 1}, {L"BYLAYER", L"ByLayer", 0}};
  for (const auto& [typed, read, type] : cases) {
    set(L"CPLOTSTYLE", text(typed));
    EXPECT_EQ(get(L"CPLOTSTYLE")->getString(), read);
    EXPECT_EQ(database->getCEPSNTYPE(), type);
  }
  EXPECT_EQ(trySet(L"CPLOTSTYLE", text(L"bycolor")), eNotImplemented);
  EXPECT_EQ(trySet(L"CPLOTSTYLE", text(L"")), eInvalidInput);
}

TEST_F(Quasi, fileAndClock) {
  // Path, folder and name. The split is after the last separator, and both kinds of slash may
  // occur before it.
  const KvChar* paths[][3] = {{L"", L"", L""}, {L"a.dwg", L"", L"a.dwg"}, {L"C:\\a/b\\c.dwg", L"C:\\a/b\\", L"c.dwg"}};
  for (const auto& [path, folder, name] : paths) {
    database->setFilename(path);
    EXPECT_EQ(get(L"DWGPREFIX")->getString(), folder);
    EXPECT_EQ(get(L"DWGNAME")->getString(), name);
    EXPECT_EQ(number(L"DWGTITLED"), *path != 0);
  }
  const auto stamp = [] { // in units of the last digit of CDATE
    const KvDbDate now(KvTimeStamp::kInitLocalTime);
    short month, day, year;
    now.getDate(month, day, year);
    return std::stod(KvString()
                         .format(L"%d%02d%02d%02d%02d%02d%03d", year, month, day, now.hour(), now.minute(),
                                 now.second(), now.millisecond())
                         .toUtf8());
  };
  // The three are evaluated from left to right, so the reading lies between the stamps. Stamps
  // have 17 digits, and near 2e16 neighbouring reals are 4 apart, so the margin of 12 allows three
  // such steps.
  const double before = stamp(), read = get(L"CDATE")->getDouble() * 1e9, after = stamp();
  EXPECT_TRUE(before - 12 <= read && read <= after + 12) << "a real has about that many digits";
}
