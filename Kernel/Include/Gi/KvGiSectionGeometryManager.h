// KvGiSectionGeometryManager: the interface of an optional module that calculates sections of solids. The module
// registers its class under the name "KvGiSectionGeometryManagerImpl".
#pragma once

#include "KvRxDefs.h"

class KvGiSectionGeometryManager : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiSectionGeometryManager);
};
