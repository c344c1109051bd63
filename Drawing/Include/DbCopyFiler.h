// Copy filers write the fields of an object into a memory stream, in their in-memory representation, and read them back
// into the same or another object. They are used for copies, clones, undo and paging. The data is valid only in the
// current process, and only while the database exists.
//
//   KvStaticRxObject<KvDbMemoryCopyFiler> filer;
//   filer.setDatabase(source->database());
//   source->dwgOutFields(&filer);
//   filer.rewind();
//   target->dwgInFields(&filer);
//
// Reading beyond the end throws eEndOfData.
#pragma once

#include "DbDwgFiler.h"
#include "KvMemoryStreamImpl.h"
#include "KvRxObjectImpl.h"
#include "KvScratchStream.h"
#include <type_traits>

// --- access to the stream, which is a member of the filer or a shared object

template<class TFiler, class TStream> class KvCopyFilerBase : public TFiler {
public:
  void rewind() { m_stream.seek(0, KvDb::kSeekFromStart); }

protected:
  TStream& stream() const { return m_stream; }

private:
  mutable TStream m_stream;
};

template<class TFiler, class TStream> class KvCopyFilerBase2 : public TFiler {
public:
  void setStreamBuf(TStream* stream) { m_pStream = stream; }

protected:
  TStream& stream() const { // throws eNullPointer if no stream has been set
    if (m_pStream.isNull()) [[unlikely]]
      throw KvError(eNullPointer);
    return *m_pStream;
  }

private:
  KvSmartPtr<TStream> m_pStream;
};

using KvDbDwgFilerWithStreamBuf = KvCopyFilerBase2<KvDbDwgFiler, KvStreamBuf>;

// --- filing to and from the stream of TBase

template<class TBase> class KvCopyFilerImpl : public KvFilerWithTypedIds<TBase> {
public:
  KvDbFiler::FilerType filerType() const override { return KvDbFiler::kCopyFiler; }
  void seek(KvInt64 offset, KvDb::FilerSeekType type) override { stream().seek(offset, type); }
  KvUInt64 tell() const override { return stream().tell(); }

  bool rdBool() override { return stream().getByte() != 0; }
  KvInt8 rdInt8() override { return static_cast<KvInt8>(stream().getByte()); }
  KvUInt8 rdUInt8() override { return stream().getByte(); }
  KvInt16 rdInt16() override { return get<KvInt16>(); }
  KvInt32 rdInt32() override { return get<KvInt32>(); }
  KvInt64 rdInt64() override { return get<KvInt64>(); }
  double rdDouble() override { return get<double>(); }
  KvDbHandle rdDbHandle() override { return get<KvDbHandle>(); }
  KvGePoint2d rdPoint2d() override { return get<KvGePoint2d>(); }
  KvGePoint3d rdPoint3d() override { return get<KvGePoint3d>(); }
  KvGeVector2d rdVector2d() override { return get<KvGeVector2d>(); }
  KvGeVector3d rdVector3d() override { return get<KvGeVector3d>(); }
  KvGeScale3d rdScale3d() override { return get<KvGeScale3d>(); }
  void rdBytes(void* buffer, KvUInt32 n) override { stream().getBytes(buffer, n); }
  KvString rdString() override { // the number of UTF-16 code units, followed by the code units
    const KvUInt32 units = get<KvUInt32>();
    checkLeft(KvUInt64(units) * 2);
    std::u16string text(units, 0);
    stream().getBytes(text.data(), units * 2);
    return KvString::fromUtf16(text.data(), units);
  }

  void wrBool(bool value) override { stream().putByte(value); }
  void wrInt8(KvInt8 value) override { stream().putByte(static_cast<KvUInt8>(value)); }
  void wrUInt8(KvUInt8 value) override { stream().putByte(value); }
  void wrInt16(KvInt16 value) override { put(value); }
  void wrInt32(KvInt32 value) override { put(value); }
  void wrInt64(KvInt64 value) override { put(value); }
  void wrDouble(double value) override { put(value); }
  void wrDbHandle(const KvDbHandle& value) override { put(value); }
  void wrPoint2d(const KvGePoint2d& value) override { put(value); }
  void wrPoint3d(const KvGePoint3d& value) override { put(value); }
  void wrVector2d(const KvGeVector2d& value) override { put(value); }
  void wrVector3d(const KvGeVector3d& value) override { put(value); }
  void wrScale3d(const KvGeScale3d& value) override { put(value); }
  void wrBytes(const void* buffer, KvUInt32 n) override { stream().putBytes(buffer, n); }
  void wrString(const KvString& value) override {
    const std::u16string text = value.toUtf16();
    const KvUInt32 units = static_cast<KvUInt32>(text.size());
    put(units);
    stream().putBytes(text.data(), units * 2);
  }

protected:
  KvDbObjectId rdId(KvDb::ReferenceType) override { return get<KvDbObjectId>(); }
  void wrId(KvDb::ReferenceType, const KvDbObjectId& id) override { put(id); }

  using TBase::stream;
  void checkLeft(KvUInt64 bytes) const { // call before allocating memory for the data
    if (bytes > stream().length() - stream().tell()) throw KvError(eEndOfData);
  }

private:
  template<class T> T get() {
    static_assert(std::is_trivially_copyable_v<T>);
    T value;
    stream().getBytes(&value, sizeof value);
    return value;
  }
  template<class T> void put(const T& value) { stream().putBytes(&value, sizeof value); }
};

// --- filers with a database. They always use the current file version, whatever the version of the database.

template<class TBase> class KvDbDwgCopyFiler : public KvCopyFilerImpl<TBase> {
public:
  KvDbDwgCopyFiler() {} // = default would clear the stream's memory for each object that is copied
  void setDatabase(KvDbDatabase* database) { m_pDatabase = database; }
  KvDbDatabase* database() const override { return m_pDatabase; }
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const override {
    if (maintRelease) *maintRelease = KvDb::kMReleaseCurrent;
    return KvDb::kDHL_CURRENT;
  }

private:
  KvDbDatabase* m_pDatabase = nullptr;
};

template<class TBase> class KvDbPageFiler : public KvRxObjectImpl<KvDbDwgCopyFiler<TBase>> {
public:
  KvDbFiler::FilerType filerType() const override { return KvDbFiler::kPageFiler; }
};

using KvDbMemoryCopyFiler = KvDbDwgCopyFiler<KvCopyFilerBase<KvDbDwgFiler, KvScratchStream>>;

// For copying one object into another. Ownership references are read as null, so that the objects owned by the source
// are not shared.
class KvDbDwgCopyFilerForClone : public KvDbMemoryCopyFiler {
public:
  KvDbDwgCopyFilerForClone() {} // see KvDbDwgCopyFiler

protected:
  KvDbObjectId rdId(KvDb::ReferenceType kind) override {
    const KvDbObjectId id = KvDbMemoryCopyFiler::rdId(kind);
    return kind == KvDb::kSoftOwnershipRef || kind == KvDb::kHardOwnershipRef ? KvDbObjectId() : id;
  }
};
