// The preview image of a drawing.
#include "Database/DbDatabaseState.h"
#include "DbFileFacts.h"

const void* KvDbDatabase::thumbnailBitmap(unsigned long& size) const {
  return KvDbFileFacts::of(this).thumbnail.getImageData(size);
}
void KvDbDatabase::setThumbnailBitmap(const void* data, unsigned long size) {
  KvDbFileFacts::of(this).thumbnail.setImageData(data, size);
}

bool KvDbDatabase::retainOriginalThumbnailBitmap() const {
  return KvDbDatabaseState::getImpl(this)->retainOriginalThumbnailBitmap();
}
void KvDbDatabase::setRetainOriginalThumbnailBitmap(bool retain) {
  KvDbDatabaseState::getImpl(this)->setRetainOriginalThumbnailBitmap(retain);
}

void kvDbGetPreviewBitmap(KvStreamBuf* stream, KvThumbnailImage* image) {
  if (!image) throw KvError(eNullPointer);
  KvDbFilerController::createFilerController(stream, false)->getPreviewImg(image);
}
