// KvFontMapper: the user's wishes which font to take for another, from the font map file of the host: lines
// "name;replacement".
#pragma once

#include "KvString.h"

class KvDbBaseHostAppServices;

struct KvFontMapper {
  // Names are compared without case and, when asked, also without extension; a line that names the font in full goes
  // first. Empty when nothing maps. The file is read again when it has changed.
  static KvString getName(const KvString& font, KvDbBaseHostAppServices& services, bool ignoreExtension);
};
