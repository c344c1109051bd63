// Protocol classes whose objects come from other modules or the host.
#include "DbDynamicBlockPE.h"
#include "DbMatchProperties.h"

KV_NO_CONS_DEFINE_MEMBERS(KvDbMatchProperties, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbDynamicBlockReferencePE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbDynamicBlockPE, KvRxObject);
