// Viewports of the current layout, and how the drawing follows the active one.
#include "Audits.h"
#include "Cloning/DbIdMappingImpl.h"
#include "DbAnnotationScale.h"
#include "DbDictionary.h"
#include "DbLayout.h"
#include "DbScale.h"
#include "DbVXTable.h"
#include "DbViewportTable.h"
#include "DbVisualStyle.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Files.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"
#include "Gi/KvGiFastExtCalc.h"
#include "GiContextForDbDatabase.h"
#include "SaveAndLoad.h"
#include "Tables/DbDrawingTables.h"
#include "TestViewports.h"
#include "Visuals/VisualStyleUse.h"
#include <random>

namespace {

// Puts a metric database into paper space with its overall viewport and two floating ones, then
// checks what depends on them. The tests change viewports through edit or workIn and read the
// effect back from the drawing's variables, the layout's viewport list, the VX table, drawn
// extents or a converted file. For undo, a test stores the state before the first step and after
// each one, and hands the list to expectUndoneAndRedone. The last test does the same at random,
// against a model of its own.
class OnSheet : public Viewports {
protected:
  OnSheet() : Viewports(KvDb::kMetric) {
    // Paper space has to come first, because it gives the layout the overall viewport whose id is
    // read next.
    database->setTILEMODE(false);
    overall = layout()->overallVportId();
    first = addViewport();
    second = addViewport();
  }
  KvDbLayoutPtr layout() { return database->currentLayoutId().safeOpenObject(); }
  // Goes through the layout, not the drawing's variables, so a test can then check that those
  // variables followed.
  void workIn(const KvDbObjectId& id) { openAs<KvDbLayout>(database->currentLayoutId())->setActiveViewportId(id); }
  KvDbAnnotationScalePtr scale(const KvChar* name) {
    return database->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->getContext(name);
  }

  KvDbObjectId overall, first, second;
};

} // namespace

TEST_F(OnSheet, TheDrawingFollowsTheActiveViewportAndUndoTakesEachStepBack) {
  // Only the x of each origin is kept: the systems used below start at 10, 3 and 50, so that one
  // number tells whose system is shown.
  const auto state = [&] {
    return std::tuple(database->getUCSORG().x, database->getPUCSORG().x, database->getCANNOSCALE()->getName().toUtf8(),
                      look(first)->customScale(), frozenIn(look(second)).size());
  };
  // The untouched state is stored too, so seven steps give eight states and the first undo step
  // also has something to be compared with.
  std::vector states{state()};
  // The undo record is started before the change and the state read after it, so each entry
  // belongs to exactly one undo step.
  const auto step = [&](auto change) {
    database->startUndoRecord();
    change();
    states.push_back(state());
  };
  step([&] {
    const KvDbViewportPtr viewport = edit(first);
    viewport->setStandardScale(Viewport::k1_10);
    EXPECT_EQ(viewport->setAnnotationScale(scale(L"1:10")), eOk);
    viewport->setUcs({10, 0, 0}, kX, kY);
  });
  step([&] { edit(second)->freezeLayersInViewport(idsOf({walls})); });
  step([&] { edit(overall)->setUcs({3, 0, 0}, kX, kY); });
  // The paper is still active here: its own system shows at once as 3, while the origin 10 and the
  // scale 1:10 of the first viewport stay unseen. The last two values are read from the viewports
  // themselves, 1:10 as 0.1 and one frozen layer.
  EXPECT_EQ(states.back(), std::tuple(0, 3, "1:1", 0.1, 1u));
  step([&] { workIn(first); });
  // Activation alone brings in 10 and 1:10; the paper's origin stays 3.
  EXPECT_EQ(states.back(), std::tuple(10, 3, "1:10", 0.1, 1u));
  step([&] { workIn(second); });
  step([&] { database->setCANNOSCALE(scale(L"1:50")); });
  step([&] { edit(second)->setUcs({50, 0, 0}, kX, kY); });
  // The second viewport was already active when its system changed, so 50 arrives without another
  // activation. The 0.1 shows that the new annotation scale left the first viewport's scale alone.
  EXPECT_EQ(states.back(), std::tuple(50, 3, "1:50", 0.1, 1u));
  // These two accessors differ: getCANNOSCALE gives the 1:50 of the active viewport, while
  // cannoscale still gives 1:1.
  EXPECT_EQ(database->cannoscale()->getName(), L"1:1");
  expectUndoneAndRedone(states, state);
}

