// KvXDataIterator: walks and edits the typed values of an application's extended data or of an xrecord. It stands on an
// entry, or behind the last one. Getters read the entry and setters write it; neither moves on:
//
//   for (; !it->atEndOfApp(); it->next())
//     if (it->curRestype() == 1070) it->setInt16(1070, it->getInt16() + 1);
//
// eBadTypedData for an entry that is cut off or has an unknown code.
#pragma once

#include "ResBuf.h"
#include "XDataIteratorImpl.h"

class KvXDataIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvXDataIterator);

  // --- walking
  void start() { m_pImpl->start(); }
  bool done() const;       // behind the last byte of the array
  bool atEndOfApp() const; // behind the last entry of the application
  bool isReadable() const; // false there, and at an entry that is cut off or has an unknown code
  void next() { m_pImpl->next(); }
  int curRestype() const { return m_pImpl->curRestype(); }
  bool seek(int restype, bool fromStart); // the next entry of the code, this one included; false: at the end
  bool seek(int restype, const KvChar* text, bool fromStart); // case is ignored
  KvUInt32 position() const { return m_pImpl->m_position; }
  void setPosition(KvUInt32 position) { m_pImpl->m_position = position; }
  void cut(KvUInt32 from, KvUInt32 to); // removes these bytes and stands on what followed them

  // --- values. A new value may be longer or shorter; an application's entries within an object keep their size.
  KvString getString() const { return m_pImpl->getString(); }
  bool getBool() const { return get<KvUInt8>(KvDxfCode::Bool) != 0; }
  KvInt8 getInt8() const { return get<KvInt8>(KvDxfCode::Integer8); }
  KvInt16 getInt16() const { return get<KvInt16>(KvDxfCode::Integer16); }
  KvInt32 getInt32() const { return get<KvInt32>(KvDxfCode::Integer32); }
  KvInt64 getInt64() const { return get<KvInt64>(KvDxfCode::Integer64); }
  double getDouble() const { return real(0); } // also angles. What is no normal number reads as 0, here and in points.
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
  void setBinaryChunk(int restype, const KvUInt8* bytes, KvUInt32 n); // up to 255 bytes, else eInvalidInput
  void setHandle(int restype, const KvDbHandle& value) { m_pImpl->setHandle(restype, value); }

  // --- whole entries; these move on. Layers (1003) have their names in result buffers, or their handles where the
  // iterator was made so. Names need the drawing: KvError_NotThatKindOfClass for an object that is none.
  virtual KvResBufPtr readItem(KvRxObject* database); // without a value, and at the end, for an unknown code
  virtual void writeItem(const KvResBuf* item, KvRxObject* database); // long binary data becomes several entries
  bool dxfInItem(KvDbDxfFiler* filer);  // false for a group that is none of extended data, which is passed over
  bool dxfOutItem(KvDbDxfFiler* filer); // false for an entry that cannot be written, and does not move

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

// Over the entries between two positions; end 0: to the end of the array, and new entries are appended.
KvXDataIteratorPtr kvdbNewXDataIterator(KvBinaryData* bytes, KvUInt32 position, KvUInt32 end, int form,
                                        bool treatLayerNameAsHandle);
// For building extended data in an array of one's own.
KvXDataIteratorPtr kvdbNewXDataScratchIterator(KvBinaryData* bytes, bool isR15, bool treatLayerNameAsHandle = false);
