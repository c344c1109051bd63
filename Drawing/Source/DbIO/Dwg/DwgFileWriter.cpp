/*
 * Collects the data, texts and references of an object or a marked section in three bit streams
 * and joins them into the bytes of the file. writeRecord does this for one object and adds sizes
 * and a CRC; for a section, the caller writes its content between beginSection and endSection.
 * Strings and references are directed by wrString and wrId to the stream where the version expects
 * them. m_pReferences decides whether references go apart or in place among the data, and restart
 * sets it back for each record or section.
 */
#include "DwgFileStream.h"

#include "DbDatabase.h"
#include "DwgProxyFiler.h"
#include "DwgSums.h"
#include "Entities/DbEntityImpl.h"
#include "Files/IdsInFiles.h"
#include "KvScopedValue.h"
#include "ProxyClass.h"

// m_maintRelease is filled by getDwgVer while m_version is initialized. It is declared before
// m_version, so nothing initializes it afterwards.
KvDwgFileStream::KvDwgFileStream(KvDbFilerController& controller)
    : m_controller(controller), m_pDatabase(controller.database()), m_version(controller.getDwgVer(&m_maintRelease)) {}

KvDb::DwgVersion KvDwgFileStream::dwgVersion(KvDb::MaintReleaseVer* maintRelease) const {
  if (maintRelease) *maintRelease = m_maintRelease;
  return m_version;
}

KvDwgFileWriter::KvDwgFileWriter(KvDbFilerController& controller) : KvDwgFileStream(controller) {
  openW(&m_bytes);
  m_texts.openW(&m_textBytes);
  m_references.openW(&m_referenceBytes);
}

// --- the three parts

void KvDwgFileWriter::restart() { // the buffers keep their memory
  startOver();
  m_texts.startOver();
  m_references.startOver();
  m_pReferences = &m_references;
}

// 8-bit texts include a terminating zero, unless they are empty.
void KvDwgFileWriter::wrString(const KvString& value) {
  if (hasTextsApart()) return m_texts.wrString(value);
  const KvAnsiString bytes(value, kvCodePageForFiles(m_pDatabase->getDWGCODEPAGE()));
  const KvUInt32 length = static_cast<KvUInt32>(bytes.getLength());
  // With the zero, 0xFFFF bytes would no longer fit the 16-bit length. "ABC" is written as the
  // length 4 and four bytes.
  if (length == 0 || length >= 0xFFFF) return KvDwgStream::wrString(value);
  wrInt16(static_cast<KvInt16>(length + 1));
  wrBytes(bytes.c_str(), length + 1);
}

void KvDwgFileWriter::wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) {
  // The id in the file can differ from the given one or be null. A null keeps its code with handle
  // 0, so the number of references stays the same for the reader, and it is not reported to the
  // controller.
  const KvDbObjectId own = kvdbIdInFile(this, id, kind == KvDb::kHardPointerRef);
  if (kind == KvDb::kHardPointerRef && own != id && id.originalDatabase() == m_pDatabase)
    id->setFlags(kReferencedOnDisk, kReferencedOnDisk); // for kvdbStandInsInFile
  if (own.isNull()) return m_pReferences->wrHandleParts(codeOf(kind), 0);
  m_pReferences->wrHandleParts(codeOf(kind), own->handle());
  m_controller.addReference(own, kind);
}

