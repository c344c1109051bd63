#include "DbObjectContextInterface.h"

#include "Module/ClassTable.h"
#include "DbObject.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbObjectContextInterface, KvRxObject);
KV_DEFINE_CLASS(KvDbObjectContextDefaultPE, KvDbObjectContextInterface, KvRxObjectImpl<KvDbObjectContextDefaultPE>);
KV_DEFINE_EXTENSION(DefaultObjectContexts, KvDbObject, KvDbObjectContextInterface, KvDbObjectContextDefaultPE);