TEST_F(OnSheet, ThePaperHasNoAnnotationScaleAndAViewportNoneThatIsUnknown) {
  struct Listener : KvDbAnnotationScaleReactor {
    std::vector<bool> firsts;
    void annotationScaleChanged(const KvDbDatabase*, const KvDbViewport*, const KvDbAnnotationScale*,
                                bool isFirst) override {
      firsts.push_back(isFirst);
    }
  };
  // No viewport has been activated yet, so the paper is current and even a scale from the
  // drawing's own collection is refused.
  EXPECT_NE(errorCodeOf([&] { database->setCANNOSCALE(scale(L"1:2")); }), eOk);
  workIn(first);
  // A null pointer and a new scale that belongs to no collection are both refused, though a
  // floating viewport is now active.
  for (const KvDbAnnotationScalePtr& unknown : {KvDbAnnotationScalePtr(), KvDbAnnotationScale::createObject()})
    EXPECT_NE(errorCodeOf([&] { database->setCANNOSCALE(unknown); }), eOk);
  asserted("DbErrorInvalidSysvar"); // asserts only once in a process
  // The listener lives on the stack, so it has to be removed before the test ends, or the reactor
  // list would keep a pointer to a dead object.
  KvStaticRxObject<Listener> listener;
  kvdbAddAnnotationScaleReactor(&listener);
  for (const KvChar* name : {L"1:1", L"1:2", L"1:2", L"1:4"}) database->setCANNOSCALE(scale(name));
  kvdbRemoveAnnotationScaleReactor(&listener);
  // Four assignments, one of them a plain repeat of 1:2, give two notifications, and isFirst is
  // set in the earlier one only.
  EXPECT_EQ(listener.firsts, (std::vector{true, false}));
}

TEST_F(OnSheet, FollowersShowThePlanOfTheNewSystem) {
  const KvDbObjectId locked = addViewport();
  edit(second)->setUcsFollowModeOn();
  edit(locked)->setUcsFollowModeOn();
  edit(locked)->setLocked();
  // Of unit length, as 0.36 + 0.64 = 1, and turned by about 53 degrees from the x axis, so a view
  // that follows it cannot be mistaken for an unturned one.
  const KvGeVector3d x(0.6, 0.8, 0);
  edit(first)->setUcs({}, x, kZ);
  workIn(first);
  const KvGeMatrix3d toPaper = look(second)->msWcsToPsWcs();
  // The y axis of the new system is the world's z, so its plan is a view from the side: x runs to
  // the right on paper and z runs up.
  EXPECT_TRUE((toPaper * x).isCodirectionalTo(kX) && (toPaper * kZ).isCodirectionalTo(kY));
  // Now y is z cross x = (-0.8, 0.6, 0), which makes the plan a turned top view. The first
  // viewport is already active, so changing its system is enough to turn the follower.
  edit(first)->setUcs({}, x, kZ.crossProduct(x));
  EXPECT_TRUE((look(second)->msWcsToPsWcs() * x).isCodirectionalTo(kX));
  // Following is switched on here as well, but the lock wins. The first viewport has no follow
  // mode and keeps its view although the system is its own.
  EXPECT_EQ(look(locked)->twistAngle(), 0);
  EXPECT_EQ(look(first)->twistAngle(), 0);
}

