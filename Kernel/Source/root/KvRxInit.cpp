#include "KvRxInit.h"

#include "KvAssert.h"
#include "KvError.h"
#include "KvErrorContext.h"
#include "KvEdInterfaces.h"
#include "KvFontServices.h"
#include "KvMemoryStream.h"
#include "KvRxDictionary.h"
#include "KvRxLayer.h"
#include "KvRxOverrule.h"
#include "KvRxSystemServices.h"
#include "KvRxThreadPool.h"
#include "KvUnitsFormatter.h"

namespace {

struct RootLayer {
  KvMutex mutex;
  int starts = 0;
  KvRxStdServices ownServices;
  std::atomic<KvRxSystemServices*> services{nullptr}; // errors ask for it at any time
  KvSmartPtr<KvRxDictionary> classes, sysRegistry, serviceDictionary;
};

// Lives to the end of the process: errors are still described while static objects go.
RootLayer& layer() {
  static RootLayer* const root = new RootLayer;
  return *root;
}

// The classes of this layer, parents first.
#define KV_ROOT_CLASSES(X)                                                                                             \
  X(KvRxObject) X(KvRxClass) X(KvRxModule) X(KvRxOverrule) X(KvRxIterator) X(KvRxDictionary) X(KvRxDictionaryIterator) \
  X(KvStreamBuf) X(KvMemoryStream) X(KvErrorContext) X(KvRxThreadPoolService) X(KvApcQueue) X(KvApcAtom)               \
  X(KvEdCommandContext) X(KvEdBaseUserIO) X(KvEdInputTracker) X(KvSSetTracker) X(KvBaseTextIterator) X(KvFontServices) \
  X(KvUnitsFormatter)

struct ClassSteps {
  void (*init)();
  void (*uninit)();
};
const ClassSteps kRootClasses[] = {
#define KV_CLASS_STEPS(C) {&C::rxInit, &C::rxUninit},
    KV_ROOT_CLASSES(KV_CLASS_STEPS)
#undef KV_CLASS_STEPS
};

void releaseRegistries(RootLayer& root) {
  root.serviceDictionary.release();
  root.sysRegistry.release();
  for (size_t i = std::size(kRootClasses); i-- > 0;) kRootClasses[i].uninit();
  root.classes.release();
}

} // namespace

KvResult kvrxInitialize(KvRxSystemServices* services) {
  RootLayer& root = layer();
  KvMutexAutoLock lock(root.mutex);
  if (root.starts > 0) {
    KV_ASSERT(!services || services == root.services);
    ++root.starts;
    return eOk;
  }
  root.services = services ? services : &root.ownServices;
  root.classes = kvrxCreateSyncRxDictionary();
  root.sysRegistry = kvrxCreateSyncRxDictionary();
  root.serviceDictionary = kvrxCreateSyncRxDictionary();
  for (const ClassSteps& cls : kRootClasses) cls.init();
  root.starts = 1;
  return eOk;
}

void kvrxUninitialize() {
  RootLayer& root = layer();
  KvMutexAutoLock lock(root.mutex);
  if (root.starts == 0) throw KvError(eNotInitialized);
  if (root.starts > 1) {
    --root.starts;
    return;
  }
  kvrxUnloadAllModules();
  root.starts = 0;
  releaseRegistries(root);
  root.services = nullptr;
}

KvMutex& kvrxLayerMutex() { return layer().mutex; }
KvRxSystemServices* kvrxSystemServices() { return layer().services; }
KvSmartPtr<KvRxDictionary> kvrxClassDictionary() { return layer().classes; }
KvSmartPtr<KvRxDictionary> kvrxSysRegistry() { return layer().sysRegistry; }
KvSmartPtr<KvRxDictionary> kvrxServiceDictionary() { return layer().serviceDictionary; }
