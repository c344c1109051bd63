// KvFontMapper: replaces fonts as specified in the application's font map file, which has lines of the form
// "name;replacement".
#pragma once

#include "KvString.h"

class KvDbBaseHostAppServices;

struct KvFontMapper {
  // Returns the replacement for a font, or an empty text if there is none. Names are compared ignoring case. With
  // `ignoreExtension`, a line for the same name with another extension is used if there is none for the full name. The
  // file is read again when it has changed.
  static KvString getName(const KvString& font, KvDbBaseHostAppServices& services, bool ignoreExtension);
};
