// Functions shared by the start of the root layer and the module loader.
#pragma once

#include "KvThreads.h"

KvMutex& kvrxLayerMutex();   // for starting, stopping, loading and unloading, which call each other
void kvrxUnloadAllModules(); // the last loaded first
