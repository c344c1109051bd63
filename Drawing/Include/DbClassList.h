// The class list of a drawing. Objects of built-in classes have a fixed type number in DWG files. Every other class
// that is used in a drawing is entered in its class list, and its number there is the type number of its objects. The
// list stores class descriptions (KvProxyClass), so it is complete even if the applications that define the classes are
// not loaded.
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

// --- lookup: by name (case-insensitive; null if not listed), and all classes in the order of their numbers
KvSmartPtr<KvRxClass> kvDbGetClassAt(KvDbDatabase* database, const KvString& name);
KvSmartPtr<KvRxDictionaryIterator> kvDbGetDrawingClasses(KvDbDatabase& database);

// --- changing
// Adds the class under the next free number. If the name is already listed, does nothing, or with `force` gives the
// listed class a second number.
void kvDbAppendClass(KvDbDatabase* database, KvRxClass* cls, bool force);
// Adds the class under the number that it has in a file, even if its name is already listed. Throws eOutOfRange unless
// the number is between 500 and 32767, and eDuplicateKey unless it is higher than all numbers in the list. Skipped
// numbers remain without a class.
void kvDbAppendClass(KvDbDatabase* database, KvUInt32 number, KvProxyClass* cls);
// Adds the class of the object unless it is built in or already listed; for a proxy, the class that it represents.
// Throws eBareBaseClass if that is KvDbObject or KvDbEntity itself, or unknown.
void kvDbTrackClass(KvDbDatabase* database, KvDbObject* object);
void kvDbRemoveAllClasses(KvDbDatabase* database); // numbering starts again at 500

// --- the class section of a DWG file, in the format of the filer's version. It is read by
// KvDbFilerController::loadClasses.
void dwgOutClassesData(KvDbDwgFiler* filer);
KvUInt16 classItemClassId(const KvRxClass* cls);                         // 498 for entity classes, 499 for others
KvString kvdbAppNameFor(const KvRxClass* cls, KvDb::DwgVersion version); // the name of its application in such files

// --- classes of modules that may not be loaded
KvRxClass* kvdbClassByName(const KvString& name); // null if not registered; does not load a module
KvRxClass* kvdbEntityClass();                     // the class description of KvDbEntity
// Returns null if the object is not of this class or a derived one.
KvSmartPtr<KvDbObject> kvdbCastByClassName(KvDbObject* object, const KvString& className);
// Creates an object of the class. If the class is not registered, first loads `moduleName`, if given. Throws KvError if
// the class is still not registered.
KvSmartPtr<KvDbObject> kvdbCreateByClassName(const KvString& className, const KvString& moduleName = KvString());
