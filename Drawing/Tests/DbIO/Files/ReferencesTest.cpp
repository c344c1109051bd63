// Files refer only to what they contain, although objects of the drawing may refer to erased ones.
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbBlockBegin.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbLinetypeTableRecord.h"
#include "DbMlineStyle.h"
#include "DbPlotSettingsValidator.h"
#include "DbRegAppTable.h"
#include "DbDimStyleTable.h"
#include "DbViewTable.h"
#include "DbText.h"
#include "DbTextStyleTableRecord.h"
#include "DbRoot/KvHandleTree.h"
#include "DimVarDefs.h"
#include "LostReferences.h"
#include "RealDrawings.h"
#include "Tables/DbSymbolTableImpl.h"
#include "UnreliableDisk.h"

namespace {

// Two DWG and two DXF versions stand for all formats. The AC1009 DXF lacks several kinds of
// objects, which is why some checks below return early for it.
constexpr KvDbWriteOptions kFormats[] = {
    {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDwg, KvDb::vAC32}, {KvDb::kDxf, KvDb::vAC12}, {KvDb::kDxf, KvDb::vAC32}};

class References : public DwgFiles {
protected:
  // Expects the erasure to succeed, so that a refusal shows up here and not as a puzzling
  // difference in a saved file.
  void erase(const KvDbObjectId& id) { EXPECT_EQ(openAs(id)->erase(), eOk); }
  // Saves and reads the drawing, which must not contain or cause any error.
  KvDbDatabasePtr saved(const KvDbWriteOptions& format) {
    const std::string bytes = fileOf(database, format);
    services.warnings.clear(); // about what has no place in this version
    // Checks the bytes themselves, apart from what the reader makes of them; the warnings and the
    // audit then judge the drawing that was read.
    EXPECT_EQ(lostReferencesIn(bytes), "");
    const KvDbDatabasePtr read = this->read(bytes);
    // The message is only evaluated on failure, when there is at least one warning, so begin() is
    // not dereferenced for an empty container.
    EXPECT_TRUE(services.warnings.empty()) << services.warnings.begin()->second.toUtf8();
    KvDbAuditInfo audit;
    read->auditDatabase(&audit);
    EXPECT_EQ(audit.numErrors(), 0);
    return read;
  }
  // Hands act the drawing that was read back, which lives only until act returns. A return or a
  // failed ASSERT inside act ends the check of that format, and the loop goes on with the next
  // one.
  template<class Act> void inEachFormat(Act act) {
    for (const KvDbWriteOptions& format : kFormats) {
      SCOPED_TRACE(testing::Message() << "type " << format.type << ", version " << format.version);
      act(saved(format));
    }
  }
};

TEST_F(References, toErasedRecordsBecomeThoseToLivingOnes) {
  // One record each of the linetype, layer and text style tables. The objects below refer to them
  // before they are erased, because the references have to exist first to be left dangling.
  const KvDbObjectId dashed = addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Dashed"),
                     old = walls, slim = addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"Slim");
  const KvDbTextPtr text = KvDbText::createObject();
  const KvDbObjectId label = add(text);
  text->setTextStyle(slim);
  EXPECT_EQ(openAs<KvDbEntity>(lines[0])->setLinetype(dashed), eOk);
  kvdbSetDimtxsty(openAs(lines[2]), slim);
  const KvDbMlineStylePtr pair = KvDbMlineStyle::createObject();
  const KvDbObjectId parallels = openAs<KvDbDictionary>(database->getMLStyleDictionaryId(true))->setAt(L"Pair", pair);
  pair->addElement(1, KvCmColor(), dashed);
  for (const KvDbObjectId& id : {dashed, slim, old}) erase(id);
  // Saves in each format and expects the line on the named layer, while the linetype and text
  // styles have no namesake and must fall back to the standard ones. Names are compared in upper
  // case, so that a change of case does not matter.
  const auto layersAre = [&](const KvChar* name) {
    inEachFormat([&](KvDbDatabase* read) {
      const KvDbEntityPtr line = openAs<KvDbEntity>(in(read, lines[0]), KvDb::kForRead);
      EXPECT_EQ(line->layer().makeUpper(), KvString(name).makeUpper());
      EXPECT_EQ(line->linetype().makeUpper(), L"CONTINUOUS");
      EXPECT_EQ(openAs<KvDbText>(in(read, label))->textStyle(), read->getTextStyleStandardId());
      // The checks above hold for all formats. Those below need the multiline style, so they must
      // stay behind this line.
      if (in(read, parallels).isErased()) return; // AC1009
      EXPECT_EQ(kvdbGetDimtxsty({}, openAs(in(read, lines[2]))), read->getTextStyleStandardId());
      EXPECT_EQ(openAs<KvDbMlineStyle>(in(read, parallels))->elementAt(0).linetypeId, read->getLinetypeContinuousId());
    });
  };
  // No layer has the old name now, so the files put the line on layer 0.
  layersAre(L"0");
  // A new layer with the name of the erased one takes over its references, although its ID is a
  // different one.
  addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Wände");
  layersAre(L"Wände");
  // Saving replaces the reference in the file only: in memory the line still refers to the erased
  // layer.
  EXPECT_EQ(openAs<KvDbEntity>(lines[0])->layerId(), old);
}

