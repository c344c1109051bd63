// KvLyFilterExpression: the parsed expression of a layer filter. All terms share their tests.
#pragma once

#include "LyLayerFilter.h"
#include <deque>
#include <vector>

class KvLyFilterExpression : public KvLyBoolExpr {
public:
  static std::unique_ptr<KvLyFilterExpression> parse(const KvString& text); // null if the text is not valid
  const KvArray<KvLyAndExpr*>& andTerms() const override { return m_terms; }
  bool evaluate(const KvDbLayerTableRecord* layer) const;

private:
  using Test = bool (*)(const KvDbLayerTableRecord* layer, const KvDbObjectId& viewport, const KvString& pattern);
  struct Relation : KvLyRelExpr {
    Relation(const KvString& constant, const KvString& variable);
    const KvString& constant() const override { return m_constant; }
    const KvString& variable() const override { return m_variable; }
    KvString m_constant, m_variable;
    Test m_test; // null if every layer passes
    bool m_needsViewport;
  };
  struct Term : KvLyAndExpr {
    const KvArray<KvLyRelExpr*>& relTerms() const override { return m_relations; }
    KvArray<KvLyRelExpr*> m_relations;
    std::vector<KvUInt32> m_indexes; // of the same relations
  };
  class Parser;

  std::deque<Relation> m_relations;
  std::deque<Term> m_ownedTerms;
  KvArray<KvLyAndExpr*> m_terms;
};
