// Basic types of the library: integers of fixed width, characters, result codes, and the enumerations that every layer
// uses. Includes no other header of the project except KvResults.def.
#pragma once

#include <cstddef>
#include <cstdint>

using KvInt8 = signed char;
using KvUInt8 = unsigned char;
using KvInt16 = short;
using KvUInt16 = unsigned short;
using KvInt32 = std::int32_t;
using KvUInt32 = std::uint32_t;
using KvInt64 = std::int64_t;
using KvUInt64 = std::uint64_t;
using KvChar = wchar_t;

// A result must not be ignored: handle it, pass it to kvThrowIfFailed(), or drop it visibly with a cast to void.
enum [[nodiscard]] KvResult : int{
#define KV_RESULT(number, name, message) name = number,
#include "KvResults.def"
#undef KV_RESULT
};

namespace Kvg {
enum FileAccessMode : KvUInt32 { kFileRead = 0x80000000u, kFileWrite = 0x40000000u };
constexpr FileAccessMode operator|(FileAccessMode a, FileAccessMode b) {
  return static_cast<FileAccessMode>(static_cast<KvUInt32>(a) | static_cast<KvUInt32>(b));
}
enum FileShareMode : int {
  kShareDenyReadWrite = 0x10,
  kShareDenyWrite = 0x20,
  kShareDenyRead = 0x30,
  kShareDenyNo = 0x40
};
enum FileCreationDisposition : int {
  kCreateNew = 1,
  kCreateAlways = 2,
  kOpenExisting = 3,
  kOpenAlways = 4,
  kTruncateExisting = 5
};
} // namespace Kvg

namespace KvRx {
enum DictIterType : int { kDictSorted = 0, kDictById = 1, kDictByIdReversed = 2 };
enum Ordering : int { kLessThan = -1, kEqual = 0, kGreaterThan = 1, kNotOrderable = 2 };
} // namespace KvRx

namespace KvDb {
enum DwgVersion : int;
enum MaintReleaseVer : int;
enum FilerSeekType : int { kSeekFromStart = 0, kSeekFromCurrent = 1, kSeekFromEnd = 2 };
} // namespace KvDb
