// KvGiRasterImage: a raster image. With up to 8 bits per pixel, a pixel is an index into the palette, and the leftmost
// pixel is in the highest bits of its byte. With 24 or 32 bits, a pixel consists of the bytes blue, green, red and, for
// 32 bits, one that is not used.
//
//   auto image = KvGiRasterImageDesc::createObject(64, 48, 24);
//   std::fill_n(image->scanLine(0), 3, 255);   // the lower left pixel is white
#pragma once

#include "KvRxDefs.h"
#include <span>
#include <vector>

class KvGiRasterImageDesc;

class KvGiRasterImage : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiRasterImage);

  virtual KvUInt32 pixelWidth() const = 0;
  virtual KvUInt32 pixelHeight() const = 0;
  virtual KvUInt32 colorDepth() const = 0; // bits per pixel
  virtual KvUInt32 numColors() const = 0;
  virtual KvUInt32 color(KvUInt32 index) const = 0;      // of the palette, red in the lowest byte
  virtual const KvUInt8* scanLine(KvUInt32 y) const = 0; // row 0 is at the bottom; scanLineSize() bytes
  KvUInt32 pixel(KvUInt32 x, KvUInt32 y) const;          // the colour, with red in the lowest byte

  // Returns a copy of another size and colour depth. Its pixels have the average colours of what they cover, or the
  // nearest colours of the palette, which is needed for up to 8 bits. Throws eInvalidInput unless
  // KvGiRasterImageDesc::isPossible.
  KvSmartPtr<KvGiRasterImageDesc> convert(KvUInt32 width, KvUInt32 height, KvUInt32 depth,
                                          std::span<const KvUInt32> palette = {}) const;

  size_t scanLineSize() const { return scanLineSize(pixelWidth(), colorDepth()); }
  static constexpr size_t scanLineSize(KvUInt32 width, KvUInt32 depth) { return (size_t(width) * depth + 31) / 32 * 4; }
};

using KvGiRasterImagePtr = KvSmartPtr<KvGiRasterImage>;

// A raster image in memory. Throws eInvalidIndex if it has no such row or colour.
class KvGiRasterImageDesc : public KvGiRasterImage {
public:
  // All bytes are 0, and the colours of the palette are black. Throws eInvalidInput unless isPossible.
  static KvSmartPtr<KvGiRasterImageDesc> createObject(KvUInt32 width, KvUInt32 height, KvUInt32 depth);
  static bool isPossible(KvUInt32 width, KvUInt32 height, KvUInt32 depth); // 1 to 16384 pixels; 1, 4, 8, 24, 32 bits

  KvUInt32 pixelWidth() const override { return m_width; }
  KvUInt32 pixelHeight() const override { return m_height; }
  KvUInt32 colorDepth() const override { return m_depth; }
  KvUInt32 numColors() const override { return static_cast<KvUInt32>(m_palette.size()); }
  KvUInt32 color(KvUInt32 index) const override;
  void setColor(KvUInt32 index, KvUInt32 color);
  const KvUInt8* scanLine(KvUInt32 y) const override;
  KvUInt8* scanLine(KvUInt32 y);
  void setPixel(KvUInt32 x, KvUInt32 y, KvUInt32 value); // a colour, or an index into the palette

private:
  KvUInt32 m_width = 0, m_height = 0, m_depth = 0;
  std::vector<KvUInt32> m_palette;
  std::vector<KvUInt8> m_rows;
};
