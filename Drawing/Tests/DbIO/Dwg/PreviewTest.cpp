// The picture of a drawing, in files of both formats.
#include "DbAbstractViewportData.h"
#include "DwgFiles.h"
#include "Gs/KvGsDeviceWrapper.h"
#include "Gi/KvGiVariant.h"
#include "KvThumbnailImage.h"

namespace {

struct Previews : TestDrawing {
  Previews() { // 20 by 20 pixels of 24 bits
    // The header has 12 + 4 + 24 = 40 bytes, and 20 * 20 * 3 = 1200 bytes of pixels follow. A row
    // takes 60 bytes, a multiple of 4, so it needs no padding.
    KvDwgByteWriter(bitmap).u32(40, 20, 20).u16(1, 24).u32(0, 1200, 0, 0, 0, 0);
    for (int i = 0; i < 1200; ++i) bitmap.push_back(static_cast<KvUInt8>(i * 7));
    database->setThumbnailBitmap(bitmap.data(), bitmap.size());
  }
  static KvThumbnailImage previewOf(const std::string& file) {
    KvThumbnailImage image;
    // Three old bytes show whether the call clears what it does not find in the file.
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
    // With this set, the bitmap is written although the options of the next save do not ask for a
    // preview.
    back->setRetainOriginalThumbnailBitmap(true);
    EXPECT_EQ(bitmapOf(throughFile(back, {})), bitmap);
  }
}

TEST_F(Previews, thatCameAsPngAreBitmapsInOlderVersionsAndGiveWayToNewOnes) {
  KvThumbnailImage image = previewOf(fileOf(database, {.savePreview = true}));
  ASSERT_TRUE(image.convBmpToPng());
  FileParts parts(fileOf(database, {}));
  // The PNG is put straight into the parts of the file, since setThumbnailBitmap is given bitmaps
  // here.
  parts.preview[KvDwgImageKind::kPng].assign(image.png.begin(), image.png.end());
  const KvDbDatabasePtr drawing = services.readFile(streamOf(parts.file()).get());
  const auto saved = [&](KvDb::DwgVersion version) { return previewOf(fileOf(drawing, {KvDb::kDwg, version, true})); };
  // The older version gets a converted bitmap, while the newer one gets the very bytes of the PNG.
  EXPECT_TRUE(saved(KvDb::vAC24).hasBmp() && !saved(KvDb::vAC24).hasPng());
  EXPECT_TRUE(saved(KvDb::vAC32).png == image.png);
  EXPECT_FALSE(bitmapOf(drawing).empty());
  // One changed bit makes it another picture, after which the PNG that was read must not be saved
  // any more.
  bitmap.back() ^= 1;
  drawing->setThumbnailBitmap(bitmap.data(), bitmap.size());
  EXPECT_FALSE(saved(KvDb::vAC32).hasPng());
}

TEST_F(Previews, thatOverlapAreRefused) {
  FileParts parts(fileOf(database, {KvDb::kDwg, KvDb::vAC15}));
  parts.preview = {{KvDwgImageKind::kHeader, KvDwgBytes(80)}, {KvDwgImageKind::kBmp, bitmap}};
  std::string file = parts.file();
  const auto warnings = [&] {
    services.warnings.clear();
    services.readFile(streamOf(file).get());
    return services.warnings.size();
  };
  EXPECT_EQ(warnings(), 0u);
  const std::string mark(kDwgPreviewMark.begin(), kDwgPreviewMark.end());
  const size_t first = file.find(mark) + mark.size() + 5, entry = 9; // kind, place, size
  // Copies the place and size of the second entry, 8 bytes behind its kind, over those of the
  // first, so both entries claim the same bytes. The drawing must still open, with one warning.
  file.replace(first + 1, entry - 1, file.substr(first + entry + 1, entry - 1));
  EXPECT_EQ(warnings(), 1u);
}

// A window of 80 x 60 pixels: the left and right 10 pixels are blue, and the square between them is red.
struct Photographer : KvGsDeviceWrapperMinimalImpl<> {
  // The image is as wide as the part asked for, but its colours follow the window: for a part that
  // starts at 10, column 0 of the image is column 10 of the window and red. The low byte of a
  // pixel is red, the high one blue.
  void getSnapShot(KvGiRasterImagePtr& image, const KvGsDCRect& part) override {
    if (isBroken) throw KvError(eNotApplicable);
    const auto photograph = KvGiRasterImageDesc::createObject(std::abs(part.max.x - part.min.x), 60, 24);
    for (KvUInt32 y = 0; y < 60; ++y)
      for (KvUInt32 x = 0; x < photograph->pixelWidth(); ++x)
        photograph->setPixel(x, y, part.min.x + x < 10 || part.min.x + x >= 70 ? 0xFF0000 : 0x0000FF);
    image = photograph;
  }
  bool isBroken = false;
};

TEST_F(Previews, showTheActiveWindow) {
  const auto device = KvRxObjectImpl<Photographer>::createObject();
  const KvGsViewPtr view = device->createView();
  device->addView(view);
  const KvDbObjectPtr viewport = openAs(database->activeViewportId());
  KvDbAbstractViewportDataPtr(viewport)->setGsView(viewport, view);
  services.setTHUMBSIZE(1);
  // The same window, with its y axis either way round.
  for (const KvGsDCRect& size : {KvGsDCRect(0, 60, 80, 0), KvGsDCRect(0, 0, 80, 60)})
    for (const KvDbWriteOptions& options : {KvDbWriteOptions{KvDb::kDwg, KvDb::vAC15, true},
                                            {KvDb::kDwg, KvDb::vAC32, true},
                                            {KvDb::kDxf, KvDb::vAC32, true}}) {
      device->onSize(size);
      const KvGiRasterImagePtr image = previewOf(fileOf(database, options)).getRasterImage();
      ASSERT_FALSE(image.isNull());
      EXPECT_EQ(image->pixelWidth(), 128u);
      EXPECT_EQ(image->pixelHeight(), 128u);
      // The middle square of the window, columns 10 to 69, fills the 128 x 128 pixels, so both
      // edges and the middle are red. Had the whole window been squeezed in, columns 0 and 127
      // would be blue.
      for (const KvUInt32 x : {0, 64, 127}) EXPECT_EQ(image->pixel(x, 64), 0x0000FFu);
    }
  EXPECT_EQ(bitmapOf(database), bitmap) << "the drawing itself is not changed";
  // A snapshot that fails costs one warning, and the stored bitmap is saved instead.
  device->isBroken = true;
  EXPECT_TRUE(std::ranges::equal(previewOf(fileOf(database, {.savePreview = true})).bmp, bitmap));
  EXPECT_EQ(services.warnings.size(), 1u);
  // Takes the view from the viewport before the device goes.
  KvDbAbstractViewportDataPtr(viewport)->setGsView(viewport, nullptr);
}

TEST_F(Previews, ofFewColoursHaveAPalette) {
  const auto device = KvRxObjectImpl<Photographer>::createObject();
  const KvGsViewPtr view = device->createView();
  device->addView(view);
  device->onSize(KvGsDCRect(0, 60, 80, 0));
  const KvDbObjectPtr viewport = openAs(database->activeViewportId());
  KvDbAbstractViewportDataPtr(viewport)->setGsView(viewport, view);
  // With one bit, red turns black; at the other depths it stays red.
  for (const auto& [depth, red] : {std::pair(1, 0x000000u), {4, 0x0000FFu}, {8, 0x0000FFu}, {32, 0x0000FFu}}) {
    const KvGsDevicePtr thumbnail = services.gsBitmapDevice(nullptr, database, KvDbHostAppServices::kThumbnail);
    thumbnail->onSize(KvGsDCRect(0, 0, 20, 10));
    const KvSmartPtr<KvGiVariant> wanted = KvGiVariant::createObject();
    wanted->set(depth);
    thumbnail->properties()->putAt(L"BitPerPixel", wanted);
    // Size and depth are set before update, so that the image taken from the properties afterwards
    // has them.
    thumbnail->update();
    const KvGiRasterImagePtr image = KvGiRasterImage::cast(thumbnail->properties()->getAt(L"RasterImage"));
    EXPECT_EQ(image->colorDepth(), KvUInt32(depth));
    EXPECT_EQ(image->pixelHeight(), 10u);
    EXPECT_EQ(image->pixel(19, 9), red) << depth;
  }
  KvDbAbstractViewportDataPtr(viewport)->setGsView(viewport, nullptr);
}

TEST_F(Previews, thatAreDamagedCostOnlyThemselves) {
  // The number at 0x0D is the place of the pictures. Behind the mark and 4 more bytes stands how
  // many there are, and 0xFF makes that 255, more than were written.
  std::string file = fileOf(database, {.savePreview = true});
  // their number
  file[kvDwgNumberAt<KvUInt32>(reinterpret_cast<const KvUInt8*>(&file[0x0D])) + sizeof(KvDwgMark) + 4] = '\xFF';
  EXPECT_THROW(previewOf(file), KvError);
  // Asking for the preview alone throws, but the drawing still opens, without a picture and with
  // one warning.
  EXPECT_TRUE(bitmapOf(services.readFile(streamOf(file).get())).empty());
  EXPECT_EQ(services.warnings.size(), 1u);
}

} // namespace
