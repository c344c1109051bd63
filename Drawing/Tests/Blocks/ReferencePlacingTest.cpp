/*
 * Tests how block references are placed and moved, and what the database records about them
 * meanwhile. One group checks geometry: the transform, the stored factors, angle and normal, and
 * that a refused change leaves the reference as it was. The other checks bookkeeping: the block's
 * list of its references, the attributes and the sequence end have to agree with the reference
 * after copying, handing over, swapping ids, undo and redo. The tests get their database and the
 * block `door` from the fixture, which is built anew for each test. Those about undo open an undo
 * record before each change, so that one undo takes back exactly that change.
 */
#include "DbLayerTableRecord.h"
#include "Database/DbDatabaseState.h"
#include "DbRoot/KvHandleTree.h"
#include "TestReferences.h"
#include <random>

using Matrix = KvGeMatrix3d;

TEST_F(References, keepTheirPlaceThroughRandomMoves) {
  // The fixed seed makes a failing round repeatable; the round number printed by the assertions
  // then identifies it.
  std::mt19937 random(7);
  const auto number = [&] { return std::uniform_real_distribution<>(-3, 3)(random); };
  // The magnitude lies between 0.5 and 6.5, so a scale factor can be negative but not zero, which
  // the setter would refuse.
  const auto factor = [&] { return (random() % 2 ? 1 : -1) * (3.5 + number()); };
  const auto point = [&] { return KvGePoint3d{number(), number(), number()}; };
  for (int i = 0; i < 300; ++i) {
    block(door)->setOrigin(point());
    const KvDbMInsertBlockPtr reference = placeGrid();
    // Every fourth round takes a normal parallel to the Z axis, up or down and not of unit length.
    // Random directions would practically never hit this case, in which the axes of the plane are
    // chosen differently.
    reference->setNormal(i % 4 ? point().asVector() : KvGeVector3d(0, 0, factor()));
    reference->setPosition(point());
    // Angles reach almost 9 in both directions, which is more than a full turn.
    reference->setRotation(3 * number());
    reference->setScaleFactors({factor(), factor(), factor()});
    // The block transform describes the first cell of the grid. The last cell also depends on the
    // row and column spacing, so its transform shows whether these were scaled along.
    const auto lastCellOf = [](const KvDbEntity* grid) {
      KvArray<KvRxObjectPtr> cells;
      EXPECT_EQ(grid->explode(cells), eOk);
      return KvDbBlockReferencePtr(cells.last())->blockTransform();
    };
    // The scaling is uniform, since a stretch along one axis could shear a rotated reference and
    // would be refused. A negative factor mirrors as well.
    const Matrix move = Matrix::translation(point().asVector()) * Matrix::rotation(number(), point().asVector()) *
                        Matrix::scaling(factor());
    // Both expectations are computed before anything moves, because transformBy changes the
    // reference. For the same reason the copy is taken first.
    const Matrix expected = move * reference->blockTransform(), lastCell = move * lastCellOf(reference);
    KvDbEntityPtr copy;
    ASSERT_EQ(reference->getTransformedCopy(move, copy), eOk);
    ASSERT_EQ(reference->transformBy(move), eOk);
    ASSERT_EQ(reference->blockTransform(), expected) << i;
    ASSERT_EQ(KvDbBlockReferencePtr(copy)->blockTransform(), expected) << i;
    ASSERT_EQ(lastCellOf(reference), lastCell) << i;
    ASSERT_EQ(lastCellOf(copy), lastCell) << i;
  }
}

TEST_F(References, mirrorByTheirXFactor) {
  const KvDbBlockReferencePtr reference = place(door, {1, 2, 3});
  // The tiny excess in the scaling has to be rounded away: the factors below are compared exactly
  // with -1 and 1. Mirroring could also be expressed by a turned normal or another angle; the test
  // demands that the X factor alone changes its sign.
  EXPECT_EQ(reference->transformBy(Matrix::mirroring(KvGePlane::kYZPlane) * Matrix::scaling(1.000000001)), eOk);
  EXPECT_EQ(reference->scaleFactors().sx, -1);
  EXPECT_EQ(reference->scaleFactors().sy, 1);
  EXPECT_EQ(reference->rotation(), 0);
  EXPECT_EQ(reference->normal(), KvGeVector3d::kZAxis);
  // The line in the block reaches from the insertion point to (2, 1) beside it. Mirrored, the
  // insertion point is at x = -1 and the line extends to -1 - 2 = -3. The tolerance covers the
  // excess in the scaling.
  EXPECT_TRUE(sameBox(boxOf(reference), {{-3, 2, 3}, {-1, 3, 3}}, 1e-6));
}

