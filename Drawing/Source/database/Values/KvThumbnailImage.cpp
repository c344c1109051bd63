/*
 * Keeps a preview image as bitmap or PNG bytes and converts between these and raster images. The
 * bitmap has no file header: it starts with the 40-byte information header, followed by the
 * palette and the rows. Reading checks sizes against the data before it copies anything. Storing
 * new data replaces the whole image, so no PNG of an older picture stays behind.
 */
#include "KvThumbnailImage.h"

#include "PngImage.h"
#include <algorithm>
#include <cstring>

namespace {

struct BitmapHead { // as in the file, with the lowest byte first
  KvUInt32 size = sizeof(BitmapHead);
  KvUInt32 width = 0, height = 0;
  KvUInt16 planes = 1, depth = 0;
  KvUInt32 compression = 0, imageSize = 0;
  KvUInt32 resolution[2] = {};
  KvUInt32 numColors = 0, numImportantColors = 0;
};
// The header is copied to and from the data as raw memory, so padding between its fields would
// shift the values.
static_assert(sizeof(BitmapHead) == 40);

KvGiRasterImagePtr decodeBitmap(const KvBinaryData& bmp) {
  BitmapHead head;
  if (bmp.size() < sizeof head) return nullptr;
  std::memcpy(&head, bmp.getPtr(), sizeof head);
  if (head.size != sizeof head || head.compression != 0 ||
      !KvGiRasterImageDesc::isPossible(head.width, head.height, head.depth))
    return nullptr;
  // A count of zero means a full palette at up to 8 bits: depth 4 gives 16 colours. The 64-bit
  // type keeps the size sum below from wrapping around with a huge count.
  const KvUInt64 numColors = head.numColors != 0 || head.depth > 8 ? head.numColors : 1u << head.depth;
  const KvUInt64 rowSize = KvGiRasterImage::scanLineSize(head.width, head.depth);
  if (sizeof head + 4 * numColors + rowSize * head.height > bmp.size()) return nullptr;

  const KvSmartPtr<KvGiRasterImageDesc> image = KvGiRasterImageDesc::createObject(head.width, head.height, head.depth);
  const KvUInt8 *palette = bmp.getPtr() + sizeof head, *rows = palette + 4 * numColors;
  // The file may list more colours than the image has room for; the rows still start behind the
  // full list. Entries hold blue, green, red and an unused byte, while the image keeps red in the
  // lowest byte.
  for (KvUInt32 i = 0; i < std::min<KvUInt64>(numColors, image->numColors()); ++i, palette += 4)
    image->setColor(i, palette[2] | palette[1] << 8 | palette[0] << 16);
  for (KvUInt32 y = 0; y < head.height; ++y) std::copy_n(rows + y * rowSize, rowSize, image->scanLine(y));
  return image.get();
}

KvBinaryData encodeBitmap(const KvGiRasterImage& image) {
  BitmapHead head;
  head.width = image.pixelWidth();
  head.height = image.pixelHeight();
  head.depth = static_cast<KvUInt16>(image.colorDepth());
  head.numColors = head.depth <= 8 ? 1u << head.depth : 0;
  head.imageSize = static_cast<KvUInt32>(image.scanLineSize() * head.height);
  KvBinaryData bmp;
  bmp.resize(static_cast<KvUInt32>(sizeof head) + 4 * head.numColors + head.imageSize, 0);
  std::memcpy(bmp.asArrayPtr(), &head, sizeof head);
  KvUInt8 *palette = bmp.asArrayPtr() + sizeof head, *rows = palette + 4 * head.numColors;
  // Writes blue first, the reverse of the order in `color`. The fourth byte stays 0 from the
  // resize.
  for (KvUInt32 i = 0; i < std::min(head.numColors, image.numColors()); ++i)
    for (int channel = 0; channel < 3; ++channel)
      palette[4 * i + channel] = static_cast<KvUInt8>(image.color(i) >> (16 - 8 * channel));
  for (KvUInt32 y = 0; y < head.height; ++y) rows = std::copy_n(image.scanLine(y), image.scanLineSize(), rows);
  return bmp;
}

} // namespace

const void* KvThumbnailImage::getImageData(unsigned long& size) {
  // The converted bitmap is kept, because the returned pointer refers to it and must outlive this
  // call.
  if (!hasBmp()) convPngToBmp();
  size = bmp.size();
  return hasBmp() ? bmp.getPtr() : nullptr;
}

void KvThumbnailImage::setImageData(const void* data, unsigned long size) {
  constexpr KvUInt32 kHeaderSize = 80;
  KvThumbnailImage next; // `data` may point into this image
  if (data && size > 0) {
    next.bmp.assign(static_cast<const KvUInt8*>(data), static_cast<const KvUInt8*>(data) + size);
    next.header.resize(kHeaderSize, 0);
  }
  *this = next;
}

KvGiRasterImagePtr KvThumbnailImage::getRasterImage() const { return hasBmp() ? decodeBitmap(bmp) : kvDecodePng(png); }

bool KvThumbnailImage::setRasterImage(const KvGiRasterImage* image) {
  if (image && !KvGiRasterImageDesc::isPossible(image->pixelWidth(), image->pixelHeight(), image->colorDepth()))
    return false;
  const KvBinaryData bytes = image ? encodeBitmap(*image) : KvBinaryData();
  // A null image passes no data, which clears the thumbnail.
  setImageData(bytes.getPtr(), bytes.size());
  return true;
}

bool KvThumbnailImage::convBmpToPng() {
  const KvGiRasterImagePtr image = decodeBitmap(bmp);
  // If the bitmap cannot be decoded, an existing PNG is dropped too.
  png = image.isNull() ? KvBinaryData() : kvEncodePng(*image);
  return hasPng();
}

bool KvThumbnailImage::convPngToBmp() {
  const KvGiRasterImagePtr image = kvDecodePng(png);
  bmp = image.isNull() ? KvBinaryData() : encodeBitmap(*image);
  return hasBmp();
}
