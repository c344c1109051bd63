/*
 * Checks text style records from several sides: round trips through DWG and DXF, the typeface kept
 * in extended data, the search for font files, the text size shared with the drawing, naming rules
 * and the shapes of a shape file. The fixture builds records and flattens each into one line of
 * text, so two styles are compared by comparing strings. Most tests work on the drawing and the
 * styles table that the base fixture supplies. A style must be added to that table before tests
 * can address it by id, while the round trips also work with loose records.
 */
#include "DwgTestFiler.h"
#include "DxfTape.h"
#include "DbXData.h"
#include "Gi/KvGiTextStyleTraits.h"
#include "ResBuf.h"
#include "Styles/DbTextStyleTableRecordImpl.h"
#include "TestStyles.h"
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace {

using Impl = KvDbTextStyleTableRecordImpl;

// Helpers return smart pointers to records that belong to no drawing yet; a test that needs an id
// passes them to styles()->add().
class TextStyles : public StylesTest {
protected:
  static KvDbTextStyleTableRecordPtr newStyle(const KvChar* name) {
    const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::createObject();
    style->setName(name);
    return style;
  }
  // Sets no name: what tells these records apart is their file, as
  // loadShapeFilesByFileAndNotByName shows.
  static KvDbTextStyleTableRecordPtr newShapeFile(const KvChar* fileName) {
    const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::createObject();
    style->setIsShapeFile(true);
    style->setFileName(fileName);
    return style;
  }
  static KvDbTextStyleTableRecordPtr open(const KvDbObjectId& id) { return openAs<KvDbTextStyleTableRecord>(id); }
  // Order of the text: name, typeface, bold and italic, charset, pitch, font file, big font file,
  // text size, prior size, width factor, slant, then four digits for vertical, backwards, upside
  // down and shape file. An empty field leaves two spaces in a row, so a lost value still shifts
  // the text and is noticed.
  static std::string describe(const KvDbTextStyleTableRecord* style) {
    KvString typeface;
    bool bold, italic;
    int charset, pitch;
    style->font(typeface, bold, italic, charset, pitch);
    std::ostringstream text;
    text << style->getName().toUtf8() << " " << typeface.toUtf8() << " " << bold << italic << " " << charset << " "
         << pitch << " " << style->fileName().toUtf8() << " " << style->bigFontFileName().toUtf8() << " "
         << style->textSize() << " " << style->priorSize() << " " << style->xScale() << " " << style->obliquingAngle()
         << " " << style->isVertical() << style->isBackwards() << style->isUpsideDown() << style->isShapeFile();
    return text.str();
  }
  // No two of its numbers are equal, so a reader that swaps two fields changes the description.
  // Charset 0x80 and pitch 0x22 appear there as 128 and 34.
  static KvDbTextStyleTableRecordPtr newNotes() {
    const KvDbTextStyleTableRecordPtr notes = newStyle(L"Notes");
    notes->setFont(L"Some Sans", true, false, 0x80, 0x22);
    notes->setBigFontFileName(L"big.shx");
    notes->setTextSize(3);
    notes->setPriorSize(4);
    notes->setXScale(0.75);
    notes->setObliquingAngle(0.25);
    notes->setIsVertical(true);
    notes->setIsBackwards(true);
    notes->setIsUpsideDown(true);
    return notes;
  }
};

} // namespace

