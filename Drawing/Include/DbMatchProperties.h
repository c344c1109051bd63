// Protocol class for a host's own "match properties" command. The database only knows its name.
#pragma once

#include "KvRxDefs.h"

class KvDbMatchProperties : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbMatchProperties);
};
