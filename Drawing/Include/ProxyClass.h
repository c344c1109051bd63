// KvProxyClass: the description of a class that only drawings know. It stands in for the class whose application is
// missing: it has its names, flags and version, answers for its place among the classes, and creates the proxies that
// carry its objects.
#pragma once

#include "KvRxDefs.h"

class KvProxyClassImpl;

class KvProxyClass : public KvRxClass {
public:
  KV_DECLARE_MEMBERS(KvProxyClass);

  // --- names and version, as the drawing's class list files them
  void setName(const KvString& name);
  void setDxfName(const KvString& name);
  void setAppName(const KvString& name);
  void setClassVersion(int dwgVersion, int maintRelease); // 16 bits of each

  // --- what may be done with a proxy: single bits of proxyFlags()
  void setProxyFlags(KvUInt32 flags); // 16 bits
#define KV_PROXY_FLAG(getter, setter, bits)                                                                            \
  bool getter() const { return (proxyFlags() & (bits)) == (bits); }                                                    \
  void setter(bool on) { setProxyFlags(on ? proxyFlags() | (bits) : proxyFlags() & ~KvUInt32(bits)); }
  KV_PROXY_FLAG(eraseAllowed, setEraseAllowed, 0x01)
  KV_PROXY_FLAG(transformAllowed, setTransformAllowed, 0x02)
  KV_PROXY_FLAG(colorChangeAllowed, setColorChangeAllowed, 0x04)
  KV_PROXY_FLAG(layerChangeAllowed, setLayerChangeAllowed, 0x08)
  KV_PROXY_FLAG(linetypeChangeAllowed, setLinetypeChangeAllowed, 0x10)
  KV_PROXY_FLAG(linetypeScaleChangeAllowed, setLinetypeScaleChangeAllowed, 0x20)
  KV_PROXY_FLAG(visibilityChangeAllowed, setVisibilityChangeAllowed, 0x40)
  KV_PROXY_FLAG(cloningAllowed, setCloningAllowed, 0x80)
  KV_PROXY_FLAG(allOperationsExceptCloningAllowed, setAllOperationsExceptCloningAllowed, 0x7F)
  KV_PROXY_FLAG(allOperationsAllowed, setAllOperationsAllowed, 0xFF)
  KV_PROXY_FLAG(isR13FormatProxy, setR13FormatProxy, 0x8000)
#undef KV_PROXY_FLAG
  void setNoOperationsAllowed() { setProxyFlags(0); }

  // --- the objects in the drawing
  static constexpr KvUInt16 kEntityItem = 498, kObjectItem = 499;
  KvUInt16 getItemClassId() const;  // one of these two
  void setItemClassId(KvUInt16 id); // kEntityItem: an entity; any other: none
  bool isAnEntity() const;
  void setAnEntity(bool entity);
  bool wasAProxy() const;
  void setWasAProxy(bool proxy);
  KvUInt32 numObjects() const;
  void setNumObjects(KvUInt32 count);

  // --- as a class
  void copyFrom(const KvRxObject* source) override; // describes another class; eNotThatKindOfClass for what is none
  // An object of the class itself when somebody has registered it by now, else a proxy; null when neither can be
  // created.
  KvRxObjectPtr create() const override;
  bool isDerivedFrom(const KvRxClass* cls) const override; // answers as the class would: an entity's or an object's

protected:
  explicit KvProxyClass(KvProxyClassImpl* impl);

private:
  KvProxyClassImpl* impl() const;
};
