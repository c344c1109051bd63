// Drawing blocks, their extents, and exploding.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbDictionary.h"
#include "DbDynamicBlockPE.h"
#include "DbSelectionSet.h"
#include "DbSortentsTable.h"
#include "DbSubentId.h"
#include "DbXrecord.h"
#include "Gi/KvGiFastExtCalc.h"
#include "GiContextForDbDatabase.h"
#include "DbClassList.h"
#include "TestReferences.h"
#include "XRefMan.h"
#include <functional>
#include <pthread.h>

using Matrix = KvGeMatrix3d;

// Adds two ways to look at a reference as text: the classes met while drawing it, and the classes
// of the pieces it explodes into. Both keep their results beside the text, so a test can go on to
// check boxes and pieces.
class ShownReferences : public References {
protected:
  struct Recorder : KvGiFastExtCalc { // records the drawn classes, and "|" where the attributes begin
    // The name is recorded before the base class goes on to the contents, so a container stands
    // before what it contains.
    void draw(const KvGiDrawable* drawable) override {
      if (drawable) names += drawable->isA()->dxfName().left(5).toUtf8() + ' ';
      KvGiFastExtCalc::draw(drawable);
    }
    void startAttributesSegment() override { names += "| "; }
    // Only a regeneration for extents counts as measuring; with the other types the references
    // have to draw as they would for display.
    bool isMeasuring() const override { return regenType() == kRegenForExtents; }
    std::string names;
  };
  // Returns the recorded names and leaves the extents in drawnBox, which the next call overwrites.
  // Some tests call it just for that box.
  std::string drawn(const KvGiDrawable* drawable, KvGiRegenType type = kRegenWireframe) {
    KvStaticRxObject<KvGiContextForDbDatabase> context;
    context.setDatabase(database, false);
    KvStaticRxObject<Recorder> recorder;
    recorder.setContext(&context);
    recorder.setRegenType(type);
    recorder.draw(drawable);
    recorder.getExtents(drawnBox);
    return recorder.names;
  }
  // A failure is marked by "refused ", and pieces left over would be listed after it. The result
  // "refused " alone thus also proves that no piece was returned.
  static std::string exploded(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) {
    pieces.clear();
    std::string names = entity->explode(pieces) == eOk ? "" : "refused ";
    for (const KvRxObjectPtr& piece : pieces) names += piece->isA()->dxfName().toUtf8() + ' ';
    return names;
  }
  KvArray<KvRxObjectPtr> pieces;
  KvGeExtents3d drawnBox;
};

TEST_F(ShownReferences, drawTheirBlockAndThenTheirAttributes) {
  addDefinition(L"NUMBER");
  const KvDbBlockReferencePtr reference = place(door, {1, 2, 0});
  // Rotating the reference by its setter leaves the attribute where it is, unlike transformBy.
  reference->setRotation(kPi);
  EXPECT_EQ(drawn(reference), "INSER BLOCK LINE ATTDE | ATTRI ");
  // The line, turned by half a turn, reaches from (1, 2) to (-1, 1). The text of the attribute, 10
  // wide and 6 high, still starts at (1, 2) and ends at (11, 8). The definition is visited but
  // adds nothing to the box.
  EXPECT_TRUE(sameBox(drawnBox, {{-1, 1, 0}, {11, 8, 0}}));
  EXPECT_EQ(drawn(reference, kRegenForExplode), "INSER BLOCK LINE ATTDE ");
  EXPECT_EQ(reference->openAttribute(*reference->attributeIds(), KvDb::kForWrite)->erase(), eOk);
  // Without an attribute the segment isn't started either, so the "|" is missing too.
  EXPECT_EQ(drawn(reference), "INSER BLOCK LINE ATTDE ");
}

TEST_F(ShownReferences, toAMissingDrawingShowOnlyTheFirstEntity) {
  // This second line reaches far beyond the box expected below, so it would be noticed if it were
  // drawn or measured.
  addLine(door, {0, 0, 0}, {100, 100, 0});
  const KvDbBlockReferencePtr reference = place(door);
  KvUInt8 plainId[16], externalId[16];
  EXPECT_EQ(reference->getClassID(plainId), eOk);
  implOf<KvDbBlockTableRecordImpl>(block(door))->setFlag(KvDbBlockTableRecordImpl::kFromXref, true);
  EXPECT_EQ(reference->getClassID(externalId), eOk);
  // The class id depends on whether the block comes from an external drawing. The plus signs turn
  // the bytes into integers.
  EXPECT_EQ(std::pair(+plainId[0], +externalId[0]), std::pair(0x56, 0x25));
  EXPECT_EQ(drawn(reference), "INSER LINE ");
  EXPECT_EQ(drawn(reference, kRegenForSavedGraphics), "INSER ");
  EXPECT_TRUE(sameBox(boxOf(reference), {{0, 0, 0}, {2, 1, 0}}));
}

