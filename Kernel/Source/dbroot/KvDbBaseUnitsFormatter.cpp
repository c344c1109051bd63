#include "DbRoot/KvDbBaseUnitsFormatter.h"

KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseUnitsFormatter, KvUnitsFormatter);
