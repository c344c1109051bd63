/*
 * Checks how a drawing entity holds its common properties, such as layer, linetype, colour, plot
 * style and material mapper, and what defaults, copying, undo, layer locks and parallel reading do
 * to them. The tests use a small entity class, Wire, and a fixture that supplies the database, the
 * layer walls and the linetype dashed. A wire from add() already belongs to that database, while
 * one from Wire::createObject() has none until it is added or takes something from a drawing.
 * Where a test compares two wires, differences() names the properties that differ, so an empty
 * string means that they agree.
 */
#include "Database/DbDatabaseState.h"
#include "DbUtils.h"
#include "ResBuf.h"
#include "TestEntities.h"
#include <latch>
#include <thread>

KV_CONS_DEFINE_MEMBERS(Wire, KvDbEntity, KvDbNewObject<Wire>);

TEST_F(Entities, takeTheCurrentSettingsForWhatNobodyHasSet) {
  useNamedPlotStyles();
  database->setCLAYER(walls);
  database->setCELTYPE(dashed);
  database->setCECOLOR(rgb(1, 2, 3));
  database->setCELTSCALE(3);
  database->setCELWEIGHT(KvDb::LineWeight(50));
  database->setCETRANSPARENCY(alpha(40));
  database->setCEPSNTYPE(KvDb::kPlotStyleByBlock);
  // The value 1 stands for casting without receiving, which is why the two shadow checks below
  // expect opposite answers.
  database->setCSHADOW(KvGiSubEntityTraits::ShadowFlags(1));

  const WirePtr plain = add();
  EXPECT_EQ(plain->layer(), L"0"); // queries and copies do not set any property
  EXPECT_EQ(plain->linetype(), L"ByLayer");
  // A colour of "none" still counts as not set, so the defaults may replace it with CECOLOR below.
  EXPECT_EQ(plain->setColorIndex(KvCmEntityColor::kACInone), eOk);
  // The list is built before the body runs, so the clone is taken while plain still lacks its
  // defaults. Both wires therefore start unset, which shows that cloning carries over what has not
  // been set.
  for (const WirePtr& wire : {WirePtr(plain->clone()), plain}) {
    wire->setDatabaseDefaults();
    EXPECT_EQ(wire->layer(), L"Walls");
    EXPECT_EQ(wire->linetype(), L"Dashed");
    EXPECT_EQ(wire->color(), rgb(1, 2, 3));
    EXPECT_EQ(wire->linetypeScale(), 3);
    EXPECT_EQ(wire->lineWeight(), 50);
    EXPECT_EQ(wire->transparency(), alpha(40));
    EXPECT_EQ(wire->plotStyleName(), L"ByBlock");
    EXPECT_TRUE(wire->castShadows());
    EXPECT_FALSE(wire->receiveShadows());
  }

  const WirePtr given = add();
  setNonDefaultProperties(given);
  // The layer "0" is what plain reported too, but here it is set explicitly. It has to stay,
  // because what counts is whether somebody has set the property and not which value it has.
  EXPECT_EQ(given->setLayer(L"0"), eOk);
  EXPECT_EQ(given->setLinetype(L"Continuous"), eOk);
  const WirePtr before = given->clone();
  given->setDatabaseDefaults(database);
  // Shadows and visibility are replaced even if they were set before; the other compared
  // properties keep their given values.
  EXPECT_EQ(differences(given, before), "cast receive visibility");
}

