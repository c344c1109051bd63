// A viewport and its layout. No block has a layout yet, so no viewport is listed, numbered or active.
#include "DbBlockTableRecord.h"
#include "DbViewportImpl.h"

KvDbObjectId KvDbViewportImpl::getLayoutId(const KvDbViewport* viewport) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(viewport->ownerId().openObject());
  return block.isNull() ? KvDbObjectId() : block->getLayoutId();
}

bool KvDbViewportImpl::isOverallVport(const KvDbViewport*) { return false; }
KvInt16 KvDbViewportImpl::viewportNumber(const KvDbViewport*, bool) { return -1; }
KvInt16 KvDbViewportImpl::statusField(const KvDbViewport*) { return 0; }
