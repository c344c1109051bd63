// Starting and stopping the root layer. Calls can be nested: only the last kvrxUninitialize unloads the modules and
// empties the registries. The services of the first call are used until then. If they are destroyed earlier, built-in
// ones take their place, until a later call brings others.
#pragma once

#include "KvTypes.h"

class KvRxSystemServices;

KvResult kvrxInitialize(KvRxSystemServices* services); // null: the built-in services
void kvrxUninitialize();                               // throws eNotInitialized if the layer is not started
KvRxSystemServices* kvrxSystemServices();              // null while stopped
