#include "Gi/KvGiRasterImage.h"

#include "KvError.h"
#include <utility>

KV_NO_CONS_DEFINE_MEMBERS(KvGiRasterImage, KvRxObject);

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

KvUInt8* KvGiRasterImageDesc::scanLine(KvUInt32 y) { return const_cast<KvUInt8*>(std::as_const(*this).scanLine(y)); }
