// The beginning of a file record (the bytes of an object in a DWG file), as far as it can be read without reading the
// object:
//
//   size, [bits of the references], type, [bits up to the references], own handle ... CRC
#pragma once

#include "DbTypes.h"
#include "DwgObjectMap.h"
#include <optional>

struct KvDwgRecordHead {
  static constexpr KvUInt32 kLongest = 32;       // this many bytes always contain the whole head
  static constexpr KvUInt32 kShortRecord = 1024; // checking the CRC of a record up to this size is cheap

  KvUInt32 lead, size; // the number of bytes before the type, and from the type to the CRC
  KvUInt16 type;
  KvUInt64 handle;
  KvUInt64 endOfHead, firstReference; // positions in bits, counted from the type

  KvUInt32 length() const { return lead + size + 2; }
  // Returns none if these bytes are not a valid head, or if the record would be longer than `room`.
  static std::optional<KvDwgRecordHead> of(KvDwgByteSpan start, KvUInt32 room, KvDb::DwgVersion version);
};

bool kvDwgEndsWithCrc(KvDwgByteSpan bytes); // true if the last two bytes are the CRC of the others

// Finds all undamaged file records in these bytes, which may contain anything else between them. If two have the same
// handle, the later one is used.
KvDwgObjectMap kvDwgFindRecords(KvDwgByteSpan bytes, KvDb::DwgVersion version);
