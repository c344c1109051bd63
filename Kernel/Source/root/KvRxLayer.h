// Functions shared by the start of the root layer, the module loader and the system services.
#pragma once

#include "KvThreads.h"

class KvRxSystemServices;

KvMutex& kvrxLayerMutex();   // for starting, stopping, loading and unloading, which call each other
void kvrxUnloadAllModules(); // the last loaded first
void kvrxForgetServices(KvRxSystemServices* destroyed);
