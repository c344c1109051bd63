// Starting and stopping the library. A host does the first before anything else and the last after everything else:
//
//   kvInitializeDbCore(&services);
//   ...
//   kvUninitializeDbCore();
//
// Pairs nest. Both run on one thread, while no other is inside the library.
#pragma once

class KvRxSystemServices;

// Null: the built-in services. KvError_FileNotFound when the database module is missing; nothing is started then.
void kvInitializeDbCore(KvRxSystemServices* pSystemServices);
void kvUninitializeDbCore();            // eNotInitialized when called once too often
KvRxSystemServices* kvSystemServices(); // null while the library is stopped
extern "C" void kvrxGetAPIVersion(int& major, int& minor, int& revision, int& build);