TEST_F(Entities, refuseNamesAndDrawingsThatDoNotFit) {
  const WirePtr loose = Wire::createObject(), wire = add();
  EXPECT_TRUE(loose->layerId().isNull());
  EXPECT_EQ(loose->setLayer(L"0"), eNoDatabase);
  // The result is discarded, so the code can reach errorCodeOf only as a thrown error. setLayer
  // above returns its code instead, and callers have to handle both ways.
  EXPECT_EQ(errorCodeOf([&] { (void)loose->setLinetype(L"Dashed"); }), eNoDatabase);
  EXPECT_EQ(errorCodeOf([&] { (void)loose->setPlotStyleName(L"Bold"); }), eNoDatabase);
  EXPECT_EQ(errorCodeOf([&] { loose->setDatabaseDefaults(); }), eNoDatabase);
  EXPECT_EQ(wire->setLayer(L"Roof"), eKeyNotFound);
  EXPECT_EQ(errorCodeOf([&] { (void)wire->setLinetype(L"Wavy"); }), eInvalidName);
  EXPECT_EQ(errorCodeOf([&] { (void)wire->setColorId(walls); }), eNotThatKindOfClass);
  // A refused id must leave the colour as it was, without a reference to the layer.
  EXPECT_TRUE(wire->colorId().isNull());
  EXPECT_EQ(wire->setLayer(database->getModelSpaceId()), eWrongClass);
  EXPECT_EQ(wire->setVisualStyle(walls, KvDbEntity::VisualStyleType(3)), eInvalidIndex);
  EXPECT_EQ(errorCodeOf([&] { wire->visualStyleId(KvDbEntity::VisualStyleType(-1)); }), eInvalidIndex);

  const KvDbDatabasePtr other = services.createDatabase();
  // Taking a layer by its id ties a wire without a database to the drawing of that layer. From
  // here on loose belongs to other, so the calls below fail with eDifferentDatabase and no longer
  // with eNoDatabase.
  EXPECT_EQ(loose->setLayer(other->getLayerZeroId()), eOk);
  EXPECT_EQ(loose->database(), other.get());
  EXPECT_EQ(errorCodeOf([&] { loose->setDatabaseDefaults(database); }), eDifferentDatabase);
  EXPECT_EQ(errorCodeOf([&] { wire->setPropertiesFrom(loose); }), eDifferentDatabase);
  EXPECT_EQ(errorCodeOf([&] { wire->copyFrom(loose); }), eDifferentDatabase);
  // The refused calls have not moved the wire to the layer of the other drawing.
  EXPECT_EQ(wire->layerId(), database->getLayerZeroId());
}

TEST_F(Entities, enterAndLeaveHiddenLayersOnlyWhenAllowed) {
  openAs<KvDbLayerTableRecord>(walls)->setIsHidden(true);
  const WirePtr wire = add();
  EXPECT_EQ(wire->setLayer(walls), eHiddenLayer);
  EXPECT_EQ(wire->setLayer(walls, true, true), eOk);
  // Leaving a hidden layer is refused just like entering it, so the wire stays on walls although
  // "0" itself is not hidden.
  EXPECT_EQ(wire->setLayer(L"0"), eHiddenLayer);
  EXPECT_EQ(wire->layerId(), walls);
}

TEST_F(Entities, takeThePropertiesOfAnother) {
  const WirePtr source = add(), wire = Wire::createObject();
  setNonDefaultProperties(source);
  // The wire has no database yet and joins that of its source, as the ids it takes over have a
  // meaning only there. The three visual styles (full, face and edge) are not taken over.
  wire->setPropertiesFrom(source);
  EXPECT_EQ(differences(wire, source), "full face edge");
  EXPECT_EQ(wire->database(), database.get());
}

TEST_F(Entities, namePlotStylesByColourOrByName) {
  const WirePtr wire = add();
  EXPECT_EQ(wire->setColor(rgb(255, 0, 0)), eOk);
  // Without named plot styles the name follows from the colour: pure red, although given as RGB,
  // matches colour index 1 and gives "Color_1". Setting a name is refused in this mode, even for
  // "ByBlock".
  EXPECT_EQ(wire->plotStyleName(), L"Color_1");
  EXPECT_EQ(wire->setPlotStyleName(L"Bold"), eColorDependentMode);
  EXPECT_EQ(wire->setPlotStyleName(L"ByBlock"), eColorDependentMode);

  useNamedPlotStyles();
  KvDbObjectId id;
  EXPECT_EQ(wire->setPlotStyleName(L"Bold"), eOk);
  // "Bold" is set before this so that the step to the default style is a real change, which then
  // reads as "Normal".
  EXPECT_EQ(wire->setPlotStyleName(KvDb::kPlotStyleDefault), eOk);
  EXPECT_EQ(wire->plotStyleName(), L"Normal");
  EXPECT_EQ(wire->setPlotStyleName(L"Bold"), eOk);
  EXPECT_EQ(wire->getPlotStyleNameId(id), KvDb::kPlotStyleById);
  EXPECT_EQ(id, openAs<KvDbDictionary>(database->getPlotStyleNameDictionaryId(false))->getAt(L"Bold"));
  // Names are matched without regard to case, and "ByLayer" is reported in its usual spelling. It
  // is a type and not an entry of the dictionary, so the id passed in is reset to null.
  EXPECT_EQ(wire->setPlotStyleName(L"bylayer"), eOk);
  EXPECT_EQ(wire->plotStyleName(), L"ByLayer");
  EXPECT_EQ(wire->getPlotStyleNameId(id), KvDb::kPlotStyleByLayer);
  EXPECT_TRUE(id.isNull());
  // Asking for a style by id without giving an id falls back to "Normal".
  EXPECT_EQ(wire->setPlotStyleName(KvDb::kPlotStyleById), eOk);
  EXPECT_EQ(wire->plotStyleName(), L"Normal");
}

