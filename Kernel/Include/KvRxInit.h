// Starting and stopping the root layer. Calls nest; the last stop unloads all modules and empties the registries.
#pragma once

#include "KvTypes.h"

class KvRxSystemServices;

KvResult kvrxInitialize(KvRxSystemServices* services); // null: the built-in services
void kvrxUninitialize();                               // eNotInitialized when called once too often
KvRxSystemServices* kvrxSystemServices();              // null while stopped