TEST_F(References, areSavedInPlaceAgainWhenTheNamesakeComesOrGoes) {
  // The same disk serves all saves of this test, so each save after the first finds the content of
  // the one before.
  KvStaticRxObject<UnreliableDisk> disk;
  const auto savedLayer = [&] {
    database->save(&disk);
    // Nothing below touches this line, only the layer table. Its layer in the file must change
    // nevertheless, so a save in place cannot rely on modified objects alone.
    return openAs<KvDbEntity>(in(read(disk.content), lines[3]))->layer();
  };
  EXPECT_EQ(savedLayer(), L"Wände");
  erase(walls);
  EXPECT_EQ(savedLayer(), L"0");
  const KvDbObjectId next = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Wände");
  EXPECT_EQ(savedLayer(), L"Wände");
  // Renaming the layer removes the namesake just as erasing does, and the line falls back to layer
  // 0.
  openAs<KvDbLayerTableRecord>(next)->setName(L"Doors");
  EXPECT_EQ(savedLayer(), L"0");
}

TEST_F(References, toUndoneRecordsLeadToTheirNamesakes) {
  // Turns recording on, as the argument says whether to disable it. The record started next is
  // what undo() takes back.
  database->disableUndoRecording(false);
  database->startUndoRecord();
  const KvDbObjectId layer = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Roof");
  {
    // The change of the line is not recorded. The undo therefore removes the layer but leaves the
    // line referring to it.
    const KvDbUndoRecordingOff off(database);
    EXPECT_EQ(openAs<KvDbEntity>(lines[0])->setLayer(layer), eOk);
  }
  database->undo();
  database->startUndoRecord(); // ends redo
  // Has the name of the undone layer, by which the reference of the line must find it in each
  // format.
  addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Roof");
  inEachFormat([&](KvDbDatabase* read) {
    EXPECT_EQ(openAs<KvDbEntity>(in(read, lines[0]), KvDb::kForRead)->layer().makeUpper(), L"ROOF");
  });
}

TEST_F(References, leadToNoAnonymousBlockThatWasErased) {
  const KvDbObjectId block = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"*U");
  // Unlike the test before, this one turns on no undo recording, and the erased block can then no
  // longer be opened.
  erase(block);
  KvDbObjectPtr object;
  EXPECT_EQ(block.openObject(object, KvDb::kForRead, true), ePermanentlyErased) << "without a history";
}

TEST_F(References, toErasedObjectsAndWhatTheyOwnBecomeNull) {
  // The chain holds the application name (1001) and two handles (1005): the first must become null
  // in the files, the second leads to a living line and must stay.
  const KvResBufPtr xData = KvResBuf::newRb(1001, L"ACAD");
  xData->setNext(KvResBuf::newRb(1005, leaf))->setNext(KvResBuf::newRb(1005, lines[2]));
  openAs(lines[1])->setXData(xData);
  // Holds the same handle twice, as a reference (330) and as plain text. Only the reference may be
  // changed by saving.
  const KvResBufPtr values = KvResBuf::newRb(330, leaf);
  values->setNext(KvResBuf::newRb(1005, leaf.getHandle().ascii()));
  EXPECT_EQ(openAs<KvDbXrecord>(note)->setFromRbChain(values), eOk);
  openAs(lines[1])->addPersistentReactor(leaf);
  KvStaticRxObject<UnreliableDisk> disk;
  // This first save puts the references into the file while they are still valid, so that the
  // second one has to correct them in place.
  database->save(&disk);
  // The leaf itself is not erased here, only these two objects. References to it must become null
  // all the same.
  erase(entrance);
  erase(door);
  database->save(&disk);
  EXPECT_EQ(lostReferencesIn(disk.content), "") << "saved in place";
  inEachFormat([&](KvDbDatabase* read) {
    const KvResBufPtr found = openAs(in(read, lines[1]))->xData();
    // A failed ASSERT leaves the lambda, so the chain is not followed when there is none.
    ASSERT_FALSE(found.isNull());
    EXPECT_EQ(found->next()->getHandle(), 0);
    EXPECT_EQ(found->next()->next()->getHandle(), lines[2].getHandle());
    if (in(read, note).isErased()) return; // AC1009
    const KvResBufPtr stored = openAs<KvDbXrecord>(in(read, note))->rbChain();
    ASSERT_FALSE(stored.isNull());
    EXPECT_EQ(stored->getHandle(), 0);
    EXPECT_EQ(stored->next()->getString(), leaf.getHandle().ascii()) << "a text of the application";
  });
}

