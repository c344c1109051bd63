/*
 * Holds either one value or a table of named elements: setValue drops the table, and setElem drops
 * the value. The table keeps its elements in order of insertion and finds them by name through
 * `places`.
 */
#include "Gi/KvGiVariant.h"

#include "KvError.h"
#include <algorithm>

KV_CONS_DEFINE_MEMBERS(KvGiVariant, KvRxObject, KvRxObjectImpl<KvGiVariant>);

void KvGiVariant::assign(const KvGiVariant& other) { // `other` may be an element that only this table refers to
  std::unique_ptr<Table> table = other.m_table ? std::make_unique<Table>(*other.m_table) : nullptr;
  m_value = other.m_value;
  // Comes last, because releasing the old table may destroy `other`.
  m_table = std::move(table);
}

void KvGiVariant::setValue(Value value) {
  m_value = std::move(value);
  m_table.reset();
}

void KvGiVariant::setElem(const KvString& name, const KvSmartPtr<KvGiVariant>& element) {
  if (element.isNull()) throw KvError(eNullPointer);
  if (!m_table) m_table = std::make_unique<Table>();
  m_value = Value();
  // A known name keeps its place and only its element is replaced, so indexes stay valid.
  const auto [place, isNew] = m_table->places.try_emplace(name, m_table->elements.size());
  if (isNew)
    m_table->elements.emplace_back(name, element);
  else
    m_table->elements[place->second].second = element;
}

KvInt32 KvGiVariant::getElemCount() const { return m_table ? static_cast<KvInt32>(m_table->elements.size()) : 0; }

KvSmartPtr<KvGiVariant> KvGiVariant::getElemAt(KvInt32 index, KvString& name) const {
  if (index < 0 || index >= getElemCount()) throw KvError_InvalidIndex();
  const auto& element = m_table->elements[static_cast<size_t>(index)];
  name = element.first;
  return element.second;
}

bool KvGiVariant::isDeeperThan(int depth) const {
  if (!m_table) return false;
  // A table of plain values is deeper than 0 but not deeper than 1. The search stops at the limit,
  // however deep the nesting goes.
  if (depth <= 0) return true;
  return std::any_of(m_table->elements.begin(), m_table->elements.end(),
                     [depth](const auto& element) { return element.second->isDeeperThan(depth - 1); });
}
