// KvKeysInOrder: a map that keeps its keys in the order in which they were added. Removing a key leaves a gap in the
// list. The gaps are closed together, when the list is needed or half of it consists of them, so that the time for one
// key does not depend on the number of keys.
#pragma once

#include <unordered_map>

template<class Key, class Value, class List, class Hash = std::hash<Key>> class KvKeysInOrder {
public:
  size_t size() const { return m_entries.size(); }
  Value* find(const Key& key) { // null if the key is missing
    const auto found = m_entries.find(key);
    return found == m_entries.end() ? nullptr : &found->second.value;
  }
  const Value* find(const Key& key) const { return const_cast<KvKeysInOrder*>(this)->find(key); }
  // Returns the value that the key already has, or null if it has been added.
  Value* add(const Key& key, Value value) {
    if (m_list.size() / 2 > m_entries.size()) (void)inOrder();
    const auto [entry, isNew] = m_entries.try_emplace(key, Entry{std::move(value), m_list.size()});
    if (!isNew) return &entry->second.value;
    try {
      m_list.push_back(key);
    } catch (...) {
      m_entries.erase(entry);
      throw;
    }
    return nullptr;
  }
  bool remove(const Key& key) { return m_entries.erase(key) > 0; }
  void reserve(size_t size) { m_entries.reserve(size); }

  const List& inOrder() const {
    if (m_list.size() == m_entries.size()) return m_list;
    List remaining;
    remaining.reserve(static_cast<decltype(remaining.size())>(m_entries.size()));
    for (size_t place = 0; place < static_cast<size_t>(m_list.size()); ++place) {
      const auto& key = std::as_const(m_list)[static_cast<decltype(m_list.size())>(place)];
      const auto entry = m_entries.find(key);
      if (entry == m_entries.end() || entry->second.place != place) continue; // removed, and perhaps added again
      entry->second.place = remaining.size();
      remaining.push_back(key);
    }
    m_list = std::move(remaining);
    return m_list;
  }

private:
  struct Entry {
    Value value;
    size_t place; // in the list
  };
  mutable std::unordered_map<Key, Entry, Hash> m_entries;
  mutable List m_list;
};
