// KvNameIndex<Less>: an index of ids, sorted by name and then by id. The entries are stored in short sorted runs: a
// look-up is a binary search over compact memory, and inserting moves the entries of one run at most.
#pragma once

#include "KvCaseMapping.h"
#include "KvString.h"
#include <algorithm>
#include <array>
#include <iterator>
#include <type_traits>
#include <vector>

template<class Less> class KvNameIndex {
public:
  // The first 16 characters of a name, folded to one case, in a byte each. Two names that differ here are ordered by
  // it, without reading their texts.
  using Beginning = std::array<KvUInt64, 2>;
  struct Entry {
    KvString key;
    KvUInt32 id;
    Beginning beginning = beginningOf(key);
  };

  size_t size() const { return m_size; }
  void clear() { *this = KvNameIndex(); }
  void assign(std::vector<Entry> entries) { // in any order; if memory runs out, the index is incomplete
    clear();
    std::sort(entries.begin(), entries.end(),
              [](const Entry& a, const Entry& b) { return isBefore(a, b.beginning, b.key, b.id); });
    m_size = entries.size();
    for (auto from = entries.begin(); from != entries.end();) {
      const auto to = from + std::min<ptrdiff_t>(kRunSize, entries.end() - from);
      m_firsts.push_back(*from);
      m_runs.emplace_back(std::make_move_iterator(from), std::make_move_iterator(to));
      from = to;
    }
  }

  // Returns the first entry with this key, or null. With `accepts`: the first of them, from the id `fromId` on, for
  // whose id it returns true.
  const Entry* find(const KvString& key) const {
    return find(key, [](KvUInt32) { return true; });
  }
  template<class Accepts> const Entry* find(const KvString& key, Accepts accepts, KvUInt32 fromId = 0) const {
    for (Place place = lowerBound(key, fromId); const Entry* entry = at(place); place = after(place)) {
      if (Less()(key, entry->key)) break;
      if (accepts(entry->id)) return entry;
    }
    return nullptr;
  }
  const Entry* first() const { return at({0, 0}); }
  // Returns the entry after (key, id), even if that one has been removed; null at the end.
  const Entry* next(const KvString& key, KvUInt32 id) const { return at(lowerBound(key, id + 1)); }

  void insert(const KvString& key, KvUInt32 id) { insertAt(lowerBound(key, id), key, id); }
  // Returns the id of the key. A key that does not exist is inserted with newId.
  KvUInt32 findOrInsert(const KvString& key, KvUInt32 newId) {
    const Place place = lowerBound(key, 0);
    const Entry* entry = at(place);
    if (entry && !Less()(key, entry->key)) return entry->id;
    insertAt(place, key, newId);
    return newId;
  }
  // Returns false if there is no such entry.
  bool remove(const KvString& key, KvUInt32 id) {
    const Place place = lowerBound(key, id);
    const Entry* entry = at(place);
    if (!entry || entry->id != id || Less()(key, entry->key)) return false;
    std::vector<Entry>& entries = m_runs[place.run];
    entries.erase(entries.begin() + place.entry);
    if (entries.empty()) {
      m_runs.erase(m_runs.begin() + place.run);
      m_firsts.erase(m_firsts.begin() + place.run);
    } else if (place.entry == 0) {
      m_firsts[place.run] = entries.front();
    }
    --m_size;
    return true;
  }

private:
  static constexpr size_t kRunSize = 128;
  struct Place {
    size_t run, entry;
  };

  const Entry* at(Place place) const { return place.run < m_runs.size() ? &m_runs[place.run][place.entry] : nullptr; }

  Place after(Place place) const {
    return place.entry + 1 < m_runs[place.run].size() ? Place{place.run, place.entry + 1} : Place{place.run + 1, 0};
  }

  static Beginning beginningOf(const KvString& key) {
    Beginning beginning{};
    if constexpr (std::is_same_v<Less, KvString::lessnocase>) { // it says nothing about other orders
      const KvChar* text = key.c_str();
      for (size_t i = 0; i < sizeof beginning; ++i) {
        // 1 marks the end of the text. 0 and 0xFF stand for many characters each, so the characters after them are left
        // out.
        const auto byte = static_cast<KvUInt64>(std::clamp<KvInt64>(kvToUpper(text[i]), -1, 0xFE) + 1);
        beginning[i / 8] |= byte << (56 - i % 8 * 8);
        if (byte <= 1 || byte == 0xFF) break;
      }
    }
    return beginning;
  }
  static bool isBefore(const Entry& entry, const Beginning& beginning, const KvString& key, KvUInt32 id) {
    if (entry.beginning[0] != beginning[0]) return entry.beginning[0] < beginning[0];
    if (entry.beginning[1] != beginning[1]) return entry.beginning[1] < beginning[1];
    return Less()(entry.key, key) || (entry.id < id && !Less()(key, entry.key));
  }
  // Returns how many of the sorted entries come before (key, id). Prefetches the two candidates of the next step, or
  // their texts as soon as the names begin alike.
  static size_t countBefore(const std::vector<Entry>& entries, const Beginning& beginning, const KvString& key,
                            KvUInt32 id) {
    const Entry* from = entries.data();
    for (size_t n = entries.size(); n > 0;) {
      const size_t half = n / 2;
      const bool isAlike = from[half].beginning[0] == beginning[0] && from[half].beginning[1] == beginning[1];
      for (const Entry* next : {from + half / 2, from + half + (n - half) / 2})
        __builtin_prefetch(isAlike ? static_cast<const void*>(next->key.c_str()) : next);
      if (isBefore(from[half], beginning, key, id)) {
        from += half + 1;
        n -= half + 1;
      } else {
        n = half;
      }
    }
    return static_cast<size_t>(from - entries.data());
  }
  Place lowerBound(const KvString& key, KvUInt32 id) const {
    const Beginning beginning = beginningOf(key);
    const size_t run = countBefore(m_firsts, beginning, key, id);
    if (run == 0) return {0, 0};
    const size_t entry = countBefore(m_runs[run - 1], beginning, key, id);
    return entry < m_runs[run - 1].size() ? Place{run - 1, entry} : Place{run, 0};
  }

  // Memory may run out: what needs any comes before the first change.
  void insertAt(Place place, const KvString& key, KvUInt32 id) {
    if (m_runs.empty()) {
      m_firsts.reserve(1);
      m_runs.emplace_back(1, Entry{key, id}); // most dictionaries hold only a few names
      m_firsts.push_back(m_runs.front().front());
      ++m_size;
      return;
    }
    if (place.entry == 0 && place.run > 0) { // between two runs: append to the first one
      place = {place.run - 1, m_runs[place.run - 1].size()};
    }
    if (m_runs[place.run].size() == kRunSize) place = split(place);
    std::vector<Entry>& entries = m_runs[place.run];
    entries.insert(entries.begin() + place.entry, Entry{key, id});
    if (place.entry == 0) m_firsts[place.run] = entries.front();
    ++m_size;
  }

  // Splits a full run into halves. If the new entry comes last, starts a new run instead, so that names inserted in
  // order leave full runs behind. Returns the new position of `place`.
  Place split(Place place) {
    std::vector<Entry> tail;
    tail.reserve(kRunSize);
    makeRoomForOne(m_firsts);
    makeRoomForOne(m_runs);
    std::vector<Entry>& full = m_runs[place.run];
    const size_t keep = place.entry == kRunSize ? kRunSize : kRunSize / 2;
    std::move(full.begin() + keep, full.end(), std::back_inserter(tail));
    full.erase(full.begin() + keep, full.end());
    m_firsts.insert(m_firsts.begin() + place.run + 1, tail.empty() ? Entry{} : tail.front());
    m_runs.insert(m_runs.begin() + place.run + 1, std::move(tail));
    return place.entry < keep ? place : Place{place.run + 1, place.entry - keep};
  }

  template<class T> static void makeRoomForOne(std::vector<T>& list) {
    if (list.size() == list.capacity()) list.reserve(2 * list.size());
  }

  std::vector<std::vector<Entry>> m_runs; // none is empty
  std::vector<Entry> m_firsts;            // the first entry of each run, searched first
  size_t m_size = 0;
};
