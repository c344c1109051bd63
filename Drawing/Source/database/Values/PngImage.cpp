#include "PngImage.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string_view>
#include <zlib.h>

namespace {

using PngBytes = std::vector<KvUInt8>;
constexpr KvUInt8 kPngSignature[] = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
enum PngColorType : KvUInt8 { kPngGray = 0, kPngRgb = 2, kPngIndexed = 3, kPngGrayAlpha = 4, kPngRgba = 6 };

void appendBigEndian(PngBytes& bytes, size_t value) {
  for (const int shift : {24, 16, 8, 0}) bytes.push_back(static_cast<KvUInt8>(value >> shift));
}

KvUInt32 bigEndianAt(const KvUInt8* at) { return KvUInt32(at[0]) << 24 | at[1] << 16 | at[2] << 8 | at[3]; }

// --- writing

void appendPngChunk(PngBytes& png, std::string_view type, const PngBytes& data) {
  appendBigEndian(png, data.size());
  const size_t start = png.size();
  png.insert(png.end(), type.begin(), type.end());
  png.insert(png.end(), data.begin(), data.end());
  appendBigEndian(png, crc32_z(0, png.data() + start, png.size() - start));
}

PngBytes packedPngRows(const KvGiRasterImage& image) {
  const size_t width = image.pixelWidth(), depth = image.colorDepth();
  PngBytes rows;
  for (KvUInt32 y = image.pixelHeight(); y-- > 0;) {
    const KvUInt8* row = image.scanLine(y);
    rows.push_back(0); // no filter
    if (depth <= 8) rows.insert(rows.end(), row, row + (width * depth + 7) / 8);
    for (size_t x = 0; depth > 8 && x < width; ++x, row += depth / 8)
      for (const int channel : {2, 1, 0}) rows.push_back(row[channel]);
  }
  uLongf size = compressBound(rows.size());
  PngBytes packed(size);
  if (compress(packed.data(), &size, rows.data(), rows.size()) != Z_OK) throw KvError(eOutOfMemory);
  packed.resize(size);
  return packed;
}

// --- reading

struct PngContent {
  KvUInt32 width = 0, height = 0, bits = 0; // `bits` is the size of a sample
  KvUInt8 colorType = 0;
  std::span<const KvUInt8> palette;
  PngBytes packed;
  bool isInterlaced = false;

  size_t channels() const { // 0 if the format does not allow this combination
    const bool isBytes = bits == 8 || bits == 16, isFew = bits == 1 || bits == 2 || bits == 4;
    switch (colorType) {
    case kPngGray: return isBytes || isFew;
    case kPngIndexed: return bits == 8 || isFew;
    case kPngGrayAlpha: return isBytes ? 2 : 0;
    case kPngRgb: return isBytes ? 3 : 0;
    case kPngRgba: return isBytes ? 4 : 0;
    default: return 0;
    }
  }
  KvUInt8 sample(const KvUInt8* row, size_t index) const { // the upper 8 of 16 bits
    const size_t bit = index * bits;
    return bits >= 8 ? row[bit / 8] : (row[bit / 8] >> (8 - bits - bit % 8)) & ((1 << bits) - 1);
  }
};

// The pixels are stored as one image or, if interlaced, as seven smaller images with a part of the pixels each.
struct PngPass {
  KvUInt32 left, top, xStep, yStep;
  size_t width = 0, height = 0, rowSize = 0; // each row begins with a byte that specifies its filter
};

std::vector<PngPass> pngPasses(const PngContent& content) {
  std::vector<PngPass> passes(1, {0, 0, 1, 1});
  if (content.isInterlaced)
    passes = {{0, 0, 8, 8}, {4, 0, 8, 8}, {0, 4, 4, 8}, {2, 0, 4, 4}, {0, 2, 2, 4}, {1, 0, 2, 2}, {0, 1, 1, 2}};
  std::erase_if(passes, [&](const PngPass& pass) { return pass.left >= content.width || pass.top >= content.height; });
  for (PngPass& pass : passes) {
    pass.width = (content.width - pass.left - 1) / pass.xStep + 1;
    pass.height = (content.height - pass.top - 1) / pass.yStep + 1;
    pass.rowSize = 1 + (pass.width * content.channels() * content.bits + 7) / 8;
  }
  return passes;
}

bool readPngChunks(std::span<const KvUInt8> rest, PngContent& content) {
  constexpr size_t kFrame = 12; // length, type and checksum
  while (rest.size() >= kFrame) {
    const size_t length = bigEndianAt(rest.data());
    if (length > rest.size() - kFrame) return false;
    const std::string_view type(reinterpret_cast<const char*>(&rest[4]), 4);
    const std::span<const KvUInt8> data = rest.subspan(8, length);
    if (crc32_z(0, &rest[4], length + 4) != bigEndianAt(&rest[8 + length])) return false;
    if (type == "IEND") return true;
    if (type == "IHDR") {
      if (length != 13 || data[10] || data[11] || data[12] > 1) return false;
      content = {bigEndianAt(&data[0]), bigEndianAt(&data[4]), data[8], data[9], {}, {}, data[12] == 1};
    }
    if (type == "PLTE") content.palette = data;
    if (type == "IDAT") content.packed.insert(content.packed.end(), data.begin(), data.end());
    rest = rest.subspan(kFrame + length);
  }
  return false;
}

int predictedByte(int filter, int left, int above, int corner) {
  if (filter < 4) return filter == 0 ? 0 : filter == 1 ? left : filter == 2 ? above : (left + above) / 2;
  const int toLeft = std::abs(above - corner), toAbove = std::abs(left - corner);
  const int toCorner = std::abs(left + above - 2 * corner);
  return toLeft <= toAbove && toLeft <= toCorner ? left : toAbove <= toCorner ? above : corner;
}

PngBytes unpackedPngRows(const PngContent& content) { // of all passes; empty if the data is damaged
  constexpr size_t kBestPacking = 1032;
  uLongf size = 0;
  for (const PngPass& pass : pngPasses(content)) size += pass.rowSize * pass.height;
  if (size / kBestPacking > content.packed.size()) return {};
  PngBytes rows(size);
  if (uncompress(rows.data(), &size, content.packed.data(), content.packed.size()) != Z_OK || size != rows.size())
    return {};
  return rows;
}

// `above` is null for the first row
bool unfilterPngRow(KvUInt8* row, const KvUInt8* above, size_t rowSize, size_t pixel) {
  if (row[0] > 4) return false;
  for (size_t i = 1; i < rowSize; ++i)
    row[i] += predictedByte(row[0], i > pixel ? row[i - pixel] : 0, above ? above[i] : 0,
                            i > pixel && above ? above[i - pixel] : 0);
  return true;
}

void putPngRow(const PngContent& content, const PngPass& pass, const KvUInt8* from, KvUInt8* to, size_t depth) {
  for (size_t i = 0; i < pass.width; ++i) {
    const size_t bit = (pass.left + i * pass.xStep) * depth, first = i * content.channels();
    if (depth < 8) to[bit / 8] |= content.sample(from, first) << (8 - depth - bit % 8);
    for (size_t byte = 0; byte < depth / 8; ++byte)
      to[bit / 8 + byte] = content.sample(from, first + depth / 8 - 1 - byte);
  }
}

void fillPngPalette(KvGiRasterImageDesc& image, const PngContent& content) {
  const KvUInt32 levels = 1u << std::min(content.bits, 8u);
  for (KvUInt32 i = 0; i < std::min(levels, image.numColors()); ++i) {
    if (content.colorType != kPngIndexed)
      image.setColor(i, i * 255 / (levels - 1) * 0x010101);
    else if (3 * i + 2 < content.palette.size())
      image.setColor(i, content.palette[3 * i] | content.palette[3 * i + 1] << 8 | content.palette[3 * i + 2] << 16);
  }
}

} // namespace

