/*
 * Creates dictionaries with KvString keys and std::less; both kinds share one implementation and
 * differ only in the mutex type, KvNoMutex or KvMutexAux.
 */
#include "KvRxDictionary.h"

#include "KvRxDictionaryImpl.h"

KV_NO_CONS_DEFINE_MEMBERS(KvRxIterator, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvRxDictionaryIterator, KvRxIterator);
KV_NO_CONS_DEFINE_MEMBERS(KvRxDictionary, KvRxObject);

KvSmartPtr<KvRxDictionary> kvrxCreateRxDictionary() {
  return KvRxObjectImpl<KvRxDictionaryImpl<std::less<KvString>, KvNoMutex>, KvRxDictionary>::createObject();
}

KvSmartPtr<KvRxDictionary> kvrxCreateSyncRxDictionary() {
  return KvRxObjectImpl<KvRxDictionaryImpl<std::less<KvString>, KvMutexAux>, KvRxDictionary>::createObject();
}
