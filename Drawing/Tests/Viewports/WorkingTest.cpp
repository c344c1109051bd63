/*
 * Checks how viewports in paper space behave while a drawing is edited: which values they refuse,
 * how they map the model onto the paper, and how they keep step with the objects they refer to.
 * Those objects are layers, a clip entity, a sun, linked views and a label. Links are tested from
 * both sides, since erasing or changing one partner has to reach the other, and undo has to
 * restore both. Where a test needs a state that the setters refuse, it writes to the
 * implementation object directly. The last test covers the stored form of the ids that link views
 * in other drawings.
 */
#include "DbBlockReference.h"
#include "DbViewTable.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"
#include "ResBuf.h"
#include "TestViewports.h"

// NaN and infinity are tried besides 0 and -1 because a plain test for size <= 0 lets both pass.
TEST_F(Viewports, RefuseSizesThatAreNone) {
  const KvDbViewportPtr viewport = edit(addViewport());
  for (const double size : {0.0, -1.0, double(NAN), double(INFINITY)}) {
    for (const auto set :
         {&Viewport::setWidth, &Viewport::setHeight, &Viewport::setViewHeight, &Viewport::setCustomScale})
      EXPECT_EQ(errorCodeOf([&] { (viewport.get()->*set)(size); }), eInvalidInput) << size;
    // Not wrapped like the setters above: a bad increment is ignored without an error, and the
    // check of isModified at the end shows that nothing was stored.
    viewport->setSnapIncrement({1, size});
  }
  EXPECT_EQ(errorCodeOf([&] { viewport->setStandardScale(Viewport::StandardScaleType(35)); }), eInvalidInput);
  // The second axis lies at 45 degrees to the first.
  EXPECT_EQ(errorCodeOf([&] { viewport->setUcs({}, kX, kX + kY); }), eAxesNotPerpendicular);
  // A setter that marked the viewport as modified before it checked its argument would fail here.
  EXPECT_FALSE(viewport->isModified());
}

TEST_F(Viewports, KnowTheStandardScales) {
  const KvDbViewportPtr viewport = Viewport::createObject();
  EXPECT_EQ(viewport->customScale(), 0);
  viewport->setHeight(10);
  // The view height is the height of 10 divided by the scale. For 1/128 inch to the foot that is
  // 10 * 128 * 12 = 15360. For 3/4 inch to the foot the ratio is 0.75 / 12 = 1/16, so the viewport
  // answers k1_16: it derives the answer from the ratio and does not remember what was set.
  const struct {
    Viewport::StandardScaleType set, answered;
    double viewHeight;
  } cases[] = {{Viewport::k1_50, Viewport::k1_50, 500},      {Viewport::k2_1, Viewport::k2_1, 5},
               {Viewport::k100_1, Viewport::k100_1, 0.1},    {Viewport::k1_128in_1ft, Viewport::k1_128in_1ft, 15360},
               {Viewport::k3_4in_1ft, Viewport::k1_16, 160}, {Viewport::k1ft_1ft, Viewport::k1_1, 10},
               {Viewport::kCustomScale, Viewport::k1_1, 10}};
  // The order of the cases matters at the end. Setting kCustomScale leaves the view height alone,
  // so the last case still finds the 10 and the 1:1 of the case before it.
  for (const auto& c : cases) {
    viewport->setStandardScale(c.set);
    EXPECT_EQ(viewport->standardScale(), c.answered);
    EXPECT_DOUBLE_EQ(viewport->viewHeight(), c.viewHeight);
  }
  viewport->setCustomScale(1.0 / 3);
  EXPECT_EQ(viewport->standardScale(), Viewport::kCustomScale);
  // Written directly because setViewHeight refuses 0. The scale is then a huge but finite number
  // instead of the result of a division by zero.
  implOf<KvDbViewportImpl>(viewport)->m_viewHeight = 0;
  EXPECT_EQ(viewport->customScale(), 1e300);
}

TEST_F(Viewports, FreezeEachLayerOnceAndThawAllOfItsEntries) {
  const KvDbViewportPtr viewport = edit(addViewport());
  // Walls comes twice within one call and doors again in a second call, so duplicates are caught
  // both inside the argument and against the stored list.
  viewport->freezeLayersInViewport(idsOf({walls, doors, walls}));
  viewport->freezeLayersInViewport(idsOf({doors}));
  EXPECT_EQ(frozenIn(viewport), idsOf({walls, doors}));
  // The list is now walls, doors, walls. Thawing that stopped at the first match would leave the
  // layer frozen.
  implOf<KvDbViewportImpl>(viewport)->m_frozenLayers.append(walls); // as read from a file
  viewport->thawLayersInViewport(idsOf({walls}));
  EXPECT_EQ(frozenIn(viewport), idsOf({doors}));
}

