/*
 * Keeps the data of objects that are stored without being interpreted, and hands them to copies
 * and files. `format` tells which form they have: DWG data as bits, or DXF groups packed into the
 * same buffer. Ids stay outside the buffer in both forms, so that filers can see and translate
 * them. For groups, stuff.ids begins with the ids of the groups in their order, followed by owned
 * parts and named records. Reading therefore starts with kvdbBeginUnreadGroups(), keeps the groups
 * one by one, and adds the other ids last.
 */
#include "UnreadData.h"

#include "DbClassList.h"
#include "DbDxfFiler.h"
#include "DbFilerController.h"
#include "DbSymUtl.h"
#include "Files/IdsInFiles.h"
#include "KvCaseMapping.h"
#include "Objects/DbObjectImpl.h"
#include "ProxyClass.h"
#include <algorithm>
#include <cstring>
#include <cwchar>
#include <span>

KvRxClass* kvdbRepresentedClass(const KvDbObject* object) {
  const KvProxyStuff* stuff = KvDbSystemInternals::getImpl(object)->getProxyStuff();
  return stuff ? stuff->representedClass.get() : nullptr;
}

// 0 in proxyFileVersion means that none is stated; the version of the data then counts.
static int fileVersionOf(const KvProxyStuff& stuff) {
  return stuff.proxyFileVersion ? stuff.proxyFileVersion : stuff.dwgVersion;
}

// A DXF file can also contain groups from older versions.
bool kvdbUnreadFitsFile(const KvProxyStuff& stuff, KvDb::SaveType type, KvDb::DwgVersion version) {
  if (type != stuff.format) return false;
  // Bits that nobody interprets cannot be converted, so for DWG even a newer version does not fit.
  return type == KvDb::kDwg ? version == fileVersionOf(stuff) : version >= fileVersionOf(stuff);
}

// --- filers in memory

namespace {

// Such filers handle the ids and nothing else. Writing and reading must both ask this at the same
// point, or they would disagree about what follows.
bool examinesOnlyIds(const KvDbDwgFiler* filer) {
  const KvDbFiler::FilerType type = filer->filerType();
  return type == KvDbFiler::kXlateFiler || type == KvDbFiler::kIdFiler || type == KvDbFiler::kPurgeFiler;
}

// The kind precedes the id, because rdTypedId() needs it to choose the matching read function.
void wrTypedId(KvDbDwgFiler* filer, const KvDbTypedId& typed) {
  filer->wrUInt8(static_cast<KvUInt8>(typed.kind));
  switch (typed.kind) {
  case KvDb::kSoftPointerRef: return filer->wrSoftPointerId(typed.id);
  case KvDb::kHardPointerRef: return filer->wrHardPointerId(typed.id);
  case KvDb::kSoftOwnershipRef: return filer->wrSoftOwnershipId(typed.id);
  default: return filer->wrHardOwnershipId(typed.id);
  }
}

KvDbTypedId rdTypedId(KvDbDwgFiler* filer) {
  switch (const auto kind = static_cast<KvDb::ReferenceType>(filer->rdUInt8())) {
  case KvDb::kSoftPointerRef: return {filer->rdSoftPointerId(), kind};
  case KvDb::kHardPointerRef: return {filer->rdHardPointerId(), kind};
  case KvDb::kSoftOwnershipRef: return {filer->rdSoftOwnershipId(), kind};
  default: return {filer->rdHardOwnershipId(), kind};
  }
}

// The size is in bits, since the last byte may be partly used: 13 bits are written as the number
// 13 and two bytes.
void wrUnreadBits(KvDbDwgFiler* filer, const KvBitBinaryData& bits) {
  filer->wrInt64(static_cast<KvInt64>(bits.bitSize()));
  if (!bits.isEmpty()) filer->wrBytes(bits.getPtr(), bits.size());
}

void rdUnreadBits(KvDbDwgFiler* filer, KvBitBinaryData& bits) {
  // Sets the size first, which provides the room that the bytes are read into.
  bits.setBitSize(static_cast<KvUInt64>(filer->rdInt64()));
  if (!bits.isEmpty()) filer->rdBytes(bits.asArrayPtr(), bits.size());
}

// Writes all data of the class, because the database that gets the copy may not have the class in its list.
void wrRepresentedClass(KvDbDwgFiler* filer, const KvRxClass* cls) {
  filer->wrBool(cls != nullptr);
  if (!cls) return;
  // rdRepresentedClass() reads the fields in exactly this order.
  for (const KvString& name : {cls->name(), cls->dxfName(), cls->appName()}) filer->wrString(name);
  KvDb::MaintReleaseVer maintRelease;
  filer->wrInt16(static_cast<KvInt16>(cls->getClassVersion(&maintRelease)));
  filer->wrInt16(static_cast<KvInt16>(maintRelease));
  filer->wrInt16(static_cast<KvInt16>(cls->proxyFlags()));
  filer->wrInt16(static_cast<KvInt16>(classItemClassId(cls)));
}

KvSmartPtr<KvRxClass> rdRepresentedClass(KvDbDwgFiler* filer) {
  if (!filer->rdBool()) return nullptr;
  const KvSmartPtr<KvProxyClass> cls = KvProxyClass::createObject();
  cls->setName(filer->rdString());
  cls->setDxfName(filer->rdString());
  cls->setAppName(filer->rdString());
  // Read in a statement of its own, because the order in which arguments are evaluated is not
  // fixed.
  const KvInt16 version = filer->rdInt16();
  cls->setClassVersion(version, filer->rdInt16());
  cls->setProxyFlags(static_cast<KvUInt16>(filer->rdInt16()));
  cls->setItemClassId(static_cast<KvUInt16>(filer->rdInt16()));
  // If the receiving drawing lists the class, its objects share that description. The data had to
  // be read all the same, to bring the filer to the next field.
  const KvSmartPtr<KvRxClass> listed = filer->database() ? kvDbGetClassAt(filer->database(), cls->name()) : nullptr;
  return listed.isNull() ? cls.get() : listed.get();
}

} // namespace

