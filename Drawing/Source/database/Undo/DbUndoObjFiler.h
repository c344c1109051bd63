// KvDbUndoImage: the state of one object, for its undo record.
//
// KvDbUndoObjFiler: writes the state of one object to memory in the form of an undo image. Two states are compared
// value by value; their difference is written to the undo stream, and gives the older state when it is applied to the
// newer.
#pragma once

#include "DbCopyFiler.h"
#include "DbUndoFiler.h"
#include <vector>

// Create it before the record begins: when an object is written, its class or an overrule may change other objects, and
// their records must not lie within this one.
class KvDbUndoImage : public KvStaticRxObject<KvDbDwgCopyFiler<KvCopyFilerBase<KvDbUndoFiler, KvScratchStream>>> {
public:
  explicit KvDbUndoImage(const KvDbObject* object);
  KvDbFiler::FilerType filerType() const override { return KvDbFiler::kUndoFiler; }
  void copyTo(KvDbDwgFiler* filer) const;
};

class KvDbObjectState { // the bytes of the state, and the position of each value
public:
  void reserve(size_t values, size_t bytes) {
    m_starts.reserve(values);
    m_bytes.reserve(bytes);
  }
  KvUInt32 size() const { return static_cast<KvUInt32>(m_bytes.size()); }
  const KvUInt8* bytes() const { return m_bytes.data(); }
  size_t numValues() const { return m_starts.size(); }
  KvUInt32 startOf(size_t value) const { return value < m_starts.size() ? m_starts[value] : size(); }
  bool isEqual(size_t value, const KvDbObjectState& other, size_t otherValue) const;

  // --- the stream interface that copy filers need
  void putBytes(const void* buffer, KvUInt32 n) {
    const KvUInt8* bytes = static_cast<const KvUInt8*>(buffer);
    m_starts.push_back(size());
    m_bytes.insert(m_bytes.end(), bytes, bytes + n);
  }
  void putByte(KvUInt8 value) { putBytes(&value, 1); }
  void getBytes(void* buffer, KvUInt32 n) {
    if (n > size() - m_position) throw KvError(eEndOfData);
    std::copy_n(bytes() + m_position, n, static_cast<KvUInt8*>(buffer));
    m_position += n;
  }
  KvUInt8 getByte() {
    KvUInt8 value;
    getBytes(&value, 1);
    return value;
  }
  KvUInt64 tell() const { return m_position; }
  KvUInt64 length() const { return size(); }
  void seek(KvInt64 offset, KvDb::FilerSeekType type) {
    const KvInt64 target = offset + (type == KvDb::kSeekFromStart ? 0
                                     : type == KvDb::kSeekFromEnd ? size()
                                                                  : m_position);
    if (target < 0 || target > size()) throw KvError(eEndOfData);
    m_position = static_cast<KvUInt32>(target);
  }

private:
  std::vector<KvUInt8> m_bytes;
  std::vector<KvUInt32> m_starts;
  KvUInt32 m_position = 0;
};

class KvDbUndoObjFiler : public KvStaticRxObject<KvDbDwgCopyFiler<KvCopyFilerBase<KvDbUndoFiler, KvDbObjectState>>> {
public:
  explicit KvDbUndoObjFiler(KvDbDatabase* database) { setDatabase(database); }
  KvDbUndoObjFiler(KvDbDatabase* database, KvDbObjectState state) : KvDbUndoObjFiler(database) {
    stream() = std::move(state);
  }
  KvDbFiler::FilerType filerType() const override { return KvDbFiler::kUndoFiler; }
  void reserve(size_t values, size_t bytes) { stream().reserve(values, bytes); }
  KvDbObjectState takeState() { return std::move(stream()); }
};

KvDbObjectState kvdbStateOf(const KvDbObject* object);
void kvdbWriteDifference(KvDbUndoFiler& filer, const KvDbObjectState& newer, const KvDbObjectState& older);
// Returns the older state. Throws eInvalidInput if the difference does not match the newer one.
KvDbObjectState kvdbReadDifference(KvDbUndoFiler& filer, const KvDbObjectState& newer);
