// Copying objects whose name is already in use.
#include "TestCopies.h"

#include "DbViewportTable.h"
#include "DbScale.h"
#include "DbAnnotationScale.h"
#include "DbTextStyleTableRecord.h"
#include "Scales/DbDrawingScales.h"

namespace {

enum Kind { kLayer, kBlock, kEntry, kScale };
struct NameCase {
  Kind kind;
  KvDb::DuplicateRecordCloning rule;
  const KvChar* arriving; // name of the copied object, which has the value 1
  // The destination already contains A=2 and $0$A=3; ">" marks the object that replaces references to the original.
  const char* outcome;
};

// Fixture for one case: homeIn, add and describe hide whether the named objects are layers,
// blocks, dictionary entries or scales, so that the test body is the same for the four kinds.
class TakenNames : public Copies, public testing::WithParamInterface<NameCase> {
protected:
  static KvDbObjectId homeIn(KvDbDatabase* drawing) {
    if (GetParam().kind == kLayer) return drawing->getLayerTableId();
    if (GetParam().kind == kBlock) return drawing->getBlockTableId();
    if (GetParam().kind == kScale) return drawing->getScaleListDictionaryId(true);
    const KvDbDictionaryPtr root = openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId());
    return root->has(L"HOME") ? root->getAt(L"HOME") : root->setAt(L"HOME", KvDbDictionary::createObject());
  }
  static KvDbObjectId add(KvDbDatabase* drawing, const KvChar* name, KvInt16 value) {
    if (GetParam().kind == kLayer) return addLayer(drawing, name, value);
    if (GetParam().kind == kBlock) return addLine(addBlock(drawing, name), value)->ownerId();
    // The dictionary key depends on the parity of the value, not on the name: an arriving scale of
    // value 1 gets K1, the key that $0$A=3 has in the destination, so equal keys meet under
    // different names.
    if (GetParam().kind == kScale)
      return kvdbAppendScale(drawing, L"K" + KvString().format(L"%d", value % 2), {name, 1, double(value)});
    const KvDbXrecordPtr record = KvDbXrecord::createObject();
    EXPECT_EQ(record->setFromRbChain(KvResBuf::newRb(70, value)), eOk);
    return openAs<KvDbDictionary>(homeIn(drawing))->setAt(name, record);
  }
  static std::pair<KvString, double> describe(const KvDbObjectId& id) {
    if (GetParam().kind == kLayer)
      return {KvDbSymUtil::getSymbolName(id), look<KvDbLayerTableRecord>(id)->colorIndex()};
    if (GetParam().kind == kBlock)
      return {KvDbSymUtil::getSymbolName(id), linesOf(id).empty() ? 0 : linesOf(id).back()};
    if (GetParam().kind == kScale) return {look<KvDbScale>(id)->scaleName(), look<KvDbScale>(id)->drawingUnits()};
    return {look<KvDbDictionary>(id->ownerId())->nameAt(id), look<KvDbXrecord>(id)->rbChain()->getInt16()};
  }
  // Lists the destination's objects in the order of their table or dictionary, such as "A=2 $0$A=3
  // >B=1". Names without a capital A or B, like layer 0, are left out, and the mark goes to the
  // object with the given id.
  std::string outcome(const KvDbObjectId& pointedTo) {
    Ids ids;
    if (const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(look(homeIn(database))); !table.isNull())
      for (const KvDbObjectId& id : table->ids()) ids.push_back(id);
    else
      for (const auto it = look<KvDbDictionary>(homeIn(database))->newIterator(); !it->done(); it->next())
        ids.push_back(it->objectId());
    std::string text;
    for (const KvDbObjectId& id : ids)
      if (const auto [name, value] = describe(id); name.findOneOf(L"AB") >= 0)
        text += (text.empty() ? "" : " ") + std::string(id == pointedTo ? ">" : "") + name.toUtf8() + "=" +
                std::to_string(int(value));
    return text;
  }
};

