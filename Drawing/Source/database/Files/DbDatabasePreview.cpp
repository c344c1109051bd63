// The preview image of a drawing.
#include "Database/DbDatabaseState.h"
#include "Database/DbMutexPool.h"
#include "DbFileFacts.h"

// The method is const but works on the drawing's own image through a non-const reference. The lock
// ends with this call and does not cover later use of the returned pointer.
const void* KvDbDatabase::thumbnailBitmap(unsigned long& size) const {
  KvThumbnailImage& thumbnail = KvDbFileFacts::of(this).thumbnail;
  const KvDbMTMutexAutoLock lock(&thumbnail, this); // the image may have to be converted
  return thumbnail.getImageData(size);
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

// Reads through a temporary controller that is not attached to any drawing and is released when
// the statement ends.
void kvDbGetPreviewBitmap(KvStreamBuf* stream, KvThumbnailImage* image) {
  if (!image) throw KvError(eNullPointer);
  KvDbFilerController::createFilerController(stream, false)->getPreviewImg(image);
}
