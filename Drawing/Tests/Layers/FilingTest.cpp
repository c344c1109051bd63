// Writing and reading layers in files of all versions, and reading damaged ones.
#include "DxfTape.h"
#include "Loader.h"
#include "Tables/DbDrawingTables.h"
#include "DbDxfLoader.h"
#include "TestLayers.h"

namespace {

// Holds a layer whose stored properties mostly differ from those of a new one, so that a property
// lost on the way shows up. Tests turn the layer they read into text with textOf() and compare it
// with expected() for the version.
class LayerFiling : public LayerTest {
protected:
  LayerFiling() : written(open(add(L"Walls"))) {
    KvCmColor color;
    // The nearest index is 1, which is what older files keep. The green part of 1 tells this
    // colour from the pure red (255, 0, 0), so textOf() needs to print only that part.
    color.setRGB(255, 1, 0);
    color.setNames(L"Brick", L"Clay");
    written->setColor(color);
    written->setLinetypeObjectId(linetype(L"Dashed"));
    written->setLineWeight(KvDb::LineWeight(50));
    // The name is new in the drawing. The result says so, but the style is set nevertheless.
    EXPECT_EQ(written->setPlotStyleName(L"Grey"), eKeyNotFound);
    implOf<KvDbLayerTableRecordImpl>(written)->setMaterialId(zero); // files may name any object
    written->setIsPlottable(false);
    written->setIsOff(true);
    written->setIsLocked(true);
  }
  // The flags come out in the order frozen, off, VPDFLT, locked, plottable. A layer without a
  // material ends in a blank. Description and transparency are not included, so a test that cares
  // about them has to check them itself.
  static std::string textOf(const KvDbLayerTableRecord* layer) {
    const KvCmColor color = layer->color();
    std::string text = layer->getName().toUtf8() + " " + std::to_string(layer->colorIndex());
    if (color.isByColor()) text += " rgb" + std::to_string(color.green()) + " " + color.getDictionaryKey().toUtf8();
    for (const bool flag :
         {layer->isFrozen(), layer->isOff(), layer->VPDFLT(), layer->isLocked(), layer->isPlottable()})
      text += flag ? " 1" : " 0";
    return text + " " + std::to_string(layer->lineWeight()) + " " +
           KvDbSymUtil::getSymbolName(layer->linetypeObjectId()).toUtf8() + " " + layer->plotStyleName().toUtf8() +
           " " + KvDbSymUtil::getSymbolName(layer->materialId()).toUtf8();
  }
  // The properties that a file of this version can store.
  static std::string expected(KvDb::DwgVersion version) {
    // Up to vAC15 only the index survives. Later versions also bring back the true colour with its
    // names, the book name standing first in the key.
    const std::string color = version > KvDb::vAC15 ? "Walls 1 rgb1 Clay$Brick" : "Walls 1";
    // Up to vAC14 plottable, lineweight and plot style are not stored, so the layer read has the
    // values of a new one: 1, -3 and Normal. Off and locked survive in every version of the list.
    const std::string rest = version > KvDb::vAC14 ? " 0 1 0 1 0 50 Dashed Grey " : " 0 1 0 1 1 -3 Dashed Normal ";
    // The material is there only after vAC18. For vAC18 itself the text ends with the blank after
    // Grey.
    return color + rest + (version > KvDb::vAC18 ? "0" : "");
  }
  // The record gets an id and a database but no entry in the layer table, so reading the name
  // Walls into it does not clash with the layer that was written.
  KvDbLayerTableRecordPtr empty() { return open(database->addKvDbObject(KvDbLayerTableRecord::createObject())); }

  KvDbLayerTableRecordPtr written;
};

// Starts at vAC13, because R12 has its own pair of DXF functions, which a separate test covers.
constexpr KvDb::DwgVersion kVersions[] = {KvDb::vAC13, KvDb::vAC14, KvDb::vAC15, KvDb::vAC18,
                                          KvDb::vAC21, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32};

} // namespace

TEST_F(LayerFiling, comesBackFromDwgFilesOfEveryVersion) {
  for (const KvDb::DwgVersion version : kVersions) {
    const KvDbLayerTableRecordPtr read = empty();
    DwgTestFiler(database, KvDbFiler::kFileFiler, version).copy(written, read);
    EXPECT_EQ(textOf(read), expected(version)) << version;
  }
}

