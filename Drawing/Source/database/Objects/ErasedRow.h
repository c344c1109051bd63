// KvErasedRow: lets iterators pass over a row of erased entries in a list at once. Applications take and erase the
// first or the last object of a list again and again, and would otherwise meet all erased ones each time.
#pragma once

#include "DbObjectId.h"
#include <algorithm>

class KvErasedRow {
public:
  static bool isLive(const KvDbStub* entry) { return entry && !entry->flags(kErasedMask); }

  // Returns the index of the next entry that is neither null nor erased, from `index` on; beyond `size` if there is
  // none. `idAt` returns the id at an index. `drawing` has the list; it can be null. `highest` receives the highest
  // handle of the erased entries that are passed, 0 if there are none.
  template<class IdAt>
  size_t nextLive(size_t index, size_t size, bool isForward, const KvDbDatabase* drawing, IdAt idAt,
                  KvUInt64* highest = nullptr) const {
    if (highest) *highest = 0;
    if (index >= size || isLive(idAt(index))) return index;
    const KvUInt64 now = numUnerased(drawing);
    const Row& last = m_rows[isForward];
    Row known = last.since == now ? last : Row();
    known.end = static_cast<KvUInt32>(std::min<size_t>(known.end, size)); // the list may have become shorter
    Row met{static_cast<KvUInt32>(index), static_cast<KvUInt32>(index), 0, now};
    const auto add = [&met](KvUInt32 from, KvUInt32 end, KvUInt64 handle) {
      met = {std::min(met.from, from), std::max(met.end, end), std::max(met.highest, handle), met.since};
    };
    int examined = 0;
    for (; index < size; isForward ? ++index : --index) { // the index before the first entry is beyond the end
      if (known.from <= index && index < known.end) {
        add(known.from, known.end, known.highest);
        index = isForward ? known.end - 1 : known.from;
        continue;
      }
      const KvDbStub* const entry = idAt(index);
      if (isLive(entry)) break;
      add(static_cast<KvUInt32>(index), static_cast<KvUInt32>(index) + 1, entry ? KvUInt64(entry->handle()) : 0);
      ++examined;
    }
    constexpr int kFew = 16;
    if (examined > kFew && isRemembered(drawing)) m_rows[isForward] = met;
    if (highest) *highest = met.highest;
    return index;
  }
  // Call it after entries have been added, replaced or removed at `index`; those behind it may have moved.
  void changed(size_t index) {
    for (Row& row : m_rows)
      if (index < row.end) row = Row();
  }
  static void noteUnerased(const KvDbDatabase* drawing); // call it when any object is unerased

private:
  struct Row { // all its entries are null or erased, until an object is unerased
    KvUInt32 from = 0, end = 0;
    KvUInt64 highest = 0; // handle
    KvUInt64 since = 0;
  };
  static KvUInt64 numUnerased(const KvDbDatabase* drawing);
  static bool isRemembered(const KvDbDatabase* drawing); // not while several threads read
  mutable Row m_rows[2];                                 // those that were met last, backwards and forwards
};
