/*
 * Works out the conditions of a filter item by item with a stack of open groups. add counts a
 * result in the innermost group, and applyOperator turns a closed group into one result, which it
 * passes to add for the group around it. A false result ends the evaluation only outside all
 * groups. finish belongs after the last item, to find groups that are still open.
 */
#include "FilterGroups.h"

#include "ResBuf.h"

std::optional<KvFilterOperator> kvdbFilterOperator(const KvString& text) {
  constexpr struct {
    const KvChar* text;
    KvFilterOperator op;
  } kOperators[] = {{L"=", kOpEqual},           {L"*", kOpAny},       {L"!=", kOpNotEqual},    {L"<>", kOpNotEqual},
                    {L"/=", kOpNotEqual},       {L"<", kOpLess},      {L"<=", kOpLessOrEqual}, {L">", kOpGreater},
                    {L">=", kOpGreaterOrEqual}, {L"&", kOpCommonBit}, {L"&=", kOpAllBits}};
  for (const auto& entry : kOperators)
    if (text == entry.text) return entry.op;
  return {};
}

bool KvFilterGroups::add(bool value) {
  if (m_open.empty()) return value;
  ++m_open.back().numItems;
  m_open.back().numTrue += value;
  return true;
}

void KvFilterGroups::finish() const {
  if (!m_open.empty()) throw KvError_InvalidResBuf();
}

bool KvFilterGroups::applyOperator(const KvString& text) {
  enum Kind { kAnd, kOr, kXor, kNot };
  constexpr const KvChar* kBegin[] = {L"<AND", L"<OR", L"<XOR", L"<NOT"};
  constexpr const KvChar* kEnd[] = {L"AND>", L"OR>", L"XOR>", L"NOT>"};
  for (int kind = kAnd; kind <= kNot; ++kind) {
    if (text.iCompare(kBegin[kind]) == 0) {
      m_open.push_back({kind});
      return true;
    }
    if (text.iCompare(kEnd[kind]) != 0) continue;
    // Groups must be nested properly: "<AND", "<OR", "AND>" throws, because the innermost group is
    // the one with "<OR".
    if (m_open.empty() || m_open.back().kind != kind) break;
    const Group group = m_open.back();
    if ((kind == kXor && group.numItems != 2) || (kind == kNot && group.numItems != 1)) break;
    m_open.pop_back();
    // "<OR" with a false and a true item has numTrue 1 and numItems 2, so it is true. Without
    // items "<AND" is true, as 0 equals 0, and "<OR" is false.
    return add(kind == kAnd   ? group.numTrue == group.numItems
               : kind == kOr  ? group.numTrue > 0
               : kind == kXor ? group.numTrue == 1
                              : group.numTrue == 0);
  }
  throw KvError_InvalidResBuf();
}
