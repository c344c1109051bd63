// Protocol extension for an application's own "match properties" command. The database only registers the class.
#pragma once

#include "KvRxDefs.h"

class KvDbMatchProperties : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbMatchProperties);
};
