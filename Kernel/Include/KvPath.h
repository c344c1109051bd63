// Paths. Texts inside the library use \ or / as drawings store them; the two functions here are the only doors to the file
// system.
#pragma once

#include "KvString.h"
#include <string>

// The path as it stands when such a file exists, otherwise with every \ turned into /. A path with a drive letter names no
// file here and answers an empty text, which the system does not find.
std::string kvNativePath(const KvString& path);
KvString kvFromNativePath(const char* path);
