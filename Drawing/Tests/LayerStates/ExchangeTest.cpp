/*
 * Checks that a layer state can move to another drawing, through a file or directly from the other
 * database. The fixture saves one state of a layer with a named color and a dashed linetype, and
 * the tests import it elsewhere, restore it and compare the layer that results. The two ways
 * differ in the linetype: a file leaves it out and restoring warns about it, while a direct import
 * copies it along with the text style it uses.
 */
#include "DbTextStyleTableRecord.h"
#include "Files.h"
#include "KvMemoryStream.h"
#include "KvStreamBuf.h"
#include "TestLayerStates.h"

namespace {

// The names contain letters beyond ASCII and a caret, which has a special meaning in DXF texts, so
// the comparisons also test how texts are written and read.
struct Exchange : LayerStates {
  Exchange() {
    KvCmColor green;
    green.setRGB(10, 200, 30);
    EXPECT_TRUE(green.setNames(L"Moss", L"Garden"));
    open(walls)->setColor(green);
    open(walls)->setLinetypeObjectId(linetype(L"Dashed"));
    EXPECT_EQ(states->saveLayerState(L"Ä^state", Manager::kMaskAll), eOk);
    EXPECT_EQ(states->setLayerStateDescription(L"Ä^state", L"Übersicht"), eOk);
  }
};

TEST_F(Exchange, aFileCarriesAStateIntoAnEmptyDrawing) {
  const KvSmartPtr<KvStreamBuf> file = streamOf("");
  EXPECT_EQ(states->exportLayerState(L"Gone", file), eKeyNotFound);
  EXPECT_EQ(states->exportLayerState(L"Ä^state", file), eOk);
  // The import reads from the current position, which is the end after the export.
  file->rewind();
  const KvDbDatabasePtr other = services.createDatabase();
  KvString name;
  EXPECT_EQ(KvDbLayerState::importData(other, file, &name), KvDbLayerState::kImportDone);
  EXPECT_EQ(name, L"Ä^state");
  EXPECT_EQ(KvDbLayerState::description(other, name), L"Übersicht");
  // Clearing the list first makes the single warning expected below that of the restoring alone.
  services.warnings.clear();
  EXPECT_EQ(other->getLayerStateManager()->restoreLayerState(name), eOk);
  ASSERT_EQ(services.warnings.size(), 1u);
  // find gives a negative index when the text is missing.
  EXPECT_GE(services.warnings[0].second.find(L"Dashed"), 0);
  const KvDbLayerTableRecordPtr moved = KvDbSymUtil::getLayerId(L"Walls", other.get()).safeOpenObject();
  EXPECT_EQ(moved->color(), open(walls)->color());
  EXPECT_EQ(KvDbSymUtil::getSymbolName(moved->linetypeObjectId()), L"Continuous"); // there is no "Dashed"
  file->rewind();
  // The state is there from the first import, so the second one leaves it alone and reports that.
  EXPECT_EQ(KvDbLayerState::importData(other, file), KvDbLayerState::kImportSkippedExisting);
}

// The first three texts contain no state at all and are bad data. The last one has a state, but
// the text under its code 1 is empty, which is invalid input.
TEST_F(Exchange, filesWithoutAStateAreRefused) {
  for (const auto& [text, refusal] : {std::pair("", eBadTypedData),
                                      {"0\nSECTION\n", eBadTypedData},
                                      {"0\nLAYERSTATEDICTIONARY\n", eBadTypedData},
                                      {"0\nLAYERSTATEDICTIONARY\n0\nLAYERSTATE\n1\n\n91\n1\n", eInvalidInput}})
    EXPECT_EQ(states->importLayerState(streamOf(text).get()), refusal) << text;
  // The refused files have added nothing to the list of states.
  EXPECT_EQ(names(), "Ä^state ");
}

TEST_F(Exchange, anotherDrawingGetsTheLinetypesToo) {
  // The linetype refers to a text style, so the import has to follow the chain from the layer to
  // the linetype to the style.
  const KvDbObjectId style = addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"Signs");
  const KvDbLinetypeTableRecordPtr dashed = linetype(L"Dashed").safeOpenObject(KvDb::kForWrite);
  dashed->setNumDashes(1);
  dashed->setShapeStyleAt(0, style);
  dashed->setTextAt(0, L"GAS");
  const KvDbDatabasePtr other = services.createDatabase(false);
  other->initialize(KvDb::kMetric);
  KvDbLayerStateManager* const theirs = other->getLayerStateManager();
  EXPECT_EQ(theirs->importLayerStateFromDb(L"Gone", database), eKeyNotFound);
  // Starts the record before the imports, so that one undo takes back both of them and the
  // restoring.
  other->startUndoRecord();
  const std::string before = describe(other);
  // The state is found although the case differs, also for the letter beyond ASCII.
  EXPECT_EQ(theirs->importLayerStateFromDb(L"ä^STATE", database), eOk);
  EXPECT_EQ(theirs->importLayerStateFromDb(L"ä^STATE", database), eOk); // replaces it
  EXPECT_EQ(theirs->restoreLayerState(L"ä^STATE"), eOk);
  const KvDbLayerTableRecordPtr moved = KvDbSymUtil::getLayerId(L"Walls", other.get()).safeOpenObject();
  const KvDbLinetypeTableRecordPtr copied = moved->linetypeObjectId().safeOpenObject();
  EXPECT_EQ(copied->getName(), L"Dashed");
  // The style must be the copy in the receiving drawing. An id that still led to the source would
  // have the right name but the wrong database.
  EXPECT_EQ(copied->shapeStyleAt(0).database(), other.get());
  EXPECT_EQ(KvDbSymUtil::getSymbolName(copied->shapeStyleAt(0)), L"Signs");
  other->undo();
  EXPECT_EQ(describe(other), before);
  EXPECT_FALSE(theirs->hasLayerState(L"ä^STATE"));
}

} // namespace
