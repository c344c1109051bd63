/*
 * Parses the expression of a layer filter into alternatives of tests that must all pass, and
 * evaluates layers against them. The parser puts each test once into a shared deque and describes
 * the terms by indexes into it, multiplying out parentheses on the way. Each test finds its
 * function in the table of properties when it is constructed. parse() then builds the term
 * objects, which point to the shared tests, while evaluate() runs each test once per layer and
 * combines the results through the indexes.
 */
#include "LyFilterExpression.h"

#include "DbDatabase.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTableRecord.h"
#include "DbViewport.h"
#include "KvNumText.h"
#include <algorithm>
#include <string_view>

// --- tests. With a viewport, they use the properties that the layer has there.

namespace {

using Layer = KvDbLayerTableRecord;

bool isLike(const KvString& text, const KvString& pattern) { return kvutWcMatchNoCase(text.c_str(), pattern.c_str()); }
// Needed for literals: without it, a character pointer would convert to bool rather than to
// KvString, and L"ByLayer" would be compared as "True".
bool isLike(const KvChar* text, const KvString& pattern) { return kvutWcMatchNoCase(text, pattern.c_str()); }
// Flags are matched as words with wildcards and without regard to case, so "TRUE" and "t*" both
// match a set flag.
bool isLike(bool value, const KvString& pattern) { return isLike(value ? L"True" : L"False", pattern); }

bool hasLinetype(const KvDbObjectId& id, const KvString& pattern) {
  return isLike(KvDbLinetypeTableRecordPtr(id.safeOpenObject())->getName(), pattern);
}

// "0.30" also matches 0.3, and "1.00" also 1.0 and 1.
bool hasLineWeight(KvDb::LineWeight weight, const KvString& pattern) {
  // The three special values are matched by name and must be sorted out before the arithmetic
  // below, which takes the weight as hundredths: 30 becomes "0.30".
  if (weight == KvDb::kLineWeightByLayer) return isLike(L"ByLayer", pattern);
  if (weight == KvDb::kLineWeightByBlock) return isLike(L"ByBlock", pattern);
  if (weight == KvDb::kLineWeightDefault) return isLike(L"Default", pattern);
  KvString text = KvString().format(L"%d.%02d", weight / 100, weight % 100);
  while (!isLike(text, pattern)) {
    // Only zeros after a decimal point may go. A weight of 100 is tried as "1.00", "1.0" and "1";
    // a weight of 0 ends at "0", where the missing point stops the loop before the text becomes
    // empty.
    if (text.getAt(text.getLength() - 1) != L'0' || text.find(L'.') < 0) return false;
    text = text.left(text.getLength() - 1);
    if (text.getAt(text.getLength() - 1) == L'.') text = text.left(text.getLength() - 1);
  }
  return true;
}

bool hasTransparency(const KvCmTransparency& transparency, const KvString& pattern) {
  // Full alpha gives "0", and an alpha of 0.25 gives "75". The cast cuts off the fraction, so 50.6
  // is matched as "50".
  return isLike(KvString().format(L"%d", static_cast<int>((1.0 - transparency.alphaPercent()) * 100.0)), pattern);
}

// Unlike in colorNameForDisplay(), the first colour is "1", not "red".
KvString colorText(const KvCmColor& color) {
  // A colour that has a name of its own is matched by its name, even if it also has an index.
  const bool isIndex = color.colorName().isEmpty() && (color.isByACI() || color.isForeground());
  return isIndex ? KvString().format(L"%d", color.colorIndex()) : color.colorNameForDisplay();
}

using Id = const KvDbObjectId&;
using Text = const KvString&;
// The tests that use the viewport open it or pass it on without a check. evaluate() never calls
// them with a null id.
struct Property {
  const KvChar* name;
  bool (*test)(const Layer*, Id viewport, Text pattern);
};
// Relation decides by the prefix VP whether a viewport is needed, so a new row that uses `where`
// must have a name that begins with it and is longer than two characters.
constexpr Property kProperties[] = {
    {L"USED", [](const Layer* layer, Id, Text pattern) { return isLike(layer->isInUse(), pattern); }},
    {L"NAME", [](const Layer* layer, Id, Text pattern) { return isLike(layer->getName(), pattern); }},
    {L"LOCKED", [](const Layer* layer, Id, Text pattern) { return isLike(layer->isLocked(), pattern); }},
    {L"PLOTTABLE", [](const Layer* layer, Id, Text pattern) { return isLike(layer->isPlottable(), pattern); }},
    {L"OFF", [](const Layer* layer, Id, Text pattern) { return isLike(layer->isOff(), pattern); }},
    {L"FROZEN", [](const Layer* layer, Id, Text pattern) { return isLike(layer->isFrozen(), pattern); }},
    {L"NEWVPFROZEN", [](const Layer* layer, Id, Text pattern) { return isLike(layer->VPDFLT(), pattern); }},
    {L"LINETYPE", [](const Layer* layer, Id, Text pattern) { return hasLinetype(layer->linetypeObjectId(), pattern); }},
    {L"LINEWEIGHT", [](const Layer* layer, Id, Text pattern) { return hasLineWeight(layer->lineWeight(), pattern); }},
    {L"COLOR", [](const Layer* layer, Id, Text pattern) { return isLike(colorText(layer->color()), pattern); }},
    {L"PLOTSTYLENAME", [](const Layer* layer, Id, Text pattern) { return isLike(layer->plotStyleName(), pattern); }},
    {L"TRANSPARENCY",
     [](const Layer* layer, Id, Text pattern) { return hasTransparency(layer->transparency(), pattern); }},
    {L"VPFROZEN",
     [](const Layer* layer, Id where, Text pattern) {
       // Freezing is asked of the viewport, while the other viewport tests ask the layer for its
       // value there.
       return isLike(KvDbViewportPtr(where.safeOpenObject())->isLayerFrozenInViewport(layer->objectId()), pattern);
     }},
    {L"VPCOLOR", [](const Layer* layer, Id where,
                    Text pattern) { return isLike(layer->color(where).colorNameForDisplay(), pattern); }},
    {L"VPLINETYPE",
     [](const Layer* layer, Id where, Text pattern) { return hasLinetype(layer->linetypeObjectId(where), pattern); }},
    {L"VPLINEWEIGHT",
     [](const Layer* layer, Id where, Text pattern) { return hasLineWeight(layer->lineWeight(where), pattern); }},
    {L"VPPLOTSTYLENAME",
     [](const Layer* layer, Id where, Text pattern) { return isLike(layer->plotStyleName(where), pattern); }},
    {L"VPTRANSPARENCY",
     [](const Layer* layer, Id where, Text pattern) { return hasTransparency(layer->transparency(where), pattern); }},
    {L"VPOVERRIDES",
     [](const Layer* layer, Id where, Text pattern) { return isLike(layer->hasOverrides(where), pattern); }}};

} // namespace

