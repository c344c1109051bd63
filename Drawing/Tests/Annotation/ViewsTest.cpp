// What views of different annotation scales display.
#include "AnnotationScales.h"
#include "DrawnLines.h"
#include "Gi/KvGiAnnoScaleSet.h"
#include "GiContextForDbDatabase.h"
#include "DbLayout.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbText.h"
#include "ResBuf.h"
#include "XRefMan.h"
#include <algorithm>
#include <filesystem>
#include <latch>
#include <random>
#include <thread>

// Draws tags and texts through views with an annotation scale of their own and compares the
// coordinates. shown() returns the first line drawn and keeps the points of the last one, a letter
// if there is text, in lastLine. The line of the block runs from 0,0 to 2,1, so the strings tell
// place and size at once. With TILEMODE on, CANNOSCALE selects the scale; with it off, the scale
// of the view counts, so tests switch it between editing and looking. The attribute definition is
// added before the tests place their tags, which get their attributes from it.
struct Views : AnnotationScales {
  struct ScaledView : KvGiViewport {
    KvDbStub* annotationScaleId() const override { return scale; }
    KvGeMatrix3d worldToEye() const override { return KvGeMatrix3d::rotation(twist, KvGeVector3d::kZAxis, {}); }
    KvDbStub* scale = nullptr;
    double twist = 0;
  };

  Views() {
    addDefinition(L"NUMBER");
    database->setTILEMODE(false);
  }
  static KvDbStub* idOf(const KvDbAnnotationScale* scale) {
    return reinterpret_cast<KvDbStub*>(scale->uniqueIdentifier());
  }
  // Where the first line begins and ends; "nothing" if none is drawn.
  std::string shown(const KvDbObject* entity, const KvChar* scaleName, double twist = 0) {
    ScaledView view;
    view.scale = idOf(scale(scaleName));
    view.twist = twist;
    KvStaticRxObject<KvGiContextForDbDatabase> context;
    context.setDatabase(database, false);
    DrawnLines lines(context);
    lines.vectorizer.setView(view, nullptr);
    lines.draw(entity);
    // lastLine keeps the points of an earlier call if nothing is drawn, so callers must look at
    // the result before they use it.
    if (lines.all.empty()) return "nothing";
    lastLine = lines.all.back().points;
    char text[80];
    const KvGePoint3d start = lines.all[0].points.front(), end = lines.all[0].points.back();
    // Adding 0.0 turns a negative zero into a positive one, which would otherwise be printed as
    // -0.
    std::snprintf(text, sizeof text, "%.4g,%.4g %.4g,%.4g", start.x + 0.0, start.y + 0.0, end.x + 0.0, end.y + 0.0);
    return text;
  }
  void keepToPaper() {
    // The application must be registered before extended data can be set under its name. The chain
    // starts with that name (1001), and the value 1 follows as a 16-bit integer (1070).
    database->newRegApp(L"AcadAnnoPO");
    const KvResBufPtr mark = KvResBuf::newRb(1001, KvString(L"AcadAnnoPO"));
    mark->setNext(KvResBuf::newRb(1070, KvInt16(1)));
    block(door)->setXData(mark);
  }
  // Loads the drawing as it is now as an xref, and erases its only tag.
  KvDbBlockReferencePtr replaceByXref(KvDbBlockReference* tag) {
    const auto file = std::filesystem::temp_directory_path() / (std::to_string(std::random_device()()) + ".dwg");
    const KvString path = KvString::fromUtf8(file.string().c_str());
    // Written before the tag is erased, so the tag is in the file but no longer in the drawing.
    // What is displayed later can then come from the xref alone.
    database->writeFile(path);
    EXPECT_EQ(tag->erase(), eOk);
    const KvDbBlockTableRecordPtr xref = KvDbXRefManExt::addNewXRefDefBlock(database, path, L"Site", false);
    EXPECT_EQ(KvDbXRefMan::load(xref), eOk);
    std::filesystem::remove(file);
    return place(xref->objectId());
  }
  std::vector<KvGePoint3d> lastLine; // of the text, if there is one
};

