// The way into the library, as a host program walks it.
#include "KvRxSystemServices.h"
#include "KvToolKit.h"
#include <cstdio>

int main() {
  KvRxStdServices services; // a host derives its own to change a part
  kvInitializeDbCore(&services);
  int version[4];
  kvrxGetAPIVersion(version[0], version[1], version[2], version[3]);
  std::printf("Library %d.%d.%d.%d started.\n", version[0], version[1], version[2], version[3]);
  kvUninitializeDbCore();
  std::printf("Stopped.\n");
}
