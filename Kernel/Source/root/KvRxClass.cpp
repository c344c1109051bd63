/*
 * Manages the runtime descriptors of classes, which hold names, versions, the parent, a
 * constructor and protocol extensions. Registration fills a descriptor and enters it in the class
 * dictionary under its name; from then on objects can be created by that name, and class tests
 * follow the chain of parents. The dictionary must exist first, and a parent must be registered
 * before its children. Lists of extensions are never changed in place but replaced by a changed
 * copy, with one lock for all writers.
 */
#include "KvRxClass.h"

#include "KvAssert.h"
#include "KvError.h"
#include "KvRxClassImpl.h"
#include "KvRxDefs.h"
#include "KvRxDictionary.h"
#include "KvRxOverrule.h"
#include "KvThreads.h"

#include <algorithm>
#include <string>

using ClassObject = KvRxObjectImpl<KvObjectWithImpl<KvRxClass, KvRxClassImpl>, KvRxClass>;

KvRxClass* KvRxClass::g_pDesc = nullptr;

static const KvRxClassValues kvrxValuesOfKvRxClass = {"KvRxClass", __FILE__, __LINE__, L"KvRxClass", nullptr, 0,
                                                      0,           0,        L"",      L"",          0};
void KvRxClass::rxInit() { kvrxInitClass(g_pDesc, KvRxObject::desc(), kvrxValuesOfKvRxClass, nullptr); }
void KvRxClass::rxUninit() { kvrxUninitClass(g_pDesc, kvrxValuesOfKvRxClass); }
KvRxClass* KvRxClass::isA() const { return desc(); }
KvRxObject* KvRxClass::queryX(const KvRxClass* cls) const { return kvrxQueryX<KvRxClass, KvRxObject>(this, cls); }
KvSmartPtr<KvRxClass> KvRxClass::cast(const KvRxObject* object) { return kvrxCast<KvRxClass>(object); }

KvRxClass::~KvRxClass() { delete m_pImpl; }

// Does not touch extensions and overrules. The reset method empties those itself and uses init
// with empty values for the rest.
void KvRxClassImpl::init(KvRxModule* module, KvRxClass* parent, KvPseudoConstructor constructor, const KvString& name,
                         const KvString& dxfName, const KvString& appName, KvAppNameCallback appNameCallback,
                         int dwgVersion, int maintRelease, KvUInt32 proxyFlags, KvUInt32 customFlags,
                         void (*memberConstructor)(), void* userData) {
  m_pModule = module;
  m_pParent = parent;
  m_pConstructor = constructor;
  m_name = name;
  m_dxfName = dxfName;
  m_appName = appName;
  m_pAppNameCallback = appNameCallback;
  // Versions are stored in 16 bits; getClassVersion turns them back into the enumerations.
  m_dwgVersion = static_cast<KvInt16>(dwgVersion);
  m_maintRelease = static_cast<KvInt16>(maintRelease);
  m_proxyFlags = proxyFlags;
  m_customFlags = customFlags;
  m_pMemberConstructor = memberConstructor;
  m_pUserData = userData;
}

void KvRxClassImpl::reset() {
  m_extensions.replace(nullptr);
  for (auto& overrules : m_overrules) overrules.replace(nullptr);
  init(nullptr, nullptr, nullptr, KvString(), KvString(), KvString(), nullptr, 0, 0, 0, 0, nullptr, nullptr);
}

// --- descriptor

const KvString& KvRxClass::name() const { return m_pImpl->m_name; }
const KvString& KvRxClass::dxfName() const { return m_pImpl->m_dxfName; }
const KvString& KvRxClass::appName() const { return m_pImpl->m_appName; }
KvAppNameCallback KvRxClass::appNameCallbackPtr() const { return m_pImpl->m_pAppNameCallback; }
KvUInt32 KvRxClass::proxyFlags() const { return m_pImpl->m_proxyFlags; }
KvUInt32 KvRxClass::customFlags() const { return m_pImpl->m_customFlags; }
KvRxClass* KvRxClass::myParent() const { return m_pImpl->m_pParent.get(); }
KvRxModule* KvRxClass::module() const { return m_pImpl->m_pModule; }

