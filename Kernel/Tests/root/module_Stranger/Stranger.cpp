// A library that is no module, as they lie in a common library folder. Loading it leaves a trace.
#include <cstdlib>

static const int loaded = setenv("KV_TEST_STRANGER", "loaded", 1);