TEST_F(OnSheet, TheOverallViewportShowsThePaperPlainlyAndStays) {
  {
    // The block ends before the viewport is looked at again, so the pointer opened for writing is
    // released by then.
    const KvDbViewportPtr paper = edit(overall);
    paper->setViewDirection(-kZ);
    paper->setPerspectiveOn();
    paper->setUcs(KvDb::kBottomView);
    EXPECT_EQ(paper->erase(), eCannotBeErased);
  }
  // View direction and perspective were set without effect, whereas the system set along with them
  // was taken over, as the next line shows.
  EXPECT_TRUE(look(overall)->viewDirection() == kZ && !look(overall)->isPerspectiveOn());
  EXPECT_EQ(database->getPUCSORTHOVIEW(), KvDb::kBottomView);

  KvGeExtents3d box;
  EXPECT_EQ(look(overall)->getGeomExtents(box), eOk);
  ASSERT_EQ(openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->getGeomExtents(box), eOk);
  // The floating viewports are 4 by 2 around the origin, which gives the corner (2, 1). The
  // overall viewport must not widen this box.
  EXPECT_EQ(box.maxPoint(), KvGePoint3d(2, 1, 0));

  // The call itself succeeds; it is the audit that objects to the layer and repairs it.
  EXPECT_EQ(edit(overall)->setLayer(walls), eOk);
  expectAuditRepairs(overall, 1);
  // The refusal to be erased holds only while the layout is shown: with tile mode on, the same
  // call succeeds.
  database->setTILEMODE(true);
  EXPECT_EQ(edit(overall)->erase(), eOk);
}

TEST_F(OnSheet, OnlyPlainFloatingViewportsDrawABorder) {
  // Returns what drawing the viewport covers. If nothing is drawn the box stays invalid, and the
  // last check relies on that.
  const auto drawn = [&](const KvDbObjectId& id) {
    KvStaticRxObject<KvGiContextForDbDatabase> context;
    context.setDatabase(database, false);
    KvStaticRxObject<KvGiFastExtCalc> calculator;
    calculator.setContext(&context);
    calculator.draw(look(id));
    KvGeExtents3d box;
    calculator.getExtents(box);
    return box;
  };
  edit(first)->setCenterPoint({1, 1, 5});
  edit(first)->setOff();
  edit(second)->setNonRectClipEntityId(addCircle());
  // Half of 4 by 2 added to the centre (1, 1) gives (3, 2). The height 5 of the centre is not
  // drawn, and a viewport that is off still has its border.
  EXPECT_EQ(drawn(first).maxPoint(), KvGePoint3d(3, 2, 0));
  EXPECT_FALSE(drawn(second).isValidExtents() || drawn(overall).isValidExtents());
}

TEST_F(OnSheet, ViewportsAreNumbered) {
  edit(first)->setOff();
  edit(overall)->setOff();
  // The overall viewport is 1 even when off. The first one reports -1 but keeps its place in the
  // count, so the second is 3 and not 2.
  EXPECT_EQ(std::tuple(look(overall)->number(), look(first)->number(), look(second)->number()), std::tuple(1, -1, 3));
  // With room for two, the overall viewport and the first use up the places and the second, being
  // third, gets -1.
  database->setMAXACTVP(2);
  EXPECT_EQ(look(second)->number(), -1);
  for (const KvDbObjectId& id : {first, second}) EXPECT_EQ(edit(id)->erase(), eOk);
  EXPECT_EQ(look(addViewport())->number(), 2) << "erased viewports are not counted";
}

TEST_F(OnSheet, ANewViewportIsLitAsTheModelIs) {
  const KvDbViewportTablePtr tiles = database->getViewportTableId().safeOpenObject();
  const KvSmartPtr<KvDbSun> sun = KvDbSun::createObject();
  sun->setIntensity(7);
  // The model's sun has to be there before the viewport is added, since the light is taken over at
  // creation. The intensity 7 marks the copy, which must be an object of its own.
  openAs<KvDbViewportTableRecord>(tiles->getActiveViewportId())->setSun(sun);
  const KvDbObjectId own = look(addViewport())->sunId();
  EXPECT_NE(own, sun->objectId());
  EXPECT_EQ(openAs<KvDbSun>(own)->intensity(), 7);
}

