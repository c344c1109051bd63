// The filer of files that contain one layer state, as DXF groups without sections. filerType() is -1, which makes layer
// states write names instead of ids.
#pragma once

#include "DbDxfFiler.h"

class KvStreamBuf;

// Reads the whole stream. Throws if it is not a text of DXF groups.
KvSmartPtr<KvDbDxfFiler> kvdxfLayerStateReader(KvDbDatabase* database, KvStreamBuf* stream);
// seek(0, kSeekFromStart) writes the items to the stream, and makes the filer read them again. So does the destructor,
// which cannot report errors.
KvSmartPtr<KvDbDxfFiler> kvdxfLayerStateWriter(KvDbDatabase* database, KvStreamBuf* stream);
