// Links, overrides, previews and application records, from valid and from damaged files.
#include "Damage.h"
#include "DbAppInfo.h"
#include "DbBlockTableRecord.h"
#include "DimVarDefs.h"
#include "DbIO/Dwg/DwgSums.h"
#include "DbLine.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvDbHyperlink.h"
#include "DbSymUtl.h"
#include "DbTextStyleTableRecord.h"
#include "Files.h"
#include "Gi/KvGiRasterImage.h"
#include "KvThumbnailImage.h"
#include "Objects/DbObjectImpl.h"
#include "DimensionInfo.h"
#include "TestDrawing.h"
#include "XData/XDataBase.h"
#include <algorithm>

namespace {

using namespace std::string_view_literals;
// The sv suffix is needed because the text begins with zero bytes: a view made from a plain
// literal would end at the first of them and be empty.
constexpr std::string_view kTellingNumbers = "\0\0\1\2\3\4\5\x08\x10\x18\x28\x46\x47\x7F\x80\xFF"sv;

// The one line in model space carries both hyperlinks and dimension overrides, so linksOf and
// overridesOf can read the same object in the original drawing and in a drawing read back from a
// file.
class InFiles : public TestDrawing {
protected:
  InFiles() {
    const KvDbLinePtr line = KvDbLine::createObject();
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
    kvdbSetDimasz(line, 0.1);
    kvdbSetDimtad(line, 2);
    kvdbSetDimlwd(line, KvDb::LineWeight(-3));
    kvdbSetDimpost(line, L"<> \u03A9");
    kvdbSetDimtxsty(line, addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"SMALL"));
    const KvDbEntityHyperlinkPEPtr links = KvRxObjectPtr(line);
    const KvDbHyperlinkCollectionPtr all = links->getHyperlinks(line);
    all->addTail(L"a^b.pdf", L"", L"page 3");
    all->addTail(L"\u5C4B", L"Roof");
    all->addTail(L"bare", L"");
    // The flag is set on the second link alone, so an exchange of links or a lost flag shows up as
    // a difference in the text of linksOf.
    all->item(1)->setFlags(1);
    // The links were added to a collection, and the line gets them only by this call.
    links->setHyperlinks(line, all);
  }

  // Takes the first entity of model space, which is enough as the constructor adds just one. It
  // goes by position and not by id, so it also works for a drawing read from a file.
  static KvDbObjectPtr lineOf(const KvDbDatabase* drawing) {
    return openAs(openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->newIterator()->objectId());
  }
  // Joins name, description, sub-location and flags with bars and ends each link with a space. The
  // third link, which has a name only, becomes "bare|||0 ".
  static KvString linksOf(const KvDbObjectPtr& object) {
    const KvDbHyperlinkCollectionPtr all = KvDbEntityHyperlinkPEPtr(object)->getHyperlinks(object);
    KvString text;
    for (int i = 0; i < all->count(); ++i) {
      const KvDbHyperlink* link = all->item(i);
      text += link->name() + L"|" + link->description() + L"|" + link->subLocation();
      text += KvString().format(L"|%d ", link->flags());
    }
    return text;
  }
  // The format %.17g prints enough digits to tell any two doubles apart, so 0.1 appears as
  // 0.10000000000000001 and a value that lost its last bits in a file would not match.
  static KvString overridesOf(const KvDbObject* object) {
    return KvString().format(L"%.17g %d %d ", kvdbGetDimasz({}, object), kvdbGetDimtad({}, object),
                             kvdbGetDimlwd({}, object)) +
           kvdbGetDimpost({}, object) + L" " + KvDbSymUtil::getSymbolName(kvdbGetDimtxsty({}, object));
  }
  static std::string textOf(const KvBinaryData& bytes) { return {bytes.begin(), bytes.end()}; }
  // The counterpart of textOf. The damaging works on strings while the drawing classes take binary
  // data, so the tests convert back and forth.
  static KvBinaryData bytesOf(const std::string& text) {
    KvBinaryData bytes;
    bytes.resize(static_cast<KvUInt32>(text.size()));
    std::copy(text.begin(), text.end(), bytes.begin());
    return bytes;
  }

  // The seed is constant and a new fixture is made for each test, so the same damage comes in each
  // run and a failing round can be repeated by its number.
  std::mt19937 random{1};
};

