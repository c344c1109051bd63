/*
 * Provides a module that registers its own class on initialisation and unregisters it on
 * unloading, and lets its caller compare addresses and pass exceptions across the library
 * boundary.
 */
#include "Gearbox.h"

#include "KvArray.h"

namespace {

class Gear : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(Gear);
};
KV_CONS_DEFINE_MEMBERS(Gear, KvRxObject, KvRxObjectImpl<Gear>);

class GearboxModule : public Gearbox {
  void initModule() override { Gear::rxInit(); }
  void uninitModule() override { Gear::rxUninit(); }
  const void* emptyArrayBlock() override { return &KvArrayBuffer::g_empty_array_buffer; }
  void fail(const KvString& fileName) override { throw KvError_FileNotFound(fileName); }
  // Catches here what the caller's function throws, so the exception type must match in both.
  KvResult resultOf(void (*operation)()) override {
    try {
      operation();
      return eOk;
    } catch (const KvError& e) {
      return e.code();
    }
  }
};

} // namespace

KV_DEFINE_MODULE(GearboxModule);
