/*
 * Converts and names drawing units through a table indexed by the enumerator, so Units.def must
 * list them in enumerator order.
 */
#include "DbUnits.h"

#include <iterator>

static constexpr struct {
  const KvChar* name;
  double metres;
} kUnits[] = {
#define KV_UNIT(enumerator, name, metres) {name, metres},
#include "Units.def"
};

bool kvdbIsUnit(KvDb::UnitsValue units) { return units > KvDb::kUnitsNone && units < std::ssize(kUnits); }

double kvdbGetUnitsConversion(KvDb::UnitsValue from, KvDb::UnitsValue to) {
  // An unknown unit on either side gives 1, which means no scaling.
  return kvdbIsUnit(from) && kvdbIsUnit(to) ? kUnits[from].metres / kUnits[to].metres : 1;
}

const KvChar* kvdbGetUnitsName(KvDb::UnitsValue units) {
  return kUnits[kvdbIsUnit(units) ? units : KvDb::kUnitsNone].name;
}
