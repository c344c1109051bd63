// Loads modules by name. "QX_DbCore", "QX_DbCore.dll" and "libQX_DbCore.so" name the same module; it is looked for
// among the loaded and the statically registered ones, then beside the root library, then in the folders the host has
// added. While the root layer is stopped every load throws eNotInitialized.
#pragma once

#include "KvRxModule.h"

class KvRxDynamicLinker {
public:
  // A module that cannot be loaded: empty pointer when silent, else KvError_FileNotFound. What the module's own start
  // throws goes through; the module is then not loaded.
  KvSmartPtr<KvRxModule> loadModule(const KvString& name, bool silent = true);
  // fromDrawing: the name comes from a file. Only plain names of registered modules and of those beside the root
  // library are accepted, everything else answers an empty pointer.
  KvSmartPtr<KvRxModule> loadApp(const KvString& applicationName, bool silent, bool fromDrawing);
  bool unloadModule(const KvString& name); // false: unknown or still referenced
  void addModuleFolder(const KvString& folder);
  KvString ownFolder() const; // that of the root library, ending with a separator; empty when unknown
};

KvRxDynamicLinker* kvrxDynamicLinker();
// Null when it cannot be loaded; adds no reference. A creator stands for the module's file.
KvRxModule* kvrxLoadModuleInternal(const KvString& name, KvRxModuleCreator creator);