// Chooses the test once, so evaluate() needs no lookup. A property that is unknown and has no VP
// prefix keeps a null test, which lets every layer pass. An unknown one with the prefix passes
// only if the pattern matches an empty text, as "*" does.
KvLyFilterExpression::Relation::Relation(const KvString& constant, const KvString& variable)
    : m_constant(constant), m_variable(variable), m_test(nullptr),
      m_needsViewport(variable.getLength() > 2 && variable.left(2) == L"VP") {
  const auto* found = std::ranges::find_if(kProperties, [&](const Property& each) { return variable == each.name; });
  if (found != std::end(kProperties))
    m_test = found->test;
  else if (m_needsViewport) // an unknown property of viewports is an empty text
    m_test = [](const Layer*, Id, Text pattern) { return isLike(KvString(), pattern); };
}

bool KvLyFilterExpression::evaluate(const KvDbLayerTableRecord* layer) const {
  const KvDbDatabase* database = layer->database();
  std::vector<char> passes;
  passes.reserve(m_relations.size());
  for (const Relation& relation : m_relations) {
    KvDbObjectId viewport;
    // Without a database or in model space the id stays null, and each test that needs a viewport
    // counts as passed.
    if (relation.m_needsViewport && database && !database->getTILEMODE()) viewport = database->activeViewportId();
    passes.push_back(!relation.m_test || (relation.m_needsViewport && viewport.isNull()) ||
                     relation.m_test(layer, viewport, relation.m_constant));
  }
  // One term whose tests all pass is enough. With the terms {0, 1} and {2} and the results 1, 0,
  // 1, the first term fails and the second accepts the layer.
  return std::ranges::any_of(m_ownedTerms, [&](const Term& term) {
    return std::ranges::all_of(term.m_indexes, [&](KvUInt32 index) { return passes[index]; });
  });
}