// The ids come first, so that filers that examine only ids can stop after them.
void kvdbDwgOutUnread(KvDbDwgFiler* filer, const KvProxyStuff& stuff) {
  filer->wrInt32(static_cast<KvInt32>(stuff.ids.size()));
  for (const KvDbTypedId& id : stuff.ids) wrTypedId(filer, id);
  if (examinesOnlyIds(filer)) return;
  wrRepresentedClass(filer, stuff.representedClass);
  for (const KvInt16 number :
       {static_cast<KvInt16>(stuff.format), stuff.dwgVersion, stuff.maintRelease, stuff.proxyFileVersion})
    filer->wrInt16(number);
  filer->wrBool(stuff.hasDxfGroups);
  wrUnreadBits(filer, stuff.data);
  wrUnreadBits(filer, stuff.strings);
}

// With a filer that examines only ids, the ids are replaced while the class and the data stay as
// they were.
void kvdbDwgInUnread(KvDbDwgFiler* filer, KvProxyStuff& stuff) {
  stuff.ids.clear();
  // A count of zero or less reads no ids.
  for (KvInt32 count = filer->rdInt32(); count > 0; --count) stuff.ids.push_back(rdTypedId(filer));
  if (examinesOnlyIds(filer)) return;
  stuff.representedClass = rdRepresentedClass(filer);
  stuff.format = static_cast<KvDb::SaveType>(filer->rdInt16());
  for (KvInt16* number : {&stuff.dwgVersion, &stuff.maintRelease, &stuff.proxyFileVersion}) *number = filer->rdInt16();
  stuff.hasDxfGroups = filer->rdBool();
  rdUnreadBits(filer, stuff.data);
  rdUnreadBits(filer, stuff.strings);
}

// --- groups. Each is stored as its code and its text in UTF-8 with a terminating zero. Ids have an empty text.

namespace {

constexpr int kFirstReferenceCode = 330; // ten codes for each reference type, in the order of KvDb::ReferenceType

std::optional<KvDb::ReferenceType> referenceKindOf(int code) {
  // 345 gives 15 / 10 = 1, the second reference type. The range ends with 369.
  if (code >= kFirstReferenceCode && code < kFirstReferenceCode + 40)
    return KvDb::ReferenceType((code - kFirstReferenceCode) / 10);
  // Codes for hard pointers that lie outside the regular rows of ten.
  if ((code >= 390 && code <= 399) || code == 480 || code == 481) return KvDb::kHardPointerRef;
  return std::nullopt;
}

} // namespace

// Must precede the first group: ids left from earlier data would be assigned to the wrong groups.
// The represented class and proxyFileVersion are kept.
void kvdbBeginUnreadGroups(const KvDbDxfFiler* filer, KvProxyStuff& stuff) {
  KvDb::MaintReleaseVer maintRelease = KvDb::kMRelease0;
  stuff.format = KvDb::kDxf;
  stuff.dwgVersion = static_cast<KvInt16>(filer->dwgVersion(&maintRelease));
  stuff.maintRelease = static_cast<KvInt16>(maintRelease);
  stuff.data = stuff.strings = KvBitBinaryData();
  stuff.ids.clear();
}

