#include "DbObjectContextInterface.h"

KV_NO_CONS_DEFINE_MEMBERS(KvDbObjectContextInterface, KvRxObject);
KV_CONS_DEFINE_MEMBERS(KvDbObjectContextDefaultPE, KvDbObjectContextInterface,
                       KvRxObjectImpl<KvDbObjectContextDefaultPE>);
