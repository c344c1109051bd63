/*
 * Tests what a layout keeps when it is copied, filed, audited or read back, and how its preview
 * picture survives as a bitmap and as a PNG. LayoutFiling makes the first sheet current, gives it
 * four viewports and fills in its fields; its tests send that sheet through filers and whole
 * files, or rebuild its lists from data written straight into the implementation objects. The
 * other tests use the plain Layouts fixture and work mostly on KvThumbnailImage and the PNG
 * functions. Ids differ between drawings, so viewports of a drawing that was read are compared
 * through their handles.
 */
#include "Audits.h"
#include "DbVXTable.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Files.h"
#include "Gi/KvGiRasterImage.h"
#include "SaveAndLoad.h"
#include "Tables/DbDrawingTables.h"
#include "TestLayouts.h"
#include "Unchecked.h"
#include "Values/PngImage.h"

namespace {

KvGiRasterImagePtr pictureOf(KvUInt32 depth) {
  const auto image = KvGiRasterImageDesc::createObject(8, 5, depth);
  // The mask matters only for the last of 256 colors: 255 * 0x010203 is 0x10100FD and becomes
  // 0x0100FD.
  for (KvUInt32 i = 0; i < image->numColors(); ++i) image->setColor(i, i * 0x010203 & 0xFFFFFF);
  // A row of 8 pixels takes exactly depth bytes, so the inner loop fills whole rows. Byte i of row
  // y is 31 * y + 7 * i, cut to 8 bits.
  for (KvUInt32 y = 0; y < 5; ++y)
    for (KvUInt32 i = 0; i < depth; ++i) image->scanLine(y)[i] = static_cast<KvUInt8>(31 * y + 7 * i);
  return image.get();
}

KvBinaryData bytesOf(const std::string& text) {
  KvBinaryData bytes;
  for (const char each : text) bytes.append(static_cast<KvUInt8>(each));
  return bytes;
}

// The reference points into the layout's implementation, so the layout must outlive its use. A
// temporary from look() lives until the end of the full expression, which is enough for a
// comparison.
const KvBinaryData& bitmapOf(const KvDbLayout* layout) { return reading<KvDbLayoutImpl>(layout)->m_thumbnail.bmp; }

class LayoutFiling : public Layouts {
protected:
  LayoutFiling() {
    database->setCurrentLayout(first);
    // The sheet is current by now, so index 0 is its overall viewport; 1 to 3 are the added ones
    // in the order of their creation.
    viewports = {database->paperSpaceVportId(), addViewport(first), addViewport(first), addViewport(first)};
    const KvDbLayoutPtr sheet = edit(first);
    fillSetup(sheet);
    sheet->setActiveViewportId(viewports[2]);
    sheet->setINSBASE({1, 2, 3});
    sheet->setEXTMIN({4, 5, 6});
    sheet->setEXTMAX({7, 8, 9});
    sheet->setLIMCHECK(true);
    sheet->setPSLTSCALE(false);
    sheet->setAnnoAllVisible(true);
    KvUCSInfo& ucs = writing<KvDbLayoutImpl>(sheet)->ucs();
    ucs = ucs.withOrthographic(KvDb::kLeftView, database, KvUcsSpace::kPaper);
    // Set after the assignment above, which replaces the whole UCS and would drop an earlier
    // elevation.
    ucs.m_elevation = 10;
  }
  // A handle stays the same in a file while the id does not, so each id is looked up again by its
  // handle. The list is taken by value, and the caller's stays as it is.
  static Ids sameIn(KvDbDatabase* drawing, Ids ids) {
    for (KvDbObjectId& id : ids) id = drawing->getKvDbObjectId(id.getHandle());
    return ids;
  }
  Ids viewports;
};

TEST_F(LayoutFiling, aSheetComesBackFromEveryFilerAndVersion) {
  const KvDbLayoutPtr sheet = edit(first);
  for (const Way& way : kAllWays) EXPECT_TRUE(sameObjects(sheet, roundTrip(sheet, way))) << way;
  sheet->setPreviewImage(pictureOf(24));
  for (const Via via : {Via::kDwg, Via::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC14, KvDb::vAC15, KvDb::vAC18, KvDb::vAC32}) {
      const KvDbLayoutPtr loaded = saveAndLoad(roundTrip(sheet, {Via::kCopy}), {via, version});
      EXPECT_TRUE(sameObjects(sheet, loaded)) << Way{via, version};
      // The picture must arrive without leaving an extension dictionary behind, either on the
      // loaded layout or on the paper-space block of the source.
      EXPECT_TRUE(loaded->extensionDictionary().isNull());
      EXPECT_TRUE(openAs(database->getPaperSpaceId())->extensionDictionary().isNull());
    }
}

TEST_F(LayoutFiling, wholeFilesKeepThePictureAndTheOrderOfViewports) {
  edit(first)->setActiveViewportId(viewports[3]);
  edit(second)->setPreviewImage(pictureOf(8));
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
      const KvDbDatabasePtr read = throughFile(database, {type, version});
      const KvDbObjectId sheet = read->currentLayoutId();
      EXPECT_EQ(all(look(sheet)->getViewportArray()), sameIn(read, viewports));
      // DXF and the older DWG version bring back the full order of activation. The newer DWG only
      // brings the active viewport to the front, and the rest follow in the order of the block: 3,
      // 0, 1, 2.
      const bool hasRanks = type == KvDb::kDxf || version == KvDb::vAC15;
      const Ids stack = hasRanks ? stackOf(first) : Ids{viewports[3], viewports[0], viewports[1], viewports[2]};
      EXPECT_EQ(stackOf(sheet), sameIn(read, stack)) << type << " " << version;
      EXPECT_TRUE(bitmapOf(look(read->findLayoutNamed(L"Layout2"))) == bitmapOf(look(second)));
      // The sheet that was read must be tied to the paper-space variables of its own drawing, so a
      // new PLIMMAX shows up in its limits.
      read->setPLIMMAX({3, 4});
      EXPECT_EQ(look(sheet)->getLIMMAX(), KvGePoint2d(3, 4));
    }
  EXPECT_TRUE(look(second)->extensionDictionary().isNull());
}