KvBinaryData kvEncodePng(const KvGiRasterImage& image) {
  const KvUInt32 depth = image.colorDepth();
  PngBytes png(std::begin(kPngSignature), std::end(kPngSignature)), head, palette;
  appendBigEndian(head, image.pixelWidth());
  appendBigEndian(head, image.pixelHeight());
  head.push_back(static_cast<KvUInt8>(std::min(depth, 8u)));
  head.push_back(depth <= 8 ? kPngIndexed : kPngRgb);
  head.resize(13); // the only methods for compression and filtering, not interlaced
  appendPngChunk(png, "IHDR", head);
  for (KvUInt32 i = 0; i < image.numColors(); ++i)
    for (const int shift : {0, 8, 16}) palette.push_back(static_cast<KvUInt8>(image.color(i) >> shift));
  if (depth <= 8) appendPngChunk(png, "PLTE", palette);
  appendPngChunk(png, "IDAT", packedPngRows(image));
  appendPngChunk(png, "IEND", {});
  KvBinaryData bytes;
  bytes.assign(png.data(), png.data() + png.size());
  return bytes;
}

KvGiRasterImagePtr kvDecodePng(const KvBinaryData& png) {
  const std::span<const KvUInt8> bytes(png.getPtr(), png.size());
  PngContent content;
  if (bytes.size() < sizeof kPngSignature || std::memcmp(bytes.data(), kPngSignature, sizeof kPngSignature) != 0 ||
      !readPngChunks(bytes.subspan(sizeof kPngSignature), content))
    return nullptr;
  const size_t channels = content.channels();
  const bool isAsBitmap = channels == 1 && (content.bits == 1 || content.bits == 4 || content.bits == 8);
  const KvUInt32 depth = isAsBitmap ? content.bits : channels >= 3 ? 24 : 8;
  if (channels == 0 || !KvGiRasterImageDesc::isPossible(content.width, content.height, depth)) return nullptr;
  PngBytes rows = unpackedPngRows(content);
  if (rows.empty()) return nullptr;

  const KvSmartPtr<KvGiRasterImageDesc> image = KvGiRasterImageDesc::createObject(content.width, content.height, depth);
  fillPngPalette(*image, content);
  KvUInt8* row = rows.data();
  for (const PngPass& pass : pngPasses(content))
    for (KvUInt32 y = 0; y < pass.height; ++y, row += pass.rowSize) {
      if (!unfilterPngRow(row, y > 0 ? row - pass.rowSize : nullptr, pass.rowSize, (channels * content.bits + 7) / 8))
        return nullptr;
      putPngRow(content, pass, row + 1, image->scanLine(content.height - 1 - pass.top - y * pass.yStep), depth);
    }
  return image.get();
}
