#include "DbTraceStorage.h"

#include "ClassTable.h"
#include "KvError.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "KvStreamBuf.h"
#include <limits>

KV_DEFINE_CLASS(KvTraceStorage, KvRxObject, KvRxObjectImpl<KvTraceStorage>);

void KvTraceStorage::setTraceStorageData(const KvString& path) {
  KvBinaryData data;
  if (!path.isEmpty()) {
    const KvSmartPtr<KvStreamBuf> file =
        kvrxSystemServices()->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
    const KvUInt64 length = file->length();
    if (length > static_cast<KvUInt64>(std::numeric_limits<KvInt32>::max())) throw KvError(eInvalidInput);
    data.resize(static_cast<KvUInt32>(length));
    file->getBytes(data.asArrayPtr(), data.size());
  }
  setTraceStorageData(data);
}
