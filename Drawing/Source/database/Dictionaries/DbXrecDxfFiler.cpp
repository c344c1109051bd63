#include "DbXrecDxfFiler.h"

KvDbXrecDxfFiler::KvDbXrecDxfFiler(KvDbXrecord* xrecord, KvDbDatabase* database)
    : m_pXrecord(xrecord), m_pIterator(xrecord->newIterator()), m_pDatabase(database), m_pCurrent(KvResBuf::newRb(0)) {}

KvDbXrecDxfFiler::~KvDbXrecDxfFiler() {
  try {
    if (push() != eOk) KV_FAIL();
  } catch (const KvError&) { // call push() to get the error
    KV_FAIL();
  }
}

void KvDbXrecDxfFiler::release() {
  KV_ASSERT((m_nRefCounter > 0));
  if (--m_nRefCounter == 0) delete this;
}

KvDb::DwgVersion KvDbXrecDxfFiler::dwgVersion(KvDb::MaintReleaseVer* maintRelease) const {
  if (maintRelease) *maintRelease = KvDb::kMReleaseCurrent;
  return KvDb::kDHL_CURRENT;
}

// --- reading

int KvDbXrecDxfFiler::nextItem() {
  if (m_isPushedBack) {
    m_isPushedBack = false;
  } else {
    const KvResBufPtr item = m_pIterator->getCurResbuf(m_pDatabase);
    if (item.isNull()) throw KvError(m_pIterator->done() ? eEndOfData : eBadTypedData);
    m_pCurrent = item;
    m_pIterator->next();
  }
  return m_pCurrent->restype();
}

void KvDbXrecDxfFiler::pushBackItem() {
  if (m_isPushedBack) throw KvError(eNotImplemented);
  m_isPushedBack = true;
}

void KvDbXrecDxfFiler::rdScale3d(KvGeScale3d& value) {
  const KvGePoint3d& point = m_pCurrent->getPoint3d();
  value.set(point.x, point.y, point.z);
}

// --- writing

void KvDbXrecDxfFiler::add(const KvResBufPtr& item) {
  if (m_pLast.isNull())
    m_pFirst = item;
  else
    m_pLast->setNext(item);
  m_pLast = item;
}

KvResult KvDbXrecDxfFiler::push() {
  const KvResBufPtr written = m_pFirst;
  m_pFirst = m_pLast = nullptr;
  return written.isNull() ? eOk : m_pXrecord->appendRbChain(written, m_pDatabase);
}

void KvDbXrecDxfFiler::wrHandle(int code, KvDbHandle value) {
  const KvResBufPtr item = KvResBuf::newRb(code);
  item->setHandle(value);
  add(item);
}

void KvDbXrecDxfFiler::wrScale3d(int code, const KvGeScale3d& value, int precision) {
  wrPoint3d(code, KvGePoint3d(value.sx, value.sy, value.sz), precision);
}

void KvDbXrecDxfFiler::wrBinaryChunk(int code, const KvUInt8* data, KvUInt32 length) {
  const KvResBufPtr item = KvResBuf::newRb(code);
  KvBinaryData bytes;
  bytes.assign(data, data + length);
  item->setBinaryChunk(bytes);
  add(item);
}
