/*
 * Reads entities into value lists and gives the lists back to the same or to other entities,
 * checking what is taken over and what stays. ValueList::of makes the list and ValueList::give
 * applies it; in between, a test changes single items. The items are shared pointers to buffers,
 * so even a constant list can be changed through itemOf. An entity that is not in a drawing yet
 * needs the target drawing as the third argument of give.
 */
#include "DbBlockBegin.h"
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbLine.h"
#include "Files.h"
#include "ValueLists.h"
#include <map>

TEST_F(ValueLists, CopyEntities) {
  std::map<const KvRxClass*, Items> lists;
  // Handles are tried one by one up to the next free one. Those that lead to no entity come out as
  // null and are skipped, as are block begins, whose list carries the name of their block and
  // would rename another.
  for (KvDbHandle handle = 1; handle < drawing->handseed(); ++handle) {
    const KvDbEntityPtr entity = KvDbEntity::cast(drawing->getKvDbObjectId(handle).openObject(KvDb::kForWrite));
    if (entity.isNull() || entity->isKindOf(KvDbBlockBegin::desc())) continue;
    SCOPED_TRACE(entity->isA()->name().toUtf8());
    const KvDbObjectId owner = entity->ownerId(), extension = entity->extensionDictionary();
    // Only the first list of a class is stored, so later entities of that class receive the list
    // of a different entity. Their owner and extension dictionary must survive this.
    const Items& items = lists.try_emplace(entity->isA(), ValueList::of(entity)).first->second;
    EXPECT_EQ(ValueList::give(entity, items), eOk);
    EXPECT_EQ(entity->ownerId(), owner);
    EXPECT_EQ(entity->extensionDictionary(), extension);
  }
  expectSound();

  const KvDbLinePtr line = openAs<KvDbLine>(firstOf(L"AcDbLine"));
  // The dictionary and the reactor are there so that the list has something a copy must not take:
  // both belong to this one line.
  line->createExtensionDictionary();
  line->addPersistentReactor(layerOf(L"0"));
  const Items items = ValueList::of(line);
  itemOf(items, L"AcDbEntity", 8)->setString(L"Copies");
  const KvDbDatabasePtr other = services.createDatabase();
  for (KvDbDatabase* target : {drawing.get(), other.get()})
    for (const bool isAdded : {false, true}) {
      const KvDbLinePtr copy = KvDbLine::createObject();
      const KvDbBlockTableRecordPtr model = openAs<KvDbBlockTableRecord>(target->getModelSpaceId());
      if (isAdded) model->appendKvDbEntity(copy);
      // The list is given once before and once after the copy joins its block. Neither order may
      // change the owner, although the list names the block of the original.
      EXPECT_EQ(ValueList::give(copy, items, target), eOk);
      if (!isAdded) model->appendKvDbEntity(copy);
      EXPECT_EQ(copy->ownerId(), model->objectId());
      EXPECT_TRUE(copy->extensionDictionary().isNull() && copy->getPersistentReactors().isEmpty());
      EXPECT_EQ(copy->endPoint(), line->endPoint());
      // The layer goes by its name, which also works in the other drawing, where the id of the
      // original would mean nothing.
      EXPECT_EQ(copy->layer(), L"Copies");
    }

  // An extension dictionary given to its own line does count: the new one takes the place of the
  // former, which is erased as nothing owns it any longer.
  const KvDbObjectId former = line->extensionDictionary(),
                     next = drawing->addKvDbObject(KvDbDictionary::createObject());
  (*std::ranges::find(items, 360, [](const KvResBufPtr& item) { return item->restype(); }))->setObjectId(next);
  EXPECT_EQ(ValueList::give(line, items), eOk);
  EXPECT_EQ(line->extensionDictionary(), next);
  EXPECT_TRUE(former.isErased());
}

