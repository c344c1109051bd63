/*
 * Checks the layer record, its table and the lookup helpers within one drawing, mostly through the
 * public interface. Tests add layers to the drawing of the fixture and reopen them by id, with
 * layer 0 at hand as zero. Some functions report a refusal by their result and others by throwing,
 * which is why EXPECT_EQ on a result stands beside errorCodeOf(). Several tests change CLAYER or
 * PSTYLEMODE midway, so the order of their steps matters: what is refused before such a change may
 * be accepted after it, and the other way round.
 */
#include "Variables/DbDrawingSettings.h"
#include "DbUtils.h"
#include "TestLayers.h"

TEST_F(LayerTest, aNewLayerShowsEverythingInTheForegroundColour) {
  const KvDbLayerTableRecordPtr layer = open(add(L"Walls"));
  EXPECT_FALSE(layer->isFrozen() || layer->isOff() || layer->isLocked() || layer->VPDFLT() || layer->isHidden());
  EXPECT_TRUE(layer->isPlottable());
  EXPECT_TRUE(layer->color().isForeground());
  EXPECT_EQ(layer->lineWeight(), KvDb::kLineWeightDefault);
  EXPECT_EQ(layer->linetypeObjectId(), database->getLinetypeContinuousId());
  EXPECT_EQ(layer->plotStyleName(), L"Normal");
  EXPECT_TRUE(layer->transparency().isByLayer());
  EXPECT_TRUE(layer->description().isEmpty());
}

TEST_F(LayerTest, takesOnlyColoursThatALayerCanHave) {
  const KvDbLayerTableRecordPtr layer = open(add(L"Walls"));
  // 0 and 256 stand for ByBlock and ByLayer, which cannot be the colour of a layer itself. The
  // indices from 1 to 255 remain.
  for (const int index : {0, 256, 257, -1, 300})
    EXPECT_EQ(errorCodeOf([&] { layer->setColorIndex(KvInt16(index)); }), eInvalidInput) << index;
  for (const int method : {192, 193, 196, 199})
    EXPECT_EQ(errorCodeOf([&] { layer->setColor(KvCmColor(KvCmColor::ColorMethod(method))); }), eInvalidInput)
        << method;
  // The refused calls have left the colour as it was, so the check comes before the value is
  // written.
  EXPECT_TRUE(layer->color().isForeground());
  layer->setColorIndex(5);
  EXPECT_EQ(layer->colorIndex(), 5);
  KvCmColor red;
  red.setRGB(255, 0, 0);
  layer->setColor(red);
  EXPECT_EQ(layer->color(), red);
  EXPECT_EQ(layer->colorIndex(), 1) << "the nearest";
}

TEST_F(LayerTest, layerZeroKeepsItsNameAndStays) {
  const KvDbObjectId walls = add(L"Walls");
  for (const KvChar* name : {L"Zero", L"o", L"00"})
    EXPECT_EQ(errorCodeOf([&] { open(zero)->setName(name); }), eInvalidInput);
  // Setting the name that it already has is no renaming and passes.
  open(zero)->setName(L"0");
  open(walls)->setColorIndex(5);
  // Copying takes over the properties, here colour 5, but must not bring the name Walls along.
  open(zero)->copyFrom(open(walls));
  EXPECT_TRUE(open(zero)->getName() == L"0" && open(zero)->colorIndex() == 5);
  EXPECT_EQ(open(zero)->erase(), eCannotBeErased);
  EXPECT_EQ(errorCodeOf([&] { database->initialize(KvDb::kMetric); }), eNotApplicable) << "there would be a second one";
  // The same erase() is refused while Walls is the current layer and succeeds as soon as CLAYER
  // names another one.
  database->setCLAYER(walls);
  EXPECT_EQ(open(walls)->erase(), eCannotBeErased) << "it is the current one";
  database->setCLAYER(zero);
  EXPECT_EQ(open(walls)->erase(), eOk);
}

TEST_F(LayerTest, erasingTheFormerCurrentLayerIsRedone) {
  const KvDbObjectId walls = add(L"Walls");
  database->setCLAYER(walls);
  database->startUndoRecord();
  // The undo image that is taken here also covers the later call of erase(), although CLAYER changes in between.
  open(walls)->setIsOff(true);
  database->setCLAYER(zero);
  EXPECT_EQ(open(walls)->erase(), eOk);
  // Walls is there after undo and erased after redo. The rule that protects the current layer must
  // not stop the redo.
  expectUndoneAndRedone(std::vector{false, true}, [&] { return walls.isErased(); });
}

