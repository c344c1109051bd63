// Protocol extension classes that other modules or the application implement.
#include "ClassTable.h"
#include "DbDimAssocWatcherPE.h"
#include "DbDynamicBlockPE.h"
#include "DbMatchProperties.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbMatchProperties, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbDynamicBlockReferencePE, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbDynamicBlockPE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbDimAssocWatcherPE, KvDbEvalWatcherPE);
