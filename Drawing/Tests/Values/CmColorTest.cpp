// Colours: setting them, their names, and all forms in which they are written.
#include "CmColor.h"
#include "DbDatabase.h"
#include "DbDxfLoader.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvColorBook.h"
#include "KvRxDictionary.h"
#include "Loader.h"
#include "RecordingFilers.h"
#include "KvTestHost.h"
#include <limits>

namespace {

using CmColor = KvTestHost;

KvCmColor byIndex(KvUInt16 index) {
  KvCmColor color;
  color.setColorIndex(index);
  return color;
}
// The names are set even when they are empty, so the result equals a colour whose names were
// cleared by a read, as readsOnlyItsOwnGroups expects.
KvCmColor byColor(KvUInt8 r, KvUInt8 g, KvUInt8 b, const KvChar* name = L"", const KvChar* book = L"") {
  KvCmColor color;
  color.setRGB(r, g, b);
  color.setNames(name, book);
  return color;
}
// Takes the raw 32-bit word, with the method in its top byte, and so reaches states that byIndex()
// cannot. setColorIndex(256) gives BYLAYER, while 0xC3000100 keeps the number 256 under the top
// byte of an indexed colour.
KvCmColor ofWord(KvUInt32 word) {
  KvCmColor color;
  color.setColor(word);
  return color;
}
// The version on the tape decides which form a colour is written in. The tests write to a filer
// and then read from the same one, so both directions work with the same version.
template<class Filer> KvSmartPtr<Filer> newFiler(KvDb::DwgVersion version = KvDb::kDHL_CURRENT) {
  KvSmartPtr<Filer> filer = KvRxObjectImpl<Filer>::createObject();
  filer->tape.version = version;
  return filer;
}

// The components make 0x0102FA = 66298, the number behind 420 in the DXF form below. With 0xC2 as
// top byte the same word is -1040121094 as a signed integer. In old files index 5 takes its place.
const KvCmColor kBlueOfBook = byColor(1, 2, 250, L"Blue", L"B");
// Components and names both differ from those in the tables, so a field that a read forgets to set
// or clear shows up in the comparison.
const KvCmColor kStale = byColor(9, 9, 9, L"old name", L"old book"); // the value before reading

} // namespace

TEST_F(CmColor, saysHowItIsGiven) {
  const struct {
    KvCmColor color;
    const KvChar* display;
    const char* is; // layer, block, colour, aci, foreground, none
    // Indexed colours answer with the component of their palette entry, 255 for index 1 and 128
    // for index 8. BYLAYER, BYBLOCK and None answer 0.
    int red;
  } cases[] = {
      {KvCmColor(), L"BYLAYER", "l", 0},
      {KvCmColor(KvCmEntityColor::kByBlock), L"BYBLOCK", "b", 0},
      {byColor(10, 20, 30), L"10,20,30", "c", 10},
      {byColor(10, 20, 30, L"Blue"), L"Blue", "c", 10},
      {byIndex(1), L"red", "a", 255},
      {byIndex(7), L"white", "af", 255},
      {byIndex(8), L"8", "a", 128},
      {byIndex(0), L"BYBLOCK", "b", 0},
      {byIndex(256), L"BYLAYER", "l", 0},
      {byIndex(257), L"None", "n", 0},
      {ofWord(0xC3000100), L"256", "la", 0}, // as in some files
      {ofWord(0xC5000000), L"white", "f", 0},
      {ofWord(0), L"", "", 0},
  };
  for (const auto& c : cases) {
    // The letters are added in a fixed order, so a colour that says yes to two questions shows
    // both: index 7 gives "af", and the word 0xC3000100 gives "la" because it is BYLAYER and
    // indexed at once.
    std::string is;
    if (c.color.isByLayer()) is += 'l';
    if (c.color.isByBlock()) is += 'b';
    if (c.color.isByColor()) is += 'c';
    if (c.color.isByACI()) is += 'a';
    if (c.color.isForeground()) is += 'f';
    if (c.color.isNone()) is += 'n';
    EXPECT_EQ(is, c.is) << &c - cases;
    EXPECT_EQ(c.color.colorNameForDisplay(), c.display) << &c - cases;
    EXPECT_EQ(c.color.red(), c.red) << &c - cases;
  }
  // A single component can be changed while the colour is given by its components. Once an index
  // is set, setRed() throws and must leave the index as it was.
  KvCmColor color = byColor(10, 20, 30);
  color.setGreen(40);
  EXPECT_EQ(color, byColor(10, 40, 30));
  color.setColorIndex(1);
  EXPECT_EQ(errorCodeOf([&] { color.setRed(1); }), eNotImplemented);
  EXPECT_EQ(color, byIndex(1));
  // Names count in the comparison, and so does their case.
  EXPECT_FALSE(byColor(1, 2, 3, L"Blue") == byColor(1, 2, 3, L"BLUE"));
  // Copying through the base class must bring the names along, since the comparison would see
  // their loss.
  const KvCmColorBase& base = kBlueOfBook;
  EXPECT_EQ(KvCmColor(base), kBlueOfBook);
}

