#pragma once

#include "Gi/KvGiTextStyle.h"
#include <vector>

// Returns null and leaves the position unchanged if the file is not a TrueType or OpenType font. Throws eInvalidInput
// for a damaged one. `wanted` chooses the font from a collection; without it, the first one is read.
KvSmartPtr<KvFont> kvReadTrueTypeFont(KvStreamBuf& file, const KvFontDescriptor* wanted);

// Returns the name of the file that contains a typeface of the system, if possible bold and italic as wanted, or an
// empty text. The files are only searched at the first call, and again if too many files were open for that.
KvString kvInstalledFontFile(const KvFontDescriptor& wanted);
// Returns the typefaces and whole paths of the fonts that have the character, the most regular ones first.
std::vector<KvFontDescriptor> kvInstalledFontsWith(KvChar ch);
