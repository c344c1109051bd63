#include "KvStreamBuf.h"

#include "KvError.h"
#include "KvMemoryStream.h"

KV_NO_CONS_DEFINE_MEMBERS(KvStreamBuf, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvMemoryStream, KvStreamBuf);

KvString KvStreamBuf::fileName() const { return KvString(); }
bool KvStreamBuf::isEof() const { throw KvError(eNotImplemented); }
KvUInt64 KvStreamBuf::tell() const { throw KvError(eNotImplemented); }
KvUInt64 KvStreamBuf::length() const { throw KvError(eNotImplemented); }
void KvStreamBuf::truncate() { throw KvError(eNotImplemented); }
void KvStreamBuf::rewind() { throw KvError(eNotImplemented); }
KvUInt64 KvStreamBuf::seek(KvInt64, KvDb::FilerSeekType) { throw KvError(eNotImplemented); }
KvUInt8 KvStreamBuf::getByte() { throw KvError(eNotImplemented); }
void KvStreamBuf::getBytes(void*, KvUInt32) { throw KvError(eNotImplemented); }
void KvStreamBuf::putByte(KvUInt8) { throw KvError(eNotImplemented); }
void KvStreamBuf::putBytes(const void*, KvUInt32) { throw KvError(eNotImplemented); }
void KvStreamBuf::copyDataTo(KvStreamBuf*, KvUInt64, KvUInt64) { throw KvError(eNotImplemented); }
Kvg::FileShareMode KvStreamBuf::shareMode() const { throw KvError(eNotImplemented); }
void KvStreamBuf::setShareMode(Kvg::FileShareMode) { throw KvError(eNotImplemented); }