TEST_F(TextStyles, comeBackFromEveryForm) {
  const KvDbTextStyleTableRecordPtr notes = newNotes();
  const std::string expected = describe(notes);
  // Pins the source itself first. Otherwise a setter that does nothing would go unnoticed, since
  // source and copy would be equally empty.
  EXPECT_EQ(expected, "Notes Some Sans 10 128 34  big.shx 3 4 0.75 0.25 1110");
  for (const KvDbFiler::FilerType type : {KvDbFiler::kFileFiler, KvDbFiler::kCopyFiler})
    for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18, KvDb::vAC32}) {
      const KvDbTextStyleTableRecordPtr copy = KvDbTextStyleTableRecord::createObject();
      // The typeface lives in this extended data, so a file copy without it would lose font name,
      // bold, charset and pitch. For the copy filer nothing is handed over here: it has to bring
      // the typeface along by itself.
      if (type == KvDbFiler::kFileFiler) copy->setXData(notes->xData(L"ACAD")); // in files, it precedes the fields
      DwgTestFiler(database, type, version).copy(notes, copy);
      EXPECT_EQ(describe(copy), expected);
    }
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    DxfTape dxf(database);
    dxf.tape.version = version;
    notes->dxfOutFields(&dxf);
    // Written after the fields, as the typeface is not among them. The same object then serves as
    // the source for dxfIn().
    kvdbDxfOutXData(&dxf, notes);
    const KvDbTextStyleTableRecordPtr copy = KvDbTextStyleTableRecord::createObject();
    EXPECT_EQ(copy->dxfIn(&dxf), eOk);
    EXPECT_EQ(describe(copy), expected);
  }
  DxfTape old(database);
  old.tape.version = KvDb::vAC12;
  // Here no extended data follows, so the typeface and all that belongs to it come back empty or
  // zero, while sizes, big font and the three flags survive.
  notes->dxfOutFields_R12(&old);
  const KvDbTextStyleTableRecordPtr copy = KvDbTextStyleTableRecord::createObject();
  EXPECT_EQ(copy->dxfIn(&old), eOk);
  EXPECT_EQ(describe(copy), "Notes  00 0 0  big.shx 3 4 0.75 0.25 1110");
}

TEST_F(TextStyles, keepTheirTypefaceInExtendedData) {
  const KvDbTextStyleTableRecordPtr style = newStyle(L"A");
  style->setFont(L"Some Sans", false, true, 0, 0);
  const KvResBufPtr data = style->xData(L"ACAD");
  // The first item of the chain names the application, the second holds the typeface, the third
  // packs the rest into one integer. With bold off and charset and pitch zero, only the bit for
  // italic remains: 0x1000000.
  EXPECT_EQ(data->next()->getString(), L"Some Sans");
  EXPECT_EQ(data->next()->next()->getInt32(), 0x1000000);
  // An empty typeface removes the data altogether instead of storing an empty string.
  style->setFont(L"", false, false, 0, 0);
  EXPECT_FALSE(style->hasXData(L"ACAD"));
  // The way back: setting the raw data is enough to change the font, without a call of setFont().
  // The 14 characters compared end right after the digits for bold and italic.
  style->setXData(data);
  EXPECT_EQ(describe(style).substr(0, 14), "A Some Sans 01");
}

TEST_F(TextStyles, findTheFileOfAnInstalledTypeface) {
  const KvDbTextStyleTableRecordPtr style = open(database->getTextStyleStandardId());
  // Needs the DejaVu fonts on the machine. The first case shows that the search ignores case, the
  // last that the beginning of a family name is no match: it yields an empty file name.
  const struct {
    const KvChar *typeface, *file;
    bool isBold;
  } cases[] = {{L"dejavu sans", L"DejaVuSans.ttf", false}, // not a condensed or light one
               {L"DejaVu Sans", L"DejaVuSans-Bold.ttf", true},
               {L"DejaVu Sans Mono", L"DejaVuSansMono.ttf", false},
               {L"DejaVu", L"", false}};
  for (const auto& c : cases) {
    style->setFont(c.typeface, c.isBold, false, 0, 0);
    EXPECT_EQ(style->fileName(), c.file);
    // A font is loaded exactly if a file was found: for an empty expected name the comparison with
    // 0 is true, and the loaded font must be null.
    EXPECT_EQ(giTextStyleFromDb(style).loadedFont().isNull(), *c.file == 0) << KvString(c.typeface).toUtf8();
  }
}

