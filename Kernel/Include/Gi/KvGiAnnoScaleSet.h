// KvGiAnnoScaleSet: the annotation scales for which an object has data.
#pragma once

#include "KvArray.h"
#include <cstdint>

struct KvGiAnnoScaleSet {
  KvArray<std::intptr_t> scaleIds;  // ascending; see KvDbObjectContext::uniqueIdentifier
  std::intptr_t defaultScaleId = 0; // 0 if there is none
};
