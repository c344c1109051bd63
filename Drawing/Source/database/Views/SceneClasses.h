// The sun and the render settings. Their classes are in other modules, so the database accesses them by name.
#pragma once

#include "DbObject.h"

constexpr KvConstString kSunClassName = L"AcDbSun";

// Creates an object of the class. If the class is not registered, first loads the module "SCENEOE". Throws KvError if
// the class is still missing.
KvDbObjectPtr kvdbNewSceneObject(const KvString& className);
bool kvdbHasSceneClass(const KvString& className); // also tries to load the module; does not throw

// Adds a new sun to a model-space viewport or a viewport in a layout that has none. `owner` may be open for read, and
// on a locked layer. No effect if it is null or not in a drawing, and during undo and conversion. Throws the same
// errors as kvdbNewSceneObject, and KvError_WithId if the viewport cannot be opened for write.
void kvdbSetupDefaultSun(KvDbObject* owner);
