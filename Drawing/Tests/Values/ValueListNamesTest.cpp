/*
 * Changes names, entries and records through value lists and expects the rules that direct calls
 * on the objects follow. A test reads a list with ValueList::of, alters the item with the name or
 * id, and hands it to ValueList::give, which returns a result or throws an error whose code
 * errorCodeOf picks up. Refused changes are checked by comparing images of the drawing from before
 * and after. Several tests end with expectSound, because a name also lives in tables and
 * dictionaries that have to agree with it.
 */
#include "DbBlockBegin.h"
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbMaterial.h"
#include "DbXrecord.h"
#include "ValueLists.h"

namespace {

// Finds the entity that begins a block. It repeats the name of the block in its own list, so a
// rename can also arrive through it.
KvDbObjectId markerOf(const KvDbObjectId& block) {
  return KvDbBlockTableRecordPtr(block.safeOpenObject())->openBlockBegin()->objectId();
}

class ValueListNames : public ValueLists {
protected:
  // Gives an object its own list back with only the name altered. The name is looked up in the
  // part headed by the object's own class, under code 1 for a layout and 2 for the others. The
  // result is the code of the error thrown, or eOk; a failure that give merely returns is caught
  // by the inner expectation.
  static KvResult rename(const KvDbObjectId& id, const KvString& name) {
    const KvDbObjectPtr object = id.safeOpenObject(KvDb::kForWrite);
    const Items items = ValueList::of(object);
    const bool isLayout = object->isKindOf(KvDbLayout::desc());
    itemOf(items, object->isA()->name().c_str(), isLayout ? 1 : 2)->setString(name);
    return errorCodeOf([&] { EXPECT_EQ(ValueList::give(object, items), eOk); });
  }
};

} // namespace

TEST_F(ValueListNames, RenameLikeTheSetters) {
  const DrawingImage before(drawing);
  const KvDbObjectId walls = layerOf(everything::kWalls), door = firstOf(L"AcDbBlockReference"),
                     block = openAs<KvDbBlockReference>(door)->blockTableRecord(), sheet = layoutOf(L"Layout1");
  // Besides empty, malformed and taken names, this covers objects whose name is fixed, such as
  // layer 0, and the names of model and paper space. Two cases go through the entity that begins
  // the block and must meet the same rules as the block itself.
  const struct {
    KvDbObjectId id;
    KvString name;
    KvResult result;
  } kRefused[] = {{walls, everything::kRoof, eDuplicateRecordName},
                  {walls, L"", eEmptyName},
                  {walls, L"a/b", eInvalidName},
                  {drawing->getLayerZeroId(), L"Ground", eInvalidInput},
                  {drawing->getLinetypeByLayerId(), L"Own", eInvalidInput},
                  {block, L"", eEmptyName},
                  {block, L"*Model_Space", eReservedSpace},
                  {drawing->getModelSpaceId(), L"Plan", eReservedSpace},
                  {markerOf(block), L"Room with a longer name than old files take", eDuplicateRecordName},
                  {markerOf(drawing->getPaperSpaceId()), L"Sheet", eReservedSpace},
                  {sheet, L"Layout2", eLayoutNameInUse},
                  {sheet, L"A:B", eBadLayoutName}};
  for (const auto& [id, name, result] : kRefused) EXPECT_EQ(rename(id, name), result) << name.toUtf8();
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));

  // One name serves a layer, a block and a layout at once, as names need to be unique only among
  // objects of the same kind.
  for (const KvDbObjectId& id : {walls, block, sheet}) EXPECT_EQ(rename(id, L"Ground floor"), eOk);
  EXPECT_EQ(layerOf(L"GROUND FLOOR"), walls);
  EXPECT_EQ(KvDbSymUtil::getBlockId(L"Ground floor", drawing), block);
  EXPECT_EQ(layoutOf(L"Ground floor"), sheet);
  // A name that differs only in case is found as the same name, yet changing the case of an
  // object's own name is no duplicate. This holds even for the Model layout and an anonymous
  // block.
  EXPECT_EQ(rename(walls, L"GROUND floor"), eOk);
  EXPECT_EQ(rename(layoutOf(L"Model"), L"MODEL"), eOk);
  EXPECT_EQ(rename(KvDbSymUtil::getBlockId(L"*U3", drawing), L"*u3"), eOk);
  EXPECT_EQ(openAs<KvDbLayerTableRecord>(walls)->getName(), L"GROUND floor");
  // Renaming the beginning of a block renames the block, and the entity stays with its owner.
  EXPECT_EQ(rename(markerOf(block), L"Attic"), eOk);
  EXPECT_EQ(KvDbSymUtil::getBlockId(L"Attic", drawing), block);
  EXPECT_EQ(markerOf(block)->ownerId(), block);

  const KvDbDictionaryPtr layouts = openAs<KvDbDictionary>(drawing->getLayoutDictionaryId(false));
  const Items items = ValueList::of(layouts);
  // In a dictionary's list, code 3 holds the key of an entry. The found item is shared with the
  // list, so changing it here changes what is given below.
  const auto entry = std::ranges::find_if(
      items, [](const auto& each) { return each->restype() == 3 && each->getString() == L"Layout2"; });
  (*entry)->setString(L"Ground FLOOR");
  // The first layout was renamed to "Ground floor" above, so this key clashes in spite of its
  // case.
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(layouts, items); }), eDuplicateKey);
  (*entry)->setString(L"Attic");
  EXPECT_EQ(ValueList::give(layouts, items), eOk);
  // The layout's own name follows the key under which the dictionary holds it.
  EXPECT_EQ(openAs<KvDbLayout>(layoutOf(L"Attic"))->getLayoutName(), L"Attic");
  expectSound();
}

