/*
 * Turns the bytes of an object record or of a marked section back into database content. The bytes
 * are copied into one buffer, which split divides by bit positions into data, texts and
 * references, each with its own stream. After openRecord, either readObject fills the object, or
 * readOwner and then readNeeded gather only handles. readObject takes its parts in the order in
 * which KvDwgFileWriter::writeRecord puts them, so the two must change together. Relative
 * references are resolved against the handle of the open record.
 */
#include "DwgFileStream.h"

#include "Blocks/DbDrawingSpaces.h"
#include "DbDatabase.h"
#include "DbDatabaseAccess.h"
#include "DbRoot/KvHandleTree.h"
#include "DwgContainerKinds.h"
#include "DwgProxyFiler.h"
#include "Entities/DbEntityImpl.h"
#include "ProxyClass.h"

// --- the three parts

void KvDwgFileReader::open(KvDwgByteSpan bytes) {
  constexpr KvUInt32 kSlack = 16; // streams read faster if the data are not at the end of the buffer
  // The buffer only grows, so one reader can serve many records without allocating each time.
  // After growth the streams must be opened again, since resizing can move the memory.
  if (m_bytes.size() < bytes.size() + kSlack) {
    // Keeps the sum with kSlack within 32 bits.
    if (bytes.size() > ~kSlack) throw KvError(eOutOfRange);
    m_bytes.resize(static_cast<KvUInt32>(bytes.size()) + kSlack);
    openR(&m_bytes);
    m_texts.openR(&m_bytes);
    m_references.openR(&m_bytes);
  }
  std::copy(bytes.begin(), bytes.end(), m_bytes.asArrayPtr());
  readBetween(0, 8 * bytes.size());
  m_texts.readBetween(0, 0);
}

// Positions are in bits. The references are set up first, while length() is still the end of the
// whole record; the last call moves it to the end of the data.
void KvDwgFileReader::split(KvUInt64 start, KvUInt64 firstReference) {
  if (firstReference < start || firstReference > length()) throw KvError_DwgObjectImproperlyRead();
  m_references.readBetween(firstReference, length());
  m_pReferences = &m_references;
  readBetween(start, hasTextsApart() ? splitOffTexts(start, firstReference) : firstReference);
}

// Reads backwards from the references. Returns the end of the data.
KvUInt64 KvDwgFileReader::splitOffTexts(KvUInt64 start, KvUInt64 end) {
  // Moves the start back and leaves the end of the stream alone. The check keeps `end` from
  // passing `start`, where the unsigned subtraction would wrap.
  const auto stepBack = [&](KvUInt64 bits) {
    if (bits > end - start) throw KvError_DwgObjectImproperlyRead();
    readBetween(end -= bits, length());
  };
  stepBack(1);
  if (!rdBits(1)) return end;
  stepBack(16);
  KvUInt64 size = rdRawUInt16();
  // The lower number has its highest bit set as a sign that an upper one precedes it. With 0xA345
  // and 2, the size is 0xA345 + 2 * 0x8000 - 0x8000 = 0x12345 bits.
  if (size >= kLongTexts) {
    stepBack(16);
    size += rdRawUInt16() * KvUInt64(kLongTexts) - kLongTexts;
  }
  stepBack(size);
  m_texts.readBetween(end, end + size);
  return end;
}

KvString KvDwgFileReader::rdString() { return hasTextsApart() ? m_texts.rdString() : KvDwgStream::rdString(); }

void KvDwgFileReader::rdUnknownDataBefore(KvProxyStuff& stuff, unsigned bits, unsigned texts) {
  // The unknown data are followed by `bits` bits and `texts` texts that the caller reads itself.
  // Texts have no index, so all are read once to find their borders. With five texts left and
  // `texts` = 2, there are six places, and the unknown texts end at places[3].
  std::vector<KvUInt64> places{m_texts.tell()}; // the positions before and after each text
  for (; hasTextsLeft(); places.push_back(m_texts.tell())) m_texts.rdString();
  if (!hasTextsApart() || places.size() <= texts) throw KvError_DwgObjectImproperlyRead();
  checkBits(bits);
  const KvUInt64 end = length();
  // The ends are drawn in only while rdUnread runs, since it reads up to the end of each stream.
  // Afterwards they are put back for the caller.
  curtailEndBit(end - bits);
  m_texts.readBetween(places.front(), places[places.size() - 1 - texts]);
  stuff.dwgVersion = static_cast<KvInt16>(m_version);
  rdUnread(stuff);
  curtailEndBit(end);
  m_texts.curtailEndBit(places.back());
}

KvUInt64 KvDwgFileReader::nextHandle(unsigned& code) {
  enum Relative { kNext = 6, kPrevious = 8, kAhead = 10, kBehind = 12 };
  KvUInt64 handle;
  // Codes 6 and 8 need no number from the file; 10 and 12 store a distance. For the object 0x50,
  // code 12 with 3 means 0x4D.
  switch (code = m_pReferences->rdHandleParts(handle) >> 4) {
  case kNext: handle = m_ownHandle + 1; break;
  case kPrevious: handle = m_ownHandle - 1; break;
  case kAhead: handle = m_ownHandle + handle; break;
  case kBehind: handle = m_ownHandle - handle; break;
  }
  // A distance larger than the own handle wraps around to a huge number, so this also turns it
  // into null.
  return handle > m_lastHandle ? 0 : handle;
}

