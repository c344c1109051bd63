/*
 * Refers to an object either by a local id or through an xref block. A local reference has an
 * empty handle; an xref reference has the id of the block and the handle of the object in the
 * drawing behind it, and resolveObjectId loads that drawing if necessary to find the id. The
 * reference can also be written to and read from a chain of result buffers between two marks.
 */
#include "DbXrefObjectId.h"

#include "DbBlockTableRecordImpl.h"
#include "DbDatabase.h"
#include "ResBuf.h"
#include "XRefMan.h"

KvDbObjectId KvDbXrefObjectId::getLocalId() const {
  if (isXref()) throw KvError(eViewInXref);
  return m_id;
}

void KvDbXrefObjectId::setLocalId(const KvDbObjectId& id) {
  m_id = id;
  m_handle = KvDbHandle();
}

KvDbObjectId KvDbXrefObjectId::getXrefId(KvDbHandle& handle) const {
  if (!isXref()) throw KvError(eViewInXref);
  handle = m_handle;
  return m_id;
}

void KvDbXrefObjectId::setXrefId(const KvDbObjectId& xrefBlock, const KvDbHandle& handle) {
  if (xrefBlock.isNull()) throw KvError(eNullObjectId);
  if (handle.isNull()) throw KvError(eNullHandle);
  m_id = xrefBlock;
  m_handle = handle;
}

KvResult kvdbEnsureXrefLoaded(KvDbBlockTableRecord* block) {
  using Block = KvDbBlockTableRecordImpl;
  const Block* impl = reading<Block>(block);
  // Only an xref that has neither been resolved nor failed is loaded. A recorded failure is not
  // tried again and still gives eOk, so callers have to check xrefDatabase.
  const bool isSettled = impl->isXrefResolved() ||
                         impl->hasState(Block::kXrefUnloaded | Block::kXrefLoadFailed | Block::kXrefFileNotFound);
  return impl->isXref() && !isSettled ? KvDbXRefMan::load(block) : eOk;
}

KvDbObjectId KvDbXrefObjectId::resolveObjectId() const {
  if (!isXref()) return m_id;
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(m_id.openObject());
  try {
    if (block.isNull() || kvdbEnsureXrefLoaded(block) != eOk) return KvDbObjectId();
  } catch (const KvError& error) {
    if (error.code() != eVetoed) throw;
  }
  KvDbDatabase* drawing = block->xrefDatabase();
  return drawing ? drawing->getKvDbObjectId(m_handle, false) : KvDbObjectId();
}

// --- as result buffers, where the bytes of the handle are reversed

namespace {

constexpr const KvChar *kXrefIdOpens = L"{AcDbXrefObjectId", *kXrefIdCloses = L"}";

bool isMark(const KvResBuf* item, const KvChar* text) { return item->restype() == 102 && item->getString() == text; }

KvResBufPtr seekMark(KvResBufPtr item, const KvChar* text) {
  while (!item.isNull() && !isMark(item, text)) item = item->next();
  return item;
}

} // namespace

void KvDbXrefObjectId::serializeToResbuf(KvResBufPtr& first, KvResBufPtr& last) const {
  // Example: the handle 0x1A2B becomes 0x2B1A000000000000, so group 90 gets 0 and group 91 gets
  // 0x2B1A0000.
  const KvUInt64 reversed = __builtin_bswap64(m_handle);
  first = KvResBuf::newRb(102, kXrefIdOpens);
  last = first->setNext(KvResBuf::newRb(330, m_id));
  last = last->setNext(KvResBuf::newRb(90, static_cast<KvUInt32>(reversed)));
  last = last->setNext(KvResBuf::newRb(91, static_cast<KvUInt32>(reversed >> 32)));
  last = last->setNext(KvResBuf::newRb(102, kXrefIdCloses));
}

void KvDbXrefObjectId::serializeFromResbuf(KvResBufPtr start, KvResBufPtr& next, const KvDbDatabase* database) {
  KvDbObjectId id;
  // The two halves can come in either order. The cast to unsigned below keeps a negative 32-bit
  // value from filling the upper half with ones.
  KvUInt64 reversed = 0;
  for (next = start; !next.isNull() && !isMark(next, kXrefIdCloses); next = next->next()) {
    const int code = next->restype();
    if (code == 330)
      id = next->getObjectId(database);
    else if (code == 90 || code == 91)
      reversed |= KvUInt64(static_cast<KvUInt32>(next->getInt32())) << (code == 91 ? 32 : 0);
    else if (!isMark(next, kXrefIdOpens))
      throw KvError_InvalidResBuf();
  }
  // Without a closing mark the reference stays as it was.
  if (next.isNull()) return;
  m_id = id;
  m_handle = __builtin_bswap64(reversed);
  next = next->next();
}

void KvDbXrefObjectId::seekToResbuf(KvResBufPtr& start, KvResBufPtr& end) {
  start = seekMark(start, kXrefIdOpens);
  // `end` is not touched if there is no opening mark.
  if (!start.isNull()) end = seekMark(start, kXrefIdCloses);
}
