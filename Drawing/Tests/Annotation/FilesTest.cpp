// Annotative objects in files of other and of older programs.
#include "AnnotationScales.h"
#include "DbLayerTable.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbLayerTableRecord.h"
#include "DbSymUtl.h"
#include "DbText.h"
#include "DbViewport.h"
#include "DbXrecord.h"
#include "Growth.h"
#include "KvRxDictionary.h"
#include "RealDrawings.h"
#include "ResBuf.h"

namespace {

// Checks what becomes of annotative objects when a drawing is saved and read again, above all in
// formats that hold each scale as a separate object on a layer of its own. The tests save to a
// byte string, sometimes alter it, read it whole or partially, and compare short texts that
// describe the drawings. SplitTag builds the separate objects by hand, while ForOlderPrograms lets
// saving produce them. The registry entry KVRX_ANNOTATION_COMPOSITION_DISABLE is shared by all
// tests: while it is set, reading leaves the objects separate, so it must be removed before the
// next ordinary read.
std::string replaced(std::string text, const std::string& from, const std::string& to) {
  // The search goes on behind the inserted text, so a replacement that itself contains `from` is
  // not replaced again. `from` must not be empty, or the loop would not end.
  for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size())
    text.replace(at, from.size(), to);
  return text;
}

// Counts occurrences that do not overlap: "aa" is found once in "aaa". The word must not be empty,
// or the loop would not end.
size_t countOf(const std::string& text, const std::string& word) {
  size_t count = 0;
  for (size_t at = 0; (at = text.find(word, at)) != std::string::npos; at += word.size()) ++count;
  return count;
}

// Links each item to the one after it and returns the first, through which the others are reached.
// The list needs at least one item, because the loop stops before the last and the first is
// dereferenced.
KvResBufPtr listOf(std::initializer_list<KvResBufPtr> items) {
  for (auto item = items.begin(); item + 1 != items.end(); ++item) (*item)->setNext(item[1]);
  return *items.begin();
}

} // namespace

struct AnnotationFiles : AnnotationScales {
  // Makes a new stream for each call, so the same bytes can be read whole and then partially.
  KvDbDatabasePtr read(const std::string& bytes, bool partially = false) {
    return services.readFile(streamOf(bytes).get(), false, partially);
  }
  KvDbObjectId placeOldTag() {
    const KvDbBlockReferencePtr tag = placeTag({4, 2, 0});
    EXPECT_EQ(addScale(tag, L"1:50"), eOk);
    return tag->objectId();
  }
  // The model space comes first and the paper space second, whatever the order in which the
  // references were placed. A reference at 7,8 of size 3, turned by 0.5, gives "7,8 x3 0.5; ".
  static std::string placed(const KvDbDatabase* drawing) {
    std::string all;
    for (const KvDbObjectId& space : {drawing->getModelSpaceId(), drawing->getPaperSpaceId()})
      for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(space)->entities())
        if (const KvDbBlockReferencePtr tag = KvDbBlockReference::cast(entity); !tag.isNull()) {
          char text[80];
          std::snprintf(text, sizeof text, "%g,%g x%g %g; ", tag->position().x, tag->position().y,
                        tag->scaleFactors().sx, tag->rotation());
          all += text;
        }
    return all;
  }
};

TEST_F(AnnotationFiles, keepTheWordWithWhichAnotherProgramMarksTheData) {
  const std::string before = filed(placeOldTag());
  const std::string own = "ZuZuDuviruContextData", other = "AnotherWord";
  const std::string file = fileOf(database, {KvDb::kDxf});
  // The tag has data for two scales, and the word is expected twice. If it were not in the file,
  // the replacement would change nothing, so the test stops here.
  ASSERT_EQ(countOf(file, own), 2u);
  const KvDbDatabasePtr drawing = read(replaced(file, own, other));
  EXPECT_EQ(filed(onlyReferenceIn(drawing)->objectId()), before);
  const std::string again = fileOf(drawing, {KvDb::kDxf});
  // The word that was read must be written again, in place of the program's own.
  EXPECT_EQ(countOf(again, other), 2u);
  EXPECT_EQ(countOf(again, own), 0u);
}