KvUInt64 KvDwgFileWriter::join(const std::optional<KvUInt64>& placeOfSize) {
  // The parts must be added at the end, wherever the last write has left the position.
  if (!isEof()) seek(0, KvDb::kSeekFromEnd);
  if (const KvUInt64 bits = m_texts.length()) {
    // The upper number has 16 bits and the lower one 15, which limits the texts to 2^31 - 1 bits.
    if (bits / kLongTexts > 0xFFFF) throw KvError(eOutOfRange);
    append(m_texts);
    // The reader goes backwards from the references, so the size follows the texts and the upper
    // number comes first. 0x12345 bits give 2, then 0x2345 + 0x8000 = 0xA345.
    if (bits >= kLongTexts) wrRawUInt16(static_cast<KvUInt16>(bits / kLongTexts));
    wrRawUInt16(static_cast<KvUInt16>(bits >= kLongTexts ? bits % kLongTexts + kLongTexts : bits));
  }
  // The bit is written without texts too, since the reader expects it directly before the
  // references.
  if (hasTextsApart()) wrBits(m_texts.length() != 0, 1);
  const KvUInt64 firstReference = length();
  append(m_references);
  if (const unsigned used = length() % 8) wrBits(0, 8 - used);
  if (placeOfSize) {
    if (firstReference > 0xFFFFFFFF) throw KvError(eOutOfRange);
    // Goes back to fill the place reserved at the start. The length does not change, so written()
    // still covers everything.
    seek(static_cast<KvInt64>(*placeOfSize), KvDb::kSeekFromStart);
    wrRawUInt32(static_cast<KvUInt32>(firstReference));
  }
  return firstReference;
}

// --- records

namespace {
// The highest bit of a unit is set if another one follows.
template<class Unit> KvUInt8* putSize(KvUInt8* at, KvUInt64 size) {
  // The lowest bits come first, 7 in a byte or 15 in a 16-bit unit. In bytes, 300 becomes 0xAC
  // (its lower 7 bits with the mark) and 0x02.
  constexpr KvUInt64 kMore = 1u << (8 * sizeof(Unit) - 1);
  for (; size >= kMore; size /= kMore, at += sizeof(Unit)) kvDwgStore<Unit>(at, static_cast<Unit>(size | kMore));
  kvDwgStore<Unit>(at, static_cast<Unit>(size));
  return at + sizeof(Unit);
}
} // namespace

void KvDwgFileWriter::writeRecord(const KvDbObject* object, KvUInt16 type, KvDwgBytes& records) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const KvProxyStuff* stuff = impl->getProxyStuff();
  // proxyFileVersion is set when rdWrapping has read the object from a wrapper, so such an object
  // is wrapped again.
  const bool isWrapped = stuff && stuff->proxyFileVersion;
  restart();
  wrType(!isWrapped ? type : impl->isEntity() ? KvProxyClass::kEntityItem : KvProxyClass::kObjectItem);
  std::optional<KvUInt64> placeOfSize;
  if (m_version < KvDb::vAC24) {
    placeOfSize = length();
    // Reserves the place for the position of the references, which join fills in. From AC1024 on,
    // their size in bits stands before the body instead.
    wrRawUInt32(0);
  }
  wrHandleParts(0, impl->objectId()->handle());
  {
    // The handles of the applications must stand next to their data, where readOwner expects them.
    // The scope ends before the entity's own references are written.
    const KvScopedValue<KvDwgStream*> applicationsInPlace(m_pReferences, this);
    impl->dwgOutXData(this);
  }
  if (impl->isEntity()) wrGraphics(static_cast<const KvDbEntity*>(object), type);
  object->dwgOutFields(this);
  if (isWrapped) wrWrapping(*stuff);
  if (stuff) wrUnknownData(*stuff);
  const KvUInt64 firstReference = join(placeOfSize);

  // A 32-bit number of bytes takes up to three 16-bit units, and the number of bits up to five
  // bytes, together 11.
  constexpr size_t kLongestLead = 16;
  const size_t start = records.size();
  records.resize(start + kLongestLead + written().size() + 2);
  // Taken after the resize, which can move the memory.
  KvUInt8 *const record = records.data() + start, *body = putSize<KvUInt16>(record, written().size());
  if (!placeOfSize) body = putSize<KvUInt8>(body, length() - firstReference);
  std::memcpy(body, written().data(), written().size());
  const size_t summed = static_cast<size_t>(body - record) + written().size();
  // Drops the unused part of the lead. The CRC covers the sizes and the body.
  records.resize(start + summed + 2);
  kvDwgStore<KvUInt16>(record + summed, kvDwgCrc16({record, summed}));
}

