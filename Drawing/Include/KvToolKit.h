// Starting and stopping the library. An application must start it before it uses anything else of the library, and stop
// it after everything else:
//
//   kvInitializeDbCore(&services);
//   ...
//   kvUninitializeDbCore();
//
// Calls can be nested. No other thread may use the library during either call.
#pragma once

class KvRxSystemServices;

// Null selects the built-in services. Throws KvError_FileNotFound if the database module is missing; the library is
// then not started.
void kvInitializeDbCore(KvRxSystemServices* pSystemServices);
void kvUninitializeDbCore();            // throws eNotInitialized if the library is not started
KvRxSystemServices* kvSystemServices(); // null while the library is stopped
extern "C" void kvrxGetAPIVersion(int& major, int& minor, int& revision, int& build);