TEST_F(OnSheet, StylesOfViewportsAreInUseAndDecideHowTheyPlot) {
  const KvDbDictionaryPtr styles = database->getVisualStyleDictionaryId(true).safeOpenObject();
  const KvDbObjectId shaded = styles->getAt(L"Realistic"), hidden = styles->getAt(L"Hidden");
  // Neither style is used at first. One is then used through a shade plot setting and the other as
  // a visual style, so both kinds of reference are covered.
  EXPECT_FALSE(isVisualStyleInUse(database, shaded) || isVisualStyleInUse(database, hidden));
  EXPECT_TRUE(look(first)->plotWireframe());
  edit(first)->setShadePlot(Viewport::kVisualStyle, shaded);
  edit(second)->setVisualStyle(hidden);
  EXPECT_TRUE(isVisualStyleInUse(database, shaded) && isVisualStyleInUse(database, hidden));
  EXPECT_TRUE(look(first)->plotAsRaster());
}

TEST_F(OnSheet, LayersOfOtherScalesAreFrozenForVersionsWithoutAnnotations) {
  for (const auto& [layer, name] : {std::pair(walls, L"1:50"), std::pair(doors, L"1:100")})
    kvdbSetXrecordItems(openAs(layer), L"ASDK_XREC_ANNO_SCALE_INFO",
                        {KvResBuf::newRb(70, KvInt16(1)), KvResBuf::newRb(340, kvdbFindScale(database, name))});
  EXPECT_EQ(edit(first)->setAnnotationScale(scale(L"1:50")), eOk);
  // This version leaves the layers as they are, so it goes first, while nothing is frozen yet.
  ways::convert({first}, {Via::kDwg, KvDb::vAC24});
  EXPECT_TRUE(frozenIn(look(first)).isEmpty());
  ways::convert({first, overall}, {Via::kDwg, KvDb::vAC21});
  // The viewport shows 1:50, which is the scale of walls, so only doors with 1:100 is frozen. The
  // overall viewport, converted along with it, gets no frozen layers.
  EXPECT_EQ(frozenIn(look(first)), idsOf({doors}));
  EXPECT_TRUE(frozenIn(look(overall)).isEmpty());
}

TEST_F(OnSheet, TheVxTableListsViewportsAndTheirActivity) {
  // Updates the table before reading it, so each call shows the viewports as they are now.
  const auto listed = [&] {
    KvDbVXTable::updateVxTable(database);
    std::vector<std::tuple<std::string, KvDbStub*, bool>> all;
    for (const KvDbVXTableRecordPtr record : KvDbVXTablePtr(database->getVXTableId().safeOpenObject())->records())
      all.emplace_back(record->getName().toUtf8(), record->viewportEntityId(), record->isViewportOn());
    return all;
  };
  edit(first)->setOff();
  workIn(second);
  const auto all = listed();
  // The first record belongs to no viewport. The others follow in the order of creation, and only
  // the overall viewport's has a name.
  EXPECT_EQ(all, (decltype(all){{"", nullptr, false}, {"1", overall, true}, {"", first, false}, {"", second, true}}));
  KvDbObjectIdArray chain;
  // Walks from the current record to the one active before it until the id is null, checking on
  // the way that each viewport points back to its record. The active viewport comes first and the
  // one that is off last.
  for (KvDbObjectId id = KvDbDrawingTables::of(database).currentVxRecordId; !id.isNull();) {
    const KvDbVXTableRecordPtr record = id.safeOpenObject();
    chain.append(record->viewportEntityId());
    EXPECT_EQ(id, KvDbObjectId(reading<KvDbViewportImpl>(look(chain.last()))->m_vxRecordId));
    id = record->prevActiveRecordId();
  }
  EXPECT_EQ(chain, idsOf({second, overall, first}));

  EXPECT_EQ(edit(first)->erase(), eOk);
  EXPECT_EQ(listed().size(), 3u);
  addViewport();
  // Taken after the viewport is added, which uses handles itself, so that only the update is
  // measured. An unchanged seed means that the update created no object.
  const KvDbHandle seed = database->handseed();
  EXPECT_EQ(listed().size(), 4u);
  EXPECT_EQ(database->handseed(), seed) << "an erased record is used again";
}

