// What an id leads to. Ids come from files and from callers, so they may lead to objects of any class or drawing, or to
// none. Check them here before you use or store them.
#pragma once

#include "DbObject.h"

// Opens the object like openObject(), which also returns null if the object cannot be read from the file of a partially
// opened drawing. This function then throws what reading has thrown. Use it where null is taken for "erased": in
// copies, iterations, and before something missing is created.
KvDbObjectPtr kvdbOpenUnlessErased(KvDbObjectId id, KvDb::OpenMode mode = KvDb::kForRead, bool openErased = false);

// For kvdbRefersTo and the functions below, in place of a class: cameras, backgrounds, sections and render presets
// belong to other modules. The object may be of any class that the library does not know, or a placeholder.
inline constexpr const KvRxClass* kClassOfOtherModule = nullptr;

// Whether the id refers to an object of this class that is not erased. The object is not opened, since an application
// may refuse that. Throws if the object cannot be read.
bool kvdbRefersTo(KvDbObjectId id, const KvRxClass* cls);
// The same for a reference that has been read. Files may refer to anything, which audits repair; but the handles in a
// list of values may be from another drawing. Null ids are accepted.
bool kvdbFitsReference(const KvDbFiler* filer, const KvDbObjectId& id, const KvRxClass* cls);

// Whether the references of the object are being read, restored by undo or translated. They are stored as they are
// then.
bool kvdbKeepsReferences(const KvDbObject* user);

// For setters, before the change begins: whether `user` can refer to this object. Returns eDifferentDatabase,
// eWasErased or eWrongClass if not. An id of a loaded xref's drawing is replaced by that of the host drawing, if there
// is one. A null id is always accepted, and so is any id if kvdbKeepsReferences returns true. A new object belongs to
// the drawing of the first object to which it can refer (JoiningDrawings.h).
KvResult kvdbCheckReference(KvDbObject* user, KvDbObjectId& id, const KvRxClass* cls);
// The same, but returns the id, and throws KvError_WithId.
KvDbObjectId kvdbCheckedReference(KvDbObject* user, KvDbObjectId id, const KvRxClass* cls);

// Erases the object if `owner` owns it. That an object is listed somewhere, or that an id leads to it, is no reason to
// erase it: in damaged files, it may belong to another one. Returns eOk if there is nothing to erase.
KvResult kvdbEraseOwned(const KvDbObjectId& owner, const KvDbObjectId& id);
