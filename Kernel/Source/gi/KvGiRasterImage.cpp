/*
 * Reads, scales and stores raster images with 1 to 32 bits per pixel. Up to 8 bits a pixel is an
 * index into a palette, above that it holds the color itself. convert() reads its source only
 * through pixel(), averages the pixels and writes them into a new KvGiRasterImageDesc, whose
 * createObject() fixes size and depth before rows or colors can be used.
 */
#include "Gi/KvGiRasterImage.h"

#include "KvError.h"
#include <algorithm>
#include <utility>

KV_NO_CONS_DEFINE_MEMBERS(KvGiRasterImage, KvRxObject);

namespace {

// Channel 0 is the lowest byte: channel(0x123456, 1) is 0x34.
constexpr KvUInt32 channel(KvUInt32 color, int index) { return color >> (8 * index) & 0xFF; }

KvUInt32 nearestOf(std::span<const KvUInt32> palette, KvUInt32 color) {
  const auto distance = [&](KvUInt32 other) {
    KvUInt32 sum = 0;
    for (int i = 0; i < 3; ++i) {
      // The difference may wrap below zero, but its square is still right in unsigned arithmetic:
      // 10 - 20 squared gives 100.
      const KvUInt32 difference = channel(color, i) - channel(other, i);
      sum += difference * difference;
    }
    return sum;
  };
  // Of equally near colors the first one wins.
  return static_cast<KvUInt32>(std::ranges::min_element(palette, {}, distance) - palette.begin());
}

} // namespace

KvUInt32 KvGiRasterImage::pixel(KvUInt32 x, KvUInt32 y) const {
  if (x >= pixelWidth()) throw KvError(eInvalidIndex);
  const KvUInt8* row = scanLine(y);
  const KvUInt32 depth = colorDepth();
  if (depth <= 8) {
    // The leftmost pixel is in the highest bits of its byte. With 4 bits, x = 0 needs a shift of 4
    // and x = 1 a shift of 0.
    const KvUInt32 perByte = 8 / depth, shift = 8 - depth * (x % perByte + 1);
    return color(row[x / perByte] >> shift & ((1u << depth) - 1));
  }
  row += size_t(x) * depth / 8;
  // The bytes are stored in the opposite order of the channels. With 32 bits the fourth byte is
  // ignored.
  return KvUInt32(row[2]) | KvUInt32(row[1]) << 8 | KvUInt32(row[0]) << 16;
}

KvSmartPtr<KvGiRasterImageDesc> KvGiRasterImage::convert(KvUInt32 width, KvUInt32 height, KvUInt32 depth,
                                                         std::span<const KvUInt32> palette) const {
  const KvSmartPtr<KvGiRasterImageDesc> image = KvGiRasterImageDesc::createObject(width, height, depth);
  if (depth <= 8 && palette.empty()) throw KvError(eInvalidInput);
  // Colors beyond what the image can hold are dropped, so that nearestOf never returns an index
  // that does not fit.
  palette = palette.first(std::min<size_t>(palette.size(), image->numColors()));
  for (KvUInt32 i = 0; i < palette.size(); ++i) image->setColor(i, palette[i]);

  // The pixels that a new one covers, at least one.
  const auto covered = [](KvUInt64 at, KvUInt64 from, KvUInt64 to) {
    // Scaling 10 pixels to 4, the new pixel 1 covers 2 up to but not including 5. Scaling 2 to 4,
    // pixel 0 would cover none, and max() gives it pixel 0.
    const KvUInt64 first = at * from / to;
    return std::pair(static_cast<KvUInt32>(first), static_cast<KvUInt32>(std::max(first + 1, (at + 1) * from / to)));
  };
  for (KvUInt32 y = 0; y < height; ++y)
    for (KvUInt32 x = 0; x < width; ++x) {
      const auto [left, right] = covered(x, pixelWidth(), width);
      const auto [bottom, top] = covered(y, pixelHeight(), height);
      KvUInt64 sums[3] = {};
      for (KvUInt32 row = bottom; row < top; ++row)
        for (KvUInt32 column = left; column < right; ++column)
          for (int i = 0; i < 3; ++i) sums[i] += channel(pixel(column, row), i);
      const KvUInt64 count = KvUInt64(right - left) * (top - bottom);
      KvUInt32 average = 0;
      // Adding half the count rounds to the nearest value instead of down.
      for (int i = 0; i < 3; ++i) average |= static_cast<KvUInt32>((sums[i] + count / 2) / count) << (8 * i);
      image->setPixel(x, y, depth <= 8 ? nearestOf(palette, average) : average);
    }
  return image;
}

bool KvGiRasterImageDesc::isPossible(KvUInt32 width, KvUInt32 height, KvUInt32 depth) {
  constexpr KvUInt32 kLongestSide = 16384;
  return width >= 1 && width <= kLongestSide && height >= 1 && height <= kLongestSide &&
         (depth == 1 || depth == 4 || depth == 8 || depth == 24 || depth == 32);
}

KvSmartPtr<KvGiRasterImageDesc> KvGiRasterImageDesc::createObject(KvUInt32 width, KvUInt32 height, KvUInt32 depth) {
  if (!isPossible(width, height, depth)) throw KvError(eInvalidInput);
  const KvSmartPtr<KvGiRasterImageDesc> image = KvRxObjectImpl<KvGiRasterImageDesc>::createObject();
  image->m_width = width;
  image->m_height = height;
  image->m_depth = depth;
  // One color for each possible index, such as 16 for 4 bits. Deeper images have no palette, so
  // color() and setColor() throw for them.
  image->m_palette.resize(depth <= 8 ? size_t(1) << depth : 0);
  image->m_rows.resize(image->scanLineSize() * height);
  return image;
}

KvUInt32 KvGiRasterImageDesc::color(KvUInt32 index) const {
  if (index >= m_palette.size()) throw KvError(eInvalidIndex);
  return m_palette[index];
}

void KvGiRasterImageDesc::setColor(KvUInt32 index, KvUInt32 color) {
  if (index >= m_palette.size()) throw KvError(eInvalidIndex);
  m_palette[index] = color;
}

const KvUInt8* KvGiRasterImageDesc::scanLine(KvUInt32 y) const {
  if (y >= m_height) throw KvError(eInvalidIndex);
  return m_rows.data() + scanLineSize() * y;
}

// as_const selects the other overload, which checks y; without it this method would call itself
// forever.
KvUInt8* KvGiRasterImageDesc::scanLine(KvUInt32 y) { return const_cast<KvUInt8*>(std::as_const(*this).scanLine(y)); }

void KvGiRasterImageDesc::setPixel(KvUInt32 x, KvUInt32 y, KvUInt32 value) {
  if (x >= m_width) throw KvError(eInvalidIndex);
  KvUInt8* row = scanLine(y);
  if (m_depth <= 8) {
    // The mask limits the change to the bits of this pixel, since its neighbours share the byte.
    // With 1 bit and x = 3, the shift is 4 and the mask 0x10.
    const KvUInt32 perByte = 8 / m_depth, shift = 8 - m_depth * (x % perByte + 1),
                   mask = ((1u << m_depth) - 1) << shift;
    row[x / perByte] = static_cast<KvUInt8>((row[x / perByte] & ~mask) | (value << shift & mask));
    return;
  }
  row += size_t(x) * m_depth / 8;
  // Mirrors the byte order that pixel() reads. The fourth byte of a 32-bit pixel is left alone.
  for (int i = 0; i < 3; ++i) row[2 - i] = static_cast<KvUInt8>(channel(value, i));
}