TEST_F(TextStyles, haveFlagsOfTheirOwn) {
  const KvDbTextStyleTableRecordPtr style = newStyle(L"A");
  Impl* impl = implOf<Impl>(style);
  // 0x45 is 0x40 + 0x05. The base record keeps 0x40 only, and the rest is held by the style as its
  // shape file and vertical flags; flags() of the style joins both again.
  impl->setFlags(0x45);
  EXPECT_TRUE(style->isShapeFile() && style->isVertical());
  EXPECT_EQ(impl->KvDbSymbolTableRecordImpl::flags(), 0x40);
  EXPECT_EQ(impl->flags(), 0x45);
  EXPECT_EQ(errorCodeOf([&] { style->setPriorSize(0); }), eInvalidInput);
}

TEST_F(TextStyles, changeTheirPriorSizeWithTheTextSize) {
  const KvDbObjectId standard = database->getTextStyleStandardId();
  database->setTEXTSTYLE(standard);
  // Setting the drawing's text size also writes it into the current style as prior size.
  database->setTEXTSIZE(3.5);
  EXPECT_EQ(open(standard)->priorSize(), 3.5);
  const KvDbObjectId notes = styles()->add(newNotes());
  EXPECT_EQ(open(notes)->priorSize(), 3.5) << "a new style begins with the current height";
  // add() has replaced the 4 from newNotes() by 3.5, so it is set once more to give the two styles
  // different heights.
  open(notes)->setPriorSize(4);

  // A snapshot of everything the coupling touches: whether Notes is current, the drawing's text
  // size, and the prior sizes of both styles.
  const auto state = [&] {
    return std::vector<double>{database->getTEXTSTYLE() == notes ? 1.0 : 0, database->getTEXTSIZE(),
                               open(standard)->priorSize(), open(notes)->priorSize()};
  };
  std::vector<std::vector<double>> states = {state()};
  // Opens an undo record before each change, so that each undo leads back by exactly one entry of
  // states.
  const auto step = [&](auto change) {
    database->startUndoRecord();
    change();
    states.push_back(state());
  };
  step([&] { open(standard)->setPriorSize(7); });
  step([&] { database->setTEXTSTYLE(notes); });
  // Making Notes current has brought its prior size 4 into the drawing, while the style left
  // behind keeps its 7.
  EXPECT_EQ(states.back(), (std::vector<double>{1, 4, 7, 4}));
  step([&] { database->setTEXTSIZE(5); });
  // A new text size reaches the current style only: Notes goes from 4 to 5, the other stays at 7.
  EXPECT_EQ(states.back(), (std::vector<double>{1, 5, 7, 5}));
  expectUndoneAndRedone(states, state);
}

