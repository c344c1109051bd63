// KvErasedRow: lets iterators pass over a row of erased entries in a list at once. Applications take and erase the
// first or the last object of a list again and again, and would otherwise meet all erased ones each time.
#pragma once

#include "DbObjectId.h"
#include <algorithm>
#include <atomic>

class KvErasedRow {
public:
  static bool isLive(const KvDbStub* entry) { return entry && !entry->flags(kErasedMask); }

  // Returns the index of the next entry that is neither null nor erased, from `index` on; beyond `size` if there is
  // none. `idAt` returns the id at an index. `drawing` has the list; it can be null.
  template<class IdAt>
  size_t nextLive(size_t index, size_t size, bool isForward, const KvDbDatabase* drawing, IdAt idAt) const {
    if (index >= size || isLive(idAt(index))) return index;
    const KvUInt64 now = numUnerased(drawing);
    Row known = m_since == now ? m_row.load() : Row();
    known.end = static_cast<KvUInt32>(std::min<size_t>(known.end, size)); // the list may have become shorter
    Row met{static_cast<KvUInt32>(index), static_cast<KvUInt32>(index)};
    const auto add = [&met](const Row& row) { met = {std::min(met.from, row.from), std::max(met.end, row.end)}; };
    int examined = 0;
    for (; index < size; isForward ? ++index : --index) { // the index before the first entry is beyond the end
      if (known.from <= index && index < known.end) {
        add(known);
        index = isForward ? known.end - 1 : known.from;
      } else {
        if (isLive(idAt(index))) break;
        add({static_cast<KvUInt32>(index), static_cast<KvUInt32>(index) + 1});
        ++examined;
      }
    }
    constexpr int kFew = 16;
    if (examined > kFew) {
      m_row = met;
      m_since = now;
    }
    return index;
  }
  // Call it after entries have been added, replaced or removed at `index`; those behind it may have moved.
  void changed(size_t index) {
    if (index < m_row.load().end) m_row = Row();
  }
  static void noteUnerased(const KvDbDatabase* drawing); // call it when any object is unerased

private:
  struct Row {
    KvUInt32 from = 0, end = 0;
  };
  static KvUInt64 numUnerased(const KvDbDatabase* drawing);
  mutable std::atomic<Row> m_row{Row()};    // all its entries are null or erased
  mutable std::atomic<KvUInt64> m_since{0}; // the row is out of date after something has been unerased
};