TEST_F(LayerTest, namesTellWhatIsHiddenAndWhatIsNeverPlotted) {
  const KvDbLayerTableRecordPtr layer = open(add(L"A"));
  // A hidden layer carries a star in front of its name. Hiding it twice must not add a second
  // star, and showing it again takes the star away.
  for (const auto& [hidden, name] : {std::pair(false, L"A"), {true, L"*A"}, {true, L"*A"}, {false, L"A"}}) {
    layer->setIsHidden(hidden);
    EXPECT_EQ(layer->getName(), name);
    EXPECT_EQ(KvDbLayerTableRecord::isHidden(layer->objectId()), hidden);
  }
  layer->setName(L"DEFPOINTS");
  // The setter does not throw for this name, yet the layer stays unplottable.
  layer->setIsPlottable(true);
  EXPECT_FALSE(layer->isPlottable());
}

TEST_F(LayerTest, aLineweightOutsideTheListIsByLayerAlsoAfterUndo) {
  const KvDbObjectId id = add(L"Walls");
  // 12 is not one of the standard lineweights. It is replaced without an error, and the undo image
  // has to hold the replacement just as well as a weight from the list.
  open(id)->setLineWeight(KvDb::LineWeight(12));
  EXPECT_EQ(open(id)->lineWeight(), KvDb::kLineWeightByLayer);
  database->startUndoRecord();
  open(id)->setLineWeight(KvDb::LineWeight(50));
  database->undo();
  EXPECT_EQ(open(id)->lineWeight(), KvDb::kLineWeightByLayer);
}

TEST_F(LayerTest, keepsDescriptionAndTransparencyBesideOtherData) {
  const KvDbLayerTableRecordPtr loose = KvDbLayerTableRecord::createObject();
  // Both properties are kept as extended data, which needs a database. Without one,
  // setTransparency() returns the error while setDescription() throws it.
  EXPECT_EQ(loose->setTransparency(KvCmTransparency()), eNoDatabase);
  EXPECT_EQ(errorCodeOf([&] { loose->setDescription(L"text"); }), eNoDatabase);

  const KvDbLayerTableRecordPtr layer = open(add(L"Walls"));
  // Extended data can be attached only under an application name that is registered in the
  // drawing.
  database->newRegApp(L"AcAecLayerStandard");
  const KvResBufPtr standard = KvResBuf::newRb(1001, L"AcAecLayerStandard");
  standard->setNext(KvResBuf::newRb(1000, L"a standard"))->setNext(KvResBuf::newRb(1070, KvInt16(3)));
  layer->setXData(standard);
  // The description shares the data of this application with the two items set above. The second
  // round shows that the old text is replaced.
  for (const KvChar* text : {L"Outer walls", L"Inner walls"}) {
    layer->setDescription(text);
    EXPECT_EQ(layer->description(), text);
  }
  KvResBufPtr item = layer->xData(L"AcAecLayerStandard")->next();
  EXPECT_EQ(item->getString(), L"a standard");
  // The text and the number 3 have kept their places at the beginning and the end, so writing the
  // description did not disturb them.
  EXPECT_EQ(item->last()->getInt16(), 3);

  KvCmTransparency half;
  half.setAlpha(128);
  EXPECT_EQ(layer->setTransparency(half), eOk);
  EXPECT_EQ(layer->transparency(), half);
  // Data that consists of the application name alone deletes what is stored under it. The layer
  // must then report ByLayer, not a value remembered from before.
  layer->setXData(KvResBuf::newRb(1001, L"AcCmTransparency")); // removed without using the layer's own functions
  EXPECT_TRUE(layer->transparency().isByLayer());
}

