// Layer filters of older programs, which consist of a pattern for each property.
#include "DbDxfFiler.h"
#include "LyLayerFilterManagerImpl.h"

namespace {

// An empty condition adds nothing, so an unrestricted property leaves no stray AND behind.
void addCondition(KvString& expression, const KvString& condition) {
  if (condition.isEmpty()) return;
  if (!expression.isEmpty()) expression += L" AND ";
  expression += condition;
}

// `pattern` must not be empty, since its first and last characters are read; anyOf() passes no
// empty pieces. A pattern that only ends in a double quote gets just the opening one.
KvString quoted(const KvString& pattern) {
  if (pattern[0] == L'"' || pattern[0] == L'\'') return pattern;
  return pattern[pattern.getLength() - 1] == L'"' ? L"\"" + pattern : L"\"" + pattern + L"\"";
}

// `patterns` are separated by commas.
KvString anyOf(const KvChar* property, const KvString& patterns) {
  if (patterns == L"*") return KvString();
  KvString condition;
  int number = 0;
  for (int begin = 0, end; begin < patterns.getLength(); begin = end + 1) {
    end = patterns.find(L',', begin);
    if (end < 0) end = patterns.getLength();
    if (end == begin) continue;
    if (number++ > 0) condition += L" OR ";
    condition += KvString(property) + L"==" + quoted(patterns.mid(begin, end - begin));
  }
  // For NAME and "A,B" the result is (NAME=="A" OR NAME=="B"). The parentheses keep the
  // alternatives together when the properties are joined with AND.
  return number > 1 ? L"(" + condition + L")" : condition;
}

// Each property has two bits: whether it is tested, and its value.
KvString stateConditions(int flags) {
  constexpr const KvChar* kStates[] = {L"OFF", L"FROZEN", L"VPFROZEN", L"NEWVPFROZEN", L"LOCKED", L"PLOTTABLE"};
  KvString conditions;
  for (const KvChar* const& state : kStates) {
    // The value bit is inverted for every state but OFF: flags 3 give OFF=="True", whereas 12 give
    // FROZEN=="False" and 4 alone gives FROZEN=="True".
    const int tested = 1 << (2 * (&state - kStates));
    const bool isSet = flags & (tested << 1), isTrue = &state == kStates ? isSet : !isSet;
    if (flags & tested) addCondition(conditions, KvString(state) + (isTrue ? L"==\"True\"" : L"==\"False\""));
  }
  return conditions;
}

} // namespace

// `name` may be filled even if the result is false; `expression` is set only after all items have
// been read.
bool kvlyReadOldFilter(KvDbDxfFiler* filer, KvString& name, KvString& expression) {
  const auto readText = [filer](KvString& text) { return filer->nextIs(1) && (filer->rdString(text), true); };
  KvString layers, colors, linetypes, lineWeights, plotStyles;
  if (!readText(name) || !readText(layers) || !readText(colors) || !readText(linetypes) || !filer->nextIs(70))
    return false;
  const int flags = filer->rdInt16();
  if (!readText(lineWeights) || !readText(plotStyles)) return false;
  KvString weights = anyOf(L"LINEWEIGHT", lineWeights);
  // Works on the finished condition, so each weight in a list loses its unit: "0.25 mm" becomes
  // "0.25".
  weights.replace(L" mm", L"");
  expression = anyOf(L"NAME", layers);
  for (const KvString& condition : {anyOf(L"COLOR", colors), anyOf(L"LINETYPE", linetypes), stateConditions(flags),
                                    weights, anyOf(L"PLOTSTYLENAME", plotStyles)})
    addCondition(expression, condition);
  return true;
}
