// Files of other programs can contain text styles, dimension styles and blocks without a name.
#include "ApLongTransactions.h"
#include "DbDimStyleTable.h"
#include "DbIdMapping.h"
#include "DbText.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "TestXrefs.h"

namespace {

// Builds drawings whose block and text styles have lost their names, then loads, binds, inserts,
// edits and converts them. Without names the records are told apart by their fonts: addStyle()
// stores the font as the style's file name, and fontsIn() lists the fonts of the texts in the
// order of the entities. A text that was given a wrong style therefore shows up as a wrong or
// repeated font.
struct NamelessRecords : TestXrefs {
  // Sets the key name in the implementation object directly and not through setName() of the
  // record. The id remains valid, so callers can go on using it after the name is gone.
  static void dropName(const KvDbObjectId& id) {
    implOf<KvDbSymbolTableRecordImpl>(openAs<KvDbSymbolTableRecord>(id))->setKeyName(KvString());
  }
  // The result depends on the handle alone, so it matters whose id is passed. After loading, the
  // handle is the one that the record has in the xref's own drawing; after binding, it is that of
  // the record in the host drawing.
  static std::string generated(const KvDbObjectId& id) {
    return "$AUDIT_GENERATED_(" + id.getHandle().ascii().toUtf8() + ")";
  }
  static KvDbObjectId addStyle(KvDbDatabase* drawing, const KvString& font) {
    const auto style = add<KvDbTextStyleTableRecord>(drawing->getTextStyleTableId(), font);
    style->setFileName(font);
    return style->objectId();
  }
  static void addText(const KvDbObjectId& block, const KvDbObjectId& style) {
    const KvDbTextPtr text = KvDbText::createObject();
    openAs<KvDbBlockTableRecord>(block)->appendKvDbEntity(text);
    text->setTextStyle(style);
  }
  // Shows a block with a text in each font. Neither the block nor the text styles have a name.
  KvDbDatabasePtr newNotes(std::initializer_list<const KvChar*> fonts) {
    const KvDbDatabasePtr notes = services.createDatabase();
    notes->getKvDbObjectId(KvDbHandle(0x1234567), true); // the handles become as long as in large drawings
    const KvDbObjectId block = addRecord<KvDbBlockTableRecord>(notes->getBlockTableId(), L"Notes");
    for (const KvChar* font : fonts) {
      const KvDbObjectId style = addStyle(notes, font);
      addText(block, style);
      // Each style loses its name only after its text refers to it by id. After the loop, two or
      // more records of the same table share the empty name, so a lookup by name can no longer
      // tell them apart.
      dropName(style);
    }
    insert(block);
    dropName(block);
    return notes;
  }
  // Follows block references recursively, so a model space that only has a reference to a block
  // with two texts gives, for example, "romans gothic ". Entities of other types add nothing. Each
  // font is followed by a space, also the last one.
  static std::string fontsIn(const KvDbObjectId& block) {
    std::string fonts;
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(block, KvDb::kForRead)->entities())
      if (const KvDbTextPtr text = KvDbText::cast(entity); !text.isNull())
        fonts += openAs<KvDbTextStyleTableRecord>(text->textStyle(), KvDb::kForRead)->fileName().toUtf8() + " ";
      else if (const KvDbBlockReferencePtr insert = KvDbBlockReference::cast(entity); !insert.isNull())
        fonts += fontsIn(insert->blockTableRecord());
    return fonts;
  }
};

} // namespace

TEST_F(NamelessRecords, ofXrefsAreNamedByTheirHandles) {
  const KvDbDatabasePtr site = newNotes({L"romans", L"gothic"});
  const KvDbObjectId arrow = addRecord<KvDbBlockTableRecord>(site->getBlockTableId(), L"*D"),
                     dims = addRecord<KvDbDimStyleTableRecord>(site->getDimStyleTableId(), L"Dims");
  openAs<KvDbDimStyleTableRecord>(dims)->setDimblk(arrow);
  dropName(dims);
  // The expected names are "Site|Standard" and one for each of the two nameless styles, made from
  // their handles. They must be collected here, while the ids of the original drawing are at hand.
  Names loaded{"Site|Standard"};
  for (const KvDbSymbolTableRecordPtr style : openAs<KvDbSymbolTable>(site->getTextStyleTableId())->records())
    if (style->getName().isEmpty()) loaded.insert("Site|" + generated(style->objectId()));
  write("Site", site);
  const KvDbObjectId xref = attachAndLoad("Site"), styles = database->getTextStyleTableId();
  EXPECT_EQ(services.warnings.size(), 3u);
  EXPECT_EQ(namesIn(styles), loaded);
  EXPECT_EQ(namesIn(database->getDimStyleTableId()), (Names{"Site|Standard", "Site|" + generated(dims)}));
  // The generated names have to be the same at every load, otherwise a reload would leave the host
  // drawing with different records.
  const std::string before = picture();
  reload("Site");
  EXPECT_EQ(picture(), before);
  expectSound(database);

  for (const bool asInserted : {false, true}) {
    const std::string prefix = asInserted ? "" : "Site$0$";
    Names bound;
    // The names in "loaded" contain the handles of the file. Looking them up gives the ids in the
    // host drawing, whose handles the bound names are expected to contain. "Site|Standard" is left
    // out because it has a real name.
    for (const std::string& name : loaded)
      if (const KvDbObjectId id = openAs<KvDbSymbolTable>(styles)->getAt(wide(name)); name != "Site|Standard")
        bound.insert(prefix + generated(id));
    // With the prefix, the xref's Standard becomes a record of its own. Without it, Standard
    // coincides with the style of the host drawing and adds no name.
    if (!asInserted) bound.insert("Site$0$Standard");
    expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site"), asInserted), eOk); }});
    EXPECT_EQ(namesIn(styles), bound);
    EXPECT_EQ(fontsIn(xref), "romans gothic ");
    for (const KvDbSymbolTableRecordPtr each : openAs<KvDbSymbolTable>(database->getBlockTableId())->records())
      EXPECT_LT(each->getName().find(L'|'), 0) << each->getName().toUtf8(); // "*D|REF2" has become "*D2"
    expectSound(database);
    // Takes the binding back, because the next pass looks up the loaded names again and binds the
    // same xref in the other way.
    database->undo();
  }
}