TEST_F(Viewports, MapTheModelOntoThePaper) {
  EXPECT_EQ(Viewport::createObject()->msWcsToPsWcs(), KvGeMatrix3d::kIdentity);
  const KvDbViewportPtr viewport = edit(addViewport());
  viewport->setCenterPoint({10, 20, 0});
  viewport->setViewTarget({100, 0, 0});
  viewport->setViewDirection({0, -3, 0}); // the front view
  viewport->setViewCenter({0, 50});
  // Relative to the target the point is 50 to the right and 150 up. Less the view center {0, 50}
  // that is {50, 100}, at 1:50 it is {1, 2}, and added to the center {10, 20} it gives {11, 22}.
  // The length of the view direction plays no part.
  EXPECT_EQ(viewport->msWcsToPsWcs() * KvGePoint3d(150, 0, 150), KvGePoint3d(11, 22, 0));
  viewport->setViewCenter({});
  viewport->setTwistAngle(M_PI / 2); // the image turns counterclockwise
  // The point is 50 to the right of the target, which is 1 on paper. The quarter turn makes that 1
  // upwards, from {10, 20} to {10, 21}.
  EXPECT_EQ(viewport->msWcsToPsWcs() * KvGePoint3d(150, 0, 0), KvGePoint3d(10, 21, 0));
}

TEST_F(Viewports, MoveAsUprightRectangles) {
  // Takes the first place in the paper space, so that the test works on a second viewport.
  addViewport();
  const KvDbViewportPtr viewport = edit(addViewport());
  viewport->setCenterPoint({5, 0, 0});
  // This scaling would squeeze the width to almost nothing, which gets a different error from the
  // merely uneven scaling below.
  EXPECT_EQ(viewport->transformBy(KvGeMatrix3d::scaling(KvGeScale3d(1e-20, 1, 1))), eInvalidInput);
  KvDbEntityPtr copy;
  EXPECT_EQ(viewport->getTransformedCopy(KvGeMatrix3d::scaling(KvGeScale3d(2, 1, 1)), copy), eNotUniform);
  // The scaling is applied first and takes the center from {5, 0} to {10, 0}; the rotation then
  // takes it to {0, 10}. The size doubles to 8 by 4, but the sides do not swap, so the box runs
  // from {-4, 8} to {4, 12}. With the view height still 100, the scale grows from 1:50 to 1:25.
  EXPECT_EQ(viewport->transformBy(KvGeMatrix3d::rotation(M_PI / 2, kZ) * KvGeMatrix3d::scaling(2)), eOk);
  KvGeExtents3d box;
  ASSERT_EQ(viewport->getGeomExtents(box), eOk);
  EXPECT_EQ(box.minPoint(), KvGePoint3d(-4, 8, 0));
  EXPECT_EQ(box.maxPoint(), KvGePoint3d(4, 12, 0));
  EXPECT_EQ(viewport->viewHeight(), 100);
}

TEST_F(Viewports, StayInTheirBlock) {
  // The viewport belongs to the paper space already; model space must refuse to take it over.
  const KvDbObjectIdArray ids = idsOf({addViewport()});
  EXPECT_EQ(openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->assumeOwnershipOf(ids), eWrongObjectType);
}

TEST_F(Viewports, FollowTheirClipEntityWhileTheModelKeepsItsPlace) {
  const KvDbObjectId id = addViewport(), circle = addCircle();
  edit(id)->setTwistAngle(0.3);
  edit(id)->setViewCenter({7, 8});
  const KvGeMatrix3d before = look(id)->msWcsToPsWcs();
  // The viewport takes on the circle's bounds, 10 by 10 around {10, 20}. The view height becomes
  // 500 to keep the scale of 1:50, and the view shifts so that the model stays where it was on the
  // paper. Twist and view center are set beforehand so that this shift is tested with both.
  edit(id)->setNonRectClipEntityId(circle);
  EXPECT_EQ(look(id)->centerPoint(), KvGePoint3d(10, 20, 0));
  EXPECT_EQ(look(id)->viewHeight(), 500);
  EXPECT_TRUE(look(id)->msWcsToPsWcs().isEqualTo(before));

  database->startUndoRecord();
  openAs<KvDbCircle>(circle)->setRadius(1);
  EXPECT_EQ(look(id)->width(), 2);
  EXPECT_TRUE(look(id)->msWcsToPsWcs().isEqualTo(before));
  // Moving the circle must leave the target alone.
  const KvGePoint3d target = look(id)->viewTarget();
  openAs<KvDbCircle>(circle)->setCenter({0, 0, 0});
  EXPECT_EQ(look(id)->centerPoint(), KvGePoint3d());
  EXPECT_EQ(look(id)->viewTarget(), target);
  database->undo();
  EXPECT_EQ(look(id)->width(), 10);

  // A null id ends the link on both sides: clipping goes off, and the circle no longer has the
  // viewport as its reactor.
  edit(id)->setNonRectClipEntityId(KvDbObjectId());
  EXPECT_FALSE(look(id)->isNonRectClipOn() || openAs(circle)->hasPersistentReactor(id));
}