TEST_F(LayoutFiling, viewportsOfDxfAreSortedByNumberAndRank) {
  // Positive numbers come first in ascending order, here 1 and 2 for viewports 0 and 3, and then
  // -1 and 0. By rank, viewport 3 with 1 precedes viewport 0 with 2.
  const KvInt16 numbers[] = {1, 0, -1, 2}, ranks[] = {2, 0, -1, 1};
  for (size_t i = 0; i < 4; ++i) {
    implOf<KvDbViewportImpl>(openAs<KvDbViewport>(viewports[i]))->m_dxfViewportNumber = numbers[i];
    implOf<KvDbViewportImpl>(openAs<KvDbViewport>(viewports[i]))->m_dxfStatusField = ranks[i];
  }
  openAs<KvDbViewport>(viewports[1])->setLocked();
  implOf<KvDbLayoutImpl>(look(first))->buildListsFromDXF();
  EXPECT_EQ(all(look(first)->getViewportArray()), (Ids{viewports[0], viewports[3], viewports[2], viewports[1]}));
  // the active one stays first
  EXPECT_EQ(stackOf(first), (Ids{viewports[2], viewports[3], viewports[0], viewports[1]}));
}

TEST_F(LayoutFiling, aRingInTheVxTableLeavesTheOrderOfTheBlock) {
  KvDbVXTable::updateVxTable(database);
  const auto head = openAs<KvDbVXTableRecord>(KvDbDrawingTables::of(database).currentVxRecordId);
  // Closes a ring of two records, head to previous and back to head. Following the links must
  // still end, and the stack falls back to the order of the block, without even the active
  // viewport in front.
  openAs<KvDbVXTableRecord>(head->prevActiveRecordId())->setPrevActiveRecordId(head->objectId());
  implOf<KvDbLayoutImpl>(look(first))->buildListsFromVXTAB();
  EXPECT_EQ(stackOf(first), viewports);
}

TEST_F(LayoutFiling, aVxTableThatNamesNoViewportOfTheSheetIsPassedOver) {
  KvDbVXTable::updateVxTable(database);
  const KvDbObjectId other = addViewport(second);
  for (const KvDbObjectId& foreign : {view, other}) {
    const auto record = openAs<KvDbVXTableRecord>(KvDbDrawingTables::of(database).currentVxRecordId);
    // Stored without the checks of the setter. One foreign id is no viewport at all, the other is
    // a viewport of the second sheet.
    storeUnchecked(record, [&](KvDbVXTableRecord& it) { it.setViewportEntityId(foreign); });
    implOf<KvDbLayoutImpl>(look(first))->buildListsFromVXTAB();
    EXPECT_EQ(all(look(first)->getViewportArray()), viewports);
  }
}

