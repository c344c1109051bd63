// Object data that were read from a file but not understood (KvProxyStuff), and how filers read and write them.
// DwgStream copies such data in DWG files directly.
//
// Groups of a DXF file are kept as text, so that no precision is lost; only handles become ids. A DXF file may also
// contain the data of a DWG object wrapped in groups, in an ACAD_PROXY_OBJECT or ACAD_PROXY_ENTITY:
//
//   90 498 or 499, 91 class number, 95 version, 70 0, [92 or 160 size of graphics, 310 ...],
//   [from AC1021 on: 96 number of bits in the texts, 311 ...], 93 number of bits, 310 ..., ids, 94 0
//
// Wrapped objects are unwrapped when a file is read, unless their groups are damaged. Entities stay as they are, since
// their form from AC1021 on is not known.
#pragma once

#include "DwgProxyFiler.h"
#include <optional>
#include <vector>

class KvDbDxfFiler;

KvRxClass* kvdbRepresentedClass(const KvDbObject* object); // that for which a proxy stands; null for other objects

// Whether the data can be written to such a file without conversion.
bool kvdbUnreadFitsFile(const KvProxyStuff& stuff, KvDb::SaveType type, KvDb::DwgVersion version);

// --- filers in memory
void kvdbDwgOutUnread(KvDbDwgFiler* filer, const KvProxyStuff& stuff);
void kvdbDwgInUnread(KvDbDwgFiler* filer, KvProxyStuff& stuff);

// --- groups
struct KvUnreadGroup {
  int code;
  KvString text;
  KvDbObjectId id; // instead of the text, if the code is that of a handle
  void dxfOut(KvDbDxfFiler* filer) const;
};
// Clears the data and sets the file version.
void kvdbBeginUnreadGroups(const KvDbDxfFiler* filer, KvProxyStuff& stuff);
void kvdbKeepUnreadGroup(KvDbDxfFiler* filer, int code, KvProxyStuff& stuff); // appends the current group
void kvdbAppendUnreadGroup(const KvUnreadGroup& group, KvProxyStuff& stuff);
std::vector<KvUnreadGroup> kvdbUnreadGroups(const KvProxyStuff& stuff);

// --- what else an entity from a DXF file refers to. These ids are behind those of its groups: first the attributes or
// vertices that follow it in the file, and their end, then the records that it names.
void kvdbKeepUnreadPart(const KvDbObjectId& part, KvProxyStuff& stuff);
std::vector<KvDbObjectId> kvdbUnreadParts(const KvProxyStuff& stuff);
void kvdbFindNamedRecords(const KvDbDatabase* drawing, KvProxyStuff& stuff); // when the whole file has been read
std::vector<KvUnreadGroup> kvdbUnreadGroupsFor(const KvDbDxfFiler* filer, const KvProxyStuff& stuff); // present names

// --- DWG data wrapped in groups
constexpr int kWrappedClassCode = 91;
// Whether the data can be wrapped in groups of a DXF file of that version.
bool kvdbCanBeWrapped(const KvProxyStuff& stuff, KvDb::DwgVersion version);
// Writes groups that were read wrapped, or DWG data that can be wrapped, with the class number for this file.
void kvdbDxfOutWrapped(KvDbDxfFiler* filer, const KvProxyStuff& stuff);
// Returns the wrapped DWG data, or nothing if the groups contain none.
std::optional<KvProxyStuff> kvdbUnwrapped(const KvProxyStuff& groups);
