#include "KvCaseMapping.h"
#include "KvNumText.h"
#include <vector>

// Patterns may come from files. They are parsed into steps once, and matching only returns to the last "*". The time is
// therefore at most the product of both lengths, and there is no recursion.

namespace {

struct Step {
  enum Kind { kExactly, kAnyRun, kAnyOne, kDigit, kLetter, kOther, kOneOf, kNoneOf };
  Kind kind;
  KvChar ch = 0;               // kExactly
  const KvChar* set = nullptr; // kOneOf, kNoneOf: the characters between the brackets
  const KvChar* setEnd = nullptr;
};

bool isWithin(KvChar ch, KvChar low, KvChar high) {
  const KvChar upper = kvToUpper(ch), lower = kvToLower(ch);
  return (upper >= kvToUpper(low) && upper <= kvToUpper(high)) || (lower >= low && lower <= high);
}

bool isInSet(const Step& step, KvChar ch) {
  for (const KvChar* p = step.set; p < step.setEnd; ++p) {
    if (*p == L'`' && p + 1 < step.setEnd) ++p;
    const bool isRange = p + 2 < step.setEnd && p[1] == L'-';
    if (isWithin(ch, *p, isRange ? p[2] : *p)) return true;
    if (isRange) p += 2;
  }
  return false;
}

bool accepts(const Step& step, KvChar ch) {
  switch (step.kind) {
  case Step::kExactly: return kvToUpper(ch) == step.ch;
  case Step::kDigit: return kvIsDigit(ch);
  case Step::kLetter: return kvIsAlpha(ch);
  case Step::kOther: return !kvIsAlnum(ch);
  case Step::kOneOf: return isInSet(step, ch);
  case Step::kNoneOf: return !isInSet(step, ch);
  default: return true;
  }
}

const KvChar* endOfSet(const KvChar* p) { // the closing bracket, or the end of the pattern
  while (*p && *p != L']') p += *p == L'`' && p[1] ? 2 : 1;
  return p;
}

// Returns the steps of the alternative at `p`, and moves `p` to its end. `hasBrackets` becomes false when no "]"
// follows any more: from then on "[" is an ordinary character.
std::vector<Step> stepsOf(const KvChar*& p, bool& hasBrackets) {
  std::vector<Step> steps;
  for (; *p && *p != L','; ++p) {
    Step step{Step::kExactly};
    const KvChar* const setEnd = *p == L'[' && hasBrackets ? endOfSet(p + 1) : p;
    hasBrackets = hasBrackets && *setEnd;
    if (*p == L'[' && hasBrackets) {
      const bool isNegated = p[1] == L'~';
      step = {isNegated ? Step::kNoneOf : Step::kOneOf, 0, p + 1 + isNegated, setEnd};
      p = setEnd;
    } else if (*p == L'*') {
      step.kind = Step::kAnyRun;
    } else if (*p == L'?') {
      step.kind = Step::kAnyOne;
    } else if (*p == L'#') {
      step.kind = Step::kDigit;
    } else if (*p == L'@') {
      step.kind = Step::kLetter;
    } else if (*p == L'.') {
      step.kind = Step::kOther;
    } else {
      if (*p == L'`' && p[1]) ++p;
      step.ch = kvToUpper(*p);
    }
    steps.push_back(step);
  }
  return steps;
}

bool matches(const KvChar* text, const std::vector<Step>& steps) {
  size_t next = 0, afterRun = 0;
  const KvChar* runEnd = nullptr; // where the text matched by the last "*" ends at present
  while (*text) {
    if (next < steps.size() && steps[next].kind == Step::kAnyRun) {
      afterRun = ++next;
      runEnd = text;
    } else if (next < steps.size() && accepts(steps[next], *text)) {
      ++next;
      ++text;
    } else if (runEnd) {
      next = afterRun;
      text = ++runEnd;
    } else {
      return false;
    }
  }
  while (next < steps.size() && steps[next].kind == Step::kAnyRun) ++next;
  return next == steps.size();
}

} // namespace

bool kvutWcMatchNoCase(const KvChar* text, const KvChar* pattern) {
  if (!text) text = L"";
  if (!pattern) pattern = L"";
  if (kvCompareNoCase(text, pattern) == 0) return true;
  bool hasBrackets = true;
  for (const KvChar* p = pattern;; ++p) {
    const bool isNegated = *p == L'~';
    if (isNegated) ++p;
    if (matches(text, stepsOf(p, hasBrackets)) != isNegated) return true;
    if (!*p) return false;
  }
}
