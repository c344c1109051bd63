// Paths. Drawings store them with backslashes and drive letters, and texts inside the library may use "\" or "/" alike.
// kvNativePath and kvFromNativePath are the only doors to the file system.
#pragma once

#include "KvString.h"
#include <vector>

namespace Kvg {
// Takes out ".", "name\.." and doubled separators, in place. False, with the path unchanged, when it is empty or leaves
// its root. `toSystem` also turns all separators into the system's.
bool adjustPath(KvString& path, bool toSystem);

// The way from one folder to another, both ending with a separator: ".\", "sub\", "..\sub\". False when there is none:
// other drive or network share, or one of them relative. `toSystem` writes the system's separators.
bool makeRelativePath(const KvString& fromDir, const KvString& toDir, KvString& rel, bool toSystem);
} // namespace Kvg

// Where the name of the file begins: behind the last separator of either kind.
int kvFileNameStart(const KvString& path);

// The path as it stands when such a file exists, otherwise with "/" for every "\". A path with a drive letter names no
// file here: the answer is then empty, which no file has as its name.
std::string kvNativePath(const KvString& path);
KvString kvFromNativePath(const char* path);

// Where this system keeps its fonts: /usr/share/fonts and the folders in it, by name; each ends with a separator.
std::vector<KvString> kvSystemFontFolders();