TEST_F(OnSheet, TheVxTableComesBackFromAFailureAndFromASaveThatDropsIt) {
  const KvDbObjectId table = database->getVXTableId();
  const auto numRecords = [&] {
    int count = 0;
    for ([[maybe_unused]] const KvDbObjectId& id : KvDbVXTablePtr(table.safeOpenObject())->ids()) ++count;
    return count;
  };
  // Makes the update fail midway, at the moment it opens the second viewport for writing.
  struct Veto : KvDbObjectReactor {
    void openedForModify(const KvDbObject*) override { throw KvError(eInvalidInput); }
  };
  KvStaticRxObject<Veto> veto;
  look(second)->addReactor(&veto);
  EXPECT_EQ(errorCodeOf([&] { KvDbVXTable::updateVxTable(database); }), eInvalidInput);
  look(second)->removeReactor(&veto);
  // Neither count can be negative, so a sum of 0 means that no transaction was left open and no
  // record stayed behind.
  EXPECT_EQ(database->numActiveTransactions() + numRecords(), 0);

  KvDbVXTable::updateVxTable(database);
  // Converting to this version erases the table, and aborting the surrounding transaction has to
  // bring it back with its four records.
  database->startTransaction();
  ways::convert({table}, {Via::kDwg, KvDb::vAC18});
  EXPECT_TRUE(table.isErased());
  database->abortTransaction();
  EXPECT_EQ(numRecords(), 4);
}

TEST_F(OnSheet, ViewportsWithoutTheirLayoutCanBeSaved) {
  EXPECT_EQ(openAs<KvDbLayout>(database->currentLayoutId())->erase(), eOk);
  const KvDbDatabasePtr loaded = throughFile(database, {KvDb::kDwg, KvDb::vAC15});
  // Object ids differ between databases, so the viewport is found again by its handle.
  EXPECT_TRUE(loaded->getKvDbObjectId(first.getHandle()).openObject()->isKindOf(KvDbViewport::desc()));
}

TEST_F(OnSheet, ViewportsComeOutOfFilesAsTheyWentIn) {
  edit(first)->setNonRectClipEntityId(addCircle());
  fillView(edit(first));
  edit(first)->setUcs(ucs);
  EXPECT_EQ(edit(first)->setAnnotationScale(scale(L"1:10")), eOk);
  edit(first)->setGridMajor(7);
  edit(second)->setOff();
  workIn(first);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    for (const KvDb::DwgVersion version : kDxfVersions) {
      if (type == KvDb::kDwg && (version == KvDb::vAC12 || version == KvDb::vAC21)) continue;
      SCOPED_TRACE(testing::Message() << "type " << type << ", version " << version);
      const KvDbDatabasePtr loaded = throughFile(database, {type, version});
      const KvDbLayoutPtr sheet = loaded->currentLayoutId().safeOpenObject();
      const KvDbObjectIdArray ids = sheet->getViewportArray();
      ASSERT_EQ(ids.size(), 3u);
      const KvDbViewportPtr active = sheet->activeViewportId().safeOpenObject();
      EXPECT_EQ(active->handle(), first.getHandle());
      // Read anew in each pass, because the loop below changes the strings of this chain in place.
      const KvResBufPtr view = look(first)->xData();
      for (KvResBufPtr item = view; version == KvDb::vAC12 && !item.isNull(); item = item->next())
        // names in these files are in upper case
        if (item->restype() == 1003) item->setString(item->getString().makeUpper());
      EXPECT_TRUE(kvdbCompareRbChains(active->xData(), view));
      for (const KvDbObjectId& id : ids) EXPECT_EQ(look(id)->isOn(), id.getHandle() != second.getHandle());
      // The remaining checks concern things that are expected only from the later versions.
      if (version == KvDb::vAC12) continue;
      EXPECT_EQ(loaded->getCANNOSCALE()->getName(), L"1:10");
      EXPECT_EQ(active->gridMajor(), 7);
      EXPECT_EQ(openAs(active->sunId())->ownerId(), active->objectId());
      // Erasing the boundary takes its viewport with it, so the sheet goes from three viewports to
      // two.
      EXPECT_EQ(openAs(active->nonRectClipEntityId())->erase(), eOk);
      EXPECT_EQ(sheet->getViewportArray().size(), 2u);
    }
}