TEST_F(ValueListNames, CanComeFromOtherObjects) {
  // Gives one object the list of another of the same class. The name is replaced first, because
  // the source still bears its own and would make it a duplicate.
  const auto giveWithOwnName = [](const KvDbObjectId& from, const KvDbObjectId& to, const KvString& name, int code) {
    const Items items = ValueList::of(openAs(from));
    itemOf(items, openAs(from)->isA()->name().c_str(), code)->setString(name);
    EXPECT_EQ(ValueList::give(openAs(to), items), eOk) << name.toUtf8();
  };
  const KvDbObjectId first = layoutOf(L"Layout1"), second = layoutOf(L"Layout2"), model = layoutOf(L"Model");
  const KvDbObjectId sheet = openAs<KvDbLayout>(first)->getBlockTableRecordId();
  // The lists of the other two layouts refer to their own blocks. The receiver must keep its
  // sheet, or two layouts would share one block.
  giveWithOwnName(model, first, L"Layout1", 1);
  giveWithOwnName(second, first, L"Layout1", 1);
  EXPECT_EQ(openAs<KvDbLayout>(first)->getBlockTableRecordId(), sheet);
  const KvDbObjectId block = openAs<KvDbBlockReference>(firstOf(L"AcDbBlockReference"))->blockTableRecord();
  giveWithOwnName(sheet, block, L"Copy", 2);
  // The list came from the block of a sheet, but that link is not taken over by an ordinary block.
  EXPECT_FALSE(openAs<KvDbBlockTableRecord>(block)->isLayout());

  const KvDbObjectId walls = layerOf(everything::kWalls);
  Items items = ValueList::of(openAs(walls));
  // The first item with code 330 names the owner. It is pointed at a block, which cannot own a
  // layer, and the layer has to stay in its table.
  const KvResBufPtr owner = *std::ranges::find(items, 330, [](const auto& each) { return each->restype(); });
  owner->setHandle(block.getHandle());
  // Bit 4 locks the layer, while 16 and 32 mark a record that comes from an external reference.
  // Only the lock may be taken from a list; the rest describes where a record came from.
  constexpr KvInt16 kLockedAndOfXref = 4 | 16 | 32;
  itemOf(items, L"AcDbLayerTableRecord", 70)->setInt16(kLockedAndOfXref);
  EXPECT_EQ(ValueList::give(openAs(walls), items), eOk);
  EXPECT_EQ(walls->ownerId(), drawing->getLayerTableId());
  EXPECT_TRUE(openAs<KvDbLayerTableRecord>(walls)->isLocked());
  EXPECT_FALSE(openAs<KvDbLayerTableRecord>(walls)->isDependent());

  // In the list of a record of another drawing, the handles of its material and styles lead to any object.
  for (const auto& [id, code] : {std::pair(walls, 347), {walls, 390}, {drawing->getDIMSTYLE(), 340}}) {
    items = ValueList::of(openAs(id));
    // The handle leads to a block record where a material, a plot style or a text style belongs.
    // The list is still accepted, and the check at the end shows that no wrong reference was
    // stored.
    itemOf(items, id.objectClass()->name().c_str(), code)->setHandle(sheet.getHandle());
    EXPECT_EQ(ValueList::give(openAs(id), items), eOk);
  }
  expectSound();
}

