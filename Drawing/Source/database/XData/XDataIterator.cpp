/*
 * Walks through the entries of extended data in a byte array and converts them to and from result
 * buffers and DXF groups. The byte layout is left to KvXDataIteratorImpl; the functions here
 * choose a getter or setter by the type of the entry and then step to the next one. Layers need
 * translation on the way, since they are names outside and handles inside, and this takes the
 * drawing. An iterator is bound either to one item of the array or, as a scratch iterator, to a
 * bare list of entries.
 */
#include "XDataIterator.h"

#include "Module/ClassTable.h"
#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbSymbolTableRecord.h"
#include "DbSymUtl.h"

KV_DEFINE_ABSTRACT_CLASS(KvXDataIterator, KvRxObject);

// --- layers. Result buffers and DXF files contain their names, and extended data contains their handles.

namespace {

// Null is accepted and yields null, which the layer functions treat as having no drawing. An
// object of another class throws.
KvDbDatabasePtr drawing(KvRxObject* database) {
  const KvDbDatabasePtr found = KvDbDatabase::cast(database);
  if (found.isNull() && database) throw KvError_NotThatKindOfClass(database->isA(), KvDbDatabase::desc());
  return found;
}

KvString layerName(KvRxObject* database, const KvDbHandle& handle) {
  const KvDbDatabasePtr owner = drawing(database);
  const KvDbObjectId id = owner.isNull() ? KvDbObjectId() : owner->getKvDbObjectId(handle);
  // A handle can denote a record of another symbol table, which passes this cast too. That is why
  // the owner is compared with the layer table before the name is used.
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
  // the record itself can be that of the host drawing
  return !record.isNull() && id->ownerId() == owner->getLayerTableId() ? record->getName() : KvString();
}

KvDbHandle layerHandle(KvRxObject* database, const KvString& name) {
  const KvDbDatabasePtr owner = drawing(database);
  // the table does not exist yet at the beginning of a file
  const bool hasLayers = !owner.isNull() && !owner->getLayerTableId().isNull();
  return hasLayers ? KvDbSymUtil::getLayerId(name, owner).getNonForwardedHandle() : KvDbHandle();
}

} // namespace

KvXDataIteratorPtr kvdbNewXDataIterator(KvBinaryData* bytes, KvUInt32 position, KvUInt32 end, int form,
                                        bool treatLayerNameAsHandle) {
  class Iterator : public KvObjectWithImpl<KvXDataIterator, KvXDataIteratorImpl> {
  public:
    KvXDataIteratorImpl& impl() { return m_Impl; }
  };
  const KvSmartPtr<Iterator> iterator = KvRxObjectImpl<Iterator>::createObject();
  // The iterator works on the caller's array through the pointer, so the array must outlive it.
  iterator->impl().init(bytes, position, end, form);
  iterator->setTreatLayerNameAsHandle(treatLayerNameAsHandle);
  return KvXDataIteratorPtr(iterator.get());
}

KvXDataIteratorPtr kvdbNewXDataScratchIterator(KvBinaryData* bytes, bool isR15, bool treatLayerNameAsHandle) {
  const int form = isR15 ? KvXDataIteratorImpl::kAnsiText : KvXDataIteratorImpl::kXData;
  // The end 0 stands for entries without an item around them. atEndOfApp() is then true at every
  // position, so loops over such an array need done() or isReadable().
  return kvdbNewXDataIterator(bytes, 0, 0, form | KvXDataIteratorImpl::kNamesLayers, treatLayerNameAsHandle);
}

// --- iterating

bool KvXDataIterator::done() const { return !m_pImpl->m_pBytes || position() >= m_pImpl->m_pBytes->size(); }
// done() refers to the whole array, this to the item. Entries of the next application may follow
// at this position.
bool KvXDataIterator::atEndOfApp() const { return done() || m_pImpl->m_end <= position(); }

bool KvXDataIterator::isReadable() const {
  KvXDataIteratorImpl::Entry entry;
  return !done() && m_pImpl->look(entry);
}

bool KvXDataIterator::seek(int restype, bool fromStart) {
  // Without `fromStart` the current entry is tested too, so a caller that wants the next match
  // must call next() first. A match leaves the iterator on the entry found.
  if (fromStart) start();
  for (; isReadable(); next())
    if (curRestype() == restype) return true;
  return false;
}

bool KvXDataIterator::seek(int restype, const KvChar* text, bool fromStart) {
  // next() has to come before the repeated search, which would otherwise find the same entry
  // again. With the texts "A" and "B" and a search for "B", the first search stops at "A", next()
  // leaves it, and the second stops at "B".
  for (bool found = seek(restype, fromStart); found; next(), found = seek(restype, false))
    if (m_pImpl->type() == KvDxfCode::String && getString().iCompare(text) == 0) return true;
  return false;
}

