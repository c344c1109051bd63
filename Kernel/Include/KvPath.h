// File paths. Drawings store them with backslashes and drive letters, and inside the library both "\" and "/" separate
// folders. Every path passed to the operating system goes through kvNativePath, and every path from it through
// kvFromNativePath.
#pragma once

#include "KvString.h"
#include <vector>

namespace Kvg {
// Removes ".", "name\.." and doubled separators, in place. Returns false and leaves the path unchanged if it is empty
// or leads above its root. `toSystem` also changes all separators to the system's.
bool adjustPath(KvString& path, bool toSystem);

// Writes the relative path from one folder to another into `rel`; both end with a separator: ".\", "sub\", "..\sub\".
// Returns false if there is none: the folders are on different drives or network shares, or only one path is absolute.
// `toSystem` uses the system's separators.
bool makeRelativePath(const KvString& fromDir, const KvString& toDir, KvString& rel, bool toSystem);
} // namespace Kvg

// Returns the index at which the file name begins, after the last separator of either kind.
int kvFileNameStart(const KvString& path);

// Returns the path unchanged if such a file exists, otherwise with "/" for every "\". A path with a drive letter cannot
// exist on this system and gives an empty path, which no file has.
std::string kvNativePath(const KvString& path);
KvString kvFromNativePath(const char* path);
// Returns the native path with all symbolic links resolved, or the native path itself if there is no such file. Below a
// folder that is closed to the program, only the last links are resolved.
std::string kvRealPath(const KvString& path);

// Returns whether `reason`, a value of errno, says that the program or the system has too many open files.
bool kvIsLackOfHandles(int reason);

// Returns the font folders of the system: /usr/share/fonts and all folders below it, sorted by name. Each ends with a
// separator. `isCutShort` tells whether some are missing for a lack of file handles.
std::vector<KvString> kvSystemFontFolders(bool* isCutShort = nullptr);
