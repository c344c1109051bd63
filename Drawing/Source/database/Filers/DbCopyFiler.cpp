#include "DbCopyFiler.h"

KvSmartPtr<KvDbDwgFiler> kvdbCreateCopyFiler(KvDbDatabase* database, KvUInt32) {
  KvSmartPtr<KvDbMemoryCopyFiler> filer = KvRxObjectImpl<KvDbMemoryCopyFiler>::createObject();
  filer->setDatabase(database);
  return filer;
}