// A key is the book, a '$' and the name, with UNNAMED in place of an empty book. It is split at
// the first '$', so BOOK$A$B gives the book BOOK and the name A$B; a '$' in a name therefore
// survives.
TEST_F(CmColor, namesAndDictionaryKeysAreInverse) {
  const struct {
    const KvChar *name, *book, *key;
  } cases[] = {{L"Blue", L"", L"UNNAMED$Blue"}, {L"A$B", L"BOOK", L"BOOK$A$B"}, {L"", L"", L""}};
  for (const auto& c : cases) {
    KvCmColor color;
    EXPECT_TRUE(color.setNames(c.name, c.book));
    EXPECT_EQ(color.getDictionaryKey(), c.key);
    KvCmColor again;
    // The empty key is refused, yet the comparison below still holds, because both colours are
    // then without names.
    EXPECT_EQ(again.setNamesFromDictionaryKey(c.key), c.key[0] != 0);
    EXPECT_EQ(again, color) << c.key;
  }
  KvCmColor color = kBlueOfBook;
  // A key that cannot be split changes nothing. By contrast, the refused setNames() below, a book
  // without a colour name, also removes the names that were there.
  EXPECT_FALSE(color.setNamesFromDictionaryKey(L"no separator"));
  EXPECT_EQ(color, kBlueOfBook);
  EXPECT_FALSE(color.setNames(L"", L"Book"));
  EXPECT_FALSE(color.hasColorName() || color.hasBookName());
}

// Writes each colour in three forms and two versions and reads it back over kStale. In the newer
// DWG form come 0, the colour word and a number that is 3 when both names follow and 0 when none
// do. DXF adds 420 and 430 to the index only for true colours and their names.
TEST_F(CmColor, eachFormHoldsWhatItCanAndReadsBack) {
  const KvDb::DwgVersion old = KvDb::vAC15, current = KvDb::vAC18;
  const struct {
    KvCmColor color;
    // An xrecord has a closing group in any case: 430 with the names, or 291:0 without them. For
    // colours that are not true colours 420 holds -16777216, which is 0xFF000000, and the index in
    // 62 tells the value.
    const char *oldDwg, *dwg, *oldDxf, *dxf, *xrecord;
    KvUInt16 index; // the only value in an old file
  } cases[] = {
      {kBlueOfBook, "5", "0 -1040121094 3 Blue B", "62:5", "62:5 420:66298 430:B$Blue",
       "62:5 420:-1040121094 430:B$Blue", 5},
      {byColor(255, 0, 0), "1", "0 -1023475712 0", "62:1", "62:1 420:16711680", "62:1 420:-1023475712 291:0", 1},
      {byIndex(5), "5", "0 -1023410171 0", "62:5", "62:5", "62:5 420:-16777216 291:0", 5},
      {KvCmColor(), "256", "0 -1073741824 0", "62:256", "62:256", "62:256 420:-16777216 291:0", 256},
      {KvCmColor(KvCmEntityColor::kByBlock), "0", "0 -1056964608 0", "62:0", "62:0", "62:0 420:-16777216 291:0", 0},
      {KvCmColor(KvCmEntityColor::kNone), "257", "0 -939524096 0", "62:257", "62:257", "62:257 420:-16777216 291:0",
       257},
  };
  for (const auto& c : cases)
    for (KvDb::DwgVersion version : {old, current}) {
      // An old file brings back the index alone: red given as 255, 0, 0 returns as index 1, and
      // names are lost.
      const KvCmColor expected = version == old ? byIndex(c.index) : c.color;
      const auto dwg = newFiler<RecordingDwgFiler>(version);
      c.color.dwgOut(dwg);
      EXPECT_EQ(dwg->tape.text(), version == old ? c.oldDwg : c.dwg);
      KvCmColor color = kStale;
      color.dwgIn(dwg);
      EXPECT_EQ(color, expected) << c.dwg;

      const auto dxf = newFiler<RecordingDxfFiler>(version);
      c.color.dxfOut(dxf);
      EXPECT_EQ(dxf->tape.text(), version == old ? c.oldDxf : c.dxf);
      color = kStale;
      color.dxfIn(dxf);
      EXPECT_EQ(color, expected) << c.dxf;

      const auto xrecord = newFiler<RecordingDxfFiler>(version);
      c.color.dxfOutXRec(xrecord);
      // The xrecord form does not depend on the version, so even the old one returns the full
      // colour with its names.
      EXPECT_EQ(xrecord->tape.text(), c.xrecord);
      color = kStale;
      EXPECT_TRUE(color.dxfInXRec(xrecord));
      EXPECT_EQ(color, c.color) << c.xrecord;
    }
}

