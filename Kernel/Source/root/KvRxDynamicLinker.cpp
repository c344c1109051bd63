/*
 * Loads modules by name, starts them and unloads them again. A request is reduced to the plain
 * module name and looked up among the loaded modules; failing that, the module comes from a
 * creator or from a shared object in the library's own folder. One Linker holds the registered
 * creators and the loaded modules, the latter ordered by dependency. The class dictionary must
 * exist before a module is loaded. At the end the modules are stopped and destroyed from the back
 * of the list.
 */
#include "KvRxDynamicLinker.h"

#include "KvAssert.h"
#include "KvError.h"
#include "KvPath.h"
#include "KvRxDictionary.h"
#include "KvRxLayer.h"

#include <algorithm>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <link.h>
#include <map>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

KV_NO_CONS_DEFINE_MEMBERS(KvRxModule, KvRxObject);

namespace {

// Serves both as the symbol to look up and as the text by which isModuleFile recognises a module.
constexpr char kCreatorName[] = "kvrxCreateModuleObject";
constexpr int kMaxNameFromDrawing = 64;

struct LoadedModule {
  KvString name;
  KvRxModule* module;
  // False while initModule runs and again once unloading begins. In both states unloadModule
  // refuses the module, so it is not stopped halfway or twice.
  bool started;
};

// Protected by kvrxLayerMutex().
struct Linker {
  std::map<KvString, KvRxModuleCreator, KvString::lessnocase> registered;
  std::vector<LoadedModule> loaded; // a module comes after those that it loads when it starts
  // While this is set, load creates nothing new and unloadModule refuses, so the list keeps its
  // entries while kvrxUnloadAllModules walks through it.
  bool unloadingAll = false;

  auto find(const KvString& name) {
    return std::find_if(loaded.begin(), loaded.end(),
                        [&](const LoadedModule& m) { return m.name.iCompare(name) == 0; });
  }
  auto find(const KvRxModule* module) {
    return std::find_if(loaded.begin(), loaded.end(), [&](const LoadedModule& m) { return m.module == module; });
  }
};

Linker& linker() { // never destroyed
  static Linker* const theLinker = new Linker;
  return *theLinker;
}

// Set by start for as long as initModule runs, so that classes registered in that time are
// assigned to the module. Null otherwise.
thread_local KvRxModule* t_loadingModule = nullptr;

// Determined when the library is loaded, because a relative path is only valid until the program changes its directory.
const std::string g_ownFolder = [] {
  Dl_info info;
  // Finds the file that contains this very function, which is the library itself.
  if (!dladdr(reinterpret_cast<void*>(&kvrxDynamicLinker), &info) || !info.dli_fname) return std::string();
  std::error_code error;
  return std::filesystem::absolute(info.dli_fname, error).parent_path().string();
}();

// Removes the extension and the "lib" of a file name.
KvString moduleName(const KvString& spelling) {
  // "libFoo.tx", "Foo.dll" and "Foo" all become "Foo". The ending is compared without regard to
  // case, the "lib" exactly.
  KvString name(spelling);
  for (const KvChar* ending : {L".dll", L".tx", L".so"}) {
    const int length = static_cast<int>(std::wcslen(ending));
    if (name.right(length).iCompare(ending) == 0) {
      name = name.left(name.getLength() - length);
      break;
    }
  }
  return name.left(3) == L"lib" ? name.mid(3) : name;
}

// A separator would make the path in create lead to a folder other than the library's own.
bool isFileName(const KvString& name) { return !name.isEmpty() && name.findOneOf(L"/\\") < 0; }

bool isAcceptedFromDrawing(const KvString& name) {
  const auto accepted = [](KvChar c) {
    // Zero is excluded explicitly, because wcschr also finds the terminator of the text it
    // searches.
    return (c >= L'a' && c <= L'z') || (c >= L'A' && c <= L'Z') || (c >= L'0' && c <= L'9') ||
           (c && std::wcschr(L"_-.", c));
  };
  const KvChar* text = name.c_str();
  return name.getLength() <= kMaxNameFromDrawing && std::all_of(text, text + name.getLength(), accepted);
}

// Checks whether a file is a module before it is loaded. There may be other libraries in the same folder, and loading
// one would run its initialisation code.
bool isModuleFile(const std::string& path) {
  // Without O_NONBLOCK, opening a named pipe would wait for a writer. The check for a regular file
  // below then refuses it.
  const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (file < 0) return false;
  struct stat status;
  // An empty file is refused as well, since mmap fails for a size of 0.
  const bool regular = ::fstat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_size > 0;
  const size_t size = regular ? static_cast<size_t>(status.st_size) : 0;
  // The mapping stays valid after the file is closed.
  void* const bytes = regular ? ::mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0) : MAP_FAILED;
  ::close(file);
  if (bytes == MAP_FAILED) return false;
  // The size includes the final zero, so a longer name that merely begins like this one does not
  // match.
  const bool found = ::memmem(bytes, size, kCreatorName, sizeof kCreatorName) != nullptr;
  ::munmap(bytes, size);
  return found;
}