TEST_F(InFiles, linksAndOverridesComeBackFromEveryVersion) {
  std::vector<KvDbWriteOptions> files;
  for (const KvDb::DwgVersion version : kDxfVersions) {
    files.push_back({KvDb::kDxf, version});
    // DXF is written in all the listed versions, DWG in all of them but these two.
    if (version != KvDb::vAC12 && version != KvDb::vAC21) files.push_back({KvDb::kDwg, version});
  }
  for (const KvDbWriteOptions& options : files) {
    SCOPED_TRACE(testing::Message() << "type " << options.type << ", version " << options.version);
    const KvDbDatabasePtr back = throughFile(database, options);
    EXPECT_EQ(linksOf(lineOf(back)), L"a^b.pdf||page 3|0 \u5C4B|Roof||1 bare|||0 ");
    const KvString style = options.version == KvDb::vAC12 ? L"" : L"SMALL"; // in this version, records have no handles
    EXPECT_EQ(overridesOf(lineOf(back)), L"0.10000000000000001 2 -3 <> \u03A9 " + style);
  }
}

// When a DWG file is read, the bytes of extended data are not checked and keep the format of the file's version.
TEST_F(InFiles, damagedLinksAndOverridesAreReadOrRefused) {
  // The loop below then meets both forms of the bytes: those made in memory and those kept from
  // the older file.
  const KvDbDatabasePtr old = throughFile(database, {KvDb::kDwg, KvDb::vAC15});
  for (KvDbDatabase* drawing : {database.get(), old.get()}) {
    drawing->disableUndoRecording(true);
    const KvDbObjectPtr line = lineOf(drawing);
    // This is a copy, from which each round starts again. Otherwise the damage would pile up, and
    // soon no round would get past the first bytes.
    const KvDbXData sound = *implOf<KvDbObjectImpl>(line)->xDataBytes();
    for (int i = 0; i < damageRounds(300); ++i) {
      // The assignment puts the sound bytes back and yields the line's own data, so the changes
      // made through this reference reach the object and not a copy.
      KvDbXData& data = *implOf<KvDbObjectImpl>(line)->xDataBytes() = sound;
      // Even rounds damage the links, odd rounds the overrides, while the other entry stays sound.
      const KvChar* app = i % 2 ? L"ACAD" : L"PE_URL";
      KvDbXData::Item item;
      ASSERT_TRUE(data.find(app, item));
      // These bytes must outlive the call of setNextItem, as the item only points to them. The
      // size is set anew along with the pointer, so the two agree whatever the damage did to the
      // length.
      const KvBinaryData bytes = bytesOf(damaged({item.data, item.data + item.size}, random, kTellingNumbers));
      item.data = bytes.getPtr();
      item.size = bytes.size();
      // The entry is written back at the place where the same application was found, so the search
      // has to come before the change.
      KvUInt32 place = data.find(app);
      data.setNextItem(place, item, drawing);

      // Reading and auditing may succeed or end with an error, and both are accepted here. What
      // the test asks is that they come back at all.
      KvDbAuditInfo audit;
      audit.setFixErrors(true);
      (void)errorCodeOf([&] { linksOf(line); });
      (void)errorCodeOf([&] { overridesOf(line); });
      (void)errorCodeOf([&] { KvDimensionInfo::auditDimOverrides(&audit, line->objectId()); });
      // Refusing to change damaged overrides is allowed, but a change reported as done must be
      // readable: after eOk, the value has to be 4.
      if (errorCodeOf([&] { kvdbSetDimasz(line, 4); }) != eOk) continue;
      ASSERT_EQ(kvdbGetDimasz({}, line), 4) << i;
    }
  }
  asserted("Invalid Execution."); // for values of another type
}