TEST_F(Views, displayReferencesAsTheirScaleHasThem) {
  const KvDbBlockReferencePtr tag = placeTag({4, 2, 0});
  EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  database->setTILEMODE(true);
  database->setCANNOSCALE(scale(L"1:50"));
  tag->setPosition({400, 0, 0});
  database->setTILEMODE(false);
  EXPECT_EQ(shown(tag, L"1:1"), "4,2 6,3");
  const KvGePoint3d letter = lastLine.at(0);
  // The line of the block, 50 times as large and placed at 400,0, ends at 400 + 100 and 0 + 50.
  EXPECT_EQ(shown(tag, L"1:50"), "400,0 500,50");
  EXPECT_NEAR(lastLine.at(0).x, 400 + 50 * (letter.x - 4), 1e-6); // the attribute is displayed with the block
  EXPECT_NEAR(lastLine.at(0).y, 50 * (letter.y - 2), 1e-6);

  // The tag has no data for 1:20 and is hidden. Once the layout shows all annotations, it appears
  // as at 1:1, its default scale.
  EXPECT_EQ(shown(tag, L"1:20"), "nothing");
  openAs<KvDbLayout>(database->currentLayoutId())->setAnnoAllVisible(true);
  EXPECT_EQ(shown(tag, L"1:20"), "4,2 6,3");

  database->setTILEMODE(true); // in model space, the current scale of the drawing counts
  EXPECT_EQ(shown(tag, L"1:1"), "400,0 500,50");
  KvGeExtents3d box;
  ASSERT_EQ(tag->getGeomExtents(box), eOk);
  EXPECT_NEAR(box.minPoint().x, 400, 1e-9);
  // The line ends at 500, so the box reaches beyond 850 only if the attribute is included.
  EXPECT_GT(box.maxPoint().x, 850); // the attribute
}

TEST_F(Views, canAskForTheScalesOfAnObject) {
  const KvDbBlockReferencePtr tag = placeTag({4, 2, 0});
  EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  const KvSmartPtr<KvDbBaseDatabasePE> access = KvDbBaseDatabasePE::cast(database);
  KvGiAnnoScaleSet scales;
  ASSERT_TRUE(access->getAnnoScaleSet(tag->objectId(), scales));
  std::vector expected{scale(L"1:1")->uniqueIdentifier(), scale(L"1:50")->uniqueIdentifier()};
  // The set is compared in its own order, which goes by identifier and not by the order in which
  // scales were added.
  std::ranges::sort(expected);
  EXPECT_EQ(std::vector(scales.scaleIds.begin(), scales.scaleIds.end()), expected);
  EXPECT_EQ(scales.defaultScaleId, scale(L"1:1")->uniqueIdentifier());
  // A layer has no scales: the call returns false and leaves the two from before in the set.
  EXPECT_FALSE(access->getAnnoScaleSet(database->getLayerZeroId(), scales));
  EXPECT_EQ(scales.scaleIds.size(), 2u);
}

TEST_F(Views, displayTagsOfXrefsLikeThoseOfTheDrawing) {
  const KvDbBlockReferencePtr tag = placeTag({4, 2, 0});
  EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  const KvDbBlockReferencePtr site = replaceByXref(tag);
  const KvDbBlockTableRecordPtr xref = block(site->blockTableRecord());
  // The scales of the xref are objects of another drawing and must be matched with those of this
  // one. At 1:50 the line ends at 4 + 100 and 2 + 50.
  const auto expectShown = [&] {
    EXPECT_EQ(shown(site, L"1:1"), "4,2 6,3");
    EXPECT_EQ(shown(site, L"1:50"), "4,2 104,52");
    EXPECT_EQ(shown(site, L"1:20"), "nothing");
  };
  expectShown();
  for (const bool asInserted : {false, true}) {
    // A record of its own lets undo() take back the binding alone, so the second way of binding
    // starts from an xref again.
    database->startUndoRecord();
    EXPECT_EQ(KvDbXRefMan::bind(xref, asInserted), eOk);
    expectShown();
    database->undo();
    expectShown();
  }
  database->setTILEMODE(true);
  database->setCANNOSCALE(scale(L"1:50"));
  KvGeExtents3d box;
  ASSERT_EQ(site->getGeomExtents(box), eOk);
  EXPECT_GT(box.maxPoint().x, 104 - 1e-9);
}