// The shared object is never unloaded, because objects of its classes may exist longer than the module object.
KvRxModule* createFromFile(const std::string& path) {
  // RTLD_NOW makes missing symbols fail here instead of at some later call, and RTLD_LOCAL keeps
  // the symbols of the module out of the lookup for libraries loaded later.
  void* handle = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  if (!handle) {
    KvTrace(L"%ls\n", KvString::fromUtf8(::dlerror()).c_str());
    return nullptr;
  }
  const auto apiVersion = reinterpret_cast<void (*)(int&, int&, int&, int&)>(::dlsym(handle, "kvrxGetAPIVersion"));
  const auto creator = reinterpret_cast<KvRxModuleCreator>(::dlsym(handle, kCreatorName));
  // A module without the version function is compared as version 0.0.0.0.
  int version[4] = {};
  if (apiVersion) apiVersion(version[0], version[1], version[2], version[3]);
  if (!creator || !std::equal(version, version + 4, kKvRxApiVersion)) {
    KvTrace(L"%ls: made for another version of the library\n", kvFromNativePath(path.c_str()).c_str());
    return nullptr;
  }
  return creator(&handle);
}

KvRxModule* create(const KvString& name, KvRxModuleCreator creator) {
  // The creator passed in comes first, then a registered one, and only then a file.
  if (!creator) {
    const auto registered = linker().registered.find(name);
    if (registered != linker().registered.end()) creator = registered->second;
  }
  if (creator) {
    // A module made by a creator in memory has no shared object, so it gets a null handle, for
    // which kvrxModuleFileName returns an empty text.
    void* noFile = nullptr;
    return creator(&noFile);
  }
  const std::string path = g_ownFolder + "/lib" + name.toUtf8() + ".so";
  return isFileName(name) && isModuleFile(path) ? createFromFile(path) : nullptr;
}

void start(KvRxModule* module) {
  // Modules can load others from initModule, so the outer one is restored afterwards. The
  // destructor does this even if initModule throws.
  struct Loading {
    KvRxModule* outer = t_loadingModule;
    ~Loading() { t_loadingModule = outer; }
  } restore;
  t_loadingModule = module;
  module->initModule();
}

// An exception of a module is only reported, so that the others are stopped, too.
void stop(KvRxModule* module) {
  try {
    module->uninitModule();
  } catch (const std::exception& e) {
    KvAssert(e.what(), __FILE__, __LINE__);
  } catch (...) {
    KV_FAIL();
  }
}

