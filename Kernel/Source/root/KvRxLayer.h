// What the start of the root layer and the module loader share.
#pragma once

#include "KvThreads.h"

KvMutex& kvrxLayerMutex();   // starting, stopping, loading and unloading lead to each other: one lock for all
void kvrxUnloadAllModules(); // last loaded first