TEST_F(Viewports, KeepTheirClipEntityWhenAnotherIsRefused) {
  const KvDbObjectId id = addViewport(), circle = addCircle(), other = addCircle({}, 9);
  const KvDbViewportPtr viewport = edit(id);
  viewport->setNonRectClipEntityId(circle);
  // Written directly, as setWidth refuses 0. It makes the viewport refuse even the other circle,
  // which would be a fit clip entity.
  writing<KvDbViewportImpl>(viewport)->m_width = 0;
  // A layer is no entity, and a viewport cannot clip itself. After each refusal the old link must
  // be whole, with no reactor left on the refused object.
  for (const KvDbObjectId& refused : {walls, id, other}) {
    EXPECT_NE(errorCodeOf([&] { viewport->setNonRectClipEntityId(refused); }), eOk);
    EXPECT_EQ(viewport->nonRectClipEntityId(), circle);
    EXPECT_TRUE(openAs(circle)->hasPersistentReactor(id));
    EXPECT_FALSE(openAs(refused)->hasPersistentReactor(id));
  }
}

TEST_F(Viewports, AreErasedTogetherWithTheirClipEntity) {
  const KvDbObjectId id = addViewport(), circle = addCircle();
  edit(id)->setNonRectClipEntityId(circle);
  // Counts the erased ones of the pair, so a 1 would mean that only one partner followed.
  const auto state = [&] { return id.isErased() + circle.isErased(); };
  std::vector<int> states{state()};
  for (const KvDbObjectId& first : {id, circle})
    for (const bool erasing : {true, false}) {
      // Each step gets its own undo record, so that the recorded states can be walked back and
      // forth one by one.
      database->startUndoRecord();
      EXPECT_EQ(first.safeOpenObject(KvDb::kForWrite, true)->erase(erasing), eOk);
      states.push_back(state());
    }
  EXPECT_EQ(states, (std::vector{0, 2, 0, 2, 0}));
  expectUndoneAndRedone(states, state);
}

TEST_F(Viewports, LinkAClipEntityThatTheyGotBeforeTheyWereAppended) {
  const auto clippedBy = [&](const KvDbObjectId& clip) {
    // The viewport has no id yet at this point, so the circle can only get it as a reactor once it
    // is appended.
    const KvDbViewportPtr viewport = Viewport::createObject();
    viewport->setNonRectClipEntityId(clip);
    return append(viewport);
  };
  addViewport();
  const KvDbObjectId circle = addCircle(), id = clippedBy(circle);
  EXPECT_TRUE(look(id)->isNonRectClipOn() && look(id)->centerPoint() == KvGePoint3d(10, 20, 0));
  EXPECT_EQ(openAs(circle)->erase(), eOk);
  EXPECT_TRUE(id.isErased());

  const KvDbDatabasePtr other = services.createDatabase();
  // A clip entity from another database is dropped when the viewport is appended; the viewport
  // itself stays.
  const KvDbObjectId refused =
      clippedBy(openAs<KvDbBlockTableRecord>(other->getPaperSpaceId())->appendKvDbEntity(KvDbCircle::createObject()));
  EXPECT_TRUE(look(refused)->nonRectClipEntityId().isNull() && !look(refused)->isNonRectClipOn());
}

TEST_F(Viewports, TakeTheirLayerOverridesAlongOnlyWhenTheyGo) {
  const KvDbObjectId id = addViewport(), other = addViewport();
  const auto layer = [](const KvDbObjectId& which) { return openAs<KvDbLayerTableRecord>(which); };
  layer(walls)->setLineWeight(KvDb::LineWeight(50), id);
  layer(doors)->setLineWeight(KvDb::LineWeight(50), id);
  layer(doors)->setLineWeight(KvDb::LineWeight(50), other);
  // The failed erase must not have removed the overrides already, which the check of walls below
  // shows.
  EXPECT_EQ(errorCodeOf([&] { (void)look(id)->erase(); }), eNotOpenForWrite);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
  EXPECT_TRUE(layer(walls)->hasOverrides(id));

  database->startUndoRecord();
  EXPECT_EQ(edit(id)->erase(), eOk);
  // Walls held overrides for this viewport only, so its whole extension dictionary goes. Doors
  // keeps the entry of the other viewport.
  EXPECT_TRUE(layer(walls)->extensionDictionary().isErased());
  EXPECT_TRUE(!layer(doors)->hasOverrides(id) && layer(doors)->hasOverrides(other));
  database->undo();
  EXPECT_TRUE(layer(walls)->hasOverrides(id) && layer(doors)->hasOverrides(id));
}