// The offset 10 is added to the group codes, so 62 is looked for as 72 and 420 as 430. Reading
// stops before the foreign group 8, which stays for the caller, and the stale names are gone
// although no name was read.
TEST_F(CmColor, readsOnlyItsOwnGroups) {
  auto dxf = newFiler<RecordingDxfFiler>();
  dxf->wrInt16(72, 3);
  dxf->wrInt32(430, static_cast<KvInt32>(0x11010203));
  dxf->wrString(8, L"layer");
  KvCmColor color = kStale;
  color.dxfIn(dxf, 10);
  EXPECT_EQ(color, byColor(1, 2, 3)) << "second colour of an object; a foreign top byte does not count";
  EXPECT_EQ(dxf->nextItem(), 8);

  // With no item, with 62 alone and with 62 and 420 the closing group is still absent. The read
  // must then fail without having touched the colour, so nothing may be stored before the last
  // group has arrived.
  for (int items = 0; items < 3; ++items) { // an xrecord that ends too early
    dxf = newFiler<RecordingDxfFiler>();
    if (items > 0) dxf->wrInt16(62, 5);
    if (items > 1) dxf->wrInt32(420, 5);
    color = kStale;
    EXPECT_FALSE(color.dxfInXRec(dxf));
    EXPECT_EQ(color, kStale);
  }
}

TEST_F(CmColor, aBadIndexBecomesByLayerAndIsReported) {
  AuditingLoader controller;
  // A trace function is a plain function pointer, so the lambda cannot capture; static storage
  // lets it reach the text.
  static std::wstring s_warnings;
  const KvTraceFunc previous = kvSetTraceFunc([](const KvChar* text) { s_warnings += text; });

  // The largest index with a meaning is 257, None. These are the first number above it, one
  // further off and a negative one.
  for (KvInt16 index : {300, 258, -1})
    for (bool audited : {false, true}) {
      const auto oldDwg = newFiler<RecordingDwgFiler>(KvDb::vAC15), dwg = newFiler<RecordingDwgFiler>();
      const auto dxf = newFiler<RecordingDxfFiler>();
      oldDwg->wrInt16(index);
      // The cast to 16 bits keeps the sign of -1 from spreading into the top byte: the word
      // becomes 0xC300FFFF and not 0xFFFFFFFF.
      ofWord(0xC3000000 | static_cast<KvUInt16>(index)).dwgOut(dwg);
      dxf->wrInt16(62, index);
      // With a controller on the tape a repair goes to the audit; without one it goes to the trace
      // function. The checks below demand exactly one of the two.
      if (audited) oldDwg->tape.controller = dwg->tape.controller = dxf->tape.controller = &controller;
      const std::wstring message = L"Colour index " + std::to_wstring(index);
      const auto reads = [&](const char* form, bool repaired, auto read) {
        s_warnings.clear();
        // The reports add up over all rounds, so the difference to this count is what one read has
        // added. ASSERT_EQ leaves the lambda when it is wrong, before back() is asked for a report
        // that may not exist.
        const size_t reports = controller.audit.reports().size();
        KvCmColor color = kStale;
        read(color);
        EXPECT_EQ(color.isByLayer(), repaired) << form << index;
        EXPECT_EQ(s_warnings.find(message) != std::wstring::npos, repaired && !audited) << form << index;
        ASSERT_EQ(controller.audit.reports().size() - reports, repaired && audited ? 1 : 0) << form << index;
        if (repaired && audited) {
          EXPECT_EQ(controller.audit.reports().back().value, message.c_str());
        }
      };
      reads("old DWG ", true, [&](KvCmColor& color) { color.dwgIn(oldDwg); });
      // the audit of the owner checks true colours itself
      reads("DWG ", !audited, [&](KvCmColor& color) { color.dwgIn(dwg); });
      reads("DXF ", true, [&](KvCmColor& color) { color.dxfIn(dxf); });
    }
  // Three indices, each repaired under audit in the old DWG and in the DXF form, make 6. The newer
  // DWG form adds none.
  EXPECT_EQ(controller.audit.numErrors(), 6);
  EXPECT_EQ(controller.audit.numFixes(), 6);

  s_warnings.clear();
  // fixColorIndex() changes its argument in place, here from 300 to 256, the index of BYLAYER.
  // Given an object, it puts the object's name before the message.
  KvInt16 index = 300;
  const KvDbDatabasePtr database = KvDbDatabase::createObject();
  fixColorIndex(index, newFiler<RecordingDwgFiler>(), database);
  EXPECT_EQ(index, 256);
  EXPECT_NE(s_warnings.find((kvDbGetObjectName(database) + L": Colour index 300").c_str()), std::wstring::npos);

  DxfLoader reader;
  reader.auditInfo = &controller.audit;
  // The id has a handle but no object behind it, so the report can name it only by the handle in
  // brackets.
  reader.beingRead = database->getKvDbObjectId(0x2F, true);
  const auto dxf = newFiler<RecordingDxfFiler>();
  dxf->wrInt16(62, 300);
  dxf->tape.controller = &reader;
  KvCmColor().dxfIn(dxf);
  EXPECT_EQ(controller.audit.reports().back().name, L"(2F)");
  // The trace function is global and would otherwise stay in place for the tests that follow.
  kvSetTraceFunc(previous);
}