void KvXDataIterator::cut(KvUInt32 from, KvUInt32 to) {
  kvResizeBytes(*m_pImpl->m_pBytes, from, to - from, 0);
  // The end of the item moves with the removed bytes: cutting 10 to 18 turns an end of 40 into 32.
  // An end of 0 means no item and must stay 0.
  if (m_pImpl->m_end) m_pImpl->m_end -= to - from;
  setPosition(from);
}

// --- values

double KvXDataIterator::real(KvUInt32 offset) const {
  const double value = m_pImpl->get<double>(offset);
  // Bit patterns that fail this test are read as 0, so callers do not calculate with them. The
  // stored bytes stay as they are.
  return kvIsNormalDoubleBits(reinterpret_cast<const KvUInt8*>(&value)) ? value : 0;
}

KvBinaryData KvXDataIterator::getBinaryChunk() const {
  const KvUInt32 size = m_pImpl->dataSize();
  const KvUInt8* bytes = m_pImpl->data(size);
  KvBinaryData chunk;
  // The first byte is the length and is counted in `size`. A chunk of 3 bytes has size 4, and
  // bytes 1 to 3 are copied.
  chunk.assign(bytes + 1, bytes + size);
  return chunk;
}

void KvXDataIterator::setBinaryChunk(int restype, const KvUInt8* bytes, KvUInt32 n) {
  // The length is stored in a single byte. The check precedes beforeWriteItem, so a chunk that is
  // too long leaves the array untouched.
  if (n > 255) throw KvError(eInvalidInput);
  KvUInt8* value = m_pImpl->beforeWriteItem(restype, n + 1);
  *value = static_cast<KvUInt8>(n);
  std::copy_n(bytes, n, value + 1);
}

// --- whole entries

KvResBufPtr KvXDataIterator::readItem(KvRxObject* database) {
  // The value is read at the current position, and next() follows only after that, so repeated
  // calls deliver successive entries.
  const int restype = curRestype();
  KvResBufPtr item = KvResBuf::newRb(restype);
  switch (m_pImpl->type()) {
  case KvDxfCode::Name:
  case KvDxfCode::String:
    // A layer stored by its name has no handle to return, so a caller that wants handles gets 0.
    if (m_layersAsHandles && m_pImpl->isNamedLayer())
      item->setHandle(0);
    else
      item->setString(getString());
    break;
  case KvDxfCode::Bool: item->setBool(getBool()); break;
  case KvDxfCode::Integer8: item->setInt8(getInt8()); break;
  case KvDxfCode::Integer16: item->setInt16(getInt16()); break;
  case KvDxfCode::Integer32: item->setInt32(getInt32()); break;
  case KvDxfCode::Integer64: item->setInt64(getInt64()); break;
  case KvDxfCode::Double:
  case KvDxfCode::Angle: item->setDouble(getDouble()); break;
  case KvDxfCode::Point: item->setPoint3d(getPoint3d()); break;
  case KvDxfCode::BinaryChunk: item->setBinaryChunk(getBinaryChunk()); break;
  case KvDxfCode::LayerName:
    // Without a drawing, or if the handle is not that of a layer, the text is empty. When layers
    // are treated as handles, the case continues below and needs no drawing.
    if (!m_layersAsHandles) {
      item->setString(layerName(database, getHandle()));
      break;
    }
    [[fallthrough]];
  case KvDxfCode::Handle:
  case KvDxfCode::ObjectId:
  case KvDxfCode::SoftPointerId:
  case KvDxfCode::HardPointerId:
  case KvDxfCode::SoftOwnershipId:
  case KvDxfCode::HardOwnershipId: item->setHandle(getHandle()); break;
  case KvDxfCode::Unknown:
    KV_FAIL();
    // Moving to the end of the whole array, not just of the item, ends loops that test done() or
    // atEndOfApp(). The result then has a type but no value.
    setPosition(m_pImpl->m_pBytes->size());
    return item;
  }
  next();
  return item;
}

void KvXDataIterator::writeItem(const KvResBuf* item, KvRxObject* database) {
  const int restype = item->restype();
  // The type follows from the restype of the buffer, not from the entry at the current position.
  switch (m_pImpl->typeOf(restype)) {
  case KvDxfCode::Name:
  case KvDxfCode::String: setString(restype, item->getString()); break;
  case KvDxfCode::Bool: setBool(restype, item->getBool()); break;
  case KvDxfCode::Integer8: setInt8(restype, item->getInt8()); break;
  case KvDxfCode::Integer16: setInt16(restype, item->getInt16()); break;
  case KvDxfCode::Integer32: setInt32(restype, item->getInt32()); break;
  case KvDxfCode::Integer64: setInt64(restype, item->getInt64()); break;
  case KvDxfCode::Double:
  case KvDxfCode::Angle: setDouble(restype, item->getDouble()); break;
  case KvDxfCode::Point: setPoint3d(restype, item->getPoint3d()); break;
  // Returns directly because writeBinary has already moved past what it wrote; another next()
  // would skip an entry.
  case KvDxfCode::BinaryChunk: return writeBinary(restype, item->getBinaryChunk());
  case KvDxfCode::LayerName:
    if (!m_layersAsHandles) {
      const KvString name = item->getString();
      // A name can become a handle only with a drawing. Without one it is stored as text under
      // kNamedLayer, which readItem recognizes by isNamedLayer(). An empty name needs no lookup
      // and is stored as a handle in both cases.
      database || name.isEmpty() ? setHandle(restype, layerHandle(database, name))
                                 : m_pImpl->setString(KvXDataIteratorImpl::kNamedLayer, name);
      break;
    }
    [[fallthrough]];
  case KvDxfCode::Handle:
  case KvDxfCode::ObjectId:
  case KvDxfCode::SoftPointerId:
  case KvDxfCode::HardPointerId:
  case KvDxfCode::SoftOwnershipId:
  case KvDxfCode::HardOwnershipId: setHandle(restype, item->getHandle()); break;
  // Nothing is written and the position stays.
  case KvDxfCode::Unknown: KV_FAIL(); return;
  }
  next();
}

