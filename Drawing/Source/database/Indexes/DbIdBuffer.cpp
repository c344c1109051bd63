/*
 * Implements an ordered list of object ids, with an iterator that works directly on the list and
 * filing in DWG and DXF. Adding does not look for duplicates. Filers in memory get the list as it
 * is, while DXF files leave out erased objects.
 */
#include "DbIdBuffer.h"

#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbIdBufferImpl.h"
#include "KvRxObjectImpl.h"

KV_DB_DEFINE_OBJECT(KvDbIdBuffer, KvDbObject);

void KvDbIdBuffer::addId(const KvDbObjectId& id) { writing<Impl>(this)->m_ids.append(id); }
void KvDbIdBuffer::addIds(const KvDbObjectIdArray& ids) { writing<Impl>(this)->m_ids.append(ids); }
int KvDbIdBuffer::numIds() const { return static_cast<int>(reading<Impl>(this)->m_ids.size()); }
void KvDbIdBuffer::removeAll() {
  Impl* impl = writing<Impl>(this);
  impl->m_ids.clear();
  // An emptied buffer is filed like a new one.
  impl->m_filedByte = 0;
}

// --- iteration

namespace {

// Works on the array of the buffer itself, not on a copy, so ids added during the iteration are
// reached. The smart pointer keeps the buffer, and with it the referenced array, alive.
class KvDbIdBufferIteratorImpl : public KvDbIdBufferIterator {
public:
  explicit KvDbIdBufferIteratorImpl(const KvDbIdBuffer* buffer)
      : m_pBuffer(buffer), m_ids(implOf<KvDbIdBufferImpl>(buffer)->m_ids) {}

  void start() override { m_next = 0; }
  bool done() const override { return m_next >= m_ids.size(); }
  void next() override {
    if (!done()) ++m_next;
  }
  KvDbObjectId id() const override { return done() ? KvDbObjectId() : std::as_const(m_ids)[m_next]; }
  // If the id is not found, the iterator stands at the end, where id() returns null.
  bool seek(const KvDbObjectId& id) override {
    if (!m_ids.find(id, m_next)) m_next = m_ids.size();
    return !done();
  }
  // The following id moves into the free place, so callers must not call next() after a removal:
  // with A, B, C and the iterator at B, A and C remain and id() returns C.
  void removeCurrentId() override {
    m_pBuffer->assertWriteEnabled();
    if (!done()) m_ids.removeAt(m_next);
  }

private:
  KvDbIdBufferPtr m_pBuffer;
  KvDbObjectIdArray& m_ids; // of the buffer
  KvUInt32 m_next = 0;
};

} // namespace

KvDbIdBufferIteratorPtr KvDbIdBuffer::newIterator() const {
  assertReadEnabled();
  return KvRxObjectImpl<KvDbIdBufferIteratorImpl, KvDbIdBufferIterator>::createObject(this);
}

// --- filing

void KvDbIdBuffer::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  // The byte is kept from reading only to be written back unchanged; DXF does not carry it.
  filer->wrUInt8(impl->m_filedByte);
  kvdbDwgOutSoftPointerIds(filer, impl->m_ids);
}

KvResult KvDbIdBuffer::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  // The byte comes before the ids, in the order of dwgOutFields.
  impl->m_filedByte = filer->rdUInt8();
  kvdbDwgInSoftPointerIds(filer, impl->m_ids, false);
  return eOk;
}

void KvDbIdBuffer::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  // A filer in memory also gets erased ids, so that nothing is lost from the list when the object
  // is read back.
  for (const KvDbObjectId& id : std::as_const(implOf<Impl>(this)->m_ids))
    if (!filer->isFile() || !id.isErased()) filer->wrObjectId(330, id);
}

// In files, appends to the ids that are in the buffer.
KvResult KvDbIdBuffer::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  // Data from memory is the complete state, so the old ids must go first or they would appear
  // twice.
  if (!filer->isFile()) implOf<Impl>(this)->m_ids.clear();
  while (!filer->atEOF())
    if (filer->nextItem() == 330)
      implOf<Impl>(this)->m_ids.append(filer->rdObjectId());
    else
      filer->reportUnknownGroup();
  return eOk;
}
