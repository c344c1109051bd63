#include "DbIdMapping.h"

#include "ClassTable.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbIdMapping, KvRxObject);
