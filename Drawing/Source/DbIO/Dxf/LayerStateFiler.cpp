/*
 * Keeps the DXF groups of a layer state as one chain of resource buffers between the stream and
 * its user. load() turns the whole text into the chain, and nextItem() then moves a cursor along
 * it. Written items collect in the base class until seek() or the destructor calls flush(), which
 * adds them to the chain and outputs them as text. Flushing does not move the cursor, so after
 * writing, seek() must come before reading.
 */
#include "LayerStateFiler.h"

#include "DbRbDxfFiler.h"
#include "DxfTextFiler.h"
#include "KvStreamBuf.h"

namespace {

// A range test, so it depends on the order of the enumerators from ObjectId to HardOwnershipId.
bool isId(int code) {
  const KvDxfCode::Type type = KvDxfCode::_getType(code);
  return type >= KvDxfCode::ObjectId && type <= KvDxfCode::HardOwnershipId;
}

class LayerStateFiler : public KvDbRbDxfFiler {
public:
  LayerStateFiler(KvDbDatabase* database, KvStreamBuf* stream) : KvDbRbDxfFiler(database), m_pStream(stream) {}
  ~LayerStateFiler() override {
    try {
      flush();
    } catch (...) { // call seek() to get the error
      KV_FAIL();
    }
  }
  FilerType filerType() const override { return static_cast<FilerType>(-1); }

  void load() {
    KvDxfLines lines;
    lines.load(m_pStream);
    KvDxfTextFiler text(nullptr);
    text.openR(lines, {lines.begin(), lines.end()}, "EOF");
    while (!text.atEndOfStretch()) {
      const int code = text.peek().code;
      // The group must still be consumed, as peek() does not advance and the loop would never end.
      if (KvDxfCode::_getType(code) == KvDxfCode::Unknown) {
        text.nextItem();
      } else if (isId(code)) { // as text.nextRb() would create an id for an unknown handle
        const KvResBufPtr item = KvResBuf::newRb(text.nextItem());
        item->setHandle(text.rdHandle());
        append(item);
      } else {
        append(text.nextRb());
      }
    }
    m_pNext = m_pFirst;
  }

  bool atEOF() override { return m_pNext.isNull(); }
  int nextItem() override {
    if (m_pNext.isNull()) throw KvError(eEndOfData);
    // Remembering the item lets pushBackItem() go back by one. A second call without nextItem() in
    // between changes nothing.
    m_pCurrent = m_pNext;
    m_pNext = m_pCurrent->next();
    return m_pCurrent->restype();
  }
  void pushBackItem() override { m_pNext = m_pCurrent; }
  void seek(KvInt64 offset, KvDb::FilerSeekType type) override {
    if (offset != 0 || type != KvDb::kSeekFromStart) throw KvError(eNotImplemented);
    flush();
    m_pNext = m_pFirst;
  }

private:
  // The argument can be a chain of several items, so the end moves to its last one. It must not be
  // null.
  void append(const KvResBufPtr& items) {
    m_pLast.isNull() ? m_pFirst = items : m_pLast->setNext(items);
    m_pLast = items->last();
  }

  void flush() {
    const KvResBufPtr written = takeWritten();
    if (written.isNull()) return;
    append(written);
    KvDxfOutput output;
    KvDxfTextFiler text(nullptr);
    text.openW(output);
    // Starts at the new items and not at m_pFirst, so that items already in the chain are not
    // output again.
    for (KvResBufPtr item = written; !item.isNull(); item = item->next())
      isId(item->restype()) ? text.wrHandle(item->restype(), item->getHandle()) : text.writeRb(item);
    output.moveTo(m_pStream);
  }

  const KvSmartPtr<KvStreamBuf> m_pStream;
  KvResBufPtr m_pFirst, m_pLast, m_pNext;
};

} // namespace

KvSmartPtr<KvDbDxfFiler> kvdxfLayerStateReader(KvDbDatabase* database, KvStreamBuf* stream) {
  if (!stream) throw KvError(eNullPointer);
  const KvSmartPtr<LayerStateFiler> filer = KvRxObjectImpl<LayerStateFiler>::createObject(database, stream);
  filer->load();
  return filer.get();
}

KvSmartPtr<KvDbDxfFiler> kvdxfLayerStateWriter(KvDbDatabase* database, KvStreamBuf* stream) {
  if (!stream) throw KvError(eNullPointer);
  return KvRxObjectImpl<LayerStateFiler>::createObject(database, stream).get();
}