void kvdbKeepUnreadGroup(KvDbDxfFiler* filer, int code, KvProxyStuff& stuff) {
  // Read as an id and not as text, so that it can be translated when the object is copied.
  if (referenceKindOf(code)) return kvdbAppendUnreadGroup({code, {}, filer->rdObjectId()}, stuff);
  // the other coordinates follow as separate groups
  if (KvDxfCode::_getType(code) == KvDxfCode::Point) filer->rdDouble();
  kvdbAppendUnreadGroup({code, filer->rdString(), {}}, stuff);
}

// Packs one group at the end of the data. With an int of four bytes, code 1 and the text "AB" take
// 4 + 2 + 1 = 7 bytes. Groups with ids must arrive in file order, because the position in
// stuff.ids is the only link between a group and its id.
void kvdbAppendUnreadGroup(const KvUnreadGroup& group, KvProxyStuff& stuff) {
  // Built with an explicit length, since the bytes of the code contain zeros.
  std::string bytes(reinterpret_cast<const char*>(&group.code), sizeof group.code);
  if (const std::optional<KvDb::ReferenceType> kind = referenceKindOf(group.code))
    stuff.ids.push_back({group.id, *kind});
  else
    bytes += group.text.toUtf8();
  const KvUInt32 start = stuff.data.size();
  stuff.data.resize(start + static_cast<KvUInt32>(bytes.size()) + 1);
  // The extra byte is the terminating zero, at which kvdbUnreadGroups() finds the end of the text.
  std::memcpy(stuff.data.asArrayPtr() + start, bytes.c_str(), bytes.size() + 1);
}

// Reverses kvdbAppendUnreadGroup() by walking from one terminating zero to the next. The first
// reference group gets the first id, the second the next one, and so on, so nothing may be
// inserted in front of these ids.
std::vector<KvUnreadGroup> kvdbUnreadGroups(const KvProxyStuff& stuff) {
  std::vector<KvUnreadGroup> groups;
  KvUInt32 numIds = 0;
  for (const char *next = reinterpret_cast<const char*>(stuff.data.getPtr()), *end = next + stuff.data.size();
       next < end;) {
    int code;
    // Copied, because texts of varying length leave the code at addresses that may not be aligned
    // for an int.
    std::memcpy(&code, next, sizeof code);
    const std::string_view text = next + sizeof code;
    groups.push_back({code, KvString::fromUtf8(text), referenceKindOf(code) ? stuff.ids[numIds++].id : KvDbObjectId()});
    next = text.data() + text.size() + 1;
  }
  return groups;
}

void KvUnreadGroup::dxfOut(KvDbDxfFiler* filer) const {
  // The text of an id is empty, so writing it as a string would lose the reference.
  referenceKindOf(code) ? filer->wrObjectId(code, id) : filer->wrString(code, text);
}

// --- attributes, vertices and named records

namespace {

// Groups that refer to a record by its name. An id is kept for each, so that the group can follow
// a record that is renamed.
constexpr struct {
  const KvChar* mark; // the groups follow this subclass marker
  int code;
  KvDbObjectId (*find)(const KvString& name, const KvDbDatabase* database);
} kNamingGroups[] = {{L"AcDbBlockReference", 2, KvDbSymUtil::getBlockId},
                     {L"AcDbText", 7, KvDbSymUtil::getTextStyleId}};

// Calls `visit` with the place of each group that names a record, and the function that finds the record.
template<class Visit> void forEachName(std::vector<KvUnreadGroup>& groups, Visit visit) {
  // Visits at most one group for each row, in the order of the table and not of the file.
  // kvdbFindNamedRecords() and kvdbUnreadGroupsFor() both rely on this order to pair names with
  // ids.
  for (const auto& [mark, code, find] : kNamingGroups) {
    bool isBehindMark = false;
    // The same code can mean something else behind another marker, so each group 100 decides anew
    // whether the groups after it count.
    for (KvUnreadGroup& group : groups)
      if (group.code == 100)
        isBehindMark = group.text == mark;
      else if (isBehindMark && group.code == code) {
        visit(group, find);
        break;
      }
  }
}

// Those behind the ids of the groups.
std::span<const KvDbTypedId> otherIds(const std::vector<KvUnreadGroup>& groups, const KvProxyStuff& stuff) {
  const auto isReference = [](const KvUnreadGroup& group) { return referenceKindOf(group.code).has_value(); };
  // With five ids and three reference groups, the last two ids remain.
  return std::span(stuff.ids.begin(), stuff.ids.end()).subspan(std::ranges::count_if(groups, isReference));
}

} // namespace

