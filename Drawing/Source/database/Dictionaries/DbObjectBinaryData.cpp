// Binary data that applications attach to an object: an xrecord of binary chunks in its extension dictionary.
#include "DbDictionary.h"
#include "DbDxfFiler.h"
#include "DbXrecord.h"
#include "Objects/DbObjectImpl.h"
#include "ResBuf.h"
#include <algorithm>

// Cuts the data into chunks of at most 127 bytes and stores each as an item with code 310. For
// example, 300 bytes become items of 127, 127 and 46 bytes.
KvResult KvDbObject::setBinaryData(const KvString& name, const KvBinaryData& data) {
  constexpr KvUInt32 kChunkSize = 127; // maximum length of a line in DXF files
  if (name.isEmpty()) return eInvalidInput;
  if (!isDBRO()) return eNoDatabase;
  KvDbObjectImpl::announceChange(this);
  // This first node carries no data and is not stored. With empty data nothing follows it, so the
  // xrecord gets no values.
  const KvResBufPtr head = KvResBuf::newRb();
  KvResBufPtr last = head;
  for (KvUInt32 from = 0, size = data.size(); from < size; from += kChunkSize) {
    KvBinaryData chunk;
    chunk.assign(data.begin() + from, data.begin() + from + std::min(kChunkSize, size - from));
    last = last->setNext(KvResBuf::newRb(310));
    last->setBinaryChunk(chunk);
  }
  const KvDbXrecordPtr xrecord = createXrecord(name);
  assertWriteEnabled(false, true);
  return xrecord->setFromRbChain(head->next());
}

// A missing dictionary or entry gives eOk with empty data, so success alone does not show that the
// name exists.
KvResult KvDbObject::getBinaryData(const KvString& name, KvBinaryData& data) const {
  data.clear();
  if (name.isEmpty()) return eInvalidInput;
  try {
    const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(extensionDictionary().openObject());
    const KvDbObjectPtr entry = dictionary.isNull() ? KvDbObjectPtr() : dictionary->getAt(name, KvDb::kForRead);
    if (entry.isNull()) return eOk;
    // The chunks are collected here first, so that an error halfway leaves the caller's data
    // empty.
    KvBinaryData read;
    for (KvResBufPtr item = KvDbXrecordPtr(entry)->rbChain(); !item.isNull(); item = item->next()) {
      if (KvDxfCode::_getType(item->restype()) != KvDxfCode::BinaryChunk) return eBadTypedData;
      read.append(item->getBinaryChunk());
    }
    data = std::move(read);
    return eOk;
  } catch (const KvError& error) {
    return error.code();
  }
}