// --- parsing

class KvLyFilterExpression::Parser {
public:
  using View = std::wstring_view;
  using Terms = std::vector<std::vector<KvUInt32>>;
  // Tests are added to the caller's deque even if parsing fails later. parse() then discards the
  // whole expression.
  explicit Parser(std::deque<Relation>& relations) : m_relations(relations) {}

  // Appends the terms of the whole text. Returns false if it is not valid.
  bool parseTerms(View text, int depth, Terms& terms) {
    // Holds the product of the current chain of ANDs, and moves to `terms` at each OR, so AND
    // binds more strongly. "A OR B AND C" first moves {A}, then extends {B} to {B, C}, and gives
    // two terms.
    Terms factor;
    if (!parsePrimary(text, depth, factor)) return false;
    while (!text.empty()) {
      Terms next;
      // parsePrimary() has removed the blanks before the rest, so an operator must stand right at
      // its start.
      if (skipWord(text, L"AND")) {
        if (!parsePrimary(text, depth, next) || !multiply(factor, next)) return false;
      } else if (skipWord(text, L"OR")) {
        if (!parsePrimary(text, depth, next)) return false;
        std::ranges::move(factor, std::back_inserter(terms));
        factor = std::move(next);
      } else {
        return false;
      }
    }
    std::ranges::move(factor, std::back_inserter(terms));
    return terms.size() <= kMostTerms;
  }

private:
  // Multiplying out grows exponentially. Sixteen factors of the form (A OR B) give 65536 terms,
  // which is just allowed; a seventeenth makes the text invalid.
  static constexpr size_t kMostTerms = 65536, kMostTests = 4 << 20; // tests of all terms together
  // Limits the recursion through parsePrimary(). The outermost text has depth 0, so 64 parentheses
  // may be nested, and one more makes the text invalid.
  static constexpr int kMostLevels = 64;
  static constexpr KvChar kBlanks[] = L" \t\r\n\v\f";

  static View trimmed(View text, View ends) {
    const size_t first = text.find_first_not_of(ends);
    return first == text.npos ? View() : text.substr(first, text.find_last_not_of(ends) - first + 1);
  }
  static bool skipWord(View& text, View word) {
    // `b` comes from the word searched for, which must be in capitals. `a` may be the same letter
    // or its small form.
    const auto isSame = [](KvChar a, KvChar b) { return a == b || a == b + (L'a' - L'A'); };
    if (text.size() < word.size() ||
        !std::equal(word.begin(), word.end(), text.begin(), [&](KvChar b, KvChar a) { return isSame(a, b); }))
      return false;
    text.remove_prefix(word.size());
    return true;
  }
  // A view into the middle of the text does not end with a null character, so the part is copied
  // before it is passed as a C string.
  static KvString textOf(View text) { return std::wstring(text).c_str(); }

