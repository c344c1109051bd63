// The versions of DWG files, and which of them a drawing gets unless the application names one.
#pragma once

#include "DbTypes.h"

class KvDbDatabase;

// Those that can be read and written, the newest first.
constexpr KvDb::DwgVersion kvdbDwgVersions[] = {KvDb::vAC32, KvDb::vAC27, KvDb::vAC24, KvDb::vAC18, KvDb::vAC15};

// Returns the newest version, or an older one that can hold data of unknown format. Such data only fits into files of
// the version from which it was read, except for wrapped objects (see DbProxyObject.h). What the file of the drawing
// holds counts more than what was inserted.
KvDb::DwgVersion kvdbVersionToSave(KvDbDatabase* drawing);