TEST_F(References, bringAnglesIntoOneTurnAndKeepTheirPlaceInThePlane) {
  const KvDbBlockReferencePtr reference = place(door, {1, 2, 3});
  // Negative angles are brought up by full turns, larger ones down: 7 becomes about 0.717. A full
  // turn stays a full turn instead of becoming 0, also when it is given as negative. At 1e16
  // neighbouring doubles are 2 apart, so no meaningful angle is left, and like NaN it becomes 0.
  for (const auto& [given, kept] : {std::pair{-kPi / 2, 1.5 * kPi},
                                    {7, 7 - 2 * kPi},
                                    {2 * kPi, 2 * kPi},
                                    {-2 * kPi, 2 * kPi},
                                    {1e16, 0},
                                    {std::nan(""), 0}}) {
    reference->setRotation(given);
    EXPECT_DOUBLE_EQ(reference->rotation(), kept) << given;
  }
  // The coordinates within the plane are kept, not the point in space. For a normal of -Z the X
  // axis of the plane is (-1, 0, 0) and its Y axis (0, 1, 0), so (1, 2, 3) turns into (-1, 2, -3).
  // The normal is brought to unit length, or else z would be -6.
  reference->setNormal({0, 0, -2});
  EXPECT_EQ(reference->position(), KvGePoint3d(-1, 2, -3));
  KvGePlane plane;
  KvDb::Planarity planarity;
  ASSERT_EQ(reference->getPlane(plane, planarity), eOk);
  EXPECT_EQ(plane.pointOnPlane(), reference->position());
}