TEST_F(AnnotationFiles, keepDataOfUnknownClasses) {
  placeOldTag();
  std::string file = fileOf(database, {KvDb::kDxf});
  // Both the DXF name and the class name are changed, so that the reader finds no class it knows
  // and filed shows "?" for each of the two entries.
  file = replaced(file, "ACDB_BLKREFOBJECTCONTEXTDATA_CLASS", "ACDB_UNHEARDOFDATA_CLASS");
  file = replaced(file, "AcDbBlkRefObjectContextData", "AcDbUnheardOfData");
  KvDbDatabasePtr drawing = read(file);
  const KvDbObjectId id = onlyReferenceIn(drawing)->objectId();
  EXPECT_EQ(filed(id), "?, ?");
  openAs<KvDbBlockReference>(id)->setPosition({1, 1, 0});
  // The scale comes from the drawing that was read. addScale would take it from `database`.
  EXPECT_EQ(KvDbObjectContextInterface::cast(openAs(id))->addContext(openAs(id), scale(L"1:20", drawing)), eOk);
  // The two unknown entries stay, and the known data start afresh beside them: 1:1 as the default
  // with the new position, and 1:20 with size 20.
  const std::string kept = "?, ?, *1:1 1,1 x1, 1:20 1,1 x20";
  EXPECT_EQ(filed(id), kept);
  EXPECT_EQ(filed(onlyReferenceIn(throughFile(drawing, {KvDb::kDxf}))->objectId()), kept);
}

TEST_F(AnnotationFiles, referencesStayWhereTheyAreWhileTheirBlockIsNotAnnotative) {
  const KvDbBlockReferencePtr onPaper = place(door, {}, database->getPaperSpaceId()), inModel = placeTag({4, 2, 0});
  for (const KvDbBlockReferencePtr& tag : {onPaper, inModel}) EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  // The references already have data for two scales when their block becomes plain. The changes
  // below are then made to plain references, and the older data must not bring back the former
  // place.
  makeAnnotative(block(door), false);
  for (const KvDbBlockReferencePtr& tag : {onPaper, inModel}) {
    tag->setPosition({7, 8, 0});
    tag->setScaleFactors({3, 3, 3});
    tag->setRotation(0.5);
  }
  // Both references are changed alike, so the two halves are equal, one for the model space and
  // one for the paper space.
  const std::string expected = "7,8 x3 0.5; 7,8 x3 0.5; ";
  for (const bool isAnnotativeAgain : {false, true}) {
    // The first pass leaves the block plain. In the second it is annotative again, and even then
    // the references must be saved and read where they are.
    makeAnnotative(block(door), isAnnotativeAgain);
    for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
      for (const KvDb::DwgVersion version : {KvDb::vAC18, KvDb::vAC24, KvDb::vAC32})
        EXPECT_EQ(placed(throughFile(database, {type, version})), expected) << isAnnotativeAgain << type << version;
  }
}

// What happens between the opening of the file and the reading of a reference makes no difference.
TEST_F(AnnotationFiles, referencesThatAreReadLaterAreInTheSamePlaces) {
  const KvDbBlockReferencePtr tag = place(door, {1, 1, 0}, database->getPaperSpaceId());
  EXPECT_EQ(addScale(tag, L"1:50"), eOk);
  // The position is set while 1:50 is the current scale, and 1:1 is current again before the
  // drawing is saved.
  database->setCannoscale(scale(L"1:50"));
  tag->setPosition({50, 50, 0});
  database->setCannoscale(scale(L"1:1"));
  // The order matters: the second pass makes the block plain in `database` itself, and nothing
  // makes it annotative again. In the first pass, the file has an annotative block that becomes
  // plain only after the opening.
  for (const bool wasAnnotative : {true, false}) {
    if (!wasAnnotative) makeAnnotative(block(door), false);
    const std::string file = fileOf(database, {KvDb::kDwg});
    const KvDbDatabasePtr whole = read(file), partial = read(file, true);
    for (const KvDbDatabasePtr& drawing : {whole, partial}) {
      // Ids belong to one drawing, so the block is found in the other by its handle.
      if (wasAnnotative) makeAnnotative(block(drawing->getKvDbObjectId(door.getHandle())), false);
      drawing->setCannoscale(scale(L"1:50", drawing));
    }
    EXPECT_EQ(placed(partial), placed(whole)) << wasAnnotative;
  }
}