TEST_F(InFiles, damagedPreviewsAreReadOrRefused) {
  // A PNG has 8 bytes of signature and then chunks of length, type, data and checksum, which take
  // 12 bytes besides the data. A first chunk with 13 bytes of data starts at 8, has its checksum
  // at 29 and is followed by the next chunk at 33.
  const auto correctChecksums = [](std::string png) { // corrects the checksums, as reading ends at a wrong one
    // The cast to an unsigned byte comes first, as a char above 127 may be negative and would fill
    // the upper bits of the length with ones.
    const auto byte = [&](size_t at) { return static_cast<size_t>(static_cast<KvUInt8>(png[at])); };
    for (size_t at = 8, length; at + 12 <= png.size(); at += length + 12) {
      length = byte(at + 2) << 8 | byte(at + 3);
      // A damaged length may lead past the end. The walk stops there, before the checksum is
      // calculated or written outside the string.
      if (at + length + 12 > png.size()) break;
      // The sum covers the type and the data but not the length, hence the start at 4 and the 4
      // extra bytes.
      const KvUInt32 sum = kvDwgCrc32({reinterpret_cast<const KvUInt8*>(&png[at + 4]), length + 4});
      // The checksum is stored with its highest byte first, so the shifts run 24, 16, 8, 0.
      for (size_t i = 0; i < 4; ++i) png[at + 8 + length + i] = static_cast<char>(sum >> (24 - 8 * i));
    }
    return png;
  };
  // Counts the conversions that succeed. Without the check at the end, the test would also pass if
  // every image were refused.
  int read = 0;
  for (const KvUInt32 depth : {1, 4, 8, 24, 32}) {
    KvThumbnailImage sound;
    ASSERT_TRUE(sound.setRasterImage(KvGiRasterImageDesc::createObject(5, 3, depth).get()) && sound.convBmpToPng());
    database->setThumbnailBitmap(sound.bmp.getPtr(), sound.bmp.size());
    const std::string file =
        fileOf(database, {depth == 4 ? KvDb::kDxf : KvDb::kDwg, depth == 1 ? KvDb::vAC15 : KvDb::vAC32, true});
    // In DXF the damage falls on the section with the preview, in DWG on the first 600 bytes of
    // the file.
    const size_t start = depth == 4 ? file.find("THUMBNAILIMAGE") : 0, length = 600;
    for (int i = 0; i < damageRounds(100); ++i) {
      KvThumbnailImage image;
      // Only a copy of the first 48 bytes is damaged, and the whole sound bitmap follows it, so a
      // changed header that claims more data still finds bytes behind it.
      image.bmp = bytesOf(damaged(textOf(sound.bmp).substr(0, 48), random, kTellingNumbers) + textOf(sound.bmp));
      read += image.convBmpToPng();
      image.png = bytesOf(correctChecksums(damaged(textOf(sound.png), random, kTellingNumbers)));
      read += image.convPngToBmp();
      // Rounds 0, 20, 40 and so on also send a damaged preview through the reading of a whole
      // file.
      if (i % 20) continue;
      // Both replace and substr cut the length off at the end of the string, so a file with fewer
      // than 600 bytes from the start is handled too.
      const std::string broken =
          std::string(file).replace(start, length, damaged(file.substr(start, length), random, kTellingNumbers));
      (void)errorCodeOf([&] { kvDbGetPreviewBitmap(streamOf(broken).get(), &image); });
      // The image may hold anything after the failed or successful read. This call is outside
      // errorCodeOf, so an exception from it fails the test.
      image.getRasterImage();
    }
  }
  EXPECT_GT(read, 0);
}

TEST_F(InFiles, damagedRecordsOfApplicationsAreReadOrRefused) {
  // The texts hold character references, entities and a CDATA section, so that the damage also
  // hits the parts of XML that need decoding.
  const std::string texts[] = {KvDbAppInfo(nullptr).productXml.toUtf8() + "&#x41;&amp;",
                               "<prop_set><prop id='2'><string>a &lt; b</string></prop>"
                               "<prop id='10'><datetime><![CDATA[now]]></datetime></prop></prop_set>"};
  int answers = 0;
  for (int i = 0; i < damageRounds(300); ++i) {
    // As the bytes contain zeros, the string is built from a view of known length.
    std::string bytes("\2\0\0\0\0\0\2\0\0\0"sv);
    // The number picks the text and, repeated 16 times, also serves as the GUID of its record.
    for (char guid = 0; guid < 2; ++guid) {
      const std::string text = damaged(texts[size_t(guid)], random, "<>&#;=\"'\\x");
      bytes.append(16, guid);
      // The length counts the closing zero and is stored in two bytes, the low one first: 299
      // characters give 300, stored as 2C 01.
      for (const int shift : {0, 8}) bytes += char((text.size() + 1) >> shift);
      // Each character becomes two bytes with a zero as the high one, which is right for UTF-16 as
      // long as the texts are ASCII.
      for (const char ch : text + '\0') bytes += {ch, '\0'};
    }
    KvDbAppInfoDataStructure block;
    // In even rounds only the XML is damaged and the block around it stays sound, so the damage
    // gets as far as the records. Odd rounds damage the block as well.
    const auto stream = streamOf(i % 2 ? damaged(bytes, random, kTellingNumbers) : bytes);
    stream->rewind();
    (void)errorCodeOf([&] { block.read(stream.get()); });
    KvString value;
    // Goes through whatever the block holds, even if reading it ended with an error halfway.
    for (const auto& [guid, text] : block.texts) {
      const KvDbAppInfoRecord record(guid, text);
      answers += record.productName(value) + record.registryLocaleId(value) + record.propertyString2(value) +
                 record.propertyDateTime10(value);
    }
  }
  EXPECT_GT(answers, 0);
}

} // namespace
