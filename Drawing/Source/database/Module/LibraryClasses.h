// Tells the library's own classes from those of applications and of other modules.
#pragma once

class KvRxClass;

bool kvdbIsLibraryClass(const KvRxClass* cls);