KvDb::DwgVersion KvRxClass::getClassVersion(KvDb::MaintReleaseVer* maintRelease) const {
  if (maintRelease) *maintRelease = static_cast<KvDb::MaintReleaseVer>(m_pImpl->m_maintRelease);
  return static_cast<KvDb::DwgVersion>(m_pImpl->m_dwgVersion);
}

// Gives null for a class without a constructor, so callers must check the result.
KvRxObjectPtr KvRxClass::create() const {
  return m_pImpl->m_pConstructor ? m_pImpl->m_pConstructor() : KvRxObjectPtr();
}

void KvRxClass::setConstructor(KvPseudoConstructor constructor) { m_pImpl->m_pConstructor = constructor; }

// A class counts as derived from itself, and nothing is derived from null.
bool KvRxClass::isDerivedFrom(const KvRxClass* cls) const {
  if (!cls) return false;
  for (const KvRxClass* own = this; own; own = own->myParent())
    if (own == cls) return true;
  return false;
}

// Searches only the list of this class, not those of its parents. The reference is taken while the
// list is being read, so the extension stays alive for the caller even if delX removes it right
// afterwards.
KvRxObjectPtr KvRxClass::getX(const KvRxClass* protocol) const {
  return m_pImpl->m_extensions.read([protocol](const KvRxClassImpl::Extensions* list) {
    if (list)
      for (const auto& [cls, extension] : *list)
        if (cls.get() == protocol) return extension;
    return KvRxObjectPtr();
  });
}

namespace {
// Shared by all classes. Without it two threads could copy the same list, and the change of the
// one that stores first would be lost.
KvMutex g_attaching;

// Replaces the extension for a protocol in a new copy of the list; null removes it. Returns the old extension.
KvRxObjectPtr replaceExtension(KvRxClassImpl* impl, KvRxClass* protocol, KvRxObject* extension) {
  KvMutexAutoLock lock(g_attaching);
  using Extensions = KvRxClassImpl::Extensions;
  // Works on a copy, so that getX in another thread never meets a half-changed list.
  auto changed = impl->m_extensions.read([](const Extensions* list) { return list ? *list : Extensions(); });
  KvRxObjectPtr previous;
  const auto place =
      std::find_if(changed.begin(), changed.end(), [&](const auto& entry) { return entry.first == protocol; });
  if (place != changed.end()) {
    // Keeps a reference before the entry is erased, so that the old extension survives to be
    // returned.
    previous = place->second;
    changed.erase(place);
  }
  if (extension) changed.emplace_back(protocol, extension);
  // An empty list is stored as null, which getX treats as having no extensions.
  impl->m_extensions.replace(changed.empty() ? nullptr : std::make_unique<const Extensions>(std::move(changed)));
  return previous;
}
} // namespace

// An extension already present for the protocol is replaced and returned. Passing a null extension
// removes it, as delX does.
KvRxObjectPtr KvRxClass::addX(KvRxClass* protocol, KvRxObject* extension) {
  if (!protocol) throw KvError(eNotInitialized);
  return replaceExtension(m_pImpl, protocol, extension);
}

KvRxObjectPtr KvRxClass::delX(KvRxClass* protocol) {
  return protocol ? replaceExtension(m_pImpl, protocol, nullptr) : KvRxObjectPtr();
}

// --- registration

KvRxClass* newKvRxClass(const KvString& name, KvRxClass* parent, KvPseudoConstructor constructor, int dwgVersion,
                        int maintRelease, KvUInt32 proxyFlags, const KvString& dxfName, const KvString& appName,
                        KvAppNameCallback appNameCallback, KvUInt32 customFlags, void (*memberConstructor)(),
                        void* userData) {
  KvSmartPtr<KvRxDictionary> classes = kvrxClassDictionary();
  if (classes.isNull()) throw KvError(eNotInitialized);
  // Names must be unique, because kvrxCreateObject finds a class by its name alone.
  if (classes->has(name)) throw KvError(eAlreadyRegistered);
  // Gives access to the implementation held inside the object, so that it can be filled in before
  // anyone else sees the descriptor.
  struct Descriptor : KvObjectWithImpl<KvRxClass, KvRxClassImpl> {
    KvRxClassImpl& impl() { return m_Impl; }
  };
  KvSmartPtr<Descriptor> descriptor = KvRxObjectImpl<Descriptor>::createObject();
  // The module is the one whose initModule is running in this thread, or null if there is none.
  descriptor->impl().init(kvrxLoadingModule(), parent, constructor, name, dxfName, appName, appNameCallback, dwgVersion,
                          maintRelease, proxyFlags, customFlags, memberConstructor, userData);
  KvRxOverrule::inheritOverrules(descriptor);
  // Entered last, so that a lookup by name finds only complete descriptors. If a step before this
  // throws, the smart pointer releases the descriptor.
  classes->putAt(name, descriptor);
  // Hands the reference over to the caller; deleteKvRxClass gives it back with release.
  return descriptor.detach();
}