TEST_F(ShownReferences, answerTheirOwnBoxAndATighterOne) {
  const KvDbBlockReferencePtr reference = place(door, {1, 2, 0});
  reference->setRotation(-std::atan2(1, 2)); // aligns the line in the block with the X axis
  // The box starts out much larger than the result, to show that it is replaced and not extended.
  KvGeExtents3d box({-100, -100, -100}, {100, 100, 100});
  ASSERT_EQ(reference->getGeomExtents(box), eOk);
  // The own box encloses the rotated box of the block: its corners (2, 0) and (0, 1) come to -2/√5
  // and 2/√5 in height, 4/√5 together. The best fit below follows the line itself, which is flat
  // now: it has the length √5 and lies at y = 2 * 3 = 6.
  EXPECT_NEAR(box.maxPoint().y - box.minPoint().y, 4 / std::sqrt(5), 1e-9);
  ASSERT_EQ(reference->geomExtentsBestFit(box, Matrix::scaling({1, 3, 1})), eOk);
  EXPECT_TRUE(sameBox(box, {{1, 6, 0}, {1 + std::sqrt(5), 6, 0}}));
  EXPECT_EQ(place(addBlock(L"Empty"))->getGeomExtents(box), eInvalidExtents);
}

TEST_F(ShownReferences, ofBlocksThatContainThemselvesComeToAnEnd) {
  const KvDbObjectId frame = addBlock(L"Frame");
  // The rotation makes it impossible to stretch them without exploding them.
  place(door, {10, 5, 0}, door)->setRotation(1);
  place(frame, {10, 0, 0}, door)->setRotation(1);
  place(door, {}, frame);
  const KvDbBlockReferencePtr reference = place(door);
  // A block that is already being drawn is recorded once more, but its contents are not entered
  // again. So the door within door ends at once, and the frame ends at the door that it contains.
  EXPECT_EQ(drawn(reference), "INSER BLOCK LINE INSER BLOCK INSER BLOCK INSER BLOCK ");
  EXPECT_TRUE(sameBox(boxOf(reference), drawnBox));
  KvGeExtents3d box;
  EXPECT_EQ(reference->geomExtentsBestFit(box, Matrix()), eOk);
  EXPECT_TRUE(sameBox(box, {{0, 0, 0}, {2, 1, 0}}));
  EXPECT_EQ(exploded(reference, pieces), "LINE INSERT INSERT ");
  // Stretched, the two rotated references would be sheared and have to be replaced by their
  // contents. These lead back to door, which is being exploded already, so only the line remains.
  reference->setScaleFactors({1, 2, 1});
  EXPECT_EQ(exploded(reference, pieces), "LINE ");
}