TEST_F(Entities, shareOneObjectForAColourOfABook) {
  const WirePtr first = add(), second = add();
  // A colour with a name becomes an object in the colour dictionary of the drawing, under the key
  // "Paints$Night". The second wire finds that key and refers to the same object.
  EXPECT_EQ(first->setColor(rgb(1, 2, 3, L"Night")), eOk);
  EXPECT_EQ(second->setColor(rgb(1, 2, 3, L"Night")), eOk);
  ASSERT_FALSE(first->colorId().isNull());
  EXPECT_EQ(first->colorId(), second->colorId());
  EXPECT_EQ(second->color().getDictionaryKey(), L"Paints$Night");

  // The wires hold a reference, so a change of the shared object shows in both. It also makes the
  // stored colour differ from the one that the next call gives for the same name.
  openAs<KvDbColor>(first->colorId())->setColor(rgb(4, 5, 6, L"Night"));
  EXPECT_EQ(second->entityColor(), KvCmEntityColor(4, 5, 6));
  EXPECT_EQ(second->setColor(rgb(1, 2, 3, L"Night")), eOk); // the drawing uses this name for another colour
  // The result equals a colour without names: the wire keeps the value 1, 2, 3 for itself, and
  // neither the shared object nor the first wire changes.
  EXPECT_EQ(second->color(), rgb(1, 2, 3));
  EXPECT_EQ(second->setColorId(first->colorId()), eOk);
  EXPECT_EQ(second->color(), first->color());
  EXPECT_EQ(second->setColorIndex(3), eOk);
  EXPECT_TRUE(second->colorId().isNull());

  // Names on a colour given by index do not lead to a colour object, so the dictionary still has
  // the single entry for "Night".
  KvCmColor namedIndex = second->color();
  namedIndex.setNames(L"Grass", L"Paints");
  EXPECT_EQ(second->setColor(namedIndex), eOk);
  EXPECT_TRUE(second->colorId().isNull());
  EXPECT_EQ(openAs<KvDbDictionary>(database->getColorDictionaryId(false))->numEntries(), 1u);
}

TEST_F(Entities, keepTheNamesOfAColourFromBeforeTheyAreAdded) {
  // Without a database there is no dictionary to put a colour object in, so the wires must keep
  // the names themselves until they are added. They get them by setting, by setPropertiesFrom and
  // by cloning, while plain loses them again when it is set to a colour without names.
  const WirePtr first = Wire::createObject(), painted = Wire::createObject(), plain = Wire::createObject();
  EXPECT_EQ(first->setColor(rgb(1, 2, 3, L"Night")), eOk);
  painted->setPropertiesFrom(first);
  EXPECT_EQ(plain->setColor(rgb(1, 2, 3, L"Night")), eOk);
  EXPECT_EQ(plain->setColor(rgb(1, 2, 3)), eOk);
  const WirePtr copy = first->clone();
  // The first wire has to come first: adding it creates the colour object, whose id the later
  // wires are compared with. The check after the loop makes sure that these ids were not all null.
  for (const WirePtr& wire : {first, painted, copy, plain}) {
    const KvCmColor before = wire->color();
    EXPECT_EQ(before.getDictionaryKey(), wire == plain ? L"" : L"Paints$Night");
    database->addKvDbObject(wire);
    EXPECT_EQ(wire->color(), before);
    EXPECT_EQ(wire->colorId(), wire == plain ? KvDbObjectId() : first->colorId());
  }
  EXPECT_FALSE(first->colorId().isNull());
}

