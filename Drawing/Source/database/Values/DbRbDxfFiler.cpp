/*
 * Writes DXF items into a chain of result buffers in memory, and reads values from the current
 * buffer. Each write method here builds one buffer and appends it through add; takeWritten then
 * hands over the finished chain.
 */
#include "DbRbDxfFiler.h"

KvDb::DwgVersion KvDbRbDxfFiler::dwgVersion(KvDb::MaintReleaseVer* maintRelease) const {
  if (maintRelease) *maintRelease = KvDb::kMReleaseCurrent;
  return KvDb::kDHL_CURRENT;
}

void KvDbRbDxfFiler::rdScale3d(KvGeScale3d& value) {
  const KvGePoint3d& point = m_pCurrent->getPoint3d();
  value.set(point.x, point.y, point.z);
}

// Appending at the remembered tail avoids walking the chain for each item.
void KvDbRbDxfFiler::add(const KvResBufPtr& item) {
  if (m_pLast.isNull())
    m_pFirst = item;
  else
    m_pLast->setNext(item);
  m_pLast = item;
}

// Both ends are reset, so the next item written starts a new chain.
KvResBufPtr KvDbRbDxfFiler::takeWritten() {
  m_pLast = nullptr;
  return std::exchange(m_pFirst, nullptr);
}

void KvDbRbDxfFiler::wrHandle(int code, KvDbHandle value) {
  const KvResBufPtr item = KvResBuf::newRb(code);
  item->setHandle(value);
  add(item);
}

void KvDbRbDxfFiler::wrObjectId(int code, KvDbObjectId value) {
  const KvResBufPtr item = KvResBuf::newRb(code);
  kvdbSetExistingReference(item, value, database());
  add(item);
}

void KvDbRbDxfFiler::wrScale3d(int code, const KvGeScale3d& value, int precision) {
  wrPoint3d(code, KvGePoint3d(value.sx, value.sy, value.sz), precision);
}

void KvDbRbDxfFiler::wrBinaryChunk(int code, const KvUInt8* data, KvUInt32 length) {
  const KvResBufPtr item = KvResBuf::newRb(code);
  KvBinaryData bytes;
  bytes.assign(data, data + length);
  item->setBinaryChunk(bytes);
  add(item);
}