TEST_P(TakenNames, areSettledByTheRule) {
  const KvDbObjectId user = addKnot(model(), 0), knot = addKnot(sourceModel(), 0);
  // A user in the destination before the copy: whatever happens to the arriving object, its link
  // must still lead to something named A at the end.
  openAs<Knot>(user)->link(KvDb::kHardPointerRef, add(database, L"A", 2));
  add(database, L"$0$A", 3);
  // A(4) is the exception among the arriving objects: it has the value 2, like A in the
  // destination, and is expected to become that scale. In a name of one character, index 1 is the
  // terminating null.
  const bool isTwin = GetParam().kind == kScale && GetParam().arriving[1] == L'(';
  openAs<Knot>(knot)->link(KvDb::kHardPointerRef, add(source, GetParam().arriving, isTwin ? 2 : 1));
  expectUndoableCopy([&] { source->wblockCloneObjects({knot}, model(), *idMap, GetParam().rule); });
  // The copy is looked up while the source still exists, because the original's id belongs to that
  // drawing; the checks then run on the destination alone.
  const KvDbObjectId copy = copyOf(knot);
  source.release();
  EXPECT_TRUE(isSelfContained(database));
  EXPECT_EQ(outcome(look<Knot>(copy)->links[0].id), GetParam().outcome);
  EXPECT_EQ(describe(look<Knot>(user)->links[0].id).first, L"A");
}

// Mangling takes the first free number: $0$A exists, so A becomes $1$A, while B becomes $0$B, with
// a leading star kept in front. The plain rule strips such a prefix, or one that ends in a bar,
// and then uses an existing object of that name. Entries of a dictionary are not mangled; A leads
// to the existing one. A scale whose name is taken by another ratio gets a suffix instead, as in
// A_1.
INSTANTIATE_TEST_SUITE_P(Rules, TakenNames,
                         testing::Values(NameCase{kLayer, KvDb::kDrcIgnore, L"a", ">A=2 $0$A=3"},
                                         NameCase{kLayer, KvDb::kDrcIgnore, L"B", "A=2 $0$A=3 >B=1"},
                                         NameCase{kLayer, KvDb::kDrcReplace, L"A", ">A=1 $0$A=3"},
                                         NameCase{kLayer, KvDb::kDrcMangleName, L"A", "A=2 $0$A=3 >$1$A=1"},
                                         NameCase{kLayer, KvDb::kDrcMangleName, L"B", "A=2 $0$A=3 >$0$B=1"},
                                         NameCase{kLayer, KvDb::kDrcMangleName, L"*B", "A=2 $0$A=3 >*$0$B=1"},
                                         NameCase{kLayer, KvDb::kDrcPlainName, L"$7$A", ">A=2 $0$A=3"},
                                         NameCase{kLayer, KvDb::kDrcPlainName, L"*$7$B", "A=2 $0$A=3 >*B=1"},
                                         NameCase{kLayer, KvDb::kDrcPlainName, L"Site|B", "A=2 $0$A=3 >B=1"},
                                         NameCase{kBlock, KvDb::kDrcIgnore, L"A", ">A=2 $0$A=3"},
                                         NameCase{kBlock, KvDb::kDrcReplace, L"A", ">A=1 $0$A=3"},
                                         NameCase{kBlock, KvDb::kDrcMangleName, L"A", "A=2 $0$A=3 >$1$A=1"},
                                         NameCase{kBlock, KvDb::kDrcPlainName, L"$7$A", ">A=2 $0$A=3"},
                                         NameCase{kEntry, KvDb::kDrcIgnore, L"A", ">A=2 $0$A=3"},
                                         NameCase{kEntry, KvDb::kDrcIgnore, L"B", "A=2 $0$A=3 >B=1"},
                                         NameCase{kEntry, KvDb::kDrcReplace, L"A", ">A=1 $0$A=3"},
                                         NameCase{kEntry, KvDb::kDrcMangleName, L"A", ">A=2 $0$A=3"},
                                         NameCase{kEntry, KvDb::kDrcPlainName, L"*", "A=2 $0$A=3 >*A1=1"},
                                         NameCase{kScale, KvDb::kDrcIgnore, L"A", "A=2 $0$A=3 >A_1=1"},
                                         NameCase{kScale, KvDb::kDrcReplace, L"A(4)", ">A=2 $0$A=3"},
                                         NameCase{kScale, KvDb::kDrcMangleName, L"B_XREF", "A=2 $0$A=3 >B=1"}));

} // namespace