  // A single test, or an expression in parentheses.
  bool parsePrimary(View& text, int depth, Terms& terms) {
    // Takes its part from the front of `text` and leaves the rest without blanks at its ends,
    // ready for the next operator.
    text = trimmed(text, kBlanks);
    size_t end;
    if (!text.starts_with(L'(')) {
      // A test reaches to its second quotation mark, so a constant may contain parentheses or the
      // words AND and OR. A test without both marks is invalid.
      end = text.find(L'"');
      if (end != text.npos) end = text.find(L'"', end + 1);
      if (end == text.npos) return false;
      addRelation(text.substr(0, end + 1));
      terms.push_back({static_cast<KvUInt32>(m_relations.size() - 1)});
    } else {
      end = closingParenthesis(text);
      if (end == text.npos || depth >= kMostLevels || !parseTerms(text.substr(1, end - 1), depth + 1, terms))
        return false;
    }
    text = trimmed(text.substr(end + 1), kBlanks);
    return true;
  }

  static size_t closingParenthesis(View text) {
    // Parentheses between quotation marks do not count: in (NAME == "a)") the last one closes.
    // Returns npos if the text ends first.
    bool isQuoted = false;
    int open = 0;
    for (size_t i = 0; i < text.size(); ++i) {
      if (text[i] == L'"') isQuoted = !isQuoted;
      if (isQuoted) continue;
      if (text[i] == L'(') ++open;
      if (text[i] == L')' && --open == 0) return i;
    }
    return text.npos;
  }

  void addRelation(View text) {
    // NAME == "A*" is split into the variable NAME and the constant A*. Without the operator, the
    // whole text becomes the constant and the variable is empty, so Relation finds no test.
    const size_t operation = text.find(L"==");
    const bool isComplete = operation != text.npos; // otherwise every layer passes
    m_relations.emplace_back(textOf(trimmed(isComplete ? text.substr(operation + 2) : text, L" \"")),
                             isComplete ? textOf(trimmed(text.substr(0, operation), kBlanks)) : KvString());
  }

  static size_t numTests(const Terms& terms) {
    size_t number = 0;
    for (const auto& term : terms) number += term.size();
    return number;
  }

  // Replaces the terms by all combinations with the others.
  static bool multiply(Terms& terms, const Terms& others) {
    // The size of the product is worked out before it is built. Three terms of two tests, times
    // two terms of one test, give 6 terms and 6 * 2 + 2 * 3 = 18 tests.
    if (terms.size() * others.size() > kMostTerms ||
        numTests(terms) * others.size() + numTests(others) * terms.size() > kMostTests)
      return false;
    // With a single term on the other side the number of terms stays the same, so they are
    // extended in place without copies.
    if (others.size() == 1) {
      for (auto& term : terms) term.insert(term.end(), others[0].begin(), others[0].end());
      return true;
    }
    Terms product;
    for (const auto& term : terms)
      for (const auto& other : others) {
        // (A OR B) AND (C OR D) gives the terms AC, AD, BC and BD.
        product.push_back(term);
        product.back().insert(product.back().end(), other.begin(), other.end());
      }
    terms = std::move(product);
    return true;
  }

  std::deque<Relation>& m_relations;
};

std::unique_ptr<KvLyFilterExpression> KvLyFilterExpression::parse(const KvString& text) {
  auto expression = std::make_unique<KvLyFilterExpression>();
  Parser::Terms terms;
  if (!Parser(expression->m_relations).parseTerms(text.c_str(), 0, terms)) return nullptr;
  for (auto& indexes : terms) {
    // Appending to a deque does not move its elements, so the pointers to earlier terms stay
    // valid. The pointers to the tests do too, as the parser has added the last one by now.
    Term& term = expression->m_ownedTerms.emplace_back();
    for (const KvUInt32 index : indexes) term.m_relations.append(&expression->m_relations[index]);
    term.m_indexes = std::move(indexes);
    expression->m_terms.append(&term);
  }
  return expression;
}
