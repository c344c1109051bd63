#include "DbRoot/KvDbHyperlink.h"

KV_NO_CONS_DEFINE_MEMBERS(KvDbHyperlinkCollection, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbEntityHyperlinkPE, KvRxObject);
