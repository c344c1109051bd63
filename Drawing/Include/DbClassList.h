// The classes of a drawing. Objects of the built-in classes have fixed types in DWG files; every other class that a
// drawing uses is in its class list, under a number that its objects carry in files. The list keeps descriptions
// (KvProxyClass), so that a drawing knows its classes also where the applications that define them are missing.
#pragma once

#include "DbTypes.h"
#include "KvRxIterator.h"
#include "KvSmartPtr.h"
#include "KvString.h"

class KvDbDatabase;
class KvDbDwgFiler;
class KvDbObject;
class KvProxyClass;
class KvRxClass;

// --- looking up: by name without regard to case (null: not listed), and all in the order of their numbers
KvSmartPtr<KvRxClass> kvDbGetClassAt(KvDbDatabase* database, const KvString& name);
KvSmartPtr<KvRxDictionaryIterator> kvDbGetDrawingClasses(KvDbDatabase& database);

// --- changing
// Under the next number. When the name is listed nothing happens; forced, the listed class gets the next number too.
void kvDbAppendClass(KvDbDatabase* database, KvRxClass* cls, bool force);
// Under a number that a file gives it, also when the name is listed. Numbers run from 500 to 32767 (eOutOfRange) and
// only upwards (eDuplicateKey); those passed over stay without a class.
void kvDbAppendClass(KvDbDatabase* database, KvUInt32 number, KvProxyClass* cls);
// Lists the object's class unless it is built in; a proxy's is the one it stands for. eBareBaseClass for an object of
// KvDbObject or KvDbEntity itself and for a proxy that names no class.
void kvDbTrackClass(KvDbDatabase* database, KvDbObject* object);
void kvDbRemoveAllClasses(KvDbDatabase* database); // the numbers start again at 500

// --- the class section of a DWG file, in the form of the filer's version. KvDbFilerController::loadClasses reads it.
void dwgOutClassesData(KvDbDwgFiler* filer);
KvUInt16 classItemClassId(const KvRxClass* cls);                         // 498 for classes of entities, 499 for others
KvString kvdbAppNameFor(const KvRxClass* cls, KvDb::DwgVersion version); // its application, as such files name it

// --- classes of modules that need not be there
KvRxClass* kvdbClassByName(const KvString& name); // null while nobody has registered it; loads nothing
KvRxClass* kvdbEntityClass();                     // that of KvDbEntity
// null for an object of another class
KvSmartPtr<KvDbObject> kvdbCastByClassName(KvDbObject* object, const KvString& className);
// A new object of the class. A module that is named is loaded for it; KvError when the class is still unknown.
KvSmartPtr<KvDbObject> kvdbCreateByClassName(const KvString& className, const KvString& moduleName = KvString());