TEST_F(CmColor, isFoundInColourBooks) {
  KvCmColor::ColorBooks books;
  auto* book = new KvColorBook::KvColorBookRGB8;
  // The empty first group must be passed over. Sky and SKY differ only in case: the search for
  // "sky" ignores case and answers with the first, 1, 2, 3.
  book->groups = {{}, {{L"Sky", KvCmEntityColor(1, 2, 3)}, {L"SKY", KvCmEntityColor(4, 5, 6)}}};
  books[L"Paints"] = book;
  KvCmColor color;
  EXPECT_EQ(KvCmColor::kvcmGetColorFromColorBookName(color, nullptr, L"Paints", L"Sky"), eInvalidInput);
  EXPECT_EQ(KvCmColor::kvcmGetColorFromColorBookName(color, &books, L"Paints", L""), eInvalidInput);
  EXPECT_EQ(KvCmColor::kvcmGetColorFromColorBookName(color, &books, L"Inks", L"Sky"), eKeyNotFound);
  EXPECT_EQ(KvCmColor::kvcmGetColorFromColorBookName(color, &books, L"Paints", L"Sea"), eColorNotFound);
  EXPECT_EQ(color, KvCmColor());
  EXPECT_EQ(KvCmColor::kvcmGetColorFromColorBookName(color, &books, L"PAINTS", L"sky"), eOk);
  // The colour gets the names as the caller wrote them, not as the book spells them.
  EXPECT_EQ(color, byColor(1, 2, 3, L"sky", L"PAINTS"));

  struct HostBooks : KvRxBooksMapServices {
    KvResult getColor(const KvString&, const KvString& name, KvUInt32& value) override {
      // The service answers with the bare components, without a method byte; the result must still
      // be a true colour.
      value = 0x010203;
      return name == L"Sky" ? eOk : eColorNotFound;
    }
  };
  EXPECT_EQ(KvCmColor::kvcmGetColorFromColorBookName(color, L"Paints", L"Sky"), eServiceNotFound);
  const KvRxObjectPtr service = KvRxObjectImpl<HostBooks>::createObject().get();
  kvrxServiceDictionary()->putAt(KvRxBooksMapServices::kServiceName, service);
  EXPECT_EQ(KvCmColor::kvcmGetColorFromColorBookName(color, L"Paints", L"Sky"), eOk);
  EXPECT_EQ(color, byColor(1, 2, 3, L"Sky", L"Paints"));
  EXPECT_EQ(KvCmColor::kvcmGetColorFromColorBookName(color, L"Paints", L"Sea"), eColorNotFound);
  // The dictionary is shared by the whole process, so the service is taken out again.
  kvrxServiceDictionary()->remove(KvRxBooksMapServices::kServiceName);
}

// Halves go away from zero, -2.5 to -3. The limits apply to the rounded number: 2147483647.4 still
// fits, 2147483647.6 does not. NaN has to be refused too, although it is neither below nor above
// any limit.
TEST(RoundToLong, takesTheNearestNumberOf32Bits) {
  const std::pair<double, int> cases[] = {
      {2.5, 3}, {-2.5, -3}, {-0.4, 0}, {-0.5, -1}, {2147483647.4, 2147483647}, {-2147483648.4, -2147483647 - 1}};
  for (const auto& [value, expected] : cases) EXPECT_EQ(KvRoundToLong(value), expected) << value;
  for (double value : {2147483647.6, -2147483648.6, 1e300, std::numeric_limits<double>::quiet_NaN()})
    EXPECT_EQ(errorCodeOf([=] { KvRoundToLong(value); }), eBadConversion) << value;
}