// --- files of programs that know no annotation scales

struct SplitTag : AnnotationFiles {
  KvDbObjectId addLayer(const KvChar* name) {
    return addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), name);
  }
  // Makes a layer as splitting does: extended data with the number 1 mark it, and a record in its
  // extension dictionary refers to the scale and to the base layer, in this order. Pieces on the
  // layer belong to that scale and return to the base layer when they are put together.
  KvDbObjectId addScaleLayer(const KvChar* name, const KvChar* scaleName, const KvDbObjectId& base) {
    const KvDbObjectId id = addLayer(name);
    const KvDbObjectPtr layer = openAs(id);
    // Extended data can only name an application that is registered in the drawing, so this
    // precedes setXData.
    database->newRegApp(L"AcadAnnotativeDecomposition");
    layer->setXData(
        listOf({KvResBuf::newRb(1001, KvString(L"AcadAnnotativeDecomposition")), KvResBuf::newRb(1070, KvInt16(1))}));
    layer->createExtensionDictionary();
    const KvDbXrecordPtr info = KvDbXrecord::createObject();
    openAs<KvDbDictionary>(layer->extensionDictionary())->setAt(L"ASDK_XREC_ANNO_SCALE_INFO", info);
    // The identifier of a scale from the list is the stub of its database object, from which an
    // object id can be made for the record to refer to.
    const KvDbObjectId scaleId(reinterpret_cast<KvDbStub*>(scale(scaleName)->uniqueIdentifier()));
    EXPECT_EQ(info->setFromRbChain(
                  listOf({KvResBuf::newRb(90, KvInt32(1)), KvResBuf::newRb(330, scaleId), KvResBuf::newRb(330, base)})),
              eOk);
    return id;
  }
  // The block is made plain first, so that the new reference gets no annotation data and keeps
  // exactly the size given here. It is plain for all other references too.
  KvDbObjectId addPiece(const KvGePoint3d& at, double size, const KvDbObjectId& layer) {
    makeAnnotative(block(door), false);
    const KvDbBlockReferencePtr piece = placeTag(at);
    piece->setScaleFactors({size, size, size});
    EXPECT_EQ(piece->setLayer(layer), eOk);
    return piece->objectId();
  }
  // Only block references are described, so a line on one of the layers does not appear in the
  // text.
  static std::string pieces(const KvDbDatabase* drawing) {
    std::string all;
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->entities())
      if (!KvDbBlockReference::cast(entity).isNull())
        all += entity->layer().toUtf8() + ": " + filed(entity->objectId()) + "; ";
    return all;
  }
  static std::string layers(const KvDbDatabase* drawing) {
    std::string all;
    const KvDbLayerTablePtr table = drawing->getLayerTableId().safeOpenObject();
    for (const KvDbObjectId& id : table->ids())
      all += KvDbLayerTableRecordPtr(id.safeOpenObject())->getName().toUtf8() + " ";
    return all;
  }
  static int listed(const KvDbDatabase* drawing) { // -1 if there is no list
    const KvDbDictionaryPtr root = drawing->getNamedObjectsDictionaryId().safeOpenObject();
    const KvDbXrecordPtr record = root->getAt(L"ACDB_RECOMPOSE_DATA", KvDb::kForRead);
    // Starts at -1 because the leading number of the list is not an object: a number and three
    // references give 3. A record without items also gives -1.
    int count = -1;
    for (KvResBufPtr item = record.isNull() ? nullptr : record->rbChain(); !item.isNull(); item = item->next()) ++count;
    return count;
  }
};