void KvDwgFileWriter::wrType(KvUInt16 type) {
  constexpr unsigned kSecondRange = 0x1F0;
  if (m_version < KvDb::vAC24) return wrInt16(static_cast<KvInt16>(type));
  if (type < 0x100) return wrBits(type, 10);
  // Two bits choose the form: 0 and 1 are followed by a byte, 2 by the whole type. 0x1F5 gives
  // 0x100 | 5. For types from 0x100 to 0x1EF the unsigned difference wraps, so they take the last
  // form.
  if (type - kSecondRange < 0x100) return wrBits(0x100 | (type - kSecondRange), 10);
  wrBits(2, 2);
  wrRawUInt16(type);
}

// Graphics for programs that do not have the class. The stored graphics of an object are kept only if its data are not
// interpreted and therefore cannot change.
void KvDwgFileWriter::wrGraphics(const KvDbEntity* entity, KvUInt16 type) {
  KvDbEntityImpl* impl = implOf<KvDbEntityImpl>(entity);
  const bool isUnread = impl->getProxyStuff() != nullptr;
  if (!isUnread && type <= KvProxyClass::kObjectItem) return wrBits(0, 1);
  const KvBinaryData graphics = isUnread ? impl->grData() : impl->createGrData(entity, m_version);
  wrBool(!graphics.isEmpty());
  if (graphics.isEmpty()) return;
  m_version >= KvDb::vAC24 ? wrInt64(graphics.size()) : wrRawUInt32(graphics.size());
  wrBytes(graphics.getPtr(), graphics.size());
}

void KvDwgFileWriter::wrWrapping(const KvProxyStuff& stuff) {
  // Without the casts to 16 bits, a negative version would spread its sign into the half that
  // holds the release.
  const KvUInt32 version = static_cast<KvUInt16>(stuff.dwgVersion), release = static_cast<KvUInt16>(stuff.maintRelease);
  wrInt32(static_cast<KvInt32>(m_controller.getClassId(stuff.representedClass)));
  wrInt32(static_cast<KvInt32>(m_version >= KvDb::vAC32 ? version : version | release << 16));
  if (m_version >= KvDb::vAC32) wrInt32(static_cast<KvInt32>(release));
  wrBool(stuff.hasDxfGroups);
}

void KvDwgFileWriter::wrUnknownData(const KvProxyStuff& stuff) {
  wrEndBits(stuff.data);
  if (hasTextsApart()) m_texts.wrEndBits(stuff.strings);
  // The references come last, since rdUnread takes all that remain.
  for (const auto& [id, kind] : stuff.ids) wrId(kind, id);
}

// --- marked sections

void KvDwgFileWriter::beginSection() {
  restart();
  if (hasTextsApart())
    wrRawUInt32(0);
  else
    m_pReferences = this;
}

KvDwgBytes KvDwgFileWriter::endSection(const KvDwgMark& mark) {
  // Other programs expect the upper half of the size in AC1032, and in AC1024 and AC1027 from maintenance number 4 on.
  const bool hasUpperHalf = m_version > KvDb::vAC27 || (m_version >= KvDb::vAC24 && m_maintRelease > 3);
  // The place at bit 0 is the one that beginSection has reserved.
  join(hasTextsApart() ? std::optional<KvUInt64>(0) : std::nullopt);
  KvDwgBytes section;
  KvDwgByteWriter out(section);
  out.bytes(mark).u32(written().size());
  if (hasUpperHalf) out.u32(0);
  out.bytes(written());
  // The CRC begins after the mark, so it includes the size.
  out.u16(kvDwgCrc16(KvDwgByteSpan(section).subspan(sizeof mark))).bytes(kvDwgEndMark(mark));
  return section;
}