TEST_F(Copies, renamingEndsWhereNoNameHelps) {
  Ids shapes;
  for (KvDbDatabase* drawing : {source.get(), database.get()}) {
    const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::createObject();
    style->setName(L"Shapes");
    style->setIsShapeFile(true);
    style->setFileName(L"ltypeshp.shx");
    shapes.push_back(openAs<KvDbSymbolTable>(drawing->getTextStyleTableId())->add(style));
    drawing->newRegApp(L"NOTES");
  }
  const KvDbObjectId app = KvDbSymUtil::getRegAppId(L"NOTES", source);
  // Mangling must not make a second shape file style or registered application under a new name;
  // both originals have to be mapped to the records that the destination already has.
  source->wblockCloneObjects({shapes[0], app}, database->getTextStyleTableId(), *idMap, KvDb::kDrcMangleName);
  EXPECT_EQ(copyOf(shapes[0]), shapes[1]);
  EXPECT_EQ(copyOf(app), KvDbSymUtil::getRegAppId(L"NOTES", database));

  const KvDbObjectId layer = addLayer(database, L"Lost", 1);
  // A layer can't be owned by the text style table, so it gets no copy, but a warning, and the
  // drawing stays consistent.
  database->deepCloneObjects({layer}, database->getTextStyleTableId(), *idMap);
  EXPECT_TRUE(copyOf(layer).isNull());
  EXPECT_EQ(services.warnings.size(), 1u);
  EXPECT_TRUE(isSelfContained(database));
}

TEST_F(Copies, tilesOfAConfigurationKeepOneName) {
  KvDbObjectIdArray tiles;
  for (int i = 0; i < 2; ++i) {
    const KvDbViewportTableRecordPtr tile = KvDbViewportTableRecord::createObject();
    tile->setName(L"Two");
    tiles.append(openAs<KvDbSymbolTable>(source->getViewportTableId())->add(tile));
  }
  // Records that share a name form one configuration, so the second tile must get $0$Two like the
  // first, not the next free number.
  source->wblockCloneObjects(tiles, database->getViewportTableId(), *idMap, KvDb::kDrcMangleName);
  for (const KvDbObjectId& tile : tiles) EXPECT_EQ(KvDbSymUtil::getSymbolName(copyOf(tile)), L"$0$Two");
}

TEST_F(Copies, whatNamesAnEntityOfABlockFindsTheOneInItsPlace) {
  const KvDbObjectId theirs = addBlock(source, L"Door"), ours = addBlock(database, L"Door"), old = addLine(ours, 1);
  const KvDbObjectId knot = addKnot(sourceModel(), 0), reference = addReference(model(), ours);
  openAs<Knot>(knot)->link(KvDb::kSoftPointerRef, addLine(theirs, 2));
  source->wblockCloneObjects({knot, addReference(sourceModel(), theirs)}, model(), *idMap, KvDb::kDrcIgnore);
  EXPECT_EQ(look<Knot>(copyOf(knot))->links[0].id, old);

  EXPECT_EQ(openAs(reference)->createXrecord(L"Chosen")->setFromRbChain(KvResBuf::newRb(330, old)), eOk);
  // Read anew on each call, since the copies below put another entity in the block.
  const auto chosen = [&] { return openAs(reference)->createXrecord(L"Chosen")->rbChain()->getObjectId(database); };
  expectUndoableCopy(
      [&] { source->wblockCloneObjects({theirs}, database->getBlockTableId(), *idMap, KvDb::kDrcReplace); });
  EXPECT_TRUE(old.isErased());
  EXPECT_EQ(Ids{chosen()}, entitiesOf(ours));
  expectUndoableCopy([&] { EXPECT_EQ(database->insert(L"Door", L"Door", source), ours); });
  EXPECT_EQ(Ids{chosen()}, entitiesOf(ours));
  // The reference made at the start and the copy of the source's one still lead to the same block
  // after its contents were replaced twice.
  EXPECT_EQ(usersOf(ours).size(), 2u);
}
