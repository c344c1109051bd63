// A library that is not a module, as found in shared library folders. Loading it sets a mark that the test can see.
#include <cstdlib>

static const int loaded = setenv("KV_TEST_STRANGER", "loaded", 1);
