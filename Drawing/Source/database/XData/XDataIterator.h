// KvXDataIterator: reads and changes the typed values in the extended data of an application, or in an xrecord. Its
// position is that of an entry, or the end. Getters read this entry and setters overwrite it, without changing the
// position:
//
//   for (; !it->atEndOfApp(); it->next())
//     if (it->curRestype() == 1070) it->setInt16(1070, it->getInt16() + 1);
//
// The functions throw eBadTypedData if the entry is incomplete or has an unknown code.
#pragma once

#include "ResBuf.h"
#include "XDataIteratorImpl.h"

class KvXDataIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvXDataIterator);

  // --- iterating
  void start() { m_pImpl->start(); }
  bool done() const;       // at the end of the array
  bool atEndOfApp() const; // after the last entry of the application
  bool isReadable() const; // false at the end, and for an incomplete entry or an unknown code
  void next() { m_pImpl->next(); }
  int curRestype() const { return m_pImpl->curRestype(); }
  // Finds the next entry with the code, starting with the current one. Returns false at the end.
  bool seek(int restype, bool fromStart);
  bool seek(int restype, const KvChar* text, bool fromStart); // case-insensitive
  KvUInt32 position() const { return m_pImpl->m_position; }
  void setPosition(KvUInt32 position) { m_pImpl->m_position = position; }
  void cut(KvUInt32 from, KvUInt32 to); // removes these bytes and moves to the entry after them

  // --- values. In an xrecord, the new value may have another length. In the extended data of an object it must not,
  // because the size of the item is not updated.
  KvString getString() const { return m_pImpl->getString(); }
  bool getBool() const { return get<KvUInt8>(KvDxfCode::Bool) != 0; }
  KvInt8 getInt8() const { return get<KvInt8>(KvDxfCode::Integer8); }
  KvInt16 getInt16() const { return get<KvInt16>(KvDxfCode::Integer16); }
  KvInt32 getInt32() const { return get<KvInt32>(KvDxfCode::Integer32); }
  KvInt64 getInt64() const { return get<KvInt64>(KvDxfCode::Integer64); }
  // also for angles. Here and in points, values that are not normal numbers are read as 0.
  double getDouble() const { return real(0); }
  KvGePoint3d getPoint3d() const { return {real(0), real(8), real(16)}; }
  KvBinaryData getBinaryChunk() const;
  KvDbHandle getHandle() const { return m_pImpl->getHandle(); }
  void setString(int restype, const KvString& value) { m_pImpl->setString(restype, value); }
  void setBool(int restype, bool value) { m_pImpl->put<KvUInt8>(restype, value); }
  void setInt8(int restype, KvInt8 value) { m_pImpl->put(restype, value); }
  void setInt16(int restype, KvInt16 value) { m_pImpl->put(restype, value); }
  void setInt32(int restype, KvInt32 value) { m_pImpl->put(restype, value); }
  void setInt64(int restype, KvInt64 value) { m_pImpl->put(restype, value); }
  void setDouble(int restype, double value) { m_pImpl->put(restype, value); }
  void setPoint3d(int restype, const KvGePoint3d& value) { m_pImpl->put(restype, value); }
  void setBinaryChunk(int restype, const KvUInt8* bytes, KvUInt32 n); // throws eInvalidInput if n > 255
  void setHandle(int restype, const KvDbHandle& value) { m_pImpl->setHandle(restype, value); }

  // --- whole entries. These functions move to the next entry. In result buffers, layers (1003) are given by their
  // names, or by their handles if the iterator was created that way. For names, `database` is needed: throws
  // KvError_NotThatKindOfClass if it is another object.
  // For an unknown code, returns a buffer without a value and moves to the end.
  virtual KvResBufPtr readItem(KvRxObject* database);
  virtual void writeItem(const KvResBuf* item, KvRxObject* database); // splits long binary data into several entries
  // Returns false for groups that do not belong to extended data, which are skipped.
  bool dxfInItem(KvDbDxfFiler* filer);
  bool dxfOutItem(KvDbDxfFiler* filer); // returns false and does not move if the entry cannot be written

  void setTreatLayerNameAsHandle(bool on) { m_layersAsHandles = on; }

protected:
  explicit KvXDataIterator(KvXDataIteratorImpl* impl) : m_pImpl(impl) {}
  KvXDataIteratorImpl* m_pImpl; // not owned

private:
  template<class T> T get(KvDxfCode::Type type) const {
    KV_ASSERT(m_pImpl->type() == type);
    return m_pImpl->get<T>();
  }
  double real(KvUInt32 offset) const;
  void writeBinary(int restype, const KvBinaryData& bytes);

  bool m_layersAsHandles = false;
};

using KvXDataIteratorPtr = KvSmartPtr<KvXDataIterator>;

// Iterates over the entries between two positions. If `end` is 0, iterates up to the end of the array, and new entries
// are appended.
KvXDataIteratorPtr kvdbNewXDataIterator(KvBinaryData* bytes, KvUInt32 position, KvUInt32 end, int form,
                                        bool treatLayerNameAsHandle);
// For creating extended data in a separate array.
KvXDataIteratorPtr kvdbNewXDataScratchIterator(KvBinaryData* bytes, bool isR15, bool treatLayerNameAsHandle = false);
