// How the record of an object begins and ends, as far as it can be told without reading the object:
//
//   size, [bits of the references], type, [bits up to the references], own handle ... CRC
#pragma once

#include "DbTypes.h"
#include "DwgObjectMap.h"
#include <optional>

struct KvDwgRecordHead {
  static constexpr KvUInt32 kLongest = 32;       // bytes of a record that always hold its head
  static constexpr KvUInt32 kShortRecord = 1024; // up to which it costs little to try a CRC

  KvUInt32 lead, size; // bytes ahead of the type, and from there up to the CRC
  KvUInt16 type;
  KvUInt64 handle;
  KvUInt64 endOfHead, firstReference; // in bits from the type on

  KvUInt32 length() const { return lead + size + 2; }
  // None when these bytes are no head, or its record would be longer than `room`.
  static std::optional<KvDwgRecordHead> of(KvDwgByteSpan start, KvUInt32 room, KvDb::DwgVersion version);
};

bool kvDwgEndsWithCrc(KvDwgByteSpan bytes); // of all before it

// Every whole record in these bytes, whatever lies between them. Of two with one handle the later counts.
KvDwgObjectMap kvDwgFindRecords(KvDwgByteSpan bytes, KvDb::DwgVersion version);