KvSmartPtr<KvRxModule> load(const KvString& spelling, KvRxModuleCreator creator = nullptr) {
  // Held until the module has started, so another thread that asks for it waits and gets it ready
  // for use.
  KvMutexAutoLock lock(kvrxLayerMutex());
  if (kvrxClassDictionary().isNull()) throw KvError(eNotInitialized);
  auto& loaded = linker().loaded;
  const KvString name = moduleName(spelling);
  const auto known = linker().find(name);
  if (known != loaded.end()) return known->module; // even if it is still starting
  KvRxModule* module = linker().unloadingAll ? nullptr : create(name, creator);
  if (!module || linker().find(module) != loaded.end()) return module; // the same file under another name

  // Listed before it starts, so that modules which ask for each other find the entry instead of
  // starting one twice.
  loaded.push_back({name, module, false});
  try {
    start(module);
  } catch (...) {
    // Looked up again, because modules loaded meanwhile may have moved the entries.
    loaded.erase(linker().find(module));
    module->destroyModuleObject();
    throw;
  }
  const auto self = linker().find(module);
  self->started = true;
  // Moves the module behind those it has loaded: if A loads B while starting, the list goes from
  // A, B to B, A.
  std::rotate(self, self + 1, loaded.end());
  return module;
}

} // namespace

KvRxDynamicLinker* kvrxDynamicLinker() {
  static KvRxDynamicLinker theLinker;
  return &theLinker;
}

// With silent, a module that is not found gives null. Exceptions from its initModule are passed on
// in either case.
KvSmartPtr<KvRxModule> KvRxDynamicLinker::loadModule(const KvString& name, bool silent) {
  KvSmartPtr<KvRxModule> module = load(name);
  if (module.isNull() && !silent) throw KvError_FileNotFound(name);
  return module;
}

KvSmartPtr<KvRxModule> KvRxDynamicLinker::loadApp(const KvString& applicationName, bool silent, bool fromDrawing) {
  if (!fromDrawing) return loadModule(applicationName, silent);
  // For names from a drawing, a refused name and a module that is not found both give null,
  // whatever silent says.
  return isAcceptedFromDrawing(applicationName) ? load(applicationName) : nullptr;
}

bool KvRxDynamicLinker::unloadModule(const KvString& name) {
  KvMutexAutoLock lock(kvrxLayerMutex());
  const auto known = linker().find(moduleName(name));
  // Also refuses a module that something still refers to, because its object is destroyed below.
  if (known == linker().loaded.end() || !known->started || known->module->numRefs() > 0 || linker().unloadingAll)
    return false;
  KvRxModule* const module = known->module;
  known->started = false;
  stop(module);
  // Looked up again, because uninitModule may have changed the list and made the iterator invalid.
  linker().loaded.erase(linker().find(module));
  module->destroyModuleObject();
  return true;
}

KvString KvRxDynamicLinker::ownFolder() const {
  return g_ownFolder.empty() ? KvString() : kvFromNativePath((g_ownFolder + "/").c_str());
}

KvRxModule* kvrxLoadModuleInternal(const KvString& name, KvRxModuleCreator creator) { return load(name, creator); }

void kvrxRegisterStaticModule(const char* name, KvRxModuleCreator creator) {
  KvMutexAutoLock lock(kvrxLayerMutex());
  // A later registration under the same name replaces the earlier one, but a module already loaded
  // stays as it is.
  linker().registered[moduleName(KvString::fromUtf8(name))] = creator;
}

KvRxModule* kvrxLoadingModule() { return t_loadingModule; }

KvString kvrxModuleFileName(void* handle) {
  link_map* map = nullptr;
  return handle && ::dlinfo(handle, RTLD_DI_LINKMAP, &map) == 0 ? kvFromNativePath(map->l_name) : KvString();
}

// Modules can have references to each other, so all of them are stopped before the first one is destroyed.
void kvrxUnloadAllModules() {
  auto& loaded = linker().loaded;
  linker().unloadingAll = true;
  // Goes backwards, so that a module is stopped before those it loaded when it started.
  for (size_t i = loaded.size(); i-- > 0;) stop(loaded[i].module);
  for (; !loaded.empty(); loaded.pop_back()) loaded.back().module->destroyModuleObject();
  linker().unloadingAll = false;
}