TEST_F(Viewports, OwnOneSun) {
  const KvDbViewportPtr viewport = edit(addViewport());
  const KvDbObjectId first = viewport->setSun(KvDbSun::createObject());
  EXPECT_FALSE(viewport->setSun(KvDbSun::createObject()).isErased());
  // Setting a second sun erases the first, so no sun without an owner stays behind.
  EXPECT_TRUE(first.isErased());
}

TEST_F(Viewports, LinkViewsAndALabel) {
  const KvDbViewportPtr viewport = edit(addViewport());
  const auto codes = [&] {
    std::vector<int> all;
    for (KvResBufPtr item = kvdbXrecordItems(viewport, L"ASDK_XREC_VIEWS"); !item.isNull(); item = item->next())
      all.push_back(item->restype());
    return all;
  };
  // Removing links that do not exist must not create an extension dictionary.
  viewport->removeModelView();
  viewport->removeSheetView();
  EXPECT_TRUE(viewport->getModelView().isNull() && viewport->extensionDictionary().isNull());

  const KvDbObjectId view = addRecord<KvDbViewTableRecord>(database->getViewTableId(), L"Plan");
  const KvDbObjectId label = append(KvDbBlockReference::createObject());
  KvDbXrefObjectId model;
  // The refusals go from a null id, to a local object that is not a view, to a view in a
  // reference.
  EXPECT_EQ(errorCodeOf([&] { viewport->setModelView(model); }), eInvalidXrefId);
  model.setLocalId(label);
  EXPECT_EQ(errorCodeOf([&] { viewport->setModelView(model); }), eLinkedViewNotFound);
  model.setXrefId(database->getModelSpaceId(), view.getHandle());
  EXPECT_EQ(errorCodeOf([&] { viewport->setModelView(model); }), eViewInXref);
  EXPECT_EQ(errorCodeOf([&] { viewport->setSheetView(label); }), eInvalidXrefId);
  EXPECT_EQ(errorCodeOf([&] { viewport->setLabelBlock(view); }), eInvalidXrefId);

  model.setLocalId(view);
  // The second round must replace the entries of the first. If it appended them, the codes below
  // would come twice.
  for (int twice = 0; twice < 2; ++twice) {
    viewport->setModelView(model);
    viewport->setLabelBlock(label);
    viewport->setSheetView(view);
  }
  // Three flags lead the list. Then 330 is the sheet view, 331 the label, and the model view
  // stands between the two 102.
  EXPECT_EQ(codes(), (std::vector{290, 291, 292, 330, 331, 102, 330, 90, 91, 102}));
  EXPECT_EQ(viewport->getSheetView(), view);
  viewport->removeSheetView();
  EXPECT_TRUE(viewport->getSheetView().isNull() && viewport->getModelView() == model);

  const KvResBufPtr damaged = kvdbXrecordItems(viewport, L"ASDK_XREC_VIEWS");
  // Sets the second flag, 291, which claims a sheet view, although its 330 was removed above.
  // Reading it must report the broken link, yet removing the model view must still work.
  damaged->next()->setBool(true);
  kvdbSetXrecordItems(viewport, L"ASDK_XREC_VIEWS", {damaged});
  EXPECT_EQ(errorCodeOf([&] { viewport->getSheetView(); }), eViewLinkMissing);
  viewport->removeModelView();
  EXPECT_EQ(codes(), (std::vector{290, 291, 292, 331}));
  EXPECT_EQ(viewport->getLabelBlock(), label);
}

TEST_F(Viewports, IdsIntoReferencesAreStoredWithTheirBytesReversed) {
  KvDbXrefObjectId id, read;
  id.setXrefId(walls, KvDbHandle(0x0100000000000082));
  KvResBufPtr first, last, next;
  id.serializeToResbuf(first, last);
  // Reversed, the bytes 01 00 00 00 00 00 00 82 become 82 00 00 00 00 00 00 01. The low half, 1,
  // is stored first and the high half, 0x82000000, second.
  EXPECT_EQ(first->next()->next()->getInt32(), 1);
  EXPECT_EQ(KvUInt32(first->next()->next()->next()->getInt32()), 0x82000000);
  read.serializeFromResbuf(first, next, database);
  EXPECT_TRUE(read == id && next.isNull());

  read.setNull();
  // Cuts the chain before the handle. Such an id reads as null without an error, while a chain
  // that starts with a foreign code throws.
  first->next()->setNext(nullptr);
  read.serializeFromResbuf(first, next, database);
  EXPECT_TRUE(read.isNull());
  EXPECT_EQ(errorCodeOf([&] { read.serializeFromResbuf(KvResBuf::newRb(1, L"x"), next, database); }), eInvalidResBuf);
}