TEST_F(LayerTest, plotStylesHaveNamesOrFollowTheColour) {
  const KvDbLayerTableRecordPtr layer = open(add(L"Walls"));
  EXPECT_EQ(layer->setPlotStyleName(L"Grey"), eKeyNotFound) << "a new one";
  EXPECT_EQ(layer->plotStyleName(), L"Grey");
  // Names are compared without regard to case, so grey finds the existing Grey and no second style
  // is made.
  EXPECT_EQ(open(zero)->setPlotStyleName(L"grey"), eOk);
  EXPECT_EQ(open(zero)->plotStyleNameId(), layer->plotStyleNameId());

  KvDbDrawingSettings::of(database).setPSTYLEMODE(true);
  // In this mode the style follows from the colour and cannot be set. The function for the layer
  // returns the error, the one for a viewport throws it.
  EXPECT_EQ(layer->setPlotStyleName(L"Grey"), eColorDependentMode);
  EXPECT_EQ(errorCodeOf([&] { layer->setPlotStyleName(L"Grey", KvDbObjectId()); }), eColorDependentMode);
  layer->setColorIndex(3);
  // The name is derived from the index, so colour 3 gives Color_3 and the Grey from before no
  // longer shows.
  EXPECT_EQ(layer->plotStyleName(), L"Color_3");
}

TEST_F(LayerTest, theTableListsLayersThatNobodyHasAgreedTo) {
  const KvDbLayerTablePtr table = database->getLayerTableId().safeOpenObject();
  const KvDbObjectId walls = add(L"Walls");
  KvDbObjectIdArray ids;
  // An entry from before the call. The expected size is 2, for layer 0 and Walls, so the array
  // must be emptied before it is filled.
  ids.append(KvDbObjectId());
  EXPECT_EQ(table->getUnreconciledLayers(ids), eOk);
  EXPECT_EQ(ids.size(), 2u);
  open(zero)->setIsReconciled(true);
  EXPECT_TRUE(table->hasUnreconciledLayers());
  open(walls)->setIsReconciled(true);
  EXPECT_FALSE(table->hasUnreconciledLayers());
  open(walls)->setIsReconciled(false);
  EXPECT_EQ(table->getUnreconciledLayers(ids), eOk);
  EXPECT_EQ(ids.size(), 1u);
  EXPECT_EQ(ids[0], walls);
}

TEST_F(LayerTest, theCurrentLayerIsOneOfTheDrawing) {
  const KvDbDatabasePtr other = services.createDatabase(false);
  // Gives the other drawing a layer 0 of its own. That id belongs to a proper layer and is refused
  // only because of its drawing.
  other->initialize(KvDb::kMetric);
  for (const KvDbObjectId& id :
       {KvDbObjectId(), other->getLayerZeroId(), linetype(L"Dashed"), database->getLayerTableId()})
    EXPECT_THROW(database->setCLAYER(id), KvError_InvalidSysvarValue);
  asserted("Invalid Execution."); // asserts only once in a process
  database->setCLAYER(zero);
  EXPECT_EQ(database->getCLAYER(), zero);
}

TEST_F(LayerTest, olderFilesFindRecordsByTheirPlace) {
  // With the database as first argument a missing layer is made. With the name first, as in the
  // other tests, it is only looked up.
  const KvDbObjectId walls = KvDbSymUtil::getLayerId(database, L"Walls");
  EXPECT_EQ(KvDbSymUtil::getLayerId(database, L"WALLS"), walls) << "it is there now";
  // No layer can have this name, so none is made. That is also why index 2 is still free below.
  EXPECT_TRUE(KvDbSymUtil::getLayerId(database, L".").isNull());
  EXPECT_EQ(KvDbUtils::layerIndexById(walls, database), 1);
  EXPECT_EQ(KvDbUtils::layerIdByIndex(1, database, zero), walls);
  // Layer 0 has index 0 and Walls index 1. An index past the end gives the id passed as the last
  // argument.
  EXPECT_EQ(KvDbUtils::layerIdByIndex(2, database, zero), zero);
  const KvDbObjectId dashed = linetype(L"Dashed");
  EXPECT_EQ(KvDbUtils::linetypeIdByIndex(KvDbUtils::linetypeIndexById(dashed, database), database, zero), dashed);
  // An id that is not in the linetype table has the index -1.
  EXPECT_EQ(KvDbUtils::linetypeIndexById(walls, database), -1);

  EXPECT_EQ(open(walls)->setPlotStyleName(L"Grey"), eKeyNotFound);
  EXPECT_EQ(KvDbUtils::plotstyleIdByIndex(1, database), open(walls)->plotStyleNameId());
  EXPECT_EQ(KvDbUtils::plotstyleIdByIndex(2, database), open(zero)->plotStyleNameId()) << "the default";
}
