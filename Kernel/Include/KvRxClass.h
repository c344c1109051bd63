// KvRxClass: the run-time description of a class: its name and parent, how to create an object, the names and flags
// under which files store its objects, and the protocol extensions attached to it. Classes are declared with the macros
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
  [[nodiscard]] static KvSmartPtr<KvRxClass> cast(const KvRxObject* object);
  static void rxInit();
  static void rxUninit();
  static KvRxClass* g_pDesc;

  virtual KvRxObjectPtr create() const;                   // null for an abstract class
  void setConstructor(KvPseudoConstructor constructor);   // for an interface, called by the module that implements it
  virtual bool isDerivedFrom(const KvRxClass* cls) const; // true for the class itself, false for null

  // --- protocol extensions attached to this class itself, not to its parents. getX may be called on any thread, even
  // while other threads add and remove extensions.
  KvRxObjectPtr addX(KvRxClass* protocol, KvRxObject* extension); // returns the previous one, or null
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

// Creates and registers a class. Throws eAlreadyRegistered if the name is in use, and eNotInitialized while the root
// layer is stopped.
KvRxClass* newKvRxClass(const KvString& name, KvRxClass* parent, KvPseudoConstructor constructor, int dwgVersion,
                        int maintRelease, KvUInt32 proxyFlags, const KvString& dxfName, const KvString& appName,
                        KvAppNameCallback appNameCallback, KvUInt32 customFlags, void (*memberConstructor)(),
                        void* userData);
void deleteKvRxClass(KvRxClass* cls); // unregisters the class, releases its extensions and the descriptor

KvSmartPtr<KvRxDictionary> kvrxClassDictionary();
KvRxObjectPtr kvrxCreateObject(const KvString& className); // null if the class is unknown or abstract
KvRxModule* kvrxLoadingModule();                           // the module that is being started, or null