TEST_F(SplitTag, isPutTogetherAgain) {
  const KvDbObjectId notes = addLayer(L"Notes"), atOne = addScaleLayer(L"Notes @ 1", L"1:1", notes),
                     atFifty = addScaleLayer(L"Notes @ 50", L"1:50", notes);
  const KvDbObjectId first = addPiece({4, 2, 0}, 1, atOne), second = addPiece({40, 20, 0}, 50, atFifty);
  const KvDbObjectId line = addLine(database->getModelSpaceId(), {}, {1, 1, 0});
  // The line keeps this layer in use, so "Notes @ 50" must remain after the pieces have left it,
  // while "Notes @ 1" goes.
  EXPECT_EQ(openAs<KvDbEntity>(line)->setLayer(atFifty), eOk);
  const KvDbXrecordPtr list = KvDbXrecord::createObject();
  openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"ACDB_RECOMPOSE_DATA", list);
  EXPECT_EQ(list->setFromRbChain(listOf({KvResBuf::newRb(90, KvInt32(1)), KvResBuf::newRb(330, first),
                                         KvResBuf::newRb(330, second), KvResBuf::newRb(330, line)})),
            eOk);
  // The current layer is one that will disappear, so its place must be taken by the base layer.
  database->setCLAYER(atOne);

  // The pieces are not merged with each other: each becomes an annotative reference on the base
  // layer, with the scale of its former layer as its only and default one.
  const std::string together = "Notes: *1:1 4,2 x1; Notes: *1:50 40,20 x50; ";
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const std::string file = fileOf(database, {type, KvDb::vAC18});
    const KvDbDatabasePtr drawing = read(file);
    EXPECT_EQ(pieces(drawing), together) << type;
    EXPECT_EQ(layers(drawing), "0 Notes Notes @ 50 ") << type;
    EXPECT_EQ(KvDbSymUtil::getSymbolName(drawing->getCLAYER()), L"Notes");
    EXPECT_EQ(listed(drawing), 1); // the line, which cannot be annotative

    // What the user makes plain stays so.
    const KvDbObjectId tag = drawing->getKvDbObjectId(first.getHandle());
    makeAnnotative(block(drawing->getKvDbObjectId(door.getHandle())), false);
    kvdbContextsOf(openAs(tag))->removeAllContexts(openAs(tag), KVDB_ANNOTATIONSCALES_COLLECTION);
    // The empty text after the first "Notes:" shows that the dictionary is still there without
    // scales. The reference must not become annotative again when it is saved and read once more.
    EXPECT_EQ(pieces(throughFile(drawing, {type, KvDb::vAC18})), "Notes: ; Notes: *1:50 40,20 x50; ");
  }

  const KvDbDatabasePtr partly = read(fileOf(database, {KvDb::kDwg, KvDb::vAC18}), true);
  EXPECT_EQ(pieces(partly), together);

  kvrxSysRegistry()->putAt(KvString(L"KVRX_ANNOTATION_COMPOSITION_DISABLE"), KvDbXrecord::createObject());
  const KvDbDatabasePtr asFiled = throughFile(database, {KvDb::kDwg, KvDb::vAC18});
  kvrxSysRegistry()->remove(KvString(L"KVRX_ANNOTATION_COMPOSITION_DISABLE"));
  // With the registry entry set, the pieces keep their layers, get no data, and the list still
  // names all three objects.
  EXPECT_EQ(pieces(asFiled), "Notes @ 1: nothing; Notes @ 50: nothing; ");
  EXPECT_EQ(listed(asFiled), 3);
}