TEST_F(OnSheet, ACopyHasABoundaryOfItsOwnOrNone) {
  const KvDbObjectId circle = addCircle();
  edit(first)->setNonRectClipEntityId(circle);
  // Clones the given objects into paper space and returns the copy of the first viewport, whatever
  // else was cloned.
  const auto copyOf = [&](const KvDbObjectIdArray& ids) {
    const KvDbIdMappingPtr idMap = KvDbIdMapping::createObject();
    database->deepCloneObjects(ids, database->getPaperSpaceId(), *idMap);
    return kvdbPairOf(*idMap, first).value();
  };
  const KvDbObjectId alone = copyOf(idsOf({first})), both = copyOf(idsOf({first, circle})),
                     clone = append(KvDbEntityPtr(look(first)->clone()));
  // The circle was not copied along, so these copies have no boundary at all instead of sharing
  // the original one; their size is kept.
  for (const KvDbObjectId& copy : {alone, clone}) {
    EXPECT_TRUE(look(copy)->nonRectClipEntityId().isNull() && !look(copy)->isNonRectClipOn());
    EXPECT_EQ(look(copy)->width(), look(first)->width());
  }
  EXPECT_TRUE(look(both)->nonRectClipEntityId().isValid() && look(both)->nonRectClipEntityId() != circle);
  // A viewport and its boundary are erased together, so a copy still tied to the original circle
  // would take that circle and the first viewport with it.
  for (const KvDbObjectId& copy : {alone, clone, both}) EXPECT_EQ(edit(copy)->erase(), eOk);
  EXPECT_FALSE(circle.isErased() || first.isErased());
}

TEST_F(OnSheet, AViewportOnALockedLayerFollowsItsBoundaryAndTheUser) {
  const KvDbObjectId circle = addCircle({}, 1);
  edit(first)->setNonRectClipEntityId(circle);
  EXPECT_EQ(edit(first)->setLayer(walls), eOk);
  workIn(first);
  // Locks are honoured only from here on, after the viewport has been put on the layer and
  // activated.
  services.setHonourLockedLayer(true);
  openAs<KvDbLayerTableRecord>(walls)->setIsLocked(true);
  openAs<KvDbCircle>(circle)->setRadius(7);
  // The width follows the circle, 2 * 7 = 14, in spite of the lock; so do the current system and
  // the erasure below.
  EXPECT_EQ(look(first)->width(), 14);
  database->setCurrentUCS({1, 2, 3}, kX, kY);
  EXPECT_EQ(database->getUCSORG(), KvGePoint3d(1, 2, 3));
  EXPECT_EQ(openAs(circle)->erase(), eOk);
  EXPECT_TRUE(first.isErased());
}

TEST_F(OnSheet, ModelSpaceLosesTheSystemOfAnErasedViewport) {
  const auto state = [&] { return database->getUCSORG().x; };
  // The model's own system, at 5, is what must remain when no floating viewport is left to supply
  // one.
  openAs<KvDbViewportTableRecord>(
      KvDbViewportTablePtr(database->getViewportTableId().safeOpenObject())->getActiveViewportId())
      ->setUcs({5, 0, 0}, kX, kY);
  edit(first)->setUcs({10, 0, 0}, kX, kY);
  edit(second)->setUcs({20, 0, 0}, kX, kY);
  // The order matters: the second is active and the first was active before it, so erasing them in
  // turn gives 20, 10 and 5.
  workIn(first);
  workIn(second);
  std::vector states{state()};
  for (const KvDbObjectId& id : {second, first}) {
    database->startUndoRecord();
    EXPECT_EQ(edit(id)->erase(), eOk);
    states.push_back(state());
  }
  EXPECT_EQ(states, (std::vector<double>{20, 10, 5}));
  expectUndoneAndRedone(states, state);
}

