#include "KvRxSystemServices.h"

#include "KvError.h"
#include "KvStreamBuf.h"

KvRxSystemServices::~KvRxSystemServices() = default;
KvString KvRxSystemServices::userDisplayName() const { return KvString(); }

bool KvRxStdServices::isFileAccessible(const KvString&, KvUInt32) { throw KvError(eNotImplemented); }
KvSmartPtr<KvStreamBuf> KvRxStdServices::openFile(const KvString&, Kvg::FileAccessMode, Kvg::FileShareMode,
                                                  Kvg::FileCreationDisposition) {
  throw KvError(eNotImplemented);
}
KvUInt64 KvRxStdServices::fileStamp(const KvString&) { throw KvError(eNotImplemented); }
KvUInt32 KvRxStdServices::fileTimeStamp(const KvString&) { throw KvError(eNotImplemented); }
KvUInt64 KvRxStdServices::fileSize(const KvString&) { throw KvError(eNotImplemented); }
KvString KvRxStdServices::formatMessageArgs(KvUInt32 number, const KvMsgArgs&) { return KvString().format(L"Message <%u>", number); }
KvString KvRxStdServices::generateGuid() const { throw KvError(eNotImplemented); }
