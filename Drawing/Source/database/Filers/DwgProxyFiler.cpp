/*
 * Files the data of a proxy in memory as a bit stream, an optional separate stream for strings,
 * and a list of typed ids. Ids never enter the bits: writing appends them to the list and reading
 * takes them in sequence, so both must follow the same order. close() stores the exact bit lengths
 * in the blocks that openW() was given.
 */
#include "DwgProxyFiler.h"

namespace {

void closeBlock(KvDwgStream& stream, KvBitBinaryData* block) { // `block` is null after reading
  // Closing detaches the stream and rounds the block up to whole bytes, so the length is taken
  // first: 13 bits leave 2 bytes with a bit size of 13.
  const KvUInt64 bits = stream.length();
  stream.seek(0, KvDb::kSeekFromEnd); // closing truncates the stream at the current position
  // The qualified name bypasses KvDwgProxyFiler::close(), which would call this function again.
  stream.KvDwgStream::close();
  if (block) block->setBitSize(bits);
}

} // namespace

// Leaves m_ids alone, as it must already hold the ids to read. Without separate strings,
// rdString() reads from the main data.
void KvDwgProxyFiler::openR(const KvBitBinaryData* data, const KvBitBinaryData* strings) {
  KvDwgStream::openR(data);
  m_pStrings.release();
  m_pDataBlock = m_pStringBlock = nullptr;
  if (strings && !strings->isEmpty()) {
    m_pStrings = KvRxObjectImpl<KvDwgR21Stream, KvDwgStream>::createObject();
    m_pStrings->openR(strings);
  }
  m_nextId = 0;
}

void KvDwgProxyFiler::openW(KvBitBinaryData* data, KvBitBinaryData* strings) {
  KvDwgStream::openW(data);
  m_pStrings.release();
  m_pDataBlock = data;
  m_pStringBlock = strings;
  if (strings) {
    m_pStrings = KvRxObjectImpl<KvDwgR21Stream, KvDwgStream>::createObject();
    m_pStrings->openW(strings);
  }
  m_nextId = -1;
  m_ids.clear();
}

void KvDwgProxyFiler::close() {
  closeBlock(*this, m_pDataBlock);
  if (!m_pStrings.isNull()) closeBlock(*m_pStrings, m_pStringBlock);
  m_pStrings.release();
  m_pDataBlock = m_pStringBlock = nullptr;
}

KvDb::DwgVersion KvDwgProxyFiler::dwgVersion(KvDb::MaintReleaseVer* maintRelease) const {
  if (!m_pStuff) return KvDwgStream::dwgVersion(maintRelease);
  if (maintRelease) *maintRelease = static_cast<KvDb::MaintReleaseVer>(m_pStuff->maintRelease);
  return static_cast<KvDb::DwgVersion>(m_pStuff->dwgVersion);
}

KvString KvDwgProxyFiler::rdString() { return m_pStrings.isNull() ? KvDwgStream::rdString() : m_pStrings->rdString(); }

void KvDwgProxyFiler::wrString(const KvString& value) {
  if (m_pStrings.isNull())
    KvDwgStream::wrString(value);
  else
    m_pStrings->wrString(value);
}

KvDbObjectId KvDwgProxyFiler::rdId(KvDb::ReferenceType kind) {
  // Indexed by `kind`, so the order must follow the values of KvDb::ReferenceType.
  static constexpr const char* kExpected[] = {"refType == KvDb::kSoftPointerRef", "refType == KvDb::kHardPointerRef",
                                              "refType == KvDb::kSoftOwnershipRef",
                                              "refType == KvDb::kHardOwnershipRef"};
  const auto& [id, refType] = m_ids.getAt(static_cast<KvUInt32>(m_nextId));
  ++m_nextId;
  if (refType != kind) KvAssert(kExpected[kind], __FILE__, __LINE__);
  return id;
}

void KvDwgProxyFiler::wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) { m_ids.push_back(KvDbTypedId(id, kind)); }