TEST_F(SplitTag, isPutTogetherByAnAuditThatRepairs) {
  const KvDbObjectId notes = addLayer(L"Notes"), atOne = addScaleLayer(L"Notes @ 1", L"1:1", notes),
                     atFifty = addScaleLayer(L"Notes @ 50", L"1:50", notes),
                     damaged = addScaleLayer(L"Notes @ 5", L"1:1", notes);
  const KvDbDictionaryPtr data = openAs<KvDbDictionary>(openAs(damaged)->extensionDictionary());
  const KvDbXrecordPtr info = data->getAt(L"ASDK_XREC_ANNO_SCALE_INFO", KvDb::kForWrite);
  // Replaces the record of this layer by one that names the base layer but no scale, so that its
  // piece cannot be put together.
  EXPECT_EQ(info->setFromRbChain(listOf({KvResBuf::newRb(90, KvInt32(1)), KvResBuf::newRb(330, notes)})), eOk);
  for (const KvDbObjectId& piece :
       {addPiece({4, 2, 0}, 1, atOne), addPiece({40, 20, 0}, 50, atFifty), addPiece({7, 0, 0}, 1, damaged)})
    openAs(piece)->setXData(
        listOf({KvResBuf::newRb(1001, KvString(L"AcadAnnotativeDecomposition")), KvResBuf::newRb(1070, KvInt16(1))}));
  KvDbAuditInfo repair, after;
  repair.setFixErrors(true);
  database->auditDatabase(&repair);
  // The piece on the damaged layer stays as it was, without data.
  EXPECT_EQ(pieces(database), "Notes: *1:1 4,2 x1; Notes: *1:50 40,20 x50; Notes @ 5: nothing; ");
  database->auditDatabase(&after);
  // The first audit must leave nothing to report, neither about the joined pieces nor about the
  // damaged layer.
  EXPECT_EQ(after.numErrors(), 0);
}

// Gives the drawing one annotative text and one tag, both with the scales 1:1 and 1:50, and a
// viewport of 1:50 in the paper space. Saved for an older version, each of the two objects becomes
// two, and the viewport hides the layer for the other scale.
struct ForOlderPrograms : SplitTag {
  ForOlderPrograms() {
    // Comes before the tag is placed. shownIn prints the attribute of the tag in parentheses.
    addDefinition(L"NUMBER");
    const KvDbTextPtr note = text();
    block(database->getModelSpaceId())->appendKvDbEntity(note);
    makeAnnotative(note);
    EXPECT_EQ(addScale(note, L"1:50"), eOk);
    EXPECT_EQ(addScale(placeTag({4, 2, 0}), L"1:50"), eOk);
    block(database->getPaperSpaceId())->appendKvDbEntity(KvDbViewport::createObject()); // that of the layout itself
    const KvDbViewportPtr viewport = KvDbViewport::createObject();
    block(database->getPaperSpaceId())->appendKvDbEntity(viewport);
    EXPECT_EQ(viewport->setAnnotationScale(scale(L"1:50")), eOk);
  }
  // Each entity with its layer, place and size, and after the last one the layers that a viewport of 1:50 hides.
  static std::string shownIn(const KvDbDatabase* drawing) {
    std::string all;
    char line[80];
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->entities()) {
      const KvDbTextPtr note = KvDbText::cast(entity);
      const KvDbBlockReferencePtr tag = KvDbBlockReference::cast(entity);
      // Each entity in the model space must be a text or a block reference, because what is not a
      // reference is read as a text.
      const KvGePoint3d at = tag.isNull() ? note->position() : tag->position();
      std::snprintf(line, sizeof line, "%s %g,%g x%g", entity->layer().toUtf8().c_str(), at.x, at.y,
                    tag.isNull() ? note->height() : tag->scaleFactors().sx);
      all += line;
      if (!tag.isNull())
        for (const KvDbAttributePtr& number : attributesOf(tag)) {
          std::snprintf(line, sizeof line, " (%g,%g x%g)", number->position().x, number->position().y,
                        number->height());
          all += line;
        }
      all += "; ";
    }
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(drawing->getPaperSpaceId())->entities()) {
      KvDbObjectIdArray frozen;
      if (const KvDbViewportPtr viewport = KvDbViewport::cast(entity); !viewport.isNull())
        viewport->getFrozenLayerList(frozen);
      // Hidden layers follow the entities with a minus sign, as in "-0 @ 1".
      for (const KvDbObjectId& id : frozen) all += "-" + KvDbSymUtil::getSymbolName(id).toUtf8();
    }
    return all;
  }
  // Each call with true needs a later call with false, or the following reads would leave the
  // pieces separate too. The casts to void give both branches of the conditional the same type.
  static void setReadingAsFiled(bool on) {
    const KvString key(L"KVRX_ANNOTATION_COMPOSITION_DISABLE");
    on ? void(kvrxSysRegistry()->putAt(key, KvDbXrecord::createObject())) : void(kvrxSysRegistry()->remove(key));
  }
};