TEST_F(Entities, keepTheirMapperInExtendedData) {
  const WirePtr wire = add();
  EXPECT_EQ(wire->materialMapper(), nullptr);
  KvGiMapper given = mapper();
  wire->setMaterialMapper(&given);
  EXPECT_EQ(*wire->materialMapper(), given);
  EXPECT_EQ(*WirePtr(wire->clone())->materialMapper(), given);

  // With equal tiling in both directions the second group is not needed, and one left from the
  // earlier mapper must go.
  given.setVTiling(given.uTiling());
  wire->setMaterialMapper(&given);
  EXPECT_FALSE(wire->hasXData(L"ACAD_MATERIAL_MAPPER_2"));
  // The argument is the mapper that the wire itself handed out, so setting must not destroy it
  // before it has been read.
  wire->setMaterialMapper(wire->materialMapper());
  EXPECT_EQ(*wire->materialMapper(), given);

  const KvResBufPtr list = wire->xData(L"ACAD_MATERIAL_MAPPER"), third = list->next()->next()->next();
  third->insert(KvResBuf::newRb(1070, KvInt16(9))); // added by a newer program
  wire->setXData(list);
  EXPECT_EQ(*wire->materialMapper(), given);
  // Cutting the list after its third value leaves too little for a mapper. Reading then gives null
  // and not a mapper that is filled in part.
  third->setNext(nullptr);
  wire->setXData(list);
  EXPECT_EQ(wire->materialMapper(), nullptr);
  wire->setMaterialMapper(nullptr);
  EXPECT_FALSE(wire->hasXData());
}

TEST_F(Entities, showEveryThreadAWholeMapper) {
  const KvGiMapper given = mapper();
  std::vector<KvDbObjectId> ids;
  for (int i = 0; i < 100; ++i) {
    const WirePtr wire = add();
    wire->setMaterialMapper(&given);
    ids.push_back(wire->objectId());
  }
  database->setMultiThreadedMode(KvDb::kMTRendering);
  kvThreadsStart(3);
  // The latch holds each reader until all three have arrived, so that they ask the same wires for
  // their mappers at nearly the same time.
  std::latch start(3);
  std::vector<std::jthread> readers;
  for (int i = 0; i < 3; ++i)
    readers.emplace_back([&] {
      start.arrive_and_wait();
      for (const KvDbObjectId& id : ids) {
        const WirePtr wire = id.safeOpenObject();
        EXPECT_TRUE(wire->layer() == L"0" && wire->colorId().isNull());
        EXPECT_TRUE(wire->materialMapper() && *wire->materialMapper() == given);
      }
    });
  // Destroying a std::jthread joins it, so all readers have ended before the threads are stopped
  // and the database returns to single-threaded mode.
  readers.clear();
  kvThreadsStop(3);
  database->setMultiThreadedMode(KvDb::kSTMode);
}

TEST_F(Entities, areUndoneAndRedone) {
  const KvDbObjectId id = add()->objectId();
  const WirePtr before = openAs(id)->clone();
  // The first record covers the properties and the mapper, the second one the visibility. Each
  // undo() below takes back one record, and redo() brings the first one back.
  database->startUndoRecord();
  setNonDefaultProperties(openAs<Wire>(id));
  const KvGiMapper given = mapper();
  openAs<Wire>(id)->setMaterialMapper(&given);
  EXPECT_NE(openAs<Wire>(id)->materialMapper(), nullptr);
  const WirePtr after = openAs(id)->clone();
  database->startUndoRecord();
  openAs<Wire>(id)->setTempVisibility(KvDb::kInvisible);
  EXPECT_EQ(openAs<Wire>(id)->setVisibility(KvDb::kVisible), eOk);
  // The temporary visibility wins over the stored one: the wire still reads as invisible although
  // setting it to visible has succeeded.
  EXPECT_EQ(openAs<Wire>(id)->visibility(), KvDb::kInvisible);

  database->undo();
  EXPECT_EQ(openAs<Wire>(id)->tempVisibility(), KvDb::kVisible);
  EXPECT_EQ(differences(openAs<Wire>(id), after), "");
  database->undo();
  EXPECT_EQ(differences(openAs<Wire>(id), before), "");
  EXPECT_EQ(openAs<Wire>(id)->materialMapper(), nullptr);
  database->redo();
  EXPECT_EQ(differences(openAs<Wire>(id), after), "");
  EXPECT_EQ(*openAs<Wire>(id)->materialMapper(), given);
}