// Such a file has only the first and the last entity of a block in its list.
TEST_F(ValueLists, LeaveEntitiesInTheirBlockWhoseListHasNotBeenRead) {
  const KvDbObjectId door = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Door");
  // Handles are kept instead of ids because the database is replaced by the one read from the
  // file. Entries 0 to 2 are in model space and 3 to 5 in the door block, so 1 and 4 are middle
  // lines, neither first nor last.
  std::vector<KvDbHandle> lines;
  for (const KvDbObjectId& block : {database->getModelSpaceId(), door})
    for (int i = 0; i < 3; ++i)
      lines.push_back(openAs<KvDbBlockTableRecord>(block)->appendKvDbEntity(KvDbLine::createObject()).getHandle());
  const std::string file = fileOf(database, {KvDb::kDwg, KvDb::vAC15});
  database = services.readFile(streamOf(file).get(), false, true);
  const KvDbObjectPtr line = openAs(database->getKvDbObjectId(lines[1]));
  // The list names the door block as owner, but the line has to stay in model space.
  EXPECT_EQ(ValueList::give(line, ValueList::of(openAs(database->getKvDbObjectId(lines[4])))), eOk);
  EXPECT_EQ(line->ownerId(), database->getModelSpaceId());
}

TEST_F(ValueLists, GiveNewObjectsAnExtensionDictionaryThatNobodyOwns) {
  const KvDbBlockTableRecordPtr model = openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId());
  // Makes a line outside any drawing whose list holds nothing but the group for an extension
  // dictionary. The drawing is taken from the id, as the line has none to offer.
  const auto newLine = [](const KvDbObjectId& extension) {
    const KvDbLinePtr line = KvDbLine::createObject();
    const Items items{KvResBuf::newRb(102, L"{ACAD_XDICTIONARY"), KvResBuf::newRb(360, extension),
                      KvResBuf::newRb(102, L"}")};
    EXPECT_EQ(ValueList::give(line, items, extension.database()), eOk);
    return line;
  };
  const KvDbObjectId free = drawing->addKvDbObject(KvDbDictionary::createObject());
  // Three lines claim the same dictionary while none is in the drawing. The claim is settled on
  // joining: the first line appended gets it, and the second, with its successor, goes without.
  const KvDbLinePtr first = newLine(free), second = newLine(free), successor = newLine(free);
  // The record must begin before the lines are appended, so that undo also takes the ownership
  // back and redo restores it.
  drawing->startUndoRecord();
  model->appendKvDbEntity(first);
  model->appendKvDbEntity(second);
  second->handOverTo(successor);
  EXPECT_EQ(first->extensionDictionary(), free);
  EXPECT_EQ(free->ownerId(), first->objectId());
  EXPECT_TRUE(successor->extensionDictionary().isNull());
  expectSound();
  drawing->undo();
  EXPECT_TRUE(free->ownerId().isNull());
  drawing->redo();
  EXPECT_EQ(free->ownerId(), first->objectId());

  const KvDbObjectId list = drawing->addKvDbObject(KvDbDictionary::createObject());
  const KvDbLinePtr entry = newLine(list);
  openAs<KvDbDictionary>(list)->setAt(L"ENTRY", entry);
  EXPECT_TRUE(entry->extensionDictionary().isNull()); // they would own each other

  // The other drawing is closed before its line is appended, so the id the line was given no
  // longer leads anywhere.
  KvDbDatabasePtr other = services.createDatabase();
  const KvDbLinePtr fromOther = newLine(other->addKvDbObject(KvDbDictionary::createObject()));
  other = nullptr;
  // The other three claims lead to the root dictionary, to a table instead of a dictionary, and to
  // a dictionary that already has an owner. None may change hands.
  for (const KvDbLinePtr& line :
       {fromOther, newLine(drawing->getNamedObjectsDictionaryId()), newLine(drawing->getLayerTableId()),
        newLine(drawing->getLayoutDictionaryId(false))}) {
    model->appendKvDbEntity(line);
    EXPECT_TRUE(line->extensionDictionary().isNull());
  }
  expectSound();
}