TEST_F(ForOlderPrograms, eachScaleIsAnObjectThatOtherViewportsHide) {
  // The state before any saving is kept here, since saving splits the objects for the file and
  // must leave the open drawing as it was.
  const std::string before = pieces(database), shown = shownIn(database), oldLayers = layers(database);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18}) {
      SCOPED_TRACE(std::to_string(type) + " " + std::to_string(version));
      const std::string file = fileOf(database, {type, version});
      EXPECT_EQ(shownIn(database), shown);
      for (const bool partially : {false, true}) {
        const KvDbDatabasePtr drawing = read(file, partially);
        std::vector<KvDbObjectId> found;
        // The ids are collected before anything opens the entities. Putting together must not
        // erase any object that was already listed, or a caller holding these ids would be left
        // with erased ones.
        for (const KvDbObjectId& id : block(drawing->getModelSpaceId())->ids()) found.push_back(id);
        EXPECT_EQ(pieces(drawing), before) << partially;
        for (const KvDbObjectId& id : found) EXPECT_FALSE(id.isErased());
        // Until then, the layers remain.
        partially ? openAs<KvDbLayerTable>(drawing->getLayerTableId())->generateUsageData() : drawing->closeInput();
        // From here on nothing may tell that the file held split objects: no extra layers, no
        // application name and no list.
        EXPECT_EQ(shownIn(drawing), shown);
        EXPECT_EQ(layers(drawing), oldLayers);
        EXPECT_TRUE(KvDbSymUtil::getRegAppId(L"AcadAnnotativeDecomposition", drawing).isNull());
        EXPECT_EQ(listed(drawing), -1);
        EXPECT_EQ(pieces(throughFile(drawing, {type, version})), before);
      }

      setReadingAsFiled(true);
      const KvDbDatabasePtr asFiled = read(file);
      makeAnnotative(block(asFiled->getKvDbObjectId(door.getHandle())), false);
      // The layer "0 @ 1" has the objects for 1:1 and "0 @ 2" those for 1:50, fifty times larger:
      // the text grows from 6 to 300, the tag from 1 to 50 and its attribute from 6 to 300. The
      // viewport of 1:50 hides "0 @ 1".
      EXPECT_EQ(shownIn(asFiled), "0 @ 1 1,2 x6; 0 @ 1 4,2 x1 (4,2 x6); 0 @ 2 1,2 x300; 0 @ 2 4,2 x50 (4,2 x300); "
                                  "-0 @ 1");
      for (const KvDbEntityPtr entity : block(asFiled->getModelSpaceId())->entities())
        if (const KvDbBlockReferencePtr tag = KvDbBlockReference::cast(entity);
            !tag.isNull() && tag->scaleFactors().sx == 50)
          openAs<KvDbBlockReference>(tag->objectId())->setPosition({5, 3, 0});
      const std::string changed = fileOf(asFiled, {type, version});
      setReadingAsFiled(false);
      // The changed place belongs to 1:50 alone, and 1:1 keeps 4,2.
      EXPECT_EQ(pieces(read(changed)), "0: *1:1 4,2 x1, 1:50 5,3 x50; ");
    }
  // With this setting at 0, the objects are not split, so the mark does not occur in the file. It
  // comes last because it would change the saves above.
  services.setSAVEFIDELITY(0);
  EXPECT_EQ(fileOf(database, {KvDb::kDxf, KvDb::vAC18}).find("AcadAnnotativeDecomposition"), std::string::npos);
}