void KvXDataIterator::writeBinary(int restype, const KvBinaryData& bytes) {
  KvUInt32 written = 0;
  do {
    // At the end of the array long data is split: 600 bytes become chunks of 255, 255 and 90.
    // Elsewhere the data must fit into one entry, and setBinaryChunk throws if it has more than
    // 255 bytes. The loop runs at least once, so empty data still gives one empty chunk.
    const KvUInt32 n = std::min<KvUInt32>(bytes.size() - written, done() ? 255 : bytes.size());
    setBinaryChunk(restype, bytes.getPtr() + written, n);
    next();
    written += n;
  } while (written < bytes.size());
}

// --- DXF: only types that exist in extended data

bool KvXDataIterator::dxfInItem(KvDbDxfFiler* filer) {
  const int restype = filer->nextItem();
  // Group codes below 1000 do not belong to extended data. The filer has already advanced to this
  // group when the caller gets false.
  if (restype < 1000) return false;
  switch (KvDxfCode::_getType(restype)) {
  case KvDxfCode::String: {
    const KvString text = filer->rdString();
    // The text has been taken from the filer at this point, but no entry is written. 32767
    // characters are still accepted.
    if (text.getLength() > 0x7FFF) return false; // longer than the limit for an application
    setString(restype, text);
    break;
  }
  case KvDxfCode::Integer16: setInt16(restype, filer->rdInt16()); break;
  case KvDxfCode::Integer32: setInt32(restype, filer->rdInt32()); break;
  case KvDxfCode::Double: setDouble(restype, filer->rdDouble()); break;
  case KvDxfCode::Point: {
    KvGePoint3d point;
    filer->rdPoint3d(point);
    setPoint3d(restype, point);
    break;
  }
  case KvDxfCode::BinaryChunk: {
    KvBinaryData bytes;
    filer->rdBinaryChunk(bytes);
    writeBinary(restype, bytes);
    // writeBinary has already stepped past its chunks, so the common next() below must not run.
    return true;
  }
  // While the drawing has no layer table, the name is lost and a default handle is stored.
  case KvDxfCode::LayerName: setHandle(restype, layerHandle(filer->database(), filer->rdString())); break;
  case KvDxfCode::Handle: setHandle(restype, filer->rdHandle()); break;
  default: KV_FAIL(); return false;
  }
  next();
  return true;
}

bool KvXDataIterator::dxfOutItem(KvDbDxfFiler* filer) {
  constexpr int kPosition = 1011, kDisplacement = 1012, kDistance = 1041; // the others can be directions or factors
  const int restype = curRestype();
  const bool isLength = restype == kPosition || restype == kDisplacement || restype == kDistance;
  // Group 1041, a distance, is written with -1, whereas 1040 gets all digits.
  const int precision = isLength ? -1 : filer->kAllDigits;
  switch (m_pImpl->type()) {
  case KvDxfCode::String: filer->wrString(restype, getString()); break;
  case KvDxfCode::Integer16: filer->wrInt16(restype, getInt16()); break;
  case KvDxfCode::Integer32: filer->wrInt32(restype, getInt32()); break;
  case KvDxfCode::Double: filer->wrDouble(restype, getDouble(), precision); break;
  case KvDxfCode::Point: filer->wrPoint3d(restype, getPoint3d(), precision); break;
  case KvDxfCode::BinaryChunk: filer->wrBinaryChunk(restype, getBinaryChunk()); break;
  case KvDxfCode::Handle: filer->wrHandle(restype, getHandle()); break;
  case KvDxfCode::LayerName: {
    const KvString name = layerName(filer->database(), getHandle());
    KV_ASSERT(!name.isEmpty());
    // A layer that cannot be resolved is left out of the DXF output, but the iterator still
    // advances and returns true, so the entries after it are written.
    if (!name.isEmpty()) filer->wrString(restype, name);
    break;
  }
  // The position does not move here, so a caller that loops must stop at false or it would meet
  // the same entry again.
  default: KV_FAIL(); return false;
  }
  next();
  return true;
}
