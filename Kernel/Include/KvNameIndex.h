// KvNameIndex<Less>: ids in the order of their names. Entries lie in short sorted runs, so that finding is a binary search
// over compact memory and inserting moves one run at most.
#pragma once

#include "KvString.h"
#include <algorithm>
#include <iterator>
#include <vector>

template<class Less>
class KvNameIndex {
public:
  struct Entry {
    KvString key;
    KvUInt32 id;
  };

  size_t size() const { return m_size; }
  void clear() { *this = KvNameIndex(); }

  // The first entry with this key, or null.
  const Entry* find(const KvString& key) const {
    const Place place = lowerBound(key);
    const Entry* entry = at(place);
    return entry && !Less()(key, entry->key) ? entry : nullptr;
  }

  const Entry* first() const { return m_runs.empty() ? nullptr : &m_runs.front().front(); }

  // The entry after (key, id), also when that one is gone; null at the end.
  const Entry* next(const KvString& key, KvUInt32 id) const {
    Place place = lowerBound(key);
    for (const Entry* entry = at(place); entry && !Less()(key, entry->key); entry = at(place)) {
      place = after(place);
      if (entry->id == id) return at(place);
    }
    return at(place);
  }

  void insert(const KvString& key, KvUInt32 id) { // after entries with an equal key
    if (m_runs.empty()) {
      m_runs.emplace_back().reserve(kRunSize);
      m_firsts.push_back(key);
    }
    size_t run = std::upper_bound(m_firsts.begin(), m_firsts.end(), key, Less()) - m_firsts.begin();
    run -= run > 0;
    std::vector<Entry>* entries = &m_runs[run];
    if (entries->size() == kRunSize) {
      run = split(run, key);
      entries = &m_runs[run];
    }
    const auto place = std::upper_bound(entries->begin(), entries->end(), key,
                                        [](const KvString& k, const Entry& e) { return Less()(k, e.key); });
    entries->insert(place, Entry{key, id});
    m_firsts[run] = entries->front().key;
    ++m_size;
  }

  bool remove(const KvString& key, KvUInt32 id) {
    Place place = lowerBound(key);
    for (const Entry* entry = at(place); entry && !Less()(key, entry->key); entry = at(place)) {
      if (entry->id == id) {
        eraseAt(place);
        return true;
      }
      place = after(place);
    }
    return false;
  }

private:
  static constexpr size_t kRunSize = 256;
  struct Place {
    size_t run, entry;
  };

  const Entry* at(Place place) const { return place.run < m_runs.size() ? &m_runs[place.run][place.entry] : nullptr; }
  Place after(Place place) const {
    return ++place.entry < m_runs[place.run].size() ? place : Place{place.run + 1, 0};
  }
  Place lowerBound(const KvString& key) const {
    size_t run = std::lower_bound(m_firsts.begin(), m_firsts.end(), key, Less()) - m_firsts.begin();
    if (run == 0) return {0, 0};
    const std::vector<Entry>& entries = m_runs[--run]; // equal keys may begin in the run before
    const size_t entry = std::lower_bound(entries.begin(), entries.end(), key,
                                          [](const Entry& e, const KvString& k) { return Less()(e.key, k); }) -
                         entries.begin();
    return entry < entries.size() ? Place{run, entry} : Place{run + 1, 0};
  }
  // Halves a full run; names that arrive in order leave full runs behind instead. Answers the run that takes `key`.
  size_t split(size_t run, const KvString& key) {
    std::vector<Entry>& full = m_runs[run];
    const size_t keep = Less()(full.back().key, key) ? full.size() : full.size() / 2;
    std::vector<Entry> tail;
    tail.reserve(kRunSize);
    std::move(full.begin() + keep, full.end(), std::back_inserter(tail));
    full.erase(full.begin() + keep, full.end());
    const KvString tailFirst = tail.empty() ? key : tail.front().key;
    m_runs.insert(m_runs.begin() + run + 1, std::move(tail));
    m_firsts.insert(m_firsts.begin() + run + 1, tailFirst);
    return Less()(key, tailFirst) ? run : run + 1;
  }
  void eraseAt(Place place) {
    std::vector<Entry>& entries = m_runs[place.run];
    entries.erase(entries.begin() + place.entry);
    if (entries.empty()) {
      m_runs.erase(m_runs.begin() + place.run);
      m_firsts.erase(m_firsts.begin() + place.run);
    } else {
      m_firsts[place.run] = entries.front().key;
    }
    --m_size;
  }

  std::vector<std::vector<Entry>> m_runs; // none is empty
  std::vector<KvString> m_firsts;         // the first key of each run
  size_t m_size = 0;
};
