// KvProxyClass: describes a class that is listed in a drawing but not registered, because the application that defines
// it is missing. It has the names, flags and version of that class, and creates the proxies for its objects.
#pragma once

#include "KvRxDefs.h"

class KvProxyClassImpl;

class KvProxyClass : public KvRxClass {
public:
  KV_DECLARE_MEMBERS(KvProxyClass);

  // --- names and version, as stored in the class list of the drawing
  void setName(const KvString& name);
  void setDxfName(const KvString& name);
  void setAppName(const KvString& name);
  void setClassVersion(int dwgVersion, int maintRelease); // stores the lower 16 bits of both

  // --- the operations that are allowed for proxies. Each function reads or sets bits of proxyFlags().
  void setProxyFlags(KvUInt32 flags); // stores the lower 16 bits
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
  KvUInt16 getItemClassId() const;  // kEntityItem or kObjectItem
  void setItemClassId(KvUInt16 id); // all values except kEntityItem mean that the objects are not entities
  bool isAnEntity() const;
  void setAnEntity(bool entity);
  bool wasAProxy() const;
  void setWasAProxy(bool proxy);
  KvUInt32 numObjects() const;
  void setNumObjects(KvUInt32 count);

  // --- functions of KvRxClass
  // Copies the description of another class. Throws eNotThatKindOfClass if `source` is not a KvRxClass.
  void copyFrom(const KvRxObject* source) override;
  // Returns an object of the described class if it has been registered meanwhile, otherwise a proxy. Returns null if
  // neither can be created.
  KvRxObjectPtr create() const override;
  // The described class counts as derived from the entity class if isAnEntity(), otherwise from KvDbObject.
  bool isDerivedFrom(const KvRxClass* cls) const override;

protected:
  explicit KvProxyClass(KvProxyClassImpl* impl);

private:
  KvProxyClassImpl* impl() const;
};