TEST_F(Views, displayTagsOfXrefsAtTheScaleOfTheSameNameIfSeveralHaveTheRatio) {
  // Its ratio is that of 1:1, as the line of 2 by 1 at 400,0 shows below. A search by ratio alone
  // could therefore pick the wrong scale for the xref.
  const KvDbAnnotationScalePtr metres = KvDbAnnotationScale::createObject();
  EXPECT_EQ(metres->setName(L"1:1000"), eOk); // one unit is a metre, and one millimetre on the paper
  EXPECT_EQ(scales(database)->addContext(metres), eOk);
  const KvDbBlockReferencePtr tag = placeTag({4, 2, 0});
  EXPECT_EQ(addScale(tag, L"1:1000"), eOk);
  database->setTILEMODE(true);
  database->setCANNOSCALE(scale(L"1:1000"));
  tag->setPosition({400, 0, 0});
  database->setTILEMODE(false);
  const KvDbBlockReferencePtr site = replaceByXref(tag);
  EXPECT_EQ(shown(site, L"1:1"), "4,2 6,3");
  EXPECT_EQ(shown(site, L"1:1000"), "400,0 402,1");
}

TEST_F(Views, displayBlocksUprightThatKeepToThePaper) {
  makeAnnotative(block(door), false);
  const KvDbBlockReferencePtr tag = placeTag({4, 2, 0});
  EXPECT_EQ(tag->transformBy(KvGeMatrix3d::rotation(2, KvGeVector3d::kZAxis, {4, 2, 0})), eOk);
  keepToPaper();
  EXPECT_EQ(shown(tag, L"1:1"), "4,2 6,3");
  // The line must turn against the twist to look upright: 2,1 turned by a quarter is -1,2, which
  // ends at 3,4. The reference's own rotation by 2 plays no part.
  EXPECT_EQ(shown(tag, L"1:1", -kPi / 2), "4,2 3,4"); // the view is turned to the left
  database->setTILEMODE(true);
  // In model space the twist is ignored as well, and the extents must be those of a tag that was
  // not rotated.
  EXPECT_EQ(shown(tag, L"1:1", -kPi / 2), "4,2 6,3");
  KvGeExtents3d box, straight;
  ASSERT_EQ(tag->getGeomExtents(box), eOk);
  ASSERT_EQ(placeTag({4, 2, 0})->getGeomExtents(straight), eOk);
  EXPECT_LT(box.minPoint().distanceTo(straight.minPoint()) + box.maxPoint().distanceTo(straight.maxPoint()), 1e-9);
}

TEST_F(Views, displayAddedAttributesWithTheBlock) {
  const KvDbBlockReferencePtr tag = placeTag({4, 2, 0});
  EXPECT_EQ(shown(tag, L"1:1"), "4,2 6,3");
  const KvGePoint3d letter = lastLine.at(0);
  EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  // With the old attribute gone, the last line drawn belongs to the one appended below. That one
  // is made while the tag stands at 400,0 for 1:50, and must still be in its old place at 1:1.
  EXPECT_EQ(openAs(attributesOf(tag).at(0)->objectId())->erase(), eOk);
  database->setTILEMODE(true);
  database->setCANNOSCALE(scale(L"1:50"));
  tag->setPosition({400, 0, 0});
  KvDbUtils::appendAttributeToBlockRef(tag, door);
  database->setTILEMODE(false);
  EXPECT_EQ(shown(tag, L"1:1"), "4,2 6,3");
  EXPECT_LT(lastLine.at(0).distanceTo(letter), 1e-9);
}