TEST_F(References, toObjectsThatNobodyListsBecomeNull) {
  const auto named = openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId());
  // The first record is listed in a dictionary until it is removed below, the second is added
  // without an owner and is never listed. Neither is erased.
  const KvDbObjectId removed = named->setAt(L"X", KvDbXrecord::createObject()),
                     loose = database->addKvDbObject(KvDbXrecord::createObject());
  const KvResBufPtr xData = KvResBuf::newRb(1001, L"ACAD"), values = KvResBuf::newRb(330, loose);
  xData->setNext(KvResBuf::newRb(1005, removed))->setNext(KvResBuf::newRb(1005, loose));
  values->setNext(KvResBuf::newRb(340, removed));
  openAs(lines[1])->setXData(xData);
  EXPECT_EQ(openAs<KvDbXrecord>(note)->setFromRbChain(values), eOk);
  for (const KvDbObjectId& id : {removed, loose}) openAs(lines[2])->addPersistentReactor(id);
  KvStaticRxObject<UnreliableDisk> disk;
  // Writes the file while the first record is still listed; the later save must then take out what
  // refers to it.
  database->save(&disk);
  named->remove(L"X");
  // Drops what the first save reported, so that the count below concerns the second save alone.
  services.warnings.clear();
  database->save(&disk);
  EXPECT_EQ(services.warnings.size(), 1u) << "names what is left out";
  EXPECT_EQ(lostReferencesIn(disk.content), "") << "saved in place";
  inEachFormat([&](KvDbDatabase* read) {
    const KvResBufPtr found = openAs(in(read, lines[1]))->xData();
    ASSERT_FALSE(found.isNull());
    EXPECT_EQ(found->next()->getHandle(), 0);
  });
  // Being left out of the file does not erase the records in memory.
  EXPECT_FALSE(removed.isErased() || loose.isErased());
  // Once the record is listed again, the next save restores the handle in the extended data, which
  // still has it in memory.
  named->setAt(L"X", openAs(removed));
  database->save(&disk);
  EXPECT_EQ(openAs(in(read(disk.content), lines[1]))->xData()->next()->getHandle(), removed.getHandle());
}

TEST_F(References, inATableToWhatItCannotHoldAreLeftOut) {
  const auto blocks = openAs<KvDbSymbolTable>(database->getBlockTableId());
  // Uses the implementation class to put the ID of a dimension style among the blocks. The files
  // must leave out this entry, yet keep the style, which has its place in its own table.
  implOf<KvDbSymbolTableImpl>(blocks)->append(blocks, database->getDimStyleStandardId());
  inEachFormat([&](KvDbDatabase* read) { EXPECT_FALSE(read->getDimStyleStandardId().isErased()); });
}

TEST_F(References, toTheApplicationOfTheLibraryFindItInANewTable) {
  // A newly created table takes the place of the one in the drawing, so the records of the old one
  // cannot be relied on.
  openAs(database->getRegAppTableId())->handOverTo(KvDbRegAppTable::createObject());
  // Reads the files directly instead of using inEachFormat, so only exceptions count here, neither
  // warnings nor the audit.
  for (const KvDbWriteOptions& format : kFormats) EXPECT_NO_THROW(read(fileOf(database, format)));
}

