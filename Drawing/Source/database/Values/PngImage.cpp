/*
 * Encodes raster images as PNG and decodes them again through libpng. libpng reports errors by a
 * long jump, which skips destructors, so PngCodec owns the libpng structures and objects such as
 * vectors and images are created outside its run calls. Decoding takes two runs on one reader: the
 * first reads the header and palette, then the size is checked and the image created, and the
 * second reads the pixels.
 */
#include "PngImage.h"

#include <algorithm>
#include <png.h>
#include <span>
#include <vector>

namespace {

// What libpng keeps while it reads or writes an image.
class PngCodec {
public:
  enum Kind { kReader, kWriter };
  explicit PngCodec(Kind kind) : m_kind(kind) {
    const auto create = kind == kReader ? png_create_read_struct : png_create_write_struct;
    m_png = create(PNG_LIBPNG_VER_STRING, nullptr, jumpToRun, [](png_structp, png_const_charp) {});
    m_info = png_create_info_struct(m_png);
  }
  ~PngCodec() {
    if (m_kind == kReader)
      png_destroy_read_struct(&m_png, &m_info, nullptr);
    else
      png_destroy_write_struct(&m_png, &m_info);
  }
  PngCodec(const PngCodec&) = delete;

  // Calls work(png, info). Returns false if libpng finds an error: it then jumps back to here, so neither `work` nor
  // what it calls may hold anything that needs a destructor.
  template<class Work> bool run(const Work& work) {
    // libpng gives no info structure for a null codec, so this covers a failure of either
    // creation.
    if (!m_info) return false;
    // Set anew for each run, because a jump into a function that has already returned is
    // undefined.
    if (setjmp(png_jmpbuf(m_png))) return false;
    work(m_png, m_info);
    return true;
  }

private:
  [[noreturn]] static void jumpToRun(png_structp png, png_const_charp) { png_longjmp(png, 1); }

  const Kind m_kind;
  png_structp m_png;
  png_infop m_info;
};

void readPngBytes(png_structp png, png_bytep to, size_t size) {
  // The span shrinks with each read and so serves as the read position. It must stay alive in the
  // caller for as long as the reader is used.
  auto& rest = *static_cast<std::span<const KvUInt8>*>(png_get_io_ptr(png));
  if (size > rest.size()) png_error(png, "truncated");
  std::copy_n(rest.data(), size, to);
  rest = rest.subspan(size);
}

void writePngBytes(png_structp png, png_bytep from, size_t size) {
  auto& bytes = *static_cast<KvBinaryData*>(png_get_io_ptr(png));
  try {
    return bytes.insert(bytes.end(), from, from + size);
  } catch (const std::exception&) { // must not pass through libpng
  }
  // Stands outside the handler, so that the caught exception is already destroyed when this jumps
  // away.
  png_error(png, "out of memory");
}

void fillPngPalette(KvGiRasterImageDesc& image, KvUInt32 grays, std::span<const png_color> palette) {
  // Spreads the grays evenly from black to white: four of them give 0, 85, 170 and 255. With
  // `grays` at 0 the loop does not run, so the divisor is not reached.
  for (KvUInt32 i = 0; i < std::min(grays, image.numColors()); ++i) image.setColor(i, i * 255 / (grays - 1) * 0x010101);
  for (KvUInt32 i = 0; i < std::min<size_t>(palette.size(), image.numColors()); ++i)
    image.setColor(i, palette[i].red | palette[i].green << 8 | palette[i].blue << 16);
}

// A small file could contain an image that takes gigabytes.
bool isTooLarge(KvUInt32 width, KvUInt32 height, KvUInt32 depth) {
  constexpr size_t kMostUnpacked = 64 << 20;
  return KvGiRasterImage::scanLineSize(width, depth) * height > kMostUnpacked;
}

} // namespace