TEST_F(LayoutFiling, aNumberOfViewportsBeyondTheDataIsRefused) {
  // Turns the count of the four viewports into INT32_MAX on its way into the memory. The 4 has to
  // match the number of viewports the fixture makes, or nothing is altered.
  struct Liar : ways::MemoryFiler {
    using MemoryFiler::MemoryFiler;
    void wrInt32(KvInt32 value) override { MemoryFiler::wrInt32(value == 4 ? INT32_MAX : value); }
  } filer(database, KvDbFiler::kCopyFiler);
  look(first)->dwgOutFields(&filer);
  EXPECT_THROW((void)KvDbLayout::createObject()->dwgInFields(&filer), KvError);
}

TEST_F(LayoutFiling, theAuditMendsListsFlagAndBlockName) {
  expectAuditRepairs(first, 0);
  const KvDbObjectId own = addViewport(second);
  KvDbObjectIdArray listed;
  // Four things are put wrong for the four expected repairs: a viewport of the other sheet and an
  // id that is no viewport in the list, the model flag on a sheet, and the name of its block.
  for (const KvDbObjectId& id : {viewports[1], view, own}) listed.append(id);
  implOf<KvDbLayoutImpl>(look(second))->setLists(listed, own);
  edit(second)->setModelType(true);
  openAs<KvDbBlockTableRecord>(look(second)->getBlockTableRecordId())->setName(L"Sheet");
  expectAuditRepairs(second, 4);
  EXPECT_EQ(look(second)->overallVportId(), own);
}

// --- preview images

TEST_F(Layouts, aPictureIsTheSameAsBitmapAndAsPng) {
  for (const KvUInt32 depth : {1u, 4u, 8u, 24u}) {
    KvThumbnailImage thumbnail;
    ASSERT_TRUE(thumbnail.setRasterImage(pictureOf(depth)) && thumbnail.convBmpToPng());
    // With the bitmap taken out, the picture can come only from the PNG. The first byte of row 4
    // is 31 * 4 = 124 at each depth.
    const KvBinaryData bitmap = std::exchange(thumbnail.bmp, {});
    EXPECT_EQ(thumbnail.getRasterImage()->scanLine(4)[0], 124);
    unsigned long size;
    // Asking for the data builds the bitmap again from the PNG; setting data below drops the PNG.
    const void* data = thumbnail.getImageData(size);
    EXPECT_TRUE(thumbnail.bmp == bitmap) << depth;
    thumbnail.setImageData(data, size);
    EXPECT_TRUE(thumbnail.bmp == bitmap && !thumbnail.hasPng());
  }
}

TEST_F(Layouts, aPngOfAnotherProgramIsReadThroughAllItsFilters) {
  // 2 by 5 pixels with alpha. Each row has another filter, and the channels are 40 * y + 10 * x + 1, 2, 3.
  KvThumbnailImage thumbnail;
  constexpr char kPng[] =
      "\x89\x50\x4E\x47\x0D\x0A\x1A\x0A\x00\x00\x00\x0D\x49\x48\x44\x52\x00\x00\x00\x02\x00\x00\x00\x05\x08\x06"
      "\x00\x00\x00\x6F\xB3\x3D\x9C\x00\x00\x00\x2E\x49\x44\x41\x54\x78\xDA\x63\x60\x64\x62\xFE\xCF\xCD\xC3\xFB"
      "\x9F\x51\x53\x4B\xFB\x3F\x17\x17\x17\x03\x93\x86\x86\x06\x03\x08\x33\x07\x06\x06\x35\x48\x4A\x4A\x32\xB0"
      "\x80\x78\x20\x29\x00\xBC\x20\x07\x13\x97\x87\x54\xF0\x00\x00\x00\x00\x49\x45\x4E\x44\xAE\x42\x60\x82";
  thumbnail.png = bytesOf({kPng, sizeof kPng - 1});
  const KvGiRasterImagePtr image = thumbnail.getRasterImage();
  ASSERT_FALSE(image.isNull());
  // The raster keeps its lowest row first and each pixel as blue, green, red, without alpha. For y
  // = 1 and i = 4 this is the green of the second pixel: 40 + 10 + 2 = 52.
  for (int y = 0; y < 5; ++y)
    for (int i = 0; i < 6; ++i) EXPECT_EQ(image->scanLine(4 - y)[i], 40 * y + 10 * (i / 3) + 3 - i % 3);
}

