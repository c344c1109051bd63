// Fonts that have been read from files. All text styles that need the same font share it.
#pragma once

#include "KvSmartPtr.h"

class KvFont;
class KvString;
struct KvFontDescriptor;

// Reads the font unless it is in memory. Returns and throws what KvFont::read does. A few fonts that nobody uses at the
// moment are kept.
KvSmartPtr<KvFont> kvSharedFont(const KvString& path, const KvFontDescriptor& wanted);
void kvForgetSharedFonts(); // those in use live on
