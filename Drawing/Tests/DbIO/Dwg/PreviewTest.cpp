// The picture of a drawing, in files of both formats.
#include "DwgFiles.h"
#include "KvThumbnailImage.h"

namespace {

struct Previews : TestDrawing {
  Previews() { // 20 by 20 pixels of 24 bits
    KvDwgByteWriter(bitmap).u32(40, 20, 20).u16(1, 24).u32(0, 1200, 0, 0, 0, 0);
    for (int i = 0; i < 1200; ++i) bitmap.push_back(static_cast<KvUInt8>(i * 7));
    database->setThumbnailBitmap(bitmap.data(), bitmap.size());
  }
  static KvThumbnailImage previewOf(const std::string& file) {
    KvThumbnailImage image;
    image.wmf.resize(3);
    kvDbGetPreviewBitmap(streamOf(file).get(), &image);
    return image;
  }
  static KvDwgBytes bitmapOf(const KvDbDatabase* drawing) {
    unsigned long size;
    const auto* bytes = static_cast<const KvUInt8*>(drawing->thumbnailBitmap(size));
    return KvDwgBytes(bytes, bytes + size);
  }
  KvDwgBytes bitmap;
};

TEST_F(Previews, goIntoTheFilesThatAskForThem) {
  for (KvDbWriteOptions options : {KvDbWriteOptions{KvDb::kDwg, KvDb::vAC15}, {KvDb::kDwg}, {KvDb::kDxf}}) {
    const KvThumbnailImage none = previewOf(fileOf(database, options));
    EXPECT_FALSE(none.hasBmp() || none.hasWmf());
    options.savePreview = true;
    EXPECT_TRUE(std::ranges::equal(previewOf(fileOf(database, options)).bmp, bitmap));
    const KvDbDatabasePtr back = throughFile(database, options);
    EXPECT_EQ(bitmapOf(back), bitmap);
    back->setRetainOriginalThumbnailBitmap(true);
    EXPECT_EQ(bitmapOf(throughFile(back, {})), bitmap);
  }
}

TEST_F(Previews, thatCameAsPngAreBitmapsInOlderVersionsAndGiveWayToNewOnes) {
  KvThumbnailImage image = previewOf(fileOf(database, {.savePreview = true}));
  ASSERT_TRUE(image.convBmpToPng());
  FileParts parts(fileOf(database, {}));
  parts.preview[KvDwgImageKind::kPng].assign(image.png.begin(), image.png.end());
  const KvDbDatabasePtr drawing = services.readFile(streamOf(parts.file()).get());
  const auto saved = [&](KvDb::DwgVersion version) { return previewOf(fileOf(drawing, {KvDb::kDwg, version, true})); };
  EXPECT_TRUE(saved(KvDb::vAC24).hasBmp() && !saved(KvDb::vAC24).hasPng());
  EXPECT_TRUE(saved(KvDb::vAC32).png == image.png);
  EXPECT_FALSE(bitmapOf(drawing).empty());
  bitmap.back() ^= 1;
  drawing->setThumbnailBitmap(bitmap.data(), bitmap.size());
  EXPECT_FALSE(saved(KvDb::vAC32).hasPng());
}

TEST_F(Previews, thatAreDamagedCostOnlyThemselves) {
  std::string file = fileOf(database, {.savePreview = true});
  // their number
  file[kvDwgNumberAt<KvUInt32>(reinterpret_cast<const KvUInt8*>(&file[0x0D])) + sizeof(KvDwgMark) + 4] = '\xFF';
  EXPECT_THROW(previewOf(file), KvError);
  EXPECT_TRUE(bitmapOf(services.readFile(streamOf(file).get())).empty());
  EXPECT_EQ(services.warnings.size(), 1u);
}

} // namespace
