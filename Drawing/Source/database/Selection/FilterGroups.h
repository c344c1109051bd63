// The operators in the conditions of a selection filter.
#pragma once

#include "KvString.h"
#include <optional>
#include <vector>

enum KvFilterOperator {
  kOpEqual,
  kOpAny,
  kOpNotEqual,
  kOpLess,
  kOpLessOrEqual,
  kOpGreater,
  kOpGreaterOrEqual,
  kOpCommonBit,
  kOpAllBits
};
std::optional<KvFilterOperator> kvdbFilterOperator(const KvString& text); // empty for any other text

// Combines the results of the items with the groups "<AND", "<OR", "<XOR" and "<NOT". Both functions return false if
// the entity cannot be accepted any more.
class KvFilterGroups {
public:
  bool add(bool value);
  // Opens or closes a group. Throws KvError_InvalidResBuf for any other text, and for a group with the wrong number of
  // items or without a beginning.
  bool applyOperator(const KvString& text);
  void finish() const; // throws KvError_InvalidResBuf if a group is not closed

private:
  struct Group {
    int kind;
    int numItems = 0, numTrue = 0;
  };
  std::vector<Group> m_open;
};
