// Names of file versions in error messages.
#pragma once

#include "DbVersions.h"
#include "KvString.h"

// Returns the text at the start of such a file, for example "AC1014", or the number of a version that has none.
inline KvString kvVersionName(KvDb::DwgVersion version) {
  const bool hasText = version == KvDb::vAC12 || (version >= KvDb::vAC13 && version <= KvDb::vAC21);
  return hasText ? KvString::fromUtf8(KvDb::DwgVersionToStr(version)) : KvString().format(L"%d", int(version));
}
