// KvThumbnailImage: the preview image of a drawing or a layout, in the formats in which drawing files store it. An
// image that is damaged, has an unknown format or is more than 16384 pixels wide or high is treated as missing, as is a
// PNG image with more than 64 MB of unpacked pixels. Bitmaps of that size are not converted to PNG.
#pragma once

#include "KvBinaryData.h"
#include "KvSmartPtr.h"

class KvGiRasterImage;

class KvThumbnailImage {
public:
  KvBinaryData header;
  KvBinaryData bmp; // an uncompressed bitmap without file header; 1, 4, 8, 24 or 32 bits per pixel
  KvBinaryData wmf;
  KvBinaryData png;
  bool hasBmp() const { return !bmp.isEmpty(); }
  bool hasWmf() const { return !wmf.isEmpty(); }
  bool hasPng() const { return !png.isEmpty(); }

  // --- the bytes of the bitmap
  // Returns `bmp`, which is first converted from `png` if it is empty. Returns null and size 0 if there is no image.
  const void* getImageData(unsigned long& size);
  void setImageData(const void* data, unsigned long size); // deletes the image in the other formats

  // --- the image as a raster image; null if there is none
  KvSmartPtr<KvGiRasterImage> getRasterImage() const;
  // Returns false, without any change, if the size or the colour depth of `image` is not supported.
  bool setRasterImage(const KvGiRasterImage* image);

  // --- conversion between the two formats. If it fails, returns false and the target is empty.
  bool convBmpToPng();
  bool convPngToBmp();
};