TEST_F(ValueListNames, CreateRecords) {
  // Makes an empty record of the same class, fills it from the list and only then adds it to the
  // table of the original. Until then the record has no drawing, so give is told which one to use.
  // Without a name the copy keeps that of the original, which suits only anonymous blocks.
  const auto addCopyOf = [&](const KvDbObjectId& id, const KvChar* name) {
    const KvDbSymbolTableRecordPtr record = openAs(id)->isA()->create();
    const Items items = ValueList::of(openAs(id));
    if (name) itemOf(items, record->isA()->name().c_str(), 2)->setString(name);
    EXPECT_EQ(ValueList::give(record, items, drawing), eOk);
    return openAs<KvDbSymbolTable>(id->ownerId())->add(record);
  };
  const KvDbObjectId layer = addCopyOf(layerOf(everything::kWalls), L"Cellar");
  EXPECT_EQ(layerOf(L"Cellar"), layer);
  EXPECT_EQ(openAs<KvDbLayerTableRecord>(layer)->colorIndex(), 1);
  const KvDbObjectId anonymous = KvDbSymUtil::getBlockId(L"*U3", drawing); // the copy gets another number
  EXPECT_TRUE(openAs<KvDbBlockTableRecord>(addCopyOf(anonymous, nullptr))->isAnonymous());
  expectSound();

  const KvDbLayoutPtr sheet = KvDbLayout::createObject();
  // The list of the Model layout can fill a new layout too, provided the name is changed. The
  // layout is not added, so only its own name is checked.
  const Items items = ValueList::of(openAs(layoutOf(L"Model")));
  itemOf(items, L"AcDbLayout", 1)->setString(L"Copy");
  EXPECT_EQ(ValueList::give(sheet, items, drawing), eOk);
  EXPECT_EQ(sheet->getLayoutName(), L"Copy");
}

TEST_F(ValueListNames, TurnTextStylesIntoShapeFilesAndBack) {
  const KvDbObjectId style = KvDbSymUtil::getTextStyleId(L"Titles", drawing);
  // The flag becomes 1 or 0 under code 70. Name and flag are given together, since which names are
  // allowed depends on the flag.
  const auto change = [&](const KvDbObjectId& id, const KvChar* name, bool isShapeFile) {
    const Items items = ValueList::of(openAs(id));
    itemOf(items, L"AcDbTextStyleTableRecord", 2)->setString(name);
    itemOf(items, L"AcDbTextStyleTableRecord", 70)->setInt16(isShapeFile);
    return errorCodeOf([&] { (void)ValueList::give(openAs(id), items); });
  };
  // Standard becomes the current style, so that Titles is not in use as such when it turns into a
  // shape file.
  drawing->setTEXTSTYLE(drawing->getTextStyleStandardId());
  // A shape file has no name, so the old one must be emptied in the same step.
  EXPECT_EQ(change(style, L"Titles", true), eInvalidInput);
  EXPECT_EQ(change(drawing->getTextStyleStandardId(), L"", true), eInvalidInput);
  EXPECT_EQ(change(style, L"", true), eOk);
  // The style is a nameless shape file by now. Becoming a text style again needs a name that is
  // filled, valid and free; the refused attempts leave it able to take its old name back.
  EXPECT_EQ(change(style, L"", false), eEmptyName);
  EXPECT_EQ(change(style, L"a/b", false), eInvalidName);
  EXPECT_EQ(change(style, L"Standard", false), eDuplicateRecordName);
  EXPECT_EQ(change(style, L"Titles", false), eOk);
  EXPECT_EQ(KvDbSymUtil::getTextStyleId(L"Titles", drawing), style);
}

TEST_F(ValueListNames, RenameMaterialsWithTheirEntries) {
  const KvDbDictionaryPtr materials = openAs<KvDbDictionary>(drawing->getMaterialDictionaryId(true));
  const KvDbMaterialPtr brick = openAs<KvDbMaterial>(materials->getAt(L"Brick"));
  const Items items = ValueList::of(brick);
  itemOf(items, L"AcDbMaterial", 1)->setString(L"Global");
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(brick, items); }), eUnknownState); // as for setName
  itemOf(items, L"AcDbMaterial", 1)->setString(L"Stone");
  EXPECT_EQ(ValueList::give(brick, items), eOk);
  EXPECT_EQ(brick->name(), L"Stone");
  // The dictionary entry moves along with the name of the material and still leads to the same
  // object.
  EXPECT_EQ(materials->getAt(L"Stone"), brick->objectId());
}

