// Decodes a saved file without the readers of the library, and looks up every object and record to which it refers.
//
//   EXPECT_EQ(lostReferencesIn(fileOf(drawing, {KvDb::kDwg})), "");
#pragma once

#include "DwgFiles.h"
#include "XData/XDataIteratorImpl.h"
#include <set>
#include <sstream>

namespace lostReferences {

// --- DWG: the references stand at the end of each file record, the handles in extended data behind a code

inline void lookUpIn(const FileParts& file, const std::string& user, KvBinaryData& bytes, KvUInt64 first, KvUInt64 end,
                     std::ostream& lost) {
  constexpr unsigned kFirstKind = 2, kLastKind = 5;
  KvStaticRxObject<KvDwgStream> references;
  references.openR(&bytes);
  references.readBetween(first, end);
  // Positions count bits. A reference takes at least one byte, so fewer than 8 remaining bits can
  // only be padding.
  while (end - references.tell() >= 8) {
    KvUInt64 handle;
    const unsigned kind = references.rdHandleParts(handle) >> 4;
    // The kind is the upper half of the first byte: 0x52 gives 5. A kind outside of the range is
    // reported whatever the handle is, while a null handle of a valid kind refers to nothing and
    // passes.
    if (kind < kFirstKind || kind > kLastKind || (handle != 0 && !file.records.contains(handle)))
      lost << user << " refers to " << kind << "." << KvDbHandle(handle).ascii().toUtf8() << "\n";
  }
}

// the handles in extended data or in an xrecord
inline void lookUpHandles(const FileParts& file, const std::string& user, KvDwgStream& record, KvUInt32 size, int form,
                          std::ostream& lost) {
  KvBinaryData bytes;
  bytes.resize(size);
  // Takes exactly `size` bytes, so the caller can go on behind them, whatever the items contain.
  record.rdBytes(bytes.asArrayPtr(), size);
  KvXDataIteratorImpl items;
  items.init(&bytes, 0, 0, form | (file.head.version < KvDb::vAC21 ? KvXDataIteratorImpl::kAnsiText : 0));
  for (KvXDataIteratorImpl::Entry entry; items.look(entry); items.next(entry))
    if (entry.type >= KvDxfCode::LayerName && entry.type <= KvDxfCode::HardOwnershipId)
      if (const KvUInt64 handle = items.getHandle(); handle != 0 && !file.records.contains(handle))
        lost << user << ", group " << entry.restype << " " << KvDbHandle(handle).ascii().toUtf8() << "\n";
}

inline void lookUpHandles(const FileParts& file, const std::string& user, KvBinaryData& bytes, KvUInt64 start,
                          KvUInt64 end, bool isXrecord, std::ostream& lost) {
  KvStaticRxObject<KvDwgStream> record;
  record.openR(&bytes);
  record.readBetween(start, end);
  // Blocks follow each other until one has size 0. Without the cast, a size of 40000 would arrive
  // as -25536 and widen to a huge number.
  while (const auto size = static_cast<KvUInt16>(record.rdInt16())) {
    record.rdDbHandle(); // the application
    lookUpHandles(file, user, record, size, KvXDataIteratorImpl::kXData, lost);
  }
  if (!isXrecord) return;
  record.rdInt32(); // the number of reactors
  // These flags depend on the version: vAC15 has neither, vAC18 the first, vAC27 both. Reading one
  // too many or too few would shift the size that follows.
  if (file.head.version > KvDb::vAC15) record.rdBool();
  if (file.head.version > KvDb::vAC24) record.rdBool();
  lookUpHandles(file, user, record, static_cast<KvUInt32>(record.rdInt32()), KvXDataIteratorImpl::kXrecord, lost);
}

inline KvBinaryData copyOf(KvDwgByteSpan bytes) {
  // Callers limit reading by the sizes in the record's head and not by the size of the copy, so
  // the slack does not count as data.
  constexpr KvUInt32 kSlack = 16;
  KvBinaryData copy;
  copy.resize(static_cast<KvUInt32>(bytes.size()) + kSlack);
  std::copy(bytes.begin(), bytes.end(), copy.asArrayPtr());
  return copy;
}

inline void inDwg(const std::string& bytes, std::ostream& lost) {
  const FileParts file(bytes);
  for (const auto& [handle, record] : file.records) {
    const KvDwgRecordHead head = file.headOf(record);
    // The positions in the head count from the start of the body, so the lead is cut off first.
    // For a body of 100 bytes, the references end at bit 800.
    KvBinaryData body = copyOf(KvDwgByteSpan(record).subspan(head.lead, head.size));
    const std::string name = KvDbHandle(handle).ascii().toUtf8() + " of type " + std::to_string(head.type);
    lookUpIn(file, name, body, head.firstReference, 8 * KvUInt64(head.size), lost);
    constexpr KvUInt16 kXrecordType = 79;
    lookUpHandles(file, name, body, head.endOfHead, head.firstReference, head.type == kXrecordType, lost);
  }
}

// --- DXF

struct Group {
  int code;
  std::string value;
};

inline void inDxf(const std::string& text, std::ostream& lost) {
  std::vector<Group> groups;
  std::istringstream lines(text);
  // A group is a line with the code and a line with the value. Files with and without carriage
  // returns give the same values, since substr takes the whole line if none is found.
  for (std::string code, value; std::getline(lines, code) && std::getline(lines, value);)
    groups.push_back({std::stoi(code), value.substr(0, value.find('\r'))});
  std::set<std::string> handles{"0"};
  std::map<std::string, std::set<std::string>> names; // by the kind of record
  const auto upper = [](const std::string& name) { return KvString::fromUtf8(name.c_str()).makeUpper().toUtf8(); };
  std::string kind, own;
  // Calls `act` with `kind` and `own` already set for the group's record. A group 0 starts a
  // record and clears `own`, and only the first handle group after it counts, which is 105 instead
  // of 5 in a DIMSTYLE.
  const auto forEach = [&](auto act) {
    for (const Group& group : groups) {
      if (group.code == 0) kind = group.value, own.clear();
      if (own.empty() && group.code == (kind == "DIMSTYLE" ? 105 : 5)) own = group.value;
      if (group.code != 0 && kind != "CLASS") act(group);
    }
  };
  // A first pass collects all handles and names, because a reference can stand before the record
  // it means. Names are kept by kind, so the block name in an INSERT does not count as a BLOCK of
  // that name.
  forEach([&](const Group& group) {
    handles.insert(own);
    if (group.code == 2) names[kind].insert(upper(group.value));
  });
  // Known even if the file has no records for them.
  for (const char* const each : {"BYLAYER", "BYBLOCK", "CONTINUOUS"}) names["LTYPE"].insert(each);
  forEach([&](const Group& group) {
    const int code = group.code;
    const auto lookUp = [&](const std::set<std::string>& known, const std::string& value) {
      if (!known.contains(value)) lost << kind << " " << own << ": " << code << " " << value << "\n";
    };
    // 330 and 369 count as references, 370 and 389 do not.
    const bool isReference = (code >= 320 && code < 370) || (code >= 390 && code < 400) || code == 480 || code == 481;
    if (isReference || (code == 1005 && kind != "XRECORD")) lookUp(handles, group.value);
    // Only the lookups by name are skipped for these kinds; their handles have been checked above.
    if (kind == "XRECORD" || kind == "SECTION" || kind == "LAYER_FILTER" || kind == "LAYER_INDEX" ||
        kind == "DIMSTYLE" || kind == "MATERIAL")
      return;
    // Names are compared in upper case, so "Walls" finds "WALLS". If the file has no layers at
    // all, the set is empty and each use is reported.
    if (code == 8) lookUp(names["LAYER"], upper(group.value));
    if (code == 6 && kind != "LAYOUT" && kind != "PLOTSETTINGS") lookUp(names["LTYPE"], upper(group.value));
    if (code == 2 && kind == "INSERT") lookUp(names["BLOCK"], upper(group.value));
    if (code == 7 && (kind == "TEXT" || kind == "MTEXT" || kind == "ATTRIB" || kind == "ATTDEF"))
      lookUp(names["STYLE"], upper(group.value));
    if (code == 3 && (kind == "DIMENSION" || kind == "LEADER" || kind == "TOLERANCE"))
      lookUp(names["DIMSTYLE"], upper(group.value));
  });
}

} // namespace lostReferences

// One line for each; empty if all are there.
inline std::string lostReferencesIn(const std::string& file) {
  // A file that starts with "AC1" is decoded as DWG, anything else as the text of a DXF file.
  std::ostringstream lost;
  (file.starts_with("AC1") ? lostReferences::inDwg : lostReferences::inDxf)(file, lost);
  return lost.str();
}
