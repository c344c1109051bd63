// The sun and the render settings: objects of other modules, which the database knows only by the names of their
// classes.
#pragma once

#include "DbObject.h"

inline constexpr KvConstString kSunClassName = L"AcDbSun";

// A new object of the class. One that nobody has registered is expected from the module "SCENEOE"; KvError when it does
// not come.
KvDbObjectPtr kvdbNewSceneObject(const KvString& className);
bool kvdbHasSceneClass(const KvString& className); // after the same attempt, silently

// Gives a tile or a viewport that has no sun a new one; it may be open for read. Nothing for null, outside a drawing,
// in undo and in conversion. Throws as kvdbNewSceneObject.
void kvdbSetupDefaultSun(KvDbObject* owner);