TEST_F(ValueLists, ChangeAReferenceWhoseBlockHasBeenErased) {
  const KvDbBlockReferencePtr reference = openAs<KvDbBlockReference>(firstOf(L"AcDbBlockReference"));
  const KvDbObjectId block = reference->blockTableRecord();
  EXPECT_EQ(openAs(block)->erase(), eOk);
  // The list still refers to the erased block. Giving it back must neither fail on that nor cut
  // the reference off from its block, as only the layer was changed.
  const Items items = ValueList::of(reference);
  itemOf(items, L"AcDbEntity", 8)->setString(everything::kWalls);
  EXPECT_EQ(ValueList::give(reference, items), eOk);
  EXPECT_EQ(reference->layer(), everything::kWalls);
  EXPECT_EQ(reference->blockTableRecord(), block);
}

TEST_F(ValueLists, LeaveEntitiesWhatTheyHaveIfAHandleLeadsElsewhere) {
  const KvDbLinePtr line = openAs<KvDbLine>(firstOf(L"AcDbLine"));
  const auto appearance = [](const KvDbLinePtr& each) {
    KvDbObjectId plotStyle;
    // This call fills plotStyle, so it has to come before the tuple that copies it.
    const KvDb::PlotStyleNameType type = each->getPlotStyleNameId(plotStyle);
    return std::tuple(each->materialId(), each->visualStyleId(KvDbEntity::kFullVisualStyle), type, plotStyle);
  };
  for (const int code : {347, 348, 390})
    for (const bool isNew : {false, true}) {
      const KvDbLinePtr target = isNew ? KvDbLine::createObject() : line;
      Items items = ValueList::of(line);
      // Giving the unchanged list first brings a new line to the same appearance as the old one,
      // which then serves as the state to compare with.
      EXPECT_EQ(ValueList::give(target, items, drawing), eOk);
      const auto before = appearance(target);
      KvResBuf* layer = itemOf(items, L"AcDbEntity", 8);
      layer->setString(everything::kWalls);
      // The wrong handle goes right behind the layer, inside the part for common entity data. It
      // leads to a layer, where codes 347, 348 and 390 expect a material, a visual style and a
      // plot style. It is passed over while the rest of the list still applies.
      items.insert(std::ranges::find(items, layer, &KvResBufPtr::get) + 1,
                   KvResBuf::newRb(code, drawing->getLayerZeroId()));
      EXPECT_EQ(ValueList::give(target, items, drawing), eOk);
      EXPECT_EQ(appearance(target), before) << code;
      EXPECT_EQ(target->layer(), everything::kWalls);
    }
}

TEST_F(ValueLists, RefuseWhatEntitiesCannotBeGiven) {
  const KvDbBlockReferencePtr reference = openAs<KvDbBlockReference>(firstOf(L"AcDbBlockReference"));
  const struct {
    KvResBufPtr value; // follows the name of the block
    KvResult result;
  } kRefused[] = {{KvResBuf::newRb(2, L"Nowhere"), eKeyNotFound},
                  {KvResBuf::newRb(70, KvInt16(3)), eNotImplemented}}; // several columns
  for (const auto& [value, result] : kRefused) {
    Items items = ValueList::of(reference);
    // The new layer name stands before the refused item. An entity in the drawing must
    // nevertheless leave no trace of it, which the two images show.
    itemOf(items, L"AcDbEntity", 8)->setString(L"New");
    items.insert(std::ranges::find(items, itemOf(items, L"AcDbBlockReference", 71), &KvResBufPtr::get) + 1, value);
    const DrawingImage before(drawing);
    EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(reference, items); }), result) << value->restype();
    EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));
    const KvDbObjectPtr unadded = KvDbBlockReference::createObject(); // only this may have changed, and the layers
    EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(unadded, items, drawing); }), result) << value->restype();
    // The attempt with the unadded reference leaves the layer behind. It is erased so that the
    // next case starts without it.
    EXPECT_EQ(openAs(layerOf(L"New"))->erase(), eOk);
  }
}