TEST_F(References, toErasedStylesAndViewsLeadToTheirNamesakes) {
  // Called twice: the second pair gets the same names once the first pair is erased. The text
  // style is at index 0, the view at index 1.
  const auto addBoth = [&] {
    return std::vector{addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"Slim"),
                       addRecord<KvDbViewTableRecord>(database->getViewTableId(), L"Detail")};
  };
  const std::vector<KvDbObjectId> old = addBoth();
  openAs<KvDbDimStyleTableRecord>(database->getDimStyleStandardId())->setDimtxsty(old[0]);
  // The layout gets its view while that still exists, hence before the loop that erases both
  // records.
  EXPECT_EQ(services.plotSettingsValidator()->setPlotViewName(openAs<KvDbLayout>(database->findLayoutNamed(L"Layout1")),
                                                              L"Detail"),
            eOk);
  for (const KvDbObjectId& id : old) erase(id);
  addBoth();
  inEachFormat([&](KvDbDatabase* read) {
    const auto style = openAs<KvDbDimStyleTableRecord>(read->getDimStyleStandardId());
    if (read->originalFileVersion() == KvDb::vAC12) return;
    EXPECT_EQ(openAs<KvDbTextStyleTableRecord>(style->dimtxsty())->getName(), L"Slim");
    EXPECT_EQ(openAs<KvDbLayout>(read->findLayoutNamed(L"Layout1"))->getPlotViewName(), L"Detail");
  });
}

TEST_F(References, ofXrecordsThatDoNotTranslateThemKeepWhatTheyOwn) {
  const KvDbXrecordPtr record = KvDbXrecord::createObject();
  record->setXlateReferences(false);
  // The record must be in the database before the next step, which takes its ID as the owner of
  // the new dictionary.
  openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"Owner", record);
  const KvDbObjectId owned = database->addKvDbObject(KvDbDictionary::createObject(), record->objectId());
  // Group 360 is a reference that owns its target. The dictionary must be saved by way of it
  // although the record does not translate references.
  EXPECT_EQ(record->setFromRbChain(KvResBuf::newRb(360, owned)), eOk);
  inEachFormat([&](KvDbDatabase* read) {
    const bool isThere = !KvDbDictionary::cast(in(read, owned).openObject()).isNull();
    EXPECT_EQ(isThere, read->originalFileVersion() > KvDb::vAC12); // which has no xrecords
  });
}

TEST_F(References, toErasedBlocksLeadToTheirNamesakes) {
  erase(door);
  // The insertion is not erased in the drawing, but without its block it is missing from the
  // files. A block has no standard one to fall back to, as a layer has.
  inEachFormat([&](KvDbDatabase* read) { EXPECT_TRUE(in(read, entrance).isErased()); });
  // With a new block of that name the same insertion is written again and refers to the new block.
  addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Door");
  inEachFormat([&](KvDbDatabase* read) {
    const KvDbObjectId block = openAs<KvDbBlockReference>(in(read, entrance))->blockTableRecord();
    EXPECT_EQ(openAs<KvDbBlockTableRecord>(block)->getName().makeUpper(), L"DOOR");
  });
}

// Tells which objects the test below spares. isKindOf also accepts derived classes, so one entry
// covers the tables of all kinds.
bool isPartOfEachDrawing(const KvDbObject* object) {
  const KvRxClass* const kClasses[] = {KvDbDictionary::desc(), KvDbSymbolTable::desc(), KvDbLayout::desc(),
                                       KvDbBlockBegin::desc(), KvDbBlockEnd::desc()};
  return std::ranges::any_of(kClasses, [&](const KvRxClass* cls) { return object->isKindOf(cls); });
}

TEST_F(RealDrawings, doNotReferToWhatWasErased) {
  constexpr size_t kLargest = 300000;
  for (const char* const extension : {".dwg", ".dxf"})
    for (const RealDrawing& real : all(extension)) {
      const std::string bytes = real.bytes();
      // Skips larger files, as each one is written and read again in all formats.
      if (bytes.size() > kLargest) continue;
      SCOPED_TRACE(real.name);
      const KvDbDatabasePtr drawing = services.readFile(streamOf(bytes).get());
      int number = 0;
      // Tries to erase each fifth object in the order of handles, which makes the choice the same
      // in each run. The number also counts objects that cannot be opened or are spared: if the
      // tenth is a layout, the next candidate is the fifteenth.
      for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
        if (const KvDbObjectPtr object = KvDbObjectId(it.getCurrentObjectId()).openObject(KvDb::kForWrite);
            ++number % 5 == 0 && !object.isNull() && !isPartOfEachDrawing(object))
          (void)object->erase(); // some refuse
      for (const KvDbWriteOptions& format : kFormats) {
        SCOPED_TRACE(testing::Message() << "type " << format.type << ", version " << format.version);
        const std::string saved = fileOf(drawing, format);
        EXPECT_EQ(lostReferencesIn(saved), "");
        // Drops the warnings from writing; each one from reading the result is a failure.
        services.warnings.clear();
        services.readFile(streamOf(saved).get());
        for (const auto& [group, text] : services.warnings) ADD_FAILURE() << text.toUtf8();
      }
    }
}

} // namespace