TEST_F(ForOlderPrograms, theApplicationThatMarksThemStaysIfOtherDataUseIt) {
  database->newRegApp(L"AcadAnnotativeDecomposition");
  const KvDbObjectId line = addLine(database->getModelSpaceId(), {}, {1, 1, 0});
  // The same application is used with the number 7 instead of 1. Reading must take away only the
  // marks of splitting, and keep the application and these data.
  const KvResBufPtr data =
      listOf({KvResBuf::newRb(1001, KvString(L"AcadAnnotativeDecomposition")), KvResBuf::newRb(1070, KvInt16(7))});
  openAs(line)->setXData(data);
  const KvDbDatabasePtr drawing = throughFile(database, {KvDb::kDwg, KvDb::vAC18});
  EXPECT_TRUE(kvdbCompareRbChains(drawing->getKvDbObjectId(line.getHandle()).safeOpenObject()->xData(), data));
}

TEST_F(ForOlderPrograms, aPartiallyOpenedDrawingCanBeUndoneToItsLayersForScales) {
  const KvDbDatabasePtr drawing = read(fileOf(database, {KvDb::kDwg, KvDb::vAC18}), true);
  // The layers for scales are still present at this point, because the input has not been closed.
  const std::string opened = layers(drawing);
  const KvDbObjectId line = addLine(drawing->getModelSpaceId(), {}, {1, 1, 0});
  drawing->startUndoRecord();
  EXPECT_EQ(openAs<KvDbEntity>(line)->setLayer(L"0 @ 2"), eOk);
  drawing->startUndoRecord();
  EXPECT_EQ(openAs<KvDbEntity>(line)->setLayer(L"0"), eOk);
  // The line is back on "0", so nothing uses the layers for scales and closing removes them. This
  // falls into the second undo record, together with the last change of layer.
  drawing->closeInput();
  EXPECT_EQ(layers(drawing), layers(database));
  // Takes back that record. The line returns to "0 @ 2", so this layer must exist again.
  drawing->undo();
  EXPECT_EQ(layers(drawing), opened);
  EXPECT_EQ(openAs<KvDbEntity>(line)->layer(), L"0 @ 2");
}

TEST_F(ForOlderPrograms, manyObjectsOfAPartiallyOpenedDrawingArePutTogetherQuickly) {
  std::map<int, std::string> files;
  int placed = 0;
  for (const int count : {100, 800}) {
    // `placed` goes on from the first file, so the second has 800 added tags and not 900.
    for (; placed < count; ++placed) EXPECT_EQ(addScale(placeTag({4, 2, 0}), L"1:50"), eOk);
    files[count] = fileOf(database, {KvDb::kDwg, KvDb::vAC18});
  }
  // The files are made beforehand, so the function only reads and closes them. It can be called
  // with 100 and 800 only, as at() throws for other counts.
  EXPECT_TRUE(isNotQuadratic(800, [&](int count) { read(files.at(count), true)->closeInput(); }));
}

// --- real drawings

