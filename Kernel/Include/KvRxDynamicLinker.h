// KvRxDynamicLinker: loads modules by name. "QX_DbCore", "QX_DbCore.dll" and "libQX_DbCore.so" name the same module. It
// is searched for among the loaded and the statically registered modules, then in the folder of the root library. All
// load functions throw eNotInitialized while the root layer is stopped.
#pragma once

#include "KvRxModule.h"

class KvRxDynamicLinker {
public:
  // If the module cannot be loaded, returns null if `silent` is true and throws KvError_FileNotFound otherwise. An
  // exception from the module's initModule() is passed on, and the module is not loaded.
  KvSmartPtr<KvRxModule> loadModule(const KvString& name, bool silent = true);
  // `fromDrawing` means that the name comes from a file and cannot be trusted. Then the function never throws
  // KvError_FileNotFound, and returns null if the name has more than 64 characters, or others than ASCII letters,
  // digits and "_-.".
  KvSmartPtr<KvRxModule> loadApp(const KvString& applicationName, bool silent, bool fromDrawing);
  bool unloadModule(const KvString& name); // false if it is not loaded or still referenced
  KvString ownFolder() const;              // folder of the root library, ending with a separator; empty if unknown
};

KvRxDynamicLinker* kvrxDynamicLinker();
// Returns null if the module cannot be loaded. Adds no reference. If a creator is given, it is called instead of
// loading a file.
KvRxModule* kvrxLoadModuleInternal(const KvString& name, KvRxModuleCreator creator);
