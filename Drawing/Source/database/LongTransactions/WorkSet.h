// KvWorkSet: the members of a long transaction with their flags, in the order in which they joined.
#pragma once

#include "DbObjectId.h"
#include <unordered_map>
#include <vector>

class KvWorkSet {
public:
  enum Flags : int {
    kPrimary = 0x01, // chosen or added, not only needed by another member
    kRemoved = 0x02,
    kInOrigin = 0x04,     // no copy: the member itself is in the origin block
    kAdded = 0x08,        // after the check-out
    kWasInvisible = 0x20, // the original, before the check-out
    kNew = 0x40           // added when it was created
  };
  static constexpr int kNoMember = -1;
  struct Member {
    KvDbObjectId id;
    int flags;
    bool has(int any) const { return (flags & any) != 0; }
  };

  const std::vector<Member>& members() const { return m_members; }
  int flagsOf(const KvDbObjectId& id) const {
    const auto found = m_places.find(id);
    return found == m_places.end() ? kNoMember : m_members[found->second].flags;
  }
  bool contains(const KvDbObjectId& id) const { return m_places.contains(id); }
  void set(const KvDbObjectId& id, int flags) { // kNoMember removes the member
    if (const auto found = m_places.find(id); flags == kNoMember) {
      if (found != m_places.end()) drop(found->second);
    } else if (found != m_places.end()) {
      m_members[found->second].flags = flags;
    } else {
      m_places.emplace(id, m_members.size());
      m_members.push_back({id, flags});
    }
  }

private:
  void drop(size_t place) { // undo drops the newest member first, which is fast
    m_places.erase(m_members[place].id);
    m_members.erase(m_members.begin() + static_cast<std::ptrdiff_t>(place));
    for (; place < m_members.size(); ++place) m_places[m_members[place].id] = place;
  }

  std::vector<Member> m_members;
  std::unordered_map<KvDbStub*, size_t> m_places;
};