KvDbObjectId KvDwgFileReader::nextReference(unsigned& code) {
  const KvUInt64 handle = nextHandle(code);
  if (handle == 0) return KvDbObjectId();
  // A worker only looks ids up. Creating one for an unknown handle, as below, is left to a reader
  // without a list.
  if (m_pList) {
    if (KvDbStub* known = kvdbGetHandleTree(m_pDatabase)->getObjectIdUnlocked(handle)) return known;
    throw KvError(eNotHandled);
  }
  const KvDbObjectId known = m_pDatabase->getKvDbObjectId(handle);
  return known.isNull() ? m_pDatabase->getKvDbObjectId(handle, true) : known;
}

void KvDwgFileReader::addReference(KvDbObjectId id, KvDb::ReferenceType kind) {
  if (!m_pList) return m_controller.addReference(id, kind);
  // While workers read, marks are only added.
  if (kind == KvDb::kSoftPointerRef || id.isNull() || (kind == KvDb::kHardPointerRef && id->flags(kReferencedMark)))
    return;
  m_pList->emplace_back(id, kind);
}

// The object determines the kind of the reference, not the code in the file.
KvDbObjectId KvDwgFileReader::rdId(KvDb::ReferenceType kind) {
  unsigned code;
  const KvDbObjectId id = nextReference(code);
  addReference(id, kind);
  return id;
}

KvDbObjectId KvDwgFileReader::rdObjectId(KvDb::ReferenceType* type) {
  unsigned code;
  const KvDbObjectId id = nextReference(code);
  // Here the caller does not know the kind, so it comes from the code. Relative codes count as
  // type 0.
  addReference(id, kindOf(code));
  if (type) *type = kindOf(code);
  return id;
}

// --- records

void KvDwgFileReader::openRecord(const KvDwgRecordHead& head, KvDwgByteSpan record) {
  open(record.subspan(head.lead, head.size));
  split(head.endOfHead, head.firstReference);
  m_ownHandle = head.handle;
}

KvResult KvDwgFileReader::readObject(KvDbObject* object, KvUInt16 type) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  impl->dwgInXData(this);
  // The bit exists only for entities, so isEntity must be tested before it is read.
  if (impl->isEntity() && rdBits(1)) rdGraphics(static_cast<KvDbEntity*>(object));
  if (const KvResult failed = object->dwgInFields(this); failed != eOk) return failed;
  if (KvProxyStuff* stuff = impl->getProxyStuff()) {
    // For a wrapped object, rdWrapping replaces both values with the stored ones.
    stuff->dwgVersion = static_cast<KvInt16>(m_version);
    stuff->maintRelease = static_cast<KvInt16>(m_maintRelease);
    if (type == KvProxyClass::kEntityItem || type == KvProxyClass::kObjectItem) rdWrapping(*stuff);
    rdUnread(*stuff);
  }
  return eOk;
}

std::pair<KvDbObjectId, bool> KvDwgFileReader::readOwner(bool isEntity) {
  enum Mode : KvUInt64 { kOwnerFollows, kInPaperSpace };
  const auto skip = [this](KvUInt64 bytes) {
    checkBits(8 * bytes);
    seek(static_cast<KvInt64>(8 * bytes), KvDb::kSeekFromCurrent);
  };
  m_applications.clear();
  // Each block is its size, the handle of its application and its bytes; a size of zero ends the
  // list. The handles stand among the data, not among the references.
  for (KvUInt16 size; (size = static_cast<KvUInt16>(rdInt16())) != 0; skip(size))
    m_applications.push_back(rdDbHandle());
  if (isEntity && rdBits(1)) skip(rdGraphicsSize());
  const KvDbDrawingSpaces& spaces = KvDbDrawingSpaces::of(m_pDatabase);
  // In the other modes no owner is stored among the references, so none may be read.
  if (const KvUInt64 mode = isEntity ? rdBits(2) : kOwnerFollows; mode != kOwnerFollows)
    return {mode == kInPaperSpace ? spaces.paperSpaceId : spaces.modelSpaceId, false};
  unsigned code;
  const KvDbObjectId owner = nextReference(code);
  // The reactors directly follow the owner. The search stops at the first match, which leaves the
  // remaining ones to readNeeded; that passes over them unless they are hard pointers.
  for (KvInt32 reactors = rdInt32(); reactors > 0; --reactors)
    if (nextReference(code) == owner) return {owner, true};
  return {owner, false};
}