namespace {

// Files have 0 in the place of objects that they do not contain.
std::string describe(const KvDbObjectId& id, bool asInFile, int depth = 0) {
  const KvDbObjectPtr object = id.openObject();
  if (object.isNull()) return "missing ";
  std::string text = object->isA()->name().toUtf8() + "(";
  // The limit on the depth ends the recursion even if a dictionary leads back to itself. Deeper
  // dictionaries appear with their class name only.
  if (const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(object); !dictionary.isNull() && depth < 5)
    for (KvDbDictionaryIterator& entry : *dictionary) text += describe(entry.objectId(), asInFile, depth + 1);
  if (const KvDbXrecordPtr record = KvDbXrecord::cast(object); !record.isNull())
    for (KvResBufPtr item = record->rbChain(); !item.isNull(); item = item->next())
      if (item->restype() == 330 && !(asInFile && item->getObjectId(id.database()).isEffectivelyErased()))
        text += item->getHandle().ascii().toUtf8() + " ";
  return text + ")";
}

// A file may contain objects that nothing refers to, and whose classes it lacks.
KvDbObjectPtr openIfPossible(const KvDbObjectId& id) {
  try {
    return id.isNull() ? nullptr : id.openObject();
  } catch (const KvError&) {
    return nullptr;
  }
}

// All that the drawing stores about annotation scales, by handle.
std::map<KvUInt64, std::string> annotationsOf(KvDbDatabase* drawing, bool asInFile = false) {
  std::map<KvUInt64, std::string> found;
  // Goes through the handles up to the next free one instead of following references, and so also
  // finds objects that nothing refers to.
  for (KvUInt64 handle = 1, end = drawing->handseed(); handle < end; ++handle) {
    const KvDbObjectPtr object = openIfPossible(drawing->getKvDbObjectId(handle));
    if (object.isNull()) continue;
    std::string text;
    for (const KvChar* application : {L"AcadAnnotative", L"AcadAnnotativeDecomposition"})
      for (KvResBufPtr item = object->xData(application); !item.isNull(); item = item->next())
        text += item->restype() == 1070 ? std::to_string(item->getInt16()) : ".";
    const KvDbDictionaryPtr extension = KvDbDictionary::cast(object->extensionDictionary().openObject());
    if (!extension.isNull() && extension->has(L"AcDbContextDataManager"))
      text += describe(extension->getAt(L"AcDbContextDataManager"), asInFile);
    if (!text.empty()) found[handle] = text;
  }
  const KvDbDictionaryPtr root = drawing->getNamedObjectsDictionaryId().safeOpenObject();
  // Key 0 is free for the list, because the loop above starts at handle 1.
  if (root->has(L"ACDB_RECOMPOSE_DATA")) found[0] = describe(root->getAt(L"ACDB_RECOMPOSE_DATA"), asInFile);
  return found;
}

} // namespace

TEST_F(RealDrawings, keepWhatTheySayAboutAnnotationScales) {
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& drawing : all(extension)) {
      SCOPED_TRACE(drawing.name);
      const std::string bytes = drawing.bytes();
      // The expected text is taken with putting together switched off, so that it tells what the
      // file stores and not what reading made of it.
      kvrxSysRegistry()->putAt(KvString(L"KVRX_ANNOTATION_COMPOSITION_DISABLE"), KvDbXrecord::createObject());
      const KvDbDatabasePtr original = services.readFile(streamOf(bytes).get());
      const auto expected = annotationsOf(original), expectedInFile = annotationsOf(original, true);
      kvrxSysRegistry()->remove(KvString(L"KVRX_ANNOTATION_COMPOSITION_DISABLE"));
      for (const bool partially : {false, true}) {
        const KvDbDatabasePtr opened = services.readFile(streamOf(bytes).get(), false, partially);
        EXPECT_EQ(annotationsOf(opened), expected) << partially;
        const auto type = opened->originalFileType();
        // Saves in the drawing's own format and version, but in none older than vAC15.
        const KvDbDatabasePtr saved = throughFile(opened, {type, std::max(opened->originalFileVersion(), KvDb::vAC15)});
        EXPECT_EQ(annotationsOf(saved, true), expectedInFile) << "saved " << partially;
      }
    }
}