KvBinaryData kvEncodePng(const KvGiRasterImage& image) {
  const KvUInt32 depth = image.colorDepth();
  // Applies the limit of kvDecodePng, which would refuse the result. The unused byte of 32-bit
  // pixels is not written, so they count as 24 bits.
  if (isTooLarge(image.pixelWidth(), image.pixelHeight(), std::min(depth, 24u))) return {};
  std::vector<png_color> palette;
  for (KvUInt32 i = 0; i < image.numColors(); ++i) {
    const KvUInt32 color = image.color(i);
    palette.push_back({png_byte(color), png_byte(color >> 8), png_byte(color >> 16)});
  }
  KvBinaryData bytes;
  const bool isWritten = PngCodec(PngCodec::kWriter).run([&](png_structp png, png_infop info) {
    png_set_write_fn(png, &bytes, writePngBytes, [](png_structp) {});
    png_set_IHDR(png, info, image.pixelWidth(), image.pixelHeight(), std::min(depth, 8u),
                 depth <= 8 ? PNG_COLOR_TYPE_PALETTE : PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    if (depth <= 8) png_set_PLTE(png, info, palette.data(), static_cast<int>(palette.size()));
    png_write_info(png, info);
    // Rows in memory hold blue first, while PNG stores red first.
    png_set_bgr(png);
    // Drops the fourth byte of each pixel.
    if (depth == 32) png_set_filler(png, 0, PNG_FILLER_AFTER);
    // The image keeps its bottom row first, but PNG starts at the top.
    for (KvUInt32 y = image.pixelHeight(); y-- > 0;) png_write_row(png, image.scanLine(y));
    png_write_end(png, nullptr);
  });
  if (!isWritten) throw KvError(eOutOfMemory);
  return bytes;
}

KvGiRasterImagePtr kvDecodePng(const KvBinaryData& bytes) {
  PngCodec reader(PngCodec::kReader);
  std::span<const KvUInt8> rest(bytes.getPtr(), bytes.size());
  KvUInt32 width = 0, height = 0, bits = 0, channels = 0; // `bits` is the size of a sample
  size_t rowSize = 0;
  std::span<const png_color> palette;
  const auto readHead = [&](png_structp png, png_infop info) {
    png_set_read_fn(png, &rest, readPngBytes);
    png_set_crc_action(png, PNG_CRC_ERROR_QUIT, PNG_CRC_ERROR_QUIT);
    png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1); // skips all but the pixels and the palette
    png_read_info(png, info);
    width = png_get_image_width(png, info);
    height = png_get_image_height(png, info);
    bits = png_get_bit_depth(png, info);
    channels = png_get_channels(png, info);
    rowSize = png_get_rowbytes(png, info);
    png_colorp colors = nullptr;
    int numColors = 0;
    if (png_get_color_type(png, info) == PNG_COLOR_TYPE_PALETTE) png_get_PLTE(png, info, &colors, &numColors);
    palette = {colors, static_cast<size_t>(numColors)};
  };
  if (!reader.run(readHead)) return nullptr;

  // Deflate shrinks data by a factor of about 1032 at best, so 1000 bytes cannot hold more than
  // about a million. A header that claims more is refused before memory is allocated for it.
  constexpr size_t kBestPacking = 1032;
  // Samples of 2 bits, 16-bit grays and grays with alpha all end up as 8 bits for each pixel.
  const KvUInt32 depth = channels >= 3 ? 24 : channels == 1 && (bits == 1 || bits == 4) ? bits : 8;
  if (!KvGiRasterImageDesc::isPossible(width, height, depth) || isTooLarge(width, height, depth) ||
      rowSize * height / kBestPacking > bytes.size())
    return nullptr;
  const KvSmartPtr<KvGiRasterImageDesc> image = KvGiRasterImageDesc::createObject(width, height, depth);
  // Without a palette the image is gray or has no colour table; 2-bit samples then need four
  // grays.
  fillPngPalette(*image, palette.empty() ? 1u << std::min(bits, 8u) : 0, palette);
  const auto readRows = [&](png_structp png, png_infop) {
    png_set_strip_16(png);
    png_set_strip_alpha(png);
    png_set_bgr(png);
    if (bits == 2) png_set_packing(png); // a byte for each pixel
    // An interlaced image arrives in several passes over all rows. Each pass adds pixels to what
    // the earlier ones left, so it has to get the same row memory again.
    for (int passes = png_set_interlace_handling(png); passes > 0; --passes)
      for (KvUInt32 y = height; y-- > 0;) png_read_row(png, image->scanLine(y), nullptr);
    png_read_end(png, nullptr);
  };
  // Damaged pixel data gives null, not a partly filled image.
  return reader.run(readRows) ? image.get() : nullptr;
}
