// The device that provides the preview images of saved drawings.
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "Gi/KvGiVariant.h"
#include "Gs/KvGsDeviceWrapper.h"
#include "KvCmEntityColor.h"
#include "Windows/DrawingWindows.h"

namespace {

std::vector<KvUInt32> paletteOf(KvUInt32 depth) {
  // Two colours are black and white here, not the first two indexed colours.
  if (depth == 1) return {0x000000, 0xFFFFFF};
  std::vector<KvUInt32> colors;
  // Depths above 8 give an empty palette, since the loop never starts; depth 4 gives 16 colours
  // and depth 8 gives 256.
  for (KvUInt32 i = 0; depth <= 8 && i < 1u << depth; ++i) {
    const KvUInt32 rgb = KvCmEntityColor::lookUpRGB(static_cast<KvUInt8>(i));
    // Swaps red and blue: 0x112233 becomes 0x332211.
    colors.push_back(rgb >> 16 | (rgb & 0xFF00) | (rgb & 0xFF) << 16);
  }
  return colors;
}

// The picture exists before the device does, so update draws nothing. It converts the image to the
// size of the device and the depth in the properties, then leaves the result there as RasterImage.
// Size and depth must therefore be set before update.
class ThumbnailDevice : public KvGsDeviceWrapperMinimalImpl<> {
public:
  explicit ThumbnailDevice(const KvGiRasterImagePtr& image) : m_pImage(image) {}
  KvSmartPtr<KvRxDictionary> properties() override { return m_pProperties; }
  void update(const KvGsDCRect*) override {
    const KvSmartPtr<KvGiVariant> wanted = KvGiVariant::cast(m_pProperties->getAt(L"BitPerPixel"));
    const KvUInt32 depth = wanted.isNull() ? m_pImage->colorDepth() : static_cast<KvUInt32>(wanted->asInt());
    KvGsDCRect size;
    getSize(size);
    // The rectangle can be reversed, hence the absolute value. The subtraction is done in 64 bits
    // because the difference of two 32-bit coordinates can overflow.
    const auto length = [](KvInt32 a, KvInt32 b) { return static_cast<KvUInt32>(std::abs(KvInt64(a) - b)); };
    m_pProperties->putAt(L"RasterImage", m_pImage->convert(length(size.max.x, size.min.x),
                                                           length(size.max.y, size.min.y), depth, paletteOf(depth)));
  }

private:
  const KvGiRasterImagePtr m_pImage;
  const KvSmartPtr<KvRxDictionary> m_pProperties = kvrxCreateSyncRxDictionary();
};

// The largest square in the middle of a rectangle, which can be reversed.
KvGsDCRect squareIn(KvGsDCRect area) {
  const KvInt32 width = area.max.x - area.min.x, height = area.max.y - area.min.y;
  // Half the excess is cut from each end of the longer side: 800 by 600 gives 100, so x runs from
  // 100 to 700. An odd excess leaves the side one pixel longer.
  const KvInt32 rest = (std::abs(width) - std::abs(height)) / 2;
  const auto shorten = [](KvInt32& from, KvInt32& to, KvInt32 by) {
    if (from > to) by = -by;
    from += by;
    to -= by;
  };
  rest > 0 ? shorten(area.min.x, area.max.x, rest) : shorten(area.min.y, area.max.y, -rest);
  return area;
}

KvGiRasterImagePtr imageOfActiveViewport(const KvDbDatabase* drawing) {
  const KvDbObjectPtr viewport = drawing->activeViewportId().openObject();
  const KvGsView* view = viewport.isNull() ? nullptr : KvDbDrawingWindows::linkedViewOf(viewport);
  KvGsDevice* device = view ? view->device() : nullptr;
  // A drawing whose active viewport is not linked to a view on a device has no picture to copy.
  if (!device) return nullptr;
  KvGsDCRect size;
  device->getSize(size);
  KvGiRasterImagePtr image;
  device->getSnapShot(image, squareIn(size));
  // An empty snapshot counts as none, so gsBitmapDevice falls back to the device of its base
  // class.
  return !image.isNull() && image->pixelWidth() > 0 && image->pixelHeight() > 0 ? image : KvGiRasterImagePtr();
}

} // namespace

KvSmartPtr<KvGsDevice> KvDbHostAppServices::gsBitmapDevice(KvRxObject* view, KvRxObject* db, KvUInt32 flags) {
  // Without the thumbnail flag the pointer is null, and the base class provides the device.
  if (const KvDbDatabasePtr drawing(flags & kThumbnail ? db : nullptr); !drawing.isNull())
    if (const KvGiRasterImagePtr image = imageOfActiveViewport(drawing); !image.isNull())
      return KvRxObjectImpl<ThumbnailDevice, KvGsDevice>::createObject(image);
  return KvDbBaseHostAppServices::gsBitmapDevice(view, db, flags);
}