// Compared with a simple model: a viewport and its clip entity are erased and restored together, also by undo, redo and
// aborted transactions.
TEST_F(OnSheet, RandomWorkWithClippedViewports) {
  // What is expected of one viewport; 4 is the width a new one has.
  struct Plain {
    KvDbObjectId id, clip;
    double width = 4;
    bool isErased = false;
  };
  using Model = std::vector<Plain>;
  // A fixed seed makes a failing run repeat with the same steps.
  std::mt19937 random(24);
  // Makes one random change to the drawing and the same change to the model passed in.
  const auto change = [&](Model& model) {
    Plain& one = model[random() % model.size()];
    const int radius = 1 + static_cast<int>(random() % 1000);
    // An erased viewport can only be restored, so its choice is forced to 0.
    switch (one.isErased ? 0 : random() % 6) {
    case 0:
      // Erases or restores through either partner: an even radius goes through the clip entity if
      // there is one, otherwise through the viewport. Erased objects have to be opened too, or
      // nothing could be restored.
      EXPECT_EQ((one.clip.isNull() || radius % 2 ? one.id : one.clip)
                    .safeOpenObject(KvDb::kForWrite, true)
                    ->erase(!one.isErased),
                eOk);
      one.isErased = !one.isErased;
      break;
    // Adding to the vector may move its elements, so the reference to the chosen one must not be
    // used after this.
    case 1: model.push_back({addViewport(), {}}); break;
    case 2:
      edit(one.id)->setUcs({double(radius), 0, 0}, kX, kY);
      workIn(one.id);
      EXPECT_EQ(database->getUCSORG().x, radius);
      break;
    default:
      // An odd radius always brings a new circle, an even one sets the present one again. The
      // radius changes after the circle is attached, so the width has to follow it.
      if (one.clip.isNull() || radius % 2) one.clip = addCircle({}, 0.25);
      edit(one.id)->setNonRectClipEntityId(one.clip);
      openAs<KvDbCircle>(one.clip)->setRadius(radius);
      one.width = 2 * radius;
    }
  };
  // Holds one model per undo step, with now pointing at the current one; entries behind it can be
  // redone.
  std::vector<Model> history{{{first, {}}, {second, {}}}};
  size_t now = 0;
  for (int step = 0; step < 400 && !HasFailure(); ++step) {
    // A copy, so a change that is aborted leaves the history as it was.
    Model model = history[now];
    const unsigned kind = random() % 8;
    // Kinds 0 and 1 undo and 2 redoes; when there is nothing to undo or redo, they make a change
    // instead.
    if (kind < 2 && now > 0) {
      database->undo();
      --now;
    } else if (kind == 2 && now + 1 < history.size()) {
      database->redo();
      ++now;
    } else {
      // A new change ends the chance to redo, and here that goes for an aborted transaction as
      // well.
      history.resize(now + 1);
      if (kind != 3) database->startUndoRecord();
      if (kind == 3) database->startTransaction();
      change(model);
      if (kind == 3) {
        database->abortTransaction();
      } else {
        history.push_back(model);
        ++now;
      }
    }
    SCOPED_TRACE(testing::Message() << "step " << step << " of kind " << kind);
    // The layout lists the overall viewport first and then the others in the order of creation,
    // without erased ones; the comparison depends on that order.
    KvDbObjectIdArray living = idsOf({overall});
    for (const Plain& one : history[now]) {
      if (!one.isErased) living.append(one.id);
      // Width and clip entity are compared for erased viewports as well, since they must survive
      // until a restore.
      EXPECT_EQ(look(one.id)->width(), one.width);
      EXPECT_EQ(look(one.id)->nonRectClipEntityId(), one.clip);
      EXPECT_TRUE(one.clip.isNull() || one.clip.isErased() == one.isErased);
    }
    EXPECT_EQ(layout()->getViewportArray(), living);
  }
}
