// Loads modules by name. "QX_DbCore", "QX_DbCore.dll" and "libQX_DbCore.so" name the same module; it is looked for among
// the loaded and the statically registered ones, then beside the root library, then in the folders the host has added.
#pragma once

#include "KvRxModule.h"
#include <vector>

class KvRxDynamicLinker {
public:
  // A module that cannot be loaded: empty pointer when silent, else KvError_FileNotFound.
  KvSmartPtr<KvRxModule> loadModule(const KvString& name, bool silent = true);
  // fromDrawing: the name comes from a file. Only plain module names are accepted, everything else answers an empty pointer.
  KvSmartPtr<KvRxModule> loadApp(const KvString& applicationName, bool silent, bool fromDrawing);
  bool unloadModule(const KvString& name); // false: unknown or still referenced
  void addModuleFolder(const KvString& folder);
};

KvRxDynamicLinker* kvrxDynamicLinker();

using KvRxModuleCreator = KvRxModule* (*)(void** handle);
KvRxModule* kvrxLoadModuleInternal(const KvString& name, KvRxModuleCreator creator); // null when it cannot be loaded; adds no reference
void kvrxRegisterStaticModule(const char* name, KvRxModuleCreator creator); // a module linked into the program
void kvrxUnloadAllModules(); // last loaded first; part of stopping the root layer
