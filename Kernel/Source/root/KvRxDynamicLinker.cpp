#include "KvRxDynamicLinker.h"

KV_NO_CONS_DEFINE_MEMBERS(KvRxModule, KvRxObject);

KvRxModule* kvrxLoadingModule() { return nullptr; }
void kvrxUnloadAllModules() {}
