// The way into the library, as a host program walks it.
#include "KvRxDictionary.h"
#include "KvRxInit.h"
#include <cstdio>

int main() {
  kvrxInitialize(nullptr);
  std::printf("Root layer started; %u runtime classes registered.\n", kvrxClassDictionary()->numEntries());
  kvrxUninitialize();
  std::printf("Stopped.\n");
}
