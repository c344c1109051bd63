// Starting and stopping the root layer. Calls can be nested: only the last kvrxUninitialize unloads the modules and
// empties the registries. The services must exist until then.
#pragma once

#include "KvTypes.h"

class KvRxSystemServices;

KvResult kvrxInitialize(KvRxSystemServices* services); // null: the built-in services
void kvrxUninitialize();                               // throws eNotInitialized if the layer is not started
KvRxSystemServices* kvrxSystemServices();              // null while stopped
