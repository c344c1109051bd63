/*
 * Hands out memory streams as KvMemoryStream pointers, so that callers need not know the
 * KvMemoryStreamImpl behind them.
 */
#include "KvMemoryStream.h"

#include "KvMemoryStreamImpl.h"

KV_NO_CONS_DEFINE_MEMBERS(KvMemoryStream, KvStreamBuf);

KvSmartPtr<KvMemoryStream> KvMemoryStream::createNew(KvUInt32 pageDataSize) {
  return KvRxObjectImpl<KvMemoryStreamImpl<KvMemoryStream>, KvMemoryStream>::createObject(pageDataSize);
}
