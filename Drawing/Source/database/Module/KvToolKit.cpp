#include "KvToolKit.h"

#include "KvAssert.h"
#include "KvError.h"
#include "KvRxDynamicLinker.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"

namespace {

KvRxModule* loadDbCoreModule() {
  const KvString name(L"QX_DbCore.dll");
  KvRxModule* const module = kvrxLoadModuleInternal(name, nullptr);
  if (!module) throw KvError_FileNotFound(name);
  return module;
}

} // namespace

void kvInitializeDbCore(KvRxSystemServices* pSystemServices) {
  kvThrowIfFailed(kvrxInitialize(pSystemServices));
  try {
    loadDbCoreModule()->addRef();
  } catch (...) {
    kvrxUninitialize();
    throw;
  }
  KV_ASSERT_TEXT_ONCE(kvrxSystemServices()->systemCodePage() != kCpUndefined,
                      "pSystemServices->systemCodePage() != CP_UNDEFINED && \"System Code Page is undefined. See "
                      "KvRxSystemServices::systemCodePage() and KvRxStdServices::setSystemCodePage()\"");
}

void kvUninitializeDbCore() {
  KvRxModule* const module = loadDbCoreModule();
  if (module->numRefs() <= 0) throw KvError(eNotInitialized);
  module->release();
  kvrxUninitialize();
}

KvRxSystemServices* kvSystemServices() { return kvrxSystemServices(); }
