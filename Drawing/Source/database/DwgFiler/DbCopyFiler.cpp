/*
 * Provides no copy filer: the function returns null for all arguments.
 */
#include "DbDwgFiler.h"
KvSmartPtr<KvDbDwgFiler> kvdbCreateCopyFiler(KvDbDatabase*, KvUInt32) { return nullptr; }
