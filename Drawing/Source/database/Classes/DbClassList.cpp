/*
 * Connects two sources of classes: the numbered list that a drawing keeps, and the class
 * dictionary of the process, which has the classes registered at the moment. Objects that are
 * added to a drawing bring their classes into its list through kvDbTrackClass(). The functions at
 * the end look up names at run time, so that callers can create and test objects whose module may
 * be absent.
 */
#include "DbClassList.h"

#include "DbDrawingClasses.h"
#include "Objects/DbObjectImpl.h"
#include "DbDwgClassMap.h"
#include "DwgProxyFiler.h"
#include "KvRxDynamicLinker.h"
#include "KvRxDictionary.h"
#include "RxClassesDictionaryImpl.h"

static constexpr KvConstString kEntityClassName = L"AcDbEntity";

static KvRxClassesDictionaryImpl& classesOf(const KvDbDatabase* database) {
  return KvDbDrawingClasses::of(database).classes();
}

// --- KvDbDrawingClasses

KvDbDrawingClasses::KvDbDrawingClasses() : m_pClasses(KvRxObjectImpl<KvRxClassesDictionaryImpl>::createObject()) {}
KvDbDrawingClasses::~KvDbDrawingClasses() = default;

KvRxClassesDictionaryImpl& KvDbDrawingClasses::classes() const { return *m_pClasses; }

KvRxClass* KvDbDrawingClasses::classAt(int number) const {
  // The subtraction is unsigned: 502 gives id 2, but 499 wraps to 4294967295, which is beyond the
  // entries.
  const auto id = static_cast<KvUInt32>(number) - KvRxClassesDictionaryImpl::kFirstNumber;
  return static_cast<KvRxClass*>(m_pClasses->getAt(id).get());
}
KvRxClass* KvDbDrawingClasses::classAt(const KvString& name) const {
  return static_cast<KvRxClass*>(m_pClasses->getAt(name).get());
}
KvUInt32 KvDbDrawingClasses::classCount() const { return m_pClasses->numEntries(); }
KvUInt16 KvDbDrawingClasses::classId(const KvString& name) const {
  const KvUInt32 id = m_pClasses->idOfKey(name);
  // 0 can mean "not listed" because real numbers begin at 500.
  return id == KvRxDictionary::kNoId ? 0 : static_cast<KvUInt16>(KvRxClassesDictionaryImpl::kFirstNumber + id);
}

// --- searching

KvSmartPtr<KvRxClass> kvDbGetClassAt(KvDbDatabase* database, const KvString& name) {
  return classesOf(database).getAt(name);
}
KvSmartPtr<KvRxDictionaryIterator> kvDbGetDrawingClasses(KvDbDatabase& database) {
  return classesOf(&database).newIterator(KvRx::kDictById);
}

// --- changes

void kvDbAppendClass(KvDbDatabase* database, KvRxClass* cls, bool force) {
  // For a name that is already listed, add() assigns a new number, whereas addNew() changes
  // nothing.
  if (force)
    classesOf(database).add(cls);
  else
    classesOf(database).addNew(cls);
}

// Numbers must rise from call to call: one below the next free number throws eDuplicateKey.
void kvDbAppendClass(KvDbDatabase* database, KvUInt32 number, KvProxyClass* cls) {
  classesOf(database).add(cls, number);
}

// Called for every object that is added to a database. Throws eBareBaseClass for plain KvDbObject and KvDbEntity
// objects.
void kvDbTrackClass(KvDbDatabase* database, KvDbObject* object) {
  const KvDbDwgClassMap& builtIn = kvDbDwgClassMap();
  KvRxClass* cls = object->isA();
  if (builtIn.has(cls)) return;
  // A proxy stands for another class, and that one belongs in the list, not the proxy class
  // itself.
  if (cls == builtIn.getDesc(kProxyObjectClass) || cls == builtIn.getDesc(kProxyEntityClass)) {
    const KvProxyStuff* stuff = KvDbSystemInternals::getImpl(object)->getProxyStuff();
    cls = stuff ? stuff->representedClass.get() : nullptr;
  }
  // Null means a proxy that does not know which class it represents.
  if (!cls || cls == KvDbObject::desc() || cls->name() == kEntityClassName) throw KvError(eBareBaseClass);
  classesOf(database).addNew(cls);
}

void kvDbRemoveAllClasses(KvDbDatabase* database) { classesOf(database).clear(); }

// --- classes of modules that may not be loaded

KvRxClass* kvdbClassByName(const KvString& name) { // the class dictionary keeps it alive
  return static_cast<KvRxClass*>(kvrxClassDictionary()->getAt(name).get());
}
KvRxClass* kvdbEntityClass() { return kvdbClassByName(kEntityClassName); }

KvDbObjectPtr kvdbCreateByClassName(const KvString& className, const KvString& moduleName) {
  if (!kvdbClassByName(className) && !moduleName.isEmpty()) kvrxDynamicLinker()->loadModule(moduleName, false);
  // Searched again, because loading the module may have registered the class.
  const KvRxClass* cls = kvdbClassByName(className);
  const KvDbObjectPtr object = cls ? cls->create() : nullptr;
  if (object.isNull()) throw KvError(className + L" class was not found");
  return object;
}

// If the class is not registered, the result is null as for an object of another class.
KvDbObjectPtr kvdbCastByClassName(KvDbObject* object, const KvString& className) {
  const KvRxClass* cls = kvdbClassByName(className);
  return object && cls && object->isKindOf(cls) ? object : nullptr;
}

// A description from a file states its kind itself, as its real parent is unknown. For other
// classes the inheritance decides.
KvUInt16 classItemClassId(const KvRxClass* cls) {
  if (cls->isA() == KvProxyClass::desc()) return static_cast<const KvProxyClass*>(cls)->getItemClassId();
  return cls->isDerivedFrom(kvdbEntityClass()) ? KvProxyClass::kEntityItem : KvProxyClass::kObjectItem;
}