TEST_F(Views, displayAttributesWithTheBlockAfterTheyHaveFollowedTheirDefinition) {
  const KvDbBlockReferencePtr tag = placeTag({4, 2, 0});
  EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  EXPECT_EQ(tag->transformBy(KvGeMatrix3d::rotation(2, KvGeVector3d::kZAxis, {4, 2, 0})), eOk);
  // Fits the attribute to its definition with the transformation of the current scale, which is
  // 1:50 at the call. The view at 1:1 must not show a difference.
  const auto synchronise = [&] {
    const auto attribute = openAs<KvDbAttribute>(attributesOf(tag).at(0)->objectId());
    for (const KvDbEntityPtr entity : block(door)->entities())
      if (const auto definition = KvDbAttributeDefinition::cast(entity); !definition.isNull())
        attribute->setAttributeFromBlock(definition, tag->blockTransform());
  };
  for (const bool isUpright : {false, true}) {
    if (isUpright) keepToPaper();
    // Called for its effect on lastLine. The second round measures the letter anew, because the
    // block is then drawn upright and no longer rotated by 2.
    shown(tag, L"1:1");
    const std::vector<KvGePoint3d> letter = lastLine;
    database->setTILEMODE(true);
    database->setCANNOSCALE(scale(L"1:50"));
    synchronise();
    database->setTILEMODE(false);
    shown(tag, L"1:1");
    // Ends the test if the numbers of points differ, since the loop uses one index for both lists.
    ASSERT_EQ(lastLine.size(), letter.size());
    for (size_t i = 0; i < letter.size(); ++i) EXPECT_LT(lastLine[i].distanceTo(letter[i]), 1e-9) << isUpright;
  }
}

TEST_F(Views, displayReferencesAtTheCurrentScaleThatGetTheirFirstOne) {
  makeAnnotative(block(door), false);
  const KvDbBlockReferencePtr tag = placeTag({4, 2, 0});
  makeAnnotative(block(door));
  // The current scale, 1:1, must come along with the first one. With 1:50 alone the reference
  // would vanish at 1:1, where it was displayed before.
  EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  EXPECT_EQ(shown(tag, L"1:1"), "4,2 6,3");
  EXPECT_EQ(shown(tag, L"1:50"), "4,2 104,52");
}

TEST_F(Views, displayTextsWithTheHeightOfTheirScale) {
  const KvDbTextPtr note = text();
  note->setTextString(L"H");
  note->setPosition({3, 3, 0});
  block(database->getModelSpaceId())->appendKvDbEntity(note);
  const auto heightAt = [&](const KvChar* name) {
    double top = 3;
    // Has to come before the loop: shown() fills lastLine, and old points would be measured if
    // nothing was drawn.
    if (shown(note, name) == "nothing") return 0.0;
    for (const KvGePoint3d& point : lastLine) top = std::max(top, point.y);
    return top - 3;
  };
  const double plain = heightAt(L"1:1");
  makeAnnotative(note);
  EXPECT_EQ(addScale(note, L"1:20"), eOk);
  EXPECT_NEAR(heightAt(L"1:1"), plain, 1e-9);
  EXPECT_NEAR(heightAt(L"1:20"), 20 * plain, 1e-9);
  EXPECT_EQ(heightAt(L"1:50"), 0);
  kvdbContextsOf(note)->getContextData(note, *scale(L"1:1"))->setIsDefault(false); // the first one takes its place
  EXPECT_EQ(removeScale(note, L"1:1"), eOk);                                       // and then the other one
  EXPECT_NEAR(heightAt(L"1:20"), 20 * plain, 1e-9);
  const double height = note->height();
  database->setTILEMODE(true);
  database->setCANNOSCALE(scale(L"1:20"));
  // The text becomes plain while 1:20 is current and keeps that size, 20 times the first, as its
  // single one.
  makeAnnotative(note, false);
  EXPECT_EQ(note->height(), height);
  EXPECT_NEAR(heightAt(L"1:50"), 20 * plain, 1e-9);
}