// Call it after the last group is kept: an id added earlier would be taken for that of a group.
// Hard ownership distinguishes parts from named records, which are hard pointers.
void kvdbKeepUnreadPart(const KvDbObjectId& part, KvProxyStuff& stuff) {
  stuff.ids.push_back({part, KvDb::kHardOwnershipRef});
}

std::vector<KvDbObjectId> kvdbUnreadParts(const KvProxyStuff& stuff) {
  std::vector<KvDbObjectId> parts;
  // The ids of DWG data belong to the bits, and nothing marks some of them as parts.
  if (stuff.format != KvDb::kDxf) return parts;
  const std::vector<KvUnreadGroup> groups = kvdbUnreadGroups(stuff);
  // Ids of the groups are skipped even if they are hard owners; erased parts are left out.
  for (const auto& [id, kind] : otherIds(groups, stuff))
    if (kind == KvDb::kHardOwnershipRef && !id.isErased()) parts.push_back(id);
  return parts;
}

// Looks up the records by name, so they must already be in the drawing.
void kvdbFindNamedRecords(const KvDbDatabase* drawing, KvProxyStuff& stuff) {
  if (stuff.format != KvDb::kDxf) return;
  std::vector<KvUnreadGroup> groups = kvdbUnreadGroups(stuff);
  // The names were already looked up. Adding their ids again would leave surplus records behind.
  if (std::ranges::count(otherIds(groups, stuff), KvDb::kHardPointerRef, &KvDbTypedId::kind) != 0) return;
  // A null id keeps the place of a name that is not found.
  forEachName(groups, [&](const KvUnreadGroup& group, const auto& find) {
    stuff.ids.push_back({find(group.text, drawing), KvDb::kHardPointerRef});
  });
}

// Returns the groups with the present names of their records, for writing. The first name that
// forEachName() visits belongs to the first hard pointer behind the ids of the groups, the second
// to the next.
std::vector<KvUnreadGroup> kvdbUnreadGroupsFor(const KvDbDxfFiler* filer, const KvProxyStuff& stuff) {
  std::vector<KvUnreadGroup> groups = kvdbUnreadGroups(stuff);
  std::vector<KvDbObjectId> records;
  for (const auto& [id, kind] : otherIds(groups, stuff))
    if (kind == KvDb::kHardPointerRef) records.push_back(id);
  auto record = records.begin();
  forEachName(groups, [&](KvUnreadGroup& group, const auto&) {
    // Moves on even if the record yields no name, so that the next name still meets its own id.
    // Without a record or a name, the group keeps the text that was read.
    const KvString name = record == records.end() ? KvString() : kvdbNameForFiler(filer, *record++);
    if (!name.isEmpty()) group.text = name;
  });
  return groups;
}

// --- DWG data wrapped in groups

namespace {

// Used for both directions, so kvdbDxfOutWrapped() and kvdbUnwrapped() must agree on them.
constexpr int kVersionCode = 95, kIsTextCode = 70, kNumTextBitsCode = 96, kTextBytesCode = 311, kNumBitsCode = 93,
              kBytesCode = 310, kEndOfIdsCode = 94;

// Two digits make a byte: "1F" gives 1 * 16 + 15 = 31. After a failure, bytes that were already
// appended remain, so the caller must discard the result.
bool appendHexBytes(KvString digits, KvBinaryData& bytes) {
  digits.trimLeft().trimRight();
  if (digits.getLength() % 2 != 0) return false;
  for (const KvChar* next = digits.c_str(); *next; next += 2) {
    const int high = kvHexDigit(next[0]), low = kvHexDigit(next[1]);
    if (high < 0 || low < 0) return false;
    bytes.append(static_cast<KvUInt8>(high * 16 + low));
  }
  return true;
}

// Sets the size that the groups state. Returns false if there is none, or if they contain fewer bits.
bool setStatedSize(const std::optional<KvUInt64>& numBits, KvBitBinaryData& bits) {
  // Digits give whole bytes, and the stated size cuts off the rest: 13 bits arrive as 16. A larger
  // size than the bytes provide means that some are missing.
  if (!numBits || *numBits > bits.bitSize()) return false;
  bits.setBitSize(*numBits);
  return true;
}

void wrBitGroups(KvDbDxfFiler* filer, int numBitsCode, int bytesCode, const KvBitBinaryData& bits) {
  // The size goes first, because kvdbUnwrapped() ignores the bytes of the main data until it has
  // seen their size.
  filer->wrUInt32(numBitsCode, static_cast<KvUInt32>(bits.bitSize()));
  if (!bits.isEmpty()) filer->wrBinaryChunk(bytesCode, bits);
}

} // namespace