TEST_F(NamelessRecords, keepTheirFontsWhateverTheHostDrawingHas) {
  const KvDbDatabasePtr east = newNotes({L"romans", L"gothic"}), west = newNotes({L"italic", L"script"});
  KvDbObjectId first;
  for (const KvDbSymbolTableRecordPtr style : openAs<KvDbSymbolTable>(east->getTextStyleTableId())->records())
    if (style->getName().isEmpty() && first.isNull()) first = style->objectId();
  const KvDbObjectId rival = addStyle(east, L"monotxt"); // after an edit in place, it can have the name of the copy
  // East now has a style that already bears the name which would be generated for its first
  // nameless style. The two must stay separate: "romans" belongs to the nameless one and "monotxt"
  // to the rival.
  openAs<KvDbTextStyleTableRecord>(rival)->setName(wide(generated(first)));
  // This text is in the model space after the reference to the nameless block, which is why
  // "monotxt " comes last in the expected fonts.
  addText(east->getModelSpaceId(), rival);
  const std::pair<std::string, std::string> fonts[] = {{"East", "romans gothic monotxt "}, {"West", "italic script "}};
  write("East", east);
  write("West", west);
  for (const bool hasShapeFile : {false, true}) {
    // Both host drawings have a nameless record of their own in the text style table: first a
    // style with the font "simplex", then a shape file. Neither may be mistaken for a nameless
    // style of the xrefs.
    database = hasShapeFile ? services.createDatabase() : newNotes({L"simplex"});
    database->setFilename(pathOf("plan"));
    if (hasShapeFile) {
      const KvDbTextStyleTableRecordPtr shapes = KvDbTextStyleTableRecord::createObject();
      shapes->setIsShapeFile(true);
      shapes->setFileName(L"signs.shx");
      openAs<KvDbSymbolTable>(database->getTextStyleTableId())->add(shapes);
    }
    for (const auto& [name, expected] : fonts) {
      EXPECT_EQ(fontsIn(attachAndLoad(name)), expected);
      const KvDbDatabasePtr read = services.readFile(pathOf(name));
      EXPECT_EQ(fontsIn(database->insert(wide(name + " inserted"), read)), expected);
    }
    for (const auto& [name, expected] : fonts) {
      // The flag also chooses the kind of binding: the first host drawing binds with prefixes, the
      // second one as if the xrefs were inserted.
      EXPECT_EQ(KvDbXRefMan::bind(block(name), hasShapeFile), eOk);
      EXPECT_EQ(fontsIn(block(name)->objectId()), expected);
    }
  }
}

TEST_F(NamelessRecords, areTheSameAfterAnEditInPlace) {
  write("Site", newNotes({L"romans", L"gothic"}));
  const KvDbDatabasePtr site(openAs<KvDbBlockTableRecord>(attachAndLoad("Site"))->xrefDatabase());
  // The first entity in the model space of the xref is the reference to the nameless block, so
  // this is what gets checked out.
  KvDbObjectIdArray edited{openAs<KvDbBlockTableRecord>(site->getModelSpaceId())->newIterator()->objectId()};
  const KvDbObjectId model = database->getModelSpaceId(),
                     reference = openAs<KvDbBlockTableRecord>(model)->newIterator()->objectId();
  const std::string before = picture();
  expectStepsUndone({[&] {
    KvDbObjectId edit;
    const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
    EXPECT_EQ(kvapLongTransactionManager()->checkOut(edit, edited, model, *refused, reference), eOk);
    EXPECT_EQ(kvapLongTransactionManager()->checkIn(edit, *refused), eOk);
  }});
  EXPECT_EQ(picture(), before);
  // From here on the ids in the xref's drawing lead to its own records again. This shows that the
  // edit has not left a generated name in them: the block still has the empty name.
  site->restoreOriginalXrefSymbols();
  const KvDbBlockReferencePtr notes = edited[0].openObject();
  EXPECT_EQ(KvDbSymUtil::getSymbolName(notes->blockTableRecord()), L"");
  EXPECT_EQ(fontsIn(site->getModelSpaceId()), "romans gothic ");
}

TEST_F(NamelessRecords, getNewNamesInDxfFiles) {
  database = throughFile(newNotes({L"romans", L"gothic"}), {KvDb::kDwg});
  database->insert(L"Copy", throughFile(database, {KvDb::kDxf})); // has records with the names that these would get
  insert(block("Copy")->objectId());
  // The first two fonts come from the original reference and the last two from the inserted copy.
  // If a new name met an equal one of the copy, texts could end up with each other's style and the
  // order would differ.
  for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC32})
    EXPECT_EQ(fontsIn(throughFile(database, {KvDb::kDxf, version})->getModelSpaceId()), "romans gothic romans gothic ");
}