TEST_F(LayerFiling, comesBackFromDxfFilesOfEveryVersion) {
  for (const KvDb::DwgVersion version : kVersions) {
    const KvDbLayerTableRecordPtr read = empty();
    DxfTape file(database);
    file.tape.version = version;
    // The same tape is written and then read back. Reaching the end of the object proves that the
    // reader has consumed every group that the writer made.
    written->dxfOutFields(&file);
    EXPECT_EQ(read->dxfInFields(&file), eOk);
    EXPECT_TRUE(file.atEndOfObject());
    EXPECT_EQ(textOf(read), expected(version)) << file.tape.text();
  }
}

TEST_F(LayerFiling, oldDxfFilesKnowNameStateColourAndLinetype) {
  DxfTape file(database);
  file.tape.version = KvDb::vAC12;
  written->dxfOutFields_R12(&file);
  // 70:4 is the locked state. The sign of group 62 says that the layer is off and its amount is
  // the nearest index, so -1 means index 1 and off. True colour, lineweight and plot style are
  // missing.
  EXPECT_EQ(file.tape.text(), "2:Walls 70:4 62:-1 6:Dashed");
  const KvDbLayerTableRecordPtr read = empty();
  EXPECT_EQ(read->dxfInFields_R12(&file), eOk);
  EXPECT_TRUE(read->isOff() && read->isLocked());
  EXPECT_EQ(read->colorIndex(), 1);
  EXPECT_EQ(read->linetypeObjectId(), linetype(L"Dashed"));
}

TEST_F(LayerFiling, comesBackWithUndoAndRedo) {
  const KvDbObjectId id = written->objectId();
  written->setDescription(L"outside");
  const std::string before = textOf(written);
  // Closed before the undo record starts, so that the changes below are made through a fresh
  // opening and belong to that record.
  written.release();
  database->startUndoRecord();
  KvDbLayerTableRecordPtr layer = open(id);
  layer->setName(L"Doors");
  layer->setColorIndex(3);
  // Null ids are allowed here. In the text below they read back as Continuous for the linetype,
  // Normal for the plot style and nothing for the material.
  layer->setLinetypeObjectId(KvDbObjectId());
  layer->setLineWeight(KvDb::kLineWeightDefault);
  layer->setPlotStyleName(KvDbObjectId());
  layer->setMaterialId(KvDbObjectId());
  layer->setIsPlottable(true);
  layer->setIsOff(false);
  layer->setIsLocked(false);
  layer->setIsFrozen(true);
  layer->setVPDFLT(true);
  layer->setDescription(L"inside");
  const std::string after = textOf(layer);
  EXPECT_EQ(after, "Doors 3 1 0 1 0 1 -3 Continuous Normal ");
  layer.release();
  // The second round shows that redo leaves behind what the next undo needs.
  for (int round = 0; round < 2; ++round) {
    database->undo();
    EXPECT_EQ(textOf(open(id)), before);
    EXPECT_EQ(open(id)->description(), L"outside");
    // The table must find the layer by its old name again, so undo has to reach the entry in the
    // table as well as the record.
    EXPECT_EQ(KvDbSymUtil::getLayerId(L"Walls", database), id);
    database->redo();
    EXPECT_EQ(textOf(open(id)), after);
    EXPECT_EQ(open(id)->description(), L"inside");
  }
}

TEST_F(LayerFiling, packsTheStateAsFilesHoldIt) {
  KvStaticRxObject<RecordingDwgFiler> file;
  file.tape.database = database;
  file.tape.version = KvDb::vAC15;
  // The state word is 314 = 9 * 32 + 26. The place in the list, counted from 0, stands above the
  // five low bits, and the 26 there is 2 for off, 8 for locked and 16 for plottable.
  written->setLineWeight(KvDb::LineWeight(35)); // the tenth one in the list of lineweights
  written->setIsPlottable(true);
  written->setColorIndex(5);
  written->dwgOutFields(&file);
  EXPECT_NE(file.tape.text().find(" 314  5"), std::string::npos) << file.tape.text();
}

TEST_F(LayerFiling, repairsBadColoursOfDxfFiles) {
  // A negative index means off, so -5 is colour 5 on a layer that is off, and needs no repair. 0
  // and 300 are no layer colours and become 7 with one fix. -32768 has no positive counterpart in
  // 16 bits; it also becomes 7, but the layer stays off.
  for (const auto& [index, color, isOff, isRepaired] : {std::tuple(-5, 5, true, false),
                                                        {255, 255, false, false},
                                                        {0, 7, false, true},
                                                        {300, 7, false, true},
                                                        {-32768, 7, true, true}}) {
    DxfTape file(database);
    file.tape.version = KvDb::vAC12;
    file.wrInt16(62, static_cast<KvInt16>(index));
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
    EXPECT_EQ(layer->dxfInFields_R12(&file), eOk);
    EXPECT_EQ(layer->colorIndex(), color) << index;
    EXPECT_EQ(layer->isOff(), isOff) << index;
    EXPECT_EQ(file.audit.numFixes(), isRepaired) << index;
  }
}

