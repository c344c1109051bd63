// What an object keeps of a file without understanding it (KvProxyStuff), on its way through filers. The reader and the
// writer of DWG files move the bits themselves.
//
// Groups of a DXF file are kept as their texts, so that nothing is rounded or refused; only references become ids. A
// file may also have the bits of a DWG record wrapped in groups, as ACAD_PROXY_OBJECT or ACAD_PROXY_ENTITY:
//
//   90 498 or 499, 91 class number, 95 version, 70 0, [92 or 160 size of graphics, 310 ...], 93 bits, 310 ..., ids, 94
//   0
#pragma once

#include "DwgProxyFiler.h"
#include <optional>
#include <vector>

class KvDbDxfFiler;

bool kvdbUnreadFitsFile(const KvProxyStuff& stuff, KvDb::SaveType type, KvDb::DwgVersion version); // as it is

// --- filers in memory
void kvdbDwgOutUnread(KvDbDwgFiler* filer, const KvProxyStuff& stuff);
void kvdbDwgInUnread(KvDbDwgFiler* filer, KvProxyStuff& stuff);

// --- groups
struct KvUnreadGroup {
  int code;
  KvString text;
  KvDbObjectId id; // in place of the text, for the code of a reference
  void dxfOut(KvDbDxfFiler* filer) const;
};
void kvdbBeginUnreadGroups(const KvDbDxfFiler* filer, KvProxyStuff& stuff);   // none so far, of that file's version
void kvdbKeepUnreadGroup(KvDbDxfFiler* filer, int code, KvProxyStuff& stuff); // the item that has just been fetched
std::vector<KvUnreadGroup> kvdbUnreadGroups(const KvProxyStuff& stuff);

// --- bits wrapped in groups
constexpr int kWrappedClassCode = 91;
// the data of an object, into such a DXF file
bool kvdbCanBeWrapped(const KvProxyStuff& stuff, KvDb::DwgVersion version);
// Groups that were read wrapped, or bits that can be; with the number that the class has in this file.
void kvdbDxfOutWrapped(KvDbDxfFiler* filer, const KvProxyStuff& stuff);
std::optional<KvProxyStuff> kvdbUnwrapped(const KvProxyStuff& groups); // none when they hold no such bits
