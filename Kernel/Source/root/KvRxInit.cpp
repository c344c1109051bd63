/*
 * Starts and stops the root layer by counting. The first start chooses the system services,
 * creates the three dictionaries and then initializes the root classes; later starts only raise
 * the count, and the stop that ends the last start unloads the modules and releases everything
 * again. Starting and stopping hold the layer mutex, while the getters at the end read the shared
 * state without it.
 */
#include "KvRxInit.h"

#include "KvAssert.h"
#include "KvError.h"
#include "KvErrorContext.h"
#include "KvEdInterfaces.h"
#include "KvFontServices.h"
#include "KvMemoryStream.h"
#include "KvRxClassList.h"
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
  bool hasLostServices = false;                       // they were destroyed before the last stop
  std::atomic<KvRxSystemServices*> services{nullptr}; // errors may use it at any time
  KvSmartPtr<KvRxDictionary> classes, sysRegistry, serviceDictionary;
};

// Never destroyed: errors may still need it while static objects are destroyed.
RootLayer& layer() {
  static RootLayer* const root = new RootLayer;
  return *root;
}

using RootClasses =
    KvRxClassList<KvRxObject, KvRxClass, KvRxModule, KvRxOverrule, KvRxIterator, KvRxDictionary, KvRxDictionaryIterator,
                  KvStreamBuf, KvMemoryStream, KvErrorContext, KvRxThreadPoolService, KvApcQueue, KvApcAtom,
                  KvEdCommandContext, KvEdBaseUserIO, KvEdInputTracker, KvSSetTracker, KvBaseTextIterator,
                  KvFontServices, KvUnitsFormatter>;

// RootClasses::uninit() must run while the class dictionary still exists, just as the dictionary
// is created before RootClasses::init() at the start.
void releaseRegistries(RootLayer& root) {
  root.serviceDictionary.release();
  root.sysRegistry.release();
  RootClasses::uninit();
  root.classes.release();
}

} // namespace

KvResult kvrxInitialize(KvRxSystemServices* services) {
  RootLayer& root = layer();
  KvMutexAutoLock lock(root.mutex);
  if (root.starts > 0) {
    // The flag is cleared only if services are passed. A nested start with null therefore keeps
    // the fallback, and a later one can still supply a replacement.
    if (services && std::exchange(root.hasLostServices, false)) root.services = services;
    KV_ASSERT(!services || services == root.services);
    ++root.starts;
    return eOk;
  }
  root.services = services ? services : &root.ownServices;
  root.hasLostServices = false;
  root.classes = kvrxCreateSyncRxDictionary();
  root.sysRegistry = kvrxCreateSyncRxDictionary();
  root.serviceDictionary = kvrxCreateSyncRxDictionary();
  RootClasses::init();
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
  // Modules go first, while the classes, dictionaries and services that they may use still exist.
  kvrxUnloadAllModules();
  root.starts = 0;
  releaseRegistries(root);
  root.services = nullptr;
}

void kvrxForgetServices(KvRxSystemServices* destroyed) {
  RootLayer& root = layer();
  // The exchange succeeds only for the services in use, so destroying another services object
  // changes nothing.
  if (root.services.compare_exchange_strong(destroyed, &root.ownServices)) root.hasLostServices = true;
}

KvMutex& kvrxLayerMutex() { return layer().mutex; }
KvRxSystemServices* kvrxSystemServices() { return layer().services; }
KvSmartPtr<KvRxDictionary> kvrxClassDictionary() { return layer().classes; }
KvSmartPtr<KvRxDictionary> kvrxSysRegistry() { return layer().sysRegistry; }
KvSmartPtr<KvRxDictionary> kvrxServiceDictionary() { return layer().serviceDictionary; }