// The groups state the version of the data.
bool kvdbCanBeWrapped(const KvProxyStuff& stuff, KvDb::DwgVersion version) {
  // Data of AC1018 can be wrapped in a file of AC1018 or later, but not of AC1015. Data that are
  // already groups need no wrapping.
  return version > KvDb::vAC12 && stuff.format == KvDb::kDwg && version >= fileVersionOf(stuff) && !stuff.hasDxfGroups;
}

void kvdbDxfOutWrapped(KvDbDxfFiler* filer, const KvProxyStuff& stuff) {
  const KvUInt32 number = filer->controller()->getClassId(stuff.representedClass);
  if (stuff.format == KvDb::kDxf) {
    bool hasNumber = false;
    // Groups are written as they were read, except for the first class number: it is replaced by
    // the number that the class has in this file. Later groups with the same code are left alone.
    for (const KvUnreadGroup& group : kvdbUnreadGroups(stuff))
      group.code == kWrappedClassCode && !std::exchange(hasNumber, true) ? filer->wrUInt32(group.code, number)
                                                                         : group.dxfOut(filer);
    return;
  }
  filer->wrSubclassMarker(L"AcDbProxyObject");
  filer->wrInt32(90, KvProxyClass::kObjectItem);
  filer->wrUInt32(kWrappedClassCode, number);
  // The version is in the low half and the maintenance release in the high half: 25 and 3 give 3 *
  // 65536 + 25 = 196633. The casts to 16 bits keep a negative number from spilling into the other
  // half.
  filer->wrUInt32(kVersionCode, KvUInt16(stuff.dwgVersion) | KvUInt32(KvUInt16(stuff.maintRelease)) << 16);
  filer->wrInt16(kIsTextCode, 0);
  if (filer->dwgVersion() > KvDb::vAC18) wrBitGroups(filer, kNumTextBitsCode, kTextBytesCode, stuff.strings);
  wrBitGroups(filer, kNumBitsCode, kBytesCode, stuff.data);
  // Reverses referenceKindOf(): kind 2 gives 330 + 20 = 350.
  for (const auto& [id, kind] : stuff.ids) filer->wrObjectId(kFirstReferenceCode + 10 * kind, id);
  filer->wrInt32(kEndOfIdsCode, 0);
}

// Turns wrapped groups back into DWG data. The result is empty if the groups do not describe
// complete bits, and the argument is unchanged, so the caller still has the groups.
std::optional<KvProxyStuff> kvdbUnwrapped(const KvProxyStuff& groups) {
  KvProxyStuff bits;
  bits.representedClass = groups.representedClass;
  bits.ids = groups.ids;
  bits.proxyFileVersion = groups.proxyFileVersion;
  // AC1014 has no group for the version
  bits.dwgVersion = groups.dwgVersion;
  bits.maintRelease = groups.maintRelease;
  std::optional<KvUInt64> numTextBits, numBits;
  for (const KvUnreadGroup& group : kvdbUnreadGroups(groups)) {
    // Text that is no number gives 0 without an error; the value is used just for the codes that
    // hold numbers.
    const KvUInt64 number = std::wcstoull(group.text, nullptr, 10);
    if (group.code == kVersionCode) {
      // The cast keeps the low half: 196633 gives version 25, and the shift below gives release 3.
      bits.dwgVersion = static_cast<KvInt16>(number);
      bits.maintRelease = static_cast<KvInt16>(number >> 16);
    }
    if (group.code == kNumTextBitsCode) numTextBits = number;
    if (group.code == kNumBitsCode) numBits = number;
    // kvdbDxfOutWrapped() writes 0 here for data in bits, the form that can be unwrapped.
    if (group.code == kIsTextCode && number != 0) return std::nullopt;
    if (group.code == kTextBytesCode && !appendHexBytes(group.text, bits.strings)) return std::nullopt;
    // Bytes before the size are not part of the main data and are skipped.
    if (group.code == kBytesCode && numBits && !appendHexBytes(group.text, bits.data)) return std::nullopt;
  }
  // If there are text bytes without a size, numTextBits stays empty and setStatedSize() rejects
  // them.
  if (!numTextBits && bits.strings.isEmpty()) numTextBits = 0; // older files have no groups for texts
  if (bits.dwgVersion <= KvDb::vAC12 || bits.dwgVersion > KvDb::kDHL_CURRENT ||
      !setStatedSize(numTextBits, bits.strings) || !setStatedSize(numBits, bits.data))
    return std::nullopt;
  return bits;
}
