// Defines the rows of a module's class table, and kModuleSteps for kvdbStartModule and kvdbStopModule. To be included
// only in the source file that defines the module object:
//
//   #define KV_CLASS_TABLE "Classes.def"
//   #include "ClassTableSteps.h"
#include "ClassTable.h"

#include <algorithm>
#include <array>

#define KV_CLASS(position, X) KV_NAMED_CLASS(position, X, L"" #X, L"", L"", 0, 0, 0, 0)
#define KV_NAMED_CLASS(position, X, ...) KV_ROW(position, X, -1, __VA_ARGS__)
#define KV_DWG_CLASS(position, X, type, name, dxfName, ...)                                                            \
  KV_ROW(position, X, type, name, dxfName, kFormatApp, __VA_ARGS__)

#define KV_STEP(position, Name) extern const KvStartStep kvStepOf_##Name;
#define KV_ROW(position, X, ...) KV_STEP(position, X) extern const KvClassRow kvRowOf_##X = {L"" #X, __VA_ARGS__};
#include KV_CLASS_TABLE
#undef KV_ROW
#undef KV_STEP

#define KV_STEP(position, Name) {position, &kvStepOf_##Name},
#define KV_ROW(position, X, ...) KV_STEP(position, X)
constexpr auto kModuleSteps = [] {
  auto steps = std::to_array<KvPlacedStep>({
#include KV_CLASS_TABLE
  });
  std::sort(steps.begin(), steps.end(), [](auto& a, auto& b) { return a.position < b.position; });
  return steps;
}();
static_assert(std::adjacent_find(kModuleSteps.begin(), kModuleSteps.end(),
                                 [](auto& a, auto& b) { return a.position == b.position; }) == kModuleSteps.end(),
              "two rows of the table of classes have one position");