// Derived classes hold a reference to the descriptor of their parent. The descriptor is therefore only released here,
// and a parent may be deleted before its children.
void deleteKvRxClass(KvRxClass* cls) {
  if (!cls) return;
  KvSmartPtr<KvRxDictionary> classes = kvrxClassDictionary();
  // Removes the entry only if it belongs to this descriptor, not to another one under the same
  // name.
  if (!classes.isNull() && classes->getAt(cls->name()).get() == cls) classes->remove(cls->name());
  KvRxOverrule::dropOverrules(cls);
  // Extensions are dropped now rather than with the descriptor, which may live on through its
  // children.
  cls->m_pImpl->m_extensions.replace(nullptr);
  cls->m_pImpl->m_pModule = nullptr; // derived classes or errors may keep the descriptor longer than the module
  cls->release();
}

void kvrxAssertClassState(const KvString& className, const char* state, const char* file, int line) {
  // For a class A the text is ("Class [""A""] is not initialized yet.",0), in the form of a
  // condition in code.
  const std::string text = "(\"Class [\"\"" + className.toUtf8() + "\"\"] is " + state + ".\",0)";
  KvAssert(text.c_str(), file, line);
}

void kvrxInitClass(KvRxClass*& desc, KvRxClass* parent, const KvRxClassValues& v, KvAppNameCallback callback) {
  if (desc) {
    kvrxAssertClassState(KvString::fromUtf8(v.className), "already initialized", v.file, v.line);
    throw KvError(eAlreadyRegistered);
  }
  // No parent is only accepted as long as KvRxObject itself is unregistered. Later, a null parent
  // means that the rxInit of the parent has not run.
  if (!parent && KvRxObject::desc())
    throw KvError(KvString::fromUtf8(v.className) + L" is registered before its parent");
  // If this throws, desc stays null, so the registration can be tried again.
  desc = newKvRxClass(v.name, parent, v.constructor, v.dwgVersion, v.maintRelease, v.proxyFlags, v.dxfName, v.appName,
                      callback, v.customFlags, nullptr, nullptr);
}

void kvrxUninitClass(KvRxClass*& desc, const KvRxClassValues& v) {
  if (!desc) {
    kvrxAssertClassState(KvString::fromUtf8(v.className), "not initialized yet", v.file, v.line);
    throw KvError(eNotInitialized);
  }
  deleteKvRxClass(desc);
  // Null marks the class as unregistered, which lets kvrxInitClass accept it again.
  desc = nullptr;
}

// Throws only if the class is not registered; the result is still null if it has no constructor.
// The error code stays eNotInitialized, and the name of the class is in the attached error.
KvRxObjectPtr kvrxCreateOrThrow(const KvRxClass* desc, const char* className) {
  if (!desc)
    throw KvError(eNotInitialized)
        .attachPreviousError(KvError(KvString::fromUtf8(className) + L"::rxInit has not been called"));
  return desc->create();
}

KvRxObjectPtr kvrxCreateObject(const KvString& className) {
  KvSmartPtr<KvRxDictionary> classes = kvrxClassDictionary();
  if (classes.isNull()) return KvRxObjectPtr();
  // The smart pointer keeps the descriptor alive while its constructor runs, even if the class is
  // unregistered meanwhile.
  KvSmartPtr<KvRxClass> cls = KvRxClass::cast(classes->getAt(className));
  return cls.isNull() ? KvRxObjectPtr() : cls->create();
}