// Runs the work in a thread of its own with a limited stack, so that recursion without a limit on
// its depth would crash the test. Code without optimization or with sanitizers needs much larger
// stack frames, hence the larger size there.
static void runOnSmallStack(const std::function<void()>& work) {
#if defined(__OPTIMIZE__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
  constexpr size_t kSize = 256 << 10; // usual in other runtimes
#else
  constexpr size_t kSize = 8 << 20;
#endif
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  ASSERT_EQ(pthread_attr_setstacksize(&attributes, kSize), 0);
  pthread_t thread;
  const auto run = [](void* work) -> void* { return (*static_cast<std::function<void()>*>(work))(), nullptr; };
  ASSERT_EQ(pthread_create(&thread, &attributes, run, const_cast<std::function<void()>*>(&work)), 0);
  // The thread uses the caller's function object through a pointer, so it has to end before this
  // function returns.
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

TEST_F(ShownReferences, nestedDeeperThanAStackComeToAnEnd) {
  Ids blocks{door};
  // Each new block contains a reference to the one before, so the line of door lies 3000 levels
  // deep. The rotation together with the stretch below shears the references, which forces
  // exploding to go down through the levels as well.
  for (int i = 0; i < 3000; ++i) {
    blocks.push_back(addBlock(L"*U"));
    place(blocks[i], {}, blocks.back())->setRotation(0.5);
  }
  const KvDbBlockReferencePtr reference = place(blocks.back());
  reference->setScaleFactors({1, 2, 1});
  runOnSmallStack([&] {
    KvGeExtents3d box;
    // The line must not be reached. Then there is nothing to measure, and exploding has to refuse
    // instead of returning an incomplete result.
    EXPECT_EQ(drawn(reference).find("LINE"), std::string::npos);
    EXPECT_EQ(reference->getGeomExtents(box), eInvalidExtents);
    EXPECT_EQ(reference->geomExtentsBestFit(box, Matrix()), eInvalidExtents);
    EXPECT_EQ(exploded(reference, pieces), "refused ");
  });
  // A second reference on each level doubles the number of ways down each time, so following them
  // all would not come to an end, whatever the stack.
  for (size_t i = 1; i < blocks.size(); ++i) place(blocks[i - 1], {}, blocks[i]);
  runOnSmallStack([&] { // a selection measures the references that it may not enter any more
    const KvGePoint3d corners[] = {{-9, -9, 0}, {9, 9, 0}};
    const auto found =
        KvDbSelectionSet::select(database->activeViewportId(), 2, corners, KvDbVisualSelection::kCrossing);
    EXPECT_EQ(found->numEntities(), 0u);
  });
}

TEST_F(ShownReferences, enlargeTheDrawingByTheirAttributes) {
  addDefinition(L"NUMBER");
  const KvDbObjectId house = addBlock(L"House");
  // The text of the attribute is larger than the line of the block. The extents would differ if
  // one of the two ways of updating them left out attributes of nested references.
  place(door, {5, 0, 0}, house);
  place(house);
  database->updateExt(false);
  const KvGeExtents3d boxes(database->getEXTMIN(), database->getEXTMAX());
  database->updateExt(true);
  EXPECT_TRUE(sameBox(boxes, {database->getEXTMIN(), database->getEXTMAX()}));
}

TEST_F(ShownReferences, withMorePlacesThanCanBeVisitedAreMeasuredByBoxesAndNotExploded) {
  constexpr int kLevels = 40;
  KvDbObjectId inner = door;
  for (int i = 0; i < kLevels; ++i) {
    const KvDbObjectId outer = addBlock(L"*U");
    // Two references per level make 2^40 lines, about a million million. Only the outermost pair
    // is rotated; with the stretch below it is sheared, so exploding would have to resolve it down
    // to the lines.
    for (const double z : {0, 1}) place(inner, {0, 0, z}, outer)->setRotation(i == kLevels - 1 ? kPi / 4 : 0);
    inner = outer;
  }
  const KvDbBlockReferencePtr reference = place(inner);
  reference->setScaleFactors({1, 2, 1});
  KvGeExtents3d fit, seen;
  ASSERT_EQ(reference->geomExtentsBestFit(fit, Matrix()), eOk);
  KvStaticRxObject<KvGiFastExtCalc> calculator;
  calculator.setRegenType(kRegenWireframe);
  calculator.draw(reference);
  calculator.getExtents(seen);
  // Visiting every line is out of the question, so the best fit and the calculator both have to
  // arrive at the box that the reference itself reports.
  for (const KvGeExtents3d& box : {fit, seen}) EXPECT_TRUE(sameBox(box, boxOf(reference)));
  EXPECT_EQ(reference->explode(pieces), eCannotExplode);

  struct Impatient : KvGiBaseVectorizer { // only the application can stop drawing all instances
    // The method is const, so the counter has to be mutable. From the 1001st question on, the
    // answer is to stop.
    bool regenAbort() const override { return ++asked > 1000; }
    mutable int asked = 0;
  };
  KvStaticRxObject<Impatient> vectorizer;
  vectorizer.draw(reference);
  // After the stop each of the 40 open levels may ask a few more times while it returns, at most
  // 1160 questions in all. Going on with the second references would exceed this at once.
  EXPECT_LT(vectorizer.asked, 1000 + 4 * kLevels);

  const KvDbMInsertBlockPtr grid = KvDbMInsertBlock::createObject();
  grid->setBlockTableRecord(door);
  grid->setRows(30000);
  grid->setColumns(30000);
  grid->setRowSpacing(1);
  // The calculator still holds the box of the nested reference and would otherwise extend it. The
  // grid has 900 million cells, so it too must be measured without visiting each.
  calculator.resetExtents();
  calculator.draw(grid);
  calculator.getExtents(seen);
  EXPECT_TRUE(sameBox(seen, boxOf(grid)));
  EXPECT_EQ(grid->explode(pieces), eCannotExplode);
}

TEST_F(ShownReferences, explodeIntoMovedCopiesAllOrNone) {
  addDefinition(L"NUMBER");
  addDefinition(L"MAKER", true);
  const KvDbObjectId wall = addBlock(L"Wall");
  const KvDbBlockReferencePtr inWall = place(door, {5, 0, 0}, wall);
  // With a quarter turn the axes still match those of wall, so a stretch only exchanges the
  // factors: the X axis of the door runs along the Y axis of wall and gets 3, the Y axis gets 2.
  inWall->setRotation(kPi / 2);
  const KvDbBlockReferencePtr reference = place(wall, {0, 0, 7});
  EXPECT_EQ(exploded(reference, pieces), "INSERT ");
  EXPECT_EQ(attributesOf(KvDbBlockReferencePtr(pieces[0])).at(0)->position(), KvGePoint3d(5, 0, 7));

  reference->setScaleFactors({2, 3, 1});
  ASSERT_EQ(exploded(reference, pieces), "INSERT ");
  EXPECT_EQ(KvDbBlockReferencePtr(pieces[0])->scaleFactors(), KvGeScale3d(3, 2, 1));
  EXPECT_EQ(attributesOf(KvDbBlockReferencePtr(pieces[0])).at(0)->textString(), L"HH");

  // A reference that would be sheared is replaced by its contents.
  inWall->setRotation(0.5);
  // The pieces that replace the nested reference have to take over its invisibility.
  EXPECT_EQ(inWall->setVisibility(KvDb::kInvisible), eOk);
  ASSERT_EQ(exploded(reference, pieces), "LINE ATTDEF TEXT ");
  EXPECT_EQ(KvDbTextPtr(pieces[2])->textString(), L"HH");
  for (const KvDbEntityPtr piece : pieces) {
    EXPECT_EQ(piece->visibility(), KvDb::kInvisible);
    EXPECT_FALSE(piece->isDBRO());
  }

  // Rotated by 0.5 and stretched, the nested reference would need its contents exploded, but now
  // they are those of an xref. So the outer reference has to refuse too.
  inWall->setBlockTableRecord(KvDbXRefManExt::addNewXRefDefBlock(database, L"site.dwg", L"Site")->objectId());
  for (const KvDbBlockReference* each : {reference.get(), inWall.get()})
    EXPECT_EQ(exploded(each, pieces), "refused ") << "the contents of an xref belong to another drawing";
  inWall->setBlockTableRecord(door);

  // This line alone could be exploded. It must not be returned when the door beside it, which
  // would be sheared, may not be exploded.
  addLine(wall, {}, {1, 1, 1});
  block(door)->setExplodable(false);
  EXPECT_EQ(exploded(reference, pieces), "refused ");
  EXPECT_EQ(place(door)->explode(pieces), eCannotExplode);
  // Exploding the geometry disregards the setting of the block that makes explode refuse. Both
  // variants have to yield the same number of entities.
  EXPECT_EQ(place(door)->explodeGeometry(pieces), eOk);
  KvDbObjectIdArray ids;
  EXPECT_EQ(place(door)->explodeGeometryToBlock(block(database->getPaperSpaceId()), &ids), eOk);
  EXPECT_EQ(ids.size(), pieces.size());
}

TEST_F(ShownReferences, keepTheirExtensionDictionaryWhenWhatContainsThemIsExploded) {
  const KvDbObjectId wall = addBlock(L"Wall");
  const KvDbBlockReferencePtr nested = place(door, {}, wall), whole = place(wall);
  const KvDbMInsertBlockPtr grid = placeGrid();
  // First the dictionary belongs to a reference inside the exploded one, then to the exploded grid
  // itself, whose cells have to inherit it. Here `exploded` is a reference and hides the function
  // of the fixture.
  for (const auto& [noted, exploded] : {std::pair<KvDbBlockReferencePtr, KvDbBlockReferencePtr>(nested, whole),
                                        std::pair<KvDbBlockReferencePtr, KvDbBlockReferencePtr>(grid, grid)}) {
    // The note points to the reference that it belongs to, so the check at the end shows whether
    // this pointer was translated to the new piece.
    const KvResBufPtr about = KvResBuf::newRb(330);
    about->setObjectId(noted->objectId());
    EXPECT_EQ(noted->createXrecord(L"NOTE")->setFromRbChain(about), eOk);
    ASSERT_EQ(exploded->explode(pieces), eOk);
    // The original is erased and the piece cloned once more before it joins the drawing, so the
    // note has to travel with the piece on its own.
    ASSERT_EQ(exploded->erase(), eOk);
    const KvDbBlockReferencePtr piece = KvDbBlockReferencePtr(pieces[0])->clone();
    block(database->getModelSpaceId())->appendKvDbEntity(piece);
    const KvDbDictionaryPtr extension = KvDbDictionary::cast(piece->extensionDictionary().openObject());
    ASSERT_FALSE(extension.isNull());
    const KvDbXrecordPtr note = KvDbXrecord::cast(extension->getAt(L"NOTE", KvDb::kForRead));
    ASSERT_FALSE(note.isNull());
    EXPECT_EQ(note->rbChain()->getObjectId(database), piece->objectId());
  }
}

TEST_F(ShownReferences, explodeIntoWhatADynamicOneShowsInDrawOrder) {
  // Names the entities that a dynamic block shows at the moment, here the first and the last line
  // but not the one between.
  struct Shown : KvStaticRxObject<KvDbDynamicBlockReferencePE> {
    KvResult getVisibleEntities(const KvDbBlockReference*, KvDbObjectIdArray& ids) const override {
      ids = visible;
      return eOk;
    }
    KvDbObjectIdArray visible;
  } shown;
  const KvDbObjectId first = *block(door)->ids();
  addLine(door, {10, 0, 0}, {15, 0, 0});
  const KvDbObjectId last = addLine(door, {10, 0, 0}, {17, 0, 0});
  shown.visible = {first, last};
  // The last line is now drawn first, so the sorted order differs both from that in the block and
  // from that in shown.visible.
  block(door)->getSortentsTable()->moveToBottom({last});
  const KvDbBlockReferencePtr reference = place(door);
  const auto lengths = [&] {
    KvDbObjectIdArray ids;
    EXPECT_EQ(reference->explodeToBlock(block(database->getModelSpaceId()), &ids), eOk);
    std::vector<double> all;
    for (const KvDbObjectId& id : ids) all.push_back(openAs<KvDbLine>(id)->endPoint().x);
    return all;
  };
  // The ends at 15 and 17 arrive as 5 and 7, as they are measured from the origin of the block.
  EXPECT_EQ(lengths(), (std::vector<double>{7, 2, 5}));
  // The extension applies to the whole class, so from here on each reference asks it.
  KvDbBlockReference::desc()->addX(KvDbDynamicBlockReferencePE::desc(), &shown);
  EXPECT_EQ(lengths(), (std::vector<double>{7, 2}));
  // With 0 the sort order is ignored, and the lines come in the order of their creation.
  database->setDRAWORDERCTL(0);
  EXPECT_EQ(lengths(), (std::vector<double>{2, 7}));
  // The extension object lives on the stack and must be removed from the class before it goes. An
  // assertion that leaves the test earlier would skip this.
  KvDbBlockReference::desc()->delX(KvDbDynamicBlockReferencePE::desc());
}

TEST_F(ShownReferences, explodeInDrawOrderInEveryWay) {
  addLine(door, {10, 0, 0}, {15, 0, 0});
  const KvDbObjectId last = addLine(door, {10, 0, 0}, {17, 0, 0});
  block(door)->getSortentsTable()->moveToBottom({last});
  const KvDbBlockReferencePtr reference = place(door);
  const auto lengths = [](const auto& entities) {
    std::vector<double> all;
    for (const KvDbEntityPtr entity : entities)
      if (const KvDbLinePtr line = KvDbLine::cast(entity); !line.isNull()) all.push_back(line->endPoint().x);
    return all;
  };
  // With 3 exploding follows the sort order, with 1 the order of creation. Both ways of exploding
  // must agree, and the new block has to show its entities in that order as well.
  for (const KvInt8 control : {3, 1}) {
    database->setDRAWORDERCTL(control);
    const auto expected = control > 1 ? std::vector<double>{7, 2, 5} : std::vector<double>{2, 5, 7};
    KvArray<KvRxObjectPtr> exploded;
    EXPECT_EQ(reference->explode(exploded), eOk);
    EXPECT_EQ(lengths(exploded), expected);
    const KvDbObjectId room = addBlock(L"*U");
    EXPECT_EQ(reference->explodeToBlock(block(room)), eOk);
    EXPECT_EQ(lengths(block(room)->entities(true, true, true)), expected);
  }
}

// The reference to the anonymous block is newer than the lines beside it.
TEST_F(ShownReferences, keepTheDrawOrderOfWhatCannotBeMoved) {
  const KvDbObjectId model = database->getModelSpaceId();
  // The spline stands for an entity that can't be moved; exploding wraps it in an anonymous block
  // and adds a reference to that.
  block(door)->appendKvDbEntity(KvDbEntityPtr(kvdbClassByName(L"AcDbSpline")->create()));
  addLine(door, {10, 0, 0}, {17, 0, 0});
  addLine(model, {}, {1, 0, 0});
  const KvDbObjectId roof = addLine(model, {}, {2, 0, 0});
  block(model)->getSortentsTable()->moveToBottom({roof});
  const KvDbBlockReferencePtr reference = place(door, {5, 0, 0});
  // Notes the fifth letter of each class name, so L is a line and B a block reference.
  const auto order = [&] {
    std::string classes;
    for (const KvDbEntityPtr entity : block(model)->entities(true, true, true))
      classes += entity->isA()->name().toUtf8()[4];
    return classes;
  };
  database->startUndoRecord();
  EXPECT_EQ(reference->explodeToOwnerSpace(), eOk);
  // The two lines of the model and the original reference stay in front. Then come the pieces in
  // the order of the block: a line, the reference around the spline, and a line.
  EXPECT_EQ(order(), "LLBLBL");
  database->undo();
  EXPECT_EQ(order(), "LLB");
  database->redo();
  EXPECT_EQ(order(), "LLBLBL");
}

TEST_F(ShownReferences, inAGridRepeatBlockAndAttributes) {
  addDefinition(L"E");
  const KvDbMInsertBlockPtr grid = placeGrid();
  const std::string names = drawn(grid);
  // Of the recorded names only BLOCK contains a K, so this counts the drawn cells: two rows of
  // three.
  EXPECT_EQ(std::count(names.begin(), names.end(), 'K'), 6);
  // Columns are 20 apart and rows -30. The text in the last column ends at 41 + 10 = 51, that in
  // the first row at 2 + 6 = 8, and the second row starts at 2 - 30 = -28.
  EXPECT_TRUE(sameBox(drawnBox, {{1, -28, 0}, {51, 8, 0}}));
  EXPECT_TRUE(sameBox(boxOf(grid), drawnBox));
  ASSERT_EQ(grid->explode(pieces), eOk);
  ASSERT_EQ(pieces.size(), 6u);
  // The cells are plain references and come row by row, so the fifth one is the second of the
  // second row, at x = 1 + 20 and y = 2 - 30.
  EXPECT_EQ(pieces[4]->isA(), KvDbBlockReference::desc());
  EXPECT_EQ(attributesOf(KvDbBlockReferencePtr(pieces[4])).at(0)->position(), KvGePoint3d(21, -28, 0));

  EXPECT_EQ(errorCodeOf([&] { grid->setRows(0); }), eInvalidInput);
  grid->setRows(32767);
  grid->setColumns(32767);
  // Called just for the box. Drawing more than a thousand million cells would take too long, while
  // the corners suffice for the extents.
  drawn(grid, kRegenForExtents); // draws only the corner cells
  EXPECT_TRUE(sameBox(boxOf(grid), drawnBox));
}

TEST_F(ShownReferences, inAGridExplodeIntoTheirSpaceWithAllCells) {
  const KvDbMInsertBlockPtr grid = placeGrid();
  const auto linesInModel = [&] {
    std::vector<KvGePoint3d> starts;
    for (const KvDbEntityPtr entity : block(database->getModelSpaceId())->entities())
      if (const KvDbLinePtr line = KvDbLine::cast(entity); !line.isNull()) starts.push_back(line->startPoint());
    return starts;
  };
  database->startUndoRecord();
  EXPECT_EQ(grid->explodeToOwnerSpace(), eOk);
  EXPECT_EQ(linesInModel(),
            (std::vector<KvGePoint3d>{{1, 2, 0}, {21, 2, 0}, {41, 2, 0}, {1, -28, 0}, {21, -28, 0}, {41, -28, 0}}));
  database->undo();
  EXPECT_TRUE(linesInModel().empty());
  // The limit on the number of pieces applies to exploding into the owner space too.
  grid->setRows(30000);
  grid->setColumns(30000);
  EXPECT_EQ(grid->explodeToOwnerSpace(), eCannotExplode);
}

TEST_F(ShownReferences, keepNestedAttributesWhenExplodedIntoABlock) {
  addDefinition(L"NUMBER");
  const KvDbObjectId wall = addBlock(L"Wall");
  place(door, {5, 0, 0}, wall)->setRotation(0.5);
  addLine(wall, {}, {1, 1, 1});
  const KvDbBlockReferencePtr reference = place(wall);
  // The first scale is uniform within the plane, so the rotated reference can be copied as it is.
  // The second would shear it, and a reference can't express that.
  for (const KvGeScale3d& scale : {KvGeScale3d(2, 2, 1), KvGeScale3d(2, 3, 1)}) {
    reference->setScaleFactors(scale);
    KvDbObjectIdArray ids;
    ASSERT_EQ(reference->explodeToBlock(block(database->getPaperSpaceId()), &ids), eOk);
    ASSERT_EQ(ids.size(), 2u);
    KvDbBlockReferencePtr nested = openAs<KvDbBlockReference>(ids[0]);
    // Instead of a sheared reference there is one to a new block, whose first entity is the nested
    // reference. So its attributes survive, whereas explode would turn the contents into separate
    // entities.
    if (scale.sy == 3) nested = openAs<KvDbBlockReference>(*block(nested->blockTableRecord())->ids()); // sheared
    ASSERT_EQ(attributesOf(nested).size(), 1u);
    EXPECT_EQ(attributesOf(nested)[0]->textString(), L"HH");
  }
}

TEST_F(ShownReferences, measureWhatTheyDisplayOfAttributeDefinitions) {
  const KvDbBlockReferencePtr reference = place(door); // without attributes
  KvGeExtents3d fit;
  // The order matters, because the definitions add up. The first, variable one is displayed by
  // attributes only, which this reference doesn't have, so the box remains that of the line. The
  // constant one shows its text in the block itself and enlarges the box to (10, 6).
  for (const bool isConstant : {false, true}) {
    addDefinition(L"A_LONG_TAG", isConstant);
    const KvGeExtents3d expected({0, 0, 0}, isConstant ? KvGePoint3d(10, 6, 0) : KvGePoint3d(2, 1, 0));
    EXPECT_TRUE(sameBox(boxOf(reference), expected));
    ASSERT_EQ(reference->geomExtentsBestFit(fit, Matrix()), eOk);
    EXPECT_TRUE(sameBox(fit, expected));
  }
}

TEST_F(ShownReferences, leavePickingToTheEntityInside) {
  const KvDbBlockReferencePtr reference = place(door);
  const KvDbObjectId leaf = *block(door)->ids();
  KvArray<int> markers;
  // The reference answers only for itself as a whole: an edge or another reference is of the wrong
  // type, and for an entity in the block it reports eNotImplemented. The accepted case stands
  // last, since the markers are checked after the loop and must hold its index 4.
  const std::pair<KvDbFullSubentPath, KvResult> cases[] = {
      {{}, eInvalidInput},
      {{KvDbObjectId(), KvDb::kNullSubentType, 1}, eNullObjectId},
      {{leaf, KvDb::kNullSubentType, 1}, eNotImplemented},
      {{place(door)->objectId(), KvDb::kNullSubentType, 1}, eWrongObjectType},
      {{reference->objectId(), KvDb::kEdgeSubentType, 1}, eWrongObjectType},
      {{reference->objectId(), KvDb::kNullSubentType, 4}, eOk}};
  for (const auto& [path, result] : cases) EXPECT_EQ(reference->getGsMarkersAtSubentPath(path, markers), result);
  EXPECT_EQ(markers, KvArray<int>{4});
  KvDbFullSubentPathArray paths;
  // The opposite direction, from a marker to paths, follows the same division: an entity inside
  // gives eNotImplemented, and the reference itself is no valid target.
  for (const auto& [picked, result] : {std::pair{leaf, eNotImplemented}, {reference->objectId(), eInvalidInput}}) {
    const KvDbObjectIdArray stack{picked};
    EXPECT_EQ(reference->getSubentPathsAtGsMarker(KvDb::kEdgeSubentType, 1, {}, Matrix(), paths, &stack), result);
  }
}