TEST_F(Views, displayTheRightSizeAfterAScaleHasBeenRemovedFromTheList) {
  const KvDbTextPtr note = text();
  note->setTextString(L"H");
  note->setPosition({3, 3, 0});
  block(database->getModelSpaceId())->appendKvDbEntity(note);
  const KvDbBlockReferencePtr tag = placeTag({4, 2, 0});
  for (KvDbEntity* entity : {static_cast<KvDbEntity*>(note), static_cast<KvDbEntity*>(tag)}) {
    makeAnnotative(entity);
    EXPECT_EQ(addScale(entity, L"1:50"), eOk);
    // Makes the scale that is removed below the default one, so the entities have to find another
    // default without changing their look at 1:1.
    EXPECT_EQ(kvdbContextsOf(entity)->setDefaultContext(entity, scale(L"1:50")), eOk);
  }
  const auto lookAt = [&](const KvDbObject* entity) {
    // A statement of its own, because the operands of + have no fixed order and lastLine could be
    // read too early.
    const auto size = shown(entity, L"1:1"); // sets lastLine
    return size + " " + std::to_string(lastLine[0].x) + " " + std::to_string(lastLine[0].y);
  };
  const std::string noteBefore = lookAt(note), tagBefore = lookAt(tag);
  EXPECT_EQ(scales(database)->removeContext(L"1:50"), eOk);
  EXPECT_EQ(lookAt(note), noteBefore);
  EXPECT_EQ(lookAt(tag), tagBefore);
}

TEST_F(Views, ofDifferentScalesCanBeDrawnBySeveralThreads) {
  std::vector<KvDbObjectId> tags;
  for (int i = 0; i < 50; ++i) {
    // The pointer ends with the round, so the tags are closed when the threads open them.
    const KvDbBlockReferencePtr tag = placeTag({1.0 * i, 0, 0});
    EXPECT_EQ(addScale(tag, L"1:50"), eOk);
    tags.push_back(tag->objectId());
  }
  const KvDb::MultiThreadedMode before = database->multiThreadedMode();
  database->setMultiThreadedMode(KvDb::kMTRendering);
  const std::vector<std::pair<KvDbStub*, double>> cases = {
      {idOf(scale(L"1:1")), 2}, {idOf(scale(L"1:50")), 100}, {idOf(scale(L"1:1")), 2}, {idOf(scale(L"1:50")), 100}};
  // Must equal the number of cases, or fewer threads would wait for ever. They prepare their
  // contexts first and then draw at the same time.
  std::latch start(4);
  // Each thread writes to an element of its own, so no lock is needed. It counts the tags whose
  // line is not 2 or 2 * 50 = 100 wide.
  std::vector<int> wrong(cases.size());
  std::vector<std::thread> threads;
  for (size_t i = 0; i < cases.size(); ++i)
    threads.emplace_back([&, i] {
      ScaledView view;
      view.scale = cases[i].first;
      KvStaticRxObject<KvGiContextForDbDatabase> context;
      context.setDatabase(database, false);
      start.arrive_and_wait();
      for (const KvDbObjectId& id : tags) {
        DrawnLines lines(context);
        lines.vectorizer.setView(view, nullptr);
        lines.draw(id.openObject().get());
        const bool isRight = !lines.all.empty() &&
                             std::abs(lines.all[0].points[1].x - lines.all[0].points[0].x - cases[i].second) < 1e-9;
        wrong[i] += !isRight;
      }
    });
  for (std::thread& thread : threads) thread.join();
  database->setMultiThreadedMode(before);
  EXPECT_EQ(wrong, std::vector<int>(cases.size()));
}
