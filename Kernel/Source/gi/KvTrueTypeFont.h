#pragma once

#include "Gi/KvFont.h"

// Returns null and leaves the position unchanged if the file is not a TrueType or OpenType font. Throws eInvalidInput
// for a damaged one.
KvSmartPtr<KvFont> kvReadTrueTypeFont(KvStreamBuf& file);