TEST_F(References, refuseWhatMakesNoSenseAndStayAsTheyWere) {
  const KvDbBlockReferencePtr reference = place(door, {1, 2, 3});
  const Matrix before = reference->blockTransform(), stretch = Matrix::scaling({1, 2, 1});
  Matrix shear;
  // This adds y to x, so the axes are no longer perpendicular, which no combination of factors,
  // rotation and normal can express.
  shear[0][1] = 1;
  KvDbEntityPtr copy;
  const KvDbDatabasePtr other = services.createDatabase(false);
  other->initialize(KvDb::kMetric);
  // From here on the block admits only equal factors. Without this the stretch by (1, 2, 1) would
  // be accepted.
  block(door)->setBlockScaling(KvDbBlockTableRecord::kUniform);
  // The setters report a refusal by throwing, which errorCodeOf turns into a code, while the
  // transforming methods below return it. Equal factors of 1e99 are refused too, although they are
  // finite.
  EXPECT_EQ(errorCodeOf([&] { reference->setScaleFactors({1, 1, 0}); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { reference->setScaleFactors({1e99, 1e99, 1e99}); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { reference->setScaleFactors({1, 2, 1}); }), eNotUniform);
  EXPECT_EQ(errorCodeOf([&] { reference->setNormal({0, 0, 0}); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { reference->setNormal({std::nan(""), 0, 0}); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { reference->setBlockTableRecord(other->getModelSpaceId()); }), eDifferentDatabase);
  EXPECT_EQ(reference->setBlockTransform(shear), eInvalidInput);
  EXPECT_EQ(reference->setBlockTransform(stretch), eNotUniform);
  EXPECT_EQ(reference->transformBy(stretch), eNotUniform);
  EXPECT_EQ(reference->transformBy(Matrix::scaling(0)), eNotUniform);
  EXPECT_EQ(reference->getTransformedCopy(shear, copy), eInvalidInput);
  EXPECT_EQ(reference->getTransformedCopy(stretch, copy), eNotUniform);
  // None of the refused calls may have changed a part of the reference before it failed.
  EXPECT_EQ(reference->blockTransform(), before);
  EXPECT_EQ(reference->blockTableRecord(), door);
}

TEST_F(References, takeTheirAttributesAlongAlsoFromLockedLayers) {
  const KvDbObjectId locked = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Locked");
  addDefinition(L"NUMBER");
  // A constant definition gets no attribute in the reference, hence the single attribute expected
  // below.
  addDefinition(L"MAKER", true);
  const KvDbBlockReferencePtr reference = place(door, {1, 2, 0});
  ASSERT_EQ(attributesOf(reference).size(), 1u);
  const KvDbObjectId id = *reference->attributeIds();
  // The attribute has to change its layer before the layer is locked and locks are honoured;
  // afterwards it can't be opened for writing, as the assertion below confirms.
  EXPECT_EQ(reference->openAttribute(id, KvDb::kForWrite)->setLayer(locked), eOk);
  openAs<KvDbLayerTableRecord>(locked)->setIsLocked(true);
  services.setHonourLockedLayer(true);
  ASSERT_TRUE(reference->openAttribute(id, KvDb::kForWrite).isNull());

  KvDbEntityPtr copy;
  // The attribute starts at the insertion point (1, 2, 0), so the doubled copy has it at (2, 4,
  // 0). The original must not move with the copy: the translation afterwards brings it from y = 2
  // to 7.
  ASSERT_EQ(reference->getTransformedCopy(Matrix::scaling(2), copy), eOk);
  EXPECT_EQ(attributesOf(KvDbBlockReferencePtr(copy)).at(0)->position(), KvGePoint3d(2, 4, 0));
  ASSERT_EQ(reference->transformBy(Matrix::translation({0, 5, 0})), eOk);
  EXPECT_EQ(attributesOf(reference).at(0)->position(), KvGePoint3d(1, 7, 0));
}

TEST_F(References, passPropertiesOnlyToTheSequenceEnd) {
  addDefinition(L"NUMBER");
  const KvDbObjectId layer = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Doors");
  const KvDbBlockReferencePtr reference = place(door);
  EXPECT_EQ(reference->setLayer(layer), eOk);
  EXPECT_EQ(reference->setColorIndex(3), eOk);
  // Attributes keep their own layer. The sequence end follows the layer of the reference, but not
  // its colour.
  EXPECT_EQ(attributesOf(reference).at(0)->layer(), L"0");
  EXPECT_EQ(reference->openSequenceEnd(KvDb::kForRead)->layerId(), layer);
  EXPECT_TRUE(reference->openSequenceEnd(KvDb::kForRead)->color().isByLayer());
}

TEST_F(References, areKnownToTheirBlockThroughUndoAndRedo) {
  addDefinition(L"NUMBER");
  const KvDbObjectId window = addBlock(L"Window");
  KvDbObjectId id;
  const auto open = [&] { return openAs<KvDbBlockReference>(id); };
  // Makes a grid that is not in the database yet, so that copyFrom and handOverTo also meet a
  // source of a more derived class.
  const auto successorOn = [&](const KvDbObjectId& shown) {
    const KvDbMInsertBlockPtr successor = KvDbMInsertBlock::createObject();
    successor->setBlockTableRecord(shown);
    return successor;
  };
  // The steps build on each other and all work on the object that `id` names at that time. The
  // sixth leads from door to window, the seventh from window to window, and the last puts a line
  // in place of the reference.
  const std::function<void()> steps[] = {[&] { id = place(window)->objectId(); },
                                         [&] { KvDbUtils::appendAttributeToBlockRef(open(), door); },
                                         [&] { open()->setBlockTableRecord(door); },
                                         [&] { open()->copyFrom(KvDbBlockReferencePtr(successorOn(window))); },
                                         [&] { open()->copyFrom(place(door)); },
                                         [&] { open()->handOverTo(successorOn(window)); },
                                         [&] { open()->handOverTo(successorOn(window)); },
                                         [&] { open()->handOverTo(KvDbLine::createObject()); }};
  // Checks the lists of both blocks and returns what undo and redo have to restore. The id must
  // appear exactly once in the list of the block shown and not at all in the other. An erased
  // object or a line yields the empty state, which equals the one before the first step.
  const auto state = [&] {
    const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(id.openObject());
    for (const KvDbObjectId& shown : {door, window}) {
      const Ids users = usersOf(shown);
      EXPECT_EQ(std::count(users.begin(), users.end(), id),
                !reference.isNull() && reference->blockTableRecord() == shown);
    }
    if (reference.isNull()) return std::tuple(KvDbObjectId(), size_t(0), false);
    return std::tuple(reference->blockTableRecord(), attributesOf(reference).size(),
                      !reference->openSequenceEnd(KvDb::kForRead).isNull());
  };
  std::vector states{state()};
  for (const auto& step : steps) {
    SCOPED_TRACE(states.size());
    database->startUndoRecord();
    step();
    states.push_back(state());
  }
  // The fifth step copies a reference to door, including its attribute and sequence end.
  EXPECT_EQ(states[5], std::tuple(door, size_t(1), true));
  // There is one state more than steps, as states[i] was taken before steps[i]. Undoing steps[i]
  // must therefore lead back to states[i], down to the time before the reference existed.
  for (size_t i = std::size(steps); i-- > 0;) {
    SCOPED_TRACE(i);
    database->undo();
    EXPECT_EQ(state(), states[i]);
  }
  for (size_t i = 1; i < states.size(); ++i) {
    SCOPED_TRACE(i);
    database->redo();
    EXPECT_EQ(state(), states[i]);
  }
}

TEST_F(References, areListedUnderTheIdThatTheyHave) {
  const KvDbObjectId window = addBlock(L"Window"), id = place(door)->objectId(), other = place(window)->objectId();
  const KvDbObjectId line = addLine(database->getModelSpaceId(), {}, {1, 1, 1});
  // Derives the expected lists from what each id opens as at the moment, so it needs no knowledge
  // of the step. The order within a list doesn't matter here, hence the sorting.
  const auto expectListed = [&] {
    for (const KvDbObjectId& shown : {door, window}) {
      Ids expected;
      for (const KvDbObjectId& each : {id, other, line})
        if (const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(each.openObject());
            !reference.isNull() && reference->blockTableRecord() == shown)
          expected.push_back(each);
      Ids listed = usersOf(shown);
      std::sort(listed.begin(), listed.end());
      std::sort(expected.begin(), expected.end());
      EXPECT_EQ(listed, expected);
    }
  };
  // Since each step is finally redone, the next one starts from its result. The second step puts
  // the reference under the id of the line and the third brings it back. In the last one both
  // references show window, so the same list has to keep both ids, each once.
  const std::function<void()> steps[] = {[&] {
                                           const KvDbBlockReferencePtr successor = KvDbBlockReference::createObject();
                                           successor->setBlockTableRecord(window);
                                           openAs(id)->handOverTo(successor);
                                         },
                                         [&] { openAs(id)->swapIdWith(line); }, [&] { openAs(line)->swapIdWith(id); },
                                         [&] { openAs(id)->swapIdWith(other); }};
  for (size_t i = 0; i < std::size(steps); ++i) {
    SCOPED_TRACE(i);
    // Each step is carried out twice: first it is rolled back by the transaction, then it is
    // undone and redone.
    database->startTransaction();
    steps[i]();
    expectListed();
    database->abortTransaction();
    expectListed();
    database->startUndoRecord();
    steps[i]();
    database->undo();
    expectListed();
    database->redo();
    expectListed();
  }
}

TEST_F(References, stayWithTheirBlockWhenThatIsCopied) {
  const KvDbObjectId window = addBlock(L"*U"), gate = addBlock(L"*U");
  const KvDbObjectId atWindow = place(window)->objectId(), atGate = place(gate)->objectId();
  // Gives gate some content that the copying has to erase and undo has to bring back under the
  // same id.
  const KvDbObjectId former = addLine(gate, {}, {1, 1, 1});
  database->startUndoRecord();
  block(gate)->copyFrom(block(window));
  EXPECT_TRUE(former.isErased());
  database->undo();
  EXPECT_EQ(*block(gate)->ids(), former);
  database->redo();
  EXPECT_TRUE(former.isErased());
  // The references to a block are not part of its content: copying window into gate neither moves
  // nor duplicates them.
  EXPECT_EQ(usersOf(window), Ids{atWindow});
  EXPECT_EQ(usersOf(gate), Ids{atGate});
}

TEST_F(References, joinTheDrawingWithTheirAttributes) {
  addDefinition(L"NUMBER");
  const KvDbBlockReferencePtr copy = place(door)->clone();
  // A clone outside the database is not listed yet. Appending it lists it and makes it the owner
  // of its attribute and sequence end.
  EXPECT_EQ(usersOf(door).size(), 1u);
  const KvDbObjectId id = block(database->getModelSpaceId())->appendKvDbEntity(copy);
  EXPECT_EQ(usersOf(door).at(1), id);
  EXPECT_EQ(attributesOf(copy).at(0)->ownerId(), id);
  EXPECT_EQ(copy->openSequenceEnd(KvDb::kForRead)->ownerId(), id);
}

TEST_F(References, keepTheirBlockWhenTheyAreAddedAgain) {
  addDefinition(L"NUMBER");
  const KvDbObjectId model = database->getModelSpaceId();
  const KvDbBlockReferencePtr erased = place(door), replaced = place(door);
  EXPECT_EQ(erased->erase(), eOk); // there is no undo history
  EXPECT_TRUE(erased->objectId().isNull());
  // Now the line has the id, and the reference object is left outside the database, like the
  // erased one. Both must still know their block when they are appended again.
  replaced->handOverTo(KvDbLine::createObject());
  for (const KvDbBlockReferencePtr& reference : {erased, replaced}) {
    const KvDbObjectId id = block(model)->appendKvDbEntity(reference);
    EXPECT_EQ(reference->blockTableRecord(), door);
    EXPECT_EQ(usersOf(door).back(), id);
  }
}

TEST_F(References, leaveNothingBehindWhenAnotherEntityTakesTheirPlace) {
  addDefinition(L"NUMBER");
  // Counts living objects without an owner. Some may have none by nature, so the tests compare
  // with the count from before the reference was placed instead of with zero.
  const auto numOwnerless = [&] {
    int number = 0;
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database)->handleTree()); !it.done(); it.next()) {
      const KvDbObjectId id = it.getCurrentObjectId();
      number += !id.isErased() && id->ownerId().isNull();
    }
    return number;
  };
  const int before = numOwnerless();
  const KvDbObjectId id = place(door)->objectId();
  const auto numAttributes = [&] {
    const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(id.openObject());
    return reference.isNull() ? 0u : attributesOf(reference).size();
  };
  // The extension dictionary and its record are further objects that could be left without an
  // owner.
  openAs(id)->createXrecord(L"Note");
  const std::function<KvDbEntityPtr()> successors[] = {[] { return KvDbLine::createObject(); },
                                                       [&] { return KvDbEntityPtr(openAs(id)->clone()); }};
  for (const auto& successor : successors) {
    database->startUndoRecord();
    openAs(id)->handOverTo(successor(), true, false);
    EXPECT_EQ(numOwnerless(), before);
    // The number depends on the successor: a line has no attributes, a clone brings its own. Redo
    // has to reproduce it.
    const size_t now = numAttributes();
    database->undo();
    EXPECT_EQ(numAttributes(), 1u);
    EXPECT_EQ(numOwnerless(), before);
    database->redo();
    EXPECT_EQ(numAttributes(), now);
    EXPECT_EQ(numOwnerless(), before);
    // Brings the original reference back for the next successor and for the failure below.
    database->undo();
  }
  // Throws as soon as the attribute is about to be modified, which makes handing over fail
  // halfway. The reference must then still have its attribute, and nothing may be left without an
  // owner.
  struct Keeper : KvStaticRxObject<KvDbObjectReactor> {
    void openedForModify(const KvDbObject*) override { throw KvError(eWriteFailed); }
  } keeper;
  const auto attribute = [&] { return openAs(attributesOf(openAs<KvDbBlockReference>(id)).at(0)->objectId()); };
  attribute()->addReactor(&keeper);
  EXPECT_EQ(errorCodeOf([&] { openAs(id)->handOverTo(KvDbLine::createObject()); }), eWriteFailed);
  // The reactor lives on the stack, so it has to be detached before the test ends.
  attribute()->removeReactor(&keeper);
  EXPECT_EQ(numAttributes(), 1u);
  EXPECT_EQ(numOwnerless(), before);
}