TEST_F(ValueListNames, ChangeEntriesLikeTheFunctionsOfADictionary) {
  const KvDbDictionaryPtr root = openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId()),
                          notes = KvDbDictionary::createObject();
  root->setAt(L"NOTES", notes);
  const auto newNote = [&] { return drawing->addKvDbObject(KvDbXrecord::createObject()); };
  const KvDbObjectId a = newNote(), b = newNote(), c = newNote(), sheet = layoutOf(L"Layout1");
  // Replaces the entries of a dictionary's list and keeps its other items. Keys and ids are
  // appended in pairs, 3 before 350. An entry that is not passed in is thereby missing from the
  // list, which counts as removing it.
  const auto give = [&](KvDbDictionary* to, const std::vector<std::pair<KvString, KvDbObjectId>>& entries) {
    Items items = ValueList::of(to);
    std::erase_if(items, [](const auto& item) { return item->restype() == 3 || item->restype() == 350; });
    for (const auto& [name, id] : entries) {
      items.push_back(KvResBuf::newRb(3, name));
      items.push_back(KvResBuf::newRb(350));
      items.back()->setObjectId(id);
    }
    return errorCodeOf([&] { EXPECT_EQ(ValueList::give(to, items, drawing), eOk); });
  };
  EXPECT_EQ(give(notes, {{L"a", a}, {L"b", b}, {L"*", c}}), eOk);
  // The two notes swap keys in one go. Taken one entry after the other, b would for a moment stand
  // under two keys, which is refused below, so the list has to be judged as a whole.
  EXPECT_EQ(give(notes, {{L"a", b}, {L"b", a}, {L"*A1", c}}), eOk);
  EXPECT_EQ(notes->getAt(L"a"), b);
  EXPECT_EQ(notes->getAt(L"*A1"), c);
  // The swap must not cost a note its owner or the reactor that links it to the dictionary.
  EXPECT_EQ(a->ownerId(), notes->objectId());
  EXPECT_TRUE(openAs(a)->hasPersistentReactor(notes->objectId()));

  const DrawingImage before(drawing);
  // Each list begins with a valid entry, so the refusal must come before anything is changed. "A"
  // clashes with "a" because case is ignored, b may not stand under two keys, and the last two
  // objects already belong elsewhere.
  const struct {
    KvString name;
    KvDbObjectId id;
    KvResult result;
  } kRefused[] = {
      {L"A", newNote(), eDuplicateKey},        {L"again", b, eDuplicateKey}, {L"", a, eEmptyName},
      {L"new", KvDbObjectId(), eNullObjectId}, {L"new", sheet, eWrongOwner}, {L"new", root->objectId(), eWrongOwner}};
  for (const auto& [name, id, result] : kRefused)
    EXPECT_EQ(give(notes, {{L"a", b}, {name, id}}), result) << name.toUtf8();
  // A dictionary outside the drawing cannot take b either, as b still belongs to the notes.
  EXPECT_EQ(give(KvDbDictionaryPtr(KvDbDictionary::createObject()), {{L"a", b}}), eWrongOwner);
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));

  const KvDbDictionaryPtr layouts = openAs<KvDbDictionary>(drawing->getLayoutDictionaryId(false));
  // Two layouts swap their keys, and their own names have to follow.
  EXPECT_EQ(give(layouts, {{L"Model", layoutOf(L"Model")}, {L"Layout2", sheet}, {L"Layout1", layoutOf(L"Layout2")}}),
            eOk);
  EXPECT_EQ(openAs<KvDbLayout>(sheet)->getLayoutName(), L"Layout2");
  // Before this, key "a" held b and key "b" held a. Key "b" now gets a new note, so a is replaced
  // and erased. Key "a" is merely missing, which removes the entry but leaves b in existence.
  EXPECT_EQ(give(notes, {{L"b", newNote()}}), eOk);
  EXPECT_TRUE(a.isErased()); // replaced
  EXPECT_FALSE(b.isErased());
  expectSound();
}
