/*
 * Lets code written for DXF filers read and write the values of an xrecord. Reading follows an
 * iterator, while written items are gathered and reach the xrecord only in push(), at the latest
 * when the filer is destroyed.
 */
#include "DbXrecDxfFiler.h"

KvDbXrecDxfFiler::KvDbXrecDxfFiler(KvDbXrecord* xrecord, KvDbDatabase* database)
    : KvDbRbDxfFiler(database), m_pXrecord(xrecord), m_pIterator(xrecord->newIterator()) {}

KvDbXrecDxfFiler::~KvDbXrecDxfFiler() {
  try {
    if (push() != eOk) KV_FAIL();
  } catch (...) { // call push() to get the error
    KV_FAIL();
  }
}

void KvDbXrecDxfFiler::release() {
  KV_ASSERT((m_nRefCounter > 0));
  if (--m_nRefCounter == 0) delete this;
}

// --- reading

int KvDbXrecDxfFiler::nextItem() {
  if (m_isPushedBack) {
    m_isPushedBack = false;
  } else {
    const KvResBufPtr item = m_pIterator->getCurResbuf(database());
    // The iterator returns null both at the end and at a value it cannot read, so done() has to
    // tell them apart.
    if (item.isNull()) throw KvError(m_pIterator->done() ? eEndOfData : eBadTypedData);
    m_pCurrent = item;
    m_pIterator->next();
  }
  return m_pCurrent->restype();
}

void KvDbXrecDxfFiler::pushBackItem() {
  if (m_isPushedBack) throw KvError(eNotImplemented);
  // The iterator has already moved on, so nextItem() returns the kept item again. Only one item
  // can be held back.
  m_isPushedBack = true;
}

// --- writing

KvResult KvDbXrecDxfFiler::push() {
  const KvResBufPtr written = takeWritten();
  return written.isNull() ? eOk : m_pXrecord->appendRbChain(written, database());
}
