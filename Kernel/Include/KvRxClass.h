// KvRxClass: what the library knows of a class at run time: name, parent, how to create an object, under which names
// and flags its objects are filed, and which protocol extensions stand in for it. Classes are declared with the macros
// of KvRxDefs.h.
#pragma once

#include "KvRxObject.h"
#include "KvString.h"

class KvRxClassImpl;
class KvRxDictionary;
class KvRxModule;

using KvPseudoConstructor = KvRxObjectPtr (*)();
using KvAppNameCallback = void (*)(const KvRxClass*, KvString& appName, int dwgVersion);

class KvRxClass : public KvRxObject {
public:
  KvRxClass* isA() const override;
  KvRxObject* queryX(const KvRxClass* cls) const override;
  static KvRxClass* desc() { return g_pDesc; }
  static KvSmartPtr<KvRxClass> cast(const KvRxObject* object);
  static void rxInit();
  static void rxUninit();
  static KvRxClass* g_pDesc;

  virtual KvRxObjectPtr create() const;                   // one reference; null for an abstract class
  void setConstructor(KvPseudoConstructor constructor);   // of an interface, by the module that implements it
  virtual bool isDerivedFrom(const KvRxClass* cls) const; // itself counts; false for null

  // --- protocol extensions of this very class; getX runs on any thread, also while others attach and detach
  KvRxObjectPtr addX(KvRxClass* protocol, KvRxObject* extension); // answers the previous one
  KvRxObjectPtr delX(KvRxClass* protocol);
  KvRxObjectPtr getX(const KvRxClass* protocol) const;

  // --- registration values
  const KvString& name() const;
  const KvString& dxfName() const;
  const KvString& appName() const;
  KvAppNameCallback appNameCallbackPtr() const;
  KvUInt32 proxyFlags() const;
  KvUInt32 customFlags() const;
  KvDb::DwgVersion getClassVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  KvRxClass* myParent() const;
  KvRxModule* module() const;

protected:
  explicit KvRxClass(KvRxClassImpl* impl) : m_pImpl(impl) {}
  ~KvRxClass() override;
  KvRxClassImpl* m_pImpl;

private:
  friend class KvRxOverrule;
  friend void deleteKvRxClass(KvRxClass*);
};

// Makes and registers a class; a name that a living class has is refused with eAlreadyRegistered.
KvRxClass* newKvRxClass(const KvString& name, KvRxClass* parent, KvPseudoConstructor constructor, int dwgVersion,
                        int maintRelease, KvUInt32 proxyFlags, const KvString& dxfName, const KvString& appName,
                        KvAppNameCallback appNameCallback, KvUInt32 customFlags, void (*memberConstructor)(),
                        void* userData);
void deleteKvRxClass(KvRxClass* cls); // unregisters, drops the extensions, releases the descriptor

KvSmartPtr<KvRxDictionary> kvrxClassDictionary();
KvRxObjectPtr kvrxCreateObject(const KvString& className); // null when unknown or abstract
KvRxModule* kvrxLoadingModule();                           // the module that is starting, or null
