// The module object of the database and the one table of all that it registers.
#include "DbDwgClassMap.h"
#include "DbEvalVariant.h"
#include "KvError.h"
#include "KvGiInit.h"
#include "KvRxModule.h"
#include "ResBuf.h"

#include <algorithm>
#include <iterator>

namespace {

struct Step {
  int position;
  void (*start)();
  void (*stop)();
};

template<class X>
constexpr Step registered(int position) {
  return {position, &X::rxInit, &X::rxUninit};
}

// Runs from top to bottom at the start and back at the stop. The position gives each step its fixed place: thousands for the
// group, the rest for the place in it. Gaps belong to classes that are not built yet; a class never stands before its parent.
constexpr Step kSteps[] = {
    // 1: layers below the database
    {1002, kvGiInitialize, kvGiUninitialize},
    // 6: classes without a fixed type number in DWG files
    registered<KvResBuf>(6057),
    // 15: values and extensions of later releases
    registered<KvDbEvalVariant>(15015),
};
static_assert(std::adjacent_find(std::begin(kSteps), std::end(kSteps),
                                 [](const Step& a, const Step& b) { return a.position >= b.position; }) == std::end(kSteps),
              "the steps stand in the order of their positions, each position once");

KvDbDwgClassMap* s_pDwgClassMap = nullptr;

void stopFrom(const Step* end) {
  while (end != kSteps) (--end)->stop();
}

class KvDbCoreModule : public KvRxModule {
public:
  KvDbCoreModule() {
    KV_ASSERT(s_pDwgClassMap == 0);
    s_pDwgClassMap = &m_dwgClassMap;
  }
  ~KvDbCoreModule() override { s_pDwgClassMap = nullptr; }

  void initModule() override {
    const Step* step = kSteps;
    try {
      for (; step != std::end(kSteps); ++step) step->start();
    } catch (...) {
      stopFrom(step); // a later start finds nothing left behind
      throw;
    }
  }
  void uninitModule() override { stopFrom(std::end(kSteps)); }

private:
  KvDbDwgClassMap m_dwgClassMap;
};

} // namespace

KV_DEFINE_MODULE(KvDbCoreModule);

KvDbDwgClassMap& kvDbDwgClassMap() {
  if (!s_pDwgClassMap) throw KvError(eNotInitialized);
  return *s_pDwgClassMap;
}

KvRxClass* kvdbDwgClassMapDesc(KvUInt16 type) { return kvDbDwgClassMap().getDesc(type); }