TEST_F(LayerFiling, readsATrueColourOfDxfFilesOnlyWithoutAMethod) {
  // The top byte of the word is the method. It is 0 in 0x102030, which is taken as red, green and
  // blue. In 0x2102030 it is 2, so the word is ignored and index 5 from group 62 stays.
  for (const auto& [word, isTrue] : {std::pair(0x102030, true), {0x2102030, false}}) {
    DxfTape file(database);
    file.wrSubclassMarker(L"AcDbSymbolTableRecord");
    file.wrSubclassMarker(L"AcDbLayerTableRecord");
    file.wrInt16(62, 5);
    file.wrInt32(420, word);
    // Comes after the colour to show that reading goes on behind a word that was ignored.
    file.wrBool(290, false);
    const KvDbLayerTableRecordPtr read = empty();
    EXPECT_EQ(read->dxfInFields(&file), eOk);
    EXPECT_EQ(read->color().isByColor(), isTrue);
    EXPECT_EQ(read->color().color() & 0xFFFFFF, isTrue ? 0x102030u : 5u);
    EXPECT_FALSE(read->isPlottable());
  }
}

TEST_F(LayerFiling, repairsBadColoursAndLinetypesOfDwgFiles) {
  const KvDbLayerTableRecordPtr loose = KvDbLayerTableRecord::createObject(); // not in a drawing, so it has no linetype
  // The linetype is missing in both rows, so the additional warning of the second one comes from
  // its colour word.
  for (const auto& [word, warnings] : {std::pair(0xC1000000, 1u), {0x11000000, 2u}}) {
    // Set directly in the field, because setColor() would refuse it.
    implOf<KvDbLayerTableRecordImpl>(loose)->m_color.setColor(word);
    KvStaticRxObject<RecordingDwgFiler> file;
    file.tape.database = database;
    loose->dwgOutFields(&file);
    // Drops what writing may have reported, so that only the warnings of reading are counted.
    services.warnings.clear();
    const KvDbLayerTableRecordPtr read = empty();
    EXPECT_EQ(read->dwgInFields(&file), eOk);
    EXPECT_TRUE(read->color().isForeground());
    EXPECT_EQ(read->linetypeObjectId(), database->getLinetypeByLayerId());
    EXPECT_EQ(services.warnings.size(), warnings);
  }
}

TEST_F(LayerFiling, aLinetypeThatComesLaterInTheFileIsSetWhenItIsThere) {
  // The layers are read while there is no linetype table. Their linetype names therefore have to
  // wait in the resolvers of the reader until resolve() is called.
  const KvDbDatabasePtr drawing = services.createDatabase(false); // without tables so far
  DxfLoader reader(drawing);
  KvDbObjectId layers[3];
  const KvChar* const linetypes[] = {L"Dashed", L"Missing", L"Dashed"};
  for (int i = 0; i < 3; ++i) {
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
    layers[i] = drawing->addKvDbObject(layer);
    DxfTape file(drawing);
    file.tape.controller = &reader;
    file.wrName(6, linetypes[i]);
    EXPECT_EQ(layer->dxfInFields_R12(&file), eOk);
  }
  KvDbDrawingTables::of(drawing).createTables();
  for (const KvChar* name : {L"Continuous", L"Dashed"})
    addRecord<KvDbLinetypeTableRecord>(drawing->getLinetypeTableId(), name);
  drawing->disableUndoRecording(false);
  // Its linetype is still waiting. The resolver has to get along with an erased layer, without a
  // warning and without bringing it back.
  EXPECT_EQ(open(layers[2])->erase(), eOk);
  ASSERT_EQ(reader.resolvers.size(), 3u);
  DxfTape file(drawing);
  file.tape.controller = &reader;
  reader.resolve(&file);
  // Stops the test here if the count is wrong, because the next line reads the first element. The
  // one warning belongs to the linetype Missing, whose layer falls back to Continuous.
  ASSERT_EQ(services.warnings.size(), 1u);
  EXPECT_GE(services.warnings[0].second.find(L"Missing"), 0);
  EXPECT_EQ(open(layers[0])->linetypeObjectId(), KvDbSymUtil::getLinetypeId(L"Dashed", drawing));
  EXPECT_EQ(open(layers[1])->linetypeObjectId(), drawing->getLinetypeContinuousId());
  EXPECT_TRUE(layers[2].isErased());
}