TEST_F(TextStyles, areNamedBySettingsOfTheDrawing) {
  const KvDbObjectId style = database->getTextStyleStandardId(), linetype = database->getLinetypeByBlockId();
  database->setTEXTSTYLE(style);
  database->setCELTYPE(linetype);
  database->setDimtxsty(style);
  // The dimension text style may be null, unlike the current text style, which refuses null below.
  database->setDimtxsty(KvDbObjectId());
  // Three kinds of wrong id: null, a record of another class, and the table instead of one of its
  // records.
  for (const KvDbObjectId& wrong : {KvDbObjectId(), linetype, database->getTextStyleTableId()})
    EXPECT_EQ(errorCodeOf([&] { database->setTEXTSTYLE(wrong); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { database->setCELTYPE(style); }), eInvalidInput);
  asserted("Invalid Execution."); // asserts only once in a process
  const KvDbObjectId notes = styles()->add(newNotes());
  database->setTEXTSTYLE(notes);
  // Notes is refused as the current style. The standard style is refused too, although it is no
  // longer current.
  EXPECT_EQ(open(notes)->erase(), eCannotBeErased);
  EXPECT_EQ(open(style)->erase(), eCannotBeErased);
}

TEST_F(TextStyles, loadShapeFilesByFileAndNotByName) {
  // File names are compared with regard to case, so these are two records, whereas names of text
  // styles ignore it: STANDARD below is a duplicate.
  const KvDbObjectId first = styles()->add(newShapeFile(L"a.shx")), second = styles()->add(newShapeFile(L"A.SHX"));
  EXPECT_NE(first, second);
  // Caught by hand because the error also carries the id of the record in the way, which
  // errorCodeOf() would drop.
  try {
    styles()->add(newShapeFile(L"a.shx"));
    FAIL();
  } catch (const KvError_DuplicateRecordName& error) {
    EXPECT_EQ(error.existingRecordId(), first);
  }
  EXPECT_EQ(errorCodeOf([&] { styles()->add(newStyle(L"STANDARD")); }), eDuplicateRecordName);
  // A shape file accepts names that would not do for a text style, even an empty one, and stays
  // erasable.
  for (const KvChar* name : {L"*any:", L""}) open(second)->setName(name);
  EXPECT_EQ(open(second)->erase(), eOk);
  EXPECT_EQ(openAs<KvDbTextStyleTable>(database->getTextStyleTableId())->getAt(L"standard"),
            database->getTextStyleStandardId());
  // A table outside a drawing takes no records.
  EXPECT_EQ(errorCodeOf([&] { KvDbTextStyleTable::createObject()->add(newShapeFile(L"b.shx")); }), eNoDatabase);
}

TEST_F(TextStyles, areHandedToTheGraphicsSystem) {
  // Keeps its own copy of the style, so it can be examined after setAttributes() has returned.
  struct Taker : KvStaticRxObject<KvGiTextStyleTraits> {
    void setTextStyle(const KvGiTextStyle& style) override { taken = style; }
    KvGiTextStyle taken;
  } taker;
  const KvDbObjectId notes = styles()->add(newNotes());
  open(notes)->setAttributes(&taker);
  EXPECT_EQ(taker.taken.styleName(), L"Notes");
  EXPECT_TRUE(taker.taken.textSize() == 3 && taker.taken.xScale() == 0.75 && taker.taken.isVertical());
  EXPECT_EQ(giTextStyleFromDb(notes).styleName(), L"Notes");
  // The id of a layer yields a style with an empty name instead of an error.
  EXPECT_EQ(giTextStyleFromDb(database->getLayerZeroId()).styleName(), L"");
}

TEST_F(TextStyles, nameTheFilesTheyNeed) {
  // The extension .shx is added unless the name already ends in a known font extension: .b is
  // none, so a.b becomes a.b.shx. An empty name stays empty.
  const struct {
    const KvChar *name, *needed;
  } cases[] = {{L"romans", L"romans.shx"},
               {L"romans.shx", L"romans.shx"},
               {L"txt.ttf", L"txt.ttf"},
               {L"a.b", L"a.b.shx"},
               {L"", L""}};
  for (const auto& expected : cases) {
    KvGiTextStyle style;
    style.setFileName(expected.name);
    style.setBigFontFileName(expected.name);
    EXPECT_EQ(style.neededFontFile(database), expected.needed);
    EXPECT_EQ(style.neededBigFontFile(), expected.needed);
    // With a typeface set, the plain file name is returned as it stands, without an added
    // extension: romans and not romans.shx.
    style.setFont(L"Some Sans", false, false, 0, 0);
    EXPECT_EQ(style.neededFontFile(database), expected.name) << "the host knows no file of the typeface";
  }
}

TEST_F(TextStyles, knowTheShapesOfTheirFile) {
  // Two bytes, the low one first: 300 is 0x012C and becomes 2C 01.
  const auto number = [](int value) { return std::string{static_cast<char>(value), static_cast<char>(value >> 8)}; };
  // The lengths are given because the texts contain zero bytes, at which a plain conversion would
  // stop. Each entry is a name with its closing zero, followed by data.
  const std::string box("BOX\0\1\2\0", 7), track("TRACK1\0\0", 8), unnamed("\0\0", 2);
  // After the signature come the lowest number, the highest, and the count 3, then a pair of
  // number and length for each shape: 1 with 7 bytes, 300 with 8, 2 with 2. The entries follow in
  // the same order, so a changed text above needs its length changed here.
  const std::string whole = "Any shapes 1.0\r\n\x1A" + number(1) + number(300) + number(3) + number(1) + number(7) +
                            number(300) + number(8) + number(2) + number(2) + box + track + unnamed;
  // The process id keeps test runs at the same time from overwriting each other's file.
  const std::string path =
      (std::filesystem::temp_directory_path() / ("kv_shapes" + std::to_string(getpid()) + ".shx")).string();
  const KvDbObjectId style = styles()->add(newShapeFile(KvString::fromUtf8(path)));
  const auto write = [&](const std::string& content) {
    // The temporary stream is closed at the end of this statement, so the content is on disk
    // before the style loads it.
    std::ofstream(path, std::ios::binary) << content;
    open(style)->setFileName(KvString::fromUtf8(path)); // loads the file again
  };
  write(whole);
  EXPECT_EQ(Impl::shapeIndexByName(style, L"track1"), 300);
  EXPECT_EQ(Impl::shapeNameByIndex(style, 1), L"BOX");
  // 0 means not found. Shape 2 has an empty name, yet a search for an empty name must not find it.
  EXPECT_EQ(Impl::shapeIndexByName(style, L""), 0);
  EXPECT_EQ(Impl::shapeNameByIndex(style, 7), L"");
  EXPECT_EQ(Impl::shapeIndexByName(database->getTextStyleStandardId(), L"BOX"), 0);
  // Cuts the file at every length, down to a loss of only the last byte. BOX must be gone each
  // time, even where its own entry is complete: a damaged file yields no shapes, and none remain
  // from the load before.
  for (size_t length = 0; length < whole.size(); ++length) {
    write(whole.substr(0, length));
    EXPECT_EQ(Impl::shapeIndexByName(style, L"BOX"), 0) << length;
  }
  std::filesystem::remove(path);
}

TEST_F(StylesTest, aTypefaceIsFoundInExtendedDataBehindTheFields) {
  const auto style = openAs<KvDbTextStyleTableRecord>(database->getTextStyleStandardId());
  style->setFont(L"Some Face", true, false, 0, 34);
  DwgTestFiler file(database, KvDbFiler::kFileFiler);
  file.openW(&file.bytes);
  style->dwgOutFields(&file);
  // Written behind the fields, so the reader meets the typeface only after the style's own data.
  file.writeXData(style);
  file.close();
  file.openR(&file.bytes);
  const KvDbTextStyleTableRecordPtr read = KvDbTextStyleTableRecord::createObject();
  // Added before reading, so that the record already belongs to the drawing when dwgIn() fills it.
  database->addKvDbObject(read);
  EXPECT_EQ(read->dwgIn(&file), eOk);
  KvString typeface;
  bool bold, italic;
  int charset, pitch;
  read->font(typeface, bold, italic, charset, pitch);
  EXPECT_TRUE(typeface == L"Some Face" && bold && pitch == 34);
}

TEST_F(StylesTest, aShapeFileDoesNotTakeTheNameOfATextStyle) {
  const auto newShapes = [](const KvChar* name, const KvChar* file) {
    const KvDbTextStyleTableRecordPtr shapes = KvDbTextStyleTableRecord::createObject();
    shapes->setIsShapeFile(true);
    shapes->setName(name);
    shapes->setFileName(file);
    return shapes;
  };
  EXPECT_THROW(styles()->add(newShapes(L"STANDARD", L"a.shx")), KvError_DuplicateRecordName);
  // Two shape files may share a name; only a clash with a text style is refused.
  const KvDbTextStyleTableRecordPtr first = newShapes(L"Signs", L"a.shx"), second = newShapes(L"Signs", L"b.shx");
  styles()->add(first);
  styles()->add(second);
  EXPECT_THROW(first->setName(L"standard"), KvError_DuplicateRecordName);
  // As a text style, the first would claim the name Signs, which the second still bears.
  EXPECT_THROW(first->setIsShapeFile(false), KvError_DuplicateRecordName);
  database->startUndoRecord();
  EXPECT_EQ(second->erase(), eOk);
  first->setIsShapeFile(false);
  // Bringing the second back would put a shape file beside a text style of the same name, so the
  // check applies to restoring as well as to adding.
  EXPECT_EQ(second->erase(false), eDuplicateRecordName);
}
