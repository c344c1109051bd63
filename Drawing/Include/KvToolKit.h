// Starting and stopping the library. An application must start it before it uses anything else of the library, and stop
// it after everything else:
//
//   kvInitializeDbCore(&services);
//   ...
//   kvUninitializeDbCore();
//
// Calls can be nested, so that each plug-in of a program can start and stop the library. The services of the first call
// are used; if they are destroyed before the last stop, built-in ones take their place, until a later call brings
// others. No other thread may use the library during either call, or while the services are destroyed.
#pragma once

class KvRxSystemServices;

// Null selects the built-in services. Throws KvError_FileNotFound if the database module is missing; the library is
// then not started.
void kvInitializeDbCore(KvRxSystemServices* pSystemServices);
void kvUninitializeDbCore();            // throws eNotInitialized if the library is not started
KvRxSystemServices* kvSystemServices(); // null while the library is stopped
extern "C" void kvrxGetAPIVersion(int& major, int& minor, int& revision, int& build);
