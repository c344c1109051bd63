// Reading a drawing: the file module does the work.
#include "DbDatabase.h"
#include "DbIOModule.h"
#include "KvError.h"
#include "KvRxDynamicLinker.h"

void KvDbDatabase::readFile(KvStreamBuf* stream, const KvDbReadOptions& options) {
  const KvSmartPtr<KvRxModule> module = kvrxDynamicLinker()->loadModule(L"QX_DbIO", false); // in use until we are done
  KvDbIOModule* const files = dynamic_cast<KvDbIOModule*>(module.get());
  if (!files) throw KvError_NotThatKindOfClass(module->isA(), nullptr);
  files->readFile(this, stream, options);
}
