#include "DbIdMapping.h"

KV_NO_CONS_DEFINE_MEMBERS(KvDbIdMapping, KvRxObject);