TEST_F(Layouts, anInterlacedPngIsPutTogether) {
  KvThumbnailImage thumbnail; // 5 by 5 pixels in 16 grays, which are x + 3 * y; each row is filtered by the one above
  constexpr char kPng[] =
      "\x89\x50\x4E\x47\x0D\x0A\x1A\x0A\x00\x00\x00\x0D\x49\x48\x44\x52\x00\x00\x00\x05\x00\x00\x00\x05\x04\x00"
      "\x00\x00\x01\x1A\xF3\xA4\xAE\x00\x00\x00\x20\x49\x44\x41\x54\x78\xDA\x63\x62\x60\x72\x60\x3A\xC0\xA4\x00"
      "\xC4\x19\x0B\x98\x84\x99\xD2\x80\xD0\x24\xAC\x80\x29\x2D\x2D\x01\x00\x48\xD0\x06\x04\x45\xF4\x73\x61\x00"
      "\x00\x00\x00\x49\x45\x4E\x44\xAE\x42\x60\x82";
  thumbnail.png = bytesOf({kPng, sizeof kPng - 1});
  const KvGiRasterImagePtr image = thumbnail.getRasterImage();
  ASSERT_FALSE(image.isNull());
  // Two pixels share a byte, the even one in the upper half. The shift binds tighter than the
  // mask. For x = 3 and y = 4 the lower half of byte 1 holds 15; for x = 4 the value 16 wraps to
  // 0.
  for (int y = 0; y < 5; ++y)
    for (int x = 0; x < 5; ++x) EXPECT_EQ(image->scanLine(4 - y)[x / 2] >> (x % 2 ? 0 : 4) & 15, (x + 3 * y) % 16);
}

TEST_F(Layouts, aPngIsNeitherWrittenNorReadIfItsPixelsTakeTooMuchMemory) {
  // 8192 * 8193 bytes are one row more than 64 MiB.
  EXPECT_TRUE(kvEncodePng(*KvGiRasterImageDesc::createObject(8192, 8193, 8)).isEmpty());
  // 16384 pixels of 1 bit have the same bytes as 8192 pixels of 2 bits, which take a byte each in memory.
  KvBinaryData png = kvEncodePng(*KvGiRasterImageDesc::createObject(16384, 8193, 1));
  ASSERT_FALSE(kvDecodePng(png).isNull());
  constexpr char kHead[] = "\x00\x00\x20\x00\x00\x00\x20\x01\x02\x03\x00\x00\x00\xC4\x98\xF1\x6F";
  // Offset 16 is where the header data of a PNG begins, after 8 bytes of signature, 4 of length
  // and 4 of chunk type. The 17 bytes cover the 13 of the data and the 4 of the checksum.
  std::copy_n(kHead, sizeof kHead - 1, &png[16]);
  EXPECT_TRUE(kvDecodePng(png).isNull());
}

TEST_F(Layouts, damagedPicturesAreNoneOrAnotherPicture) {
  KvThumbnailImage sound;
  sound.setRasterImage(pictureOf(4));
  sound.convBmpToPng();
  for (KvBinaryData KvThumbnailImage::*form : {&KvThumbnailImage::bmp, &KvThumbnailImage::png})
    for (KvUInt32 i = 0; i < (sound.*form).size(); ++i) {
      // Each thumbnail gets just one of the two forms, so the other cannot stand in for the
      // damaged one.
      KvThumbnailImage cut, changed;
      (cut.*form = sound.*form).resize(i);
      EXPECT_TRUE(cut.getRasterImage().isNull()) << i;
      (changed.*form = sound.*form)[i] ^= 0xFF;
      const KvGiRasterImagePtr image = changed.getRasterImage();
      // A changed PNG has to be refused whichever byte it is. A changed bitmap may still be read,
      // for instance with another color, but then it must keep its 5 rows.
      EXPECT_TRUE(image.isNull() || (form == &KvThumbnailImage::bmp && image->pixelHeight() == 5)) << i;
    }

  edit(first)->setThumbnailBitmap("junk", 4);
  const KvDbLayoutPtr loaded = saveAndLoad(edit(first), {Via::kDwg});
  EXPECT_TRUE(bitmapOf(loaded).isEmpty());
  // Data that gives no picture is not lost: it stays in the xrecord on the loaded layout.
  EXPECT_FALSE(kvdbXrecordItems(loaded, L"ADSK_XREC_LAYOUTTHUMBNAIL").isNull());
}

} // namespace
