#include "DbRoot/KvDbRootInit.h"

#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "DbRoot/KvDbBaseUnitsFormatter.h"
#include "DbRoot/KvErrorWithId.h"
#include <iterator>

namespace {

struct ClassSteps {
  void (*init)();
  void (*uninit)();
};
const ClassSteps kClasses[] = { // parents first
    {&KvErrorContextWithId::rxInit, &KvErrorContextWithId::rxUninit},
    {&KvDbBaseHostAppServices::rxInit, &KvDbBaseHostAppServices::rxUninit},
    {&KvDbBaseUnitsFormatter::rxInit, &KvDbBaseUnitsFormatter::rxUninit},
    {&KvDbBaseDatabasePE::rxInit, &KvDbBaseDatabasePE::rxUninit},
};

} // namespace

void kvDbRootInitialize() {
  for (const ClassSteps& cls : kClasses) cls.init();
}

void kvDbRootUninitialize() {
  for (size_t i = std::size(kClasses); i-- > 0;) kClasses[i].uninit();
}