std::vector<KvUInt64> KvDwgFileReader::readNeeded() {
  std::vector<KvUInt64> handles = std::exchange(m_applications, {});
  // Fewer than eight bits are only the filling of the last byte. A handle above m_lastHandle
  // enters the list as 0.
  while (hasReferencesLeft()) {
    unsigned code;
    if (const KvUInt64 handle = nextHandle(code); kindOf(code) == KvDb::kHardPointerRef) handles.push_back(handle);
  }
  return handles;
}

KvUInt32 KvDwgFileReader::rdGraphicsSize() {
  const KvUInt64 size = m_version >= KvDb::vAC24 ? static_cast<KvUInt64>(rdInt64()) : rdRawUInt32();
  // Checked before the caller allocates memory for a size taken from the file.
  if (size > (length() - tell()) / 8) throw KvError_DwgObjectImproperlyRead();
  return static_cast<KvUInt32>(size);
}

void KvDwgFileReader::rdGraphics(KvDbEntity* entity) {
  KvBinaryData graphics;
  graphics.resize(rdGraphicsSize());
  rdBytes(graphics.asArrayPtr(), graphics.size());
  implOf<KvDbEntityImpl>(entity)->setGrData(graphics);
}

void KvDwgFileReader::rdWrapping(KvProxyStuff& stuff) {
  const KvInt32 number = rdInt32(), version = rdInt32();
  // Numbers outside 0 to 65535 would be cut to another class number, so they count as unknown.
  stuff.representedClass = number == KvUInt16(number) ? m_controller.getClass(KvUInt16(number)) : nullptr;
  if (stuff.representedClass.isNull()) throw KvError(eUnknownObjectType);
  stuff.proxyFileVersion = static_cast<KvInt16>(m_version);
  stuff.dwgVersion = static_cast<KvInt16>(version);
  // Before AC1032 one number holds both: 0x40021 is version 0x21 and release 4.
  stuff.maintRelease = static_cast<KvInt16>(m_version >= KvDb::vAC32 ? rdInt32() : version >> 16);
  stuff.hasDxfGroups = rdBool();
}

void KvDwgFileReader::rdUnread(KvProxyStuff& stuff) {
  rdEndBits(stuff.data);
  m_texts.rdEndBits(stuff.strings);
  stuff.ids.clear();
  // Takes all remaining references, so nothing that follows can read any.
  for (KvDbTypedId next; hasReferencesLeft(); stuff.ids.push_back(next)) next.id = rdObjectId(&next.kind);
}

// --- marked sections

void KvDwgFileReader::openSection(KvDwgByteSpan content) {
  constexpr KvUInt64 kSizeBits = 32;
  open(content);
  // The content begins with the position of the references, counted in bits from its start; the
  // data follow these 32 bits.
  if (hasTextsApart()) return split(kSizeBits, rdRawUInt32());
  m_references.readBetween(0, 0);
  m_pReferences = this;
}

// The size is stored in four or eight bytes; the CRC shows in how many. If both are possible by chance, it has eight,
// since the content never begins with four zeros. There may be other bytes before the end mark.
std::optional<KvDwgMarkedSection> KvDwgMarkedSection::of(KvDwgByteSpan bytes, const KvDwgMark& mark) {
  if (!kvDwgBeginsWith(bytes, mark) || bytes.size() < sizeof mark + 8) return {};
  bytes = bytes.subspan(sizeof mark);
  const KvUInt64 size = kvDwgNumberAt<KvUInt32>(bytes.data());
  const bool mayHaveUpperHalf = kvDwgNumberAt<KvUInt32>(bytes.data() + 4) == 0;
  std::optional<KvDwgMarkedSection> likely;
  // The CRC covers the size field too, so each length of that field gives a different sum. If
  // neither fits, the first section that lies within the bytes is returned with hasRightCrc false.
  for (const size_t lead : {8, 4}) {
    if ((lead == 8 && !mayHaveUpperHalf) || lead + size + 2 > bytes.size()) continue;
    const KvDwgMarkedSection section{bytes.subspan(lead, size), kvDwgEndsWithCrc(bytes.first(lead + size + 2))};
    if (section.hasRightCrc) return section;
    if (!likely) likely = section;
  }
  return likely;
}

std::optional<KvDwgByteSpan> KvDwgMarkedSection::betweenMarks(KvDwgByteSpan bytes, const KvDwgMark& mark) {
  constexpr size_t kSize = 4, kCrc = 2;
  const KvDwgMark endMark = kvDwgEndMark(mark);
  const auto start = std::search(bytes.begin(), bytes.end(), mark.begin(), mark.end());
  if (start == bytes.end()) return {};
  const auto first = start + sizeof mark;
  // Without an end mark, everything up to the end of the bytes is taken.
  const KvDwgByteSpan inner(first, std::search(first, bytes.end(), endMark.begin(), endMark.end()));
  if (inner.size() < 2 * kSize + kCrc) return {};
  const size_t lead = kvDwgNumberAt<KvUInt32>(&inner[kSize]) == 0 ? 2 * kSize : kSize;
  return inner.subspan(lead, inner.size() - lead - kCrc);
}
