// KvRxModule: the object that represents a loadable module. Its reference count only shows whether the module is in
// use: the module loader destroys it.
//
//   class GearModule : public KvRxModule {
//     void initModule() override { Gear::rxInit(); }
//     void uninitModule() override { Gear::rxUninit(); }
//   };
//   KV_DEFINE_MODULE(GearModule);                     // in a library of its own, libGear.so
//   KV_REGISTER_STATIC_MODULE("Gear", GearModule);    // or linked into the program
#pragma once

#include "KvRxDefs.h"

class KvRxModule : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvRxModule);
  virtual void* moduleHandle() = 0;
  virtual void destroyModuleObject() = 0;
  virtual void initModule() = 0;
  virtual void uninitModule() = 0;
  virtual KvString moduleFileName() = 0; // full path of the shared object; empty if unknown
};

using KvRxModuleCreator = KvRxModule* (*)(void** handle);
void kvrxRegisterStaticModule(const char* name, KvRxModuleCreator creator); // a module linked into the program
KvString kvrxModuleFileName(void* handle);                                  // empty for null

// The only object of a module: adds the reference count and the handle of the shared object to the class Module.
template<class Module> class KvRxModuleImpl : public Module {
public:
  static KvRxModule* createModuleObject(void** handle) { // takes over the handle when it creates the object
    if (!s_pModule) s_pModule = new KvRxModuleImpl(handle ? std::exchange(*handle, nullptr) : nullptr);
    return s_pModule;
  }
  void addRef() override { ++m_nLockCount; }
  void release() override {
    KV_ASSERT(m_nLockCount);
    --m_nLockCount;
  }
  long numRefs() const override { return m_nLockCount; }
  void* moduleHandle() override { return m_pHandle; }
  void destroyModuleObject() override {
    s_pModule = nullptr;
    delete this;
  }
  KvString moduleFileName() override { return kvrxModuleFileName(m_pHandle); }

private:
  explicit KvRxModuleImpl(void* handle) : m_pHandle(handle) {}
  static inline KvRxModuleImpl* s_pModule = nullptr;
  KvRefCounter m_nLockCount{0};
  void* m_pHandle;
};

constexpr int kKvRxApiVersion[4] = {26, 11, 0, 0}; // a module built for another version is not loaded

// Defines the entry points of a module's shared object.
#define KV_DEFINE_MODULE(Module)                                                                                       \
  extern "C" void kvrxGetAPIVersion(int& major, int& minor, int& revision, int& build) {                               \
    major = kKvRxApiVersion[0], minor = kKvRxApiVersion[1], revision = kKvRxApiVersion[2], build = kKvRxApiVersion[3]; \
  }                                                                                                                    \
  extern "C" KvRxModule* kvrxCreateModuleObject(void** handle) {                                                       \
    return KvRxModuleImpl<Module>::createModuleObject(handle);                                                         \
  }                                                                                                                    \
  static_assert(true, "")

#define KV_REGISTER_STATIC_MODULE(name, Module)                                                                        \
  [[maybe_unused]] static const bool kvrxStaticModule##Module =                                                        \
      (kvrxRegisterStaticModule(name, &KvRxModuleImpl<Module>::createModuleObject), true)
