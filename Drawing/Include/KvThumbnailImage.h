// KvThumbnailImage: the preview picture of a drawing or a layout, in the four forms that files have for it. The bytes
// come from files, so whatever reads them checks them: a picture that is damaged, of an unknown form or more than 16384
// pixels wide or high counts as none.
#pragma once

#include "KvBinaryData.h"
#include "KvSmartPtr.h"

class KvGiRasterImage;

class KvThumbnailImage {
public:
  KvBinaryData header;
  KvBinaryData bmp; // a bitmap without its file header, not compressed; 1, 4, 8, 24 or 32 bits a pixel
  KvBinaryData wmf;
  KvBinaryData png;
  bool hasHeader() const { return !header.isEmpty(); }
  bool hasBmp() const { return !bmp.isEmpty(); }
  bool hasWmf() const { return !wmf.isEmpty(); }
  bool hasPng() const { return !png.isEmpty(); }

  // --- as the bytes of a bitmap. One that is there as PNG only is converted; null and 0 for none.
  const void* getImageData(unsigned long& size);
  void setImageData(const void* data, unsigned long size); // the other forms go

  // --- as a raster image; null is none. False, and nothing has changed, for one that no bitmap can hold.
  KvSmartPtr<KvGiRasterImage> getRasterImage() const;
  bool setRasterImage(const KvGiRasterImage* image);

  // --- one form from the other. When that fails it is empty, and the source stays.
  bool convBmpToPng();
  bool convPngToBmp();
};
