// What optional modules add to windows; see SceneModules.h.
#pragma once

#include "KvRxIterator.h"

class KvDbDatabase;

KvSmartPtr<KvRxIterator> kvdbLoadAveObjects(KvDbDatabase* drawing); // null if there are none
void kvdbNotifyCameraModule(KvDbDatabase* drawing);