TEST_F(Entities, onLockedLayersAreNotOpenedForWritingIfTheHostSaysSo) {
  const KvDbObjectId id = add()->objectId();
  database->startUndoRecord();
  // The wire moves to the layer while it is still unlocked, since this needs the wire open for
  // writing.
  EXPECT_EQ(openAs<Wire>(id)->setLayer(walls), eOk);
  openAs<KvDbLayerTableRecord>(walls)->setIsLocked(true);
  KvDbObjectPtr opened;
  // The object opened before is let go first, so that each call opens the wire afresh and does not
  // meet one that is still open.
  const auto open = [&](KvDb::OpenMode mode) { return opened.release(), id.openObject(opened, mode); };
  EXPECT_EQ(open(KvDb::kForWrite), eOk);

  services.setHonourLockedLayer(true);
  EXPECT_EQ(open(KvDb::kForRead), eOk);
  EXPECT_EQ(opened->upgradeOpen(), eOnLockedLayer);
  EXPECT_EQ(open(KvDb::kForWrite), eOnLockedLayer);
  // A record of its own lets undo() take back the colour without also unlocking the layer. Undo
  // has to get past the lock as well, and brings the index back to 256.
  database->startUndoRecord();
  EXPECT_EQ(KvDbEntityImpl::openDespiteLock(id)->setColorIndex(1), eOk);
  EXPECT_EQ(open(KvDb::kForWrite), eOnLockedLayer);
  database->undo();
  EXPECT_EQ(openAs<Wire>(id, KvDb::kForRead)->colorIndex(), 256);

  // While the database is loading, the lock does not apply.
  KvDbDatabaseState::getImpl(database)->setDatabaseLoading(true);
  EXPECT_EQ(open(KvDb::kForWrite), eOk);
  KvDbDatabaseState::getImpl(database)->setDatabaseLoading(false);
}

TEST_F(Entities, lieInNoBlockWhenTheirOwnersFormARing) {
  const WirePtr wires[] = {add(), add(), add(), add()};
  // The last wire is owned by each of the four in turn. With back = 0 all of them form the ring;
  // with back = 3 the last one owns itself and the search enters the ring from outside. It must
  // end in both cases, so watching for a return to the starting wire is not enough.
  for (int back = 0; back < 4; ++back) {
    for (int i = 0; i < 4; ++i) wires[i]->setOwnerId(wires[i < 3 ? i + 1 : back]->objectId());
    EXPECT_TRUE(wires[0]->blockId().isNull());
  }
}

TEST_F(Entities, leaveTheirNeighboursWithTheId) {
  const WirePtr first = add(), second = add(), successor = Wire::createObject();
  record(first)->attachEntityStub({walls, dashed});
  // The neighbours belong to the id and not to the object. The swap takes them to second, and
  // handing over takes them on to successor.
  first->swapIdWith(second->objectId());
  EXPECT_TRUE(record(first)->entityStub().isEmpty());
  second->handOverTo(successor);
  EXPECT_TRUE(record(second)->entityStub().isEmpty());
  EXPECT_EQ(record(successor)->entityStub().next, dashed);
}

TEST_F(Entities, areCopiedWithoutTheirTies) {
  struct Listener : KvStaticRxObject<KvDbObjectReactor> {
    void copied(const KvDbObject*, const KvDbObject* copy) override { heard = copy; }
    const KvDbObject* heard = nullptr;
  } listener;
  const WirePtr source = add(), target = add();
  setNonDefaultProperties(source);
  source->ends[1].z = 9;
  KvDbUtils::appendAcadXData(source, KvResBuf::newRb(1000, L"note"));
  source->addPersistentReactor(walls);
  source->addReactor(&listener);
  // Both wires get a dictionary, so the check below can tell whether the target has kept its own.
  for (const WirePtr& wire : {source, target}) wire->createExtensionDictionary();
  const KvDbObjectId dictionary = target->extensionDictionary();

  target->copyFrom(source);
  EXPECT_EQ(differences(target, source), "");
  EXPECT_EQ(target->ends[1].z, 9);
  EXPECT_TRUE(target->hasXData(L"ACAD"));
  EXPECT_TRUE(target->getPersistentReactors().isEmpty());
  EXPECT_EQ(target->extensionDictionary(), dictionary);
  EXPECT_EQ(listener.heard, target.get());

  const KvDbEntityPtr base = KvDbEntity::createObject();
  // copyFrom refuses a source of another class, in this case a derived one. copyMeFrom accepts a
  // derived source and takes the part common to all entities, but not a source of the base class
  // for a wire.
  EXPECT_EQ(errorCodeOf([&] { base->copyFrom(source); }), eWrongType);
  EXPECT_EQ(errorCodeOf([&] { target->copyMeFrom(base); }), eWrongType);
  base->copyMeFrom(source);
  EXPECT_EQ(differences(base, source), "");
  EXPECT_TRUE(kvdbCompareRbChains(base->xData(), source->xData()));
  // The listener lives on the stack while the wire stays in the database of the fixture, so it
  // must be detached before it goes out of scope.
  source->removeReactor(&listener);
}
